// The mode in which the agent runs, and its settings for a switch with two supervisors.
//
// The same agent runs on both supervisors. The redundancy machine tells it which of them it serves:
//
//   unknown   not told yet; the agent waits
//   standby   it mirrors the kernel's neighbours into the neighbour table, and changes none of them in the kernel
//   active    it serves the switch
//
// Whoever builds or ends something on such a change watches `mode`. The cache files with which the two keep in step are
// named by the configuration; a later change of it reaches only what is built after it.
#pragma once

#include "Kuv/Entity.h"
#include "Kuv/Loop.h"

namespace Arp {

struct AgentRunMode : Kuv::Entity {
  enum class Mode : std::uint8_t { unknown, standby, active };
  KUV_ATTRIBUTE(Mode, mode)
  KUV_ATTRIBUTE(bool, activeOnce)  // the switch has been served: there is no way back to standby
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
