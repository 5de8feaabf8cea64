// The neighbours of each VRF, below the connected route that covers them.
//
// When a route comes or goes, or its neighbours are reviewed, they must be found at once: VRF id, prefix, address, and
// the interfaces on which that address is a neighbour. The agent has two such sets: "dynamic" is all that are
// published, static ones too, and "static" all that are configured. The default VRF has the id 0. A prefix's set stays
// while its route does, also when it is empty.
//
// There is an AddrIntfSet for each of hundreds of thousands of neighbours, and nearly all of them are on one interface
// only. That one stands in the set itself.
#pragma once

#include <boost/container/small_vector.hpp>

#include "Kovnet/Types.h"
#include "Kuv/Entity.h"

namespace Arp {

class AddrIntfSet : public Kuv::Entity {
 public:
  using Intfs = boost::container::small_vector<Kovnet::IntfId, 1>;  // in their order

  explicit AddrIntfSet(Kovnet::IpGenAddr const& addr = {}) { kuvKey = addr; }
  KUV_KEY(Kovnet::IpGenAddr, addr)

  // A copy, so a walk is not disturbed by what it does.
  Intfs intfsPerPrefix() const { return intfs_.all; }
  bool intfsPerPrefixHas(Kovnet::IntfId intf) const;
  void intfsPerPrefixIs(Kovnet::IntfId intf);
  bool intfsPerPrefixDel(Kovnet::IntfId intf);
  void intfsPerPrefixDelAll() { intfs_.all.clear(); }

 private:
  struct Member : Kuv::Member {
    using Kuv::Member::Member;
    Intfs all;
    Kuv::Tree tree() const override;
    void treeIs(Kuv::Tree const& change) override;
  } intfs_{this, "intfsPerPrefix"};
};

struct PrefixAddrSet : Kuv::Entity {
  KUV_KEY(Kovnet::IpGenPrefix, prefix)
  KUV_CHILDREN(Kovnet::IpGenAddr, AddrIntfSet, addrsPerPrefix)
  // The address goes with its last interface.
  void entryDel(Kovnet::IpGenAddr const& addr, Kovnet::IntfId intf);
};
struct VrfPrefixSet : Kuv::Entity {
  KUV_KEY(Vrf::VrfIdMap::VrfId, vrfId)
  KUV_CHILDREN(Kovnet::IpGenPrefix, PrefixAddrSet, prefixesPerVrf)
};
struct AllVrfsPrefixSet : Kuv::Entity {
  KUV_CHILDREN(Vrf::VrfIdMap::VrfId, VrfPrefixSet, vrfPrefixSet)
};

}  // namespace Arp
