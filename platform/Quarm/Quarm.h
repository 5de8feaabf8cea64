// Tables: collections of rows in shared memory, which one process writes and others read while it runs.
//
//   struct ArpEntry {
//     ArpKey key;
//     EthAddr ethAddr;
//     KUV_VALUE(ArpEntry, key, ethAddr)
//   };
//   struct Status : Quarm::Table {
//     using Table::Table;
//     QUARM_ROWS(ArpEntry, arpEntry)
//   };
//
// A row is a value; its first field is its key. The line gives the operations of a KUV_MAP (x stands for the name):
//
//   x(), x().from(key)   to walk, in an order of the table's own that no write changes; every step survives every write
//   x(key), xHas(key)    a copy of the row, or the default value
//   xFind(key, row)      also tells a row that cannot be read from one that is absent
//   xIs(row), xDel(key), xDelAll()
//   xChanged             the key of each row that was added, changed or removed
//
// Once xIs returns every process sees the row. Watchers in the writing process are called inside the write, those in
// other processes on a later turn of their loop; several changes of a row may then be one notice, and a handler may
// read a newer row than the one it was told of. A table that was never mounted (SharedMem.h) is an object of this
// process only.
//
// Rows are packed, found and kept behind one interface for all types, so that a declaration costs the compiler next to
// nothing.
#pragma once

#include "Kuv/Entity.h"
#include "Quarm/Packing.h"

namespace KuvSharedMem {
class EntityManager;
}

namespace Quarm {
class BlockFile;
enum class Found : std::uint8_t { no, yes, unreadable };

namespace Impl {
struct RowType {  // what the common code must know of a row
  Packing const& (*keyPacking)();
  Packing const& (*packing)();
  Kuv::ValueType const& keyText;
  Kuv::ValueType const& text;
  void* (*make)();
  void (*destroy)(void* row);
  void* (*keyOf)(void* row);
};

struct First {
  template <class Key, class... Rest> Key& operator()(Key& key, Rest&...) const { return key; }
};
template <class Row> auto& keyOf(Row& row) { return row.kuvFields(First()); }
}  // namespace Impl
template <class Row> using KeyOf = std::remove_cvref_t<decltype(Impl::keyOf(std::declval<Row&>()))>;

// One collection, whatever its rows are: keys and rows are handed over by their addresses.
class QuarmMapBase : public Kuv::Member {
 public:
  ~QuarmMapBase() override;
  std::size_t size() const;
  bool writable() const;
  void delAll();
  // Traces the first one. The writing process also removes what cannot be read.
  void doCorruptionDetected(String const& message) const;

  // For the one who mounts it. create throws Kuv::Errno and changes nothing then.
  void create(String const& file, std::uint32_t capacity);  // writes it from now on
  void attach(String const& file);                          // reads it, now or once it is there
  void resign();                                            // writes no more and tells nothing, but reads on
  Kuv::Signal<> const& written() const;                     // the first write since the last ring()
  void ring();                                              // wakes the other processes
  Kuv::Signal<> const& incomplete() const;                  // a write found no memory, or damage has cost rows: told
  bool hasRoom();                                           // once until this is true; then it is to be written again
  bool deliver(std::size_t& most);                          // tells what another process wrote; false: there is more
  Kuv::Signal<> const& unreadable() const;                  // its file could not be read: try deliver() again

 protected:
  explicit QuarmMapBase(Impl::RowType const& type);
  Found find(void const* key, void* row) const;             // row: null, or filled
  bool seek(void const* key, bool after, void* row) const;  // the next row from the key on; null: the first one
  bool put(void const* row);                                // false: refused
  bool erase(void const* key, void* row);                   // false: it is not there
  void follow() const;                                      // from now on other processes' changes are told
  virtual void tell(void const* key) const = 0;

  Kuv::Tree tree() const override;
  void treeIs(Kuv::Tree const& change) override;

 private:
  struct State;
  struct Scratch;
  bool readable() const;
  BlockFile* file() const;
  Found load(BlockFile const& file, std::uint32_t bucket, Bytes& block) const;
  Found read(std::uint64_t hash, Bytes& block) const;
  bool replace(std::uint64_t hash, int added);
  bool refuse(char const* why) const;
  bool lack() const;
  void rowTreeIs(String const& name, Kuv::Tree const& part);
  void announce() const;
  std::unique_ptr<State> const state_;
};

class Table : public Kuv::Entity {
 public:
  explicit Table(String name = {}) : name_(std::move(name)) {}
  String const& name() const { return name_; }  // as given, or the last part of its path
  bool writable() const;
  virtual void handleMounted() {}  // this process writes it now; an earlier writer's rows are there

 private:
  friend class QuarmMapBase;
  friend class KuvSharedMem::EntityManager;
  String name_;
  std::vector<QuarmMapBase*> collections_;
};

template <class Row> class Walk;

template <class Row> class QuarmMap : public QuarmMapBase {
 public:
  using Key = KeyOf<Row>;
  QuarmMap() : QuarmMapBase(type) {}

  Found find(Key const& key, Row& row) const { return QuarmMapBase::find(&key, &row); }
  Row get(Key const& key) const {
    Row row{};
    QuarmMapBase::find(&key, &row);
    return row;
  }
  bool has(Key const& key) const { return QuarmMapBase::find(&key, nullptr) == Found::yes; }
  bool set(Row const& row) { return put(&row); }
  Row del(Key const& key) {
    Row old{};
    erase(&key, &old);
    return old;
  }

  Quarm::Walk<Row> walk() const { return Quarm::Walk<Row>(this); }

  Kuv::Signal<Key const&> const& changed() const {
    follow();
    return changed_;
  }

 private:
  friend class Walk<Row>;
  void tell(void const* key) const override {
    auto const own = *static_cast<Key const*>(key);  // the caller's may stand in what a watcher deletes
    changed_(own);
  }

  static constexpr Impl::RowType type{&packing<Key>,
                                      &packing<Row>,
                                      Kuv::valueType<Key>,
                                      Kuv::valueType<Row>,
                                      []() -> void* { return new Row{}; },
                                      [](void* row) { delete static_cast<Row*>(row); },
                                      [](void* row) -> void* { return &Impl::keyOf(*static_cast<Row*>(row)); }};
  Kuv::Signal<Key const&> changed_;
};

// for (auto const& [key, row] : table->x()); each step looks for the row behind the one in hand.
template <class Row> class Walk {
  using Key = KeyOf<Row>;

 public:
  explicit Walk(QuarmMap<Row> const* rows) : rows_(rows), hold_(rows->owner()) {}
  Walk from(Key const& key) const {  // a bookmark, or the one behind it
    Walk walk = *this;
    walk.from_ = key;
    walk.whole_ = false;
    return walk;
  }
  std::size_t size() const { return rows_->size(); }
  bool empty() const { return size() == 0; }

  struct Item {
    Key const& first;
    Row const& second;
  };
  class Iterator {
   public:
    Iterator(Walk const& walk, Key const* from)
        : rows_(walk.rows_), hold_(walk.hold_), there_(rows_->seek(from, false, &row_)) {}
    Item operator*() const { return {Impl::keyOf(row_), row_}; }
    Iterator& operator++() {
      there_ = rows_->seek(&Impl::keyOf(row_), true, &row_);
      return *this;
    }
    bool operator==(std::nullptr_t) const { return !there_; }

   private:
    QuarmMap<Row> const* rows_;
    Ptr<Kuv::Entity const> hold_;
    Row row_{};
    bool there_;
  };
  Iterator begin() const { return Iterator(*this, whole_ ? nullptr : &from_); }
  std::nullptr_t end() const { return nullptr; }

 private:
  QuarmMap<Row> const* rows_;
  Ptr<Kuv::Entity const> hold_;
  Key from_{};
  bool whole_ = true;
};

}  // namespace Quarm

#define QUARM_ROWS(Row, x)                                                                          \
  KUV_DECLARED(x)                                                                                   \
  Quarm::QuarmMap<Row> x##_;                                                                        \
  using x##Row_ = Row;                                                                              \
  using x##Key_ = Quarm::QuarmMap<Row>::Key;                                                        \
  KUV_LAZY Quarm::Walk<x##Row_> x() const { return x##_.walk(); }                                   \
  KUV_LAZY x##Row_ x(x##Key_ const& key) const { return x##_.get(key); }                            \
  KUV_LAZY bool x##Has(x##Key_ const& key) const { return x##_.has(key); }                          \
  KUV_LAZY Quarm::Found x##Find(x##Key_ const& key, Row& row) const { return x##_.find(key, row); } \
  KUV_LAZY bool x##Is(x##Row_ const& row) { return x##_.set(row); }                                 \
  KUV_LAZY x##Row_ x##Del(x##Key_ const& key) { return x##_.del(key); }                             \
  KUV_LAZY void x##DelAll() { x##_.delAll(); }                                                      \
  Kuv::Signal<x##Key_ const&> const& x##Changed() const { return x##_.changed(); }
