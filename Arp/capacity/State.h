// Holds the state that the state machines of the capacity limits share: which interfaces have a limit, and in which
// VRFs.
//
//   intfState   an interface for which a capacity is configured
//   vrfState    a VRF with such interfaces; an interface is in one VRF at most
//   vrfCtx      what the VRF's root provides: the netlink socket, the devices and the next hops
//
// The limits are applied in a VRF while it has both a vrfState and a vrfCtx.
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
  KUV_ATTRIBUTE(bool, runnable)  // at least one interface has a limit
  KUV_CHILDREN(IntfId, IntfState, intfState)
  KUV_CHILDREN(VrfId, VrfState, vrfState)
  KUV_CHILDREN(VrfId, VrfCtx, vrfCtx)
  KUV_MAP(VrfId, Ptr<NexthopHelperBase const>, nexthopHelper)  // of the VRFs in which limits are applied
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
