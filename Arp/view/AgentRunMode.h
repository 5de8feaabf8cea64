// The mode in which the agent runs, and its settings for a switch with two supervisors.
//
// The same agent runs on both supervisors. RedundancySm sets the mode:
//
//   unknown   the role of the supervisor isn't known yet; the agent waits
//   standby   the agent copies the kernel's neighbours to the neighbour table, but changes nothing in the kernel
//   active    the agent serves the switch
//
// Code that has to start or end something when the mode changes watches `mode`. The settings name the cache files that
// carry neighbours from the active supervisor to the standby. If the settings change, only objects that are created
// later use the new ones.
#pragma once

#include "Kuv/Entity.h"
#include "Kuv/Loop.h"

namespace Arp {

struct AgentRunMode : Kuv::Entity {
  enum class Mode : std::uint8_t { unknown, standby, active };
  KUV_ATTRIBUTE(Mode, mode)
  KUV_ATTRIBUTE(bool, activeOnce)  // the agent has served the switch, and can't become a standby any more
  bool isUnknown() const { return mode() == Mode::unknown; }
  bool isStandby() const { return mode() == Mode::standby; }
  bool isActive() const { return mode() == Mode::active; }
};

struct RedundancyAgentConfig {
  Kuv::String cacheFileLocation = "file:/persist/sys";
  Kuv::String cacheFileName = "/persist/sys/neighborCacheComplete";
  Kuv::String legacyCacheFileName = "/persist/sys/neighbor_cachefile";
  Kuv::Seconds loggerInterval = 300;
  explicit operator bool() const { return *this != RedundancyAgentConfig(); }
  KUV_VALUE(RedundancyAgentConfig, cacheFileLocation, cacheFileName, legacyCacheFileName, loggerInterval)
};
struct AgentConfig : Kuv::Entity {
  KUV_ATTRIBUTE(RedundancyAgentConfig, redundancy)
};

struct Constants {
  static constexpr int numMaxExpectedHostsOnMgmtIntf = 512;
  bool operator==(Constants const&) const = default;
};

}  // namespace Arp
