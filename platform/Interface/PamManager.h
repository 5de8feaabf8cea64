// Packet access to the switch's interfaces, whose kernel devices come and go.
//
// EthDevPamManager serves those who send: they say which interfaces they want, and find a packet object for each one
// that has a device in the namespace, from the moment both are known. SimpleTxRxPktManager serves those who answer: it
// receives ARP requests or neighbour solicitations on every device of the namespace, also on later ones, and hands over
// each frame with the packet object to answer on.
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

  KUV_ATTRIBUTE(U16, ethProtocol)  // of frames received: these objects only send
  KUV_ATTRIBUTE(bool, txOnly)
  KUV_ATTRIBUTE(NamespaceName, netNs)  // from the next enabling on
  bool enabled() const { return enabled_; }
  void enabledIs(bool enabled);  // without its namespace there are no packet objects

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
  // Throws Kuv::Errno when the namespace cannot be entered.
  SimpleTxRxPktManager(Ptr<DeviceIntfStatusDir const> deviceIntfStatusDir, NamespaceName const& netNs,
                       Kovnet::PacketSocket::Receive receive);
  // The MAC that hosts on the interface have been told, and by which they ask again; else only the device's own counts.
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
