// Reports the kernel's links, addresses and neighbours in a namespace, and all their changes.
//
// A pass reports everything that exists. After the pass, changes are reported in order. Some may be lost, which is
// normal: a device with 100,000 neighbours that goes down overflows any buffer. Then the kernel's queue is discarded,
// and another pass begins. Links and addresses that this pass does not report no longer exist. The kernel may skip
// neighbours, so missing ones must be read a second time (readNeighborsAgain). Changes are queued from before a pass
// begins, and reported after it. So a change during the pass may be reported twice, but is never missed.
//
// A pass is read in parts, so that the event loop can do other work in between. The reader must not read any changes
// until it has processed the whole pass.
//
// A neighbour is reported as present while the kernel can send to it: it has a MAC, and its state is not FAILED,
// INCOMPLETE or NOARP (the state of multicast addresses). Proxy entries are ignored, and so are the ports and MACs that
// bridges report in the same netlink groups.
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
    virtual void passBegins() = 0;  // call readPass() until the pass is complete, and readChanges() only after that
    virtual void link(KernelLink const& link, bool present) = 0;
    virtual void address(KernelAddress const& address, bool present) = 0;
    virtual void neighbor(KernelNeighbor const& neighbor, bool present) = 0;

   protected:
    ~Sink() = default;
  };

  // Begins the first pass. Throws Kuv::Errno.
  KernelFeed(NamespaceName const& ns, Sink& sink, int receiveBuffer = 16 << 20);

  int descriptor() const { return events_.get(); }  // watched by the event loop,
  void readChanges();                               // which calls this
  void beginPass();                                 // begins another pass
  bool readPass();                                  // reads a part; false: the pass is complete. Throws Kuv::Errno
  void readNeighborsAgain() { kind_ = 2; }          // only after a complete pass

 private:
  void dropStale();
  void request();
  void message(nlmsghdr const* message);
  void link(nlmsghdr const* message);
  void address(nlmsghdr const* message);
  void neighbor(nlmsghdr const* message);

  Sink& sink_;
  Descriptor events_, queries_;
  std::vector<char> buffer_;
  bool stale_ = false;      // events from before the pass are still queued
  unsigned kind_ = 0;       // what the pass reads now: 0 links, 1 addresses, 2 neighbours
  bool requested_ = false;  // the kernel has not sent its whole answer yet
  bool whole_ = false;      // nothing has changed since the request
};

}  // namespace Kovnet
