// Determines whether an interface is ready for neighbours of an address family. For IPv4, it is ready while it has an
// active address. For IPv6, it is ready from its first address on, until its status is removed.
#pragma once

#include "Arp/view/Family.h"
#include "Kuv/StateMachine.h"

namespace ArpRestore {

template <class Family> class ArpFileRestoreIntfSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Kuv::Ptr<typename Family::IntfStatus const> status;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpFileRestoreIntfSm(Inputs inputs) : in(std::move(inputs)) {
    if constexpr (isV4) {
      watch(in.status, &Ip::IpIntfStatus::activeAddrWithMaskChanged, &ArpFileRestoreIntfSm::handleAddr);
    } else {
      watch(in.status, &Ip6::IntfStatus::addrChanged, &ArpFileRestoreIntfSm::handleAddr);
    }
    handleAddr();
  }
  KUV_ATTRIBUTE(bool, active)

 private:
  static constexpr bool isV4 = Family::af == Kovnet::ipv4();
  void handleAddr() {
    if constexpr (isV4) {
      activeIs(!in.status->activeAddrWithMask().addr().isAny());
    } else if (!in.status->addr().empty()) {
      activeIs(true);
    }
  }
};
using ArpFileRestoreIntfSmV4 = ArpFileRestoreIntfSm<Arp::Ipv4>;
using ArpFileRestoreIntfSmV6 = ArpFileRestoreIntfSm<Arp::Ipv6>;

}  // namespace ArpRestore
