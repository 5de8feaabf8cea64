// Keeps tables in shared memory. One process writes a table, while others read it.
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
// A row is a struct, and its first field is its key. QUARM_ROWS declares a collection of rows, with the operations of a
// KUV_MAP. Below, x is the collection's name:
//
//   x(), x().from(key)   iterates over the rows in a fixed order (not that of the keys); rows may change meanwhile
//   x(key), xHas(key)    a copy of the row, or the default value if there is none; whether the row exists
//   xFind(key, row)      also distinguishes a row that cannot be read from a row that does not exist
//   xIs(row), xDel(key), xDelAll()
//   xChanged             the key of each row that was added, changed or removed
//
// When xIs returns, all processes can read the row. Watchers in the writing process are called before xIs returns.
// Watchers in other processes are called in a later turn of their event loop. They may be called once for several
// changes of a row, and may find a newer row than the one that caused the call. A table that is not mounted
// (SharedMem.h) exists only in this process.
//
// The code that packs, finds and stores rows is the same for all types, so a declaration takes very little compile
// time.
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
struct RowType {  // what the common code needs to know about a type of rows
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

// A collection with rows of any type. Keys and rows are passed as untyped pointers.
class QuarmMapBase : public Kuv::Member {
 public:
  ~QuarmMapBase() override;
  std::size_t size() const;
  bool writable() const;
  void delAll();
  // Handles damage. Only the first message is traced. The writing process also removes the rows that cannot be read,
  // and calls incomplete().
  void doCorruptionDetected(String const& message) const;

  // Called by the code that mounts tables (SharedMem.h). If create fails, it throws Kuv::Errno and changes nothing.
  void create(String const& file, std::uint32_t capacity);  // this process writes the table from now on
  void attach(String const& file);                          // reads the table, as soon as its file exists
  void resign();                                            // stops writing and calling watchers, but can still read
  Kuv::Signal<> const& written() const;                     // called at the first write after each ring()
  void ring();                                              // notifies the other processes of the writes
  // Called when rows are missing, because there was no memory for a write or because of damage. It is not called again
  // until hasRoom() has returned true. Then the missing rows can be written.
  Kuv::Signal<> const& incomplete() const;
  bool hasRoom();
  // Calls the watchers for at most `most` rows that another process has changed, and reduces `most` by their number.
  // Returns false if there may be more changes.
  bool deliver(std::size_t& most);
  bool allDelivered() const;                // false: the watchers of some changes have not been called yet
  Kuv::Signal<> const& unreadable() const;  // the file could not be read; call deliver() again later

 protected:
  explicit QuarmMapBase(Impl::RowType const& type);
  Found find(void const* key, void* row) const;  // fills the row if it is found; row may be null
  // Finds the row with this key or, if there is none or `after` is set, the next one. If key is null, finds the first
  // row.
  bool seek(void const* key, bool after, void* row) const;
  bool put(void const* row);               // false: the row was not written
  bool erase(void const* key, void* row);  // false: nothing was removed
  void follow() const;                     // also calls watchers for other processes' changes from now on
  virtual void notify(void const* key) const = 0;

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
  bool reportMissingRows() const;
  void rowTreeIs(String const& name, Kuv::Tree const& part);
  void announce() const;
  std::unique_ptr<State> const state_;
};

class Table : public Kuv::Entity {
 public:
  explicit Table(String name = {}) : name_(std::move(name)) {}
  String const& name() const { return name_; }  // as given, or the last part of the table's path
  bool writable() const;
  virtual void handleMounted() {}  // this process can write the table now, and has the rows of earlier writers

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
  void notify(void const* key) const override {
    auto const own = *static_cast<Key const*>(key);  // the caller's key may be part of an object that a watcher deletes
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

// Used in loops: for (auto const& [key, row] : table->x()). Each step looks up the row that follows the current one, so
// the table may change during the loop.
template <class Row> class Walk {
  using Key = KeyOf<Row>;

 public:
  explicit Walk(QuarmMap<Row> const* rows) : rows_(rows), hold_(rows->owner()) {}
  Walk from(Key const& key) const {  // begins at the row with this key or, if there is none, at the next one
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
