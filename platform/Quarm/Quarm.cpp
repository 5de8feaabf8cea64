#include "Quarm/Quarm.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "Brisktrace/Trace.h"
#include "Quarm/Follower.h"

namespace Quarm {

namespace {
constexpr std::uint32_t usualCapacity = 128;  // tables grow when needed

// The place of a key's row in its block, or the place where it would be inserted.
struct Slot {
  std::size_t at, size;  // size 0: there is no such row
  Bytes row;
};
Slot slotOf(Bytes block, Place const& place) {
  Rows rows(block);
  for (; !rows.empty(); rows.pop()) {
    auto const [key, row] = rows.first();
    if (key == place.key) return {block.size() - rows.size(), rows.firstSize(), row};
    if (place < Place(key)) break;
  }
  return {block.size() - rows.size(), 0, {}};
}
}  // namespace

struct QuarmMapBase::State {
  State(Impl::RowType const& type, char const* name)
      : type(type),
        key(type.keyPacking()),
        row(type.packing()),
        kind(Kuv::format("{} {}", name, hashOf(row.layout()))) {}

  Impl::RowType const& type;
  Packing const& key;
  Packing const& row;
  String const kind;  // identifies the files that contain such rows

  // The table's name in traces.
  String const& called(String const& name) const { return path.empty() ? name : path; }

  String path;         // empty: the table exists only in this process
  bool writes = true;  // this process writes the table, and no other one does
  std::unique_ptr<BlockFile> file;
  BlockFile::State fileState = BlockFile::State::absent;

  bool watched = false;
  std::unique_ptr<Follower> follower;       // exists while another process writes a table with watchers here
  Follower::Keys changed;                   // the keys for which watchers are still to be called
  Follower::Keys::value_type lastNotified;  // the last key for which they were called

  Kuv::Signal<> written;
  bool rung = true;
  bool refused = false, damaged = false;  // already traced
  Kuv::Signal<> incomplete, unreadable;
  bool lacks = false;    // rows are missing, and incomplete was called
  String packed, block;  // members, so that their memory is reused
};

// An empty row that other rows can be unpacked into.
struct QuarmMapBase::Scratch {
  explicit Scratch(Impl::RowType const& type) : row(type.make()), key(type.keyOf(row)), type(type) {}
  Scratch(Scratch const&) = delete;
  ~Scratch() { type.destroy(row); }
  void* const row;
  void* const key;
  Impl::RowType const& type;
};

QuarmMapBase::QuarmMapBase(Impl::RowType const& type) : state_(std::make_unique<State>(type, name())) {
  static_cast<Table*>(owner())->collections_.push_back(this);
}

QuarmMapBase::~QuarmMapBase() = default;

// ---- reading

// The file to read now. A reader opens the file as soon as it exists, and opens the new one when it has been replaced.
BlockFile* QuarmMapBase::file() const {
  auto& s = *state_;
  if (s.writes || (s.file && !s.file->replaced())) return s.file.get();
  s.file = BlockFile::read(s.path, s.kind, s.fileState);
  if (s.follower) readable() ? s.follower->moveTo(s.file.get()) : s.follower->cannotRead();
  if (!readable()) {
    doCorruptionDetected(s.path + ": it cannot be read");
    s.unreadable();
  }
  return s.file.get();
}

// False: the file is damaged, or no descriptor is free.
bool QuarmMapBase::readable() const { return state_->writes || state_->fileState != BlockFile::State::damaged; }

Found QuarmMapBase::load(BlockFile const& file, std::uint32_t bucket, Bytes& block) const {
  // This process does not need the header any more, but readers that open the file later do.
  if (state_->writes && !file.isHeaderIntact())
    doCorruptionDetected(state_->called(name()) + ": its header is damaged");
  auto const found = file.load(bucket, block);
  if (found != Found::yes) block = {};
  if (state_->follower) state_->follower->seen(file, bucket, found, block, state_->changed);
  if (found == Found::unreadable && !file.replaced()) {
    doCorruptionDetected(Kuv::format("{}: the rows of bucket {} cannot be read", state_->called(name()), bucket));
  }
  return found;
}

Found QuarmMapBase::read(std::uint64_t hash, Bytes& block) const {
  for (;;) {
    auto const* file = this->file();
    if (!file) return readable() ? Found::no : Found::unreadable;
    auto const found = load(*file, file->bucketOf(hash), block);
    if (!file->lost()) return found;
  }
}

Found QuarmMapBase::find(void const* key, void* row) const {
  auto& s = *state_;
  s.packed.clear();
  s.key.pack(s.packed, key);
  Bytes block;
  auto const found = read(hashOf(s.packed), block);
  if (found != Found::yes) return found;
  for (Rows rows(block); !rows.empty(); rows.pop()) {
    if (rows.first().key != s.packed) continue;
    if (row) s.row.unpack(rows.first().row, row);
    return Found::yes;
  }
  return Found::no;
}

bool QuarmMapBase::seek(void const* key, bool after, void* row) const {
  auto& s = *state_;
  auto const* file = this->file();
  if (!file) return false;
  s.packed.clear();
  if (key) s.key.pack(s.packed, key);
  Place const place(s.packed);
  bool first = key;  // in later buckets, all rows come after the key
  for (auto bucket = key ? file->bucketOf(place.hash) : 0; bucket < file->buckets(); ++bucket, first = false) {
    Bytes block;
    auto const found = load(*file, bucket, block);
    if (file->lost()) return seek(key, after, row);
    for (Rows rows(found == Found::yes ? block : Bytes()); !rows.empty(); rows.pop()) {
      auto const at = rows.first();
      if (first && (at.key == place.key ? after : Place(at.key) < place)) continue;
      s.row.unpack(at.row, row);
      return true;
    }
  }
  return false;
}

std::size_t QuarmMapBase::size() const {
  auto const* file = this->file();
  return file ? file->rows() : 0;
}

bool QuarmMapBase::writable() const { return state_->writes; }
bool Table::writable() const {
  return std::all_of(collections_.begin(), collections_.end(), [](auto const* rows) { return rows->writable(); });
}

void QuarmMapBase::doCorruptionDetected(String const& message) const {
  auto& s = *state_;
  if (!std::exchange(s.damaged, true)) TRACE(0, "{}", message);
  if (!s.writes || !s.file) return;
  s.file->repair();
  announce();
  reportMissingRows();
}

// ---- writing

bool QuarmMapBase::put(void const* row) {
  auto& s = *state_;
  if (!s.writes) return refuse("this process only reads it");
  auto const* const key = s.type.keyOf(const_cast<void*>(row));
  s.packed.clear();
  s.key.pack(s.packed, key);
  auto const keySize = s.packed.size();
  s.packed.clear();
  s.row.pack(s.packed, row);
  if (s.packed.size() > Rows::mostBytes) return refuse("the row is too long");
  if (!s.file) s.file = BlockFile::local(usualCapacity);

  Place const place(Bytes(s.packed).substr(0, keySize));
  Bytes block;
  read(place.hash, block);
  auto const slot = slotOf(block, place);
  if (slot.size && slot.row == s.packed) return true;
  s.block = block.substr(0, slot.at);
  Rows::add(s.block, place.key, s.packed);
  s.block += block.substr(slot.at + slot.size);
  if (!replace(place.hash, slot.size ? 0 : 1)) return reportMissingRows();
  notify(key);
  return true;
}

bool QuarmMapBase::erase(void const* key, void* row) {
  auto& s = *state_;
  if (!s.writes) return refuse("this process only reads it");
  s.packed.clear();
  s.key.pack(s.packed, key);
  Place const place(s.packed);
  Bytes block;
  read(place.hash, block);
  auto const slot = slotOf(block, place);
  if (!slot.size) {
    if (s.damaged) notify(key);  // damage may have removed the row without calling the watchers
    return false;
  }
  s.row.unpack(slot.row, row);
  s.block = block.substr(0, slot.at);
  s.block += block.substr(slot.at + slot.size);
  if (!replace(place.hash, -1)) return reportMissingRows();
  notify(s.type.keyOf(row));
  return true;
}

void QuarmMapBase::delAll() {
  Ptr<Kuv::Entity> const hold(owner());
  Scratch const old(state_->type);
  for (bool more = seek(nullptr, false, old.row); more; more = seek(old.key, true, old.row)) erase(old.key, old.row);
}

// Replaces the bucket's block by the one that was built in State::block. Enlarges the file if needed.
bool QuarmMapBase::replace(std::uint64_t hash, int added) {
  auto& s = *state_;
  if (!s.file->store(s.file->bucketOf(hash), s.block, added)) return refuse(reasonOf(errno));
  announce();
  if (auto wider = s.file->widened()) {
    bool const lost = wider->rows() < s.file->rows();
    s.file = std::move(wider);
    if (lost) doCorruptionDetected(s.called(name()) + ": rows could not be read when it grew");
  }
  return true;
}

bool QuarmMapBase::reportMissingRows() const {
  if (!std::exchange(state_->lacks, true)) state_->incomplete();
  return false;
}

Kuv::Signal<> const& QuarmMapBase::incomplete() const { return state_->incomplete; }
Kuv::Signal<> const& QuarmMapBase::unreadable() const { return state_->unreadable; }

bool QuarmMapBase::hasRoom() {
  auto& s = *state_;
  if (s.writes && s.file && !s.file->hasRoom()) return false;
  s.lacks = false;
  if (std::exchange(s.refused, false)) TRACE(0, "{}: writes are accepted again", s.called(name()));
  return true;
}

bool QuarmMapBase::refuse(char const* why) const {
  if (!std::exchange(state_->refused, true)) TRACE(0, "{}: a write is refused, {}", state_->called(name()), why);
  return false;
}

void QuarmMapBase::announce() const {
  if (std::exchange(state_->rung, false)) state_->written();
}

// ---- as JSON: the rows by their keys

Kuv::Tree QuarmMapBase::tree() const {
  auto const& type = state_->type;
  Kuv::Tree all(Kuv::Tree::Kind::parts);
  Scratch const at(type);
  for (bool more = seek(nullptr, false, at.row); more; more = seek(at.key, true, at.row)) {
    all.parts.emplace_back(Kuv::Impl::textOf(at.key, type.keyText), Kuv::Impl::treeOf(at.row, type.text));
  }
  return all;
}

void QuarmMapBase::treeIs(Kuv::Tree const& change) {
  if (change.kind != Kuv::Tree::Kind::parts) Kuv::Impl::refuse(change);
  for (auto const& [name, part] : change.parts) try {
      rowTreeIs(name, part);
    } catch (std::invalid_argument const& failure) {
      throw std::invalid_argument("/" + name + failure.what());
    }
}

void QuarmMapBase::rowTreeIs(String const& name, Kuv::Tree const& part) {
  auto const& type = state_->type;
  Scratch const wanted(type), now(type);
  Kuv::Impl::fromText(name, wanted.key, type.keyText);
  if (part.kind == Kuv::Tree::Kind::nothing) return void(erase(wanted.key, now.row));
  find(wanted.key, wanted.row);
  type.text.read(part, wanted.row);
  Kuv::Impl::fromText(name, wanted.key, type.keyText);  // a different key inside the row is ignored
  put(wanted.row);
}

// ---- between processes

void QuarmMapBase::create(String const& path, std::uint32_t capacity) {
  auto& s = *state_;
  auto file = BlockFile::write(path, s.kind, std::bit_ceil(std::max(capacity ? capacity : usualCapacity, 128U)));
  if (s.follower) {  // collect earlier writers' changes that the watchers do not know yet
    if (!s.file || !s.file->named()) s.follower->moveTo(file.get());
    s.follower->compare(file.get(), s.changed, std::numeric_limits<std::size_t>::max());
    s.follower.reset();
  }
  s.file = std::move(file);
  s.path = path;
  s.writes = true;
  // Opening the file may have repaired damage. The notification also makes this process call deliver() for s.changed.
  s.file->touch();
}

void QuarmMapBase::attach(String const& path) {
  auto& s = *state_;
  ring();
  s.path = path;
  s.writes = false;
  s.file.reset();
  s.follower.reset();
  if (s.watched) follow();
}

void QuarmMapBase::resign() {
  auto& s = *state_;
  if (s.path.empty()) return;
  ring();
  s.follower.reset();
  s.changed.clear();
  s.writes = false;
  s.file.reset();
}

Kuv::Signal<> const& QuarmMapBase::written() const { return state_->written; }

void QuarmMapBase::ring() {
  if (!std::exchange(state_->rung, true) && state_->writes && state_->file) state_->file->touch();
}

void QuarmMapBase::follow() const {
  auto& s = *state_;
  s.watched = true;
  while (!s.writes && !s.follower) {
    s.follower = std::make_unique<Follower>(file());
    if (s.file && s.file->lost()) s.follower.reset();  // a larger file has just replaced it
  }
}

bool QuarmMapBase::deliver(std::size_t& most) {
  auto& s = *state_;
  bool all = true;
  if (s.follower) {
    if (s.file && !s.file->named()) s.file.reset();
    auto const* const now = file();
    if (!readable()) return true;
    all = s.follower->compare(now, s.changed, most);
  }
  Scratch const at(s.type);
  for (; !s.changed.empty() && most > 0; --most) {
    auto next = s.changed.upper_bound(s.lastNotified);  // continues after the last key, so that no key waits for ever
    if (next == s.changed.end()) next = s.changed.begin();
    s.lastNotified = s.changed.extract(next).value();
    s.key.unpack(s.lastNotified.second, at.key);
    notify(at.key);  // may release this collection, or find out that it cannot be read
    if (s.follower && !readable()) {
      s.changed.insert(s.lastNotified);
      return true;
    }
  }
  return all && s.changed.empty();
}

bool QuarmMapBase::allDelivered() const {
  auto const& s = *state_;
  auto const* const now = file();  // the writer may have created or replaced it
  return readable() && s.changed.empty() && (!s.follower || s.follower->upToDate(now));
}

}  // namespace Quarm
