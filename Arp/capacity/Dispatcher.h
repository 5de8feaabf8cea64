// The changes of the neighbour table, for one interface at a time.
//
// Who counts an interface's neighbours subscribes to the interface's dispatcher and hears first of every neighbour that
// the table holds there, then of every change. The dispatchers of a family stand together, by VRF and interface; the
// family's walker (QuarmWaitSm.h) feeds them and moves them on:
//
//   pending     new: it hears nothing yet
//   loading     a walk over the table tells it what is there, changes included
//   modifying   only changes come
#pragma once

#include <map>

#include "Arp/view/DispatchArpEntry.h"

namespace Arp::CacheCapacity {
using namespace Model;

struct DispatchArpKey : Kuv::Entity {
  Table::ArpKey arpKey;  // what was deleted, while `dispatch` is told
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

// Dispatchers that are in one state.
struct DispatcherCache {
  std::map<DispatcherKeyByIntf, Ptr<DispatcherByIntf>> byIntf;
  void updateDispatcherState(DispatcherBase::State state) const {
    for (auto const& [key, dispatcher] : std::map(byIntf)) dispatcher->stateIs(state);  // who hears of it may end some
  }
};

}  // namespace Arp::CacheCapacity
