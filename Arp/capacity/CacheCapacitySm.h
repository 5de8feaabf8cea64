// Limits how many learned neighbours an interface may have, for each address family.
//
// The agent has one. Each VRF's root announces itself when it can reach its kernel and has read the next hops that it
// found (handleVrfAdd), and leaves before its neighbours do (handleVrfDel).
//
//   ConfigSm.h        which interfaces are limited, and where they are
//   QuarmWaitSm.h     the changes of the neighbour table, by interface
//   EnforcementSm.h   the rule: who counts, and who is one too many
//   NetlinkCodef.h    the latter are deleted from the kernel, as often as they return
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
    Ptr<KuvSharedMem::EntityManager const> shmemEm = {};  // says when refused rows are taken again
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
