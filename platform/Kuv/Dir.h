// A directory of named entities of any type, and a registry that creates entities by the name of their type.
#pragma once

#include <typeinfo>

#include "Kuv/Entity.h"

namespace Kuv {

struct Dir : Entity {
  KUV_CHILDREN(String, Entity, entityPtr)
  template <class T> Ptr<T const> entity(String const& name) const {  // null if missing or of another type
    return boost::dynamic_pointer_cast<T const>(entityPtr(name));
  }
};

void typeIs(std::type_info const& type, Ptr<Entity> (*make)());
// Registers T under its name, such as "Arp::Table::Status". Must be called before main.
template <class T> void typeIs() {
  typeIs(typeid(T), []() -> Ptr<Entity> { return Pelmo::make<T>(); });
}
Ptr<Entity> newEntity(String const& type);  // null for an unknown type
String typeName(std::type_info const& type);
template <class T> String typeName() { return typeName(typeid(T)); }
inline String typeName(Entity const& entity) { return typeName(typeid(entity)); }

}  // namespace Kuv
