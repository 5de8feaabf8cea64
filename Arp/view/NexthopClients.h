// The agents that can request next hops to be resolved. Each writes its requests to a table that is named after it.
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

// Clients whose requests can name the VRF's id instead of an interface.
enum class OpIntfIdClient : std::uint8_t { sflowaccel, testOpIntfId };
inline constexpr int opIntfIdClients = 2;

}  // namespace MonitoredNexthopAgent
