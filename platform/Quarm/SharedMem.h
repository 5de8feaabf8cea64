// The tables that this process has from the shared memory, by their paths.
//
// Every collection of a table is a file in one directory: "arp/status" and its arpEntry are "arp+status.arpEntry". A
// path is mounted as often as somebody needs it, and goes with the last one who unmounts it; all get the same object.
// One mount for writing makes it writable for all.
//
// Rows that found no memory, or that damage has cost, are missing. As soon as there is room for them, their writers are
// told, and write again whatever there is.
//
// A file that cannot be read, since it is damaged or there is no free descriptor, is looked at again every 5 seconds.
//
// The first write in a turn of the loop sets an alarm, and on the next turn the files written are touched. The managers
// of other processes, which watch the directory, then find out what has changed.
#pragma once

#include <map>
#include <set>

#include "Kuv/Loop.h"
#include "Pelmo/Descriptor.h"
#include "Quarm/Quarm.h"
#include "Quarm/WriteLock.h"

namespace KuvSharedMem {
using Pelmo::Ptr, Pelmo::String;

struct MountInfo {
  bool write = false;
  std::map<String, std::uint32_t> capacity = {};  // by collection; a size to be fast at, not a limit
};

class EntityManager : public Kuv::Entity {
 public:
  explicit EntityManager(String directory);  // on a memory file system; made when missing
  // A boot: takes the directory for as long as this manager lives, and removes every table. Throws when another process
  // has the directory or writes a table.
  void clear();

  bool doMount(String const& path, String const& type, MountInfo const& info);  // a failure is traced
  Ptr<Quarm::Table> getEntity(String const& path) const;                        // null: not mounted
  void doUnmount(String const& path);
  Kuv::Signal<> const& writeAgain() const { return writeAgain_; }
  void assertSafeToAccess(Ptr<Quarm::Table const> const&, String const&) const {}

 protected:
  void handleDestruction() override;

 private:
  struct File {
    Ptr<Quarm::Table> table;
    Quarm::QuarmMapBase* rows;
    Kuv::Watch written, incomplete, unreadable;
  };
  String file(String const& path, Quarm::QuarmMapBase const& rows) const;
  bool write(Quarm::Table& table, String const& path, MountInfo const& info);
  void keep(Ptr<Quarm::Table> const& table, String const& path);
  void handleChanges();
  void handleTurn();
  void handleRoom();
  void deliver();

  String const directory_;
  KUV_CHILDREN(String, Quarm::Table, table)
  std::map<String, unsigned> mounts_;
  std::map<String, File> files_;       // by their names in the directory
  std::set<String> written_, behind_;  // of these: to be touched; whose changes are still to be told
  String last_;                        // told of last
  std::set<String> incomplete_, unreadable_;
  Kuv::Alarm room_;
  Kuv::Watch roomDue_;
  Kuv::Signal<> writeAgain_;
  Kuv::Alarm next_;
  Kuv::Watch nextDue_;
  Pelmo::Descriptor notices_;  // of what happens in the directory
  KUV_CHILD(Kuv::FileDescriptor, changes)
  Kuv::Watch changesReadable_;
  Quarm::WriteLock taken_;  // the directory, once clear() has taken it
};

class MountGroup : public Pelmo::Node {
 public:
  explicit MountGroup(Ptr<EntityManager> manager) : manager_(std::move(manager)) {}
  void doMount(String const& path, String const& type, MountInfo const& info) { manager_->doMount(path, type, info); }
  void doClose() {}

 private:
  Ptr<EntityManager> const manager_;
};

}  // namespace KuvSharedMem

namespace KuvQuarm {
enum class KuvQuarmType : std::uint8_t {};  // 0: this process writes; 1, 2, 3: it reads
struct CollectionInfo {
  Pelmo::String name;
  std::uint32_t capacity;
  bool flag;  // without a meaning
};
struct MountInfo : KuvSharedMem::MountInfo {
  explicit MountInfo(KuvQuarmType type) { write = type == KuvQuarmType(); }
  void collectionInfoIs(CollectionInfo const& info) { capacity[info.name] = info.capacity; }
};
}  // namespace KuvQuarm

namespace KuvTarpo {
struct MountInfo : KuvSharedMem::MountInfo {
  explicit MountInfo(std::array<std::uint8_t, 5>) { write = true; }
};
}  // namespace KuvTarpo
