// Applies the limits in one VRF: runs an EnforcementSm for each interface and address family with a capacity.
#pragma once

#include "Arp/capacity/EnforcementSm.h"
#include "Arp/capacity/Family.h"

namespace Arp::CacheCapacity {

struct VrfInputs {  // shared by all state machines of a VRF
  VrfId vrfId;
  Ptr<Table::Status const> arpQuarm;
  Ptr<StatusDir> statusDir;
  Ptr<All> all;
  Ptr<NetlinkCodef> netlinkCodef;
  bool operator==(VrfInputs const&) const = default;
};

// One address family of an interface. While it has a capacity, it also has a published status, a dispatcher and an
// EnforcementSm.
template <class Cache> class IntfCacheSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    VrfInputs vrf;
    Ptr<IntfState const> intfState;
    Ptr<NexthopHelperBase const> nexthopHelper;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit IntfCacheSm(Inputs inputs);
  KUV_CHILD(EnforcementSm, enforcementSm)

  void handleNexthop(IpGenAddr const& address, bool isNexthop);  // it has become a next hop, or no longer is one

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"CacheCapacity", "CacheCapacity::ConfigVrfIntfSm"};
  void handleDestruction() override { stop(); }
  void handleCapacity();
  void start(ArpCacheCapacity const& capacity);
  void stop();
  DispatcherKeyByIntf dispatcherKey() const { return {in.vrf.vrfId, in.intfState->intfId()}; }
};

class ConfigVrfIntfSm : public Kuv::StateMachine {
 public:
  using Inputs = IntfCacheSm<ArpCache>::Inputs;
  Inputs const in;
  explicit ConfigVrfIntfSm(Inputs inputs);
  void handleNexthop(IpGenAddr const& address, bool isNexthop);
  KUV_CHILD(IntfCacheSm<ArpCache>, arpCacheSm)
  KUV_CHILD(IntfCacheSm<NbrCache>, nbrCacheSm)
};

class ConfigVrfSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    VrfInputs vrf;
    Ptr<VrfState const> vrfState;
    Ptr<VrfCtx const> vrfCtx;
    Ptr<HelperFactoryBase const> helperFactory;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ConfigVrfSm(Inputs inputs);
  KUV_CHILD(NexthopHelperBase, nexthopHelper)
  KUV_CHILDREN(IntfId, ConfigVrfIntfSm, configVrfIntfSm)

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"CacheCapacity", "CacheCapacity::ConfigVrfSm"};
  void handleDestruction() override;
  void handleVrfIntf(IntfId const& intfId);
};

}  // namespace Arp::CacheCapacity
