/*
 * Reads rtnetlink messages from two sockets and passes them to the sink. events_ is subscribed to
 * the groups and read without waiting, while queries_ carries the dumps of a pass. beginPass()
 * resets the state, then repeated readPass() calls empty the event queue and fetch links,
 * addresses and neighbours in turn. Both ways end in message(), which chooses the parser. They
 * share buffer_, so a datagram is parsed completely before the next one is read.
 */
#include "Kovnet/KernelFeed.h"

#include <linux/neighbour.h>
#include <linux/rtnetlink.h>

#include <cerrno>

#include "Kovnet/Netlink.h"

namespace Kovnet {
namespace {

constexpr U32 groups = RTMGRP_LINK | RTMGRP_NEIGH | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR;
// The index is kind_. readNeighborsAgain() sets it to 2, so RTM_GETNEIGH must stay in third place.
constexpr U16 kinds[] = {RTM_GETLINK, RTM_GETADDR, RTM_GETNEIGH};
constexpr std::size_t datagram = 1 << 16;  // the kernel's are smaller
constexpr int most = 64;                   // datagrams in one turn of the event loop

Descriptor netlink(NamespaceName const& ns, U32 groups, U32 receiveBuffer) {
  netlinkHandle handle;
  if (createNetlinkSocket(handle, groups, ns.c_str(), SOCK_DGRAM, true, receiveBuffer) != 0)
    throw Kuv::Errno(errno, "netlink socket");
  return Descriptor(handle.fd);
}

bool isIp(int family) { return family == AF_INET || family == AF_INET6; }

}  // namespace

KernelFeed::KernelFeed(NamespaceName const& ns, Sink& sink, int receiveBuffer)
    : sink_(sink), events_(netlink(ns, groups, receiveBuffer)), queries_(netlink(ns, 0, 0)), buffer_(datagram) {
  // Calls the sink before the constructor has returned, so the sink must be ready by then and
  // cannot use the feed yet.
  beginPass();
}

void KernelFeed::readChanges() {
  for (int i = 0; i < most; ++i) {
    int left = recv(events_.get(), buffer_.data(), buffer_.size(), MSG_DONTWAIT);
    // The kernel has dropped events and does not say which, so only a new pass can tell what
    // exists.
    if (left < 0 && errno == ENOBUFS) return beginPass();
    if (left < 0) return;
    for (auto const* next = reinterpret_cast<nlmsghdr const*>(buffer_.data()); isMessage(next, left);
         next = mnl_nlmsg_next(next, &left)) {
      message(next);
    }
  }
}

void KernelFeed::beginPass() {
  stale_ = true;
  kind_ = 0;
  requested_ = false;
  sink_.passBegins();
}

// Discards the events from before the pass, because they would undo what the pass finds.
void KernelFeed::dropStale() {
  for (int i = 0; i < most && stale_; ++i) {
    // Reading zero bytes still removes a whole datagram. ENOBUFS only reports a loss, and more
    // events may be queued behind it, so it does not count as the end of the queue.
    stale_ = recv(events_.get(), nullptr, 0, MSG_DONTWAIT) >= 0 || errno == ENOBUFS;
  }
}

bool KernelFeed::readPass() {
  if (stale_) return dropStale(), true;
  if (!requested_) request();
  int left = recv(queries_.get(), buffer_.data(), buffer_.size(), 0);
  if (left < 0) throw Kuv::Errno(errno, "recv");
  for (auto const* next = reinterpret_cast<nlmsghdr const*>(buffer_.data()); isMessage(next, left);
       next = mnl_nlmsg_next(next, &left)) {
    if (next->nlmsg_flags & NLM_F_DUMP_INTR) whole_ = false;  // the kernel may have missed something
    if (next->nlmsg_type != NLMSG_DONE && next->nlmsg_type != NLMSG_ERROR) {
      message(next);
      continue;
    }
    requested_ = false;
    int const result = headerOf<int>(next);  // both kinds of messages begin with the result
    if (result < 0) throw Kuv::Errno(-result, "netlink dump");
    // An interrupted dump leaves kind_ as it is, so the next call requests the same kind again.
    // After the neighbours it becomes 3, which ends the pass.
    if (whole_) ++kind_;
    break;
  }
  return kind_ < std::size(kinds);
}

void KernelFeed::request() {
  while (recv(queries_.get(), nullptr, 0, MSG_DONTWAIT) >= 0) continue;  // discards the rest of an abandoned pass
  alignas(nlmsghdr) char request[64] = {};
  auto* const header = mnl_nlmsg_put_header(request);
  // kind_ must be below 3 here. So once readPass() has returned false, beginPass() or
  // readNeighborsAgain() has to come before the next call.
  header->nlmsg_type = kinds[kind_];
  header->nlmsg_flags = NLM_F_REQUEST | NLM_F_DUMP;
  mnl_nlmsg_put_extra_header(header, sizeof(rtgenmsg));  // all families
  if (send(queries_.get(), request, header->nlmsg_len, 0) < 0) throw Kuv::Errno(errno, "send");
  requested_ = whole_ = true;
}

void KernelFeed::message(nlmsghdr const* message) {
  switch (message->nlmsg_type) {
    case RTM_NEWLINK:
    case RTM_DELLINK: return link(message);
    case RTM_NEWADDR:
    case RTM_DELADDR: return address(message);
    case RTM_NEWNEIGH:
    case RTM_DELNEIGH: return neighbor(message);
  }
}

void KernelFeed::link(nlmsghdr const* message) {
  auto const& link = headerOf<ifinfomsg>(message);
  // A bridge's RTM_DELLINK means that a port has left it, not that the device is gone.
  if (link.ifi_family != AF_UNSPEC) return;
  Attributes<IFLA_IFNAME> const attributes(message, sizeof link);
  auto const* const name = attributes.all[IFLA_IFNAME];
  sink_.link({.ifIndex = U32(link.ifi_index),
              .deviceName = name ? mnl_attr_get_str(name) : "",
              .flags = link.ifi_flags,
              .mac = attributes.get<EthAddr>(IFLA_ADDRESS)},
             message->nlmsg_type == RTM_NEWLINK);
}

void KernelFeed::address(nlmsghdr const* message) {
  auto const& address = headerOf<ifaddrmsg>(message);
  if (!isIp(address.ifa_family)) return;
  // The flags in ifaddrmsg have only 8 bits, IFA_FLAGS has all 32.
  Attributes<IFA_FLAGS> const attributes(message, sizeof address);
  // On a point-to-point link, IFA_ADDRESS is the address of the other end.
  U16 const own = attributes.all[IFA_LOCAL] ? IFA_LOCAL : IFA_ADDRESS;
  sink_.address({.ifIndex = address.ifa_index,
                 .addr = {attributes.address(address.ifa_family, own), address.ifa_prefixlen},
                 .flags = attributes.get<U32>(IFA_FLAGS)},
                message->nlmsg_type == RTM_NEWADDR);
}

void KernelFeed::neighbor(nlmsghdr const* message) {
  auto const& neighbor = headerOf<ndmsg>(message);
  if (!isIp(neighbor.ndm_family) || neighbor.ndm_flags & NTF_PROXY) return;
  Attributes<NDA_LLADDR> const attributes(message, sizeof neighbor);
  auto const mac = attributes.get<EthAddr>(NDA_LLADDR);
  constexpr U16 usable = NUD_PERMANENT | NUD_REACHABLE | NUD_STALE | NUD_DELAY | NUD_PROBE;
  // RTM_NEWNEIGH can also tell of a loss: with NUD_FAILED, the neighbour is reported as not
  // present.
  sink_.neighbor({.ifIndex = U32(neighbor.ndm_ifindex),
                  .addr = attributes.address(neighbor.ndm_family, NDA_DST),
                  .mac = mac,
                  .isStatic = bool(neighbor.ndm_state & NUD_PERMANENT)},
                 message->nlmsg_type == RTM_NEWNEIGH && neighbor.ndm_state & usable && !mac.isZero());
}

}  // namespace Kovnet
