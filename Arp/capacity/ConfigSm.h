// Finds the interfaces that have a limit, and their VRFs.
//
// This needs three inputs, which can arrive in any order: the configured capacities ("arp/config"), the VRFs of the
// interfaces ("l3/intf/status"), and the VRFs that the agent serves (State.h). The state machines in this file form a
// chain. Each one looks at the present state of its inputs, and creates or deletes the objects that the next one needs.
// The last one is the ConfigVrfSm of a VRF. While no interface has a limit, only those that watch the configuration
// exist.
#pragma once

#include "Arp/capacity/ConfigVrfSm.h"
#include "Arp/capacity/QuarmWaitSm.h"

namespace Arp::CacheCapacity {

class ArpIntfConfigSm : public Kuv::StateMachine {  // for each interface of the configuration
 public:
  struct Inputs {
    IntfId intfId;
    Ptr<ArpIntfConfig const> arpIntfConfig;
    Ptr<All> all;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpIntfConfigSm(Inputs inputs);

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"CacheCapacity", "CacheCapacity::ArpIntfConfigSm"};
  void handleDestruction() override { cleanupIntfState(); }
  void handleCapacities();
  void cleanupIntfState();
};

class L3IntfStatusSm : public Kuv::StateMachine {  // for each limited interface with a VRF
 public:
  struct Inputs {
    Ptr<IntfState> intfState;
    Ptr<L3::Intf::Status const> l3IntfStatus;
    Ptr<All> all;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit L3IntfStatusSm(Inputs inputs);

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"CacheCapacity", "CacheCapacity::L3IntfStatusSm"};
  void handleDestruction() override { cleanupVrfState(); }
  void handleVrf();
  void cleanupVrfState();
};

class L3IntfStatusDirSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<L3::Intf::StatusDir const> l3IntfStatusDir;
    Ptr<All> all;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit L3IntfStatusDirSm(Inputs inputs);
  KUV_CHILDREN(IntfId, L3IntfStatusSm, l3IntfStatusSm)

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"CacheCapacity", "CacheCapacity::L3IntfStatusDirSm"};
  void handleIntf(IntfId const& intfId);
};

class ConfigSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Config const> arpConfig;
    Ptr<Table::Status const> arpQuarm;
    Ptr<L3::Intf::StatusDir const> l3IntfStatusDir;
    Ptr<HelperFactoryBase const> helperFactory;
    Ptr<All> all;
    Ptr<StatusDir> statusDir;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ConfigSm(Inputs inputs);

  KUV_CHILD(Kovkit::TaskGroup, taskGroup)
  KUV_CHILD(NetlinkHelperBase, netlinkHelper)
  KUV_CHILD(NetlinkCodef, netlinkCodef)  // this and the next two exist while an interface has a limit
  KUV_CHILD(QuarmWaitConfigSm, quarmWaitConfigSm)
  KUV_CHILD(L3IntfStatusDirSm, l3IntfStatusDirSm)
  KUV_CHILDREN(VrfId, ConfigVrfSm, configVrfSm)
  KUV_CHILDREN(IntfId, ArpIntfConfigSm, arpIntfConfigSm)

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"CacheCapacity", "CacheCapacity::ConfigSm"};
  void handleIntfConfig(String const& name);
  void handleRunnable();
  void handleVrf(VrfId vrfId);
};

}  // namespace Arp::CacheCapacity
