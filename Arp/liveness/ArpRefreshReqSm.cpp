/*
 * Turns datagrams from a local socket into calls on the VRFs' neighbour monitors. The constructor
 * tries to open the socket, and an alarm repeats this after a failure. Each readable event then
 * drains the socket for a limited time. A datagram goes through the checks of handleRefreshReqMsg,
 * the size first because the later reads rely on it, and then refresh chooses the monitor call.
 */
#include "Arp/liveness/ArpRefreshReqSm.h"

#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace Arp {

namespace {
constexpr std::size_t intfAt = 1, addrAt = 9, vrfAt = 25, minSize = 27, maxSize = 126;

Kovnet::Descriptor boundSocket() {
  Kovnet::Descriptor opened(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (!opened) throw Kuv::Errno(errno, "creating ARP refresh request socket");
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  auto const& name = ArpRefreshReqSm::refreshReqSocketName;
  std::copy(name.begin(), name.end(), address.sun_path + 1);  // after a zero byte: it is an abstract name, not a file
  // In an abstract name every byte within the length counts, so the size of the whole struct would
  // give a different name. On Linux this is 2 + 1 + 30 = 33.
  socklen_t const length = offsetof(sockaddr_un, sun_path) + 1 + name.size();
  if (bind(opened.get(), reinterpret_cast<sockaddr const*>(&address), length) != 0)
    throw Kuv::Errno(errno, "binding ARP refresh request socket");
  return opened;
}
}  // namespace

ArpRefreshReqSm::ArpRefreshReqSm(Inputs inputs) : in(std::move(inputs)), tryAgain_(Kuv::activityManager().clock()) {
  refreshReqFdIs({"ArpRefreshRequestFd"});
  watch(refreshReqFd(), &Kuv::FileDescriptor::readable, &ArpRefreshReqSm::handleRefreshReqFdReadable);
  watch(&tryAgain_, &Kuv::Alarm::due, &ArpRefreshReqSm::initRefreshReqSocket);
  initRefreshReqSocket();
}

void ArpRefreshReqSm::initRefreshReqSocket() {
  try {
    refreshReqFd()->descriptorIs(boundSocket().release());
    TRACE(1, "refresh requests are read from {}", String(refreshReqSocketName));
  } catch (Kuv::Errno const& failure) {
    TRACE(failureReported_ ? 8 : 0, "no refresh requests for now: {}", failure.what());
    failureReported_ = true;
    tryAgain_.timeMinIs(Kuv::System::currentTime() + 1);
  }
}

void ArpRefreshReqSm::handleDestruction() {
  // The number is taken out of the watched object before the local owner closes it at the end of
  // the scope, so the event loop no longer watches a number that may be reused.
  Kovnet::Descriptor const closed(refreshReqFd()->descriptor());
  refreshReqFd()->descriptorIs(-1);
}

void ArpRefreshReqSm::handleRefreshReqFdReadable() {
  auto const deadline = Kuv::System::currentTime() + maxRefreshReqProcessTime;
  for (U8 message[maxSize]; Kuv::System::currentTime() <= deadline;) {
    auto const size = recv(refreshReqFd()->descriptor(), message, sizeof message, MSG_DONTWAIT);
    if (size < 0) return;  // none left
    // A size of 0 is an empty datagram, not the end of a stream; it is counted, then refused as
    // too short.
    refreshReqMsgReadInc();
    handleRefreshReqMsg({message, std::size_t(size)});
  }
  refreshReqEarlyExitCountInc();
}

// Reports at most one bad request per second, because any process can send any number of them.
void ArpRefreshReqSm::handleRefreshReqMsg(std::span<U8 const> message) {
  auto const refuse = [this](String const& why) {
    auto const now = Kuv::System::currentTime();
    // Quiet failures don't extend the quiet time: after one at 100.0, those at 100.4 and 100.9 are
    // traced at level 8, and one at 101.0 at level 0 again.
    TRACE(now < quietUntil_ ? 8 : 0, "{}", why);
    if (now >= quietUntil_) quietUntil_ = now + 1;
  };
  if (message.size() < minSize)
    return refuse(Kuv::format("ARP refresh request message should be between {} bytes and {} bytes, actual {}", minSize,
                              maxSize, message.size()));
  AddressFamily const af{message[0]};
  if (af.value > 2) return refuse(Kuv::format("Invalid address family in ARP refresh request message: {}", af.value));
  U64 intf;
  std::memcpy(&intf, &message[intfAt], sizeof intf);
  Kovnet::Bytes<16> bytes;
  std::memcpy(bytes.b.data(), &message[addrAt], sizeof bytes.b);
  if (af == AddressFamily() && !bytes.isZero())
    return refuse("With address family = 0, IP address should be all zeroes but is not");
  auto const name = message.subspan(vrfAt);
  // A field with "red", a zero byte and padding gives a length of 3; bytes after the first zero
  // byte are ignored.
  auto const end = std::find(name.begin(), name.end(), 0);
  if (end == name.end()) return refuse("ARP refresh request message's VRF name field does not contain a null byte");
  auto const vrfName = VrfName::fromText({reinterpret_cast<char const*>(name.data()), std::size_t(end - name.begin())});
  IpGenAddr const addr(af, bytes);
  TRACE_DEBUG(1, "Received ARP refresh request message: address family {}, interface {}, IP address {}, VRF {}", af,
              IntfId(intf), addr, vrfName.value_or(""));
  // An all-zero address of a given family becomes the unset address, because refresh compares with
  // that one.
  if (vrfName) refresh(af, *vrfName, IntfId(intf), addr.isUnspecified() ? IpGenAddr() : addr);
}

// With "all", interface and address are ignored. Otherwise an address decides first, then the
// interface, and only without both is the whole VRF refreshed.
void ArpRefreshReqSm::refresh(AddressFamily af, VrfName const& vrfName, IntfId intfId, IpGenAddr const& addr) {
  if (vrfName == "all") {
    for (auto const& monitor : in.vrfs->allArpMonitorSms()) monitor->doRefreshArpForVrf(af);
    return;
  }
  auto const monitor = in.vrfs->getArpMonitorSm(vrfName);
  if (!monitor) return TRACE_DEBUG(2, "no neighbours of vrf {} to refresh", vrfName);
  if (addr != IpGenAddr()) return monitor->doRefreshArpForIpAddr(intfId, addr);
  intfId == IntfId() ? monitor->doRefreshArpForVrf(af) : monitor->doRefreshArpForIntf(af, intfId);
}

}  // namespace Arp
