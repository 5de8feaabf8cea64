// The common base of all neighbour managers. A manager serves one address family of one VRF: it follows the kernel's
// neighbours in the VRF's network namespace, and writes the VRF's part of the neighbour table.
//
// The kernel identifies an interface by an index, the rest of the switch by an id. A device that is deleted and created
// again gets a new index. The manager maps ids to indexes and back. When a device is gone, its mapping is kept until
// the kernel has reported that all its neighbours are gone, too. When an interface gets a device or an address, all its
// neighbours are checked again, in slices (ArpStatusNeighborDirCodef). When it loses its device, for whatever reason,
// the neighbours published from that device are withdrawn.
//
// The kernel's neighbours are in a table (kniArpStatus), and a directory (neighborDir) reports each change of that
// table. The manager then reads the neighbour's current state from the table (handleKernelArp), and the derived class
// decides what to do. If the table can't be read, everything stays as it is. If the neighbour table has no memory for a
// row, the row is missing until there is room again; then all neighbours are checked again.
//
// A neighbour is published with the MAC and type that the kernel has. Every change of the neighbour table is also
// reported to the attached-route managers, together with the route that covers the neighbour.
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

// Looks up an address on a device among the kernel's neighbours.
Quarm::Found kernelNeighbor(KernelNetInfo::ArpIntfStatus const& kernel, U32 nsId, U32 ifIndex, IpGenAddr const& addr,
                            ArpGenEntryStatus& status);

class ArpManagerCommon : public Kuv::StateMachine {
 public:
  ArpManagerCommon(ManagerInputs inputs, AddressFamily af);
  VrfName const& vrfName() const { return common.vrfName; }
  AddressFamily managerAf() const { return af_; }
  bool ipv4() const { return af_ == Kovnet::ipv4(); }
  char const* afStr() const { return ipv4() ? "v4" : "v6"; }

  void handleIntf(IntfId intfId);                            // checks all neighbours on an interface
  void handleKernelArp(U32 ifIndex, IpGenAddr const& addr);  // checks one neighbour in the kernel
  void handleOrphan(IpGenAddr const& addr, IntfId intfId);   // checks a neighbour whose interface lost its device
  virtual void updateReviewedOnce() {}                       // called when all kernel neighbours are checked
  virtual void withdraw(IpGenAddr const& addr, IntfId intfId) { quarmedArpEntryDel(addr, intfId); }
  void doArpQuarmCleanup();  // withdraws all neighbours of the VRF; does nothing for the default VRF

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

  // Called for a neighbour that the kernel has, whether new, changed or unchanged, and for one that it no longer has.
  virtual void handleKernelNeighbor(IpGenAddr const& addr, IntfId intfId, U32 ifIndex) = 0;
  virtual void handleKernelNeighborDel(IpGenAddr const& addr, IntfId intfId) = 0;
  virtual void processEntriesOnIntf(U32 ifIndex);
  virtual void reviewAll() { arpNeighborDirCodef()->lookAtAll(); }
  virtual void handleRunning(IntfId) {}                     // its device is running, but may have lost neighbours
  virtual void handleDeviceDel(IntfId, U32 /*ifIndex*/) {}  // it has lost the device with this index

  virtual ArpSource identifyArpSource(ArpGenEntryStatus const& kernel, IntfId intfId) const = 0;
  virtual IpGenPrefix attachedPrefix(IpGenAddr const& addr, IntfId intfId) const = 0;  // the route that events name
  bool quarmedArpEntryIs(IpGenAddr const& addr, IntfId intfId);  // publishes it; true if the table has it afterwards
  void quarmedArpEntryDel(IpGenAddr const& addr, IntfId intfId);
  void announce(IpGenAddr const& addr, IntfId intfId);     // reports it to the attached-route managers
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
