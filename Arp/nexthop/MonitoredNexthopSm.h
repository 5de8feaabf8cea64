// Keeps the next hops that are asked for in a VRF resolved.
//
// There is one monitor (MonitoredNexthopEntrySm.h) for each next hop of the VRF's monitored next-hop status, exactly
// while it stands there. This machine tells the monitors what happens to their neighbours: one that leaves the
// neighbour table is asked for again, one that is configured needs no asking. And it has what they reach the world
// with: the neighbour table, the kernel, the wire. A next hop leaves there as its neighbour's plain address.
//
// The routing agent's next hops take the same road, and are answered besides (RibNexthopSm.h).
//
// The machine's own end withdraws nothing: the status goes with its VRF.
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

  // A row of the VRF in the neighbour table has come or changed, or has gone.
  void handleArpOrNeighEntry(Arp::Table::ArpKey const& key, bool isAdd);
  void restartSm(Entry const& neighbor);

  Arp::Table::ArpEntry neighbor(Entry const& nexthop) const;  // as the table has it
  bool isNexthopCacheEntryPermanent(Entry const& nexthop) const;
  void resolve(Entry const& nexthop);  // asks the kernel
  void refresh(Entry const& nexthop);  // on the wire, whatever the kernel knows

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
