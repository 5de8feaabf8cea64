// Finds out what another process has changed in a table, so that this process's watchers can be told.
//
// It keeps, for each key, a hash of the row that the watchers know, and compares the buckets whose stamp is new with
// it. Many changes of a row so are one difference, and none is lost, whatever becomes of the writer.
//
// Reads are live and may be ahead of the comparison: a row that was read may be as before when it comes, and no
// difference would show. So what is read in a bucket whose stamp is new, or whose write is not complete, is marked and
// told in any case.
#pragma once

#include "Quarm/BlockFile.h"

namespace Quarm {

class Follower {
 public:
  explicit Follower(BlockFile const* file);  // what is there now is known; null: there is no file yet
  void moveTo(BlockFile const* file);        // another file has taken the place of the last
  void seen(BlockFile const& file, std::uint32_t bucket, Bytes block);
  // Adds the keys whose rows are others now, until there are as many as that. False: there may be more.
  bool compare(BlockFile const* file, std::vector<String>& changed, std::size_t most);

 private:
  struct Known {  // of the buckets that share a stamp
    std::uint64_t stamp = 0;
    String rows;  // as Rows: each a key and what is known of its row
  };
  void compare(BlockFile const& file, std::uint32_t bucket, Known& known, std::vector<String>* changed);

  std::vector<Known> known_;
  std::size_t at_ = 0;
  bool none_ = true;  // there is no file
  String now_, row_;  // kept for their memory
};

}  // namespace Quarm
