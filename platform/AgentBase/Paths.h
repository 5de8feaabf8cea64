// Which paths the state database knows, and what stands there.
#pragma once

#include "Kuv/Entity.h"

namespace Statehub {

struct Kind {
  Kuv::Ptr<Kuv::Entity> (*make)();
  Kuv::Ptr<Kuv::Entity> (*makeMember)() = nullptr;  // of a directory
};
Kind const* kindAt(Pelmo::String const& path);  // null: there is no such path; the members of directories have none

}  // namespace Statehub
