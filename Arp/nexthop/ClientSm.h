// Follows the table of one client, and files each of its requests where it belongs.
//
// Where that is depends on what comes and goes in any order: the row, its interface, the interface's VRF, the place
// that the VRF has for such requests. There is one step for all of it, handleRequest: it compares the place where the
// request belongs now (none, while anything is missing) with the one where it is filed, takes it out there and files it
// here. The requests are kept by interface, so that a changed interface leads to its own.
#pragma once

#include <map>
#include <set>
#include <tuple>

#include "Arp/nexthop/NexthopTrace.h"
#include "Arp/view/ClientNexthop.h"
#include "Kuv/StateMachine.h"

namespace MonitoredNexthopAgent {
using Kovnet::IntfId, Kovnet::IpGenAddr, Kuv::Ptr, Kuv::String, L3::VrfName, Vrf::VrfIdMap::VrfId;
class ProactiveArpInputSm;

struct ByIntf {  // the order of the requests
  static auto order(Arp::NexthopEntry const& key) { return std::tie(key.intfId, key.ipGenAddr); }
  static auto order(Arp::ProactiveArp::OpIntfIdEntry const& key) {
    return std::tie(key.intfId, key.vrfId, key.ipGenAddr);
  }
  template <class Key> bool operator()(Key const& a, Key const& b) const { return order(a) < order(b); }
};

template <class ClientTable, class PlaceOfVrf> class TableSm : public Kuv::StateMachine {
 public:
  using Table = ClientTable;
  using Place = PlaceOfVrf;
  using Key = typename Table::requestKey_;
  using Row = typename Table::requestRow_;
  struct Inputs {
    Ptr<Table const> table;
    ProactiveArpInputSm* owner;
    bool operator==(Inputs const&) const = default;
  } const in;

  String const& app() const { return in.table->name(); }
  void handleRequest(Key const& key);
  void handleRequest();  // all of the table
  bool isFiled(Key const& key, Place const& place) const {
    auto const at = requests_.find(key);
    return at != requests_.end() && at->second == &place;
  }

 protected:
  explicit TableSm(Inputs inputs) : in(std::move(inputs)) {}
  void start();  // the last thing in the derived constructor

  virtual bool isValid(Key const& key) const = 0;  // traces what is wrong with it
  virtual Ptr<Place> placeOf(Key const& key) = 0;
  virtual void file(Place& place, Row const& request, bool anew) = 0;
  virtual void takeOut(Place& place, Key const& key) = 0;

  // Looks again at the requests that stand together from this one on.
  template <class Same> void handleRequests(Key at, Same same) {
    auto next = requests_.lower_bound(at);
    while (next != requests_.end() && same(next->first)) {
      at = next->first;
      handleRequest(at);
      next = requests_.upper_bound(at);
    }
  }

 private:
  std::map<Key, Ptr<Place>, ByIntf> requests_;  // null: it waits
};

// Ordinary requests: in the VRF's monitored next-hop status.
class ClientSm : public TableSm<Arp::ProactiveArp::ClientConfig, Arp::MonitoredNexthop::Status> {
 public:
  explicit ClientSm(Inputs inputs);
  void handleIntf(IntfId intf);

 private:
  bool isValid(Key const& key) const override;
  Ptr<Place> placeOf(Key const& key) override;
  void file(Place& place, Row const& request, bool anew) override;
  void takeOut(Place& place, Key const& key) override;
  Kovnet::U64 triggers(Arp::MonitoredNexthop::NexthopAggEntry const& nexthop) const;
};

// Requests by operational interface id: in the VRF's aggregated requests. Several of a client for one address in a VRF
// share an entry there, which has the interface of one of them.
class OpIntfIdClientSm : public TableSm<Arp::ProactiveArp::OpIntfIdClientConfig, Arp::VrfAggNexthopRequest> {
 public:
  explicit OpIntfIdClientSm(Inputs inputs);
  void handleIntf(IntfId intf);
  void handleVrfId(VrfId vrfId);  // decides for requests without interface
  bool isFiled(IpGenAddr const& addr, Place const& place) const;

 private:
  bool isValid(Key const& key) const override;
  Ptr<Place> placeOf(Key const& key) override;
  void file(Place& place, Row const& request, bool anew) override;
  void takeOut(Place& place, Key const& key) override;
  using Sharing = std::tuple<Place const*, IpGenAddr, IntfId, VrfId>;
  std::set<Sharing>::const_iterator firstFor(Place const& place, IpGenAddr const& addr) const;
  std::set<Sharing> sharing_;
};

}  // namespace MonitoredNexthopAgent
