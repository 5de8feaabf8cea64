// The connected routes of one VRF: a prefix, and the interfaces with an address in it.
//
// Each stands in three tables: the connected routes, the routes, and the forwarding entries, where a route's entry has
// one via for each interface. They are written from the entry up and removed from the route down.
#pragma once

#include "AgentBase/AgentBase.h"
#include "Model/Fib.h"
#include "Model/Vrf.h"

namespace Mirror {
using namespace Model;

// A table that this process writes, for as long as this lives.
template <class T> class Written {
 public:
  Written(Ptr<KuvSharedMem::EntityManager> manager, String path, std::map<String, U32> capacity = {})
      : manager_(std::move(manager)), path_(std::move(path)) {
    if (!manager_->doMount(path_, Kuv::typeName<T>(), {true, std::move(capacity)}))
      throw std::runtime_error(path_ + " cannot be written");
    table_ = boost::static_pointer_cast<T>(manager_->getEntity(path_));
  }
  Written(Written const&) = delete;
  ~Written() { manager_->doUnmount(path_); }
  T* operator->() const { return table_.get(); }

 private:
  Ptr<KuvSharedMem::EntityManager> const manager_;
  String const path_;
  Ptr<T> table_;
};

class ConnectedRoutes {
 public:
  ConnectedRoutes(Ptr<KuvSharedMem::EntityManager> const& tables, VrfName const& vrf, U32 fecMode, U64& lastFecId);
  void is(IpGenPrefix const& prefix, IntfId intfId);
  void del(IpGenPrefix const& prefix, IntfId intfId);
  void writeAgain();

 private:
  template <class Route, class Connected> struct Family {
    Written<Route> route;
    Written<Connected> connected;
    template <class Prefix> void is(Prefix const& prefix, Quarm::Fib::FecId fecId, std::set<IntfId> const& intfIds);
    template <class Prefix> void del(Prefix const& prefix);
  };
  struct Route {
    Quarm::Fib::FecId fecId;
    std::set<IntfId> intfIds;
  };
  void write(IpGenPrefix const& prefix, Route const& route);
  void remove(IpGenPrefix const& prefix, Route const& route);

  U64& lastFecId_;
  std::map<IpGenPrefix, Route> routes_;
  Written<Quarm::FibGen::ForwardingStatus> forwarding_;
  Family<Quarm::Fib::RouteStatus, Quarm::Fib::ConnectedAndUnderRouteStatus> ip_;
  Family<Quarm::Fib6::RouteStatus, Quarm::Fib6::ConnectedAndUnderRouteStatus> ip6_;
};

}  // namespace Mirror
