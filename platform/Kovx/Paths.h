// Declares the paths of a dataflow machine (Kovx/Machine.h). Include it in the machine's source file.
//
// A path is a list of member names, such as `vrf, mac`. Each name must be declared once with KOVX_MEMBER. The code of
// the machine doesn't depend on types: it sees a path as a list of Hops, and reads, watches and writes the member of
// each hop through a Port, with pointers to keys and values. So the compiler generates only a few small functions for
// each collection, and compiles the rest once.
#pragma once

#include "Kovx/Machine.h"
#include "Kuv/Dir.h"

// Declares the name x for use in paths. It means the member x of any entity that has one.
#define KOVX_MEMBER(x)                                                           \
  struct x##Member {                                                             \
    static constexpr char const* name = #x;                                      \
    template <class E> auto& operator()(E& entity) const { return entity.x##_; } \
  };                                                                             \
  inline constexpr x##Member x{};

namespace Kovx {

// For paths: the entities of type T in a directory.
template <class T> struct EntityPtrMember {
  using Only = T;
  static constexpr char const* name = "entityPtr";
  auto& operator()(Kuv::Dir& dir) const { return dir.entityPtr_; }
};
template <class T> inline constexpr EntityPtrMember<T> entityPtr{};

// A copy of a key or value.
class Box : public Pelmo::Node {
 public:
  explicit Box(void const* value) : value(value) {}
  virtual int compare(void const* other) const = 0;  // for keys: less than, equal to or greater than 0
  virtual String text() const = 0;
  void const* const value;
};

// Gives access to a member of an entity. Values are returned in Boxes, entities as they are.
class Port {
 public:
  virtual ~Port() = default;
  virtual Ptr<Box const> key(void const* key) const = 0;
  virtual Ptr<Box const> value(void const* value) const = 0;

  // The next key, or the first one if `key` is null. Returns null at the end.
  virtual Ptr<Box const> next(Kuv::Member const& member, Box const* key) const = 0;
  virtual Ptr<Pelmo::Node const> get(Kuv::Member const& member, void const* key) const = 0;  // null: no such entry
  virtual Kuv::Watch watch(Kuv::Member const& member, Feed& feed) const = 0;

  // Removes the entry if value is null. Returns whether the member changed.
  virtual bool set(Kuv::Member& member, void const* key, void const* value) const = 0;
  virtual Ptr<Pelmo::Node const> make(Kuv::Member& member, void const* key) const = 0;  // creates a missing entity
  // Returns the expected type if the entity has another one, otherwise null.
  virtual std::type_info const* mismatch(Pelmo::Node const&) const { return nullptr; }
};

struct Hop {
  char const* name;
  Port const* port;
  Kuv::Member& (*member)(Pelmo::Node const& entity);
  bool keyed = true;  // false for an attribute
};
struct Path {
  String text;  // "input.source[].vrf[].ipv4[]"
  Ptr<Pelmo::Node const> entity;
  std::vector<Hop> hops;
};
template <class V, class... K> struct From : Path {};

class Step {
 public:
  virtual ~Step() = default;
  virtual void call(void const* const* keys, void const* old, void const* now) const = 0;
};

// Called by the port's watcher when the member that the feed follows has changed.
void changeIs(Feed& feed, void const* key, void const* old);

namespace Impl {
template <class T> T const& as(void const* value) { return *static_cast<T const*>(value); }

template <class T> class BoxOf : public Box {
 public:
  explicit BoxOf(T const& value) : Box(&copy_), copy_(value) {}
  int compare([[maybe_unused]] void const* other) const override {
    if constexpr (std::three_way_comparable<T>) {
      auto const order = copy_ <=> as<T>(other);
      return order < 0 ? -1 : order > 0;
    }
    return 0;
  }
  String text() const override { return Kuv::text(copy_); }

 private:
  T const copy_;
};
template <class T> Ptr<Box const> boxed(T const& value) { return Pelmo::make<BoxOf<T>>(value); }

// The common part of the ports for all collections.
template <class C, class K, class V> class CollectionPort : public Port {
 public:
  using Key = K;
  using Value = V;
  Ptr<Box const> key(void const* key) const override { return boxed(as<K>(key)); }
  Ptr<Box const> next(Kuv::Member const& member, Box const* key) const override {
    auto const all = in(member).walk();
    for (auto const& entry : key ? all.from(as<K>(key->value)) : all) {
      K const& found = keyOf(entry);
      if (!key || key->compare(&found) != 0) return boxed(found);
    }
    return nullptr;
  }
  Ptr<Pelmo::Node const> make(Kuv::Member&, void const*) const override { return nullptr; }

 protected:
  static C const& in(Kuv::Member const& member) { return static_cast<C const&>(member); }
  static C& in(Kuv::Member& member) { return static_cast<C&>(member); }
  template <class Change> static bool changes(C& collection, Change change) {
    auto const version = collection.walk().version();
    change();
    return collection.walk().version() != version;
  }

 private:
  static K const& keyOf(K const& member) { return member; }
  template <class Entry>
  requires requires(Entry const& entry) { entry.second; }
  static K const& keyOf(Entry const& entry) { return entry.first; }
};

template <class K, class V> class MapPort : public CollectionPort<Kuv::Map<K, V>, K, V> {
 public:
  Ptr<Box const> value(void const* value) const override { return boxed(as<V>(value)); }
  Ptr<Pelmo::Node const> get(Kuv::Member const& member, void const* key) const override {
    V const value = this->in(member).get(as<K>(key));
    return value == V() && !this->in(member).has(as<K>(key)) ? nullptr : boxed(value);
  }
  Kuv::Watch watch(Kuv::Member const& member, Feed& feed) const override {
    return this->in(member).changed.watch([&feed](K const& key, V const& old) {
      changeIs(feed, &key, old == V() ? nullptr : &old);  // for a new entry, old is the default value
    });
  }
  bool set(Kuv::Member& member, void const* key, void const* value) const override {
    auto& map = this->in(member);
    return this->changes(map, [&] { value ? map.set(as<K>(key), as<V>(value)) : void(map.del(as<K>(key))); });
  }
};

template <class K> class SetPort : public CollectionPort<Kuv::Set<K>, K, void> {
 public:
  Ptr<Box const> value(void const* value) const override { return boxed(as<bool>(value)); }
  Ptr<Pelmo::Node const> get(Kuv::Member const& member, void const* key) const override {
    return this->in(member).has(as<K>(key)) ? boxed(true) : nullptr;
  }
  Kuv::Watch watch(Kuv::Member const& member, Feed& feed) const override {
    return this->in(member).changed.watch([&feed](K const& key) { changeIs(feed, &key, nullptr); });
  }
  bool set(Kuv::Member& member, void const* key, void const* value) const override {
    auto& all = this->in(member);
    return this->changes(all, [&] { value ? all.set(as<K>(key)) : void(all.del(as<K>(key))); });
  }
};

// T: the type of the entities that are followed. Others are ignored.
template <class C, class K, class Held, class T> class EntityPort : public CollectionPort<C, K, Ptr<T>> {
 public:
  using Entity = T;
  Ptr<Box const> value(void const*) const override { return nullptr; }
  Ptr<Pelmo::Node const> get(Kuv::Member const& member, void const* key) const override {
    return this->in(member).get(as<K>(key));
  }
  Kuv::Watch watch(Kuv::Member const& member, Feed& feed) const override {
    return this->in(member).changed.watch([&feed](K const& key) { changeIs(feed, &key, nullptr); });
  }
  bool set(Kuv::Member& member, void const* key, void const*) const override {
    return this->in(member).del(as<K>(key)) != nullptr;
  }
  Ptr<Pelmo::Node const> make(Kuv::Member& member, void const* key) const override {
    if constexpr (std::is_same_v<C, Kuv::Children<K, T>>) {
      return this->in(member).is(as<K>(key), {});
    } else {
      return nullptr;
    }
  }
  std::type_info const* mismatch(Pelmo::Node const& entity) const override {
    return std::is_same_v<Held, T> || dynamic_cast<T const*>(&entity) ? nullptr : &typeid(T);
  }
};

// Treats an attribute as a collection with one entry, whose key isn't passed to the steps.
template <class V> class AttributePort : public Port {
 public:
  using Key = void;
  using Value = V;
  Ptr<Box const> key(void const*) const override { return boxed(only); }
  Ptr<Box const> value(void const* value) const override { return boxed(as<V>(value)); }
  Ptr<Box const> next(Kuv::Member const&, Box const* key) const override { return key ? nullptr : boxed(only); }
  Ptr<Pelmo::Node const> get(Kuv::Member const& member, void const*) const override { return boxed(in(member).get()); }
  Kuv::Watch watch(Kuv::Member const& member, Feed& feed) const override {
    return in(member).changed.watch([&feed](V const& old) { changeIs(feed, &only, &old); });
  }
  bool set(Kuv::Member&, void const*, void const*) const override { return false; }
  Ptr<Pelmo::Node const> make(Kuv::Member&, void const*) const override { return nullptr; }

 private:
  static constexpr bool only = true;
  static Kuv::Attribute<V> const& in(Kuv::Member const& member) {
    return static_cast<Kuv::Attribute<V> const&>(member);
  }
};

// Select the port for a hop: lastPort() for the last hop of a path, port() for the others.
template <class K, class V> MapPort<K, V> lastPort(Kuv::Map<K, V> const&);
template <class K> SetPort<K> lastPort(Kuv::Set<K> const&);
template <class V> AttributePort<V> lastPort(Kuv::Attribute<V> const&);
template <class M, class T> struct Followed { using Type = T; };
template <class M, class T>
requires requires { typename M::Only; }
struct Followed<M, T> {
  using Type = typename M::Only;
};
template <class M, class K, class T>
EntityPort<Kuv::Children<K, T>, K, T, typename Followed<M, T>::Type> port(M, Kuv::Children<K, T> const&);
template <class M, class K, class T>
EntityPort<Kuv::Map<K, Ptr<T const>>, K, T, T> port(M, Kuv::Map<K, Ptr<T const>> const&);

template <class P> inline constinit P const portTo{};
template <class E, class M> Kuv::Member& member(Pelmo::Node const& entity) {
  return M()(const_cast<E&>(static_cast<E const&>(entity)));
}

// Adds the hops for the rest of a path. E is the entity that the path has reached, and K are the keys so far. Returns
// Result<value, keys...>.
template <template <class...> class Result, class E, class... K, class M, class... Rest>
auto addHops(std::vector<Hop>& hops, M name, Rest... rest) {
  using Collection = std::remove_cvref_t<decltype(name(std::declval<E&>()))>;
  if constexpr (sizeof...(Rest) > 0) {
    using P = decltype(port(name, std::declval<Collection const&>()));
    hops.push_back({M::name, &portTo<P>, &member<E, M>});
    return addHops<Result, typename P::Entity, K..., typename P::Key>(hops, rest...);
  } else {
    using P = decltype(lastPort(std::declval<Collection const&>()));
    hops.push_back({M::name, &portTo<P>, &member<E, M>, !std::is_void_v<typename P::Key>});
    if constexpr (std::is_void_v<typename P::Key>) {
      return Result<typename P::Value, K...>();
    } else {
      return Result<typename P::Value, K..., typename P::Key>();
    }
  }
}

template <class Sm, class F, class V, class... K> class StepOf : public Step {
 public:
  StepOf(Sm& sm, F step) : sm_(sm), step_(step) {}
  void call(void const* const* keys, void const* old, void const* now) const override {
    callWith(keys, maybe(old), maybe(now), std::index_sequence_for<K...>());
  }

 private:
  using Maybe = std::optional<V>;
  template <std::size_t... i>
  void callWith(void const* const* keys, Maybe const& old, Maybe const& now, std::index_sequence<i...>) const {
    (sm_.*step_)(as<K>(keys[i])..., old, now);
  }
  static Maybe maybe(void const* value) { return value ? Maybe(as<V>(value)) : std::nullopt; }
  Sm& sm_;
  F const step_;
};
}  // namespace Impl

template <class E, class... Members> auto Machine::from(char const* name, Ptr<E> const& entity, Members... members) {
  std::vector<Hop> hops;
  auto path = Impl::addHops<From, std::remove_const_t<E>>(hops, members...);
  static_cast<Path&>(path) = pathOf(name, entity, std::move(hops));
  return path;
}
template <class E, class... Members> auto Machine::into(char const* name, Ptr<E> const& entity, Members... members) {
  std::vector<Hop> hops;
  auto into = Impl::addHops<Into, E>(hops, members...);
  into.output = &outputIs(name, pathOf(name, entity, std::move(hops)));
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
