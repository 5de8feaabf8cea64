// Keeps learned neighbours that wait for a route.
//
// The kernel has learned a neighbour on an interface, but the manager knows no route to it through this interface. Such
// a neighbour isn't published. But the right route may still appear, so the neighbour waits here. The manager's timer
// starts a pass over all interfaces every few seconds, in which the manager checks the neighbours again. A neighbour
// that still has no route after 30 s is deleted from the kernel.
//
// A pass can also be started because of a route (sync). The managers don't use this. When a route changes, they check
// the affected neighbours themselves (settleSomeBelow).
//
// The end of each pass, completed or abandoned, is reported to the manager as a review. After a restart, the manager
// waits for the first one. The queue starts this pass itself, even if no neighbour is waiting.
#pragma once

#include "Arp/queue/ManagerWrapperBase.h"
#include "Arp/queue/NeighborWalk.h"
#include "Kovkit/Task.h"

namespace Arp {

struct PendingNeighbor {
  IpGenAddr ipAddr;
  Kuv::Seconds timestamp = 0;  // when it started to wait
  KUV_VALUE(PendingNeighbor, ipAddr, timestamp)
};

struct PendingNeighborIntfStatus : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_MAP(IpGenAddr, PendingNeighbor, pendingNeighbor, .ipAddr)
};

class PendingCodef : public Kovkit::CodefBase {
 public:
  struct Inputs {
    Ptr<Kuv::Clock const> clock;
    ManagerWrapperBase* mgr;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit PendingCodef(Inputs inputs);

  void addPendingNeighbor(IpGenAddr const& addr, IntfId intf);
  void delPendingNeighbor(IpGenAddr const& addr, IntfId intf);
  bool isIntfPending(IntfId intf) const { return statusHas(intf); }
  bool isNeighborPending(IpGenAddr const& addr, IntfId intf) const;
  bool isPending(IpGenAddr const& addr) const { return waiting_.contains(addr); }  // on any interface

  // To run a pass, fill the backlog, then call timerStart. addBacklog({}) adds all interfaces with pending neighbours.
  void addBacklog(IntfId intf);
  void timerStart(bool sync);
  void timerStop();
  bool isTimerRunning() const { return timeMin() != Kuv::never; }
  void resetNotSync();  // abandons the pass, unless it was started because of a route
  std::uint32_t backlogSize() const override { return backlog().size(); }
  std::uint32_t processBacklog(Kuv::Seconds start) override;

  KUV_SET(IntfId, backlog)
  KUV_CHILDREN(IntfId, PendingNeighborIntfStatus, status)
  KUV_ATTRIBUTE(bool, sync)
  KUV_ATTRIBUTE(Kuv::Seconds, pendingMaxTime, 30)
  KUV_ATTRIBUTE(U32, visit)             // neighbours checked
  KUV_ATTRIBUTE(U32, deleteFromKernel)  // neighbours deleted because they waited too long
  KUV_ATTRIBUTE(bool, reviewedOnce)

 private:
  void offer(IntfId intf, PendingNeighbor const& neighbor);
  void forget(IpGenAddr const& addr, IntfId intf);
  std::map<IpGenAddr, U32> waiting_;  // the number of interfaces on which each address is pending
  NeighborWalk<IntfId, IpGenAddr> walk_;
};

}  // namespace Arp
