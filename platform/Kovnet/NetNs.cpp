#include "Kovnet/NetNs.h"

#include <fcntl.h>
#include <linux/netlink.h>
#include <sched.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>

namespace Kovnet {
namespace {

int ownNamespace() {
  static int const descriptor = open("/proc/self/ns/net", O_RDONLY | O_CLOEXEC);
  return descriptor;
}

String pathOf(char const* name) { return String("/run/netns/") + name; }

bool isName(std::string_view name) {
  return !name.empty() && name != "." && name != ".." && name.find('/') == name.npos;
}

}  // namespace

int setNsByName(char const* name) {
  int const own = ownNamespace();  // must be opened before the thread moves for the first time
  if (!name || !isName(name)) return errno = EINVAL, -1;
  if (name == std::string_view(DEFAULT_NS)) return setns(own, CLONE_NEWNET);
  Descriptor const file(open(pathOf(name).c_str(), O_RDONLY | O_CLOEXEC));
  return file ? setns(file.get(), CLONE_NEWNET) : -1;
}

U64 namespaceId(char const* name) {
  struct stat own {
  }, found{};
  if (fstat(ownNamespace(), &own) != 0) return 0;
  if (name == std::string_view(DEFAULT_NS)) return own.st_ino;
  if (!isName(name) || stat(pathOf(name).c_str(), &found) != 0) return 0;
  return found.st_dev == own.st_dev ? found.st_ino : 0;  // otherwise, the file exists, but not yet the namespace
}

InNetNs::InNetNs(char const* name) : inside_(setNsByName(name) == 0) {}

InNetNs::~InNetNs() {
  int const error = errno;
  if (inside_ && setNsByName(DEFAULT_NS) != 0) {
    std::perror("cannot return from another network namespace to the agent's own");
    std::abort();
  }
  errno = error;
}

int socketAt(int domain, int type, int protocol, char const* ns) {
  InNetNs const inside(ns);
  return inside ? socket(domain, type | SOCK_CLOEXEC, protocol) : -1;
}

int createNetlinkSocket(netlinkHandle& handle, U32 groups, char const* ns, int type, bool closeOnExec,
                        U32 receiveBuffer) {
  handle.fd = -1;
  Descriptor opened(socketAt(AF_NETLINK, type, NETLINK_ROUTE, ns));
  if (!opened) return -1;
  if (!closeOnExec && fcntl(opened.get(), F_SETFD, 0) != 0) return -1;
  if (receiveBuffer > 0) {
    int const bytes = receiveBuffer;
    if (setsockopt(opened.get(), SOL_SOCKET, SO_RCVBUFFORCE, &bytes, sizeof bytes) != 0) {
      setsockopt(opened.get(), SOL_SOCKET, SO_RCVBUF, &bytes, sizeof bytes);  // up to the system's limit
    }
  }
  sockaddr_nl const address{.nl_family = AF_NETLINK, .nl_pad = 0, .nl_pid = 0, .nl_groups = groups};
  if (bind(opened.get(), reinterpret_cast<sockaddr const*>(&address), sizeof address) != 0) return -1;
  handle.fd = opened.release();
  return 0;
}

}  // namespace Kovnet
