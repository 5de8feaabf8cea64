#include "Arp/input/InputPerAfSm.h"

#include "Arp/input/InputTrace.h"

namespace Arp::Input {

namespace {
template <class All> auto partOf(Ptr<All const> const& all, String const& name) {
  auto part = all->vrf(name);
  using Part = std::remove_const_t<typename decltype(part)::element_type>;
  return part ? part : Pelmo::make<Part>(name);
}

Ptr<InputPerAfVrf> viewOf(InputPerAf& views, String const& name) {
  auto const vrfName = L3::VrfName::fromText(name);
  return vrfName ? views.vrf(*vrfName) : nullptr;
}
}  // namespace

InputPerAfSm::InputPerAfSm(Inputs inputs) : in(std::move(inputs)) {
  REQUIRE(in.inputPerAf->vrf().empty(), "SM should startup with an empty inputPerAf::vrf[] but has {} vrfs",
          in.inputPerAf->vrf().size());
  watch(in.configPerAf, &ConfigPerAf::vrfChanged, &InputPerAfSm::handleConfigPerAfVrf);
  watch(in.addressIntfsPerAf, &AddressIntfsPerAf::vrfChanged, &InputPerAfSm::handleAddressIntfsPerAfVrf);
  watch(in.inputPerAf, &InputPerAf::vrfChanged, &InputPerAfSm::handleInputPerAfVrf);
}

void InputPerAfSm::handleConfigPerAfVrf(String const& name) {
  TRACE(2, "VRF {}", name);
  if (auto const view = viewOf(*in.inputPerAf, name)) view->configIs(partOf(in.configPerAf, name));
}

void InputPerAfSm::handleAddressIntfsPerAfVrf(String const& name) {
  TRACE(2, "VRF {}", name);
  if (auto const view = viewOf(*in.inputPerAf, name)) view->addressIntfsIs(partOf(in.addressIntfsPerAf, name));
}

void InputPerAfSm::handleInputPerAfVrf(L3::VrfName const& vrfName) {
  TRACE(2, "VRF {}", vrfName);
  auto const view = in.inputPerAf->vrf(vrfName);
  if (!view) return;
  view->configIs(partOf(in.configPerAf, vrfName));
  view->addressIntfsIs(partOf(in.addressIntfsPerAf, vrfName));
}

}  // namespace Arp::Input
