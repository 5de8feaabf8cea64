/*
 * Holds the working parts of the Arp model: reading and storing neighbour entries by address
 * family, a two-way link between interface statuses and table rows, and the sliced writing of the
 * neighbour cache file. For the statuses, handleMounted turns rows into children, and Image's
 * watches turn changes of children into rows. For the file, logArpCollection takes references to
 * the collections and sets an alarm; handleSlice then writes one slice per alarm until Run reports
 * the end or throws, and calls handleLoggingComplete either way.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <map>

#include "Model/ArpConfig.h"
#include "Model/ArpFile.h"
#include "Model/ArpNexthop.h"
#include "Model/ArpTable.h"
#include "Model/Fib.h"

namespace Arp {

InputConfigEntry InputConfigVrf::afEntry(InputConfigKey const& key) const {
  return key.addr.isV6() ? ipv6(key) : ipv4(key);
}

void InputConfigVrf::afEntryDynamicIs(InputConfigKey const& key, EthAddr const& ethAddr, ArpSource source,
                                      QuickRefreshTime time) {
  InputConfigEntry entry;
  entry.addr = key.addr;
  entry.intfId = key.intfId;
  entry.ethAddr = ethAddr;
  entry.source = source;
  entry.type = ArpType::dynamic();
  entry.quickRefreshTime = time;
  key.addr.isV6() ? ipv6Is(entry) : ipv4Is(entry);
}

String Table::ArpEntry::quarmString() const {
  return Kuv::format("[{},{},{}]{},static {},{}", key.vrfId, key.intfId, key.addr, ethAddr, isStatic ? "Y" : "N",
                     source);
}

Config::Config() { arpManagerConfigIs(); }

Ptr<IntfIdDir> getIntfs(Ptr<Quarm::FibGen::ForwardingStatus const> const& forwardingStatus, Quarm::Fib::FecId fecId) {
  // The set drops repeats: vias through interfaces 3, 3 and 5 give {3, 5}. Without a forwarding
  // status the result is an empty set, not null.
  auto const intfs = Pelmo::make<IntfIdDir>();
  if (!forwardingStatus) return intfs;
  for (auto const& via : forwardingStatus->fecDirect(fecId).via) intfs->intfIdIs(via.intfId);
  return intfs;
}

Ptr<MonitoredNexthop::Input::VrfStatusDir> MonitoredNexthop::Input::vrfStatusDirFactory(String const& name) {
  return Pelmo::make<VrfStatusDir>(name);
}

namespace CacheCapacity {

class StatusDir::Image {
 public:
  using Intfs = Kuv::Children<IntfId, Status>;
  Image(Intfs& intfs, Quarm::QuarmMap<Capacity>& capacities, Quarm::QuarmMap<CacheEntry>& entries)
      : intfs_(intfs), capacities_(capacities), entries_(entries) {
    intf_ = intfs.changed.watch([this](IntfId id, Ptr<Status> const& old) { handleIntf(id, old); });
  }

  void restore() {  // each interface complete before anybody hears of it
    std::map<IntfId, Ptr<Status>> found;
    auto const statusOf = [&](IntfId id) {
      auto& status = found[id];
      if (!status) status = Pelmo::make<Status>();
      return status;
    };
    for (auto const& [id, row] : capacities_.walk()) {
      statusOf(id)->capacityIs(row.capacity);
      statusOf(id)->linkLocalExcludedIs(row.linkLocalExcluded);
    }
    for (auto const& [key, row] : entries_.walk()) statusOf(key.intfId)->cacheEntryIs(key.addr);
    // Comes after both walks, because put notifies handleIntf, which writes the same rows into the
    // tables again.
    for (auto const& [id, status] : found) intfs_.put(id, status);
  }

 private:
  void handleIntf(IntfId id, Ptr<Status> const& old) {
    // Ends the watches on the previous Status, so that its later changes no longer reach the rows.
    watches_.erase(id);
    // handleEntry looks at the present Status, not the old one. If the old one had addresses A and
    // B and the new one has B and C, this loop deletes A's row and sets B's again; the last loop
    // adds C's.
    if (old) {
      for (auto const& address : old->cacheEntry()) handleEntry(id, address);
    }
    auto const now = intfs_.get(id);
    if (!now) return void(capacities_.del(id));
    auto const handleThisCapacity = [this, id] { handleCapacity(id); };
    auto const handleThisEntry = [this, id](IpGenAddr const& address) { handleEntry(id, address); };
    auto& watches = watches_[id];
    watches.push_back(now->capacityChanged().watch(handleThisCapacity));
    watches.push_back(now->linkLocalExcludedChanged().watch(handleThisCapacity));
    watches.push_back(now->cacheEntryChanged().watch(handleThisEntry));
    handleCapacity(id);
    for (auto const& address : now->cacheEntry()) handleEntry(id, address);
  }
  void handleCapacity(IntfId id) {
    auto const intf = intfs_.get(id);
    capacities_.set({id, intf->capacity(), intf->linkLocalExcluded()});
  }
  void handleEntry(IntfId id, IpGenAddr const& address) {
    auto const intf = intfs_.get(id);
    if (intf && intf->cacheEntryHas(address)) {
      entries_.set({{id, address}});
    } else {
      entries_.del({id, address});
    }
  }

  Intfs& intfs_;
  Quarm::QuarmMap<Capacity>& capacities_;
  Quarm::QuarmMap<CacheEntry>& entries_;
  Kuv::Watch intf_;
  std::map<IntfId, std::vector<Kuv::Watch>> watches_;
};

StatusDir::StatusDir(String name)
    : Table(std::move(name)),
      arp_(std::make_unique<Image>(arpIntfStatus_, arpCapacity_, arpCacheEntry_)),
      nbr_(std::make_unique<Image>(nbrIntfStatus_, nbrCapacity_, nbrCacheEntry_)) {}
StatusDir::~StatusDir() = default;

void StatusDir::handleMounted() {
  arp_->restore();
  nbr_->restore();
}

}  // namespace CacheCapacity

// A replacement starts with a fresh opCount, so callers must go on with the returned pointer
// rather than one they kept.
Ptr<File::Entry> File::Config::fileEntryIs(String const& name, Mode mode, Kuv::Seconds timeout) {
  auto entry = fileEntry(name);
  if (entry && entry->fileMode() == mode && entry->timeout() == timeout) return entry;
  entry = Pelmo::make<Entry>();
  entry->fileModeIs(mode);
  entry->timeoutIs(timeout);
  fileEntryIs(name, entry);
  return entry;
}

// One writing of the file. The new file is there until it takes the place of the old one, or the run ends.
class ArpFileLogger::Run {
 public:
  Run(String const& fileName, std::vector<Ptr<ArpIntfCollection>> collections)
      : fileName_(fileName), newName_(fileName + ".new"), collections_(std::move(collections)) {}
  Run(Run const&) = delete;
  ~Run() {
    // fd_ is negative before open and after finish, so only an unfinished new file is deleted.
    if (fd_ < 0) return;
    ::close(fd_);
    ::unlink(newName_.c_str());
  }

  bool slice() {  // false: the file is complete. Throws Kuv::Errno
    if (fd_ < 0) open();
    String text;
    // The swap empties start_, so only the first slice carries the version line. Without
    // neighbours, that line is the whole file.
    text.swap(start_);
    bool const more = collect(text);
    for (std::string_view rest = text; !rest.empty();) {
      rest.remove_prefix(must(::write(fd_, rest.data(), rest.size()), "write"));
    }
    must(::fdatasync(fd_), "fdatasync");
    if (!more) finish();
    return more;
  }

 private:
  static constexpr std::size_t sliceBytes = 1 << 16;

  static long must(long result, char const* call) {
    if (result < 0) throw Kuv::Errno(errno, call);
    return result;
  }

  void open() {
    struct stat old;
    // lstat doesn't follow a symbolic link, so a link under this name is refused, as a directory
    // or device is. A missing file is fine.
    if (::lstat(fileName_.c_str(), &old) == 0 && !S_ISREG(old.st_mode)) throw Kuv::Errno(EINVAL, "lstat");
    ::unlink(newName_.c_str());
    fd_ = must(::open(newName_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600), "open");
  }

  bool collect(String& text) {
    // at_ and entry_ outlast the call. Once the text has 65536 bytes or more, the method returns
    // before adding the entry, and the next slice resumes with that entry. So the text exceeds the
    // limit by less than one line.
    for (; at_ < collections_.size(); ++at_, entry_.reset()) {
      auto const& collection = *collections_[at_];
      if (!entry_) entry_.emplace(collection.arpGenEntry().begin());
      for (; *entry_ != nullptr; ++*entry_) {
        if (text.size() >= sliceBytes) return true;
        auto const& entry = (**entry_).second;
        text += collection.intfId().stringValue() + " " + entry.ipGenAddr.stringValue() + " " +
                entry.ethAddr.stringValue() + "\n";
      }
    }
    return false;
  }

  void finish() {
    // Comes after the fdatasync in slice, so the name passes to the new file only when its
    // contents are synced.
    must(::rename(newName_.c_str(), fileName_.c_str()), "rename");
    ::close(std::exchange(fd_, -1));
    auto const directory = std::filesystem::path(fileName_).parent_path();
    // Syncing the directory makes the rename itself durable. The file is already in place, so a
    // failure here isn't reported.
    int const fd = ::open(directory.empty() ? "." : directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (fd < 0) return;
    ::fsync(fd);
    ::close(fd);
  }

  String const fileName_, newName_;
  std::vector<Ptr<ArpIntfCollection>> const collections_;
  std::size_t at_ = 0;
  std::optional<Kuv::Walk<IpGenAddr, ArpGenEntry>::Iterator> entry_;  // the next one to write
  String start_ = "Version 3.0\n";
  int fd_ = -1;
};

ArpFileLogger::ArpFileLogger(String fileName, Ptr<Kuv::Clock const> clock)
    : fileName_(std::move(fileName)), next_(std::move(clock)) {
  watch(&next_, &Kuv::Alarm::due, &ArpFileLogger::handleSlice);
}
ArpFileLogger::~ArpFileLogger() = default;

void ArpFileLogger::logArpCollection(bool) {
  std::vector<Ptr<ArpIntfCollection>> collections;
  for (auto const& [id, collection] : arpCollection()) collections.push_back(collection);
  run_ = nullptr;  // first, since both write beside the same file
  run_ = std::make_unique<Run>(fileName_, std::move(collections));
  next_.timeMinIs(0);
}

void ArpFileLogger::handleSlice() {
  try {
    if (run_->slice()) return next_.timeMinIs(0);
  } catch (Kuv::Errno const& failure) {
    bool const noDirectory = failure.error == ENOENT;  // a plain machine has none for the cache files
    TRACE(noDirectory ? 1 : 0, "{} is not written: {}", fileName_, failure.what());
  }
  // Ends the run before the callback, so that handleLoggingComplete may call logArpCollection
  // without losing the new run. After a failure this also deletes the unfinished new file.
  run_ = nullptr;
  handleLoggingComplete();
}

}  // namespace Arp
