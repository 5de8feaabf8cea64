// Mounts tables in shared memory by their paths, and calls watchers when another process has changed a table.
//
// Each collection of a table is a file. All files are in one directory: the collection arpEntry of the table
// "arp/status" is the file "arp+status.arpEntry". Mounts are counted: all users of a path share one object, which is
// released with the last unmount. A single mount for writing makes the table writable for all its users.
//
// A table lacks rows if there was no memory for a write, or if its file was damaged. As soon as there is room for these
// rows, writeAgain() is called, and all writers write their rows again.
//
// A file that cannot be read, because it is damaged or because no descriptor is free, is tried again every 5 seconds.
//
// After a write, the manager touches the file, in the next turn of the event loop. The managers of other processes
// watch the directory for this, and then look for changed rows (Follower.h).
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
  std::map<String, std::uint32_t> capacity = {};  // expected number of rows in each collection; not a limit
};

class EntityManager : public Kuv::Entity {
 public:
  explicit EntityManager(String directory);  // on a memory file system; created if it does not exist
  // Called when the switch boots. Removes all tables. Throws if another process is writing a table, or has cleared the
  // directory itself and is still running.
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
  std::map<String, File> files_;  // by file name
  // File names: written_ lists the files to be touched, behind_ the files with changes that watchers do not know yet.
  std::set<String> written_, behind_;
  String last_;  // the last file for which watchers were called
  std::set<String> incomplete_, unreadable_;
  Kuv::Alarm room_;
  Kuv::Watch roomDue_;
  Kuv::Signal<> writeAgain_;
  Kuv::Alarm next_;
  Kuv::Watch nextDue_;
  Pelmo::Descriptor notices_;  // an inotify descriptor for the directory
  KUV_CHILD(Kuv::FileDescriptor, changes)
  Kuv::Watch changesReadable_;
  Quarm::WriteLock taken_;  // the lock on the directory, after clear()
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
  bool flag;  // has no effect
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
