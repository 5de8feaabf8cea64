// Lists the paths of the state database, and the type of entity at each path.
#pragma once

#include "Kuv/Entity.h"

namespace Statehub {

struct Kind {
  Kuv::Ptr<Kuv::Entity> (*make)();
  Kuv::Ptr<Kuv::Entity> (*makeMember)() = nullptr;  // only for directories
};
Kind const* kindAt(Pelmo::String const& path);  // null for unknown paths and for members of directories

}  // namespace Statehub
