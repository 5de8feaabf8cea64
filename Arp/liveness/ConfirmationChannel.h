// Asks the kernel of a VRF when it last heard of the neighbours of one family.
//
// Whatever neighbour a query names, the kernel answers with all of the family. So there is one query for all that are
// due: the first one makes it, it leaves a second later, and who comes due meanwhile, on any interface, waits for the
// same answers. While they are read the next query is made, since the answer of who comes due then may have passed.
//
// The answers are read in runs, so that the loop goes on however many VRFs have some.
//
// A query that fails leaves again a second later, on a new socket. Until its answers have been read to the end nobody
// who waits for them is given up.
#pragma once

#include "Kovkit/Run.h"
#include "Kuv/StateMachine.h"
#include "Model/Interface.h"

struct nlmsghdr;

namespace ArpMonitor {
using namespace Model;
using Kuv::Seconds;
class ArpMonitorSm;

class ConfirmationChannel : public Kuv::StateMachine {
 public:
  struct Inputs {
    AddressFamily af;
    ArpMonitorSm* parent;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ConfirmationChannel(Inputs inputs);

  // Gives the number of the query that will tell of this neighbour and all others.
  U64 ask(IpGenAddr const& addr, IntfId intfId);

  // One datagram of the kernel's. Gives the error that it tells of, or 0; what is cut short is passed over.
  int read(void const* datagram, std::size_t size);

  bool busy() const { return busy_ != 0; }  // answers are being read
  KUV_ATTRIBUTE(U32, netlinkMsgSent)
  KUV_ATTRIBUTE(U32, netlinkNeighMsgRead)  // datagrams
  KUV_ATTRIBUTE(U32, failures)             // since the last answers
  Seconds maxProcessTime = 0.1;

 private:
  void handleDestruction() override { close(); }
  void handleTime();
  void handleReadable();
  void readAnswers();
  void handleNeighborMessage(nlmsghdr const* message);
  void send();  // throws Kuv::Errno, as does open
  void open();
  void close();
  void fail(Kuv::Errno const& failure);

  KUV_CHILD(Kuv::FileDescriptor, netlinkNeighFd)
  Kuv::Alarm leaves_;
  Kovkit::Run reading_;
  IpGenAddr addr_;  // whom the next query names
  IntfId intfId_;
  U64 next_ = 1;        // its number
  bool asked_ = false;  // somebody waits for it
  U64 busy_ = 0;        // the query whose answers are being read
};

}  // namespace ArpMonitor
