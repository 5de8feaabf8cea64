#include "Arp/announce/GratuitousSm.h"

#include "Arp/view/Toggles.h"

namespace Arp {

namespace {
constexpr U32 running = 0x40;  // one of the flags of a kernel interface
constexpr Kuv::Seconds betweenPasses = 1;
}  // namespace

// ---- The addresses of a management interface

template <class Family> GratuitousSm<Family>::ManagedIntfSm::ManagedIntfSm(Inputs inputs) : in(std::move(inputs)) {
  auto const& vrfs = in.machine->in.allVrfDir;
  this->watch(vrfs, &AllVrfDir::vrfToNsChanged, &ManagedIntfSm::handleNamespace);
  this->watch(vrfs, &AllVrfDir::deviceIntfStatusDirChanged, &ManagedIntfSm::handleNamespace);
  Family::watchAddresses(
      *in.status, [this](auto changed, auto handler) { this->watch(in.status, changed, handler); },
      [this](IpGenAddr const& address) {
        // If the interface's new MAC has been announced already, the address isn't announced again because of the MAC.
        auto const handled = in.machine->handled_.find(in.status->intfId());
        if (handled != in.machine->handled_.end()) handled->second.insert({announcedIn_, address});
        handleAddr(address);
      });
  this->follow(in.status);
}

template <class Family> void GratuitousSm<Family>::ManagedIntfSm::handleVrf() {
  withdraw();
  announcedIn_ = this->vrf();
  device_ = {};
  handleNamespace();
}

template <class Family> void GratuitousSm<Family>::ManagedIntfSm::handleNamespace() {
  auto const& vrfs = *in.machine->in.allVrfDir;
  auto const ns = vrfs.vrfToNs(announcedIn_);
  this->unwatch(kernel_);
  this->unwatch(devices_);
  kernel_ = vrfs.kniStatus(ns);
  devices_ = vrfs.deviceIntfStatusDir(ns);
  this->watch(kernel_, &KernelNetInfo::Status::interfaceChanged, &ManagedIntfSm::handleKernelInterface);
  this->watch(devices_, &Interface::DeviceIntfStatusDir::intfStatusAndDeviceNameChanged,
              &ManagedIntfSm::handleKernelInterface);
  handleKernelInterface();
}

template <class Family> void GratuitousSm<Family>::ManagedIntfSm::handleKernelInterface() {
  auto const now = in.machine->in.allVrfDir->kernelInterface(announcedIn_, in.status->intfId());
  if (now == device_) return;
  TRACE(9, "vrf {} on {} deviceName is {}", announcedIn_, in.status->intfId(), now.deviceName);
  device_ = now;
  Family::forEachAddress(*in.status, [this](IpGenAddr const& address) { handleAddr(address); });
}

template <class Family> void GratuitousSm<Family>::ManagedIntfSm::handleAddr(IpGenAddr const& address) {
  GratCodefKey const key{{announcedIn_, address}, in.status->intfId()};
  if (!Family::has(*in.status, address)) {
    in.machine->gratCodefDel(key);
  } else if (device_.macAddr != EthAddr()) {  // otherwise it waits for its device
    in.machine->announce(key, false);
  }
}

template <class Family> void GratuitousSm<Family>::ManagedIntfSm::withdraw() {
  Family::forEachAddress(*in.status, [this](IpGenAddr const& address) {
    in.machine->gratCodefDel({{announcedIn_, address}, in.status->intfId()});
  });
}

// ---- The MAC of any interface

template <class Family> GratuitousSm<Family>::EthIntfStatusSm::EthIntfStatusSm(Inputs inputs) : in(std::move(inputs)) {
  this->watch(in.ethIntfStatus, &Interface::EthIntfStatus::routedAddrChanged, &EthIntfStatusSm::handleRoutedAddr);
}

template <class Family> void GratuitousSm<Family>::EthIntfStatusSm::handleRoutedAddr() {
  TRACE(9, "on {}", in.ethIntfStatus->intfId());
  in.machine->handleMac(in.ethIntfStatus->intfId());
}

template <class Family> void GratuitousSm<Family>::handleMac(IntfId const& intfId) {
  auto const mac = in.allEthIntfStatusDir->intfStatus(intfId)->routedAddr();
  auto& announced = Family::macs(*in.arpIntfToMacDir);
  bool const isBridge = mac == in.bridgingConfig->bridgeMacAddr();
  if (mac == EthAddr()) {
    TRACE(9, "intf {} has a mac of all zeros", intfId);
    announced.set(intfId, {intfId, mac});
  } else if (isBridge && announced.has(intfId) && announced.get(intfId).routedAddr == EthAddr()) {
    TRACE(9, "intf {} transits from all zero mac to bridge mac", intfId);
    announced.del(intfId);
  } else if (!isBridge || announced.has(intfId)) {
    handled_.erase(intfId);
    changingIntfsIs(intfId, U32(Kuv::System::currentTime() + changingIntfsQuanta()));
    startTimer();
  }
}

template <class Family> bool GratuitousSm<Family>::macChanged(IntfId const& intfId) const {
  auto const status = in.allEthIntfStatusDir->intfStatus(intfId);
  if (!status) return false;
  auto const& announced = Family::macs(*in.arpIntfToMacDir);
  return status->routedAddr() !=
         (announced.has(intfId) ? announced.get(intfId).routedAddr : in.bridgingConfig->bridgeMacAddr());
}

template <class Family> void GratuitousSm<Family>::updateIntfToMac(IntfId const& intfId) {
  auto const mac = in.allEthIntfStatusDir->intfStatus(intfId)->routedAddr();
  auto& announced = Family::macs(*in.arpIntfToMacDir);
  announced.del(intfId);
  if (mac != in.bridgingConfig->bridgeMacAddr()) announced.set(intfId, {intfId, mac});
}

// ---- The announcements

template <class Family> GratuitousSm<Family>::GratuitousSm(Inputs inputs) : in(std::move(inputs)), run_(in.clock) {
  this->watch(&run_, &Kovkit::Run::due, &GratuitousSm::handleTime);
  this->watch(in.ipStatus, Family::intfsChanged, &GratuitousSm::handleIntf);
  for (auto const& [id, intf] : Family::intfs(*in.ipStatus).walk()) handleIntf(id);
  if (!toggleArpGratuitousNeighborResolutionEnabled()) return;
  this->watch(in.allEthIntfStatusDir, &Interface::EthIntfStatusDir::intfStatusChanged,
              &GratuitousSm::handleEthIntfStatus);
  for (auto const& [id, status] : in.allEthIntfStatusDir->intfStatus()) handleEthIntfStatus(id);
}

template <class Family> void GratuitousSm<Family>::handleIntf(IntfId const& intfId) {
  if (!Kovnet::MgmtIntfId::isMgmtIntfId(intfId)) return;
  if (auto const status = Family::intfs(*in.ipStatus).get(intfId)) {
    managedIntfSmIs(intfId, {status, this});
  } else {
    managedIntfSmDel(intfId);
  }
}

template <class Family> void GratuitousSm<Family>::handleEthIntfStatus(IntfId const& intfId) {
  TRACE(9, "on {}", intfId);
  auto const status = in.allEthIntfStatusDir->intfStatus(intfId);
  if (!status) return void(ethIntfStatusSmDel(intfId));
  ethIntfStatusSmIs(intfId, {status, this});
  if (macChanged(intfId)) handleMac(intfId);
}

template <class Family> void GratuitousSm<Family>::announce(GratCodefKey const& key, bool reply) {
  TRACE(9, "Adding codef for ip {} on vrf {} on intf {}", key.address.ip, key.address.vrfName, key.intfId);
  gratCodefIs(key, {Family::packets, reply});
  startTimer();
}

template <class Family> void GratuitousSm<Family>::startTimer() {
  if (run_.timeMin() == Kuv::never) run_.timeMinIs(Kuv::System::currentTime());
}

template <class Family> void GratuitousSm<Family>::handleTime() {
  TRACE(8, "");
  for (auto const& [intfId, deadline] : changingIntfs()) {
    if (announceNewMac(intfId, deadline)) continue;
    TRACE(9, "changingIntfs is deleted on {}", intfId);
    changingIntfsDel(intfId);
    handled_.erase(intfId);
  }
  if (pass_.empty()) pass_.add(gratCodef(), [this](auto const& item) { send(item.first, item.second); });
  if (!pass_.slice(run_)) return run_.timeMinIs(0);
  txDropsInc(rawTxPam_->takeDrops());
  txErrorsInc(rawTxPam_->takeErrors());
  bool const done = gratCodef().empty() && changingIntfs().empty();
  run_.timeMinIs(done ? Kuv::never : Kuv::System::currentTime() + betweenPasses);
}

// Announces the interface's addresses, each once, when the kernel has its new MAC. Returns false if the interface is
// done: it has no MAC, or its time is over.
template <class Family> bool GratuitousSm<Family>::announceNewMac(IntfId const& intfId, U32 deadline) {
  TRACE(9, "Processing changingIntfs for intf {}", intfId);
  auto const eth = in.allEthIntfStatusDir->intfStatus(intfId);
  if (!eth || eth->routedAddr() == EthAddr() || deadline <= Kuv::System::currentTime()) return false;
  auto const vrf = vrfOf(intfId);
  bool const isInKernel = kernelHas(vrf, intfId, eth->routedAddr());
  TRACE(9, "interface {} is readded in the kernel: {}", intfId, isInKernel);
  auto const status = Family::intfs(*in.ipStatus).get(intfId);
  if (vrf.empty() || !isInKernel || !status || !Family::ready(*status)) return true;
  Family::forEachAddress(*status, [&](IpGenAddr const& address) {
    if (handled_[intfId].insert({vrf, address}).second) announce({{vrf, address}, intfId}, true);
  });
  return true;
}

template <class Family> void GratuitousSm<Family>::send(GratCodefKey const& key, GratCodefEntry entry) {
  if (auto const why = obsolete(key); !why.empty()) {
    TRACE(9, "{}", why);
    auto const handled = handled_.find(key.intfId);
    if (handled != handled_.end()) handled->second.erase(key.address);  // incomplete: announced again if it returns
    return void(gratCodefDel(key));
  }
  if (!transmit(key, entry.sendReply)) return;
  bool const first = entry.txRemaining == Family::packets;
  entry.sendReply = !entry.sendReply;
  if (--entry.txRemaining > 0) {
    gratCodefIs(key, entry);
  } else {
    gratCodefDel(key);
  }
  if (!toggleArpGratuitousNeighborResolutionEnabled()) return;
  if (first && macChanged(key.intfId)) updateIntfToMac(key.intfId);
  if (!ethIntfStatusSmHas(key.intfId)) Family::macs(*in.arpIntfToMacDir).del(key.intfId);
}

template <class Family> String GratuitousSm<Family>::obsolete(GratCodefKey const& key) const {
  auto const& [address, intfId] = key;
  auto const& [vrf, ip] = address;
  auto const status = Family::intfs(*in.ipStatus).get(intfId);
  if (!status) return Kuv::format("{}IntfStatus of intfId {} under vrf {} is deleted", Family::ip, intfId, vrf);
  if (auto const now = vrfOf(intfId); now != vrf)
    return Kuv::format("vrf changed from {} to {} on interface {}", vrf, now, intfId);
  if (!Family::has(*status, ip))
    return Kuv::format("{}Addr {} of vrf {} on intfId {} is deleted", Family::ip, ip, vrf, intfId);
  if (!in.allVrfDir->vrfToNsHas(vrf)) return Kuv::format("vrf {} is deleted on interface {}", vrf, intfId);
  return {};
}

template <class Family> bool GratuitousSm<Family>::transmit(GratCodefKey const& key, bool reply) {
  auto const& vrf = key.address.vrfName;
  auto const device = in.allVrfDir->kernelInterface(vrf, key.intfId);
  auto mac = device.macAddr;
  if (!Kovnet::MgmtIntfId::isMgmtIntfId(key.intfId)) {
    auto const eth = in.allEthIntfStatusDir->intfStatus(key.intfId);
    if (!eth || !kernelHas(vrf, key.intfId, eth->routedAddr())) return false;
    mac = eth->routedAddr();
  }
  if (mac == EthAddr() || !(device.flags & running)) return false;
  try {
    rawTxPam_->netNsIs(in.allVrfDir->vrfToNs(vrf));
    rawTxPam_->enabledIs(true);
  } catch (std::exception const& failure) {
    TRACE(1, "Enabling rawTxPam for VRF {}: {}", vrf, failure.what());
    return false;
  }
  bool const sent = rawTxPam_->txPkt(Family::packet(mac, key.address.ip, reply), device.key.value);
  rawTxPam_->enabledIs(false);  // an open socket would keep a deleted VRF's namespace alive
  TRACE(9, "packet {} for ip {} on vrf {} on intf {} with ethAddr {}, sendReply {}", sent ? "sent" : "not sent",
        key.address.ip, vrf, key.intfId, mac, reply);
  return sent;
}

template <class Family>
bool GratuitousSm<Family>::kernelHas(VrfName const& vrf, IntfId const& intfId, EthAddr const& mac) const {
  if (mac == EthAddr()) return false;
  return in.allVrfDir->kernelInterface(vrf, intfId).macAddr == mac ||
         in.allVrfDir->kernelInterface("default", intfId).macAddr == mac;
}

template <class Family> L3::VrfName GratuitousSm<Family>::vrfOf(IntfId const& intfId) const {
  auto const status = Family::intfs(*in.ipStatus).get(intfId);
  auto const l3 = status ? Family::l3(*status) : nullptr;
  return l3 ? l3->vrf() : VrfName();
}

template class GratuitousSm<GratuitousArp>;
template class GratuitousSm<GratuitousNd>;

}  // namespace Arp
