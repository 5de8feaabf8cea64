// Passes on the neighbours of one interface, and their changes, from the neighbour table.
//
// To count the neighbours of an interface, a state machine watches the interface's dispatcher. It is first notified of
// all neighbours that are in the table, then of every change. Each address family has one collection of dispatchers,
// ordered by VRF and interface. The family's walker (QuarmWaitSm.h) triggers the notifications, and sets the state of
// each dispatcher:
//
//   pending     the dispatcher is new; there are no notifications yet
//   loading     a walk over the table passes on the existing neighbours; there are notifications of changes, too
//   modifying   there are only notifications of changes
#pragma once

#include <map>

#include "Arp/view/DispatchArpEntry.h"

namespace Arp::CacheCapacity {
using namespace Model;

struct DispatchArpKey : Kuv::Entity {
  Table::ArpKey arpKey;  // the deleted neighbour; only set while the watchers are notified
  KUV_ATTRIBUTE(U32, dispatch)
  void dispatchArpKey(Table::ArpKey const& key) {
    arpKey = key;
    dispatchInc();
    arpKey = {};
  }
};

struct DispatcherKeyByIntf {
  VrfId vrfId;
  IntfId intfId;
  KUV_VALUE(DispatcherKeyByIntf, vrfId, intfId)
};

struct DispatcherBase : Kuv::Entity {
  enum class State : U8 { pending, loading, modifying };
  KUV_ATTRIBUTE(State, state)
  KUV_PART(DispatchArpEntry, arpEntryAddOrModify)
  KUV_PART(DispatchArpKey, arpKeyDelete)
};

struct DispatcherByIntf : DispatcherBase {
  KUV_KEY(DispatcherKeyByIntf, key)
};

struct DispatcherByAddressFamily : Kuv::Entity {
  KUV_CHILDREN(DispatcherKeyByIntf, DispatcherByIntf, dispatcherByIntf)
};

// Dispatchers that are in the same state.
struct DispatcherCache {
  std::map<DispatcherKeyByIntf, Ptr<DispatcherByIntf>> byIntf;
  void updateDispatcherState(DispatcherBase::State state) const {
    for (auto const& [key, dispatcher] : std::map(byIntf)) dispatcher->stateIs(state);  // a copy: some may be deleted
  }
};

}  // namespace Arp::CacheCapacity
