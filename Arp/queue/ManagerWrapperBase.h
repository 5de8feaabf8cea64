// The interface through which the queues of a neighbour manager call their manager.
//
// A manager owns several queues: neighbours to be added to the kernel, neighbours that wait for a route, configured
// neighbours of an interface that has come back, and reviews of the neighbour table. They work with both neighbour
// engines, because they only use this interface. They refer to it by a plain pointer, and end before the manager.
#pragma once

#include "Kuv/Loop.h"
#include "Model/ArpTable.h"
#include "Model/Interface.h"
#include "Model/KernelNetInfo.h"
#include "Neighbor/Neigh.h"

namespace Arp {

class ProcessInputStatusSm;

class ManagerWrapperBase : public Pelmo::Node {
 public:
  virtual L3::VrfName vrfName() const = 0;
  virtual AddressFamily managerAf() const = 0;
  virtual String managerName() const = 0;
  virtual U32 nsId() const = 0;
  virtual InputStatusVrf* inputStatusVrf() const = 0;
  virtual Ptr<Interface::DeviceIntfStatusDir const> deviceIntfStatusDir() const = 0;
  virtual Ptr<KernelNetInfo::ArpIntfStatus const> kniArpStatus() const = 0;
  virtual U32 intfIdToIfIndex(IntfId intfId) const = 0;  // 0: unknown
  virtual IpGenPrefix getLongestMatch(IpGenAddr const& addr) const = 0;

  // The kernel's neighbours. ipNeighAddBase returns 0, or another value if it fails; errno then has the cause.
  virtual int ipNeighAddBase(U32 ifIndex, IpGenAddr const& addr, EthAddr const& ethAddr, NeighState const& state) = 0;
  virtual void processIpNeigh(IntfId intfId, IpGenAddr const& addr, EthAddr const& ethAddr, bool add, ArpType type,
                              NeighState state) = 0;

  // The first function handles a neighbour that the kernel has, and returns false if it isn't published, for example
  // because it has to wait for its route. The second one handles a neighbour that the kernel no longer has, and the
  // third one adds a neighbour of the input status to the kernel again.
  virtual bool processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) = 0;
  virtual bool processKniEntryDelete(IpGenAddr const& addr, IntfId intfId) = 0;
  virtual void handleGenEntryInputStatus(IpGenAddr const& addr, IntfId intfId) = 0;
  virtual Ptr<ProcessInputStatusSm> processInputStatusSmDel(IntfId intfId) = 0;

  // The timer that starts the passes of the pending queue.
  virtual void timerStart() = 0;
  virtual void timerStop() = 0;
  virtual Kuv::Seconds pendingCodefRetryTime() const = 0;

  // Report the progress of the review after a restart: a pass of the pending queue has ended; the neighbour table has
  // been reviewed.
  virtual U32 kniReviewedCountInc(U32 by) = 0;
  virtual void updateReviewedOnce() = 0;
};

}  // namespace Arp
