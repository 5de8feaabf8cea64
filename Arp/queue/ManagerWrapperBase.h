// What the queues of a neighbour manager ask of it.
//
// A manager owns queues: kernel adds to be repeated, neighbours that no route covers yet, work left over for an
// interface, reviews of the neighbour table. They serve every kind of manager and know it by this interface only. They
// hold a plain pointer to it and are gone before the manager is.
#pragma once

#include "Arp/Neigh.h"
#include "Kuv/Loop.h"
#include "Model/ArpTable.h"
#include "Model/Interface.h"
#include "Model/KernelNetInfo.h"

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

  // Kernel neighbours. The first gives 0, or a failure whose cause is in errno.
  virtual int ipNeighAddBase(U32 ifIndex, IpGenAddr const& addr, EthAddr const& ethAddr, NeighState const& state) = 0;
  virtual void processIpNeigh(IntfId intfId, IpGenAddr const& addr, EthAddr const& ethAddr, bool add, ArpType type,
                              NeighState state) = 0;

  // Looks at a neighbour again: as the kernel holds it (false: no route has its interface), and as it is configured.
  virtual bool processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) = 0;
  virtual bool processKniEntryDelete(IpGenAddr const& addr, IntfId intfId) = 0;
  virtual void handleGenEntryInputStatus(IpGenAddr const& addr, IntfId intfId) = 0;
  virtual Ptr<ProcessInputStatusSm> processInputStatusSmDel(IntfId intfId) = 0;

  // The clock that offers pending neighbours again.
  virtual void timerStart() = 0;
  virtual void timerStop() = 0;
  virtual Kuv::Seconds pendingCodefRetryTime() const = 0;

  // The review after a restart: a pass of the pending queue has ended; the neighbour table has been reviewed.
  virtual U32 kniReviewedCountInc(U32 by) = 0;
  virtual void updateReviewedOnce() = 0;
};

}  // namespace Arp
