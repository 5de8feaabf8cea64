// Learned neighbours that no route covers.
//
// The kernel has learned a neighbour on an interface that is not among those of the connected route above its address.
// It is not published, but the route may still come. So it waits here, and is offered to its manager again by a pass
// over all interfaces, which the manager's clock starts every few seconds. Nobody asks for a pass for one route (sync):
// when a route changes, the manager itself looks at those whom it concerns (settleSomeBelow). A neighbour that is still
// refused after 30 s is deleted from the kernel.
//
// Every pass that ends, completed or abandoned, is reported to the manager as one review: after a restart it waits for
// the first one, which the queue makes by itself, also when nothing is pending.
#pragma once

#include "Arp/queue/ManagerWrapperBase.h"
#include "Arp/queue/NeighborWalk.h"
#include "Kovkit/Task.h"

namespace Arp {

struct PendingNeighbor {
  IpGenAddr ipAddr;
  Kuv::Seconds timestamp = 0;  // when it was first refused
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

  // A pass: fill the backlog (the empty interface stands for all that have pending neighbours), then start it.
  void addBacklog(IntfId intf);
  void timerStart(bool sync);
  void timerStop();
  bool isTimerRunning() const { return timeMin() != Kuv::never; }
  void resetNotSync();  // abandons a pass that no route has started
  std::uint32_t backlogSize() const override { return backlog().size(); }
  std::uint32_t processBacklog(Kuv::Seconds start) override;

  KUV_SET(IntfId, backlog)
  KUV_CHILDREN(IntfId, PendingNeighborIntfStatus, status)
  KUV_ATTRIBUTE(bool, sync)
  KUV_ATTRIBUTE(Kuv::Seconds, pendingMaxTime, 30)
  KUV_ATTRIBUTE(U32, visit)             // neighbours offered
  KUV_ATTRIBUTE(U32, deleteFromKernel)  // neighbours given up
  KUV_ATTRIBUTE(bool, reviewedOnce)

 private:
  void offer(IntfId intf, PendingNeighbor const& neighbor);
  void forget(IpGenAddr const& addr, IntfId intf);
  std::map<IpGenAddr, U32> waiting_;  // on how many interfaces
  NeighborWalk<IntfId, IpGenAddr> place_;
};

}  // namespace Arp
