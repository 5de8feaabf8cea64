/*
 * Keeps the status equal to the configuration: the two global timeouts are copied directly, and
 * those of each configured interface by a child, IntfSm. The constructors first watch and then
 * call the handlers once, so that values set earlier are copied too.
 */
#include "Arp/liveness/CliConfigSm.h"

namespace Arp {

CliConfigSm::CliConfigSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.arpConfig, &Config::globalArpTimeoutChanged, &CliConfigSm::handleGlobalArpTimeout);
  watch(in.arpConfig, &Config::globalNdCacheExpireChanged, &CliConfigSm::handleGlobalNdCacheExpire);
  watch(in.arpConfig, &Config::arpIntfConfigChanged, &CliConfigSm::handleArpIntfConfig);
  handleGlobalArpTimeout();
  handleGlobalNdCacheExpire();
  // An earlier agent may have left entries of interfaces that aren't configured any more.
  for (auto const& [name, status] : in.cliStatus->cliIntfStatus()) handleArpIntfConfig(name);
  for (auto const& [name, config] : in.arpConfig->arpIntfConfig()) handleArpIntfConfig(name);
}

void CliConfigSm::handleArpIntfConfig(String const& name) {
  if (auto const config = in.arpConfig->arpIntfConfig(name)) {
    intfSmIs(name, {config, in.cliStatus->cliIntfStatusIs(name)});
  } else {
    // The child goes first, because it writes to the status entry that is deleted next.
    intfSmDel(name);
    in.cliStatus->cliIntfStatusDel(name);
  }
}

CliConfigSm::IntfSm::IntfSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.config, &ArpIntfConfig::timeoutV4Changed, &IntfSm::handleTimeoutV4);
  watch(in.config, &ArpIntfConfig::timeoutV6Changed, &IntfSm::handleTimeoutV6);
  handleTimeoutV4();
  handleTimeoutV6();
}

}  // namespace Arp
