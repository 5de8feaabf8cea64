// What the kernel knows of a namespace: its links, their addresses, and their neighbours.
//
// A pass reports everything; after it come the changes, in order. Losing some is normal, since a device with 100,000
// neighbours that goes down overflows any buffer. So the kernel's queue is emptied unread then, and there is another
// pass: what it does not report is gone. Changes are queued from before a pass begins and applied after it; one during
// the pass may thus be seen twice and is never missed.
//
// A pass is read part by part, and its reader does other work in between. It lets the changes wait until it has taken
// in the pass as a whole.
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
    virtual void passBegins() = 0;  // readPass() is to be called until it is complete, and readable() only then
    virtual void link(KernelLink const& link, bool present) = 0;
    virtual void address(KernelAddress const& address, bool present) = 0;
    virtual void neighbor(KernelNeighbor const& neighbor, bool present) = 0;

   protected:
    ~Sink() = default;
  };

  // Begins the first pass. Throws Kuv::Errno.
  KernelFeed(NamespaceName const& ns, Sink& sink, int receiveBuffer = 16 << 20);

  int descriptor() const { return events_.get(); }  // the loop watches it,
  void readable();                                  // and calls this
  void pass();                                      // begins another one
  bool readPass();                                  // the next part; false: it is complete. Throws Kuv::Errno
  void readNeighborsAgain() { kind_ = 2; }          // of a complete pass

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
  bool stale_ = false;      // events from before the pass are still there
  unsigned kind_ = 0;       // of what the pass reads: links, addresses, neighbours
  bool requested_ = false;  // and the answer is not complete
  bool whole_ = false;      // nothing has changed since
};

}  // namespace Kovnet
