#include "AgentBase/AgentBase.h"

#include "AgentBase/Paths.h"
#include "AgentBase/ShowCommand.h"

namespace Cell {
Pelmo::String path(Pelmo::String const& path, unsigned cell) { return Kuv::format("cell/{}/{}", cell, path); }
}  // namespace Cell

namespace Statehub {

namespace {
struct Place {  // "arp/input/config/static": the member "static" of the directory at "arp/input/config"
  explicit Place(String const& path)
      : directory(path.substr(0, path.rfind('/') + 1)), member(path.substr(directory.size())) {
    if (!directory.empty()) directory.pop_back();
  }
  String directory, member;
};
}  // namespace

// Returns the directory that contains this path, or null if there is none.
Ptr<Kuv::Dir> EntityManager::directoryOf(String const& path) {
  return boost::dynamic_pointer_cast<Kuv::Dir>(mounted(Place(path).directory));
}

Ptr<Kuv::Entity> EntityManager::getEntity(String const& path) {
  if (auto const entity = mounted(path)) return entity;
  auto const directory = directoryOf(path);
  return directory ? directory->entityPtr(Place(path).member) : nullptr;
}

Ptr<Kuv::Entity> EntityManager::entityIs(String const& path) {
  if (auto const entity = getEntity(path)) return entity;
  Place const place(path);
  if (auto const* const kind = kindAt(path)) {
    mountedIs(path, kind->make());
  } else if (auto const* const parent = kindAt(place.directory); parent && parent->makeMember) {
    entityIs(place.directory);
    directoryOf(path)->entityPtrIs(place.member, parent->makeMember());
  }
  return getEntity(path);
}

void EntityManager::entityDel(String const& path) {
  mountedDel(path);
  if (auto const directory = directoryOf(path)) directory->entityPtrDel(Place(path).member);
}

void EntityManager::load(std::string_view json) {
  auto const file = Kuv::Tree::fromText(json);
  if (file.kind != Kuv::Tree::Kind::parts)
    throw std::invalid_argument("the file must contain a JSON object that maps paths to settings");
  for (auto const& [path, change] : file.parts) {
    auto const cellLocal = Cell::path(path, 0);
    bool const isCellLocal = kindAt(cellLocal) || (!kindAt(path) && kindAt(Place(cellLocal).directory));
    auto const entity = entityIs(isCellLocal ? cellLocal : path);
    if (!entity) throw std::invalid_argument(path + ": no such path");
    try {
      entity->treeIs(change);
    } catch (std::invalid_argument const& failure) {
      throw std::invalid_argument(path + failure.what());
    }
  }
}

Ptr<MountGroup> EntityManager::getMountGroup(AgentBase::CAgent* agent) { return agent->mountGroup_; }

void MountGroup::doMountPath(String const& path) {
  if (!CHECK(manager_->entityIs(path), "{}: no such path", path)) status_ = mountFailure_;
}

}  // namespace Statehub

void Vorta::VortaIpStatusMounter::doMountEntities(Pelmo::Ptr<Statehub::MountGroup> const& group, bool ip, bool ip6) {
  if (ip) group->doMountPath("ip/status");
  if (ip6) group->doMountPath("ip6/status");
}

namespace AgentBase {

Services& Services::current() {
  static Services services;
  return services;
}

Services Services::fresh(String const& tableDirectory) {
  return {Pelmo::make<Statehub::EntityManager>(), Pelmo::make<KuvSharedMem::EntityManager>(tableDirectory)};
}

CAgent::CAgent(String const& name)
    : name_(name),
      services_(Services::current()),
      mountGroup_(Pelmo::make<Statehub::MountGroup>(services_.stateDatabase)),
      shmemMountGroup_(Pelmo::make<KuvSharedMem::MountGroup>(services_.sharedMemory)),
      redundancyStatus_(boost::dynamic_pointer_cast<Redundancy::RedundancyStatus>(
          services_.stateDatabase->entityIs("redundancy/status"))),
      taskScheduler_(Kovkit::TaskSchedulerRoot::findOrCreateScheduler()) {}

Ptr<Kuv::Entity> CAgent::createLocalEntity(String const& name, String const& type, String const& path) {
  auto const entity = entityManager()->entityIs(path);
  if (!CHECK(entity && Kuv::typeName(*entity) == type, "{}: no {} at {}", name, type, path)) return nullptr;
  return entity;
}

Runner::Runner(Ptr<CAgent> agent) : agent_(std::move(agent)), mounted_(Kuv::activityManager().clock()) {
  agent_->doInit();
  watch(&mounted_, &Kuv::Alarm::due,
        [this] { mountsComplete(agent_->entityManager()->getMountGroup(agent_.get())->status()); });
  mounted_.timeMinIs(0);
}

void Runner::mountsComplete(Statehub::MountStatus status) { agent_->doMountsComplete(status, agent_->entityManager()); }

void Runner::handleDestruction() {
  Agent::agentCommandRequestDirSm()->agentCommandCallbackDelAll();  // no show command may reach the agent any more
  agent_->doCleanup();
  agent_ = nullptr;
}

}  // namespace AgentBase
