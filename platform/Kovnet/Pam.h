// Packet access: whole Ethernet frames, sent to and received from the devices of a namespace.
//
// A PacketSocket serves all devices of its namespace. RawTxPam sends in one namespace after the other: announcements go
// out VRF by VRF, and are sent by closing it, setting the namespace, and opening it again for each packet. The kernel
// needs 16 ms to close a packet socket, and announcements come once a second. So a closed RawTxPam keeps its sockets
// for two seconds: opening it again in the same namespace takes the socket back.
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
  Pkt::Ptr receive(U32& ifIndex) const;           // null: nothing there
  void allMulticastIs(U32 ifIndex);               // also frames to groups that the device has not joined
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
  void ethProtocolIs(U16 protocol) { ethProtocol_ = protocol; }  // of the frames received: a sender has none
  NamespaceName const& netNs() const { return netNs_; }
  void netNsIs(NamespaceName const& ns) { netNs_ = ns; }  // from the next opening on
  bool enabled() const { return socket_ != nullptr; }
  void enabledIs(bool enabled);  // throws Kuv::Errno, with errno, when it cannot open; it is disabled then

  bool txPkt(Pkt::Ptr const& frame, U32 ifIndex);  // true: the kernel has taken it
  // Since they were last asked: frames that found a full queue, and those refused for any other reason.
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
  std::list<Unused> unused_;                             // the longest unused first
  std::map<U64, std::list<Unused>::iterator> unusedOf_;  // by namespace id
  Kuv::Alarm closing_;
  Kuv::Watch const onClosing_;
  U32 drops_ = 0, errors_ = 0;
};
using RawTxPamBase = RawTxPam;

// One interface's access.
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
