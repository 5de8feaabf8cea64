// Finds the leaked connected routes that cover an address, and the VRFs into which they are leaked.
//
// A connected route can be leaked into another VRF. That VRF then also has the route's prefix, and gets a copy of the
// host route of each neighbour under it. Another agent writes the table of leaks, by destination VRF and prefix. This
// index looks up leaks by address: it finds the prefixes that are leaked into a VRF and cover the address, and the VRFs
// into which a neighbour with this address is leaked. An invalid prefix, or one of the other address family, is traced
// and ignored.
#pragma once

#include <set>
#include <tuple>

#include "Arp/view/AddrSet.h"
#include "Model/Routing.h"

namespace Arp {

// A copy that must be checked again.
struct AttachedRouteReviewKey {
  Routing::DestVrfPrefix destVrfPrefix;
  IntfIp intfIp;  // the neighbour
  Vrf::VrfIdMap::VrfId sourceVrfId;
  KUV_VALUE(AttachedRouteReviewKey, destVrfPrefix, intfIp, sourceVrfId)
};

class LeakIndex : public Kuv::StateMachine {
 public:
  using VrfId = Vrf::VrfIdMap::VrfId;
  using IpGenAddr = Kovnet::IpGenAddr;
  using IpGenPrefix = Kovnet::IpGenPrefix;
  struct Inputs {
    Kuv::Ptr<Routing::ConnectedRouteLeakStatus const> connRouteLeakStatus;
    Kovnet::AddressFamily af;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit LeakIndex(Inputs inputs);

  bool has(VrfId destination, IpGenPrefix const& prefix) const;
  std::vector<IpGenPrefix> into(VrfId destination) const;
  std::vector<IpGenPrefix> into(VrfId destination, IpGenAddr const& addr) const;  // covering the address, longest first
  std::vector<VrfId> destinations(VrfId source, IpGenAddr const& addr) const;

  KUV_CHILD(Routing::ConnectedRouteLeakLocalStatus, connRouteLeakLocalStatus)
  KUV_CHILD(Routing::ConnectedRouteLeakSourceVrfSm, connRouteLeakSrcVrfSm)

 private:
  class Prefixes {
   public:
    void set(VrfId vrfId, IpGenPrefix const& prefix, bool there);
    bool has(VrfId vrfId, IpGenPrefix const& prefix) const { return all_.contains(entry(vrfId, prefix)); }
    std::vector<IpGenPrefix> of(VrfId vrfId) const;
    std::vector<IpGenPrefix> covering(VrfId vrfId, IpGenAddr const& addr) const;  // one lookup for each length in use

   private:
    using Entry = std::tuple<VrfId, int, IpGenPrefix>;
    static Entry entry(VrfId vrfId, IpGenPrefix const& prefix) { return {vrfId, -prefix.len(), prefix}; }
    std::set<Entry> all_;  // by VRF, the longest prefixes first
  } into_, from_;
  void handleLeak(Routing::DestVrfPrefix const& key);
};

}  // namespace Arp
