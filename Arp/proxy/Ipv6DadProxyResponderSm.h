// The proxy for duplicate address detection (DAD). It tells a host that the IPv6 address it has chosen is already in
// use.
//
// Before a host uses an address, it probes for it: it sends a neighbour solicitation, which the address's owner
// answers. Hosts behind isolated ports don't receive each other's probes. So the switch remembers who owns which
// address on an interface, and answers for the owner:
//
//   the address has no owner    The host becomes its owner: it is entered as a neighbour, through the proxy's input
//                               configuration.
//   the host is the owner       No answer, so the host may use the address.
//   another host is the owner   The switch sends a neighbour advertisement for the address.
//
// The owner is the neighbour that the kernel has on this interface. Until the kernel has learned it, the owner is the
// host that has probed for the address (InstallingIps.h). During this time, the host owns the address on all interfaces
// of the VRF.
//
// Any host can probe for any address. To keep such probes from filling the tables, an entry is removed as soon as its
// address is neither being installed nor known to the kernel on this interface, and the number of addresses that are
// being installed is limited. When the responder ends, the next one takes over its entries. If there is none, they are
// removed (ProxyNdSm.h).
#pragma once

#include "Arp/proxy/InstallingIps.h"
#include "Arp/proxy/SolicitationParser.h"

namespace Arp {

// The kernel's neighbours in a VRF's namespace.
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
  void validatePacket() override;    // sets conflict if the address has an owner
  void validateSenderIp() override;  // refuses hosts that already have an address

  bool isOwner() const;  // true if the host that probes owns the address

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

  void takeOver(InputConfigKey const& key);  // adopts an entry of an earlier responder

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
