// Sockets in other network namespaces.
//
// Each VRF has a namespace of its own, and a socket belongs to the one in which it was opened, for as long as it lives.
// So the thread enters a namespace, opens a socket there, and comes back. A name is a file in /run/netns, as `ip netns`
// makes it; "default" is the namespace that the process was started in.
//
// Two errors mean that a namespace is not there yet: 2, no such name, and 22, which every creation passes through for
// about a millisecond. 22 also answers what can be no name: an empty one, ".", "..", and one with a slash.
#pragma once

#include "Kovnet/Types.h"
#include "Pelmo/Descriptor.h"

namespace Kovnet {

inline constexpr char const* DEFAULT_NS = "default";

// Moves the thread for good: 0, or -1 with errno and the thread not moved. Prefer InNetNs.
int setNsByName(char const* name);

// The thread is in a namespace while this lives. errno survives the way back; without a way back the process ends,
// since all that it did from then on would hit the wrong network.
class InNetNs {
 public:
  explicit InNetNs(char const* name);
  InNetNs(InNetNs const&) = delete;
  ~InNetNs();
  explicit operator bool() const { return inside_; }  // false, with errno: not moved

 private:
  bool const inside_;
};

// Tells a namespace from a later one of the same name, as long as a socket is open in it; 0: there is none of that
// name.
U64 namespaceId(char const* name);

using Pelmo::Descriptor;

// A descriptor, closed when another program is run; or -1 with errno.
int socketAt(int domain, int type, int protocol, char const* ns);

struct netlinkHandle {
  int fd;  // -1 after a failure: callers close it without a look at the result
};
// A socket to the kernel's network configuration. groups: the changes that it hears of; receiveBuffer: bytes, 0 for the
// usual. 0, or -1 with errno.
int createNetlinkSocket(netlinkHandle& handle, U32 groups, char const* ns, int type, bool closeOnExec,
                        U32 receiveBuffer);

}  // namespace Kovnet
