#include "Arp/proxy/ProxyNdSm.h"

namespace Arp {

namespace {
ProxyNdResponderSm::Inputs proxyNdInputs(ProxyNdSm::Inputs const& in) {
  return {in.responder, in.own, in.arpConfig, in.bridgingConfig};
}
Ipv6DadProxyResponderSm::Inputs dadProxyInputs(ProxyNdSm::Inputs const& in) {
  return {in.responder, in.own, in.kernel};
}
}  // namespace

ProxyNdSm::ProxyNdSm(Inputs inputs) : in(std::move(inputs)) {
  proxyNdIs(proxyNdInputs(in));
  dadProxyIs(dadProxyInputs(in));
  dadNeighborsTaskIs({in.responder.taskScheduler, 3, "dadNeighborsTask"});
  watch(dadNeighborsTask(), &Kovkit::Task::taskRun, [this] { dadNeighbors_.slice(*dadNeighborsTask()); });
  watch(dadProxy(), &ProxyService<Ipv6DadProxyResponderSm>::responderChanged, &ProxyNdSm::handleDadResponder);
  handleDadResponder();
  watch(in.own.ip6Status, &ArpIp6Status::ip6IntfStatusChanged, &ProxyNdSm::handleInterface);
  watch(in.arpConfig, &Config::arpIntfConfigChanged, [this](String const& name) { handleInterface(IntfId(name)); });
  watch(in.bridgingConfig, &Bridging::Config::bridgeMacAddrChanged, &ProxyNdSm::handleBridgeMacAddr);
  for (auto const& [intfId, status] : in.own.ip6Status->ip6IntfStatus()) handleInterface(intfId);
}

// Called when the interface or its configuration is added or removed.
void ProxyNdSm::handleInterface(IntfId intfId) {
  bool const isHere = in.own.ip6Status->ip6IntfStatusHas(intfId);
  auto const config = isHere ? in.arpConfig->arpIntfConfig(intfId.stringValue()) : nullptr;
  auto& followed = followed_[intfId];
  if (followed != config) {
    unwatch(followed);
    followed = config;
    auto const changed = [this, intfId] { evaluateInterface(intfId); };
    watch(config, &ArpIntfConfig::localProxyNdEnabledChanged, changed);
    watch(config, &ArpIntfConfig::proxyNdPrefixChanged, changed);
    watch(config, &ArpIntfConfig::dadProxyEnabledChanged, changed);
  }
  evaluateInterface(intfId);
  if (!config) followed_.erase(intfId);
}

void ProxyNdSm::handleBridgeMacAddr() {
  TRACE(8, "vrf {} bridgeMac {}", in.responder.vrfName, in.bridgingConfig->bridgeMacAddr());
  for (auto const& [intfId, config] : followed_) evaluateInterface(intfId);
}

void ProxyNdSm::evaluateInterface(IntfId intfId) {
  auto const& vrfName = in.responder.vrfName;
  TRACE(8, "vrf {} on {}", vrfName, intfId);
  auto const followed = followed_.find(intfId);
  auto const config = followed == followed_.end() ? nullptr : followed->second;
  auto const mac = in.bridgingConfig->bridgeMacAddr();
  auto const macIf = [&](bool enabled) { return enabled ? Kuv::Optional<ArpMacAddrPair>({mac, mac}) : std::nullopt; };

  bool const nd = config && config->checkProxyNdEnabled(), dad = config && config->dadProxyEnabled();
  if (proxyNd()->replyMacIs(intfId, macIf(nd))) {
    nd ? TRACE(2, "vrf {} proxy ND is enabled with {} on {}", vrfName, mac, intfId)
       : TRACE(2, "vrf {} disabling proxy ND handling on {}", vrfName, intfId);
  }
  if (dadProxy()->replyMacIs(intfId, macIf(dad))) {
    dad ? TRACE(2, "vrf {} DAD ND proxy is enabled with {} on {}", vrfName, mac, intfId)
        : TRACE(2, "vrf {} disabling proxy DAD ND handling on {}", vrfName, intfId);
  }
}

void ProxyNdSm::handleDadResponder() {
  dadNeighbors_ = {};
  auto const input = in.responder.inputConfigVrf;
  if (!input) return;
  dadNeighbors_.add(input->ipv6(), [this, input](auto const& neighbor) {
    auto const responder = dadProxy()->responder();
    responder ? responder->takeOver(neighbor.first) : void(input->ipv6Del(neighbor.first));
  });
  dadNeighborsTask()->scheduleTask();
}

// ---- the configured interfaces, for other agents

ProxyNdStatusSm::ProxyNdStatusSm(Inputs inputs) : in(std::move(inputs)) {
  for (auto const& [name, status] : in.proxyNdStatus->proxyNdIntfStatus()) {
    if (!in.arpConfig->arpIntfConfigHas(name)) in.proxyNdStatus->proxyNdIntfStatusDel(name);
  }
  watch(in.arpConfig, &Config::arpIntfConfigChanged, &ProxyNdStatusSm::handleArpIntfConfig);
  for (auto const& [name, config] : in.arpConfig->arpIntfConfig()) handleArpIntfConfig(name, nullptr);
}

void ProxyNdStatusSm::handleArpIntfConfig(String const& name, Ptr<ArpIntfConfig> const& old) {
  unwatch(old);
  auto const config = in.arpConfig->arpIntfConfig(name);
  if (config && !CHECK(Kovnet::stringToOxaIntf(name), "failed to convert '{}' to intfId", name)) return;
  auto const changed = [this, name] { handleProxyNdEnabled(name); };
  watch(config, &ArpIntfConfig::localProxyNdEnabledChanged, changed);
  watch(config, &ArpIntfConfig::proxyNdPrefixChanged, changed);
  changed();
}

void ProxyNdStatusSm::handleProxyNdEnabled(String const& name) {
  auto const config = in.arpConfig->arpIntfConfig(name);
  if (!config) return void(in.proxyNdStatus->proxyNdIntfStatusDel(name));
  in.proxyNdStatus->proxyNdIntfStatusIs(name)->proxyNdEnabledIs(config->checkProxyNdEnabled());
}

}  // namespace Arp
