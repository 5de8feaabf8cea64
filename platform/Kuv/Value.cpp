/*
 * Turns values into Trees and Trees into text, and back. To write, a ValueType's function fills a
 * Tree, which is then printed. To read, composed types have their JSON parsed into a Tree first,
 * while other types get the plain text as a Tree of one node. For structs, writeParts() and
 * readParts() call the functions of the fields' types, which may lead to further structs. A
 * refused value travels up as std::invalid_argument, and each struct on the way puts the name of
 * its field in front.
 */
#include "Kuv/Value.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstring>
#include <nlohmann/json.hpp>

#include "Kuv/Entity.h"

namespace Kuv {

namespace {

// The message starts with a colon because readParts() puts the path before it: a bad value in
// field b of field a gives "/a/b: ...".
[[noreturn]] void refuseText(std::string_view text) {
  throw std::invalid_argument(fmt::format(": \"{}\" is not a valid value", text));
}

// The whole text must be a number that fits N: "12x", " 12" and an empty text are refused, and so
// is "-1" if N is unsigned.
template <class N> N readNumber(Tree const& tree) {
  auto const& text = Impl::readText(tree);
  N value{};
  auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) refuseText(text);
  return value;
}

// Builds the tree from the parser's events, so that a fraction keeps the text that was written.
class Reader : public nlohmann::json_sax<nlohmann::json> {
 public:
  // The root is the innermost open tree at first, so a document that is a single value is stored
  // in the root itself.
  explicit Reader(Tree& root) : open_{&root} {}
  String error;

  bool null() override { return put(Tree::Kind::nothing, {}); }
  bool boolean(bool value) override { return put(Tree::Kind::number, value ? "true" : "false"); }
  bool number_integer(number_integer_t value) override { return put(Tree::Kind::number, std::to_string(value)); }
  bool number_unsigned(number_unsigned_t value) override { return put(Tree::Kind::number, std::to_string(value)); }
  // Keeps "1.50" as it is, instead of "1.5". The parser also reports integers here that don't fit
  // 64 bits, so their digits are kept too.
  bool number_float(number_float_t, string_t const& text) override { return put(Tree::Kind::number, text); }
  bool string(string_t& value) override { return put(Tree::Kind::text, std::move(value)); }
  bool binary(binary_t&) override { return false; }
  bool start_object(std::size_t) override { return enter(Tree::Kind::parts); }
  bool start_array(std::size_t) override { return enter(Tree::Kind::list); }
  bool end_object() override { return leave(); }
  bool end_array() override { return leave(); }
  bool key(string_t& name) override {
    name_ = std::move(name);
    return true;
  }
  bool parse_error(std::size_t, std::string const&, nlohmann::detail::exception const& failure) override {
    error = failure.what();
    return false;
  }

 private:
  // Finds the place for the next value: a new item of a list, a new part under the name that key()
  // has just stored, or the root.
  Tree& next() {
    auto& in = *open_.back();
    if (in.kind == Tree::Kind::list) return in.list.emplace_back();
    if (in.kind == Tree::Kind::parts) return in.parts.emplace_back(std::move(name_), Tree()).second;
    return in;
  }
  bool put(Tree::Kind kind, String text) {
    auto& tree = next();
    tree.kind = kind;
    tree.text = std::move(text);
    return true;
  }
  bool enter(Tree::Kind kind) {
    // The root is in open_ from the start, so with 100 open brackets the size is 101, and the next
    // bracket is refused. The limit also bounds the recursion of print() and of the read
    // functions.
    if (open_.size() > deepest) {
      error = "brackets are nested more than 100 levels deep";
      return false;
    }
    auto& tree = next();
    tree.kind = kind;
    open_.push_back(&tree);
    return true;
  }
  bool leave() {
    open_.pop_back();
    return true;
  }

  static constexpr std::size_t deepest = 100;
  std::vector<Tree*> open_;  // stay valid, because only the innermost one grows
  String name_;
};

// Printable ASCII without quotes and backslashes is copied as it is. Other texts go through the
// library, which escapes them and replaces invalid UTF-8 instead of throwing an exception.
void quote(std::string_view text, String& out) {
  bool const plain =
      std::all_of(text.begin(), text.end(), [](char c) { return c >= ' ' && c <= '~' && c != '"' && c != '\\'; });
  if (plain) {
    out += '"';
    out += text;
    out += '"';
    return;
  }
  out += nlohmann::json(text).dump(-1, ' ', false, nlohmann::json::error_handler_t::replace);
}

void print(Tree const& tree, String& out) {
  char const* between = "";
  switch (tree.kind) {
    case Tree::Kind::nothing: out += "null"; return;
    case Tree::Kind::number: out += tree.text; return;
    case Tree::Kind::text: quote(tree.text, out); return;
    case Tree::Kind::parts:
      out += '{';
      for (auto const& [name, part] : tree.parts) {
        // The exchange returns "" for the first part and "," for the later ones.
        out += std::exchange(between, ",");
        quote(name, out);
        out += ':';
        print(part, out);
      }
      out += '}';
      return;
    case Tree::Kind::list:
      out += '[';
      for (auto const& item : tree.list) {
        out += std::exchange(between, ",");
        print(item, out);
      }
      out += ']';
  }
}

// Reads the names of a struct's fields one by one: "key, ethAddr, isStatic".
struct Names {
  std::string_view rest;
  std::string_view next() {
    auto const end = rest.find(',');
    auto const name = rest.substr(0, end);
    // Skips the comma and the space: "key, ethAddr" loses 5 characters, and "ethAddr" is left.
    // After the last name, rest is empty.
    rest.remove_prefix(end == std::string_view::npos ? rest.size() : std::min(rest.size(), end + 2));
    return name;
  }
};

}  // namespace

String Tree::json() const {
  String out;
  print(*this, out);
  return out;
}

Tree Tree::fromText(std::string_view json) {
  Tree tree;
  Reader reader(tree);
  // By default, the parser also refuses anything but white space after the document.
  if (!nlohmann::json::sax_parse(json, &reader)) throw std::invalid_argument(": " + reader.error);
  return tree;
}

void refuseLength(std::size_t most) {
  // The message for the name of a VRF, which has at most 100 bytes, says "maxLength()". Others contain the number.
  throw std::length_error(
      fmt::format("Kuv::String::bytes > {} not allowed", most == 100 ? "maxLength()" : std::to_string(most)));
}

Errno::Errno(int error, String const& call)
    : std::runtime_error(fmt::format("errno {}:{} from {}", error, std::strerror(error), call)), error(error) {}

namespace Impl {

EnumNames::EnumNames(std::string_view function) {
  // GCC:   "... [with E = Ip::VrfState; E ...values = {Ip::initializing, Ip::active, (Ip::VrfState)3, ...}; ..."
  // Clang: "... [E = Ip::VrfState, values = <Ip::initializing, Ip::active, (Ip::VrfState)3, ...>]"
  auto const begin = function.find("values = ") + 10;
  // "values = " has 9 characters, so begin is just after the opening bracket, and that bracket
  // tells which compiler wrote the text.
  auto const values = function.find(function[begin - 1] == '{' ? "}" : ">]", begin) - begin;
  for (auto rest = function.substr(begin, values); !rest.empty();) {
    auto const end = std::min(rest.find(", "), rest.size());
    auto name = rest.substr(0, end);
    rest.remove_prefix(std::min(rest.size(), end + 2));
    // A value without a name is printed as a number, possibly after a cast. In "(Ip::VrfState)3"
    // the character after the last parenthesis is a digit. Without a parenthesis, npos + 1 is 0,
    // so the first character is tested.
    bool const known = !std::isdigit(name[name.rfind(')') + 1]);
    if (auto const scope = name.rfind("::"); known && scope != std::string_view::npos) name.remove_prefix(scope + 2);
    if (name.ends_with('_')) name.remove_suffix(1);  // static_
    // An unnamed value gets an empty entry, because the index of a name must equal its value.
    names.emplace_back(known ? name : std::string_view());
  }
  while (!names.empty() && names.back().empty()) names.pop_back();
}

// Values without a name, negative ones and those past the last name are written as decimal
// numbers.
String EnumNames::text(long long value) const {
  bool const known = value >= 0 && value < static_cast<long long>(names.size()) && !names[value].empty();
  return known ? names[value] : std::to_string(value);
}

// Names are tried first, then numbers from 0 to 255, so that an unnamed value in this range can be
// read back from what text() wrote. An empty text must not match the empty entries.
long long EnumNames::value(std::string_view text) const {
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (!text.empty() && names[i] == text) return static_cast<long long>(i);
  }
  long long number = 0;
  auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size() || number < 0 || number > 255) refuseText(text);
  return number;
}

// Names and parts are matched by position, so both must have the same order. KUV_FIELDS makes them
// from one list.
void writeParts(char const* names, Part const* parts, std::size_t count, Tree& tree) {
  tree.kind = Tree::Kind::parts;
  Names name{names};
  for (std::size_t i = 0; i < count; ++i) {
    auto& part = tree.parts.emplace_back(name.next(), Tree()).second;
    parts[i].type->write(parts[i].value, part);
  }
}

// Goes through the parts of the document, not the fields of the struct. If a name occurs twice,
// the last value stays. If a part is refused, the fields read before it keep their new values.
void readParts(char const* names, Part const* parts, std::size_t count, Tree const& tree) {
  if (tree.kind != Tree::Kind::parts) refuse(tree);
  for (auto const& [wanted, part] : tree.parts) {
    // The search starts again for each part, so their order is free. For "ethAddr" in "key,
    // ethAddr, isStatic", i stops at 1.
    Names name{names};
    std::size_t i = 0;
    while (i < count && name.next() != wanted) ++i;
    if (i == count) throw std::invalid_argument("/" + wanted + ": no such name");
    try {
      parts[i].type->read(part, parts[i].value);
    } catch (std::invalid_argument const& failure) {
      throw std::invalid_argument("/" + wanted + failure.what());
    }
  }
}

void writeNumber(long long value, Tree& tree) {
  tree.kind = Tree::Kind::number;
  tree.text = std::to_string(value);
}
void writeNumber(unsigned long long value, Tree& tree) {
  tree.kind = Tree::Kind::number;
  tree.text = std::to_string(value);
}
// An infinite value minus itself is NaN, which isn't equal to 0. It becomes the text "inf", which
// readDouble() accepts.
void writeNumber(double value, Tree& tree) {
  // An alarm's time may be infinite. JSON has no such number, so it is written as a text.
  tree.kind = value - value == 0 ? Tree::Kind::number : Tree::Kind::text;
  tree.text = fmt::format("{}", value);
}
void writeFlag(bool value, Tree& tree) {
  tree.kind = Tree::Kind::number;
  tree.text = value ? "true" : "false";
}
void writeText(std::string_view value, Tree& tree) {
  tree.kind = Tree::Kind::text;
  tree.text = value;
}

// The limits are those of the caller's type, so 200 is refused for a signed 8-bit field before the
// cast could change it.
long long readSigned(Tree const& tree, long long least, long long most) {
  auto const value = readNumber<long long>(tree);
  if (value < least || value > most) refuse(tree);
  return value;
}
unsigned long long readUnsigned(Tree const& tree, unsigned long long most) {
  auto const value = readNumber<unsigned long long>(tree);
  if (value > most) refuse(tree);
  return value;
}
double readDouble(Tree const& tree) { return readNumber<double>(tree); }
bool readFlag(Tree const& tree) {
  auto const& text = readText(tree);
  if (text != "true" && text != "false") refuse(tree);
  return text == "true";
}
// Numbers and texts are both accepted, whatever type is wanted, because fromText() passes even a
// plain "42" as a text. So a quoted number in JSON can be read into a number as well.
String const& readText(Tree const& tree) {
  if (tree.kind != Tree::Kind::text && tree.kind != Tree::Kind::number) refuse(tree);
  return tree.text;
}
void refuse(Tree const& tree) { throw std::invalid_argument(": " + tree.json() + " is not a valid value"); }

String pathOf(Entity const* entity) { return entity->path(); }

Tree treeOf(void const* value, ValueType const& type) {
  Tree tree;
  type.write(value, tree);
  return tree;
}

// "None" is used only for the value itself: a missing field inside a struct is printed as null.
String textOf(void const* value, ValueType const& type) {
  auto tree = treeOf(value, type);
  switch (tree.kind) {
    case Tree::Kind::nothing: return "None";
    case Tree::Kind::text:
    case Tree::Kind::number: return std::move(tree.text);
    default: return tree.json();
  }
}

void fromText(std::string_view text, void* value, ValueType const& type) {
  // For a type that isn't composed, the text is taken literally, so quotes around it would become
  // part of the value.
  Tree tree(Tree::Kind::text, String(text));
  if (type.composed) tree = Tree::fromText(text);
  type.read(tree, value);
}

}  // namespace Impl
}  // namespace Kuv
