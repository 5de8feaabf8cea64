// Requests of other processes to refresh neighbours.
//
// Who wants to know whether neighbours are still there sends one datagram to the abstract Unix socket
// "BelmoraArpRefreshRequestSocket". It names a family or both, and a VRF or all of them; of one VRF also an interface,
// an address, or either alone. Nothing is answered: what became of the neighbours shows in the neighbour table.
//
//   offset  size  field
//   0       1     address family: 0 both, 1 IPv4, 2 IPv6
//   1       8     interface, in the host's byte order; 0xFFFFFFFF: any
//   9       16    address, in network byte order, of IPv4 the first four bytes; all zero: every neighbour
//   25      2..   VRF name, and a zero byte
//
// Every process in the agent's namespace may ask. So a datagram is read with care, and however many come, the loop has
// its turn after a hundredth of a second. While another process holds the name the agent tries again each second.
#pragma once

#include <span>

#include "Arp/liveness/ArpMonitorSm.h"

namespace Arp {

class ArpRefreshReqSm : public Kuv::StateMachine {
 public:
  struct Vrfs {                                                                         // who knows their monitors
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
  KUV_ATTRIBUTE(U32, refreshReqEarlyExitCount)  // how often the loop had its turn before all were read
  Kuv::Seconds maxRefreshReqProcessTime = 0.01;

 private:
  void handleDestruction() override;
  void initRefreshReqSocket();
  void handleRefreshReqFdReadable();
  void handleRefreshReqMsg(std::span<U8 const> message);
  void refresh(AddressFamily af, VrfName const& vrfName, IntfId intfId, IpGenAddr const& addr);

  Kuv::Alarm tryAgain_;
  bool refused_ = false;  // and told of it
  Kuv::Seconds quietUntil_ = 0;
};

}  // namespace Arp
