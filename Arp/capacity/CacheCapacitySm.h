// Limits the number of learned neighbours on an interface, separately for each address family.
//
// The agent has one object of this class. The root of each VRF calls handleVrfAdd as soon as it has access to the VRF's
// kernel and knows the next hops that are already requested. It calls handleVrfDel before the VRF's neighbours are
// removed.
//
//   ConfigSm.h        finds the interfaces with a limit, and their VRFs
//   QuarmWaitSm.h     passes on the changes of the neighbour table, by interface
//   EnforcementSm.h   applies the limit: counts neighbours, and finds those beyond the capacity
//   NetlinkCodef.h    deletes these neighbours from the kernel, as often as they come back
#pragma once

#include "Arp/capacity/ConfigSm.h"
#include "Quarm/SharedMem.h"

namespace Arp::CacheCapacity {

class CacheCapacitySm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Config const> arpConfig;
    Ptr<Table::Status const> arpQuarm;
    Ptr<L3::Intf::StatusDir const> l3IntfStatusDir;
    Ptr<StatusDir> statusDir;
    Ptr<KuvSharedMem::EntityManager const> shmemEm = {};  // signals when refused rows can be written again
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit CacheCapacitySm(Inputs inputs) : in(std::move(inputs)) {
    watch(in.shmemEm, &KuvSharedMem::EntityManager::writeAgain, [this] { in.statusDir->writeAgain(); });
    configSmIs({in.arpConfig, in.arpQuarm, in.l3IntfStatusDir, Pelmo::make<HelperFactory>(), all(), in.statusDir});
  }

  void handleVrfAdd(VrfId vrfId, VrfCtx::Inputs ctx) {
    TRACE(8, "adding vrfId {}", vrfId);
    all()->vrfCtxIs(vrfId, std::move(ctx));
  }
  void handleVrfDel(VrfId vrfId) {
    TRACE(8, "removing vrfId {}", vrfId);
    all()->vrfCtxDel(vrfId);
  }

  KUV_PART(All, all)
  KUV_CHILD(ConfigSm, configSm)

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"CacheCapacity", "CacheCapacity::CacheCapacitySm"};
};

}  // namespace Arp::CacheCapacity
