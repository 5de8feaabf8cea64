// The paths of a dataflow machine (Kovx/Machine.h), as its source file declares them.
//
// A path is written with the names of its members, each declared once with KOVX_MEMBER. The machine itself knows no
// types: to it a path is a row of Hops, and it reads, watches and writes the member at each hop through a Port, with
// pointers to keys and values. So the compiler makes a few small functions for each collection, and the machine once.
#pragma once

#include "Kovx/Machine.h"
#include "Kuv/Dir.h"

// The name x, for paths: the member x of every entity that has one.
#define KOVX_MEMBER(x)                                                           \
  struct x##Member {                                                             \
    static constexpr char const* name = #x;                                      \
    template <class E> auto& operator()(E& entity) const { return entity.x##_; } \
  };                                                                             \
  inline constexpr x##Member x{};

namespace Kovx {

// The entities of one type in a directory.
template <class T> struct EntityPtrMember {
  using Entity = T;
  static constexpr char const* name = "entityPtr";
  auto& operator()(Kuv::Dir& dir) const { return dir.entityPtr_; }
};
template <class T> inline constexpr EntityPtrMember<T> entityPtr{};

class Box : public Pelmo::Node {  // a copy of a key or value
 public:
  explicit Box(void const* value) : value(value) {}
  virtual int compare(void const* other) const = 0;
  virtual String text() const = 0;
  void const* const value;
};

class Port {  // to a member of an entity
 public:
  virtual ~Port() = default;
  virtual Ptr<Box const> key(void const* key) const = 0;
  virtual Ptr<Box const> value(void const* value) const = 0;
  virtual Ptr<Box const> next(Kuv::Member const& member,
                              Box const* key) const = 0;  // the key behind it, or the first; null: none
};
class Source : public Port {  // of a member that is followed
 public:
  // What stands under a key: an entity, or a box with the value. Null: nothing.
  virtual Ptr<Pelmo::Node const> get(Kuv::Member const& member, void const* key) const = 0;
  virtual std::type_info const* missed(Pelmo::Node const&) const {
    return nullptr;
  }  // the type that this entity should have
  virtual Kuv::Watch watch(Kuv::Member const& member, Feed& feed) const = 0;
};
class Target : public Port {  // of a member that is written
 public:
  virtual bool empty(Kuv::Member const& member) const = 0;
  virtual bool set(Kuv::Member& member, void const* key,
                   void const* value) const = 0;  // null takes out; did it change?
  virtual Ptr<Pelmo::Node> child(Kuv::Member&, void const*, bool) const { return nullptr; }  // made when it may be
};

template <class P> struct Hop {
  char const* name;
  P const* port;
  Kuv::Member& (*member)(Pelmo::Node const& entity);
};
struct Path {   // that is followed
  String text;  // "input.source[].vrf[].ipv4[]"
  Ptr<Pelmo::Node const> entity;
  std::vector<Hop<Source>> hops;
};
template <class V, class... K> struct From : Path {};

class Step {
 public:
  explicit Step(std::size_t keys) : keys(keys) {}
  virtual ~Step() = default;
  virtual void call(void const* const* keys, void const* old, void const* now) const = 0;
  std::size_t const keys;
};

// For the ports: somebody has changed what a feed follows.
void changeIs(Feed& feed, void const* key, void const* old);

namespace Impl {
template <class T> class BoxOf : public Box {
 public:
  explicit BoxOf(T const& value) : Box(&copy_), copy_(value) {}
  int compare([[maybe_unused]] void const* other) const override {
    if constexpr (std::three_way_comparable<T>) return Kuv::Impl::compareKeys(copy_, *static_cast<T const*>(other));
    return 0;
  }
  String text() const override { return Kuv::text(copy_); }

 private:
  T const copy_;
};
template <class T> Ptr<Box const> boxed(void const* value) {
  return Pelmo::make<BoxOf<T>>(*static_cast<T const*>(value));
}
template <class T> T const& as(void const* value) { return *static_cast<T const*>(value); }

template <class K, class Entry> K const& keyIn(Entry const& entry) {
  if constexpr (std::is_same_v<Entry, K>) {
    return entry;
  } else {
    return entry.first;
  }
}
template <class Base, class C, class K, class V> class CollectionPort : public Base {
 public:
  Ptr<Box const> key(void const* key) const override { return boxed<K>(key); }
  Ptr<Box const> value(void const* value) const override { return boxed<V>(value); }
  Ptr<Box const> next(Kuv::Member const& member, Box const* key) const override {
    auto const all = static_cast<C const&>(member).walk();
    for (auto const& entry : key ? all.from(as<K>(key->value)) : all) {
      K const& found = keyIn<K>(entry);
      if (!key || key->compare(&found) != 0) return boxed<K>(&found);
    }
    return nullptr;
  }
};

template <class K, class V> class MapSource : public CollectionPort<Source, Kuv::Map<K, V>, K, V> {
  using C = Kuv::Map<K, V>;

 public:
  Ptr<Pelmo::Node const> get(Kuv::Member const& member, void const* key) const override {
    auto const& map = static_cast<C const&>(member);
    V const value = map.get(as<K>(key));
    return value == V() && !map.has(as<K>(key)) ? nullptr : boxed<V>(&value);
  }
  Kuv::Watch watch(Kuv::Member const& member, Feed& feed) const override {
    return static_cast<C const&>(member).changed.watch(
        [&feed](K const& key, V const& old) { changeIs(feed, &key, old == V() ? nullptr : &old); });
  }
};
// T: the type that a directory's path names, or that of all entities there.
template <class C, class K, class P, class T> class EntitySource : public CollectionPort<Source, C, K, P> {
 public:
  Ptr<Pelmo::Node const> get(Kuv::Member const& member, void const* key) const override {
    return static_cast<C const&>(member).get(as<K>(key));
  }
  std::type_info const* missed(Pelmo::Node const& entity) const override {
    return dynamic_cast<T const*>(&entity) ? nullptr : &typeid(T);
  }
  Kuv::Watch watch(Kuv::Member const& member, Feed& feed) const override {
    return static_cast<C const&>(member).changed.watch([&feed](K const& key) { changeIs(feed, &key, nullptr); });
  }
};
// An attribute is followed like a collection with one entry, whose key no step is told.
template <class V> class AttributeSource : public Source {
 public:
  Ptr<Box const> key(void const*) const override { return boxed<bool>(&only); }
  Ptr<Box const> value(void const* value) const override { return boxed<V>(value); }
  Ptr<Box const> next(Kuv::Member const&, Box const* last) const override { return last ? nullptr : key(&only); }
  Ptr<Pelmo::Node const> get(Kuv::Member const& member, void const*) const override {
    V const value = static_cast<Kuv::Attribute<V> const&>(member).get();
    return boxed<V>(&value);
  }
  Kuv::Watch watch(Kuv::Member const& member, Feed& feed) const override {
    return static_cast<Kuv::Attribute<V> const&>(member).changed.watch(
        [&feed](V const& old) { changeIs(feed, &only, &old); });
  }

 private:
  static constexpr bool only = true;
};

template <class C, class K, class V> class MapTarget : public CollectionPort<Target, C, K, V> {
 public:
  bool empty(Kuv::Member const& member) const override { return static_cast<C const&>(member).walk().empty(); }
  bool set(Kuv::Member& member, void const* key, void const* value) const override {
    auto& collection = static_cast<C&>(member);
    auto const version = collection.walk().version();
    if (!value) {
      collection.del(as<K>(key));
    } else if constexpr (requires { collection.set(as<K>(key), as<V>(value)); }) {
      collection.set(as<K>(key), as<V>(value));
    } else if constexpr (requires { collection.set(as<K>(key)); }) {
      collection.set(as<K>(key));
    }
    return collection.walk().version() != version;
  }
};
template <class K, class T> class ChildrenTarget : public MapTarget<Kuv::Children<K, T>, K, Ptr<T>> {
 public:
  Ptr<Pelmo::Node> child(Kuv::Member& member, void const* key, bool make) const override {
    auto& children = static_cast<Kuv::Children<K, T>&>(member);
    return make ? children.is(as<K>(key), {}) : children.get(as<K>(key));
  }
};

template <class P> inline constinit P const port{};
template <class E, class M> Kuv::Member& member(Pelmo::Node const& entity) {
  return M()(const_cast<E&>(static_cast<E const&>(entity)));
}

// What a path's types are, hop by hop.
template <class M, class P> struct EntityIn;
template <class M, class T> struct EntityIn<M, Ptr<T>> { using Type = std::remove_const_t<T>; };
template <class M, class T>
requires requires { typename M::Entity; }
struct EntityIn<M, Ptr<T>> {
  using Type = typename M::Entity;
};
template <class C> struct Kind;
template <class K, class V> struct Kind<Kuv::Map<K, V>> {
  using Key = K;
  using Value = V;
  template <class> using End = MapSource<K, V>;
  template <class T> using Inner = EntitySource<Kuv::Map<K, V>, K, V, T>;
  using Written = MapTarget<Kuv::Map<K, V>, K, V>;
};
template <class K, class T> struct Kind<Kuv::Children<K, T>> {
  using Key = K;
  using Value = Ptr<T>;
  template <class E> using Inner = EntitySource<Kuv::Children<K, T>, K, Ptr<T>, E>;
  using Written = ChildrenTarget<K, T>;
};
template <class K> struct Kind<Kuv::Set<K>> {
  using Key = K;
  using Value = void;
  using Written = MapTarget<Kuv::Set<K>, K, bool>;
};
template <class V> struct Kind<Kuv::Attribute<V>> {
  using Key = void;
  using Value = V;
  template <class> using End = AttributeSource<V>;
};
template <class E, class M> using KindOf = Kind<std::remove_cvref_t<decltype(M()(std::declval<E&>()))>>;

// Adds the hops of a path. Gives its value and keys, as the arguments of Result.
template <template <class...> class Result, class E, class... K> struct Walker {
  template <class M, class... Rest> static auto add(std::vector<Hop<Source>>& hops, M, Rest... rest) {
    using Kind = KindOf<E, M>;
    if constexpr (sizeof...(Rest) > 0) {
      using T = typename EntityIn<M, typename Kind::Value>::Type;
      hops.push_back({M::name, &port<typename Kind::template Inner<T>>, &member<E, M>});
      return Walker<Result, T, K..., typename Kind::Key>::add(hops, rest...);
    } else {
      hops.push_back({M::name, &port<typename Kind::template End<E>>, &member<E, M>});
      if constexpr (std::is_void_v<typename Kind::Key>) {
        return Result<typename Kind::Value, K...>();
      } else {
        return Result<typename Kind::Value, K..., typename Kind::Key>();
      }
    }
  }
  template <class M, class... Rest> static auto add(std::vector<Hop<Target>>& hops, M, Rest... rest) {
    using Kind = KindOf<E, M>;
    hops.push_back({M::name, &port<typename Kind::Written>, &member<E, M>});
    if constexpr (sizeof...(Rest) > 0) {
      using T = typename EntityIn<M, typename Kind::Value>::Type;
      return Walker<Result, T, K..., typename Kind::Key>::add(hops, rest...);
    } else {
      return Result<typename Kind::Value, K..., typename Kind::Key>();
    }
  }
};

template <class Sm, class F, class V, class... K> class StepOf : public Step {
 public:
  StepOf(Sm& sm, F step) : Step(sizeof...(K)), sm_(sm), step_(step) {}
  void call(void const* const* keys, void const* old, void const* now) const override {
    call(keys, maybe(old), maybe(now), std::index_sequence_for<K...>());
  }

 private:
  template <std::size_t... i> void call(void const* const* keys, std::optional<V> const& old,
                                        std::optional<V> const& now, std::index_sequence<i...>) const {
    (sm_.*step_)(as<K>(keys[i])..., old, now);
  }
  static std::optional<V> maybe(void const* value) { return value ? std::optional<V>(as<V>(value)) : std::nullopt; }
  Sm& sm_;
  F const step_;
};
}  // namespace Impl

template <class E, class... Members> auto Machine::from(char const* name, Ptr<E> const& entity, Members... members) {
  std::vector<Hop<Source>> hops;
  auto path = Impl::Walker<From, std::remove_const_t<E>>::add(hops, members...);
  static_cast<Path&>(path) = pathOf(name, entity, std::move(hops));
  return path;
}
template <class E, class... Members> auto Machine::into(char const* name, Ptr<E> const& entity, Members... members) {
  std::vector<Hop<Target>> hops;
  auto into = Impl::Walker<Into, E>::add(hops, members...);
  into.output = &outputIs(name, entity, std::move(hops));
  return into;
}
template <class Sm, class V, class... K, class... A>
void Machine::queued(char const* name, From<V, K...> const& path, void (Sm::*step)(A...)) {
  follow(name, true, path, std::make_unique<Impl::StepOf<Sm, decltype(step), V, K...>>(static_cast<Sm&>(*this), step));
}
template <class Sm, class V, class... K, class... A>
void Machine::direct(char const* name, From<V, K...> const& path, void (Sm::*step)(A...)) {
  follow(name, false, path, std::make_unique<Impl::StepOf<Sm, decltype(step), V, K...>>(static_cast<Sm&>(*this), step));
}

}  // namespace Kovx
