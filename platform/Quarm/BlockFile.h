// The file of one collection of rows: shared memory that one process writes while others read it, without locks, and
// that is whole whenever its writer is killed.
//
// A key's hash names its bucket, and all rows of a bucket are one block, which never changes once it is published. A
// write builds the bucket's next block in free cells, swings the bucket's head to it with one 64-bit store, and frees
// the old cells. A reader copies the block and looks at the head again: when that has moved, it begins anew. A killed
// writer has left the old block or the new one; what it had taken from the free cells is found by the next writer,
// which reads every block once.
//
//   header   what the collection is and how many buckets it has; the number of rows
//   heads    8 bytes a bucket: the block's first cell, the number of the write that put it there
//   stamps   8 bytes for 16 buckets: the number of the last write, doubled; odd once it is complete
//   cells    64 bytes: the next cell, 48 bytes of the block; in the first also the block's size and checksum
//
// A file begins small. When it has as many rows as buckets they move into a wider one, which takes its name as the next
// writer's would.
//
// The checksum covers the head, the bucket and the numbers of the cells, so damage shows wherever it strikes. Rows
// stand in the order of their hashes, then their keys: a file with another number of buckets has the same order.
#pragma once

#include "Pelmo/Descriptor.h"
#include "Quarm/Quarm.h"
#include "Quarm/WriteLock.h"

namespace Quarm {

using Pelmo::Descriptor;

std::uint64_t hashOf(Bytes bytes);
char const* reasonOf(int error);  // why a file cannot be written, in words

// A packed key, ordered as rows are: by its hash first.
struct Place {
  explicit Place(Bytes key) : hash(hashOf(key)), key(key) {}
  auto operator<=>(Place const&) const = default;
  std::uint64_t hash;
  Bytes key;
};

// A row in a block: the sizes of its key and of itself, then the row, which begins with its key.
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
  std::size_t firstSize() const;  // with what stands before it
  void pop() { rest_.remove_prefix(firstSize()); }
  static void add(String& block, Bytes key, Bytes row);

 private:
  Bytes rest_;
};

// The cells that no block uses. Those that were one block are given to one of the same length again, so that they stay
// neighbours in memory: that saves a reader a third of its time.
class FreeCells {
 public:
  std::size_t size() const { return size_; }
  void add(std::vector<std::uint32_t> const& cells);  // of one block
  void add(std::uint32_t cell) {                      // never used; in ascending order
    runs_[0].push_back(cell);
    ++size_;
  }
  void take(std::size_t count, std::vector<std::uint32_t>& cells);  // there must be as many

 private:
  std::array<std::vector<std::uint32_t>, 5> runs_;  // by length; 0: all others
  std::size_t size_ = 0;
};

class BlockFile {
 public:
  static constexpr std::uint32_t bucketsInStamp = 16;
  enum class State : std::uint8_t { good, absent, foreign, damaged };

  // kind says what the rows are: the collection's name and its fields. Null unless the state is good.
  static std::unique_ptr<BlockFile> read(String const& path, String const& kind, State& state);
  // Finds the rows of an earlier writer. Throws Kuv::Errno, EWOULDBLOCK when another process writes it.
  static std::unique_ptr<BlockFile> write(String const& path, String const& kind, std::uint32_t buckets);
  static std::unique_ptr<BlockFile> local(std::uint32_t buckets);  // in this process's memory only
  static void remove(String const& path, bool onlyTry);            // throws as write does
  BlockFile(BlockFile const&) = delete;
  ~BlockFile();

  std::uint32_t buckets() const { return buckets_; }
  std::uint32_t bucketOf(std::uint64_t hash) const { return static_cast<std::uint32_t>((hash >> 32) * buckets_ >> 32); }
  std::uint64_t stamp(std::uint32_t bucket) const;
  std::uint64_t version(std::uint32_t bucket) const;  // of its block: no two have the same
  std::uint64_t loaded() const { return loaded_; }    // the version that load() found last
  std::size_t rows() const;
  bool named() const;                                    // false: another file has its name, or none
  bool replaced() const;                                 // the same, as its next writer tells; costs nothing
  bool lost() const { return lost_; }                    // the same, found out while it was read: begin again
  Found load(std::uint32_t bucket, Bytes& block) const;  // the block stands until the next call

  std::unique_ptr<BlockFile> copied() const;                 // in this process's memory only; it may be written
  std::unique_ptr<BlockFile> moveTo(std::uint32_t buckets);  // takes its place; null: there is no memory for it

  // For the writer.
  bool store(std::uint32_t bucket, Bytes block, int added);  // added: rows; false, with errno: there is no room
  bool headerStands() const;                                 // false: something has written over it
  unsigned repair();                                         // empties what cannot be read, and gives the number of it
  void touch() const;                                        // the other processes' sign to look
  bool hasRoom();                                            // for what store refused last
  std::unique_ptr<BlockFile> widened();                      // what takes its place; null: it stays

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
  void begin();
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
  String const header_;  // as it stands in the file, up to the number of rows
  std::uint32_t const buckets_;
  std::uint64_t const salt_;  // of all checksums: the blocks of another kind of file are none
  std::uint64_t inode_ = 0;
  bool writable_ = true;

  mutable char* memory_ = nullptr;
  mutable std::size_t size_ = 0;
  mutable std::uint32_t cells_ = 0;
  mutable bool lost_ = false;

  // The block read last, and its cells. It is good for as long as its head stands.
  mutable std::vector<std::uint64_t> block_;
  mutable std::vector<std::uint32_t> blockCells_;
  mutable std::size_t blockSize_ = 0;
  mutable std::uint64_t blockHead_;
  mutable std::uint32_t blockBucket_ = 0;
  mutable std::uint64_t loaded_ = 0;

  // The writer's own.
  WriteLock lock_;
  FreeCells free_;
  std::vector<std::uint32_t> cellsTaken_;  // for the block that is being written
  std::size_t reserve_ = 1;  // as many cells as the largest block: so a deletion finds room when memory is used up
  std::size_t lacking_ = 0;  // cells that were to be free at the last refusal
  std::uint64_t writes_ = 0;
  std::size_t widenAt_;  // rows
};

}  // namespace Quarm
