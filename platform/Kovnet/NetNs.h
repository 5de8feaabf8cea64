// Opens sockets in other network namespaces.
//
// Each VRF has its own namespace. A socket always stays in the namespace in which it was opened. So the thread enters
// the namespace, opens the socket, and returns. Names are those of `ip netns`, which creates a file in /run/netns for
// each namespace; "default" is the namespace in which the process was started.
//
// Two errors mean that a namespace does not exist yet: ENOENT (2) if there is no such name, and EINVAL (22) while the
// namespace is being created, which takes about a millisecond. EINVAL is also the result for invalid names: an empty
// one, ".", "..", and names that contain a slash.
#pragma once

#include "Kovnet/Types.h"
#include "Pelmo/Descriptor.h"

namespace Kovnet {

inline constexpr char const* DEFAULT_NS = "default";

// Moves the thread to a namespace, where it stays. Returns 0, or -1 with errno if the thread was not moved. Prefer
// InNetNs.
int setNsByName(char const* name);

// Keeps the thread in a namespace for as long as this object exists. The destructor returns the thread to "default",
// not to the previous namespace, so do not nest these objects. It does not change errno. If the thread cannot return,
// the process is aborted, because everything that it did from then on would affect the wrong network.
class InNetNs {
 public:
  explicit InNetNs(char const* name);
  InNetNs(InNetNs const&) = delete;
  ~InNetNs();
  explicit operator bool() const { return inside_; }  // false, with errno: the thread was not moved

 private:
  bool const inside_;
};

// Returns the id of a namespace, or 0 if there is none with this name. While a socket is open in a namespace, no later
// namespace of the same name gets the same id.
U64 namespaceId(char const* name);

using Pelmo::Descriptor;

// Opens a socket in a namespace. Returns its descriptor, which is closed when the process executes another program, or
// -1 with errno.
int socketAt(int domain, int type, int protocol, char const* ns);

struct netlinkHandle {
  int fd;  // -1 after a failure, because callers close it without checking the result
};
// Opens a socket to the kernel's network configuration. groups: the changes that the kernel reports to it.
// receiveBuffer: the size of its buffer in bytes, or 0 for the default size. Returns 0, or -1 with errno.
int createNetlinkSocket(netlinkHandle& handle, U32 groups, char const* ns, int type, bool closeOnExec,
                        U32 receiveBuffer);

}  // namespace Kovnet
