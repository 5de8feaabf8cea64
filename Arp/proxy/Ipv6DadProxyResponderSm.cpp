#include "Arp/proxy/Ipv6DadProxyResponderSm.h"

#include "Neighbor/Packets.h"

namespace Arp {

// The seconds after which a new neighbour is first checked. Before that, the host may still be probing, and wouldn't
// answer.
constexpr QuickRefreshTime firstCheckDelay = 10;

bool KernelNeighbors6::has(U32 ifIndex, Ip6Addr const& addr) const {
  return kniArpStatus->neighborEntryHas({ifIndex, addr, neighborDir->nsId()});
}

EthAddr KernelNeighbors6::mac(U32 ifIndex, Ip6Addr const& addr) const {
  return kniArpStatus->neighborEntry({ifIndex, addr, neighborDir->nsId()}).ethAddr;
}

// ---- probes

void Ipv6DadProxyRxPacketParser::validatePacket() {
  SolicitationParser::validatePacket();
  auto const target = targetIp.v6Addr();
  conflict = kernel_.has(ifIndex_, target) || installingIps_->ipToMacHas(target);
}

void Ipv6DadProxyRxPacketParser::validateSenderIp() {
  SolicitationParser::validateSenderIp();
  if (senderRefused || senderIp.isUnspecified()) return;
  senderRefused = true;
  reason = Kuv::format("vrf {} ignoring non DAD NS packet on {}", vrfName, intfId);
}

bool Ipv6DadProxyRxPacketParser::isOwner() const {
  auto const target = targetIp.v6Addr();
  return senderMac == installingIps_->ipToMac(target) || senderMac == kernel_.mac(ifIndex_, target);
}

// ---- answers

Ipv6DadProxyResponderSm::Ipv6DadProxyResponderSm(Inputs inputs) : NdResponderBaseSm(inputs), in(std::move(inputs)) {
  installingIpsIs({in.vrfName, in.taskScheduler});
  watch(installingIps(), &InstallingIps::ipToMacChanged, &Ipv6DadProxyResponderSm::reviewInput);
  auto const& kernel = in.kernel.neighborDir;
  watch(kernel, &KernelNetInfo::NeighborDir::neighborDirByInterfaceChanged,
        [this](KernelNetInfo::InterfaceKey ifIndex, Ptr<Directory> const& old) {
          unwatch(old);
          followDirectory(in.kernel.neighborDir->neighborDirByInterface(ifIndex));
        });
  for (auto const& [ifIndex, directory] : kernel->neighborDirByInterface()) followDirectory(directory);
}

Ptr<RxPacketParser> Ipv6DadProxyResponderSm::makeRxPacketParser(Kovnet::Pkt::Ptr const& packet, IntfId intfId) {
  TRACE(8, "vrf {} on {}", in.vrfName, intfId);
  return Pelmo::make<Ipv6DadProxyRxPacketParser>(U8(0), packet, in.vrfName, intfId, in.intfIpToMac, in.own, in.kernel,
                                                 installingIps(), ifIndexOf(intfId));
}

void Ipv6DadProxyResponderSm::handleRx(Ptr<Kovnet::Pam> const& pam, IntfId intfId, Kovnet::Pkt::Ptr const& packet) {
  auto const made = makeRxPacketParser(packet, intfId);
  auto const& parser = static_cast<Ipv6DadProxyRxPacketParser const&>(*made);
  made->parsePacket();
  if (!shouldProcessPacket(parser)) return;
  if (!parser.conflict && installingIps()->ipToMac().size() >= maxInstallingIps) {
    TRACE(8, "vrf {} packet received on {} ignored: {} addresses are being installed", in.vrfName, intfId,
          maxInstallingIps);
    return numIntfIgnoredInc(intfId);
  }
  numIntfIpRcvdInc(parser.intfIpPair());
  if (!parser.conflict) return install(parser);
  if (parser.isOwner()) {
    TRACE(8, "vrf {} packet received on {} has the mac in the neighbor cache", in.vrfName, intfId);
    return;
  }
  sendNAReply(*pam, parser);
}

void Ipv6DadProxyResponderSm::install(RxPacketParser const& parser) {
  InputConfigKey const key{parser.targetIp, parser.intfId};
  TRACE(8, "neighbor entry ({}, {}) adding to {}", parser.targetIp, parser.senderMac, parser.intfId);
  inputConfigKeyIs(key);
  installingIps()->probed(parser.targetIp.v6Addr(), parser.senderMac);
  inputConfigVrf()->afEntryDynamicIs(key, parser.senderMac, in.config.source, firstCheckDelay);
}

void Ipv6DadProxyResponderSm::sendNAReply(Kovnet::Pam& pam, RxPacketParser const& parser) {
  TRACE(8, "vrf {} sending reply to neighbor {} [{}] on {} for target {} [{}]", in.vrfName, parser.senderIp,
        parser.senderMac, parser.intfId, parser.targetIp, parser.replyMac);
  auto const target = parser.targetIp.v6Addr();
  pam.txPktIs(makeIp6NaPkt(parser.replyMac, parser.senderMac, target, Kovnet::ip6AddrAllNodes, target, parser.replyMac,
                           true, false, true));
  numSentInc();
  numIntfIpSentInc(parser.intfIpPair());
}

// ---- the neighbours that probes have created

void Ipv6DadProxyResponderSm::followDirectory(Ptr<Directory const> const& directory) {
  watch(directory, &Directory::neighborChgCountChanged,
        [this, at = directory.get()](Ip6Addr const& addr) { handleNeighborEntry(*at, addr); });
}

void Ipv6DadProxyResponderSm::handleNeighborEntry(Directory const& directory, Ip6Addr const& addr) {
  if (directory.neighborChgCountHas(addr) && installingIps()->ipToMacDel(addr) != EthAddr()) {
    TRACE(8, "neighbor entry {} was learned on ifIndex {}", addr, directory.ifIndex());
  }
  reviewInput(addr);
}

void Ipv6DadProxyResponderSm::reviewInput(Ip6Addr const& addr) {
  if (installingIps()->ipToMacHas(addr)) return;
  for (auto const& key : inputConfigKey().from({addr, IntfId(0)})) {
    if (key.addr != addr) break;
    if (in.kernel.has(ifIndexOf(key.intfId), addr)) continue;
    TRACE(8, "removing neighbor entry {} from {}", addr, key.intfId);
    inputConfigVrf()->ipv6Del(key);
    inputConfigKeyDel(key);
  }
}

void Ipv6DadProxyResponderSm::takeOver(InputConfigKey const& key) {
  inputConfigKeyIs(key);
  reviewInput(key.addr.v6Addr());
}

void Ipv6DadProxyResponderSm::dumpHeader(Kovkit::DumpContext& context, unsigned indent) const {
  context.print(indent, "Ipv6DadProxyResponderSm for vrf {}", in.vrfName);
}

}  // namespace Arp
