// Runs an agent, and provides the state database and the other services that it uses.
//
// An agent is created from its name alone. Then its functions are called in this order:
//
//   1. doInit(), once: the agent names the paths that it needs.
//   2. doMountsComplete(), on a later turn of the event loop.
//   3. doStage(), for each stage of a start or shutdown for which the agent waits (Stage/Stage.h).
//   4. doCleanup(), once, when the agent ends.
//
// The state database contains entities by path. All writers, such as the configuration file, the kernel mirror and the
// agent, get the same object for a path, until it is removed. Paths.cpp lists the paths, with the type of entity at
// each. The members of a directory have paths, too: the entity at "arp/input/config/static" is the member "static" of
// the directory at "arp/input/config".
//
// The database outlives the agent. Another agent on the same Services is a restarted agent, and finds what the first
// one has written. New Services with empty tables mean that the switch has booted.
#pragma once

#include "Kovkit/Task.h"
#include "Kuv/Dir.h"
#include "Quarm/SharedMem.h"
#include "Stage/Entities.h"

namespace AgentBase {
class CAgent;
}

namespace Cell {
Pelmo::String path(Pelmo::String const& path, unsigned cell);  // the path of a cell's own entity: "cell/0/..."
}

namespace Statehub {
using Pelmo::Ptr, Pelmo::String;
enum MountStatus { mountFailure_, mountSuccess_ };

class MountGroup;

class EntityManager : public Kuv::Entity {
 public:
  Ptr<Kuv::Entity> getEntity(String const& path);  // null: there is no entity
  Ptr<Kuv::Entity> entityIs(String const& path);   // created if necessary; null: unknown path
  void entityDel(String const& path);
  // Loads the text of a configuration file, a JSON object that maps paths to new values of their entities. Cell-local
  // paths are written without "cell/0/". Throws std::invalid_argument for an unknown path or a wrong value. The message
  // begins with the place of the error, such as "arp/config/arpIntfConfig/Ethernet1/timeoutV4: ".
  void load(std::string_view json);
  Ptr<MountGroup> getMountGroup(AgentBase::CAgent* agent);  // always the same one for an agent

 private:
  Ptr<Kuv::Dir> directoryOf(String const& path);
  KUV_CHILDREN(String, Kuv::Entity, mounted)  // by path, without the members of directories
};

// The paths that an agent needs.
class MountGroup : public Pelmo::Node {
 public:
  explicit MountGroup(Ptr<EntityManager> manager) : manager_(std::move(manager)) {}
  void doMountPath(String const& path);
  void doClose(bool, String const&, Kuv::Seconds) {}
  MountStatus status() const { return status_; }  // success: all paths exist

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

// The services of an agent. It gets the current ones when it is created.
struct Services {
  Ptr<Statehub::EntityManager> stateDatabase = {};
  Ptr<KuvSharedMem::EntityManager> sharedMemory = {};
  static Services& current();
  // An empty state database, and the tables in this directory. Call sharedMemory->clear() to remove old tables.
  static Services fresh(String const& tableDirectory);
};

class CAgent : public Kuv::Entity {
 public:
  explicit CAgent(String const& name);
  virtual void doInit() = 0;
  virtual void doMountsComplete(Statehub::MountStatus status, Ptr<Statehub::EntityManager> const& manager) = 0;
  virtual void doStage(String const& stageClass, String const& stage) = 0;
  virtual void doCleanup() = 0;

  // These are available from the beginning, and never change.
  String const& agentName() const { return name_; }
  Ptr<Statehub::EntityManager> const& entityManager() const { return services_.stateDatabase; }
  virtual Ptr<KuvSharedMem::EntityManager> getShmemEntityManager() const { return services_.sharedMemory; }
  Ptr<KuvSharedMem::MountGroup> const& getShmemMountGroup() const { return shmemMountGroup_; }
  Ptr<Redundancy::RedundancyStatus const> const& redundancyStatus() const { return redundancyStatus_; }
  Ptr<Kovkit::TaskSchedulerRoot> const& taskScheduler() const { return taskScheduler_; }

  KUV_ATTRIBUTE(bool, localEntitiesCreated)  // set by the agent at the end of doInit()
  // Returns the entity at a path, and creates it if necessary. Returns null if the path is unknown or has another type
  // of entity. The name is only used in the trace of this error.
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

// Runs an agent for as long as this object exists.
class Runner : public Kuv::StateMachine {
 public:
  explicit Runner(Ptr<CAgent> agent);
  void mountsComplete(Statehub::MountStatus status);  // calls doMountsComplete(); may be called again

 private:
  void handleDestruction() override;
  Ptr<CAgent> agent_;
  Kuv::Alarm mounted_;
};

}  // namespace AgentBase
