#include "Arp/kernel/NetlinkSocket.h"

#include <sys/socket.h>

#include "Brisktrace/Trace.h"

namespace Arp {

void NetlinkSocket::open(Kovnet::NamespaceName const& ns) {
  if (socket_) return;
  Kovnet::netlinkHandle handle{};
  if (Kovnet::createNetlinkSocket(handle, 0, ns.c_str(), SOCK_DGRAM, true, 0) < 0)
    throw Kuv::Errno(errno, "createNetlinkSocket in " + ns);
  socket_ = Kovnet::Descriptor(handle.fd);
  TRACE(2, "netlink socket {} in namespace {}", handle.fd, ns);
  fd_.set(handle.fd);
}

void NetlinkSocket::close() {
  if (!socket_) return;
  TRACE(2, "closing netlink socket {}", fd());
  fd_.set(-1);
  socket_ = {};
}

}  // namespace Arp
