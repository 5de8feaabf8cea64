// Replies to ARP requests and neighbour solicitations for other hosts. This is the common part of proxy ARP, proxy ND
// and the duplicate-address proxy.
//
// A responder receives the requests of a VRF, and creates a parser for each of them. The parser decides whether to
// reply. It checks the configuration, the packet, the sender and the target, in this order. It stops at the first check
// that fails, and stores the reason. If all checks succeed, the reply is sent on the interface on which the request
// arrived. The reply-MAC table contains the interfaces on which the responder replies, and the MAC to use on each.
//
// Derived classes override some of these checks, and so decide for which addresses a responder replies.
#pragma once

#include "Interface/PamManager.h"
#include "Kovkit/Dump.h"
#include "Kovkit/Task.h"
#include "Model/ArpConfig.h"
#include "Model/ArpTable.h"

namespace Arp {

struct IntfIpPair {
  IntfId intfId;
  IpGenAddr ipAddr;
  KUV_VALUE(IntfIpPair, intfId, ipAddr)
};

using RxPacketParserOptions = U8;  // 1 for proxy ND: ignores hosts without an address

// Decides whether to reply to a frame.
class RxPacketParser : public Pelmo::Node {
 public:
  void parsePacket();  // stops at the first check that fails; its flag and all later ones stay set
  virtual void validateConfig() = 0;
  virtual void validatePacket() = 0;
  virtual void validateSenderIp();
  virtual void validateTargetIp();
  virtual IntfIpPair intfIpPair() const = 0;  // the key of the interface in the reply-MAC table

  RxPacketParserOptions const options;
  Kovnet::Pkt::Ptr const packet;
  VrfName const vrfName;
  IntfId const intfId;

  EthAddr senderMac;
  IpGenAddr senderIp, targetIp;
  EthAddr replyMac, replyArpMac;  // Ethernet source; sender MAC in an ARP packet
  String reason;
  bool configRefused = true, packetRefused = true, senderRefused = true, targetRefused = true;
  bool conflict = false;  // set only by the duplicate-address proxy: the target address has an owner

 protected:
  RxPacketParser(RxPacketParserOptions options, Kovnet::Pkt::Ptr packet, VrfName vrfName, IntfId intfId);
};

// The differences between the address families.
struct ArpFamily {
  using ReplyMacs = IntfIpToMacV4;
  static constexpr auto receive = Kovnet::PacketSocket::arpRequests;
  static IpGenAddr any() { return IpAddr(); }
  static Kuv::Optional<ArpMacAddrPair> replyMac(ReplyMacs const& table, IntfIpPair const& pair);
  static void replyMacIs(ReplyMacs& table, IntfIpPair const& pair, Kuv::Optional<ArpMacAddrPair> const& mac);
  static bool readPacket(RxPacketParser& parser);  // false: not a valid request
  static Kovnet::Pkt::Ptr makeReply(RxPacketParser const& parser);
};
struct NdFamily {
  using ReplyMacs = IntfIpToMacV6;
  static constexpr auto receive = Kovnet::PacketSocket::solicitations;
  static IpGenAddr any() { return Ip6Addr(); }
  static Kuv::Optional<ArpMacAddrPair> replyMac(ReplyMacs const& table, IntfIpPair const& pair);
  static void replyMacIs(ReplyMacs& table, IntfIpPair const& pair, Kuv::Optional<ArpMacAddrPair> const& mac);
  static bool readPacket(RxPacketParser& parser);
  static Kovnet::Pkt::Ptr makeReply(RxPacketParser const& parser);
};

template <class Family> class FamilyRxPacketParser : public RxPacketParser {
 public:
  using ReplyMacs = typename Family::ReplyMacs;
  FamilyRxPacketParser(RxPacketParserOptions options, Kovnet::Pkt::Ptr packet, VrfName vrfName, IntfId intfId,
                       Ptr<ReplyMacs const> intfIpToMac)
      : RxPacketParser(options, std::move(packet), std::move(vrfName), intfId), intfIpToMac(std::move(intfIpToMac)) {}
  void validateConfig() override;
  void validatePacket() override;
  IntfIpPair intfIpPair() const override { return {intfId, Family::any()}; }

  Ptr<ReplyMacs const> const intfIpToMac;
};
extern template class FamilyRxPacketParser<ArpFamily>;
extern template class FamilyRxPacketParser<NdFamily>;
using ArpRxPacketParser = FamilyRxPacketParser<ArpFamily>;
using NdRxPacketParser = FamilyRxPacketParser<NdFamily>;

struct ResponderSmConfig {
  ArpSource source;  // of the neighbours that a responder configures
  double interval = 60;
  bool isNd = false;
  QuickRefreshTime quickRefreshTime = QuickRefreshTime::none();
  U8 count = 3;
  KUV_VALUE(ResponderSmConfig, source, interval, isNd, quickRefreshTime, count)
};

template <class Family> struct ResponderInputs {
  Ptr<Interface::DeviceIntfStatusDir const> deviceIntfStatusDir;
  Ptr<Interface::EthDevPamCollection> pamCollection;  // set by tests only: no socket is opened, the test calls handleRx
  ResponderSmConfig config;
  VrfName vrfName;
  NamespaceName netNsName;
  Ptr<InputConfigVrf> inputConfigVrf;  // may be null
  Ptr<Kovkit::TaskScheduler> taskScheduler;
  Ptr<typename Family::ReplyMacs const> intfIpToMac;
  bool operator==(ResponderInputs const&) const = default;
};

class ResponderBaseSm : public Interface::SimpleTxRxPktManager, public Kovkit::Dumper {
 public:
  void handleRx(Ptr<Kovnet::Pam> const& pam, IntfId intfId, Kovnet::Pkt::Ptr const& packet) override;
  virtual void handleOutputPam() {}
  virtual Ptr<RxPacketParser> makeRxPacketParser(Kovnet::Pkt::Ptr const& packet, IntfId intfId) = 0;
  virtual Kovnet::Pkt::Ptr makeReply(Ptr<RxPacketParser> const& parser) = 0;
  virtual void handleTaskRun() {}
  virtual void dumpHeader(Kovkit::DumpContext& context, unsigned indent) const = 0;
  virtual void dumpResponderBaseSmDerived(Kovkit::DumpContext&, unsigned) const {}

  KUV_ATTRIBUTE(Ptr<InputConfigVrf>, inputConfigVrf)
  KUV_SET(InputConfigKey, inputConfigKey)  // the neighbours that this responder has configured

  KUV_ATTRIBUTE(U32, numBadRcvd)
  KUV_ATTRIBUTE(U32, numSent)
  KUV_MAP(IntfId, U32, numIntfIgnored)
  KUV_MAP(IntfIpPair, U32, numIntfIpRcvd)
  KUV_MAP(IntfIpPair, U32, numIntfIpSent)
  void numIntfIgnoredInc(IntfId intfId) { numIntfIgnoredIs(intfId, numIntfIgnored(intfId) + 1); }
  void numIntfIpRcvdInc(IntfIpPair const& pair) { numIntfIpRcvdIs(pair, numIntfIpRcvd(pair) + 1); }
  void numIntfIpSentInc(IntfIpPair const& pair) { numIntfIpSentIs(pair, numIntfIpSent(pair) + 1); }

 protected:
  using SimpleTxRxPktManager::SimpleTxRxPktManager;
  bool shouldProcessPacket(RxPacketParser const& parser);  // if not: counts the frame, and traces the reason
};

template <class Family> class FamilyResponderBaseSm : public ResponderBaseSm {
 public:
  using Inputs = ResponderInputs<Family>;
  Inputs const in;
  explicit FamilyResponderBaseSm(Inputs inputs);  // throws Kuv::Errno if the namespace can't be entered
  Kovnet::Pkt::Ptr makeReply(Ptr<RxPacketParser> const& parser) override { return Family::makeReply(*parser); }

 protected:
  EthAddr replyMac(IntfId intfId) const override;
};
extern template class FamilyResponderBaseSm<ArpFamily>;
extern template class FamilyResponderBaseSm<NdFamily>;

class ArpResponderBaseSm : public FamilyResponderBaseSm<ArpFamily> {
 public:
  using FamilyResponderBaseSm::FamilyResponderBaseSm;
  virtual void dumpArpResponderBaseSmDerived(Kovkit::DumpContext&, unsigned) const {}
  void dump(Kovkit::DumpContext& context, unsigned indent) const override;
};

class NdResponderBaseSm : public FamilyResponderBaseSm<NdFamily> {
 public:
  using FamilyResponderBaseSm::FamilyResponderBaseSm;
  virtual void dumpNdResponderBaseSmDerived(Kovkit::DumpContext&, unsigned) const {}
  void dump(Kovkit::DumpContext& context, unsigned indent) const override;
};

}  // namespace Arp
