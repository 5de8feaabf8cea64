#include "Neighbor/Neigh.h"

#include <libmnl/libmnl.h>
#include <linux/neighbour.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <atomic>
#include <cerrno>
#include <set>

#include "Kovnet/KernelFeed.h"

namespace Arp {
namespace {
using namespace Kovnet;

struct Request {
  U16 type, flags;
  unsigned ifIndex;
  IpGenAddr address;
  EthAddr const* mac = nullptr;
  U16 state = NUD_NONE;
  U8 neighbourFlags = 0;
};

U32 write(Request const& request, void* buffer) {
  static std::atomic<U32> last = 0;
  auto* const header = mnl_nlmsg_put_header(buffer);
  header->nlmsg_type = request.type;
  header->nlmsg_flags = NLM_F_REQUEST | request.flags;
  header->nlmsg_seq = ++last;
  auto* const neighbour = static_cast<ndmsg*>(mnl_nlmsg_put_extra_header(header, sizeof(ndmsg)));
  neighbour->ndm_family = request.address.isV4() ? AF_INET : AF_INET6;
  neighbour->ndm_ifindex = request.ifIndex;
  neighbour->ndm_state = request.state;
  neighbour->ndm_flags = request.neighbourFlags;
  mnl_attr_put(header, NDA_DST, request.address.width() / 8, request.address.bytes().b.data());
  if (request.mac) mnl_attr_put(header, NDA_LLADDR, request.mac->b.size(), request.mac->b.data());
  return header->nlmsg_seq;
}

// Returns the kernel's answer to a request, and skips all other datagrams. It never waits, because the kernel has
// queued the answer before send() returned.
nlmsghdr const* answerTo(U32 sequence, int socket, void* buffer, std::size_t size) {
  for (;;) {
    sockaddr_nl from{};
    socklen_t length = sizeof from;
    if (recvfrom(socket, buffer, size, MSG_DONTWAIT, reinterpret_cast<sockaddr*>(&from), &length) < 0) return nullptr;
    auto const* const answer = static_cast<nlmsghdr const*>(buffer);
    if (from.nl_pid == 0 && answer->nlmsg_seq == sequence) return answer;
  }
}

// Sends a request. Returns 0 or the negated error number. found: receives the neighbour's state, if requested.
int transact(int socket, Request const& request, U16* found = nullptr) {
  alignas(nlmsghdr) char buffer[4096];
  U32 const sequence = write(request, buffer);
  if (send(socket, buffer, static_cast<nlmsghdr*>(static_cast<void*>(buffer))->nlmsg_len, 0) < 0) return -errno;
  auto const* const answer = answerTo(sequence, socket, buffer, sizeof buffer);
  if (!answer) return -errno;
  if (answer->nlmsg_type == NLMSG_ERROR) {
    int const result = static_cast<nlmsgerr const*>(mnl_nlmsg_get_payload(answer))->error;
    if (result < 0) errno = -result;
    return result;
  }
  if (found) *found = static_cast<ndmsg const*>(mnl_nlmsg_get_payload(answer))->ndm_state;
  return 0;
}

// Makes the kernel find out the neighbour's MAC. NTF_USE, the flag for this, destroys a permanent neighbour. So the
// first request can only create a new neighbour. If the neighbour exists, the request is repeated without this
// restriction, but only if the neighbour has no MAC.
int resolve(int socket, unsigned ifIndex, IpGenAddr const& address) {
  Request request{.type = RTM_NEWNEIGH,
                  .flags = NLM_F_ACK | NLM_F_CREATE | NLM_F_EXCL,
                  .ifIndex = ifIndex,
                  .address = address,
                  .neighbourFlags = NTF_USE};
  int const result = transact(socket, request);
  if (result != -EEXIST) return result;

  U16 state = NUD_NONE;
  int const read = transact(socket, {.type = RTM_GETNEIGH, .flags = 0, .ifIndex = ifIndex, .address = address}, &state);
  if (read != 0 || (state != NUD_NONE && state != NUD_FAILED)) return read;
  request.flags = NLM_F_ACK;
  return transact(socket, request);
}

int add(int socket, unsigned ifIndex, IpGenAddr const& address, EthAddr const& mac, NeighState state) {
  if (state == NeighState::resolve) return resolve(socket, ifIndex, address);
  U16 const kernelState = state == NeighState::permanent     ? NUD_PERMANENT
                          : state == NeighState::unconfirmed ? NUD_STALE
                                                             : NUD_REACHABLE;
  U16 const replaces = state == NeighState::remembered ? 0 : NLM_F_REPLACE;
  return transact(socket, {.type = RTM_NEWNEIGH,
                           .flags = static_cast<U16>(NLM_F_ACK | NLM_F_CREATE | replaces),
                           .ifIndex = ifIndex,
                           .address = address,
                           .mac = &mac,
                           .state = kernelState});
}

int remove(int socket, unsigned ifIndex, IpGenAddr const& address) {
  return transact(socket, {.type = RTM_DELNEIGH, .flags = NLM_F_ACK, .ifIndex = ifIndex, .address = address});
}

struct PortsAndNeighbors : KernelFeed::Sink {
  std::set<U32> ports;
  std::vector<KernelNeighbor> neighbors;
  void passBegins() override {
    ports.clear();
    neighbors.clear();
  }
  void link(KernelLink const& link, bool) override {
    if (IntfId::fromText(link.deviceName)) ports.insert(link.ifIndex);
  }
  void address(KernelAddress const&, bool) override {}
  void neighbor(KernelNeighbor const& neighbor, bool) override { neighbors.push_back(neighbor); }
};

}  // namespace

void permanentNeighborsDel(NamespaceName const& ns) {
  PortsAndNeighbors found;
  KernelFeed feed(ns, found);
  while (feed.readPass()) continue;
  netlinkHandle handle{};
  if (createNetlinkSocket(handle, 0, ns.c_str(), SOCK_DGRAM, true, 0) != 0) throw Kuv::Errno(errno, "netlink socket");
  Descriptor const socket(handle.fd);
  for (auto const& [ifIndex, addr, mac, isStatic] : found.neighbors) {
    if (isStatic && found.ports.contains(ifIndex)) remove(socket.get(), ifIndex, addr);
  }
}

int ipNeighAdd(int socket, unsigned ifIndex, IpAddr address, EthAddr mac, NeighState state) {
  return add(socket, ifIndex, address, mac, state);
}
int ip6NeighAdd(int socket, unsigned ifIndex, Ip6Addr address, EthAddr mac, NeighState state) {
  return add(socket, ifIndex, address.plain(), mac, state);
}
int ipNeighDel(int socket, unsigned ifIndex, IpAddr address, NeighState) { return remove(socket, ifIndex, address); }
int ip6NeighDel(int socket, unsigned ifIndex, Ip6Addr address, NeighState) {
  return remove(socket, ifIndex, address.plain());
}

}  // namespace Arp
