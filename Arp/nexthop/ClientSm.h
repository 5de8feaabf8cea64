// Watches the request table of one client, and files each next-hop request in its VRF.
//
// The place of a request depends on things that appear and disappear in any order: its row in the table, its interface,
// the VRF of the interface, and the object in which the VRF keeps such requests. handleRequest covers all these
// changes. It determines the place to which the request belongs now (none, while something is missing), and moves the
// request there from the place where it is filed. The requests are ordered by interface, so that those of a changed
// interface are found quickly.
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
  void handleRequest();  // all rows of the table
  bool isFiled(Key const& key, Place const& place) const {
    auto const at = requests_.find(key);
    return at != requests_.end() && at->second == &place;
  }

 protected:
  explicit TableSm(Inputs inputs) : in(std::move(inputs)) {}
  void start();  // called at the end of the derived constructor

  virtual bool isValid(Key const& key) const = 0;  // false: the error has been traced
  virtual Ptr<Place> placeOf(Key const& key) = 0;
  virtual void file(Place& place, Row const& request, bool isNew) = 0;
  virtual void takeOut(Place& place, Key const& key) = 0;

  // Calls handleRequest for this request and those behind it, as long as same() returns true for them.
  template <class Same> void handleRequests(Key at, Same same) {
    auto next = requests_.lower_bound(at);
    while (next != requests_.end() && same(next->first)) {
      at = next->first;
      handleRequest(at);
      next = requests_.upper_bound(at);
    }
  }

 private:
  std::map<Key, Ptr<Place>, ByIntf> requests_;  // where each one is filed; null: nowhere yet
};

// Files ordinary requests in the monitored next-hop status of their VRF.
class ClientSm : public TableSm<Arp::ProactiveArp::ClientConfig, Arp::MonitoredNexthop::Status> {
 public:
  explicit ClientSm(Inputs inputs);
  void handleIntf(IntfId intf);

 private:
  bool isValid(Key const& key) const override;
  Ptr<Place> placeOf(Key const& key) override;
  void file(Place& place, Row const& request, bool isNew) override;
  void takeOut(Place& place, Key const& key) override;
  Kovnet::U64 triggers(Arp::MonitoredNexthop::NexthopAggEntry const& nexthop) const;
};

// Files requests by operational interface id in the aggregated requests of their VRF. If a client has several requests
// for the same address in a VRF, they share one entry there, with the interface of one of them.
class OpIntfIdClientSm : public TableSm<Arp::ProactiveArp::OpIntfIdClientConfig, Arp::VrfAggNexthopRequest> {
 public:
  explicit OpIntfIdClientSm(Inputs inputs);
  void handleIntf(IntfId intf);
  void handleVrfId(VrfId vrfId);  // for requests without an interface
  bool isFiled(IpGenAddr const& addr, Place const& place) const;

 private:
  bool isValid(Key const& key) const override;
  Ptr<Place> placeOf(Key const& key) override;
  void file(Place& place, Row const& request, bool isNew) override;
  void takeOut(Place& place, Key const& key) override;
  using Sharing = std::tuple<Place const*, IpGenAddr, IntfId, VrfId>;
  std::set<Sharing>::const_iterator firstFor(Place const& place, IpGenAddr const& addr) const;
  std::set<Sharing> sharing_;  // all filed requests; those with the same place and address share an entry
};

}  // namespace MonitoredNexthopAgent
