#include "Quarm/BlockFile.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#define XXH_INLINE_ALL
#include <xxhash.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdio>
#include <cstring>

#include "Brisktrace/Trace.h"
#include "Kuv/Value.h"

namespace Quarm {

struct BlockFile::Header {
  std::uint64_t replaced;  // not 0: the file was replaced or deleted
  char text[96];           // "Quarm 1 arpEntry 10338022596733894246 262144"
  std::uint64_t check;     // the checksum of the text
  std::uint64_t rows;      // may be one too high after a writer was killed, but never too low
  std::uint64_t writes;    // twice the number of the last write, minus 1 while that write is in progress
};

struct BlockFile::Cell {
  static constexpr std::size_t words = 6, bytes = 8 * words;
  std::uint64_t link;   // the next cell; in a block's first cell, the upper half is the block's size
  std::uint64_t check;  // the block's checksum, only in its first cell
  std::uint64_t data[words];
};

namespace {
constexpr std::uint32_t none = 0xFFFFFFFF;  // no cell; not 0, so that a zeroed page counts as damaged, not as empty
constexpr std::uint32_t leastGrowth = 64, mostGrowth = 1024;
constexpr std::uint32_t mostBuckets = 1 << 18;  // with even more rows, the blocks get longer instead
constexpr std::uint64_t factor = 0x9E3779B97F4A7C15;

std::uint32_t cellOf(std::uint64_t head) { return static_cast<std::uint32_t>(head); }

// Access to words that one process may write while another one reads them.
std::uint64_t get(std::uint64_t& word, std::memory_order order = std::memory_order_relaxed) {
  return std::atomic_ref(word).load(order);
}
void put(std::uint64_t& word, std::uint64_t value, std::memory_order order = std::memory_order_relaxed) {
  std::atomic_ref(word).store(value, order);
}

std::uint64_t inodeOf(int file) {
  struct stat now {};
  return fstat(file, &now) == 0 ? now.st_ino : 0;
}
std::uint64_t inodeOf(String const& path) {
  struct stat now {};
  return stat(path.c_str(), &now) == 0 ? now.st_ino : 0;
}

Descriptor openToWrite(String const& path) {
  Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644));
  if (!file) throw Kuv::Errno(errno, "open " + path);
  return file;
}

int allocate(int file, std::size_t from, std::size_t to) {
  for (;;) {
    int const error = posix_fallocate(file, static_cast<off_t>(from), static_cast<off_t>(to - from));
    if (error != EINTR) return error;
  }
}

std::size_t sizeBeforeCells(std::uint32_t buckets) {  // of the header, the heads and the stamps
  return 128 + 8 * std::size_t(buckets) + 8 * (buckets / BlockFile::bucketsInStamp);
}

std::uint64_t seedOf(std::uint64_t salt, std::uint32_t bucket, std::uint64_t head) {
  return ((salt ^ head) * factor ^ bucket) * factor;
}

String textOf(String const& kind, std::uint32_t buckets) { return "Quarm 1 " + kind + " " + std::to_string(buckets); }
}  // namespace

char const* reasonOf(int error) {
  switch (error) {
    case EWOULDBLOCK: return "another process writes it";
    case EMFILE:
    case ENFILE: return "there are no more file descriptors";
    case ENOSPC:
    case ENOMEM: return "memory is used up";
    default: return "it cannot be written";
  }
}

std::uint64_t hashOf(Bytes key) { return XXH3_64bits(key.data(), key.size()); }

// ---- rows in a block

namespace {
struct Sizes {
  std::uint16_t key, row;
};
Sizes sizesOf(Bytes rows) {
  Sizes sizes;
  std::memcpy(&sizes, rows.data(), sizeof sizes);
  return sizes;
}
}  // namespace

Rows::Row Rows::first() const {
  auto const sizes = sizesOf(rest_);
  auto const row = rest_.substr(sizeof sizes, sizes.row);
  return {row.substr(0, sizes.key), row};
}

std::size_t Rows::firstSize() const { return sizeof(Sizes) + sizesOf(rest_).row; }

void Rows::add(String& block, Bytes key, Bytes row) {
  Sizes const sizes{static_cast<std::uint16_t>(key.size()), static_cast<std::uint16_t>(row.size())};
  block.append(reinterpret_cast<char const*>(&sizes), sizeof sizes);
  block += row;
}

// ---- free cells

void FreeCells::add(std::vector<std::uint32_t> const& cells) {
  auto& run = runs_[cells.size() < runs_.size() ? cells.size() : 0];
  run.insert(run.end(), cells.begin(), cells.end());
  size_ += cells.size();
}

void FreeCells::take(std::size_t count, std::vector<std::uint32_t>& cells) {
  auto* from = &runs_[count < runs_.size() ? count : 0];
  if (from->size() < count) from = &runs_[0];
  if (from->size() < count) {
    for (auto* run = from + 1; run != runs_.end(); ++run) {
      from->insert(from->end(), run->begin(), run->end());
      run->clear();
    }
  }
  auto const first = from->end() - static_cast<std::ptrdiff_t>(count);
  cells.assign(first, from->end());
  from->erase(first, from->end());
  size_ -= count;
}

// ---- the file

BlockFile::BlockFile(String path, String const& kind, std::uint32_t buckets)
    : path_(std::move(path)),
      kind_(kind),
      header_(headerOf(textOf(kind, buckets))),
      buckets_(buckets),
      salt_(hashOf(textOf(kind, buckets))),
      blockHead_(none),
      widenAt_(buckets) {
  static_assert(sizeof(Header) == 128 && sizeof(Cell) == 64);
}

BlockFile::~BlockFile() {
  if (memory_) munmap(memory_, size_);
}

bool BlockFile::map(int file, std::size_t size, bool writable) {
  int const access = writable ? PROT_READ | PROT_WRITE : PROT_READ;
  int const kind = file < 0 ? MAP_PRIVATE | MAP_ANONYMOUS : MAP_SHARED;
  auto* const memory = mmap(nullptr, size, access, kind, file, 0);
  if (memory == MAP_FAILED) return false;
  // Readers are notified when the last mapping for writing is closed. A forked child must not delay that.
  if (writable && file >= 0) madvise(memory, size, MADV_DONTFORK);
  memory_ = static_cast<char*>(memory);
  size_ = size;
  cells_ = static_cast<std::uint32_t>((size - sizeBeforeCells(buckets_)) / sizeof(Cell));
  writable_ = writable;
  if (file >= 0) inode_ = inodeOf(file);
  return true;
}

bool BlockFile::resize(std::size_t size) const {
  auto* const memory = mremap(memory_, size_, size, MREMAP_MAYMOVE);
  if (memory == MAP_FAILED) return false;
  memory_ = static_cast<char*>(memory);
  size_ = size;
  cells_ = static_cast<std::uint32_t>((size - sizeBeforeCells(buckets_)) / sizeof(Cell));
  return true;
}

String BlockFile::headerOf(String const& text) {
  REQUIRE(text.size() < sizeof(Header::text), "{} is too long a name", text);
  Header made{};
  text.copy(made.text, sizeof made.text);
  made.check = hashOf(Bytes(made.text, sizeof made.text));
  return {reinterpret_cast<char const*>(&made), offsetof(Header, rows)};
}

bool BlockFile::isHeaderIntact() const { return std::memcmp(memory_, header_.data(), header_.size()) == 0; }

void BlockFile::initialise() {
  header_.copy(memory_, header_.size());
  std::memset(&head(0), 0xFF, 8 * std::size_t(buckets_));
  std::fill_n(&stampOf(0), buckets_ / bucketsInStamp, 1);
}

std::unique_ptr<BlockFile> BlockFile::local(std::uint32_t buckets) {
  std::unique_ptr<BlockFile> made(new BlockFile({}, {}, buckets));
  if (!made->map(-1, sizeBeforeCells(buckets), true)) throw Kuv::Errno(errno, "mmap");
  made->initialise();
  return made;
}

std::unique_ptr<BlockFile> BlockFile::make(String const& path, String const& kind, std::uint32_t buckets) {
  unlink(path.c_str());  // a killed writer may have left a file there
  auto const file = openToWrite(path);
  std::unique_ptr<BlockFile> made(new BlockFile(path, kind, buckets));
  auto const size = sizeBeforeCells(buckets);
  int const error = allocate(file.get(), 0, size);
  if (error || !made->map(file.get(), size, true)) {
    unlink(path.c_str());
    throw Kuv::Errno(error ? error : errno, "posix_fallocate " + path);
  }
  made->initialise();
  return made;
}

BlockFile::Examined BlockFile::examine(int file, String const& kind) {
  struct stat now {};
  if (fstat(file, &now) < 0) return {State::damaged};
  Examined found{State::damaged, static_cast<std::size_t>(now.st_size)};
  if (found.size == 0) found.state = State::absent;  // a writer is just creating it
  Header header;
  if (pread(file, &header, sizeof header, 0) != sizeof header) return found;
  Bytes const text(header.text, sizeof header.text);
  if (hashOf(text) != header.check) return found;

  auto const start = textOf(kind, 0).size() - 1;
  found.state = State::foreign;
  if (text.substr(0, start) != Bytes(textOf(kind, 0)).substr(0, start)) return found;
  std::from_chars(text.data() + start, text.end(), found.buckets);
  found.state = found.size < sizeBeforeCells(found.buckets) ? State::damaged : State::good;
  return found;
}

std::unique_ptr<BlockFile> BlockFile::read(String const& path, String const& kind, State& state) {
  Descriptor const file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) {
    state = errno == ENOENT ? State::absent : State::damaged;
    return nullptr;
  }
  auto const found = examine(file.get(), kind);
  state = found.state;
  if (state != State::good) return nullptr;
  std::unique_ptr<BlockFile> known(new BlockFile(path, kind, found.buckets));
  if (known->map(file.get(), found.size, false)) return known;
  state = State::damaged;
  return nullptr;
}

// Finds the number of buckets of a file with a damaged header, by trying which number makes a block readable. Returns 0
// if none does.
std::uint32_t BlockFile::guess(int file, String const& kind, std::size_t size, std::uint32_t least) {
  for (auto buckets = least; sizeBeforeCells(buckets) <= size; buckets *= 4) {
    BlockFile rows({}, kind, buckets);
    if (!rows.map(file, size, false)) return 0;
    rows.writable_ = true;  // keeps reach() from checking whether the file has grown
    Bytes block;
    for (std::uint32_t bucket = 0; bucket < buckets; ++bucket) {
      if (rows.load(bucket, block) == Found::yes) return buckets;
    }
  }
  return 0;
}

std::unique_ptr<BlockFile> BlockFile::write(String const& path, String const& kind, std::uint32_t buckets) {
  WriteLock lock(path);
  auto const file = openToWrite(path);
  auto found = examine(file.get(), kind);
  std::unique_ptr<BlockFile> old;
  if (found.state == State::damaged) found.buckets = guess(file.get(), kind, found.size, buckets);
  if (found.buckets) {
    old.reset(new BlockFile(path, kind, found.buckets));
    if (!old->map(file.get(), found.size, true)) throw Kuv::Errno(errno, "mmap " + path);
    old->lock_ = std::move(lock);
    if (unsigned const emptied = old->repair()) TRACE(0, "{}: {} damaged blocks, their rows are gone", path, emptied);
    if (found.buckets >= buckets) return old;
  }
  if (!old && found.state != State::absent)
    TRACE(0, "{}: this file contains other rows or is damaged, and is created again", path);

  if (old) {
    auto wider = old->moveTo(buckets);
    return wider ? std::move(wider) : std::move(old);
  }
  auto made = make(path + "~", kind, buckets);
  if (!made->takeName(path)) throw Kuv::Errno(errno, "rename " + path);
  made->lock_ = std::move(lock);
  retire(file.get());
  return made;
}

std::unique_ptr<BlockFile> BlockFile::widened() {
  if (rows() < widenAt_ || buckets_ >= mostBuckets) return nullptr;
  widenAt_ *= 2;  // if there is no memory now, the next attempt is made with twice as many rows
  return moveTo(4 * buckets_);
}

std::unique_ptr<BlockFile> BlockFile::moveTo(std::uint32_t buckets) try {
  auto wider = path_.empty() ? local(buckets) : make(path_ + "~", kind_, buckets);
  if (!wider->take(*this)) {
    if (!path_.empty()) unlink(wider->path_.c_str());
    return nullptr;
  }
  if (!path_.empty() && !wider->takeName(path_)) return nullptr;
  wider->lock_ = std::move(lock_);
  put(header().replaced, 1);
  return wider;
} catch (Kuv::Errno const&) {
  return nullptr;
}

bool BlockFile::takeName(String const& path) {
  bool const done = rename(path_.c_str(), path.c_str()) == 0;
  int const error = errno;
  if (!done) unlink(path_.c_str());
  errno = error;
  path_ = path;
  return done;
}

void BlockFile::remove(String const& path, bool onlyTry) {
  WriteLock const lock(path);
  if (onlyTry) return;
  auto const file = openToWrite(path);
  unlink(path.c_str());
  retire(file.get());
}

// Marks a file as replaced. Its readers see that at once, but the directory's notifications only later.
void BlockFile::retire(int file) {
  std::uint64_t const yes = 1;
  [[maybe_unused]] auto const marked = pwrite(file, &yes, sizeof yes, offsetof(Header, replaced));
}

// Copies all rows from the other file. They come in the order of this file's buckets, so each bucket is written only
// once.
bool BlockFile::take(BlockFile const& other) {
  String block;
  std::uint32_t bucket = 0;
  int rows = 0;
  auto const finish = [&] {
    bool const done = block.empty() || store(bucket, block, std::exchange(rows, 0));
    block.clear();
    return done;
  };
  for (std::uint32_t from = 0; from < other.buckets_; ++from) {
    Bytes all;
    if (other.load(from, all) != Found::yes) continue;
    for (Rows at(all); !at.empty(); at.pop(), ++rows) {
      auto const [key, row] = at.first();
      auto const to = bucketOf(hashOf(key));
      if (to != bucket && !finish()) return false;
      bucket = to;
      Rows::add(block, key, row);
    }
  }
  return finish();
}

BlockFile::Header& BlockFile::header() const { return *reinterpret_cast<Header*>(memory_); }
std::uint64_t& BlockFile::head(std::uint32_t bucket) const {
  return reinterpret_cast<std::uint64_t*>(memory_ + sizeof(Header))[bucket];
}
std::uint64_t& BlockFile::stampOf(std::uint32_t bucket) const { return (&head(buckets_))[bucket / bucketsInStamp]; }
BlockFile::Cell& BlockFile::cell(std::uint32_t number) const {
  return reinterpret_cast<Cell*>(memory_ + sizeBeforeCells(buckets_))[number];
}

std::uint64_t BlockFile::stamp(std::uint32_t bucket) const { return get(stampOf(bucket), std::memory_order_acquire); }
std::uint64_t BlockFile::version(std::uint32_t bucket) const { return get(head(bucket), std::memory_order_acquire); }
std::size_t BlockFile::rows() const { return get(header().rows); }
std::uint64_t BlockFile::writes() const { return get(header().writes, std::memory_order_acquire); }
bool BlockFile::replaced() const { return lost_ || get(header().replaced) != 0; }
bool BlockFile::named() const { return inodeOf(path_) == inode_; }
void BlockFile::touch() const { utimensat(AT_FDCWD, path_.c_str(), nullptr, 0); }

// ---- reading

// Whether there is a cell with this number. If the file has grown since it was mapped, the rest is mapped first.
bool BlockFile::reach(std::uint32_t cell) const {
  if (cell < cells_) return true;
  if (writable_) return false;
  struct stat now {};
  lost_ = stat(path_.c_str(), &now) < 0 || now.st_ino != inode_;
  if (lost_ || static_cast<std::size_t>(now.st_size) <= size_) return false;
  return resize(now.st_size) && cell < cells_;
}

Found BlockFile::load(std::uint32_t bucket, Bytes& block) const {
  for (;;) {
    auto const now = loaded_ = version(bucket);
    if (cellOf(now) == none) return Found::no;
    if (now != blockHead_ || bucket != blockBucket_) {
      blockHead_ = none;
      bool const sound = copy(bucket, now);
      std::atomic_thread_fence(std::memory_order_acquire);
      if (get(head(bucket)) != now) continue;
      if (!sound) return Found::unreadable;
      blockHead_ = now;
      blockBucket_ = bucket;
    }
    block = Bytes(reinterpret_cast<char const*>(block_.data()), blockSize_);
    return Found::yes;
  }
}

// Copies the block that belongs to this head to block_. Returns false if the block is damaged, or was overwritten
// meanwhile.
bool BlockFile::copy(std::uint32_t bucket, std::uint64_t head) const {
  auto number = cellOf(head);
  if (!reach(number)) return false;
  blockSize_ = get(cell(number).link) >> 32;
  auto const check = get(cell(number).check);
  auto const count = (blockSize_ + Cell::bytes - 1) / Cell::bytes;
  if (count == 0 || count > cells_) return false;

  block_.resize(count * Cell::words);
  blockCells_.clear();
  auto seed = seedOf(salt_, bucket, head);
  for (auto* to = block_.data();; to += Cell::words) {
    auto& from = cell(number);
    for (std::size_t i = 0; i < Cell::words; ++i) to[i] = get(from.data[i]);
    seed = (seed ^ number) * factor;
    blockCells_.push_back(number);
    if (blockCells_.size() == count) break;
    number = static_cast<std::uint32_t>(get(from.link));
    if (!reach(number)) return false;
  }
  return XXH3_64bits_withSeed(block_.data(), blockSize_, seed) == check;
}

// Copies the file's bytes, first the heads and then the cells. This takes a tenth of the time that reading the rows
// would take. Buckets whose heads have changed in between are then read one by one.
std::unique_ptr<BlockFile> BlockFile::copied() const {
  std::unique_ptr<BlockFile> copy(new BlockFile({}, kind_, buckets_));
  if (!copy->map(-1, size_, true)) throw std::bad_alloc();
  madvise(copy->memory_, size_, MADV_HUGEPAGE);  // otherwise, page faults take most of the time
  Descriptor const file(open(path_.c_str(), O_RDONLY | O_CLOEXEC));
  auto const read = [&](std::size_t from, std::size_t to) {
    auto const size = pread(file.get(), copy->memory_ + from, to - from, static_cast<off_t>(from));
    std::atomic_thread_fence(std::memory_order_acquire);
    return size == static_cast<ssize_t>(to - from);
  };
  auto const firstCell = sizeBeforeCells(buckets_);
  bool whole = inodeOf(file.get()) == inode_ && read(0, firstCell);  // false if the file has been replaced
  reach(cells_);                                                     // maps the rest of the file if it has grown
  if (!copy->resize(size_)) throw std::bad_alloc();
  whole = read(firstCell, size_) && whole;

  copy->writes_ = copy->lastWrite();
  for (std::uint32_t bucket = 0; bucket < buckets_; ++bucket) {
    if (whole && version(bucket) == copy->version(bucket)) continue;
    Bytes block;
    if (load(bucket, block) != Found::yes) block = {};
    if (!copy->store(bucket, block, 0)) throw std::bad_alloc();
  }
  return copy;
}

// ---- writing

bool BlockFile::store(std::uint32_t bucket, Bytes block, int added) {
  Bytes old;
  if (load(bucket, old) != Found::yes) blockCells_.clear();
  auto const count = (block.size() + Cell::bytes - 1) / Cell::bytes;
  if (!provide(count, blockCells_.size())) return false;

  free_.take(count, cellsTaken_);
  auto const next = (writes_ + 1) << 32 | (count ? cellsTaken_[0] : none);
  if (count) fill(bucket, next, block);
  if (added > 0) put(header().rows, rows() + added);
  publish(bucket, next);
  if (added < 0) put(header().rows, rows() + added);
  free_.add(blockCells_);
  return true;
}

// Writes the block into the cells that were taken for it. The fence pairs with the one in load(): a reader that sees
// new data in a reused cell then also sees the new head of the bucket that used the cell before, and starts again.
void BlockFile::fill(std::uint32_t bucket, std::uint64_t head, Bytes block) {
  std::atomic_thread_fence(std::memory_order_release);
  auto seed = seedOf(salt_, bucket, head);
  auto rest = block;
  for (std::size_t i = 0; i < cellsTaken_.size(); ++i) {
    auto& to = cell(cellsTaken_[i]);
    std::uint64_t data[Cell::words] = {};
    rest.remove_prefix(rest.copy(reinterpret_cast<char*>(data), sizeof data));
    for (std::size_t word = 0; word < Cell::words; ++word) put(to.data[word], data[word]);
    put(to.link, rest.empty() ? none : cellsTaken_[i + 1]);
    seed = (seed ^ cellsTaken_[i]) * factor;
  }
  auto& first = cell(cellsTaken_[0]);
  put(first.link, first.link | static_cast<std::uint64_t>(block.size()) << 32);
  put(first.check, XXH3_64bits_withSeed(block.data(), block.size(), seed));
}

void BlockFile::publish(std::uint32_t bucket, std::uint64_t next) {
  put(header().writes, 2 * ++writes_ - 1);
  put(stampOf(bucket), 2 * writes_);
  put(head(bucket), next, std::memory_order_release);
  put(stampOf(bucket), 2 * writes_ + 1, std::memory_order_release);
  put(header().writes, 2 * writes_, std::memory_order_release);
}

// Makes sure that there are enough free cells for a block. Only a block that doesn't get longer may use the reserve.
bool BlockFile::provide(std::size_t cells, std::size_t old) {
  auto const wanted = cells <= old ? cells : cells + std::max(reserve_, cells);
  needed_ = wanted;
  if (!hasRoom()) return false;
  reserve_ = std::max(reserve_, cells);
  return true;
}

bool BlockFile::hasRoom() {
  while (free_.size() < needed_) {
    if (!grow()) return false;
  }
  return true;
}

bool BlockFile::grow() {
  auto const from = cells_;
  auto const size = sizeBeforeCells(buckets_) + (from + std::clamp(from / 4, leastGrowth, mostGrowth)) * sizeof(Cell);
  if (!path_.empty()) {
    Descriptor const file(open(path_.c_str(), O_RDWR | O_CLOEXEC));
    if (!file || inodeOf(file.get()) != inode_) return false;
    if (int const error = allocate(file.get(), size_, size)) {
      errno = error;
      return false;
    }
  }
  if (!resize(size)) return false;
  for (auto number = from; number < cells_; ++number) free_.add(number);
  return true;
}

std::uint64_t BlockFile::lastWrite() const {
  std::uint64_t last = 0;
  for (std::uint32_t bucket = 0; bucket < buckets_; bucket += bucketsInStamp) last = std::max(last, stamp(bucket) / 2);
  return last;
}

unsigned BlockFile::repair() {
  header_.copy(memory_, header_.size());
  writes_ = std::max(writes_, lastWrite());  // no version is used twice, even if the stamps are damaged
  std::vector<bool> used(cells_);
  std::size_t rows = 0;
  unsigned emptied = 0;
  for (std::uint32_t bucket = 0; bucket < buckets_; ++bucket) {
    Bytes block;
    auto const found = load(bucket, block);
    if (found == Found::unreadable) {
      publish(bucket, (writes_ + 1) << 32 | none);
      ++emptied;
    }
    if (found != Found::yes) continue;
    for (auto const number : blockCells_) used[number] = true;
    reserve_ = std::max(reserve_, blockCells_.size());
    for (Rows at(block); !at.empty(); at.pop()) ++rows;
  }
  put(header().rows, rows);
  for (std::uint32_t bucket = 0; bucket < buckets_; bucket += bucketsInStamp) {
    if (stamp(bucket) % 2 == 0) put(stampOf(bucket), 2 * ++writes_ + 1);  // a killed writer left it incomplete
  }
  put(header().writes, 2 * writes_);
  free_ = {};
  for (std::uint32_t number = 0; number < cells_; ++number) {
    if (!used[number]) free_.add(number);
  }
  return emptied;
}

}  // namespace Quarm
