// Proxy ND: answers neighbour solicitations for other hosts, with the bridge's MAC.
//
// On each interface, it answers for all addresses in the configured prefixes. If localProxyNdEnabled is set, it also
// answers for addresses in the interface's own subnets.
#pragma once

#include "Arp/proxy/SolicitationParser.h"

namespace Arp {

class ProxyNdRxPacketParser : public SolicitationParser {
 public:
  ProxyNdRxPacketParser(RxPacketParserOptions options, Kovnet::Pkt::Ptr packet, VrfName vrfName, IntfId intfId,
                        Ptr<IntfIpToMacV6 const> intfIpToMac, OwnIp6 const& own, Ptr<ArpIntfConfig const> arpIntfConfig)
      : SolicitationParser(options, std::move(packet), std::move(vrfName), intfId, std::move(intfIpToMac), own),
        arpIntfConfig_(std::move(arpIntfConfig)) {}
  void validateTargetIp() override;

  bool isTargetIpNdProxyEnabled() const;
  bool isTargetIpLocalAddr() const;

 private:
  Ptr<ArpIntfConfig const> const arpIntfConfig_;  // may be null
};

class ProxyNdResponderSm : public NdResponderBaseSm {
 public:
  using Family = NdFamily;
  static constexpr char service[] = "proxy ND";
  struct Inputs : ResponderInputs<NdFamily> {
    OwnIp6 own;
    Ptr<Config const> arpConfig;
    Ptr<Bridging::Config const> bridgingConfig;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ProxyNdResponderSm(Inputs inputs) : NdResponderBaseSm(inputs), in(std::move(inputs)) {}
  Ptr<RxPacketParser> makeRxPacketParser(Kovnet::Pkt::Ptr const& packet, IntfId intfId) override;
  void dumpHeader(Kovkit::DumpContext& context, unsigned indent) const override;
  void dumpNdResponderBaseSmDerived(Kovkit::DumpContext& context, unsigned indent) const override;
};

}  // namespace Arp
