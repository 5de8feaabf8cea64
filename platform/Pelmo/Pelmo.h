// The base library: objects that are held by counted pointers, and invariants.
//
// Everything that has an identity (an entity, a state machine, a packet) is a Node. It is made with make<T>(...), held
// by Ptr, and destroyed inside the release of its last Ptr. The count stands in the object and is 1 while the
// constructor runs, so a constructor may hand out Ptr(this). While an object is ending, pointers to it come and go
// without ending it again.
//
// REQUIRE states what only a mistake of our own can break; it ends the reaction in which it fails. What other processes
// can bring about is tested with CHECK (Brisktrace/Trace.h), which traces and goes on.
#pragma once

#include <array>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

namespace Pelmo {

using String = std::string;
template <class T> using Ptr = boost::intrusive_ptr<T>;

class Node {
 public:
  Node() = default;
  Node(Node const&) = delete;
  Node& operator=(Node const&) = delete;
  virtual ~Node() = default;
  static void* operator new(std::size_t) = delete;  // use make<T>(...)

 protected:
  // The last Ptr has gone; the object is still whole.
  virtual void lastUserGone() {}

 private:
  void end() const;

  friend void intrusive_ptr_add_ref(Node const* node) { ++node->users_; }
  friend void intrusive_ptr_release(Node const* node) {
    if (--node->users_ == 0) node->end();
  }

  mutable std::uint32_t users_ = 1;
};

template <class T, class... A> Ptr<T> make(A&&... arguments) {
  return Ptr<T>(::new T(std::forward<A>(arguments)...), false);
}
// For machines, whose inputs are written with their names: make<ProxySm>({.config = config, .status = status}).
template <class T>
requires requires { typename T::Inputs; }
Ptr<T> make(typename T::Inputs inputs) { return Ptr<T>(::new T(std::move(inputs)), false); }

struct BrokenInvariant : std::logic_error {
  using logic_error::logic_error;
};
struct CorruptionDetectedException : std::runtime_error {
  using runtime_error::runtime_error;
};

// A text with a {} for each argument. The arguments are turned into text behind one object for every type
// (Kuv/Value.h), so that a message costs the compiler next to nothing where it stands.
struct ArgumentType {
  String (*text)(void const* value);
  // What a ring file keeps of a value, to make its text later: its bytes; else the text that it is; else text().
  std::size_t size = 0;
  std::string_view (*view)(void const* value) = nullptr;
  std::uint64_t mark = marked;  // a damaged file names no object without it
  static constexpr std::uint64_t marked = 0x9d3c5ae1b0f74628;
};
struct Argument {
  void const* value;
  ArgumentType const* type;
};
template <class T> Argument argument(T const& value);  // defined in Kuv/Value.h

template <std::size_t arguments> struct Message {
  std::string_view text;
  template <class Text> consteval Message(Text const& literal) : text(literal) {
    std::size_t places = 0;
    for (std::size_t i = 0; i + 1 < text.size(); ++i) places += text[i] == '{' && text[i + 1] == '}';
    if (places != arguments) throw "a message needs as many {} as it has arguments";
  }
};
String format(std::string_view text, Argument const* arguments, std::size_t count);

[[noreturn]] void broken(char const* expression);
template <class... A> [[noreturn]] void broken(char const*, Message<sizeof...(A)> message, A const&... a) {
  std::array<Argument, sizeof...(A)> const arguments{argument(a)...};
  throw BrokenInvariant(format(message.text, arguments.data(), arguments.size()));
}

namespace Util {
void includeShmemInCore();  // shared memory goes into core dumps
}

}  // namespace Pelmo

#define REQUIRE(holds, ...)                                           \
  do {                                                                \
    if (!(holds)) ::Pelmo::broken(#holds __VA_OPT__(, ) __VA_ARGS__); \
  } while (false)
