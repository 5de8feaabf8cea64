// Connects the capacity limits with the rest of the system: one helper finds out whether a neighbour is a next hop,
// another deletes neighbours from the kernel. Tests replace both through the factory.
#pragma once

#include "Arp/capacity/State.h"

namespace Arp::CacheCapacity {

class ConfigVrfSm;

class NetlinkHelperBase : public Kuv::Entity {
 public:
  virtual void neighborIgnore(IpGenAddr const& address) = 0;  // it doesn't have to be deleted any more
  virtual void neighborDelete(int netlinkSocket, U32 ifIndex, IpGenAddr const& address) = 0;
};

class NetlinkHelper : public NetlinkHelperBase {
 public:
  void neighborIgnore(IpGenAddr const&) override { ignoredNeighborInc(); }
  void neighborDelete(int netlinkSocket, U32 ifIndex, IpGenAddr const& address) override;
  KUV_ATTRIBUTE(U32, ignoredNeighbor)
  KUV_ATTRIBUTE(U32, deletedArpNeighbor)
  KUV_ATTRIBUTE(U32, deletedIpv6Neighbor)
};

// Knows the next hops of one VRF, and notifies the state machine of the interface when a next hop is added or removed.
// The address of an IPv6 link-local next hop may contain the kernel's interface index; in the neighbour table, it never
// does.
class NexthopHelper : public NexthopHelperBase {
 public:
  struct Inputs {
    Ptr<VrfCtx const> vrfCtx;
    ConfigVrfSm* configVrfSm;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit NexthopHelper(Inputs inputs);
  bool isNexthop(Table::ArpEntry const& entry) const override;

 private:
  void handleNexthopEntry(MonitoredNexthop::Entry const& nextHop);
};

class HelperFactoryBase : public Pelmo::Node {
 public:
  virtual Ptr<NetlinkHelperBase> createNetlinkHelper() const = 0;
  virtual Ptr<NexthopHelperBase> createNexthopHelper(Ptr<VrfCtx const> const& vrfCtx, ConfigVrfSm* vrf) const = 0;
};

class HelperFactory : public HelperFactoryBase {
 public:
  Ptr<NetlinkHelperBase> createNetlinkHelper() const override { return Pelmo::make<NetlinkHelper>(); }
  Ptr<NexthopHelperBase> createNexthopHelper(Ptr<VrfCtx const> const& vrfCtx, ConfigVrfSm* vrf) const override {
    return Pelmo::make<NexthopHelper>(NexthopHelper::Inputs{vrfCtx, vrf});
  }
};

}  // namespace Arp::CacheCapacity
