#include "Model/ArpFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "Quarm/BlockFile.h"

namespace Arp {

Ptr<File::Entry> File::Config::fileEntryIs(String const& name, Mode mode, Kuv::Seconds timeout) {
  auto entry = fileEntry(name);
  if (entry && entry->fileMode() == mode && entry->timeout() == timeout) return entry;
  entry = Pelmo::make<Entry>();
  entry->fileModeIs(mode);
  entry->timeoutIs(timeout);
  fileEntryIs(name, entry);
  return entry;
}

// Writes the file once. Deletes the new file if it ends before the new file has replaced the old one.
class ArpFileLogger::Run {
 public:
  Run(String const& fileName, std::vector<Ptr<ArpIntfCollection>> collections)
      : fileName_(fileName), newName_(fileName + ".new"), collections_(std::move(collections)) {}
  Run(Run const&) = delete;
  ~Run() {
    if (file_) ::unlink(newName_.c_str());
  }

  bool slice() {  // false: the file is complete. Throws Kuv::Errno
    if (!file_) open();
    String text;
    text.swap(versionLine_);
    bool const more = collect(text);
    for (std::string_view rest = text; !rest.empty();) {
      rest.remove_prefix(must(::write(file_.get(), rest.data(), rest.size()), "write"));
    }
    // Lets the disk write this slice while the next one is being made, so that the final fdatasync doesn't take long.
    must(::sync_file_range(file_.get(), 0, 0, SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE), "sync_file_range");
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
    if (::lstat(fileName_.c_str(), &old) == 0 && !S_ISREG(old.st_mode)) throw Kuv::Errno(EINVAL, "lstat");
    ::unlink(newName_.c_str());
    int const file = ::open(newName_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    file_ = Pelmo::Descriptor(must(file, "open"));
  }

  bool collect(String& text) {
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
    must(::fdatasync(file_.get()), "fdatasync");
    must(::rename(newName_.c_str(), fileName_.c_str()), "rename");
    file_ = Pelmo::Descriptor();
    auto const path = std::filesystem::path(fileName_).parent_path();
    Pelmo::Descriptor const directory(::open(path.empty() ? "." : path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ::fsync(directory.get());
  }

  String const fileName_, newName_;
  std::vector<Ptr<ArpIntfCollection>> const collections_;
  std::size_t at_ = 0;
  std::optional<Kuv::Walk<IpGenAddr, ArpGenEntry>::Iterator> entry_;  // the next one to write
  String versionLine_ = "Version 3.0\n";
  Pelmo::Descriptor file_;  // the new file
};

ArpFileLogger::ArpFileLogger(String fileName, Ptr<Kuv::Clock const> clock)
    : fileName_(std::move(fileName)), next_(std::move(clock)) {
  watch(&next_, &Kuv::Alarm::due, &ArpFileLogger::handleSlice);
}
ArpFileLogger::~ArpFileLogger() = default;

void ArpFileLogger::logArpCollection(bool) {
  std::vector<Ptr<ArpIntfCollection>> collections;
  for (auto const& [id, collection] : arpCollection()) collections.push_back(collection);
  run_ = nullptr;  // ends first, because both runs use the same name for the new file
  run_ = std::make_unique<Run>(fileName_, std::move(collections));
  next_.timeMinIs(0);
}

void ArpFileLogger::handleSlice() {
  try {
    if (run_->slice()) return next_.timeMinIs(0);
  } catch (Kuv::Errno const& failure) {
    bool const noDirectory = failure.error == ENOENT;  // normal on a plain Linux machine
    TRACE(noDirectory ? 1 : 0, "{} is not written: {}", fileName_, failure.what());
  }
  run_ = nullptr;
  handleLoggingComplete();
}

}  // namespace Arp
