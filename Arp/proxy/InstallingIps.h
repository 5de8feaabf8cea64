// Addresses for which a host has just probed, and which the kernel does not know yet, each with the host's MAC.
//
// They age in two generations: a purge comes every five seconds while there are any, and takes those that it finds for
// the second time. So an address stays for five to ten seconds. The purge goes on in the next turn when it must let
// others run, and only its end makes the recent addresses old.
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
  KUV_SET(Ip6Addr, recentInstallingIp)  // since the last purge
  KUV_CHILD(Kovkit::TimerTask, installingIpTask)

 private:
  void handleInstallingIpTaskRun();
  Kuv::Optional<Ip6Addr> bookmark_;  // of an interrupted purge
};

}  // namespace Arp
