// Finds out what another process has changed in a table, so that this process's watchers can be told.
//
// It keeps a copy of the table as the watchers know it, and compares the buckets that have got another block since.
// Many changes of a row so are one difference, and none is lost, whatever becomes of the writer. The copy is taken at
// once, as the memory stands there; everything else is done in slices.
//
// Reads are live and may be ahead of that: a row that was read may be as before when its turn comes, and no difference
// would show. So what is read is compared at once, and known from then on.
#pragma once

#include <deque>
#include <set>

#include "Quarm/BlockFile.h"

namespace Quarm {

class Follower {
 public:
  using Keys = std::set<std::pair<std::uint64_t, String>>;  // packed, with their hashes: in the order of the rows
  explicit Follower(BlockFile const* file);                 // what is there now is known; null: there is no file yet
  void moveTo(BlockFile const* file);                       // another file has taken the place of the last
  void cannotRead() { hidden_ = true; }                     // another one has, but cannot be read yet
  void seen(BlockFile const& file, std::uint32_t bucket, Found found, Bytes block, Keys& changed);
  // Adds keys until there are as many as that, or it has read as many times 16 blocks. False: there may be more.
  bool compare(BlockFile const* file, Keys& changed, std::size_t most);

 private:
  bool compareGone(Keys& changed, std::size_t most);

  std::unique_ptr<BlockFile> known_;    // with as many buckets as the file; null: there is none
  std::vector<std::uint64_t> version_;  // of each bucket's block in the file, when it was copied from there
  std::vector<std::uint64_t> stamp_;
  std::size_t at_ = 0;                           // the next of these
  std::deque<std::unique_ptr<BlockFile>> gone_;  // known, and to be told whatever has become of it
  std::uint32_t goneAt_ = 0;                     // the next bucket
  bool hidden_ = false;                          // for a while nothing could be read
};

}  // namespace Quarm
