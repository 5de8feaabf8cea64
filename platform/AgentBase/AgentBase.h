// The framework that an agent runs in: the state database, the services it finds, and its life from start to end.
//
// An agent is made from its name alone. Its Runner calls doInit() once, in which it names the paths that it needs; on a
// later turn of the loop doMountsComplete(); doStage() for each stage of a start or shutdown that it awaits; and at the
// end doCleanup(), once.
//
// The state database holds entities by path. The same path gives the same object until somebody removes it, whoever
// writes: the configuration file, the view of the kernel, the agent. Which paths there are, and what stands there, says
// Paths.cpp. A directory and the paths below it are one thing: the entity at "arp/input/config/static" is the member
// "static" of the directory at "arp/input/config". The database outlives the agent: another one on the same Services is
// a restarted agent and finds what the first one wrote; fresh Services are a boot.
#pragma once

#include "Kovkit/Task.h"
#include "Kuv/Dir.h"
#include "Quarm/SharedMem.h"
#include "Stage/Entities.h"

namespace AgentBase {
class CAgent;
}

namespace Cell {
Pelmo::String path(Pelmo::String const& path, unsigned cell);  // the cell-local twin of a path
}

namespace Statehub {
using Pelmo::Ptr, Pelmo::String;
enum MountStatus { mountFailure_, mountSuccess_ };

class MountGroup;

class EntityManager : public Kuv::Entity {
 public:
  Ptr<Kuv::Entity> getEntity(String const& path);  // null: nothing is there
  Ptr<Kuv::Entity> entityIs(String const& path);   // found or made; null: there is no such path
  void entityDel(String const& path);
  // The configuration file: {path: what the entity there is to be}. A cell-local path is written plainly. Throws
  // std::invalid_argument, "arp/config/arpIntfConfig/Ethernet1/timeoutV4: ...", for what does not fit.
  void load(std::string_view json);
  Ptr<MountGroup> getMountGroup(AgentBase::CAgent* agent);  // the agent's one

 private:
  Ptr<Kuv::Dir> directoryOf(String const& path);
  KUV_CHILDREN(String, Kuv::Entity, mounted)  // all but the members of directories
};

// The paths that an agent needs.
class MountGroup : public Pelmo::Node {
 public:
  explicit MountGroup(Ptr<EntityManager> manager) : manager_(std::move(manager)) {}
  void doMountPath(String const& path);
  void doClose(bool, String const&, Kuv::Seconds) {}
  MountStatus status() const { return status_; }  // success: all of them exist

 private:
  Ptr<EntityManager> const manager_;
  MountStatus status_ = mountSuccess_;
};

}  // namespace Statehub

namespace Vorta {
struct VortaIpStatusMounter {
  static void doMountEntities(Pelmo::Ptr<Statehub::MountGroup> const& group, bool ip, bool ip6);
};
}  // namespace Vorta

namespace AgentBase {
using Pelmo::Ptr, Pelmo::String;

// What an agent finds when it is built.
struct Services {
  Ptr<Statehub::EntityManager> stateDatabase = {};
  Ptr<KuvSharedMem::EntityManager> sharedMemory = {};
  static Services& current();
  static Services fresh(String const& tableDirectory);
};

class CAgent : public Kuv::Entity {
 public:
  explicit CAgent(String const& name);
  virtual void doInit() = 0;
  virtual void doMountsComplete(Statehub::MountStatus status, Ptr<Statehub::EntityManager> const& manager) = 0;
  virtual void doStage(String const& stageClass, String const& stage) = 0;
  virtual void doCleanup() = 0;

  // There from the beginning, and always the same objects.
  String const& agentName() const { return name_; }
  Ptr<Statehub::EntityManager> const& entityManager() const { return services_.stateDatabase; }
  virtual Ptr<KuvSharedMem::EntityManager> getShmemEntityManager() const { return services_.sharedMemory; }
  Ptr<KuvSharedMem::MountGroup> const& getShmemMountGroup() const { return shmemMountGroup_; }
  Ptr<Redundancy::RedundancyStatus const> const& redundancyStatus() const { return redundancyStatus_; }
  Ptr<Kovkit::TaskSchedulerRoot> const& taskScheduler() const { return taskScheduler_; }

  KUV_ATTRIBUTE(bool, localEntitiesCreated)  // set by the agent when its start-up is that far
  // Found or made; null when something of another type is there. The name is for the caller's reader only.
  Ptr<Kuv::Entity> createLocalEntity(String const& name, String const& type, String const& path);

 private:
  friend class Statehub::EntityManager;
  String const name_;
  Services const services_;
  Ptr<Statehub::MountGroup> const mountGroup_;
  Ptr<KuvSharedMem::MountGroup> const shmemMountGroup_;
  Ptr<Redundancy::RedundancyStatus const> const redundancyStatus_;
  Ptr<Kovkit::TaskSchedulerRoot> const taskScheduler_;
};

// The life of one agent, which ends with this object.
class Runner : public Kuv::StateMachine {
 public:
  explicit Runner(Ptr<CAgent> agent);
  void mountsComplete(Statehub::MountStatus status);  // tells the agent once more

 private:
  void handleDestruction() override;
  Ptr<CAgent> agent_;
  Kuv::Alarm mounted_;
};

}  // namespace AgentBase
