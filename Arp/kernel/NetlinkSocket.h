// The socket through which a VRF's machines speak to the kernel of its namespace.
//
// An open socket keeps a deleted namespace alive, with all its ports. So the VRF's root opens it while the kernel tells
// of the namespace, and closes it when it does not any more, whoever still works there. Ask for the number at each use:
// one that was kept may be another VRF's socket a moment later. Who has handed it on hears fdChanged before the socket
// closes.
#pragma once

#include "Kovnet/NetNs.h"
#include "Kuv/Entity.h"

namespace Arp {

class NetlinkSocket : public Kuv::Entity {
 public:
  int fd() const { return fd_.get(); }  // -1: closed
  Kuv::Signal<int const&> const& fdChanged() const { return fd_.changed; }

  void open(Kovnet::NamespaceName const& ns);  // what is open stays; throws when there is no such namespace
  void close();

 private:
  void handleDestruction() override { close(); }
  Kovnet::Descriptor socket_;
  KUV_DECLARED(fd)
  Kuv::Attribute<int> fd_{-1};
};

}  // namespace Arp
