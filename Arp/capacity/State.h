// Who is limited, and where: what the machines of the cache capacity share.
//
//   intfState   an interface for which a capacity is configured
//   vrfState    a VRF with such interfaces; an interface is in one at most
//   vrfCtx      what a VRF's root lends: the way to its kernel, its devices, its next hops
//
// A VRF is worked on while it has both of the latter.
#pragma once

#include "Arp/capacity/Dispatcher.h"
#include "Arp/kernel/NetlinkSocket.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpConfig.h"
#include "Model/ArpNexthop.h"
#include "Model/Interface.h"

namespace Arp::CacheCapacity {

struct VrfState;

struct IntfState : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_ATTRIBUTE(std::optional<ArpCacheCapacity>, arpCacheCapacity)  // none: unlimited
  KUV_ATTRIBUTE(std::optional<ArpCacheCapacity>, nbrCacheCapacity)
  VrfState* vrfState = nullptr;
};

struct VrfState : Kuv::Entity {
  KUV_KEY(VrfId, vrfId)
  KUV_MAP(IntfId, Ptr<IntfState>, intfState, ->intfId())
  KUV_LAZY bool needed() const { return !intfState().empty(); }
};

struct VrfCtx : Kuv::Entity {
  struct Inputs {
    Ptr<NetlinkSocket const> netlinkSocket;
    Ptr<Interface::DeviceIntfStatusDir const> deviceIntfStatusDir;
    Ptr<MonitoredNexthop::Status const> nhStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit VrfCtx(Inputs inputs) : in(std::move(inputs)) {}
};

class NexthopHelperBase : public Kuv::StateMachine {
 public:
  virtual bool isNexthop(Table::ArpEntry const& entry) const = 0;
};

struct All : Kuv::Entity {
  KUV_ATTRIBUTE(bool, runnable)  // some interface is limited
  KUV_CHILDREN(IntfId, IntfState, intfState)
  KUV_CHILDREN(VrfId, VrfState, vrfState)
  KUV_CHILDREN(VrfId, VrfCtx, vrfCtx)
  KUV_MAP(VrfId, Ptr<NexthopHelperBase const>, nexthopHelper)  // of the VRFs that are worked on
  KUV_PART(DispatcherByAddressFamily, arpDispatcher)
  KUV_PART(DispatcherByAddressFamily, nbrDispatcher)
  KUV_LAZY Ptr<DispatcherByAddressFamily> dispatcher(AddressFamily af) {
    return af == Kovnet::ipv4() ? arpDispatcher() : nbrDispatcher();
  }
  KUV_LAZY Ptr<DispatcherByAddressFamily const> dispatcher(AddressFamily af) const {
    return af == Kovnet::ipv4() ? arpDispatcher() : nbrDispatcher();
  }
};

}  // namespace Arp::CacheCapacity
