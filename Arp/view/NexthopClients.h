// The agents that may ask for next hops to be resolved. Each writes a table of requests, which is named after it.
#pragma once

#include <cstdint>

namespace MonitoredNexthopAgent {

enum class Client : std::uint8_t {
  bfd,
  rsvp,
  sflowaccelPreserveForToggle,
  ale,
  aleMpls,
  Pimsm,
  Pimsm6,
  urib,
  mpls,
  mplsNhg,
  test,
  oxaSdkBfd,
  sfe,
  McastVpn4,
  McastVpn6,
  sfeSiConnection
};
inline constexpr int clients = 16;

// Those that name a next hop by the id of its VRF.
enum class OpIntfIdClient : std::uint8_t { sflowaccel, testOpIntfId };
inline constexpr int opIntfIdClients = 2;

}  // namespace MonitoredNexthopAgent
