// Configured neighbours on their way into the kernel.
//
// A manager hands over the pair (interface, address). It is tried at once, then by a quick pass every second or so, and
// after some of those by a slow one for as long as it stays. The queue does not ask whether the kernel took it: the
// manager takes the pair away when it sees the neighbour in the kernel, or when nobody wants it any more.
//
// Both schedules are one thing, an ordered map from pair to the number of quick passes that have tried it, worked
// through in slices by a timer task. The toggle "ArpFibRefactor" chooses what counts as an item: on, an address with
// all its interfaces, and a pass that was interrupted goes on after the delay; off, a pair, and it goes on at once.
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
using RetryBookmark = KernelRetryKey;  // where an interrupted pass goes on

struct Result {  // of one slice
  enum class Status : U8 { yield, complete };
  std::optional<RetryBookmark> bookmark;
  U32 workItemsCompleted = 0;
  Status status = Status::complete;
  KUV_VALUE(Result, bookmark, workItemsCompleted, status)
};

struct KernelRetryAddr : Kuv::Entity {  // the interfaces on which an address waits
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

  void entryIs(IntfId intfId, IpGenAddr const& addr);  // on the quick schedule, and tried now
  bool entryHas(IntfId intfId, IpGenAddr const& addr) const;
  void entryDel(IntfId intfId, IpGenAddr const& addr);
  void delIntfEntries(IntfId intfId);
  Ptr<KernelRetryAddr> getIntfsByAddr(IpGenAddr const& addr) const;  // always empty when pairs are the items

  KUV_ATTRIBUTE(U32, ipNeighBaseErrCount)  // refused adds
  KUV_MAP(KernelRetryKey, U8, quickRetryBacklog)
  KUV_MAP(KernelRetryKey, U8, longRetryBacklog)
  KUV_CHILD(Kovkit::TimerTask, quickRetryTask)
  KUV_CHILD(Kovkit::TimerTask, longRetryTask)

 protected:
  static inline constinit Pelmo::TraceScope const traceScope{"KernelRetrySm", "KernelRetrySm"};
  virtual void processNeighbor(IntfId intfId, IpGenAddr const& addr) = 0;  // one try of one pair
  Ptr<ArpManagerConfig const> const config;

 private:
  struct Schedule {
    Kuv::Map<KernelRetryKey, U8>& backlog;
    char const* name;
    std::optional<RetryBookmark> bookmark = {};
    U32 addresses = 0;  // with a pair in the backlog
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
