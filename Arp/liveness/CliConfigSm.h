// Copies the configured neighbour timeouts to "arp/clistatus".
#pragma once

#include "Kuv/StateMachine.h"
#include "Model/ArpConfig.h"

namespace Arp {

// The configuration is held as const and only the status is written, so values flow in one
// direction.
class CliConfigSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Config const> arpConfig;
    Ptr<CliStatus> cliStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit CliConfigSm(Inputs inputs);

  // Exists as long as its interface is configured, and copies between the two objects given at
  // construction, since in is const.
  class IntfSm : public Kuv::StateMachine {
   public:
    struct Inputs {
      Ptr<ArpIntfConfig const> config;
      Ptr<CliIntfStatus> status;
      bool operator==(Inputs const&) const = default;
    } const in;
    explicit IntfSm(Inputs inputs);

   private:
    void handleTimeoutV4() { in.status->timeoutV4Is(in.config->timeoutV4()); }
    void handleTimeoutV6() { in.status->timeoutV6Is(in.config->timeoutV6()); }
  };
  KUV_CHILDREN(String, IntfSm, intfSm)

 private:
  void handleGlobalArpTimeout() { in.cliStatus->globalArpTimeoutIs(in.arpConfig->globalArpTimeout()); }
  void handleGlobalNdCacheExpire() { in.cliStatus->globalNdCacheExpireIs(in.arpConfig->globalNdCacheExpire()); }
  // Serves additions, replacements and deletions alike: whether the name is still configured
  // decides between creating and deleting.
  void handleArpIntfConfig(String const& name);
};

}  // namespace Arp
