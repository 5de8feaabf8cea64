// The proxy for duplicate-address detection: tells a host that the IPv6 address it has chosen is taken.
//
// A host that wants an address first asks whether somebody has it. Hosts that cannot see each other, as behind isolated
// ports, would never hear of it. So the switch remembers who has which address on an interface, and answers for the
// owner when another one probes:
//
//   nobody has it      the prober is entered as its neighbour, through the proxy's input configuration
//   the prober has it  it may keep it: silence
//   somebody else      a neighbour advertisement for the address
//
// Who has an address is what the kernel says of the interface, and until it does, what was probed last
// (InstallingIps.h).
//
// Any host can probe for any address, so what a probe leaves behind goes by itself: an entry stays while its address is
// being installed or the kernel has it there, and only so many addresses are being installed at a time. What is there
// when the responder ends goes to the next one, or it is removed (ProxyNdSm.h).
#pragma once

#include "Arp/proxy/InstallingIps.h"
#include "Arp/proxy/SolicitationParser.h"

namespace Arp {

// Where the kernel keeps the neighbours of a VRF's namespace.
struct KernelNeighbors6 {
  Ptr<KernelNetInfo::NeighborDir const> neighborDir;
  Ptr<KernelNetInfo::ArpIntfStatus const> kniArpStatus;
  bool has(U32 ifIndex, Ip6Addr const& addr) const;
  EthAddr mac(U32 ifIndex, Ip6Addr const& addr) const;
  bool operator==(KernelNeighbors6 const&) const = default;
};

class Ipv6DadProxyRxPacketParser : public SolicitationParser {
 public:
  Ipv6DadProxyRxPacketParser(RxPacketParserOptions options, Kovnet::Pkt::Ptr packet, VrfName vrfName, IntfId intfId,
                             Ptr<IntfIpToMacV6 const> intfIpToMac, OwnIp6 const& own, KernelNeighbors6 kernel,
                             Ptr<InstallingIps const> installingIps, U32 ifIndex)
      : SolicitationParser(options, std::move(packet), std::move(vrfName), intfId, std::move(intfIpToMac), own),
        kernel_(std::move(kernel)),
        installingIps_(std::move(installingIps)),
        ifIndex_(ifIndex) {}
  void validatePacket() override;    // conflict: somebody has the address
  void validateSenderIp() override;  // only who has none yet

  bool isOwner() const;  // of the address: the prober itself

 private:
  KernelNeighbors6 const kernel_;
  Ptr<InstallingIps const> const installingIps_;
  U32 const ifIndex_;
};

class Ipv6DadProxyResponderSm : public NdResponderBaseSm {
 public:
  using Family = NdFamily;
  static constexpr char service[] = "IPv6 DAD proxy";
  static constexpr std::size_t maxInstallingIps = 4096;
  struct Inputs : ResponderInputs<NdFamily> {
    OwnIp6 own;
    KernelNeighbors6 kernel;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit Ipv6DadProxyResponderSm(Inputs inputs);
  void handleRx(Ptr<Kovnet::Pam> const& pam, IntfId intfId, Kovnet::Pkt::Ptr const& packet) override;
  Ptr<RxPacketParser> makeRxPacketParser(Kovnet::Pkt::Ptr const& packet, IntfId intfId) override;
  void dumpHeader(Kovkit::DumpContext& context, unsigned indent) const override;

  void takeOver(InputConfigKey const& key);  // an entry of an earlier responder: as if it were its own

  KUV_CHILD(InstallingIps, installingIps)

 private:
  using Directory = KernelNetInfo::NeighborDirByInterface;
  void followDirectory(Ptr<Directory const> const& directory);
  void handleNeighborEntry(Directory const& directory, Ip6Addr const& addr);
  void reviewInput(Ip6Addr const& addr);
  void install(RxPacketParser const& parser);
  void sendNAReply(Kovnet::Pam& pam, RxPacketParser const& parser);
  U32 ifIndexOf(IntfId intfId) const { return in.deviceIntfStatusDir->intfStatusAndDeviceName(intfId).ifIndex; }
};

}  // namespace Arp
