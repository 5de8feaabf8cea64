// Declares the entities that the agent shares with the services of the platform: its role, the stages of a start or
// shutdown, how it was started, and which of its files have been copied to the other supervisor.
//
// A stage class (boot or shutdown) has four entities:
//
//   AgentConfig          the stages for which the agent waits
//   ProgressDir          the stages that have begun
//   AgentStatus          the stages that the agent has completed
//   CompletionStatusDir  whether the whole class is complete
#pragma once

#include "Kuv/Loop.h"

namespace Redundancy {
struct RedundancyStatus : Kuv::Entity {
  KUV_ATTRIBUTE(std::uint32_t, protocol)  // 3: stateful switchover
  KUV_ATTRIBUTE(std::uint8_t, mode, 5)    // 3: standby, 5: active
};
}  // namespace Redundancy

namespace FileReplication {
using Pelmo::String;

struct FileStatus : Kuv::Entity {
  enum class Status : std::uint8_t { none, synchronized };
  KUV_KEY(String, name)
  KUV_ATTRIBUTE(Status, status)
  KUV_ATTRIBUTE(Kuv::Seconds, lastSynchronized)  // written after the status
};
struct RequesterStatus : Kuv::Entity {
  KUV_KEY(String, name)
  KUV_CHILDREN(String, FileStatus, file)
};
struct Status : Kuv::Entity {
  KUV_CHILDREN(String, RequesterStatus, requester)
};
}  // namespace FileReplication

namespace Stage {
using Pelmo::String;

struct Status : Kuv::Entity {};  // pointers to it are always null
struct ProgressDir : Kuv::Entity {
  KUV_SET(String, stage)  // begun
};
struct AgentConfig : Kuv::Entity {
  KUV_SET(String, stage)  // awaited
};
struct AgentStatus : Kuv::Entity {
  KUV_SET(String, stage)  // complete
};
struct CompletionStatusDir : Kuv::Entity {
  KUV_ATTRIBUTE(bool, complete)
};
}  // namespace Stage

namespace Zdu {
struct ZduStatus : Kuv::Entity {
  KUV_ATTRIBUTE(bool, hitlessReload)
};
}  // namespace Zdu

namespace AgentLib {
struct ShowDebug : Kuv::Entity {
  KUV_SET(Pelmo::String, commandType)
};
}  // namespace AgentLib

namespace Agent {
enum class StartupMode : std::uint8_t { none, coldStart, hitlessReload };
inline constexpr auto hitlessReload_ = StartupMode::hitlessReload;

struct StartupModeConfig : Kuv::Entity {
  struct Inputs {
    bool startupComplete, hitlessReload;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit StartupModeConfig(Inputs inputs) : in(inputs) { startupCompleteIs(in.startupComplete); }
  KUV_ATTRIBUTE(bool, startupComplete)
};
struct StartupModeStatus : Kuv::Entity {
  KUV_ATTRIBUTE(StartupMode, startupMode)
};
struct StartupStatus : Kuv::Entity {};
struct GlobalStartupConfig : Kuv::Entity {};
struct StartupConfig : Kuv::Entity {};
}  // namespace Agent
