/*
 * Turns neighbours filed by interface into entries filed by VRF, with one output for IPv4 and one
 * for IPv6. A changed neighbour writes a single entry, in the VRF that its interface has at that
 * moment. A changed VRF walks through the present neighbours of the interface, withdraws them from
 * the old VRF and writes them to the new one. V4 and V6 supply what differs between the families,
 * so that each handler is written once as a template.
 */
#include "Arp/input/NeighborResolutionSm.h"

#include "Arp/input/Members.h"

namespace Arp::NeighborResolution {

struct NeighborResolutionSm::V4 {
  static constexpr char const* name = "v4";
  static constexpr int level = 3;  // of its messages
  static constexpr auto output = &NeighborResolutionSm::v4_;
  static auto neighbors(Interface const& interface) { return interface.v4Neighbor(); }
};
struct NeighborResolutionSm::V6 {
  static constexpr char const* name = "v6";
  static constexpr int level = 4;
  static constexpr auto output = &NeighborResolutionSm::v6_;
  static auto neighbors(Interface const& interface) { return interface.v6Neighbor(); }
};

namespace {
// No neighbour gives no entry, so the same put() serves for adding and for withdrawing. The empty
// type is the permanent one.
Input::MaybeEntry entryOf(InputConfigKey const& key, Kuv::Optional<EthAddr> const& neighbor) {
  if (!neighbor) return {};
  return InputConfigEntry{.addr = key.addr, .intfId = key.intfId, .ethAddr = *neighbor, .source = 190, .type = {}};
}
}  // namespace

NeighborResolutionSm::NeighborResolutionSm(Inputs inputs)
    : Machine("NeighborResolutionSm", Kovx::asynchronous, inputs.control, "NeighborResolutionSm"),
      in(std::move(inputs)) {
  using namespace Input::Members;
  direct("vrfStream", from("l3IntfStatusDir", in.l3IntfStatusDir, intfStatus, vrf),
         &NeighborResolutionSm::eventToVrfStream);
  direct("v4NeighborStream", from("sourceRoot", in.sourceRoot, interface, v4Neighbor),
         &NeighborResolutionSm::eventToNeighborStream<V4>);
  direct("v6NeighborStream", from("sourceRoot", in.sourceRoot, interface, v6Neighbor),
         &NeighborResolutionSm::eventToNeighborStream<V6>);
  v4_ = into("inputConfig", in.inputConfig, vrf, ipv4);
  v6_ = into("inputConfig", in.inputConfig, vrf, ipv6);
  // Comes last, because the handlers write through v4_ and v6_, which must be bound by then.
  start();
}

void NeighborResolutionSm::eventToVrfStream(IntfId intfId, MaybeVrf const& old, MaybeVrf const& now) {
  TRACE(5, "NeighborResolutionSm::vrfStream => intfId '{}' moving from vrf {} to vrf {}", intfId,
        old.value_or("(None)"), now.value_or("(None)"));
  auto const interface = in.sourceRoot->interface(intfId);
  if (!interface) return;
  // On a move from red to blue, the neighbours leave red before they enter blue. If the status
  // disappears, `now` is empty and only this block has an effect. If the VRF is the same as
  // before, nothing is withdrawn and the entries are just written again.
  if (old && old != now) {
    eventToVrfNeighborStream<V4>(*interface, *old, false);
    eventToVrfNeighborStream<V6>(*interface, *old, false);
  }
  if (now) {
    eventToVrfNeighborStream<V4>(*interface, *now, true);
    eventToVrfNeighborStream<V6>(*interface, *now, true);
  }
}

template <class Family>
void NeighborResolutionSm::eventToVrfNeighborStream(Interface const& interface, L3::VrfName const& vrf, bool doAdd) {
  for (auto const& [address, neighbor] : Family::neighbors(interface)) {
    InputConfigKey const key{address, interface.intfId()};
    // When withdrawing, the neighbour is still configured, so its value must be hidden from
    // entryOf() to get an empty entry.
    auto const entry = entryOf(key, doAdd ? MaybeNeighbor(neighbor) : std::nullopt);
    TRACE(Family::level, "NeighborResolutionSm::{}VrfNeighborStream => vrf {} neighbor {} is {}", Family::name, vrf,
          key, entry);
    (this->*Family::output).put(vrf, key, entry);
  }
}

template <class Family> void NeighborResolutionSm::eventToNeighborStream(IntfId intfId, IpGenAddr const& address,
                                                                         MaybeNeighbor const&,
                                                                         MaybeNeighbor const& now) {
  auto const status = in.l3IntfStatusDir->intfStatus(intfId);
  auto const vrf = status ? MaybeVrf(status->vrf()) : std::nullopt;
  TRACE(5, "NeighborResolutionSm::vrfForIntf => interface '{}' is in vrf {}", intfId, vrf.value_or("(None)"));
  // Without a VRF there is no place for the entry. Once the interface gets one, eventToVrfStream()
  // writes all its neighbours.
  if (!vrf) return;
  InputConfigKey const key{address, intfId};
  auto const entry = entryOf(key, now);
  TRACE(Family::level, "NeighborResolutionSm::{}NeighborStream => neighbor {} is {} and is in vrf {}", Family::name,
        key, entry, *vrf);
  (this->*Family::output).put(*vrf, key, entry);
}

}  // namespace Arp::NeighborResolution
