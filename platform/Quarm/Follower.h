// Finds the rows that another process has changed in a table, so that this process's watchers can be called.
//
// It keeps a copy of the table as the watchers know it, and compares all buckets that have got another block since
// then. So several changes of a row count as one, and no change is lost, even if the writer is killed. The copy is made
// in one go, by copying the file's memory. All comparisons are done in slices.
//
// This process always reads the current rows, which may be newer than the copy. If the writer then restored a row's old
// value, the comparison would find no difference, and no watcher would be called, although another value had been read.
// So each block is compared as soon as it is read, and then replaces the one in the copy.
#pragma once

#include <deque>
#include <set>

#include "Quarm/BlockFile.h"

namespace Quarm {

class Follower {
 public:
  using Keys = std::set<std::pair<std::uint64_t, String>>;  // packed, with their hashes, so in the order of the rows
  explicit Follower(BlockFile const* file);                 // its present rows count as known; null: there is no file
  void moveTo(BlockFile const* file);                       // the file was replaced by this one; null: it was removed
  void cannotRead() { hidden_ = true; }                     // the file was replaced, but the new one cannot be read yet
  // Must be called for each block that this process reads. Compares the block with the copy, and updates the copy.
  void seen(BlockFile const& file, std::uint32_t bucket, Found found, Bytes block, Keys& changed);
  // Adds the keys of changed rows, until there are `most` keys or 16 times as many blocks have been read. Returns false
  // if there may be more.
  bool compare(BlockFile const* file, Keys& changed, std::size_t most);
  bool upToDate(BlockFile const* file) const;  // no write since the last comparison that reached the end

 private:
  bool compareGone(Keys& changed, std::size_t most);

  std::unique_ptr<BlockFile> known_;    // the copy, with as many buckets as the file; null: there is no file
  std::vector<std::uint64_t> version_;  // of each bucket's block, when it was copied from the file
  std::vector<std::uint64_t> stamp_;
  std::size_t at_ = 0;                           // the next stamp to compare
  std::uint64_t writes_ = 0;                     // BlockFile::writes() before the last complete comparison
  std::deque<std::unique_ptr<BlockFile>> gone_;  // earlier copies; all their rows count as changed
  std::uint32_t goneAt_ = 0;                     // the next bucket of the first of these
  bool hidden_ = false;                          // the file that replaced the last one could not be read
};

}  // namespace Quarm
