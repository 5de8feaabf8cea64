// Asks the kernel of a VRF when it last confirmed the neighbours of one address family.
//
// The kernel answers each query with all neighbours of the family, not only with the one that the query names. So one
// query serves all neighbours that are due. The first of them creates the query, which is sent a second later.
// Neighbours that become due before that, on any interface, wait for the same answers. A neighbour that becomes due
// while the answers are being read waits for the next query, because its own answer may already have been read.
//
// The answers are read in slices, so that they never block the event loop, however many VRFs receive some.
//
// If a query fails, it is sent again a second later, on a new socket. A neighbour that waits for a query is neither
// probed nor deleted until its own answer, or the end of all answers, has been read.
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

  // Requests an answer for this neighbour, and returns the number of the query that will bring it.
  U64 request(IpGenAddr const& addr, IntfId intfId);

  // Handles one datagram of the kernel. Returns the error number that it contains, or 0. Truncated messages are
  // skipped.
  int read(void const* datagram, std::size_t size);

  bool busy() const { return busy_ != 0; }  // a query has been sent, and not all answers have been read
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
  Kuv::Alarm nextSend_;
  Kovkit::Run reading_;
  IpGenAddr addr_;  // the neighbour that the next query names
  IntfId intfId_;
  U64 next_ = 1;         // the number of the next query
  bool wanted_ = false;  // a neighbour waits for the next query
  U64 busy_ = 0;         // the query whose answers are awaited or being read; 0: none
};

}  // namespace ArpMonitor
