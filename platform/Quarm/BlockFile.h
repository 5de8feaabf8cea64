// Stores a collection of rows in a file in shared memory. One process writes the file while others read it, without
// locks. The file is consistent at every moment, even if its writer is killed.
//
// The hash of a row's key selects a bucket. All rows of a bucket are stored together, as one block, which never changes
// after it is published. To write a row, the writer builds a new block in free cells, makes the bucket's head point to
// it with one 64-bit store, and frees the cells of the old block. A reader copies the block, and then reads the head
// again. If the head has changed, it starts again. After a writer was killed, each bucket has either its old or its new
// block. The next writer finds out which cells are free by reading all blocks once.
//
//   header   the type of the rows, and the numbers of buckets, rows and writes
//   heads    8 bytes for each bucket: the first cell of its block, and the number of the write that published the block
//   stamps   8 bytes for every 16 buckets: twice the number of the last write to one of them, plus 1 if that write is
//            complete. Readers compare the stamps to find changed buckets quickly
//   cells    64 bytes each: the number of the next cell, and 48 bytes of the block. The first cell also contains the
//            block's size and checksum
//
// A new file has buckets for the expected number of rows (MountInfo::capacity), at least 128. When it has as many rows
// as buckets, the rows are moved to a file with more buckets, which then gets the old file's name. Readers notice this
// and open the new file, as they do when a new writer has created one. From 262,144 buckets on, the blocks get longer
// instead.
//
// The checksum includes the head, the bucket and the numbers of the cells, so damage to any of these is found, too.
// Rows are sorted by the hashes of their keys, then by their keys. So their order does not depend on the number of
// buckets.
#pragma once

#include "Pelmo/Descriptor.h"
#include "Quarm/Quarm.h"
#include "Quarm/WriteLock.h"

namespace Quarm {

using Pelmo::Descriptor;

std::uint64_t hashOf(Bytes bytes);
char const* reasonOf(int error);  // explains why a file cannot be written

// A packed key. Keys are ordered like the rows: by their hashes first.
struct Place {
  explicit Place(Bytes key) : hash(hashOf(key)), key(key) {}
  auto operator<=>(Place const&) const = default;
  std::uint64_t hash;
  Bytes key;
};

// Reads the rows of a block. A row is stored as the size of its key, its own size, and then the row, which begins with
// its key.
class Rows {
 public:
  static constexpr std::size_t mostBytes = 48 * 1024;  // of a row
  struct Row {
    Bytes key, row;
  };
  explicit Rows(Bytes block) : rest_(block) {}
  bool empty() const { return rest_.empty(); }
  std::size_t size() const { return rest_.size(); }  // in bytes
  Row first() const;
  std::size_t firstSize() const;  // including the two sizes before it
  void pop() { rest_.remove_prefix(firstSize()); }
  static void add(String& block, Bytes key, Bytes row);

 private:
  Bytes rest_;
};

// The cells that no block uses. The cells of a freed block are reused for a block of the same length. So the cells of a
// block stay side by side in memory, which saves a third of the time for reading.
class FreeCells {
 public:
  std::size_t size() const { return size_; }
  void add(std::vector<std::uint32_t> const& cells);  // the cells of one block
  void add(std::uint32_t cell) {                      // a single cell; add these in ascending order
    runs_[0].push_back(cell);
    ++size_;
  }
  void take(std::size_t count, std::vector<std::uint32_t>& cells);  // at least `count` cells must be free

 private:
  std::array<std::vector<std::uint32_t>, 5> runs_;  // by length; 0: all others
  std::size_t size_ = 0;
};

class BlockFile {
 public:
  static constexpr std::uint32_t bucketsInStamp = 16;
  enum class State : std::uint8_t { good, absent, foreign, damaged };

  // Opens a file for reading. `kind` identifies the type of the rows: it consists of the name of the collection and a
  // hash of its fields. Returns null unless the state is good.
  static std::unique_ptr<BlockFile> read(String const& path, String const& kind, State& state);
  // Opens or creates a file for writing, and keeps the rows of an earlier writer. Throws Kuv::Errno, with the error
  // EWOULDBLOCK if another process is writing the file.
  static std::unique_ptr<BlockFile> write(String const& path, String const& kind, std::uint32_t buckets);
  static std::unique_ptr<BlockFile> local(std::uint32_t buckets);  // in this process's memory only
  static void remove(String const& path, bool onlyTry);            // throws like write(); onlyTry: removes nothing
  BlockFile(BlockFile const&) = delete;
  ~BlockFile();

  std::uint32_t buckets() const { return buckets_; }
  std::uint32_t bucketOf(std::uint64_t hash) const { return static_cast<std::uint32_t>((hash >> 32) * buckets_ >> 32); }
  std::uint64_t stamp(std::uint32_t bucket) const;
  std::uint64_t version(std::uint32_t bucket) const;  // identifies the bucket's current block
  std::uint64_t loaded() const { return loaded_; }    // the version of the block that load() read last
  std::size_t rows() const;
  std::uint64_t writes() const;                          // changes with each write; odd while one is in progress
  bool named() const;                                    // false: its name belongs to another file now, or to none
  bool replaced() const;                                 // whether a writer has marked it as replaced (a fast check)
  bool lost() const { return lost_; }                    // load() found that it was replaced: open the new file
  Found load(std::uint32_t bucket, Bytes& block) const;  // the block is valid until the next call

  std::unique_ptr<BlockFile> copied() const;                 // a writable copy, only in this process's memory
  std::unique_ptr<BlockFile> moveTo(std::uint32_t buckets);  // returns the file that replaces this one; null: no memory

  // Only for the writer.
  bool store(std::uint32_t bucket, Bytes block, int added);  // added: change of rows(); false, with errno: not written
  bool isHeaderIntact() const;                               // false: the header was overwritten
  unsigned repair();                                         // empties the unreadable buckets; returns their number
  void touch() const;                                        // notifies the other processes
  bool hasRoom();                                            // whether the last write that failed would succeed now
  std::unique_ptr<BlockFile> widened();                      // the larger file that replaces it; null: not replaced

 private:
  struct Header;
  struct Cell;
  struct Examined {
    State state;
    std::size_t size = 0;
    std::uint32_t buckets = 0;
  };
  static Examined examine(int file, String const& kind);
  static std::uint32_t guess(int file, String const& kind, std::size_t size, std::uint32_t least);
  BlockFile(String path, String const& kind, std::uint32_t buckets);
  static std::unique_ptr<BlockFile> make(String const& path, String const& kind, std::uint32_t buckets);
  bool map(int file, std::size_t size, bool writable);
  bool resize(std::size_t size) const;
  static String headerOf(String const& text);
  void initialise();
  static void retire(int file);
  bool takeName(String const& path);
  bool take(BlockFile const& other);

  Header& header() const;
  std::uint64_t& head(std::uint32_t bucket) const;
  std::uint64_t& stampOf(std::uint32_t bucket) const;
  Cell& cell(std::uint32_t number) const;
  bool reach(std::uint32_t cell) const;
  bool copy(std::uint32_t bucket, std::uint64_t head) const;
  void fill(std::uint32_t bucket, std::uint64_t head, Bytes block);
  void publish(std::uint32_t bucket, std::uint64_t head);
  bool provide(std::size_t cells, std::size_t old);
  bool grow();
  std::uint64_t lastWrite() const;

  String path_;  // empty: local
  String const kind_;
  String const header_;  // what the file must begin with, up to the number of rows
  std::uint32_t const buckets_;
  std::uint64_t const salt_;  // part of all checksums, so that blocks of other types of rows are invalid
  std::uint64_t inode_ = 0;
  bool writable_ = true;

  mutable char* memory_ = nullptr;
  mutable std::size_t size_ = 0;
  mutable std::uint32_t cells_ = 0;
  mutable bool lost_ = false;

  // The block that was read last, and its cells. They are valid until the bucket's head changes.
  mutable std::vector<std::uint64_t> block_;
  mutable std::vector<std::uint32_t> blockCells_;
  mutable std::size_t blockSize_ = 0;
  mutable std::uint64_t blockHead_;
  mutable std::uint32_t blockBucket_ = 0;
  mutable std::uint64_t loaded_ = 0;

  // Used only by the writer.
  WriteLock lock_;
  FreeCells free_;
  std::vector<std::uint32_t> cellsTaken_;  // for the block that is being written
  std::size_t reserve_ = 1;  // cells kept free for deletions when memory is used up: as many as the largest block has
  std::size_t needed_ = 0;   // free cells that the last write needed
  std::uint64_t writes_ = 0;
  std::size_t widenAt_;  // the number of rows at which a larger file is needed
};

}  // namespace Quarm
