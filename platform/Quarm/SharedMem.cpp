/*
 * Mounts tables at paths and connects each of their files to the event loop. A local write puts
 * the file's name in written_ and makes next_ due; handleTurn() then rings that collection, so one
 * ring covers all its writes since the last one. In the other direction, inotify events put names
 * in behind_, and deliver() calls the watchers in limited portions. Collections that lack rows
 * wait in incomplete_ until handleRoom() finds room for them all. The sets hold names rather than
 * pointers, so a name may outlive its mount and is looked up in files_ before use.
 */
#include "Quarm/SharedMem.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <filesystem>

#include "Brisktrace/Trace.h"
#include "Kuv/Dir.h"
#include "Quarm/BlockFile.h"

namespace KuvSharedMem {

namespace {
constexpr std::size_t mostKeysInTurn = 1000;
constexpr Kuv::Seconds untilLookForRoom = 5, untilReadAgain = 5;

// Returns the file name for a path. Different paths get different names, and no name contains a slash, even if a VRF is
// called "../x".
String nameOf(String const& path) {
  String name;
  for (char const c : path) {
    if (c == '/') {
      name += '+';
    } else if (c == '+' || c == '%' || c == '\0') {
      // Here '+' stands only for a slash and '%' always begins a pair, so different paths cannot
      // meet in one name: "a/b" becomes "a+b", but "a+b" becomes "a%pb".
      name += '%';
      name += c == '+' ? 'p' : c == '%' ? '%' : '0';
    } else {
      name += c;
    }
  }
  return name;
}
}  // namespace

EntityManager::EntityManager(String directory)
    : directory_(std::move(directory)),
      room_(Kuv::activityManager().clock()),
      next_(Kuv::activityManager().clock()),
      notices_(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)) {
  // The result is true only if the directory was created now; one that already existed keeps its
  // permissions.
  if (std::filesystem::create_directories(directory_)) {  // only its owner may write there, whatever the umask is
    using std::filesystem::perms;
    permissions(std::filesystem::path(directory_), perms::group_write | perms::others_write,
                std::filesystem::perm_options::remove);
  }
  if (inotify_add_watch(notices_.get(), directory_.c_str(), IN_ATTRIB | IN_CLOSE_WRITE | IN_MOVED_TO | IN_DELETE) < 0) {
    throw Kuv::Errno(errno, "inotify_add_watch " + directory_);
  }
  nextDue_ = next_.due().watch([this] { handleTurn(); });
  roomDue_ = room_.due().watch([this] { handleRoom(); });
  changesIs({.name = directory_})->descriptorIs(notices_.get());
  changesReadable_ = changes()->readable().watch([this] { handleChanges(); });
}

void EntityManager::handleDestruction() {
  changes()->descriptorIs(-1);
  for (auto const& [name, file] : std::exchange(files_, {})) file.rows->resign();
}

void EntityManager::clear() {
  // The lock is kept in taken_, so a second call does not take it again.
  if (!taken_) taken_ = Quarm::WriteLock(directory_ + "/");
  // All files go through the pass with onlyTry set before the first call without it, so an
  // exception in the first pass comes before any of those calls.
  for (bool const onlyTry : {true, false}) {
    for (auto const& file : std::filesystem::directory_iterator(directory_)) {
      if (file.path().filename() != Quarm::WriteLock::file) Quarm::BlockFile::remove(file.path(), onlyTry);
    }
  }
}

// ---- mounts

bool EntityManager::doMount(String const& path, String const& type, MountInfo const& info) {
  auto table = getEntity(path);
  bool const made = !table;
  if (made) table = boost::dynamic_pointer_cast<Quarm::Table>(Kuv::newEntity(type));
  if (!CHECK(table, "{}: there is no table type {}", path, type)) return false;
  if (!CHECK(Kuv::typeName(*table) == type, "{}: it is mounted as {}, not {}", path, Kuv::typeName(*table), type))
    return false;

  // True only for the mount that turns the table writable: a write mount after a read mount
  // begins, a second write mount does not.
  bool const begins = info.write && (made || !table->writable());
  // A failure returns before the mount is counted, so it needs no doUnmount().
  if (begins && !write(*table, path, info)) return false;
  if (made) {
    if (!begins) {
      for (auto* const rows : table->collections_) rows->attach(file(path, *rows));
    }
    // Without a slash, rfind() gives npos, and npos + 1 is 0, so the whole path becomes the name.
    table->name_ = path.substr(path.rfind('/') + 1);
    keep(table, path);
  }
  ++mounts_[path];
  // Comes after keep(), so that rows written in here already reach the watches on written() and
  // incomplete().
  if (begins) table->handleMounted();
  return true;
}

String EntityManager::file(String const& path, Quarm::QuarmMapBase const& rows) const {
  return directory_ + "/" + nameOf(path) + "." + rows.name();
}

bool EntityManager::write(Quarm::Table& table, String const& path, MountInfo const& info) {
  auto const begin = [&](Quarm::QuarmMapBase& rows) {
    auto const capacity = info.capacity.find(rows.name());
    rows.create(file(path, rows), capacity == info.capacity.end() ? 0 : capacity->second);
  };
  std::vector<Quarm::QuarmMapBase*> done;
  try {
    for (auto* const rows : table.collections_) {
      begin(*rows);
      done.push_back(rows);
    }
    return true;
  } catch (Kuv::Errno const& failure) {
    TRACE(0, "{}: {}, {}", path, Quarm::reasonOf(failure.error), failure.what());
    // The collection whose create() threw is unchanged and not in done. The earlier ones go back
    // to reading, so the table is not left partly writable.
    for (auto* const rows : done) rows->attach(file(path, *rows));
    return false;
  }
}

void EntityManager::keep(Ptr<Quarm::Table> const& table, String const& path) {
  for (auto* const rows : table->collections_) {
    String const name = nameOf(path) + "." + rows->name();
    files_[name] = {table, rows, rows->written().watch([this, name] {
                      written_.insert(name);
                      next_.timeMinIs(0);
                    }),
                    rows->incomplete().watch([this, name] {
                      incomplete_.insert(name);
                      // An alarm already set is left alone; otherwise repeated signals would keep
                      // pushing it back.
                      if (room_.timeMin() == Kuv::never) room_.timeMinIs(Kuv::System::currentTime() + untilLookForRoom);
                    }),
                    rows->unreadable().watch([this, name] {
                      // Not put in behind_ directly, because deliver() would then try the file
                      // again at once instead of after the pause.
                      unreadable_.insert(name);
                      if (next_.timeMin() == Kuv::never) next_.timeMinIs(Kuv::System::currentTime() + untilReadAgain);
                    })};
  }
  table_.put(path, table);
}

Ptr<Quarm::Table> EntityManager::getEntity(String const& path) const { return table_.get(path); }

void EntityManager::doUnmount(String const& path) {
  auto const mount = mounts_.find(path);
  if (!CHECK(mount != mounts_.end(), "{}: it is not mounted", path)) return;
  if (--mount->second > 0) return;
  mounts_.erase(mount);
  // Keeps the table, and so its collections, alive until the loop is done.
  auto const table = table_.del(path);
  for (auto* const rows : table->collections_) {
    rows->resign();
    files_.erase(nameOf(path) + "." + rows->name());
  }
}

// ---- between processes

void EntityManager::handleTurn() {
  Ptr<Entity> const hold(this);
  // The set is emptied first, so names added during the loop wait for the next turn.
  for (auto const& name : std::exchange(written_, {})) {
    if (auto const file = files_.find(name); file != files_.end()) file->second.rows->ring();
  }
  behind_.merge(std::exchange(unreadable_, {}));
  deliver();
}

void EntityManager::handleRoom() {
  for (auto const& name : incomplete_) {
    auto const file = files_.find(name);
    if (file == files_.end() || file->second.rows->hasRoom()) continue;
    // One collection without room postpones the call for all of them.
    return room_.timeMinIs(Kuv::System::currentTime() + untilLookForRoom);
  }
  Ptr<Entity> const hold(this);
  // Cleared before the signal, because writers may run out of room again and add names that must
  // stay.
  incomplete_.clear();
  writeAgain_();
}

void EntityManager::handleChanges() {
  alignas(inotify_event) char events[16384];
  auto const size = read(notices_.get(), events, sizeof events);
  for (ssize_t at = 0; at < size;) {
    auto const& event = *reinterpret_cast<inotify_event const*>(events + at);
    // Events vary in length: event.len counts the bytes of the name that follows the header. If
    // read() fails, size is -1 and the loop does not run.
    at += static_cast<ssize_t>(sizeof event + event.len);
    // Events were lost, so any file may have changed.
    if (event.mask & IN_Q_OVERFLOW) {
      for (auto const& [name, file] : files_) behind_.insert(name);
    } else if (event.len && files_.contains(event.name)) {
      behind_.insert(event.name);
    }
  }
  if (!behind_.empty()) next_.timeMinIs(0);
}

// Calls the watchers for changes by other processes, one file after the other, up to the limit for one turn.
void EntityManager::deliver() {
  for (auto most = mostKeysInTurn; most > 0 && !behind_.empty();) {
    // Continues after the last file served, so a busy file cannot starve the others: with last_
    // "b" and a, b, c waiting, the order is c, a, b.
    auto next = behind_.upper_bound(last_);
    if (next == behind_.end()) next = behind_.begin();
    last_ = *next;
    // Removed before the watchers run, so a name added meanwhile is not lost.
    behind_.erase(next);
    auto const file = files_.find(last_);
    if (file == files_.end()) continue;
    auto const table = file->second.table;  // a watcher may unmount it
    if (!file->second.rows->deliver(most)) behind_.insert(last_);
  }
  if (!behind_.empty()) next_.timeMinIs(0);
}

}  // namespace KuvSharedMem
