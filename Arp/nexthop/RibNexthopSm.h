// Serves the routing agent, which requests next hops by VRF, and gets a response for each one that is resolved.
//
//   all requests          are forwarded to the VRF's "rib" input, and are then handled like those of any client.
//                         Addresses that can't be monitored, such as loopback addresses, are skipped. If an address is
//                         requested on several interfaces, only the last request is forwarded, because a host is in one
//                         place. A link-local address, however, is another host on each interface.
//   value other than 0    the request also gets a response while its neighbour is in the neighbour table.
//
// The set of requests can appear later than the VRF, disappear, and be replaced. The responses and the input stay when
// this state machine ends, so it starts with those that it finds. `ribRequestedNextHop` lists the forwarded requests.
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
  KUV_ATTRIBUTE(bool, reviewedOnce)            // the requests found at the start are forwarded

 private:
  void handleRequestDir(String const& vrfName);
  void handleRibNextHopRequestSet();  // the whole set, in slices
  void handleRibNextHopRequestSet(Entry const& nexthop);
  void doUpdateRibNextHop(bool isAdd, Entry const& nexthop);
  bool isRequested(Entry const& nexthop) const { return requests_ && requests_->requestHas(nexthop); }
  IntfId requestedIntf(Entry const& host) const;  // empty: there is none that can be monitored
  void doUpdateRibNextHopResponseSet(Entry const& nexthop);

  Ptr<Arp::RibNextHop::RequestSet const> requests_;  // null: none
  NexthopsOfNeighbor nexthopsOfNeighbor_;
  Kovkit::Run run_{Kuv::activityManager().clock()};
  Kovkit::Passes passes_;
};

}  // namespace MonitoredNexthopAgent
