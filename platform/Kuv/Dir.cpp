/*
 * Maps demangled type names to functions that make entities, and creates an entity from such a
 * name.
 */
#include "Kuv/Dir.h"

#include <boost/core/demangle.hpp>
#include <map>

namespace Kuv {

namespace {
// Being local, the map exists from the first call, even during static initialization.
auto& types() {
  static std::map<String, Ptr<Entity> (*)()> types;
  return types;
}
}  // namespace

void typeIs(std::type_info const& type, Ptr<Entity> (*make)()) { types()[typeName(type)] = make; }

Ptr<Entity> newEntity(String const& type) {
  auto const known = types().find(type);
  return known == types().end() ? nullptr : known->second();
}

String typeName(std::type_info const& type) { return boost::core::demangle(type.name()); }

}  // namespace Kuv
