#include "Neighbor/Responder.h"

#include <netinet/icmp6.h>
#include <netinet/if_ether.h>
#include <netinet/ip6.h>

#include <cstring>

#include "Neighbor/Packets.h"

namespace Arp {
using Kovnet::Pkt;

namespace {

template <std::size_t size> Kovnet::Bytes<size> bytesAt(void const* place) {
  Kovnet::Bytes<size> bytes;
  std::memcpy(bytes.b.data(), place, size);
  return bytes;
}

}  // namespace

RxPacketParser::RxPacketParser(RxPacketParserOptions options, Pkt::Ptr packet, VrfName vrfName, IntfId intfId)
    : options(options), packet(std::move(packet)), vrfName(std::move(vrfName)), intfId(intfId) {}

void RxPacketParser::parsePacket() {
  validateConfig();
  if (!configRefused) validatePacket();
  if (!packetRefused) validateSenderIp();
  if (!senderRefused) validateTargetIp();
}

void RxPacketParser::validateSenderIp() {
  bool const hasNoAddressYet = senderIp == Ip6Addr() && options == 0;
  senderRefused = !senderIp.isUnicast() && !hasNoAddressYet;
  if (senderRefused) reason = Kuv::format("sender {} is no host's address", senderIp);
}

void RxPacketParser::validateTargetIp() {
  targetRefused = !targetIp.isUnicast();
  if (targetRefused) reason = Kuv::format("target {} is no host's address", targetIp);
}

Kuv::Optional<ArpMacAddrPair> ArpFamily::replyMac(ReplyMacs const& table, IntfIpPair const& pair) {
  IntfIpPairV4 const key{pair.intfId, pair.ipAddr.v4Addr()};
  if (!table.macHas(key)) return {};
  return table.mac(key);
}
Kuv::Optional<ArpMacAddrPair> NdFamily::replyMac(ReplyMacs const& table, IntfIpPair const& pair) {
  IntfIpPairV6 const key{pair.intfId, pair.ipAddr.v6Addr()};
  if (!table.macHas(key)) return {};
  return ArpMacAddrPair{table.mac(key), table.mac(key)};
}
void ArpFamily::replyMacIs(ReplyMacs& table, IntfIpPair const& pair, Kuv::Optional<ArpMacAddrPair> const& mac) {
  IntfIpPairV4 const key{pair.intfId, pair.ipAddr.v4Addr()};
  mac ? table.macIs(key, *mac) : void(table.macDel(key));
}
void NdFamily::replyMacIs(ReplyMacs& table, IntfIpPair const& pair, Kuv::Optional<ArpMacAddrPair> const& mac) {
  IntfIpPairV6 const key{pair.intfId, pair.ipAddr.v6Addr()};
  mac ? table.macIs(key, mac->mac) : void(table.macDel(key));
}

bool ArpFamily::readPacket(RxPacketParser& parser) {
  auto const frame = parser.packet->bytes();
  if (frame.size() < sizeof(ether_header) + sizeof(ether_arp)) return false;
  auto const& arp = *reinterpret_cast<ether_arp const*>(frame.data() + sizeof(ether_header));
  if (arp.arp_hrd != htons(ARPHRD_ETHER) || arp.arp_hln != ETH_ALEN) return false;
  if (arp.arp_pro != htons(ETHERTYPE_IP) || arp.arp_pln != sizeof arp.arp_spa) return false;
  if (arp.arp_op != htons(ARPOP_REQUEST)) return false;
  parser.senderMac = EthAddr(bytesAt<6>(arp.arp_sha));
  parser.senderIp = IpAddr(bytesAt<4>(arp.arp_spa));
  parser.targetIp = IpAddr(bytesAt<4>(arp.arp_tpa));
  return !parser.senderMac.isZero() && !parser.senderMac.isGroup();
}

bool NdFamily::readPacket(RxPacketParser& parser) {
  ip6_hdr const* ip;
  icmp6_hdr const* icmp;
  nd_opt_hdr const* option;
  if (validateIp6NsPkt(parser.packet, ip, icmp, option) != 0 || icmp->icmp6_type != ND_NEIGHBOR_SOLICIT) return false;
  auto const& ethernet = *reinterpret_cast<ether_header const*>(parser.packet->bytes().data());
  parser.senderMac = EthAddr(bytesAt<6>(option ? static_cast<void const*>(option + 1) : ethernet.ether_shost));
  parser.senderIp = Ip6Addr(bytesAt<16>(&ip->ip6_src));
  parser.targetIp = Ip6Addr(bytesAt<16>(&reinterpret_cast<nd_neighbor_solicit const*>(icmp)->nd_ns_target));
  return !parser.senderMac.isZero() && !parser.senderMac.isGroup();
}

Pkt::Ptr ArpFamily::makeReply(RxPacketParser const& parser) {
  return makeArpPkt(parser.senderMac, parser.replyMac, parser.replyArpMac, parser.targetIp.v4Addr(), parser.senderMac,
                    parser.senderIp.v4Addr(), Kovnet::ArpOpcode::reply);
}

Pkt::Ptr NdFamily::makeReply(RxPacketParser const& parser) {
  // If the sender has no address yet, the reply goes to all nodes. The override flag isn't set, because what a host
  // announces itself takes precedence over a proxy's reply.
  bool const solicited = !parser.senderIp.isUnspecified();
  auto const target = parser.targetIp.v6Addr();
  return makeIp6NaPkt(parser.replyMac, parser.senderMac, target,
                      solicited ? parser.senderIp.v6Addr() : Kovnet::ip6AddrAllNodes, target, parser.replyMac, false,
                      solicited, false);
}

template <class Family> void FamilyRxPacketParser<Family>::validateConfig() {
  auto const macs = Family::replyMac(*intfIpToMac, intfIpPair());
  configRefused = !macs;
  if (configRefused) {
    reason = Kuv::format("intfIpPair deleted on {}", intfId);
    return;
  }
  replyMac = macs->mac;
  replyArpMac = macs->arpMac;
}

template <class Family> void FamilyRxPacketParser<Family>::validatePacket() {
  packetRefused = !Family::readPacket(*this);
  if (packetRefused) reason = "no valid request";
}

template class FamilyRxPacketParser<ArpFamily>;
template class FamilyRxPacketParser<NdFamily>;

void ResponderBaseSm::handleRx(Ptr<Kovnet::Pam> const& pam, IntfId intfId, Pkt::Ptr const& packet) {
  auto const parser = makeRxPacketParser(packet, intfId);
  parser->parsePacket();
  if (!shouldProcessPacket(*parser)) return;
  auto const pair = parser->intfIpPair();
  numIntfIpRcvdInc(pair);
  pam->txPktIs(makeReply(parser));
  numSentInc();
  numIntfIpSentInc(pair);
}

bool ResponderBaseSm::shouldProcessPacket(RxPacketParser const& parser) {
  if (parser.configRefused) {
    TRACE(8, "vrf {} packet received on {} with invalid config '{}'", parser.vrfName, parser.intfId, parser.reason);
    numBadRcvdInc();
  } else if (parser.packetRefused) {
    TRACE(8, "vrf {} packet received on {} has error '{}'", parser.vrfName, parser.intfId, parser.reason);
    numBadRcvdInc();
  } else if (parser.senderRefused) {
    TRACE(8, "vrf {} packet received on {} ignored '{}'", parser.vrfName, parser.intfId, parser.reason);
    numIntfIgnoredInc(parser.intfId);
  } else if (parser.targetRefused) {
    TRACE(8, "vrf {} packet received on {} has ignored '{}'", parser.vrfName, parser.intfId, parser.reason);
    numIntfIgnoredInc(parser.intfId);
  } else {
    return true;
  }
  return false;
}

template <class Family> FamilyResponderBaseSm<Family>::FamilyResponderBaseSm(Inputs inputs)
    : ResponderBaseSm(inputs.deviceIntfStatusDir, inputs.netNsName,
                      inputs.pamCollection ? Kovnet::PacketSocket::nothing : Family::receive),
      in(std::move(inputs)) {
  inputConfigVrfIs(in.inputConfigVrf);
}

template <class Family> EthAddr FamilyResponderBaseSm<Family>::replyMac(IntfId intfId) const {
  return Family::replyMac(*in.intfIpToMac, {intfId, Family::any()}).value_or(ArpMacAddrPair()).arpMac;
}

template class FamilyResponderBaseSm<ArpFamily>;
template class FamilyResponderBaseSm<NdFamily>;

void ArpResponderBaseSm::dump(Kovkit::DumpContext& context, unsigned indent) const {
  dumpHeader(context, indent);
  dumpResponderBaseSmDerived(context, indent);
  dumpArpResponderBaseSmDerived(context, indent);
}

void NdResponderBaseSm::dump(Kovkit::DumpContext& context, unsigned indent) const {
  dumpHeader(context, indent);
  dumpResponderBaseSmDerived(context, indent);
  dumpNdResponderBaseSmDerived(context, indent);
}

}  // namespace Arp
