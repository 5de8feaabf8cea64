// The neighbours of each VRF, filed under the connected route that covers them.
//
// This makes it fast to find the neighbours of a route that is added, removed or reviewed. The levels are VRF id,
// prefix, address, and the interfaces on which this address is a neighbour. The agent has two such sets: "dynamic"
// contains all published neighbours that need a route, including static ones, "static" all configured neighbours. Only
// the default neighbour engine (ArpStatusManager.h) fills them. The default VRF has the id 0. The set of a prefix
// exists as long as its route, even if the set is empty.
//
// There can be hundreds of thousands of neighbours, each with an AddrIntfSet. Nearly all of them are on a single
// interface. So an AddrIntfSet stores one interface directly, without another allocation.
#pragma once

#include <boost/container/small_vector.hpp>

#include "Kovnet/Types.h"
#include "Kuv/Entity.h"

namespace Arp {

class AddrIntfSet : public Kuv::Entity {
 public:
  using Intfs = boost::container::small_vector<Kovnet::IntfId, 1>;  // sorted

  explicit AddrIntfSet(Kovnet::IpGenAddr const& addr = {}) { kuvKey = addr; }
  KUV_KEY(Kovnet::IpGenAddr, addr)

  // Returns a copy, so that the set can change during a loop over it.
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
  // Removes the address, too, if this was its last interface.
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
