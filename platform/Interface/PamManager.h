// Gives packet access to the switch's interfaces, while their kernel devices are created and deleted.
//
// EthDevPamManager is for code that sends. The sender lists the interfaces that it needs in a PamDesiredIntfDir. While
// such an interface has a device in the namespace, the EthDevPamCollection contains a packet object for it.
//
// SimpleTxRxPktManager is for code that replies. It receives ARP requests or neighbour solicitations on every device of
// the namespace, including devices that are created later. It passes each frame to handleRx, together with the packet
// object for the reply.
#pragma once

#include "Kovnet/Pam.h"
#include "Kuv/StateMachine.h"
#include "Model/Interface.h"

namespace Interface {

struct PamDesiredIntfDir : Kuv::Entity {
  struct Inputs {
    String name;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit PamDesiredIntfDir(Inputs inputs) : in(std::move(inputs)) {}
  KUV_MAP(IntfId, bool, intfDesired)
};

struct EthDevPamCollection : Kuv::Entity {
  struct Inputs {
    String name;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit EthDevPamCollection(Inputs inputs) : in(std::move(inputs)) {}
  KUV_CHILDREN(IntfId, Kovnet::Pam, intfPam)
};

class EthDevPamManager : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<PamDesiredIntfDir const> pamDesiredIntfDir;
    Ptr<EthDevPamCollection> ethDevPamCollection;
    Ptr<DeviceIntfStatusDir const> deviceIntfStatusDir;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit EthDevPamManager(Inputs inputs);

  KUV_ATTRIBUTE(U16, ethProtocol)  // has no effect: it is for received frames, and these objects only send
  KUV_ATTRIBUTE(bool, txOnly)
  KUV_ATTRIBUTE(NamespaceName, netNs)  // takes effect when the manager is enabled next
  bool enabled() const { return enabled_; }
  void enabledIs(bool enabled);  // if the namespace doesn't exist, there are no packet objects

 private:
  void handleDestruction() override { enabledIs(false); }
  void handleIntf(IntfId intfId);

  bool enabled_ = false;
  Ptr<Kovnet::PacketSocket> socket_;
};
using PamManagerBase = EthDevPamManager;

class SimpleTxRxPktManager : public Kuv::StateMachine {
 public:
  virtual void handleRx(Ptr<Kovnet::Pam> const& pam, IntfId intfId, Kovnet::Pkt::Ptr const& packet) = 0;

 protected:
  // Throws Kuv::Errno if the namespace can't be entered.
  SimpleTxRxPktManager(Ptr<DeviceIntfStatusDir const> deviceIntfStatusDir, NamespaceName const& netNs,
                       Kovnet::PacketSocket::Receive receive);
  // The MAC that hosts on the interface have received in replies. They send their next requests to this MAC, so such
  // requests are handled even if it isn't the device's own MAC. Zero: there is no such MAC.
  virtual EthAddr replyMac(IntfId intfId) const = 0;
  void handleDestruction() override;

  Ptr<DeviceIntfStatusDir const> const deviceIntfStatusDir_;

 private:
  KUV_CHILD(Kuv::FileDescriptor, packetFd)
  void handleReadable();
  void handleDevice(IntfId intfId);
  void handleFrame(U32 ifIndex, Kovnet::Pkt::Ptr const& packet);

  Ptr<Kovnet::PacketSocket> socket_;
};

}  // namespace Interface
