// What every neighbour manager has: a VRF and an address family, the kernel's view of them, and their part of the
// neighbour table.
//
// The kernel knows an interface by its index, everybody else by its id, and a device that is made again comes back with
// another index. Both ways are kept here, after a device has gone until its neighbours have been told of. When an
// interface gets a device or an address, it is looked at as a whole, in slices (ArpStatusNeighborDirCodef). When it
// loses its device, by whatever way, it loses the neighbours that were published from there.
//
// The kernel's neighbours stand in a table, and a directory tells of every change in it. What has become of the
// neighbour is always read from the table (handleKernelArp); what to make of it says the derived manager. A table that
// cannot be read says nothing: then everything stays as it is. What found no room in the neighbour table is missing
// there until there is room again; then everything is looked at anew.
//
// A neighbour is published from what the kernel holds, and every change of the neighbour table is an event for the
// attached-route managers, with the connected route above the neighbour.
#pragma once

#include "Arp/manager/ArpStatusNeighborDirCodef.h"
#include "Arp/view/AttachedHost.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpTable.h"
#include "Model/Interface.h"
#include "Quarm/SharedMem.h"

namespace Arp {

struct ManagerInputs {
  VrfName vrfName;
  VrfId vrfId;
  U32 nsId;  // of the VRF's namespace
  Ptr<KernelNetInfo::Root const> kniRoot;
  Ptr<KernelNetInfo::ArpIntfStatus const> kniArpStatus;
  Ptr<KernelNetInfo::NeighborDir const> neighborDir;
  Ptr<Interface::DeviceIntfStatusDir const> deviceIntfStatusDir;
  Ptr<Table::Status> arpQuarm;
  Ptr<DispatchAttachedHost> attHostAddDispatcher, attHostDelDispatcher;  // of the family
  Ptr<Kuv::Clock const> clock;
  Ptr<KuvSharedMem::EntityManager const> sharedMemory;  // of the neighbour table
  bool operator==(ManagerInputs const&) const = default;
};

// What the kernel holds for an address on a device.
Quarm::Found kernelNeighbor(KernelNetInfo::ArpIntfStatus const& kernel, U32 nsId, U32 ifIndex, IpGenAddr const& addr,
                            ArpGenEntryStatus& status);

class ArpManagerCommon : public Kuv::StateMachine {
 public:
  ArpManagerCommon(ManagerInputs inputs, AddressFamily af);
  VrfName const& vrfName() const { return common.vrfName; }
  AddressFamily managerAf() const { return af_; }
  bool ipv4() const { return af_ == Kovnet::ipv4(); }
  char const* afStr() const { return ipv4() ? "v4" : "v6"; }

  void handleIntf(IntfId intfId);                                 // looks at everything on an interface
  void handleKernelArp(U32 ifIndex, IpGenAddr const& addr);       // looks at one neighbour in the kernel
  void handleLeftNeighbor(IpGenAddr const& addr, IntfId intfId);  // at one whose interface has lost its device
  virtual void updateReviewedOnce() {}                            // all of the kernel's have been looked at
  virtual void withdraw(IpGenAddr const& addr, IntfId intfId) { quarmedArpEntryDel(addr, intfId); }
  void doArpQuarmCleanup();  // withdraws all neighbours of the VRF

  IntfId lookupIntfIdByIfIndex(U32 ifIndex) const;
  Quarm::Found entryInKniArpStatus(IpGenAddr const& addr, U32 ifIndex) const;
  bool kniStaticEntryHas(IpGenAddr const& addr, U32 ifIndex) const;
  bool neighborDirByInterfaceHas(U32 ifIndex) const;
  Ptr<KernelNetInfo::NeighborDirByInterface const> intfIdToNeighborDirByInterface(IntfId intfId) const;
  Kuv::Optional<ArpGenEntryStatus> kniToGenEntryStatus(IpGenAddr const& addr, IntfId intfId) const;

  KUV_MAP(IntfId, U32, intfIdToIfIndex)
  KUV_MAP(U32, IntfId, ifIndexToIntfId)
  KUV_MAP(KernelNetInfo::InterfaceKey, KernelNetInfo::Interface, kniIf, .key)  // as last seen
  KUV_CHILD(ArpStatusNeighborDirCodef, arpNeighborDirCodef)

 protected:
  ManagerInputs const common;

  // The kernel has the neighbour, perhaps changed; it has it no more.
  virtual void handleKernelNeighbor(IpGenAddr const& addr, IntfId intfId, U32 ifIndex) = 0;
  virtual void handleKernelNeighborDel(IpGenAddr const& addr, IntfId intfId) = 0;
  virtual void processEntriesOnIntf(U32 ifIndex);
  virtual void reviewAll() { arpNeighborDirCodef()->lookAtAll(); }
  virtual void handleRunning(IntfId) {}                     // its device runs again, or may have lost neighbours unseen
  virtual void handleDeviceDel(IntfId, U32 /*ifIndex*/) {}  // it has lost the device of this index

  virtual ArpSource identifyArpSource(ArpGenEntryStatus const& kernel, IntfId intfId) const = 0;
  virtual IpGenPrefix attachedPrefix(IpGenAddr const& addr, IntfId intfId) const = 0;  // for the events
  bool quarmedArpEntryIs(IpGenAddr const& addr, IntfId intfId);  // whether the table has the neighbour then
  void quarmedArpEntryDel(IpGenAddr const& addr, IntfId intfId);
  void announce(IpGenAddr const& addr, IntfId intfId);     // a published one, to the attached-route managers
  Quarm::QuarmMap<Table::ArpEntry>& quarmEntries() const;  // of the family

 private:
  void handleNeighborDir(KernelNetInfo::InterfaceKey const& key, Ptr<KernelNetInfo::NeighborDirByInterface> const& old);
  void followNeighbors(U32 ifIndex);
  void handleKniIntf(KernelNetInfo::InterfaceKey const& key);
  void handleFlags(KernelNetInfo::Interface const& before, KernelNetInfo::Interface const& now);
  void ifIndexIs(IntfId intfId, U32 ifIndex);
  void leaveDevice(IntfId intfId);
  void forgetDevice(U32 ifIndex);
  U32 deviceIndex(IntfId intfId) const;
  template <class F> void eachNeighbor(U32 ifIndex, F use) const;
  Quarm::Found entryPresentInKni(IpGenAddr const& addr, IntfId intfId, U32 ifIndex) const;

  AddressFamily const af_;
};

}  // namespace Arp
