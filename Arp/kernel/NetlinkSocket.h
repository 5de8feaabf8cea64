// The netlink socket of a VRF. The VRF's state machines use it for the kernel's neighbours in the VRF's namespace.
//
// An open socket keeps a deleted namespace alive, with all its devices. So the VRF's root opens the socket when the
// kernel reports the namespace, and closes it as soon as the namespace is gone, even if state machines still use it.
// Call fd() at each use instead of storing its result: once the socket is closed, its number may belong to the socket
// of another VRF. Code that has passed the number on must watch fdChanged, which is notified before the socket closes.
#pragma once

#include "Kovnet/NetNs.h"
#include "Kuv/Entity.h"

namespace Arp {

class NetlinkSocket : public Kuv::Entity {
 public:
  int fd() const { return fd_.get(); }  // -1: closed
  Kuv::Signal<int const&> const& fdChanged() const { return fd_.changed; }

  void open(Kovnet::NamespaceName const& ns);  // does nothing if it is open; throws if the namespace doesn't exist
  void close();

 private:
  void handleDestruction() override { close(); }
  Kovnet::Descriptor socket_;
  KUV_DECLARED(fd)
  Kuv::Attribute<int> fd_{-1};
};

}  // namespace Arp
