// What the kernel knows of a namespace: its links, their addresses, and their neighbours.
//
// A pass reports everything; after it come the changes, in order. Losing some is normal, since a device with 100,000
// neighbours that goes down overflows any buffer. So the kernel's queue is emptied unread then, and there is another
// pass: what it does not report is gone. Changes are queued from before a pass begins and applied after it; one during
// the pass may thus be seen twice and is never missed.
//
// A neighbour is held while the kernel can send to it: with a MAC, and not FAILED, INCOMPLETE or of a multicast
// address. Proxy entries and what bridges announce through the same groups (their ports, their MACs) do not count.
#pragma once

#include "Kovnet/NetNs.h"

struct nlmsghdr;

namespace Kovnet {

struct KernelLink {
  U32 ifIndex = 0;
  String deviceName;
  U32 flags = 0;
  EthAddr mac;
};
struct KernelAddress {
  U32 ifIndex = 0;
  IpGenAddrWithMask addr;
  U32 flags = 0;
};
struct KernelNeighbor {
  U32 ifIndex = 0;
  IpGenAddr addr;
  EthAddr mac;
  bool isStatic = false;
};

class KernelFeed {
 public:
  struct Sink {
    virtual void passBegins() = 0;
    virtual void passEnds() = 0;  // what has not been reported present since the beginning is gone
    virtual void link(KernelLink const& link, bool present) = 0;
    virtual void address(KernelAddress const& address, bool present) = 0;
    virtual void neighbor(KernelNeighbor const& neighbor, bool present) = 0;

   protected:
    ~Sink() = default;
  };

  // Makes the first pass. Throws Kuv::Errno.
  KernelFeed(NamespaceName const& ns, Sink& sink, int receiveBuffer = 16 << 20);

  int descriptor() const { return events_.get(); }  // the loop watches it,
  void readable();                                  // and calls this

 private:
  void pass();
  bool dump(U16 type);  // false: there were changes meanwhile, and it may have missed something
  void message(nlmsghdr const* message);
  void link(nlmsghdr const* message);
  void address(nlmsghdr const* message);
  void neighbor(nlmsghdr const* message);

  Sink& sink_;
  Descriptor events_, queries_;
  std::vector<char> buffer_;
  bool complete_ = false;
};

}  // namespace Kovnet
