// Which connected routes other VRFs show too, from either side.
//
// A connected route can be leaked: another VRF shows its prefix, and gets a copy of the host route of every neighbour
// below it. The table of leaks is written by another agent, by destination and prefix. Here they are found by an
// address: what is leaked into a VRF above it, and into which VRFs a neighbour is leaked. A prefix that is none of the
// family's is traced and left out.
#pragma once

#include <set>
#include <tuple>

#include "Arp/view/AddrSet.h"
#include "Model/Routing.h"

namespace Arp {

// A copy that is to be looked at again.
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
  std::vector<IpGenPrefix> into(VrfId destination, IpGenAddr const& addr) const;  // above the address, longest first
  std::vector<VrfId> destinations(VrfId source, IpGenAddr const& addr) const;

  KUV_CHILD(Routing::ConnectedRouteLeakLocalStatus, connRouteLeakLocalStatus)
  KUV_CHILD(Routing::ConnectedRouteLeakSourceVrfSm, connRouteLeakSrcVrfSm)

 private:
  class Prefixes {
   public:
    void set(VrfId vrfId, IpGenPrefix const& prefix, bool there);
    bool has(VrfId vrfId, IpGenPrefix const& prefix) const { return all_.contains(entry(vrfId, prefix)); }
    std::vector<IpGenPrefix> of(VrfId vrfId) const;
    std::vector<IpGenPrefix> above(VrfId vrfId, IpGenAddr const& addr) const;  // a look-up for each length in use

   private:
    using Entry = std::tuple<VrfId, int, IpGenPrefix>;
    static Entry entry(VrfId vrfId, IpGenPrefix const& prefix) { return {vrfId, -prefix.len(), prefix}; }
    std::set<Entry> all_;  // of each VRF the longest first
  } into_, from_;
  void handleLeak(Routing::DestVrfPrefix const& key);
};

}  // namespace Arp
