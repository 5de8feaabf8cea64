#include "Interface/PamManager.h"

#include <cstring>

namespace Interface {
using Kovnet::PacketSocket, Kovnet::Pam, Kovnet::Pkt;

namespace {
Ptr<PacketSocket> openIn(NamespaceName const& ns) {
  try {
    return Pelmo::make<PacketSocket>(ns, PacketSocket::nothing);
  } catch (Kuv::Errno const& failure) {
    TRACE(1, "no packet access in {}: {}", ns, failure.what());
    return {};
  }
}
}  // namespace

EthDevPamManager::EthDevPamManager(Inputs inputs) : in(std::move(inputs)) {
  watch(in.pamDesiredIntfDir, &PamDesiredIntfDir::intfDesiredChanged, &EthDevPamManager::handleIntf);
  watch(in.deviceIntfStatusDir, &DeviceIntfStatusDir::intfStatusAndDeviceNameChanged, &EthDevPamManager::handleIntf);
}

void EthDevPamManager::enabledIs(bool enabled) {
  if (enabled == enabled_) return;
  enabled_ = enabled;
  socket_ = enabled ? openIn(netNs()) : nullptr;
  for (auto const& [intfId, desired] : in.pamDesiredIntfDir->intfDesired()) handleIntf(intfId);
}

void EthDevPamManager::handleIntf(IntfId intfId) {
  U32 const ifIndex = in.deviceIntfStatusDir->intfStatusAndDeviceName(intfId).ifIndex;
  if (!socket_ || ifIndex == 0 || !in.pamDesiredIntfDir->intfDesired(intfId)) {
    in.ethDevPamCollection->intfPamDel(intfId);
    return;
  }
  auto const present = in.ethDevPamCollection->intfPam(intfId);
  if (present && present->ifIndex() == ifIndex) return;
  in.ethDevPamCollection->intfPamIs(intfId, Pelmo::make<Pam>(socket_, ifIndex));
}

SimpleTxRxPktManager::SimpleTxRxPktManager(Ptr<DeviceIntfStatusDir const> deviceIntfStatusDir,
                                           NamespaceName const& netNs, PacketSocket::Receive receive)
    : deviceIntfStatusDir_(std::move(deviceIntfStatusDir)) {
  if (receive == PacketSocket::nothing) return;
  socket_ = Pelmo::make<PacketSocket>(netNs, receive);
  packetFdIs({"packetFd"})->descriptorIs(socket_->descriptor());
  watch(packetFd(), &Kuv::FileDescriptor::readable, &SimpleTxRxPktManager::handleReadable);
  if (receive != PacketSocket::solicitations) return;

  // The switch isn't a member of the multicast groups of the addresses for which it replies. So its devices must
  // receive all multicast frames.
  watch(deviceIntfStatusDir_, &DeviceIntfStatusDir::intfStatusAndDeviceNameChanged,
        &SimpleTxRxPktManager::handleDevice);
  for (auto const& [intfId, device] : deviceIntfStatusDir_->intfStatusAndDeviceName()) handleDevice(intfId);
}

void SimpleTxRxPktManager::handleDestruction() {
  if (packetFd()) packetFd()->descriptorIs(-1);
  socket_ = nullptr;
}

void SimpleTxRxPktManager::handleDevice(IntfId intfId) {
  if (U32 const ifIndex = deviceIntfStatusDir_->intfStatusAndDeviceName(intfId).ifIndex)
    socket_->allMulticastIs(ifIndex);
}

void SimpleTxRxPktManager::handleReadable() {
  constexpr int most = 64;  // leaves time for other work of the event loop
  U32 ifIndex = 0;
  for (int i = 0; i < most && socket_; ++i) {  // handling a frame may end this machine
    auto const packet = socket_->receive(ifIndex);
    if (!packet) return;
    handleFrame(ifIndex, packet);
  }
}

void SimpleTxRxPktManager::handleFrame(U32 ifIndex, Pkt::Ptr const& packet) {
  auto const device = deviceIntfStatusDir_->intfStatusByIfIndex(ifIndex);
  if (!device.intfStatus) return;
  IntfId const intfId = device.intfStatus->intfId();
  if (packet->toOtherHost()) {
    auto const mac = replyMac(intfId);
    if (mac.isZero() || std::memcmp(packet->bytes().data(), mac.b.data(), mac.b.size()) != 0) return;
    // The frame was sent to the device's own MAC, but the kernel doesn't count it as the device's. So it belongs to a
    // VLAN that the device doesn't have.
    auto const* const ethernet = dynamic_cast<EthIntfStatus const*>(device.intfStatus.get());
    if (ethernet && ethernet->routedAddr() == mac) return;
  }
  handleRx(Pelmo::make<Pam>(socket_, ifIndex), intfId, packet);
}

}  // namespace Interface
