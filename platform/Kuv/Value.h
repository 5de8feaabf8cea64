// Converts values of any type to text and JSON, and back.
//
// Attributes, keys and table rows of all types appear in traces, dumps and configuration files. For each type, the
// compiler generates only two small functions: one writes a value into a Tree, the other reads it from a Tree. All
// other code works with Trees, and is compiled once. The following types can be converted: numbers, flags,
// enumerations, texts, a Ptr to an entity (written as its path; only null can be read), structs with KUV_FIELDS or
// KUV_VALUE, optionals and vectors of all these, and types that define their own text:
//
//   String stringValue() const;
//   static Optional<T> fromText(std::string_view);   // no value if the text is not a valid one
#pragma once

#include <concepts>
#include <limits>
#include <optional>
#include <type_traits>
#include <vector>

#include "Pelmo/Pelmo.h"

namespace Kuv {
using Pelmo::Ptr, Pelmo::String;
template <class T> using Optional = std::optional<T>;
class Entity;

// A JSON document.
struct Tree {
  enum class Kind : std::uint8_t { nothing, text, number, parts, list } kind;
  String text;  // for a text, a number or a flag
  std::vector<std::pair<String, Tree>> parts;
  std::vector<Tree> list;

  Tree(Kind kind = Kind::nothing, String text = {}) : kind(kind), text(std::move(text)) {}
  String json() const;
  static Tree fromText(std::string_view json);  // throws std::invalid_argument
};

template <class E>
concept Enum = std::is_enum_v<E>;
template <class T>
concept Fields = requires {
  T::kuvNames;
};
template <class T>
concept OwnText = requires(T const& t) {
  { t.stringValue() } -> std::convertible_to<String>;
  T::fromText(std::string_view());
};
template <class T>
concept Text = !OwnText<T> && std::is_convertible_v<T const&, std::string_view>;
template <class T>
concept List = !Text<T> && !OwnText<T> && requires(T & t) {
  t.emplace_back();
};

// All that the text and JSON functions know about a type.
struct ValueType {
  void (*write)(void const* value, Tree& tree);
  void (*read)(Tree const& tree, void* value);  // throws std::invalid_argument; missing fields of a struct are kept
  bool composed;                                // its text is JSON
};

namespace Impl {
// The names of an enumeration's values from 0 to 127, taken from the text that the compiler generates for them
// (__PRETTY_FUNCTION__).
struct EnumNames {
  explicit EnumNames(std::string_view function);
  std::vector<String> names;
  String text(long long value) const;
  long long value(std::string_view text) const;  // throws std::invalid_argument
};
template <class E, E... values> constexpr std::string_view enumText() { return __PRETTY_FUNCTION__; }
template <class E, int... i> constexpr std::string_view enumText(std::integer_sequence<int, i...>) {
  return enumText<E, static_cast<E>(i)...>();
}
template <Enum E> EnumNames const& enumNames() {
  static EnumNames const names(enumText<E>(std::make_integer_sequence<int, 128>()));
  return names;
}

struct Part {
  void* value;
  ValueType const* type;
};
void writeParts(char const* names, Part const* parts, std::size_t count, Tree& tree);
void readParts(char const* names, Part const* parts, std::size_t count, Tree const& tree);
void writeNumber(long long value, Tree& tree);
void writeNumber(unsigned long long value, Tree& tree);
void writeNumber(double value, Tree& tree);
void writeFlag(bool value, Tree& tree);
void writeText(std::string_view value, Tree& tree);
long long readSigned(Tree const& tree, long long least, long long most);
unsigned long long readUnsigned(Tree const& tree, unsigned long long most);
double readDouble(Tree const& tree);
bool readFlag(Tree const& tree);
String const& readText(Tree const& tree);
[[noreturn]] void refuse(Tree const& tree);
String pathOf(Entity const* entity);
Tree treeOf(void const* value, ValueType const& type);
String textOf(void const* value, ValueType const& type);
void fromText(std::string_view text, void* value, ValueType const& type);
template <class T> constexpr bool isPtr = false;
template <class T> constexpr bool isPtr<Ptr<T>> = true;
template <class T> constexpr bool isOptional = false;
template <class T> constexpr bool isOptional<std::optional<T>> = true;

template <class T> void write(void const* from, Tree& tree);
template <class T> void read(Tree const& tree, void* to);
}  // namespace Impl

template <class T>
inline constexpr ValueType valueType{&Impl::write<T>, &Impl::read<T>, !OwnText<T> && (Fields<T> || List<T>)};

template <class T> Tree toTree(T const& value) { return Impl::treeOf(&value, valueType<T>); }
template <class T> void fromTree(Tree const& tree, T& value) { valueType<T>.read(tree, &value); }

// The text of a value in traces and keys. A struct is written as JSON, a missing value as "None", an entity as its
// path.
template <class T> String text(T const& value) { return Impl::textOf(&value, valueType<T>); }
inline String text(char const* value) { return value; }
template <class T> T fromText(std::string_view text) {  // throws std::invalid_argument
  T value{};
  Impl::fromText(text, &value, valueType<T>);
  return value;
}

template <class... A> String format(Pelmo::Message<sizeof...(A)> message, A const&... a) {
  std::array<Pelmo::Argument, sizeof...(A)> const arguments{Pelmo::argument(a)...};
  return Pelmo::format(message.text, arguments.data(), arguments.size());
}

template <Enum E> String stringValue(E value) { return Impl::enumNames<E>().text(static_cast<long long>(value)); }

// A text of at most Max bytes. If a text is longer, the constructors throw, and fromText returns no value.
void refuseLength(std::size_t most);
template <std::size_t Max> struct Name : String {
  static constexpr std::size_t maxLength = Max;
  Name(String text = {}) : String(std::move(text)) {
    if (size() > Max) refuseLength(Max);
  }
  Name(char const* text) : Name(String(text)) {}
  String const& stringValue() const { return *this; }
  static Optional<Name> fromText(std::string_view text) {
    if (text.size() > Max) return {};
    return Name(String(text));
  }
};

// A failed system call.
struct Errno : std::runtime_error {
  Errno(int error, String const& call);
  int error;
};

namespace Impl {
template <class T> void write(void const* from, Tree& tree) {
  [[maybe_unused]] auto const& value = *static_cast<T const*>(from);
  if constexpr (OwnText<T>) {
    writeText(value.stringValue(), tree);
  } else if constexpr (std::is_same_v<T, bool>) {
    writeFlag(value, tree);
  } else if constexpr (std::is_floating_point_v<T>) {
    writeNumber(static_cast<double>(value), tree);
  } else if constexpr (std::is_integral_v<T>) {
    writeNumber(static_cast<std::conditional_t<std::is_signed_v<T>, long long, unsigned long long>>(value), tree);
  } else if constexpr (Enum<T>) {
    writeText(enumNames<T>().text(static_cast<long long>(value)), tree);
  } else if constexpr (isPtr<T>) {
    if (value) writeText(pathOf(value.get()), tree);
  } else if constexpr (isOptional<T>) {
    if (value) write<typename T::value_type>(&*value, tree);
  } else if constexpr (Fields<T>) {
    value.kuvFields([&](auto const&... field) {
      Part const parts[] = {
          {const_cast<void*>(static_cast<void const*>(&field)), &valueType<std::remove_cvref_t<decltype(field)>>}...};
      writeParts(T::kuvNames, parts, sizeof...(field), tree);
    });
  } else if constexpr (List<T>) {
    tree.kind = Tree::Kind::list;
    for (auto const& item : value) write<typename T::value_type>(&item, tree.list.emplace_back());
  } else {
    static_assert(Text<T>, "a value needs a text: KUV_FIELDS, or stringValue() and fromText()");
    writeText(value, tree);
  }
}

template <class T> void read(Tree const& tree, void* to) {
  [[maybe_unused]] auto& value = *static_cast<T*>(to);
  if constexpr (OwnText<T>) {
    auto known = T::fromText(readText(tree));
    if (!known) refuse(tree);
    value = *std::move(known);
  } else if constexpr (std::is_same_v<T, bool>) {
    value = readFlag(tree);
  } else if constexpr (std::is_floating_point_v<T>) {
    value = static_cast<T>(readDouble(tree));
  } else if constexpr (std::is_integral_v<T> && std::is_signed_v<T>) {
    value = static_cast<T>(readSigned(tree, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
  } else if constexpr (std::is_integral_v<T>) {
    value = static_cast<T>(readUnsigned(tree, std::numeric_limits<T>::max()));
  } else if constexpr (Enum<T>) {
    value = static_cast<T>(enumNames<T>().value(readText(tree)));
  } else if constexpr (isOptional<T>) {
    value.reset();
    if (tree.kind != Tree::Kind::nothing) read<typename T::value_type>(tree, &value.emplace());
  } else if constexpr (Fields<T>) {
    value.kuvFields([&](auto&... field) {
      Part const parts[] = {{&field, &valueType<std::remove_cvref_t<decltype(field)>>}...};
      readParts(T::kuvNames, parts, sizeof...(field), tree);
    });
  } else if constexpr (List<T>) {
    if (tree.kind != Tree::Kind::list) refuse(tree);
    value.clear();
    for (auto const& item : tree.list) read<typename T::value_type>(item, &value.emplace_back());
  } else if constexpr (std::is_same_v<T, String>) {
    value = readText(tree);
  } else {
    if (tree.kind != Tree::Kind::nothing) refuse(tree);  // only null can be read into a Ptr
    value = {};
  }
}
}  // namespace Impl
}  // namespace Kuv

namespace Pelmo {
namespace Impl {
template <class T> String textOf(void const* value) { return Kuv::text(*static_cast<T const*>(value)); }
template <class T> std::string_view viewOf(void const* value) { return *static_cast<T const*>(value); }

// A ring file stores a small, trivially copyable value as its bytes, and converts it to text later. So such a type must
// not contain pointers to anything that may be deleted by then.
template <class T> inline constexpr ArgumentType argumentType{
    &textOf<T>, std::is_trivially_copyable_v<T> && sizeof(T) <= 128 ? sizeof(T) : 0};
template <class T>
requires std::is_convertible_v<T const&, std::string_view>
inline constexpr ArgumentType argumentType<T>{&textOf<T>, 0, &viewOf<T>};
inline constexpr ArgumentType literalType{
    [](void const* text) { return String(static_cast<char const*>(text)); }, 0,
    [](void const* text) { return std::string_view(static_cast<char const*>(text)); }};
}  // namespace Impl

template <class T> Argument argument(T const& value) {
  if constexpr (std::is_convertible_v<T const&, char const*>) {
    return {static_cast<char const*>(value), &Impl::literalType};
  } else {
    return {&value, &Impl::argumentType<T>};
  }
}
}  // namespace Pelmo

// KUV_FIELDS, in a struct, names the fields that its text and JSON contain. KUV_VALUE does the same, and makes the
// struct comparable, field by field.
#define KUV_FIELDS(...)                                                                   \
  static constexpr char const* kuvNames = #__VA_ARGS__;                                   \
  template <class F> decltype(auto) kuvFields(F&& use) const { return use(__VA_ARGS__); } \
  template <class F> decltype(auto) kuvFields(F&& use) { return use(__VA_ARGS__); }
#define KUV_VALUE(Type, ...) \
  KUV_FIELDS(__VA_ARGS__)    \
  auto operator<=>(Type const&) const = default;
