// Sends and receives whole Ethernet frames on the devices of a network namespace.
//
// A PacketSocket serves all devices of its namespace. RawTxPam sends in one namespace after the other. For each
// announcement of the switch's addresses, its user disables it, sets the VRF's namespace, and enables it again. The
// kernel needs 16 ms to close a packet socket, and announcements are sent once a second. So a disabled RawTxPam keeps
// its sockets for two seconds, and reuses them when it is enabled again in the same namespace.
#pragma once

#include <list>
#include <map>

#include "Kovnet/NetNs.h"
#include "Kovnet/Pkt.h"
#include "Kuv/Loop.h"

namespace Kovnet {
using Pelmo::Ptr;

class PacketSocket : public Pelmo::Node {
 public:
  enum Receive { nothing, arpRequests, solicitations };
  PacketSocket(NamespaceName const& ns, Receive receive);  // throws Kuv::Errno

  int send(Pkt const& frame, U32 ifIndex) const;  // 0, or the negated error number
  Pkt::Ptr receive(U32& ifIndex) const;           // null: no frame is waiting
  void allMulticastIs(U32 ifIndex);               // also receives frames to groups that the device has not joined
  int descriptor() const { return socket_.get(); }
  U64 namespaceId() const { return namespaceId_; }

 private:
  Descriptor socket_;
  U64 namespaceId_ = 0;
};

class RawTxPam : public Pelmo::Node {
 public:
  explicit RawTxPam(String name);

  String const& name() const { return name_; }
  U16 ethProtocol() const { return ethProtocol_; }
  void ethProtocolIs(U16 protocol) { ethProtocol_ = protocol; }  // of received frames, so it has no effect on a sender
  NamespaceName const& netNs() const { return netNs_; }
  void netNsIs(NamespaceName const& ns) { netNs_ = ns; }  // used when it is enabled the next time
  bool enabled() const { return socket_ != nullptr; }
  void enabledIs(bool enabled);  // if no socket can be opened, throws Kuv::Errno, sets errno, and stays disabled

  bool txPkt(Pkt::Ptr const& frame, U32 ifIndex);  // true: the kernel has accepted the frame
  // The numbers of frames that could not be sent since the last call: because a queue was full, and for any other
  // reason.
  U32 takeDrops() { return std::exchange(drops_, 0); }
  U32 takeErrors() { return std::exchange(errors_, 0); }

 private:
  struct Unused {
    U64 namespaceId;
    Ptr<PacketSocket> socket;
    Kuv::Seconds until;
  };
  void closeUnused();

  String const name_;
  U16 ethProtocol_ = 0;
  NamespaceName netNs_ = NamespaceName::defaultNamespace();
  Ptr<PacketSocket> socket_;
  std::list<Unused> unused_;                             // the one that was disabled first comes first
  std::map<U64, std::list<Unused>::iterator> unusedOf_;  // by namespace id
  Kuv::Alarm closing_;
  Kuv::Watch const onClosing_;
  U32 drops_ = 0, errors_ = 0;
};
using RawTxPamBase = RawTxPam;

// Sends frames on one interface.
class Pam : public Kuv::Entity {
 public:
  Pam(Ptr<PacketSocket> socket, U32 ifIndex) : socket_(std::move(socket)), ifIndex_(ifIndex) {}
  virtual void txPktIs(Pkt::Ptr const& frame);
  U32 ifIndex() const { return ifIndex_; }

 private:
  Ptr<PacketSocket> const socket_;
  U32 const ifIndex_;
};

}  // namespace Kovnet
