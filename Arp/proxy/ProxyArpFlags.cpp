#include "Arp/proxy/ProxyArpFlags.h"

namespace Arp {

void ProxyArpFlags::follow(Ptr<ArpIpConfig const> const& ipConfig) {
  watch(ipConfig, &ArpIpConfig::ipIntfConfigChanged,
        [this, intfs = ipConfig.get()](IntfId intfId, Ptr<Ip::IpIntfConfig const> const& old) {
          unwatch(old);
          followIntf(intfId, intfs->ipIntfConfig(intfId));
        });
  for (auto const& [intfId, config] : ipConfig->ipIntfConfig()) followIntf(intfId, config);
}

void ProxyArpFlags::followIntf(IntfId intfId, Ptr<Ip::IpIntfConfig const> const& config) {
  auto const changed = [this, intfId] { handleProxyArpEnabled(intfId); };
  watch(config, &Ip::IpIntfConfig::proxyArpEnabledChanged, changed);
  watch(config, &Ip::IpIntfConfig::localProxyArpEnabledChanged, changed);
  changed();
}

}  // namespace Arp
