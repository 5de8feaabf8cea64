// Adds configured neighbours to the kernel, and repeats this until the kernel has them.
//
// The manager puts a pair (interface, address) into the queue. The neighbour is added immediately, then again by a
// quick pass every second or so. After some quick passes, a slow pass repeats this for as long as the pair is in the
// queue. The queue doesn't check whether the kernel has accepted the neighbour. The manager removes the pair when the
// kernel reports the neighbour, or when the neighbour is no longer configured.
//
// Both schedules work in the same way. A map contains the pairs, in order, with the number of quick passes that have
// tried them. A timer task works through the map in slices. If the toggle "ArpFibRefactor" is on, the task counts its
// pending work in addresses, and an interrupted pass continues after the delay. If the toggle is off, the task counts
// pairs, and an interrupted pass continues immediately.
#pragma once

#include "Arp/queue/ManagerWrapperBase.h"
#include "Kovkit/Task.h"
#include "Model/ArpConfig.h"

namespace Arp {

struct KernelRetryKey {
  IpGenAddr addr;
  IntfId intfId;
  AddressFamily af() const { return addr.af(); }
  explicit operator bool() const { return *this != KernelRetryKey(); }
  KUV_VALUE(KernelRetryKey, addr, intfId)
};
using RetryBookmark = KernelRetryKey;  // where an interrupted pass continues

struct Result {  // of one slice
  enum class Status : U8 { yield, complete };
  std::optional<RetryBookmark> bookmark;
  U32 workItemsCompleted = 0;
  Status status = Status::complete;
  KUV_VALUE(Result, bookmark, workItemsCompleted, status)
};

struct KernelRetryAddr : Kuv::Entity {  // the interfaces with which an address is in the queue
  explicit KernelRetryAddr(IpGenAddr addr = {}) : addr(addr) {}
  IpGenAddr const addr;
  AddressFamily af() const { return addr.af(); }
  KUV_MAP(IntfId, U8, retryIntf)
};

class KernelRetrySm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Kovkit::TaskScheduler> scheduler;
    ManagerWrapperBase* mgr;
    Ptr<ArpManagerConfig const> arpManagerConfig;  // null: the defaults
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit KernelRetrySm(Inputs inputs);

  void entryIs(IntfId intfId, IpGenAddr const& addr);  // puts it on the quick schedule, and tries it now
  bool entryHas(IntfId intfId, IpGenAddr const& addr) const;
  void entryDel(IntfId intfId, IpGenAddr const& addr);
  void delIntfEntries(IntfId intfId);
  Ptr<KernelRetryAddr> getIntfsByAddr(IpGenAddr const& addr) const;  // always empty if the toggle is off

  KUV_ATTRIBUTE(U32, ipNeighBaseErrCount)  // failed adds
  KUV_MAP(KernelRetryKey, U8, quickRetryBacklog)
  KUV_MAP(KernelRetryKey, U8, longRetryBacklog)
  KUV_CHILD(Kovkit::TimerTask, quickRetryTask)
  KUV_CHILD(Kovkit::TimerTask, longRetryTask)

 protected:
  static inline constinit Pelmo::TraceScope const traceScope{"KernelRetrySm", "KernelRetrySm"};
  virtual void processNeighbor(IntfId intfId, IpGenAddr const& addr) = 0;  // tries one pair
  Ptr<ArpManagerConfig const> const config;

 private:
  struct Schedule {
    Kuv::Map<KernelRetryKey, U8>& backlog;
    char const* name;
    std::optional<RetryBookmark> bookmark = {};
    U32 addresses = 0;  // number of addresses in the backlog
  };
  void handleQuickRetryTaskRun();
  void handleLongRetryTaskRun();
  void add(Schedule& schedule, KernelRetryKey const& key);
  bool del(Schedule& schedule, KernelRetryKey const& key);
  static bool holdsAddress(Schedule const& schedule, IpGenAddr const& addr);
  Result retry(Schedule& schedule, Kovkit::Task const& task);
  void countQuickRetry(KernelRetryKey const& key);
  void pass(Schedule& schedule, Kovkit::TimerTask& task, Kuv::Seconds delay);

  bool const byAddress_;
  Schedule quick_, long_;
};

class KernelAddRetrySm : public KernelRetrySm {
 public:
  using KernelRetrySm::KernelRetrySm;

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"KernelRetrySm", "KernelAddRetrySm"};
  void processNeighbor(IntfId intfId, IpGenAddr const& addr) override;  // adds it to the kernel
};

}  // namespace Arp
