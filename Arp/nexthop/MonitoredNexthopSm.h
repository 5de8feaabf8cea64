// Keeps the requested next hops of a VRF resolved.
//
// Each next hop in the VRF's monitored next-hop status has a monitor (MonitoredNexthopEntrySm.h). This state machine
// restarts the monitor when the neighbour leaves the neighbour table, and stops it while the neighbour is configured.
// For the monitors, it also reads the neighbour table, makes the kernel resolve neighbours, and sends probes. All of
// this uses the neighbour's address without the kernel's interface index (NexthopsOfNeighbor.h).
//
// The next hops of the routing agent are monitored like all others. In addition, the routing agent gets a response for
// each resolved one (RibNexthopSm.h).
//
// When this state machine ends, the status stays as it is. The status is deleted together with its VRF.
#pragma once

#include "Arp/input/InputTypes.h"
#include "Arp/kernel/KernelNetlinkCaller.h"
#include "Arp/kernel/NetlinkSocket.h"
#include "Arp/liveness/ArpRefresh.h"
#include "Arp/nexthop/MonitoredNexthopEntrySm.h"
#include "Arp/nexthop/RibNexthopSm.h"
#include "Model/ArpTable.h"
#include "Model/Interface.h"

namespace MonitoredNexthopAgent {

class MonitoredNexthopSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    VrfName vrfName;
    VrfId vrfId;
    Ptr<Arp::MonitoredNexthop::Status const> nhStatus;
    Ptr<Arp::Input::InputPerAfVrf const> inputPerAfVrfIp4, inputPerAfVrfIp6;
    Ptr<Arp::Table::Status const> arpQuarm;
    Ptr<Interface::DeviceIntfStatusDir const> deviceIntfStatusDir;
    Ptr<Arp::NetlinkSocket const> netlinkSocket;
    Ptr<Arp::KernelNetlinkCallerBase> callerV4, callerV6;
    Ptr<Arp::ArpRefresh> arpRefresh;
    Ptr<Kovkit::TimerWheel const> timerWheel;
    Ptr<Arp::MonitoredNexthop::Input::Status> nhRibInput;
    Ptr<Kuv::Dir const> ribNextHopRequest;
    Ptr<Arp::RibNextHop::ResponseSet> ribNextHopResponseSet;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit MonitoredNexthopSm(Inputs inputs);

  // A neighbour of the VRF was added to the neighbour table or changed (isAdd), or was removed from it.
  void handleArpOrNeighEntry(Arp::Table::ArpKey const& key, bool isAdd);
  void restartSm(Entry const& neighbor);

  Arp::Table::ArpEntry neighbor(Entry const& nexthop) const;  // its row in the neighbour table
  bool isNexthopCacheEntryPermanent(Entry const& nexthop) const;
  void resolve(Entry const& nexthop);  // makes the kernel resolve it
  void refresh(Entry const& nexthop);  // sends a probe, even if the kernel knows the MAC

  KUV_ATTRIBUTE(U32, sent)
  KUV_ATTRIBUTE(U32, sentErrors)
  KUV_ATTRIBUTE(U32, mapFailed)  // the interface has no device in the kernel
  KUV_CHILDREN(Entry, MonitoredNexthopEntrySm, nexthopEntrySm)
  KUV_CHILD(RibNexthopSm, ribNexthopSm)

 private:
  using Config = Ptr<Arp::Input::ConfigPerAfVrf const>;
  void handleNexthop(Entry const& nexthop);
  template <class Use> void eachMonitorOf(Entry const& neighbor, Use use);
  void handleConfigPerAfVrf(Config const& old, Config const& now);
  void handleInputConfigEntry(Arp::InputConfigKey const& key);
  void handlePermanence(MonitoredNexthopEntrySm& monitor);

  NexthopsOfNeighbor nexthopsOfNeighbor_;
};

}  // namespace MonitoredNexthopAgent
