// Receives requests of other processes to refresh neighbours.
//
// A client sends one datagram to the abstract Unix socket "BelmoraArpRefreshRequestSocket". It names one address family
// or both, and one VRF or all of them. For one VRF, it can also name an interface, an address, or both. An address
// needs its address family. There is no answer: the client can see in the neighbour table which neighbours are left.
//
//   offset  size  field
//   0       1     address family: 0 both, 1 IPv4, 2 IPv6
//   1       8     interface, in the host's byte order; 0xFFFFFFFF: any
//   9       16    address, in network byte order, of IPv4 the first four bytes; all zero: every neighbour
//   25      2..   VRF name, and a zero byte; "all": every VRF
//
// Every process in the agent's network namespace can send requests. So datagrams are checked carefully, and reading
// stops after a hundredth of a second, to let the event loop do its other work. If another process uses the socket's
// name, the agent tries again each second.
#pragma once

#include <span>

#include "Arp/liveness/ArpMonitorSm.h"

namespace Arp {

class ArpRefreshReqSm : public Kuv::StateMachine {
 public:
  // Provides the monitors of the VRFs.
  struct Vrfs {
    virtual Ptr<ArpMonitor::ArpMonitorSm> getArpMonitorSm(VrfName const& vrfName) = 0;  // null: there is none
    virtual std::vector<Ptr<ArpMonitor::ArpMonitorSm>> allArpMonitorSms() = 0;

   protected:
    ~Vrfs() = default;
  };
  struct Inputs {
    Vrfs* vrfs;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpRefreshReqSm(Inputs inputs);
  static constexpr std::string_view refreshReqSocketName = "BelmoraArpRefreshRequestSocket";

  KUV_CHILD(Kuv::FileDescriptor, refreshReqFd)
  KUV_ATTRIBUTE(U32, refreshReqMsgRead)
  KUV_ATTRIBUTE(U32, refreshReqEarlyExitCount)  // how often reading stopped before all were read
  Kuv::Seconds maxRefreshReqProcessTime = 0.01;

 private:
  void handleDestruction() override;
  void initRefreshReqSocket();
  void handleRefreshReqFdReadable();
  void handleRefreshReqMsg(std::span<U8 const> message);
  void refresh(AddressFamily af, VrfName const& vrfName, IntfId intfId, IpGenAddr const& addr);

  Kuv::Alarm tryAgain_;
  bool failureReported_ = false;  // a failure to open the socket
  Kuv::Seconds quietUntil_ = 0;
};

}  // namespace Arp
