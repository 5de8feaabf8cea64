// Gives the queues and reviews of an active manager access to it. Each function calls the manager directly.
#pragma once

#include "Arp/manager/ArpActiveManager.h"

namespace Arp {

class ArpStatusManagerWrapper : public ManagerWrapperBase {
 public:
  explicit ArpStatusManagerWrapper(ArpActiveManager* mgr) : mgr(*mgr) {}
  L3::VrfName vrfName() const override { return mgr.vrfName(); }
  AddressFamily managerAf() const override { return mgr.managerAf(); }
  String managerName() const override { return mgr.managerName(); }
  U32 nsId() const override { return mgr.nsId(); }
  InputStatusVrf* inputStatusVrf() const override { return mgr.inputStatusVrf(); }
  Ptr<Interface::DeviceIntfStatusDir const> deviceIntfStatusDir() const override { return mgr.deviceIntfStatusDir(); }
  Ptr<KernelNetInfo::ArpIntfStatus const> kniArpStatus() const override { return mgr.kniArpStatus(); }
  U32 intfIdToIfIndex(IntfId intfId) const override { return mgr.intfIdToIfIndex(intfId); }
  IpGenPrefix getLongestMatch(IpGenAddr const& addr) const override { return mgr.getLongestMatch(addr); }
  int ipNeighAddBase(U32 ifIndex, IpGenAddr const& addr, EthAddr const& ethAddr, NeighState const& state) override {
    return mgr.ipNeighAddBase(ifIndex, addr, ethAddr, state);
  }
  void processIpNeigh(IntfId intfId, IpGenAddr const& addr, EthAddr const& ethAddr, bool add, ArpType type,
                      NeighState state) override {
    mgr.processIpNeigh(intfId, addr, ethAddr, add, type, state);
  }
  bool processKniEntryAdd(IpGenAddr const& addr, IntfId intfId) override {
    return mgr.processKniEntryAdd(addr, intfId);
  }
  bool processKniEntryDelete(IpGenAddr const& addr, IntfId intfId) override {
    return mgr.processKniEntryDelete(addr, intfId);
  }
  void handleGenEntryInputStatus(IpGenAddr const& addr, IntfId intfId) override {
    mgr.handleGenEntryInputStatus(addr, intfId);
  }
  Ptr<ProcessInputStatusSm> processInputStatusSmDel(IntfId intfId) override {
    return mgr.processInputStatusSmDel(intfId);
  }
  void timerStart() override { mgr.timerStart(); }
  void timerStop() override { mgr.timerStop(); }
  Kuv::Seconds pendingCodefRetryTime() const override { return mgr.pendingCodefRetryTime(); }
  U32 kniReviewedCountInc(U32 by) override { return mgr.kniReviewedCountInc(by); }
  void updateReviewedOnce() override { mgr.updateReviewedOnce(); }

 private:
  ArpActiveManager& mgr;
};
using ArpManagerWrapper = ArpStatusManagerWrapper;
using ArpIp6ManagerWrapper = ArpStatusManagerWrapper;

}  // namespace Arp
