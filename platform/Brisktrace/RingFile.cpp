#include "Brisktrace/RingFile.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <link.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <map>
#include <set>

#include "Kuv/Value.h"

namespace Brisktrace {

using Pelmo::String;
using Ring = TraceHandle::Ring;
using Address = std::uint64_t;

namespace {

constexpr std::size_t levels = std::tuple_size_v<SizeSpec>;

// The program or one of its libraries, as it is loaded.
struct Module {
  Address begin = 0, end = 0;
  std::array<char, 24> build{};  // the build id; any change of the file changes it
};

struct Header {
  static constexpr std::array<char, 16> ringFile{"neighbour ring1"};
  std::array<char, 16> kind = ringFile;
  std::uint64_t modules = 0;  // how many of them follow the header
  std::array<Ring, levels> rings{};
};

// The values of the message follow the record: for each one, the address of its ArgumentType and the bytes that are
// stored for it, padded to whole words. A text begins with its length.
struct Record {
  std::uint64_t size;
  std::uint64_t time;  // nanoseconds
  char const *file, *function, *className, *text;
  std::int64_t line;
};
constexpr std::size_t word = 8, longest = 1024;  // the longest record fits into the smallest ring
constexpr std::size_t inWords(std::size_t size) { return (size + word - 1) / word * word; }

struct Loaded {
  std::vector<Module> modules;
  std::vector<Module> constants;  // their read-only parts
};

std::array<char, 24> buildOf(dl_phdr_info const& info, ElfW(Phdr) const& notes) {
  std::array<char, 24> build{};
  auto const* at = reinterpret_cast<char const*>(info.dlpi_addr + notes.p_vaddr);
  auto const* const end = at + notes.p_memsz;
  auto const padded = [](std::size_t size) { return (size + 3) / 4 * 4; };
  while (at + sizeof(ElfW(Nhdr)) <= end) {
    auto const& note = *reinterpret_cast<ElfW(Nhdr) const*>(at);
    auto const* const content = at + sizeof note + padded(note.n_namesz);
    if (note.n_type == NT_GNU_BUILD_ID) std::memcpy(build.data(), content, std::min<std::size_t>(note.n_descsz, 24));
    at = content + padded(note.n_descsz);
  }
  return build;
}

int addModule(dl_phdr_info* info, std::size_t, void* to) {
  auto& loaded = *static_cast<Loaded*>(to);
  Module module{~Address(), 0, {}};
  for (auto const* part = info->dlpi_phdr; part != info->dlpi_phdr + info->dlpi_phnum; ++part) {
    auto const begin = info->dlpi_addr + part->p_vaddr, end = begin + part->p_memsz;
    if (part->p_type == PT_LOAD) {
      module.begin = std::min(module.begin, begin);
      module.end = std::max(module.end, end);
    }
    if (part->p_type == PT_GNU_RELRO || (part->p_type == PT_LOAD && !(part->p_flags & PF_W)))
      loaded.constants.push_back({begin, end});
    if (part->p_type == PT_NOTE && module.build[0] == 0) module.build = buildOf(*info, *part);
  }
  bool const ofKernel = info->dlpi_name[0] != 0 && !std::strchr(info->dlpi_name, '/');
  if (!ofKernel) loaded.modules.push_back(module);
  return 0;
}

Loaded loaded() {
  Loaded all;
  dl_iterate_phdr(&addModule, &all);
  return all;
}

constexpr char const* earlier = ".old";  // added to the name of an earlier run's file

// --- removing

// Whether this is a ring file of this user that no process is writing any more.
bool isLeftBehind(std::filesystem::path const& path) {
  Pelmo::Descriptor const file(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  struct stat status {};
  decltype(Header::kind) kind{};
  return fstat(file.get(), &status) == 0 && status.st_uid == geteuid() &&
         pread(file.get(), &kind, sizeof kind, 0) == sizeof kind && kind == Header::ringFile &&
         flock(file.get(), LOCK_SH | LOCK_NB) == 0;
}

// --- writing

// Creates the file. An earlier run may have had the same process id, as is normal in a container. In that case, its
// file is renamed and kept.
Pelmo::Descriptor created(String const& path) {
  std::rename(path.c_str(), (path + earlier).c_str());
  unlink(path.c_str());
  Pelmo::Descriptor file(open(path.c_str(), O_CREAT | O_EXCL | O_RDWR | O_NOFOLLOW | O_CLOEXEC, 0600));
  flock(file.get(), LOCK_EX | LOCK_NB);
  return file;
}

char* mapped(int file, std::size_t size) {
  if (posix_fallocate(file, 0, static_cast<off_t>(size)) != 0) return nullptr;
  void* const place = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  return place == MAP_FAILED ? nullptr : static_cast<char*>(place);
}

struct Length {
  std::uint32_t kept, whole;
};

// A record that is being composed. It ends before the first value for which there is no room.
struct Draft {
  static constexpr std::size_t longestText = 400;
  alignas(word) std::array<char, longest> bytes;
  std::size_t size = 0;

  bool hasRoom(std::size_t count) const { return size + inWords(count) <= longest; }
  void add(void const* from, std::size_t count) {
    std::memcpy(bytes.data() + size, from, count);
    size += inWords(count);
  }
  void add(std::string_view text) {
    auto const room = longest - size - sizeof(Length);
    Length const length{static_cast<std::uint32_t>(std::min({text.size(), longestText, room})),
                        static_cast<std::uint32_t>(text.size())};
    add(&length, sizeof length);
    add(text.data(), length.kept);
  }
  bool add(Pelmo::Argument const& argument) {  // returns false if there is no room
    auto const& type = *argument.type;
    if (!hasRoom(word + std::max(type.size, sizeof(Length)))) return false;
    add(&argument.type, word);
    if (type.size > 0) {
      add(argument.value, type.size);
    } else {
      type.view ? add(type.view(argument.value)) : add(type.text(argument.value));
    }
    return true;
  }
};

// --- reading

struct Message {
  std::uint64_t time;
  String line;
};

class Reader {
 public:
  Reader(String const& path, std::vector<Message>& to) : path_(path), to_(to) {
    struct stat status {};
    bool const opened = fstat(file_.get(), &status) == 0;
    if (!opened) refuse("this file does not exist, or cannot be opened");
    if (status.st_uid != 0 && status.st_uid != geteuid()) refuse("this file belongs to another user");
    Header header;
    get(&header, 1, 0);
    if (header.kind != Header::ringFile || header.modules > 4096) refuse("this is not a ring file");
    there_.resize(header.modules);
    get(there_.data(), there_.size(), sizeof header);
    for (level_ = 0; level_ < static_cast<int>(levels); ++level_) read();
  }

 private:
  [[noreturn]] void refuse(char const* why) const { throw std::invalid_argument(path_ + ": " + why); }

  template <class T> void get(T* to, std::size_t count, Address place) const {
    auto const size = static_cast<ssize_t>(count * sizeof(T));
    if (pread(file_.get(), to, size, static_cast<off_t>(place)) != size) refuse("this is not a ring file");
  }

  Module const* moduleHere(Module const& there) const {
    auto const same = [&](Module const& module) { return module.build == there.build; };
    auto const found = std::find_if(here_.modules.begin(), here_.modules.end(), same);
    return found == here_.modules.end() ? nullptr : &*found;
  }

  // Finds a constant of the writer in this process. The result extends to the end of the read-only part that contains
  // it. It is empty if there is no constant at this address. Only the libraries that contain constants of messages must
  // be the same build. Others may have changed, for example the C library after an update.
  std::string_view constant(void const* there) const {
    auto const at = reinterpret_cast<Address>(there);
    for (auto const& module : there_) {
      if (at < module.begin || at >= module.end) continue;
      auto const* const same = moduleHere(module);
      if (!same) refuse("only the build of the program that wrote this file can read it");
      auto const here = at - module.begin + same->begin;
      for (auto const& [begin, end, build] : here_.constants) {
        if (here >= begin && here < end) return {reinterpret_cast<char const*>(here), end - here};
      }
    }
    return {};
  }
  // A damaged file may contain the address of any read-only byte, even of one between two constants. So these functions
  // are not checked by the address sanitizer.
  [[gnu::no_sanitize_address]] char const* text(char const* there) const {
    // Never removed, because lineOf() remembers functions by the addresses of their texts.
    static auto& texts = *new std::set<String>;
    String text;
    for (char const c : constant(there)) {
      if (c == 0) return texts.insert(text).first->c_str();
      text += c;
    }
    return "?";
  }
  [[gnu::no_sanitize_address]] Pelmo::ArgumentType const* type(void const* there) const {
    auto const found = constant(there);
    if (found.size() < sizeof(Pelmo::ArgumentType) || reinterpret_cast<Address>(found.data()) % word != 0)
      return nullptr;
    auto const* const type = reinterpret_cast<Pelmo::ArgumentType const*>(found.data());
    return type->mark == Pelmo::ArgumentType::marked ? type : nullptr;
  }

  // The file may still be written meanwhile. Records that were overwritten while they were being read are left out.
  void read() {
    auto const place = offsetof(Header, rings) + level_ * sizeof(Ring);
    Ring before, after;
    String bytes;
    int tries = 0;
    do {
      get(&before, 1, place);
      if (before.size == 0) return;
      if (before.size > size_ || before.size % longest != 0 || ++tries > 1000) refuse("this file is damaged");
      bytes.resize(before.size);
      get(bytes.data(), bytes.size(), before.place);
      get(&after, 1, place);
    } while (after.oldest > before.next);
    if (before.next - after.oldest > before.size || after.oldest % word != 0) refuse("this file is damaged");
    for (auto at = after.oldest; at < before.next;) {
      std::uint64_t size = 0;
      std::memcpy(&size, &bytes[at % before.size], word);
      if (size < sizeof(Record) || size > longest || size % word != 0 || at + size > before.next)
        refuse("this file is damaged");
      String bytesOfRecord;
      for (auto i = at; i < at + size; i += word) bytesOfRecord.append(bytes, i % before.size, word);
      addMessage(bytesOfRecord);
      at += size;
    }
  }

  void addMessage(std::string_view rest) {
    auto const record = first<Record>(rest);
    std::vector<String> values;
    while (!rest.empty()) values.push_back(value(rest));
    Pelmo::TraceScope const scope("", record.className ? text(record.className) : nullptr);
    Pelmo::TraceSite const site{
        scope, level_, true, text(record.file), static_cast<int>(record.line), text(record.function)};
    std::vector<Pelmo::Argument> arguments;
    for (auto const& value : values) arguments.push_back(Pelmo::argument(value));
    auto const message = Pelmo::format(text(record.text), arguments.data(), arguments.size());
    to_.push_back({record.time, lineOf(site, record.time, message)});
  }

  // These functions remove the first bytes of the record, and return what they contain.
  std::string_view first(std::string_view& rest, std::size_t count) const {
    if (inWords(count) > rest.size()) refuse("this file is damaged");
    auto const bytes = rest.substr(0, count);
    rest.remove_prefix(inWords(count));
    return bytes;
  }
  template <class T> T first(std::string_view& rest) const {
    T value;
    std::memcpy(&value, first(rest, sizeof value).data(), sizeof value);
    return value;
  }
  String value(std::string_view& rest) const {
    auto const* const type = this->type(first<void const*>(rest));
    if (!type) refuse("this file is damaged");
    if (type->size > 0) {
      alignas(std::max_align_t) std::array<char, longest> value;
      std::memcpy(value.data(), first(rest, type->size).data(), type->size);
      return type->text(value.data());
    }
    auto const length = first<Length>(rest);
    String const text(first(rest, length.kept));
    return length.kept < length.whole ? text + "..." : text;
  }

  String const& path_;
  std::vector<Message>& to_;
  Pelmo::Descriptor const file_{open(path_.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
  std::uint64_t const size_ = lseek(file_.get(), 0, SEEK_END);
  Loaded const here_ = loaded();  // in this process
  std::vector<Module> there_;     // in the process that wrote the file
  int level_ = 0;
};

}  // namespace

TraceHandle::TraceHandle(String const& path, SizeSpec const& sizes) {
  auto const modules = loaded().modules;
  Header header{.modules = modules.size()};
  std::uint64_t end = sizeof header + modules.size() * sizeof(Module);
  for (std::size_t level = 0; level < levels; ++level) {
    header.rings[level] = {.place = end, .size = sizes[level] * 1024UL, .oldest = 0, .next = 0};
    end += header.rings[level].size;
  }
  lock_ = created(path);
  file_ = mapped(lock_.get(), end);
  if (!file_) return;
  std::memcpy(file_ + sizeof header, modules.data(), modules.size() * sizeof(Module));
  std::memcpy(file_, &header, sizeof header);
  rings_ = reinterpret_cast<Header*>(file_)->rings.data();
}

bool TraceHandle::keeps(int level) const {
  return rings_ && level >= 0 && level < static_cast<int>(levels) && rings_[level].size > 0;
}

void TraceHandle::write(Pelmo::TraceSite const& site, std::uint64_t time, std::string_view text,
                        Pelmo::Argument const* arguments, std::size_t count) {
  Draft draft;
  draft.size = sizeof(Record);
  for (auto const* argument = arguments; argument != arguments + count; ++argument) {
    if (!draft.add(*argument)) break;
  }
  Record const record{draft.size, time, site.file, site.function, site.scope.className, text.data(), site.line};
  std::memcpy(draft.bytes.data(), &record, sizeof record);

  auto& ring = rings_[site.level];
  auto* const begin = file_ + ring.place;
  auto const size = ring.size, next = ring.next;
  auto oldest = ring.oldest;
  while (next + draft.size - oldest > size) oldest += reinterpret_cast<Record const*>(begin + oldest % size)->size;
  std::atomic_ref(ring.oldest).store(oldest, std::memory_order_relaxed);
  std::atomic_thread_fence(std::memory_order_release);
  auto const at = next % size, first = std::min(draft.size, size - at);
  std::memcpy(begin + at, draft.bytes.data(), first);
  std::memcpy(begin, draft.bytes.data() + first, draft.size - first);
  std::atomic_ref(ring.next).store(next + draft.size, std::memory_order_release);
}

void removeOldFiles(String const& directory, String const& name) {
  constexpr std::size_t kept = 3;
  auto const number = name.find("%d");
  auto const begin = name.substr(0, number), end = name.substr(number + 2);
  std::multimap<std::filesystem::file_time_type, std::filesystem::path> old;
  std::error_code error;
  for (std::filesystem::directory_iterator next(directory, error), none; next != none; next.increment(error)) {
    String const found = next->path().filename();
    auto const behind = std::min(found.find_first_not_of("0123456789", number), found.size());
    auto const rest = found.substr(behind);
    if (found.starts_with(begin) && behind > number && (rest == end || rest == end + earlier) &&
        isLeftBehind(next->path()))
      old.emplace(next->last_write_time(error), next->path());
  }
  for (; old.size() > kept; old.erase(old.begin())) std::filesystem::remove(old.begin()->second, error);
}

std::vector<String> linesOf(std::vector<String> const& paths) {
  std::vector<Message> messages;
  for (auto const& path : paths) Reader(path, messages);
  std::stable_sort(messages.begin(), messages.end(), [](auto const& a, auto const& b) { return a.time < b.time; });
  std::vector<String> lines;
  for (auto& message : messages) lines.push_back(std::move(message.line));
  return lines;
}

}  // namespace Brisktrace
