// Remembers the IPv6 addresses for which a host has just probed, each with the host's MAC, until the kernel knows them.
//
// While there are such addresses, a purge runs every five seconds. It removes the addresses that weren't probed since
// the last purge, so an address stays for five to ten seconds. A purge that has to yield continues in a later turn of
// the event loop.
#pragma once

#include "Kovkit/Task.h"
#include "Model/Model.h"

namespace Arp {
using namespace Model;

class InstallingIps : public Kuv::StateMachine {
 public:
  struct Inputs {
    VrfName vrfName;
    Ptr<Kovkit::TaskScheduler> taskScheduler;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit InstallingIps(Inputs inputs);
  static constexpr Kuv::Seconds initialInstallingIpDelay = 5;
  void probed(Ip6Addr const& addr, EthAddr mac);

  KUV_MAP(Ip6Addr, EthAddr, ipToMac)
  KUV_SET(Ip6Addr, recentInstallingIp)  // probed since the last purge
  KUV_CHILD(Kovkit::TimerTask, installingIpTask)

 private:
  void handleInstallingIpTaskRun();
  Kuv::Optional<Ip6Addr> bookmark_;  // where an interrupted purge continues
};

}  // namespace Arp
