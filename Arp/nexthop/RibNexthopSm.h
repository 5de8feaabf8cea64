// Serves the routing agent, which asks for next hops by VRF and is told which of them are resolved.
//
//   request, any value    is forwarded into the VRF's "rib" input, and so becomes a client's request like all others.
//                         Only one interface is forwarded for an address, the one that was asked for last: a host is
//                         in one place. A link-local address is another host's on each interface.
//   request, not 0        is answered while its neighbour is in the neighbour table.
//
// The requests of a VRF may come later than the VRF, go, and be replaced. Answers and input outlive this machine, which
// therefore begins with what it finds there. `ribRequestedNextHop` says what is forwarded.
#pragma once

#include "Arp/nexthop/NexthopTrace.h"
#include "Arp/nexthop/NexthopsOfNeighbor.h"
#include "Kovkit/Passes.h"
#include "Kuv/Dir.h"
#include "Kuv/StateMachine.h"

namespace MonitoredNexthopAgent {
using Kovnet::IntfId, Kovnet::IpGenAddr, Kovnet::U32, Kuv::Ptr, Kuv::String, L3::VrfName, Vrf::VrfIdMap::VrfId;

class RibNexthopSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    VrfName vrfName;
    VrfId vrfId;
    Ptr<Kuv::Dir const> ribNextHopRequest;  // request sets by VRF name
    Ptr<Arp::RibNextHop::ResponseSet> ribNextHopResponseSet;
    Ptr<Arp::MonitoredNexthop::Input::Status> nhRibInput;
    Ptr<Arp::Table::Status const> arpQuarm;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit RibNexthopSm(Inputs inputs);

  void handleNeighbor(Entry const& neighbor);
  KUV_MAP(Entry, IntfId, ribRequestedNextHop)  // by host
  KUV_ATTRIBUTE(bool, reviewedOnce)            // what it found at the start is forwarded

 private:
  void handleRequestDir(String const& vrfName);
  void handleRibNextHopRequestSet();  // as a whole, in slices
  void handleRibNextHopRequestSet(Entry const& nexthop);
  void doUpdateRibNextHop(bool isAdd, Entry const& nexthop);
  bool isRequested(Entry const& nexthop) const { return requests_ && requests_->requestHas(nexthop); }
  IntfId requestedIntf(Entry const& host) const;  // empty: none can be monitored
  void doUpdateRibNextHopResponseSet(Entry const& nexthop);

  Ptr<Arp::RibNextHop::RequestSet const> requests_;  // null: none
  NexthopsOfNeighbor nexthopsOfNeighbor_;
  Kovkit::Run run_{Kuv::activityManager().clock()};
  Kovkit::Passes passes_;
};

}  // namespace MonitoredNexthopAgent
