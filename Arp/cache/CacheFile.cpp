#include "Arp/cache/CacheFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cstring>

#include "Pelmo/Descriptor.h"

namespace ArpRestore {
using Kovnet::EthAddr, Kovnet::IntfId, Kovnet::IpGenAddr, Pelmo::String;

namespace {
std::FILE* openRegular(String const& path) {
  Pelmo::Descriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  struct stat found {};
  if (!file || ::fstat(file.get(), &found) != 0) throw Kuv::Errno(errno, "open");
  if (!S_ISREG(found.st_mode)) throw Kuv::Errno(EINVAL, "no regular file");
  auto* const stream = ::fdopen(file.get(), "r");
  if (!stream) throw Kuv::Errno(errno, "fdopen");
  file.release();
  return stream;
}

// Takes the next word from the rest of a line. Words are separated by spaces.
std::string_view word(std::string_view& rest) {
  rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
  auto const found = rest.substr(0, rest.find(' '));
  rest.remove_prefix(found.size());
  return found;
}
}  // namespace

CacheFile::CacheFile(String const& path) : path_(path), file_(openRegular(path), &std::fclose) {}

CacheFile::Line CacheFile::read(Neighbor& neighbor) {
  char buffer[128];
  ++line_;
  if (!std::fgets(buffer, sizeof buffer, file_.get())) {
    if (std::ferror(file_.get())) TRACE(0, "{}, line {}: {}", path_, line_, strerror(errno));
    return Line::end;
  }
  if (Kuv::System::currentTime() >= deadline_) {
    TRACE(0, "{}, line {}: Parsing file is taking more time than expected. Exiting.", path_, line_);
    return Line::end;
  }
  if (line_ > mostLines) {
    TRACE(0, "{}, line {}: the file is too long. Exiting.", path_, line_);
    return Line::end;
  }
  std::string_view rest(buffer);
  if (rest.ends_with('\n')) rest.remove_suffix(1);
  if (rest.starts_with('#')) return Line::other;
  auto const intf = word(rest);
  if (intf == "Version" && !rest.empty()) {
    auto const version = rest.substr(1);
    if (version == "3.0" || version == "2.0") return Line::other;
    TRACE(0, "{}, line {}: File version mismatch detected. Expected 3.0, got {}. Skipping restore.", path_, line_,
          version);
    return Line::end;
  }
  auto const addr = word(rest), mac = word(rest);
  if (addr.empty()) {
    TRACE(0, "{}, line {}: Failed to parse line. Exiting.", path_, line_);
    return Line::end;
  }
  auto const intfId = IntfId::fromText(intf);
  auto const address = IpGenAddr::fromText(addr);
  EthAddr const ethAddr(mac);
  if (!intfId || !address || !address->isUnicast() || address->isLoopback() || ethAddr.isGroup()) {
    TRACE(1, "Skipping {}, {}, {}: no neighbor", intf, addr, mac);
    return Line::other;
  }
  neighbor = {*intfId, *address, ethAddr};
  TRACE(2, "Entry: {}, {}, {}", intf, addr, neighbor.mac);
  return Line::neighbor;
}

}  // namespace ArpRestore
