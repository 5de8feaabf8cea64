// What the cache capacity wants of the outside: to know who is somebody's next hop, and to have a neighbour deleted
// from the kernel. Tests put recording helpers in their place, through the factory.
#pragma once

#include "Arp/capacity/State.h"

namespace Arp::CacheCapacity {

class ConfigVrfSm;

class NetlinkHelperBase : public Kuv::Entity {
 public:
  virtual void neighborIgnore(IpGenAddr const& address) = 0;  // it was due, and is spared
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

// A VRF's. What becomes a next hop, or is none any more, it tells the machine of the interface. Of an IPv6 link-local
// address the next hops know two forms, with and without the kernel's interface index; the neighbour table has it
// without.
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
