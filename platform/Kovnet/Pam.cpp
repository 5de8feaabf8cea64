#include "Kovnet/Pam.h"

#include <linux/filter.h>
#include <linux/if_packet.h>
#include <net/ethernet.h>
#include <netinet/icmp6.h>
#include <sys/socket.h>

#include <cerrno>

namespace Kovnet {
namespace {

void require(bool done, char const* call) {
  if (done) return;
  int const error = errno;
  Kuv::Errno const failure(error, call);
  errno = error;  // callers read errno
  throw failure;
}

sockaddr_ll address(U32 ifIndex, U16 protocol = 0) {
  sockaddr_ll address{};
  address.sll_family = AF_PACKET;
  address.sll_protocol = htons(protocol);
  address.sll_ifindex = ifIndex;
  return address;
}

// Filters that the kernel runs for each frame. They compare bytes at fixed places with the expected values, and drop
// the frame if one differs.
constexpr sock_filter load(U16 size, U32 place) { return BPF_STMT(U16(BPF_LD | BPF_ABS | size), place); }
constexpr sock_filter dropUnless(U32 value, U8 toDrop) { return BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, value, 0, toDrop); }
constexpr sock_filter pass = BPF_STMT(BPF_RET | BPF_K, 0xffff), drop = BPF_STMT(BPF_RET | BPF_K, 0);
constexpr sock_filter onlyRequests[] = {load(BPF_H, 20), dropUnless(U32(ArpOpcode::request), 1), pass, drop};
constexpr sock_filter onlySolicitations[] = {
    load(BPF_B, 20), dropUnless(IPPROTO_ICMPV6, 3), load(BPF_B, 54), dropUnless(ND_NEIGHBOR_SOLICIT, 1), pass, drop};

constexpr Kuv::Seconds unusedFor = 2;

template <std::size_t size> sock_fprog program(sock_filter const (&filter)[size]) {
  return {size, const_cast<sock_filter*>(filter)};
}

}  // namespace

PacketSocket::PacketSocket(NamespaceName const& ns, Receive receive) {
  InNetNs const inside(ns.c_str());
  require(bool(inside), "setns");
  namespaceId_ = Kovnet::namespaceId(ns.c_str());
  // With protocol 0, the socket receives nothing yet. So no frame arrives before the filter is attached.
  socket_ = Descriptor(socket(AF_PACKET, SOCK_RAW | SOCK_CLOEXEC, 0));
  require(bool(socket_), "socket");
  if (receive == nothing) return;

  auto const filter = receive == arpRequests ? program(onlyRequests) : program(onlySolicitations);
  require(setsockopt(socket_.get(), SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter) == 0, "setsockopt");
  auto const all = address(0, receive == arpRequests ? ETHERTYPE_ARP : ETHERTYPE_IPV6);
  require(bind(socket_.get(), reinterpret_cast<sockaddr const*>(&all), sizeof all) == 0, "bind");
}

int PacketSocket::send(Pkt const& frame, U32 ifIndex) const {
  auto const to = address(ifIndex);
  auto const bytes = frame.bytes();
  auto const sent = sendto(socket_.get(), bytes.data(), bytes.size(), MSG_DONTWAIT,
                           reinterpret_cast<sockaddr const*>(&to), sizeof to);
  return sent < 0 ? -errno : 0;
}

Pkt::Ptr PacketSocket::receive(U32& ifIndex) const {
  U8 frame[2048];  // longer than any request; longer frames are cut off
  sockaddr_ll from{};
  socklen_t length = sizeof from;
  auto const size =
      recvfrom(socket_.get(), frame, sizeof frame, MSG_DONTWAIT, reinterpret_cast<sockaddr*>(&from), &length);
  if (size < 0) return {};
  ifIndex = from.sll_ifindex;
  return Pelmo::make<Pkt>(std::span<U8 const>(frame, size), from.sll_pkttype == PACKET_OTHERHOST);
}

void PacketSocket::allMulticastIs(U32 ifIndex) {
  packet_mreq request{};
  request.mr_ifindex = ifIndex;
  request.mr_type = PACKET_MR_ALLMULTI;
  // This fails if the device no longer exists.
  setsockopt(socket_.get(), SOL_PACKET, PACKET_ADD_MEMBERSHIP, &request, sizeof request);
}

RawTxPam::RawTxPam(String name)
    : name_(std::move(name)),
      closing_(Kuv::activityManager().clock()),
      onClosing_(closing_.due().watch([this] { closeUnused(); })) {}

void RawTxPam::enabledIs(bool enabled) {
  if (enabled == this->enabled()) return;
  if (!enabled) {
    auto const id = socket_->namespaceId();
    unused_.push_back({id, std::exchange(socket_, nullptr), Kuv::System::currentTime() + unusedFor});
    unusedOf_[id] = std::prev(unused_.end());
    if (closing_.timeMin() == Kuv::never) closing_.timeMinIs(unused_.front().until);
    return;
  }
  auto const unused = unusedOf_.extract(namespaceId(netNs_.c_str()));
  if (!unused) {
    socket_ = Pelmo::make<PacketSocket>(netNs_, PacketSocket::nothing);
    return;
  }
  socket_ = unused.mapped()->socket;
  unused_.erase(unused.mapped());
}

// Closes one socket in each turn of the event loop, because closing takes 16 ms.
void RawTxPam::closeUnused() {
  if (!unused_.empty() && unused_.front().until <= Kuv::System::currentTime()) {
    unusedOf_.erase(unused_.front().namespaceId);
    unused_.pop_front();
  }
  if (!unused_.empty()) closing_.timeMinIs(unused_.front().until);
}

bool RawTxPam::txPkt(Pkt::Ptr const& frame, U32 ifIndex) {
  if (!enabled()) return false;
  int const result = socket_->send(*frame, ifIndex);
  if (result == 0) return true;
  ++(result == -ENOBUFS || result == -EAGAIN ? drops_ : errors_);
  return false;
}

void Pam::txPktIs(Pkt::Ptr const& frame) {
  if (socket_) socket_->send(*frame, ifIndex_);
}

}  // namespace Kovnet
