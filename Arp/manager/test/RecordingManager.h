// A manager that only records the calls of its queues.
#pragma once

#include "Arp/queue/ProcessInputStatusSm.h"

namespace Arp {

struct RecordingManager : ManagerWrapperBase {
  using Calls = std::vector<String>;
  Calls calls;
  Calls takeCalls() { return std::exchange(calls, {}); }
  template <class... A> void note(Pelmo::Message<sizeof...(A)> message, A const&... a) {
    calls.push_back(Kuv::format(message, a...));
  }

  std::function<bool(IpGenAddr const&, IntfId)> accepts = [](auto&&...) { return false; };  // for pending neighbours
  std::function<void(IpGenAddr const&, IntfId)> look = [](auto&&...) {};                    // for configured ones
  int kernelAnswer = 0;
  Ptr<InputStatusVrf> const status = Pelmo::make<InputStatusVrf>();

  VrfName vrfName() const override { return "blue"; }
  AddressFamily managerAf() const override { return Kovnet::ipv4(); }
  String managerName() const override { return "RecordingManager"; }
  U32 nsId() const override { return 7; }
  InputStatusVrf* inputStatusVrf() const override { return status.get(); }
  Ptr<Interface::DeviceIntfStatusDir const> deviceIntfStatusDir() const override { return {}; }
  Ptr<KernelNetInfo::ArpIntfStatus const> kniArpStatus() const override { return {}; }
  U32 intfIdToIfIndex(IntfId intfId) const override { return intfId.number(); }
  IpGenPrefix getLongestMatch(IpGenAddr const&) const override { return {}; }
  int ipNeighAddBase(U32 ifIndex, IpGenAddr const& addr, EthAddr const& mac, NeighState const&) override {
    note("add {} {} {}", ifIndex, addr, mac);
    errno = -kernelAnswer;
    return kernelAnswer;
  }
  void processIpNeigh(IntfId intfId, IpGenAddr const& addr, EthAddr const&, bool add, ArpType, NeighState) override {
    note("{} {} {}", add ? "add" : "delete", intfId, addr);
  }
  bool processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) override {
    note("offer {} {}", intfId, addr);
    return accepts(addr, intfId);
  }
  bool processKniEntryDelete(IpGenAddr const&, IntfId) override { return true; }
  void handleGenEntryInputStatus(IpGenAddr const& addr, IntfId intfId) override {
    note("look {} {}", intfId, addr);
    look(addr, intfId);
  }
  Ptr<ProcessInputStatusSm> processInputStatusSmDel(IntfId intfId) override {
    note("done {}", intfId);
    return {};
  }
  void timerStart() override { note("start"); }
  void timerStop() override { note("stop"); }
  Kuv::Seconds pendingCodefRetryTime() const override { return 5; }
  U32 kniReviewedCountInc(U32) override { return note("reviewed"), 0; }
  void updateReviewedOnce() override {}
};

}  // namespace Arp
