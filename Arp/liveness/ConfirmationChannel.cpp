/*
 * Runs one netlink query at a time and reports its answers to the parent. A request sets wanted_
 * and an alarm; when it is due, handleTime opens the socket if necessary, sends the query and
 * moves its number to busy_. Readable data starts slices of readAnswers, which pass usable
 * neighbours to the parent and finally tell it that the query is answered. A failed query, like a
 * change of the parent's netlink socket, goes through close, which turns an unanswered query back
 * into a wanted one.
 */
#include "Arp/liveness/ConfirmationChannel.h"

#include <linux/neighbour.h>
#include <linux/rtnetlink.h>
#include <unistd.h>

#include <cstdlib>

#include "Arp/liveness/ArpMonitorSm.h"
#include "Arp/liveness/MonitorTrace.h"
#include "Kovnet/Netlink.h"

namespace ArpMonitor {

namespace {
// Lets neighbours that are due at nearly the same time share a query, and also spaces the retries.
constexpr Seconds sendDelay = 1;

U32 receiveBufferSize() {
  // The result is 0 for an unset variable as well as for text that doesn't begin with a number.
  auto const* const wanted = std::getenv("KNIM_RCVBUFSIZE");
  return wanted ? U32(std::strtoul(wanted, nullptr, 10)) : 0;
}

struct Query {
  nlmsghdr header{};
  ndmsg neighbor{};
  nlattr destination{};
  U8 address[16]{};
};
}  // namespace

ConfirmationChannel::ConfirmationChannel(Inputs inputs)
    : in(std::move(inputs)), nextSend_(Kuv::activityManager().clock()), reading_(Kuv::activityManager().clock()) {
  watch(&nextSend_, &Kuv::Alarm::due, &ConfirmationChannel::handleTime);
  netlinkNeighFdIs({in.af == Kovnet::ipv4() ? "netlink" : "ip6 netlink"});
  watch(netlinkNeighFd(), &Kuv::FileDescriptor::readable, &ConfirmationChannel::handleReadable);
  watch(&reading_, &Kovkit::Run::due, &ConfirmationChannel::readAnswers);
  // An open socket would keep the VRF's namespace alive after its deletion.
  watch(in.parent->in.neighborDel.netlinkSocket, &Arp::NetlinkSocket::fdChanged, [this] { close(); });
}

// ---- The query

U64 ConfirmationChannel::request(IpGenAddr const& addr, IntfId intfId) {
  // Later requests only join: with next_ at 1 they all return 1, and once query 1 is sent, new
  // ones return 2.
  if (!wanted_) {
    wanted_ = true;
    addr_ = addr;
    intfId_ = intfId;
    nextSend_.timeMinIs(Kuv::System::currentTime() + sendDelay);
  }
  return next_;
}

void ConfirmationChannel::handleTime() {
  if (busy_ != 0 || !wanted_) return;                       // the next query is sent after the current answers
  if (in.parent->in.neighborDel.netlinkSocket->fd() < 0) {  // the namespace doesn't exist at the moment
    return nextSend_.timeMinIs(Kuv::System::currentTime() + sendDelay);
  }
  try {
    open();
    send();
  } catch (Kuv::Errno const& failure) {
    fail(failure);
  }
}

void ConfirmationChannel::open() {
  if (netlinkNeighFd()->descriptor() >= 0) return;
  Kovnet::netlinkHandle handle;
  if (Kovnet::createNetlinkSocket(handle, 0, in.parent->in.netNs.c_str(), SOCK_DGRAM, true, receiveBufferSize()) != 0)
    throw Kuv::Errno(errno, "socket");
  netlinkNeighFd()->descriptorIs(handle.fd);
  netlinkNeighFd()->nonBlockingIs(true);
}

void ConfirmationChannel::send() {
  auto const ifIndex = in.parent->in.neighborDel.deviceIntfStatusDir->intfStatusAndDeviceName(intfId_).ifIndex;
  U32 const length = addr_.width() / 8;
  Query query;
  // Only the used part of address is sent: 48 - 16 + 4 = 36 bytes for IPv4, and all 48 for IPv6.
  query.header = {.nlmsg_len = U32(sizeof query - sizeof query.address + length),
                  .nlmsg_type = RTM_GETNEIGH,
                  .nlmsg_flags = NLM_F_REQUEST | NLM_F_MATCH,
                  .nlmsg_seq = U32(next_ - 1),
                  .nlmsg_pid = 0};
  query.neighbor = {.ndm_family = U8(addr_.isV4() ? AF_INET : AF_INET6),
                    .ndm_pad1 = 0,
                    .ndm_pad2 = 0,
                    .ndm_ifindex = int(ifIndex),
                    .ndm_state = NUD_REACHABLE,
                    .ndm_flags = NTF_USE,
                    .ndm_type = 2};
  query.destination = {.nla_len = U16(sizeof query.destination + length), .nla_type = NDA_DST};
  std::memcpy(query.address, addr_.bytes().b.data(), length);
  TRACE(4, "vrf {} neighbor {} on {} sending RTM_GETNEIGH with seq {}", in.parent->in.vrfName, addr_, intfId_,
        query.header.nlmsg_seq);
  // If this throws, wanted_ and next_ are unchanged, so the retry uses the number that waiting
  // neighbours were already given.
  if (::send(netlinkNeighFd()->descriptor(), &query, query.header.nlmsg_len, 0) < 0) throw Kuv::Errno(errno, "send");
  netlinkMsgSentInc();
  busy_ = next_++;
  wanted_ = false;
}

void ConfirmationChannel::close() {
  int const descriptor = netlinkNeighFd()->descriptor();
  if (descriptor >= 0) {
    netlinkNeighFd()->descriptorIs(-1);
    // handleReadable may have switched the notification off, and a slice may be pending; both are
    // reset for the next socket.
    netlinkNeighFd()->notifyOnReadableIs(true);
    reading_.timeMinIs(Kuv::never);
    Kovnet::Descriptor const closed(descriptor);
  }
  if (busy_ == 0) return;
  busy_ = 0;  // neighbours that wait for these answers get those of the next query
  wanted_ = true;
  nextSend_.timeMinIs(Kuv::System::currentTime() + sendDelay);
}

void ConfirmationChannel::fail(Kuv::Errno const& failure) {
  TRACE(failures() == 0 ? 0 : 8, "vrf {}: the query of the kernel's neighbors has failed and is repeated: {}",
        in.parent->in.vrfName, failure.what());
  failuresInc();
  close();
  // close sets the alarm only for an unanswered query; after a failure of open or send, busy_ is 0
  // and only this line causes the retry.
  nextSend_.timeMinIs(Kuv::System::currentTime() + sendDelay);
}

// ---- The answers

void ConfirmationChannel::handleReadable() {
  // Slices do the reading until the socket is empty; readAnswers or close switches the
  // notification on again.
  netlinkNeighFd()->notifyOnReadableIs(false);
  reading_.timeMinIs(0);
}

void ConfirmationChannel::readAnswers() {
  // All channels share this buffer, so nothing may point into it after read has returned.
  alignas(nlmsghdr) static char buffer[16384];
  auto const endTime = Kuv::System::currentTime() + maxProcessTime;
  do {
    // With MSG_TRUNC, recv returns the full length of the datagram: one of 20000 bytes gives
    // 20000, which exceeds 16384 and reveals the truncation.
    auto const size = recv(netlinkNeighFd()->descriptor(), buffer, sizeof buffer, MSG_DONTWAIT | MSG_TRUNC);
    if (size < 0 && errno == EAGAIN) {
      auto const answered = std::exchange(busy_, 0);
      failuresIs(0);
      netlinkNeighFd()->notifyOnReadableIs(true);
      if (answered != 0) in.parent->nlSentToArpNeeded(in.af, answered);
      // The alarm may have gone off while answers were awaited, when handleTime does nothing.
      // Without this line, the wanted query would then never be sent.
      if (wanted_ && nextSend_.timeMin() == Kuv::never) nextSend_.timeMinIs(0);
      return;
    }
    if (size < 0) return fail(Kuv::Errno(errno, "recv"));
    netlinkNeighMsgReadInc();
    if (!CHECK(std::size_t(size) <= sizeof buffer, "got truncated message from recv buffer length {} length needed {}",
               sizeof buffer, size))
      continue;
    if (int const error = read(buffer, size)) return fail(Kuv::Errno(error, "RTM_GETNEIGH"));
  } while (Kuv::System::currentTime() <= endTime);
  TRACE(5, "yielding because current time is greater than endTime for fd {}", netlinkNeighFd()->descriptor());
  reading_.timeMinIs(0);
}

int ConfirmationChannel::read(void const* datagram, std::size_t size) {
  int left = int(size);
  auto const* next = static_cast<nlmsghdr const*>(datagram);
  if (Kovnet::isMessage(next, left))
    TRACE(4, "netlink message seq {} len {} type {}", next->nlmsg_seq, size, next->nlmsg_type);
  for (; Kovnet::isMessage(next, left); next = mnl_nlmsg_next(next, &left)) {
    switch (next->nlmsg_type) {
      case NLMSG_DONE: return 0;
      // The payload starts with a negated error number: -2 is returned as 2, and 0, an
      // acknowledgement, as no error.
      case NLMSG_ERROR: return mnl_nlmsg_get_payload_len(next) >= sizeof(int) ? -Kovnet::headerOf<int>(next) : EBADMSG;
      case RTM_NEWNEIGH: handleNeighborMessage(next);
    }
  }
  if (left > 0) TRACE(0, "failed to parse {} bytes of netlink message", left);
  return 0;
}

void ConfirmationChannel::handleNeighborMessage(nlmsghdr const* message) {
  if (mnl_nlmsg_get_payload_len(message) < sizeof(ndmsg)) return;
  auto const& neighbor = Kovnet::headerOf<ndmsg>(message);
  constexpr U16 usable = NUD_REACHABLE | NUD_STALE | NUD_DELAY | NUD_PROBE;
  if (!(neighbor.ndm_state & usable) || neighbor.ndm_family != (in.af == Kovnet::ipv4() ? AF_INET : AF_INET6)) return;
  Kovnet::Attributes<NDA_CACHEINFO> const attributes(message, sizeof neighbor);
  static double const ticks = double(sysconf(_SC_CLK_TCK));
  // The kernel gives the time since the confirmation in clock ticks: with 100 per second, 250
  // ticks are 2.5 seconds.
  in.parent->processNeighborConfirmed(attributes.address(neighbor.ndm_family, NDA_DST), U32(neighbor.ndm_ifindex),
                                      attributes.get<nda_cacheinfo>(NDA_CACHEINFO).ndm_confirmed / ticks,
                                      neighbor.ndm_state, busy_);
}

}  // namespace ArpMonitor
