// Entities: objects that notify watchers of every change of their members.
//
//   struct Port : Kuv::Entity {
//     KUV_ATTRIBUTE(int, speed)
//     KUV_SET(int, vlan)
//   };
//   auto const port = Pelmo::make<Port>();
//   auto const watch = port->speedChanged().watch([](int old) { ... });
//   port->speedIs(100);  // calls the watcher with the old speed, then returns
//
// One line declares a member with all its operations. In this table, x is the member's name:
//
//   KUV_ATTRIBUTE(Type, x)          x() reads it, xIs(value) sets it; unsigned types also have xInc(by)
//   KUV_ATTRIBUTE(Type, x, value)   the same, with an initial value
//   KUV_MAP(Key, Value, x)          x() for loops, x(key), xHas(key), xIs(key, value), xDel(key), xDelAll()
//   KUV_MAP(Key, Value, x, .key)    also xIs(value), which uses value.key as the key
//   KUV_SET(Type, x)                x() for loops, xHas(member), xIs(member), xDel(member), xDelAll()
//   KUV_CHILD(Type, x)              x(), xIs(inputs), xDel(): an entity that this one owns
//   KUV_CHILDREN(Key, Type, x)      a map of owned entities: xIs(key, inputs) creates one, xIs(key, child) adds one
//   KUV_PART(Type, x)               a KUV_CHILD that needs no inputs, and is created with its owner
//   KUV_KEY(Type, x)                x(): the key of this entity in its owner's KUV_CHILDREN
//
// A setter calls all watchers of xChanged() before it returns. They receive the key, if there is one, and the old
// value. Setting an equal value notifies no one. x(key) returns a copy, or the default value if the key is missing. A
// loop over x() visits the entries in the order of their keys. Its body may change the collection, and may even delete
// the entity.
//
// For an owned child, xIs(inputs) keeps the existing child if its inputs are equal. Otherwise it ends that child and
// creates a new one. If the child has a function inputsIs(inputs), it isn't replaced, but gets the new inputs through
// this function.
//
// An owned state machine ends when its owner removes it or ends, even if there are still Ptrs to it. All other entities
// end when their last Ptr is released. At the end of an entity, its handleDestruction() is called while its owner is
// still complete. Then the state machines inside it end, last declared first.
//
// Hundreds of files include headers with many entities, so a member must cost the compiler almost nothing where it
// isn't used. Therefore accessors are templates, and members are default-constructed: Impl::Declared passes them their
// owner and name. All code that doesn't depend on a type is in Entity.cpp. It uses Impl::Entries, an ordered tree of
// entries of any type.
#pragma once

#include <compare>

#include "Kuv/Signal.h"
#include "Kuv/Value.h"

namespace Kuv {

class Entity;
class Member;

namespace Impl {

// A key and its value in an ordered collection. They never change. After its removal, an entry exists until no loop
// uses it any more.
struct Entry {
  Entry *parent = nullptr, *left = nullptr, *right = nullptr;  // parent: null while it is in no collection
  mutable std::uint32_t users = 0;                             // loops that are at this entry
  bool red = false;
};
template <class K> struct KeyEntry : Entry {
  K const key;
  explicit KeyEntry(K const& key) : key(key) {}
};
template <class K, class V> struct ValueEntry : KeyEntry<K> {
  V const value;
  ValueEntry(K const& key, V value) : KeyEntry<K>(key), value(std::move(value)) {}
};

struct EntryType {  // what the tree needs to know about its entries
  ValueType const* keyType;
  ValueType const* valueType;  // null: a set
  int (*compare)(void const* key, Entry const* entry);
  void const* (*key)(Entry const* entry);
  void const* (*value)(Entry const* entry);  // for null: the default value
  void (*destroy)(Entry* entry);
  Entity* (*child)(Entry const* entry) = nullptr;  // only for owned children, like the next one
  Entry* (*entryFor)(void const* key, Entity& child) = nullptr;
};

// The entries of one collection, in the order of their keys.
class Entries : public Pelmo::Node {
 public:
  explicit Entries(EntryType const& type);
  ~Entries() override;
  Entry* find(void const* key) const;
  Entry* notBefore(void const* key) const;  // the entry with this key or the next greater one, or null
  Entry* after(void const* key) const;
  Entry* first() const;
  Entry* next(Entry const* entry) const;  // also works for a removed entry
  void insert(Entry* entry);
  void replace(Entry* old, Entry* entry);
  void remove(Entry* entry);
  void clear();
  void release(Entry const* entry) const;  // a loop has left the entry

  EntryType const& type;
  std::uint32_t size = 0, version = 0;

 private:
  Entry header_;
};

template <class K> int compareKeys(K const& a, K const& b) {
  if constexpr (std::three_way_comparable<K>) {
    auto const order = a <=> b;
    return order < 0 ? -1 : order > 0;
  } else {
    return a < b ? -1 : b < a;
  }
}
template <class K> int compareEntry(void const* key, Entry const* entry) {
  return compareKeys(*static_cast<K const*>(key), static_cast<KeyEntry<K> const*>(entry)->key);
}
template <class K> void const* keyOf(Entry const* entry) { return &static_cast<KeyEntry<K> const*>(entry)->key; }
template <class K, class V> void const* valueOf(Entry const* entry) {
  static V const absent{};
  return entry ? &static_cast<ValueEntry<K, V> const*>(entry)->value : &absent;
}
template <class E> void destroy(Entry* entry) { delete static_cast<E*>(entry); }
template <class K, class T> Entity* childOf(Entry const* entry) {
  return static_cast<ValueEntry<K, Ptr<T>> const*>(entry)->value.get();
}
using Maker = Ptr<Entity> (*)();  // null: the child can't be created without inputs
template <class T> Ptr<Entity> makeChild() { return Pelmo::make<T>(); }

// The position of a loop. It keeps the current entry and its collection alive.
class Cursor {
 public:
  Cursor(Ptr<Entries const> entries, Entry const* at) : entries_(std::move(entries)), at_(at) {
    if (at_) ++at_->users;
  }
  Cursor(Cursor const& other) : Cursor(other.entries_, other.at_) {}
  Cursor& operator=(Cursor const&) = delete;
  ~Cursor() {
    if (at_) entries_->release(at_);
  }
  void step() {
    auto const* const next = entries_->next(at_);
    if (next) ++next->users;
    entries_->release(std::exchange(at_, next));
  }
  Entry const* at() const { return at_; }
  bool gone() const { return at_ && !at_->parent; }

 private:
  Ptr<Entries const> entries_;
  Entry const* at_;
};

// Describes a child that must exist: its inputs, how to create it, and whether an existing child can stay.
struct ChildWanted {
  void* inputs;  // null: none
  Ptr<Entity> (*make)(void* inputs);
  bool (*keeps)(Entity& child, void* inputs);  // null: it can always stay
  bool keep(Entity& child) const { return !keeps || keeps(child, inputs); }
};

struct NoInputs {};
template <class T> struct InputsType { using Type = NoInputs; };
template <class T>
requires requires { typename T::Inputs; }
struct InputsType<T> {
  using Type = typename T::Inputs;
};

// While a Birth exists, the next entity that is created knows its owner from the beginning of its constructor.
class Birth {
 public:
  explicit Birth(Member* home, Entry const* entry = nullptr);
  Birth(Birth const&) = delete;
  ~Birth();
};
void requireNoOwner(Entity const& child, Member const* home);  // throws if the child already has an owner
void adopt(Entity& child, Member* home, Entry const* entry = nullptr);
void detach(Entity& child);        // called after its removal: ends a state machine
void orphan(Entity& child);        // the constructor of its owner has failed
void endMachines(Entity& child);   // ends the child if it is a state machine, otherwise those inside it
bool isOver(Entity const& owner);  // an owner that has ended accepts no more children
Tree childTree(Entity const* child);
// Merges the change into the child. If the child is null, creates and returns a new one, which is complete before any
// watcher is notified of it.
Ptr<Entity> childTreeIs(Entity* child, Tree const& change, Maker make);
[[noreturn]] void refuseNull(char const* collection);
template <class V> void requireValue(V const& value, char const* collection) {
  if constexpr (isPtr<V>) {
    if (!value) refuseNull(collection);
  }
}
}  // namespace Impl

// The inputs from which an owned child is created, and by which it is compared: T::Inputs, or an empty struct.
template <class T> using InputsOf = typename Impl::InputsType<T>::Type;

class Entity : public Pelmo::Node {
 public:
  Entity();
  ~Entity() override;
  Entity* parent() const;  // its owner, or null
  String name() const;     // the name of its owner's member, or its key there
  String path() const;     // "/vrfRoot/red/arpMonitorSm"
  String json() const;     // all members by name; owned children in full, others as paths, which jsonIs rejects
  // Merges a change: members that it doesn't name stay, null removes an entry or a child, a list replaces the whole
  // set. If something doesn't fit, throws std::invalid_argument with its place: "/intf/4/state: ...".
  void jsonIs(std::string_view change);
  Tree tree() const;
  void treeIs(Tree const& change);
  Member* member(std::string_view name) const;  // null: no such member

 protected:
  virtual void handleDestruction() {}
  void childrenDelAll();  // last declared first, while the earlier ones still work; notifies no one
  void lastUserGone() override;

 private:
  friend class Member;
  friend class StateMachine;
  friend class Impl::Birth;
  friend void Impl::detach(Entity&);
  friend void Impl::orphan(Entity&);
  friend bool Impl::isOver(Entity const&);
  friend void Impl::endMachines(Entity&);
  friend void Impl::requireNoOwner(Entity const&, Member const*);
  friend void Impl::adopt(Entity&, Member*, Impl::Entry const*);
  void end();
  void endMachinesInside();
  template <class F> void eachMemberBackwards(F use);

  Member* lastMember_ = nullptr;  // each member points to the one declared before it
  Member* home_ = nullptr;        // the owner's member that holds this entity
  Impl::Entry const* entry_ = nullptr;
  bool machine_ = false, silent_ = false, ended_ = false;
};

namespace Impl {
// Calls run(), which may delete the entity or one of its owners. They are all kept alive until run() returns.
template <class F> void holding(Entity* entity, F const& run) {
  if (!entity) return run();
  Ptr<Entity> const hold(entity);
  holding(entity->parent(), run);
}
}  // namespace Impl

// A named member of an entity. Derive a class from it to add another kind of collection.
class Member {
 public:
  Member();  // for the macros below, which pass the owner and the name through Impl::Declared
  Member(Entity* owner, char const* name);
  Member(Member const&) = delete;
  virtual ~Member() = default;
  Entity* owner() const { return owner_; }
  char const* name() const { return name_; }

 protected:
  virtual Tree tree() const = 0;
  virtual void treeIs(Tree const& change) = 0;
  virtual String keyText(Impl::Entry const*) const { return name_; }
  virtual void endMachines() {}  // for owned children: see Entity::end
  virtual void release() {}      // for owned children: removes them without notifying anyone

 private:
  friend class Entity;
  Entity* owner_;
  Member* before_;
  char const* name_;
};

namespace Impl {
// Declared just before a member. Passes it the owner and the name, so that the member needs no constructor arguments.
struct Declared {
  Declared(Entity* owner, char const* name);
};
}  // namespace Impl
#define KUV_DECLARED(x) [[no_unique_address]] Kuv::Impl::Declared x##Declared_{this, #x};

template <class T> class Attribute : public Member {
 public:
  Attribute() = default;
  explicit Attribute(T initial) : value_(std::move(initial)) {}
  Attribute(Entity* owner, char const* name) : Member(owner, name) {}
  T get() const { return value_; }
  void set(T value) {
    if (value_ == value) return;
    std::swap(value_, value);
    changed(value);
  }
  Signal<T const&> changed;

 protected:
  Tree tree() const override { return Impl::treeOf(&value_, valueType<T>); }
  void treeIs(Tree const& change) override {
    T value = value_;
    valueType<T>.read(change, &value);
    set(std::move(value));
  }
  T value_{};
};

// The result of x(), for loops: for (auto const& [key, value] : entity->x()), or for (auto const& member : entity->x())
// if x is a set. The body may do anything. Entries that exist throughout the loop are visited once, removed ones are
// skipped. Added ones are visited if their keys are still ahead.
template <class K, class V = void, class Shown = V> class Walk {
 public:
  explicit Walk(Ptr<Impl::Entries const> entries) : Walk(entries, entries->first()) {}

  class Iterator {
   public:
    explicit Iterator(Impl::Cursor const& cursor) : cursor_(cursor) {}
    decltype(auto) operator*() const {
      if constexpr (std::is_void_v<V>) {
        return (static_cast<Impl::KeyEntry<K> const*>(cursor_.at())->key);
      } else {
        auto const& entry = *static_cast<Impl::ValueEntry<K, V> const*>(cursor_.at());
        return std::pair<K const&, std::conditional_t<std::is_same_v<V, Shown>, V const&, Shown>>(entry.key,
                                                                                                  entry.value);
      }
    }
    Iterator& operator++() {
      cursor_.step();
      return *this;
    }
    bool operator==(std::nullptr_t) const { return !cursor_.at(); }

   private:
    Impl::Cursor cursor_;
  };
  Iterator begin() const {
    Iterator begin(begin_);
    if (begin_.gone()) ++begin;
    return begin;
  }
  std::nullptr_t end() const { return nullptr; }

  // Begins at this key, or at the next greater one if the key doesn't exist.
  Walk from(K const& key) const { return Walk(entries_, entries_->notBefore(&key)); }
  std::size_t size() const { return entries_->size; }
  bool empty() const { return begin() == end(); }              // there is nothing to visit
  std::uint32_t version() const { return entries_->version; }  // differs after any change

 private:
  Walk(Ptr<Impl::Entries const> entries, Impl::Entry* begin) : entries_(entries), begin_(std::move(entries), begin) {}
  Ptr<Impl::Entries const> entries_;
  Impl::Cursor begin_;
};

// The common part of maps, sets and owned children, which doesn't depend on their types.
class Collection : public Member {
 public:
  explicit Collection(Impl::EntryType const& type);
  Collection(Entity* owner, char const* name, Impl::EntryType const& type);
  ~Collection() override;
  void delAll();

 protected:
  Tree tree() const override;
  void treeIs(Tree const& change) override;
  String keyText(Impl::Entry const* entry) const override;
  void endMachines() override;
  void release() override;

  virtual void fire(void const* const* what) const = 0;
  virtual void partIs(String const& key, Tree const& part);    // maps and children: merges one value
  virtual Impl::Entry* entryOf(Tree const& member) const;      // sets: creates an entry
  void place(Impl::Entry* entry, Impl::Entry* old = nullptr);  // inserts the entry, and notifies the watchers
  Impl::Cursor remove(void const* key);                        // notifies the watchers, and returns the removed entry
  // The same for owned children. `place` contains the key, and provides the child's name until the child has its own
  // entry.
  Ptr<Entity> childIs(Impl::Entry const& place, Impl::ChildWanted const& wanted);
  void childPut(void const* key, Ptr<Entity> child);
  void childPartIs(Impl::Entry const& place, Tree const& part, Impl::Maker make);

  Ptr<Impl::Entries> const entries_;
};

template <class K, class V> class Map : public Collection {
 protected:
  using Entry = Impl::ValueEntry<K, V>;

 public:
  Map() : Collection(type) {}
  Map(Entity* owner, char const* name) : Collection(owner, name, type) {}

  V get(K const& key) const {
    auto const* const entry = find(key);
    return entry ? entry->value : V{};
  }
  bool has(K const& key) const { return find(key) != nullptr; }
  void set(K const& key, V value) {
    if constexpr (Impl::isPtr<V>) {
      if (!value) return void(remove(&key));
    }
    auto* const old = find(key);
    if (!old || !(old->value == value)) place(new Entry(key, std::move(value)), old);
  }
  V del(K const& key) {
    auto const removed = remove(&key);
    return removed.at() ? static_cast<Entry const*>(removed.at())->value : V{};
  }
  Walk<K, V> walk() const { return Walk<K, V>(entries_); }

  Signal<K const&, V const&> changed;

 protected:
  explicit Map(Impl::EntryType const& type) : Collection(type) {}
  Map(Entity* owner, char const* name, Impl::EntryType const& type) : Collection(owner, name, type) {}
  Entry* find(K const& key) const { return static_cast<Entry*>(entries_->find(&key)); }
  void fire(void const* const* what) const override { changed.fire(what); }
  void partIs(String const& name, Tree const& part) override {
    K const key = fromText<K>(name);
    if (part.kind == Tree::Kind::nothing) return void(remove(&key));
    if constexpr (Impl::isPtr<V>) Impl::refuse(part);  // only null can be read into a Ptr
    V value = get(key);
    valueType<V>.read(part, &value);
    set(key, std::move(value));
  }

 private:
  static constexpr Impl::EntryType type{&valueType<K>,   &valueType<V>,        &Impl::compareEntry<K>,
                                        &Impl::keyOf<K>, &Impl::valueOf<K, V>, &Impl::destroy<Entry>};
};

template <class K> class Set : public Collection {
  using Entry = Impl::KeyEntry<K>;

 public:
  Set() : Collection(type) {}
  Set(Entity* owner, char const* name) : Collection(owner, name, type) {}

  bool has(K const& member) const { return entries_->find(&member) != nullptr; }
  void set(K const& member) {
    if (!has(member)) place(new Entry(member));
  }
  bool del(K const& member) { return remove(&member).at() != nullptr; }
  Walk<K> walk() const { return Walk<K>(entries_); }

  Signal<K const&> changed;

 protected:
  void fire(void const* const* what) const override { changed.fire(what); }
  Impl::Entry* entryOf(Tree const& tree) const override {
    K member{};
    valueType<K>.read(tree, &member);
    return new Entry(member);
  }

 private:
  static constexpr Impl::EntryType type{&valueType<K>,   nullptr, &Impl::compareEntry<K>,
                                        &Impl::keyOf<K>, nullptr, &Impl::destroy<Entry>};
};

namespace Impl {
template <class T> bool keeps(Entity& entity, void* inputsOf) {
  auto& child = static_cast<T&>(entity);
  auto& inputs = *static_cast<InputsOf<T>*>(inputsOf);
  if constexpr (requires { child.inputsIs(std::move(inputs)); }) {
    if (!(child.in == inputs)) child.inputsIs(std::move(inputs));
    return true;
  } else {
    return child.in == inputs;
  }
}
template <class T> Ptr<Entity> makeFrom(void* inputs) {
  return Pelmo::make<T>(std::move(*static_cast<InputsOf<T>*>(inputs)));
}
template <class T> ChildWanted wanted(InputsOf<T>& inputs) {
  if constexpr (std::is_same_v<InputsOf<T>, NoInputs>) {
    return {nullptr, [](void*) { return makeChild<T>(); }, nullptr};
  } else {
    return {&inputs, &makeFrom<T>, &keeps<T>};
  }
}
template <class T> constexpr Maker maker() {
  if constexpr (std::is_same_v<InputsOf<T>, NoInputs> && std::is_default_constructible_v<T>) {
    return &makeChild<T>;
  } else {
    return nullptr;
  }
}
}  // namespace Impl

// The part of Child that doesn't depend on its type.
class ChildBase : public Member {
 public:
  ~ChildBase() override;

 protected:
  ChildBase() = default;
  using Member::Member;
  Ptr<Entity> childIs(Impl::ChildWanted const& wanted);
  void childPut(Ptr<Entity> child);
  Ptr<Entity> childDel();
  virtual void notify(Entity* old) const = 0;
  virtual Impl::Maker maker() const = 0;

  Tree tree() const override;
  void treeIs(Tree const& change) override;
  void endMachines() override;
  void release() override;
  Ptr<Entity> child_;
};

template <class T> class Child : public ChildBase {
 public:
  Child() = default;
  Child(Entity* owner, char const* name) : ChildBase(owner, name) {}

  Ptr<T> get() const { return static_cast<T*>(child_.get()); }
  Ptr<T> is(InputsOf<T> inputs) { return static_cast<T*>(childIs(Impl::wanted<T>(inputs)).get()); }
  void put(Ptr<T> child) { childPut(std::move(child)); }  // adds an existing entity
  Ptr<T> del() { return static_cast<T*>(childDel().get()); }
  Signal<Ptr<T> const&> changed;

 protected:
  void notify(Entity* old) const override { changed(static_cast<T*>(old)); }
  Impl::Maker maker() const override { return Impl::maker<T>(); }
};

namespace Impl {
// Declared just after an owned child. Creates it.
struct Begun {
  template <class T> explicit Begun(Child<T>& child) { child.is({}); }
};
}  // namespace Impl

template <class K, class T> class Children : public Map<K, Ptr<T>> {
  using Entry = Impl::ValueEntry<K, Ptr<T>>;

 public:
  Children() : Map<K, Ptr<T>>(type) {}
  Children(Entity* owner, char const* name) : Map<K, Ptr<T>>(owner, name, type) {}

  void set(K const&, Ptr<T>) = delete;
  Walk<K, Ptr<T>, Ptr<T const>> walkConst() const { return Walk<K, Ptr<T>, Ptr<T const>>(this->entries_); }

  Ptr<T> is(K const& key, InputsOf<T> inputs) {
    Impl::KeyEntry<K> const place(key);
    return static_cast<T*>(this->childIs(place, Impl::wanted<T>(inputs)).get());
  }
  void put(K const& key, Ptr<T> child) { this->childPut(&key, std::move(child)); }  // adds an existing entity

 protected:
  void partIs(String const& name, Tree const& part) override {
    this->childPartIs(Impl::KeyEntry<K>(fromText<K>(name)), part, Impl::maker<T>());
  }

 private:
  static Impl::Entry* entryFor(void const* keyOf, Entity& entity) {
    auto const& key = *static_cast<K const*>(keyOf);
    auto& child = static_cast<T&>(entity);
    if constexpr (requires { child.kuvKey = key; }) child.kuvKey = key;
    return new Entry(key, &child);
  }
  static constexpr Impl::EntryType type{&valueType<K>,
                                        &valueType<Ptr<T>>,
                                        &Impl::compareEntry<K>,
                                        &Impl::keyOf<K>,
                                        &Impl::valueOf<K, Ptr<T>>,
                                        &Impl::destroy<Entry>,
                                        &Impl::childOf<K, T>,
                                        &entryFor};
};

}  // namespace Kuv

// Accessors are templates, so they cost the compiler nothing until they are called.
#define KUV_LAZY template <int = 0>

#define KUV_ATTRIBUTE(Type, x, ...)                                             \
  KUV_DECLARED(x)                                                               \
  Kuv::Attribute<Type> x##_ __VA_OPT__({Type(__VA_ARGS__)});                    \
  KUV_LAZY Type x() const { return x##_.get(); }                                \
  KUV_LAZY void x##Is(Type value) { x##_.set(std::move(value)); }               \
  template <class N = Type>                                                     \
  requires std::unsigned_integral<N> N x##Inc(std::type_identity_t<N> by = 1) { \
    N const value = x##_.get() + by;                                            \
    x##_.set(value);                                                            \
    return value;                                                               \
  }                                                                             \
  Kuv::Signal<Type const&> const& x##Changed() const { return x##_.changed; }

#define KUV_MAP(Key, Value, x, ...)                                                     \
  KUV_DECLARED(x)                                                                       \
  Kuv::Map<Key, Value> x##_;                                                            \
  KUV_LAZY Kuv::Walk<Key, Value> x() const { return x##_.walk(); }                      \
  KUV_LAZY Value x(Key const& key) const { return x##_.get(key); }                      \
  KUV_LAZY bool x##Has(Key const& key) const { return x##_.has(key); }                  \
  KUV_LAZY void x##Is(Key const& key, Value value) { x##_.set(key, std::move(value)); } \
  __VA_OPT__(KUV_LAZY void x##Is(Value value) {                                         \
    Kuv::Impl::requireValue(value, #x);                                                 \
    Key const key = value __VA_ARGS__;                                                  \
    x##_.set(key, std::move(value));                                                    \
  })                                                                                    \
  KUV_LAZY Value x##Del(Key const& key) { return x##_.del(key); }                       \
  KUV_LAZY void x##DelAll() { x##_.delAll(); }                                          \
  Kuv::Signal<Key const&, Value const&> const& x##Changed() const { return x##_.changed; }

#define KUV_SET(Type, x)                                                      \
  KUV_DECLARED(x)                                                             \
  Kuv::Set<Type> x##_;                                                        \
  KUV_LAZY Kuv::Walk<Type> x() const { return x##_.walk(); }                  \
  KUV_LAZY bool x##Has(Type const& member) const { return x##_.has(member); } \
  KUV_LAZY void x##Is(Type const& member) { x##_.set(member); }               \
  KUV_LAZY bool x##Del(Type const& member) { return x##_.del(member); }       \
  KUV_LAZY void x##DelAll() { x##_.delAll(); }                                \
  Kuv::Signal<Type const&> const& x##Changed() const { return x##_.changed; }

#define KUV_CHILD(Type, x)                                                                              \
  KUV_DECLARED(x)                                                                                       \
  Kuv::Child<Type> x##_;                                                                                \
  KUV_LAZY Kuv::Ptr<Type> x() { return x##_.get(); }                                                    \
  KUV_LAZY Kuv::Ptr<Type const> x() const { return x##_.get(); }                                        \
  KUV_LAZY Kuv::Ptr<Type> x##Is(Kuv::InputsOf<Type> inputs = {}) { return x##_.is(std::move(inputs)); } \
  KUV_LAZY Kuv::Ptr<Type> x##Del() { return x##_.del(); }                                               \
  Kuv::Signal<Kuv::Ptr<Type> const&> const& x##Changed() const { return x##_.changed; }

#define KUV_PART(Type, x) \
  KUV_CHILD(Type, x)      \
  [[no_unique_address]] Kuv::Impl::Begun x##Begun_{x##_};

#define KUV_CHILDREN(Key, Type, x)                                                                     \
  KUV_DECLARED(x)                                                                                      \
  Kuv::Children<Key, Type> x##_;                                                                       \
  KUV_LAZY Kuv::Walk<Key, Kuv::Ptr<Type>> x() { return x##_.walk(); }                                  \
  KUV_LAZY Kuv::Walk<Key, Kuv::Ptr<Type>, Kuv::Ptr<Type const>> x() const { return x##_.walkConst(); } \
  KUV_LAZY Kuv::Ptr<Type> x(Key const& key) { return x##_.get(key); }                                  \
  KUV_LAZY Kuv::Ptr<Type const> x(Key const& key) const { return x##_.get(key); }                      \
  KUV_LAZY bool x##Has(Key const& key) const { return x##_.has(key); }                                 \
  KUV_LAZY Kuv::Ptr<Type> x##Is(Key const& key, Kuv::InputsOf<Type> inputs = {}) {                     \
    return x##_.is(key, std::move(inputs));                                                            \
  }                                                                                                    \
  KUV_LAZY void x##Is(Key const& key, Kuv::Ptr<Type> child) { x##_.put(key, std::move(child)); }       \
  KUV_LAZY Kuv::Ptr<Type> x##Del(Key const& key) { return x##_.del(key); }                             \
  KUV_LAZY void x##DelAll() { x##_.delAll(); }                                                         \
  Kuv::Signal<Key const&, Kuv::Ptr<Type> const&> const& x##Changed() const { return x##_.changed; }

#define KUV_KEY(Type, x) \
  Type kuvKey{};         \
  KUV_LAZY Type x() const { return kuvKey; }
