// An example of a state machine to copy. It copies the configured neighbour timers to the CLI status, and has a further
// state machine for each interface.
#include <gtest/gtest.h>

#include "Kuv/StateMachine.h"

namespace {
using Kuv::Ptr, Kuv::String;

struct ArpIntfConfig : Kuv::Entity {
  KUV_KEY(String, name)
  KUV_ATTRIBUTE(std::uint32_t, timeoutV4)
  KUV_ATTRIBUTE(std::uint32_t, timeoutV6)
};
struct Config : Kuv::Entity {
  KUV_ATTRIBUTE(std::uint32_t, globalArpTimeout)
  KUV_ATTRIBUTE(std::uint32_t, globalNdCacheExpire)
  KUV_CHILDREN(String, ArpIntfConfig, arpIntfConfig)
};
struct CliIntfStatus : Kuv::Entity {
  KUV_KEY(String, name)
  KUV_ATTRIBUTE(std::uint32_t, timeoutV4)
  KUV_ATTRIBUTE(std::uint32_t, timeoutV6)
};
struct CliStatus : Kuv::Entity {
  KUV_ATTRIBUTE(std::uint32_t, globalArpTimeout)
  KUV_ATTRIBUTE(std::uint32_t, globalNdCacheExpire)
  KUV_CHILDREN(String, CliIntfStatus, cliIntfStatus)
};

// Copies the configured neighbour timers into the CLI status.
class CliConfigSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    // Const because the machine just reads the configuration; the status is what it writes.
    Ptr<Config const> arpConfig;
    Ptr<CliStatus> cliStatus;
    // Lets the owner tell whether a call brings different inputs or whether the machine it has can
    // stay.
    bool operator==(Inputs const&) const = default;
  } in;

  // One for each configured interface.
  class IntfSm : public Kuv::StateMachine {
   public:
    struct Inputs {
      Ptr<ArpIntfConfig const> config;
      Ptr<CliIntfStatus> status;
      bool operator==(Inputs const&) const = default;
    } in;

    // A watch reports later changes only, so both handlers are called once to copy the values that
    // are already there.
    explicit IntfSm(Inputs inputs) : in(std::move(inputs)) {
      watch(in.config, &ArpIntfConfig::timeoutV4Changed, &IntfSm::handleTimeoutV4);
      watch(in.config, &ArpIntfConfig::timeoutV6Changed, &IntfSm::handleTimeoutV6);
      handleTimeoutV4();
      handleTimeoutV6();
    }

   private:
    void handleTimeoutV4() { in.status->timeoutV4Is(in.config->timeoutV4()); }
    void handleTimeoutV6() { in.status->timeoutV6Is(in.config->timeoutV6()); }
  };
  // Keyed by interface name, so that handleArpIntfConfig() can find the machine to replace or end.
  KUV_CHILDREN(String, IntfSm, intfSm)

  explicit CliConfigSm(Inputs inputs) : in(std::move(inputs)) {
    watch(in.arpConfig, &Config::globalArpTimeoutChanged, &CliConfigSm::handleGlobalArpTimeout);
    watch(in.arpConfig, &Config::globalNdCacheExpireChanged, &CliConfigSm::handleGlobalNdCacheExpire);
    watch(in.arpConfig, &Config::arpIntfConfigChanged, &CliConfigSm::handleArpIntfConfig);
    handleGlobalArpTimeout();
    handleGlobalNdCacheExpire();
    // Interfaces configured before this machine existed cause no notification, so each is handled
    // as if it had just been added.
    for (auto const& [name, config] : in.arpConfig->arpIntfConfig()) handleArpIntfConfig(name);
  }

 private:
  void handleGlobalArpTimeout() { in.cliStatus->globalArpTimeoutIs(in.arpConfig->globalArpTimeout()); }
  void handleGlobalNdCacheExpire() { in.cliStatus->globalNdCacheExpireIs(in.arpConfig->globalNdCacheExpire()); }

  // Looks at what is configured now instead of being told what happened, so one handler serves
  // added, replaced and removed interfaces.
  void handleArpIntfConfig(String const& name) {
    if (auto config = in.arpConfig->arpIntfConfig(name)) {
      // cliIntfStatusIs() returns the status for this name and creates it if there is none. If
      // another config object has taken the name, the inputs differ, and a new IntfSm watches the
      // new object. With equal inputs the present one stays.
      intfSmIs(name, {.config = config, .status = in.cliStatus->cliIntfStatusIs(name)});
    } else {
      // Ends the machine before removing the status it writes to.
      intfSmDel(name);
      in.cliStatus->cliIntfStatusDel(name);
    }
  }
};

struct Agent : Kuv::Entity {
  KUV_CHILD(CliConfigSm, cliConfigSm)
};

TEST(CliConfigSm, FollowsTheConfiguration) {
  auto config = Pelmo::make<Config>();
  auto status = Pelmo::make<CliStatus>();
  auto agent = Pelmo::make<Agent>();
  // Set before the machine exists, so the 60 can arrive only through the loop in its constructor.
  config->jsonIs(R"({"arpIntfConfig": {"Ethernet1": {"timeoutV4": 60}}})");

  agent->cliConfigSmIs({.arpConfig = config, .cliStatus = status});
  EXPECT_EQ(status->cliIntfStatus("Ethernet1")->timeoutV4(), 60u);

  config->arpIntfConfig("Ethernet1")->timeoutV6Is(30);
  EXPECT_EQ(status->cliIntfStatus("Ethernet1")->timeoutV6(), 30u);

  // A different object under the same name. The 90 is copied when the new IntfSm is made, and the
  // 40 shows that it watches `other` and no longer the first object.
  auto const other = Pelmo::make<ArpIntfConfig>();
  other->timeoutV4Is(90);
  config->arpIntfConfigIs("Ethernet1", other);
  EXPECT_EQ(status->cliIntfStatus("Ethernet1")->timeoutV4(), 90u);
  other->timeoutV6Is(40);
  EXPECT_EQ(status->cliIntfStatus("Ethernet1")->timeoutV6(), 40u);

  config->arpIntfConfigDel("Ethernet1");
  EXPECT_FALSE(status->cliIntfStatusHas("Ethernet1"));
}
}  // namespace
