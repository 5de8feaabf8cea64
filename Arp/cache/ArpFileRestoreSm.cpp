#include "Arp/cache/ArpFileRestoreSm.h"

#include <sys/socket.h>

#include <cstring>

#include "Arp/announce/Families.h"
#include "Arp/cache/ArpFileRestoreIntfSm.h"
#include "Kovnet/NetNs.h"
#include "Neighbor/Neigh.h"

namespace ArpRestore {
using Arp::NeighState, Arp::File::ErrorCode, Arp::File::Mode;

struct ArpFileRestoreSm::Restore {
  struct Key {
    IntfId intfId;
    IpGenAddr addr;
    auto operator<=>(Key const&) const = default;
  };
  struct Intf {
    Ptr<ArpFileRestoreIntfSmV4> v4;
    Ptr<ArpFileRestoreIntfSmV6> v6;
  };
  explicit Restore(Kuv::Seconds end) : end(end) {}
  Kuv::Seconds const end;
  std::unique_ptr<CacheFile> file;  // null when it has been read
  std::map<Key, EthAddr> waiting;
  std::map<Key, EthAddr>::iterator at = waiting.end();  // the next neighbour of this pass; end: a new pass starts
  std::map<IntfId, Intf> intfs;
  U32 read = 0, done = 0;
};

struct ArpFileRestoreSm::Target {
  IntfId intfId;
  VrfName vrfName;
  U32 ifIndex = 0;  // 0: no neighbours can be added at the moment
  EthAddr routedAddr;
  bool v4Active = false, v6Active = false;
  VrfName socketVrf;
  Pelmo::Descriptor socket;
};

ArpFileRestoreSm::ArpFileRestoreSm(Inputs inputs) : in(std::move(inputs)), next_(in.clock) {
  watch(in.arpFileConfig, &Arp::File::Entry::opCountChanged, &ArpFileRestoreSm::restoreArpEntries);
  watch(&next_, &Kovkit::Run::due, &ArpFileRestoreSm::handleRun);
  restoreArpEntries();
}
ArpFileRestoreSm::~ArpFileRestoreSm() = default;

void ArpFileRestoreSm::handleDestruction() {
  if (restore_ && !in.standbyMode) refresh();
}

void ArpFileRestoreSm::restoreArpEntries() {
  auto const fileName = in.arpFileConfig->name();
  auto const opCount = in.arpFileConfig->opCount();
  TRACE(2, "{} with mode {}, opCount: {}", fileName, in.arpFileConfig->fileMode(), opCount);
  restore_ = nullptr;
  next_.timeMinIs(Kuv::never);
  bool const restored = opCount == in.arpFileStatus->opCount(fileName);
  if (restored) TRACE(2, "opCount hasn't changed, nothing to do");
  if (restored && opCount == 0) return;
  restore_ = std::make_unique<Restore>(Kuv::System::currentTime() + in.arpFileConfig->timeout() + 5);
  if (restored) return next_.timeMinIs(restore_->end);
  in.arpFileStatus->errCodeDel(fileName);
  in.arpCommonData->numArpsPendingRestoreIs(fileName, 0);
  try {
    restore_->file = std::make_unique<CacheFile>(fileName);
  } catch (Kuv::Errno const& failure) {
    TRACE(failure.error == ENOENT ? 1 : 0, "Cannot open input file {}: {}", fileName, failure.what());
  }
  next_.timeMinIs(0);
}

void ArpFileRestoreSm::handleRun() {
  if (Kuv::System::currentTime() >= restore_->end) return handleEnd();
  bool const yielded = !parseInputFile() || !restorePass();
  in.arpCommonData->numArpsPendingRestoreIs(in.arpFileConfig->name(), restore_->read - restore_->done);
  if (yielded) return next_.timeMinIs(0);
  next_.timeMinIs(std::min(restore_->end, Kuv::System::currentTime() + 1));
  if (restore_->waiting.empty()) verifyQuarmArpStatus();
}

// Reads a slice of the file. Returns true when the file has been read completely.
bool ArpFileRestoreSm::parseInputFile() {
  auto& run = *restore_;
  auto const mode = in.arpFileConfig->fileMode();
  for (CacheFile::Neighbor neighbor; run.file;) {
    auto const line = run.file->read(neighbor);
    bool const wanted = neighbor.addr.isV4() ? mode != Mode::fileRestoreNeighbor : mode != Mode::fileRestoreArp;
    if (line == CacheFile::Line::end) {
      run.file = nullptr;
      TRACE(2, "Number of arp entries to be restored from input file: {}", run.read);
    } else if (line == CacheFile::Line::neighbor && wanted) {
      run.waiting[{neighbor.intfId, neighbor.addr}] = in.arpFileConfig->skipMac() ? EthAddr() : neighbor.mac;
      ++run.read;
    }
    if (next_.shouldYield()) break;
  }
  return !run.file;
}

// Handles a slice of the waiting neighbours. Returns true at the end of a pass.
bool ArpFileRestoreSm::restorePass() {
  auto& waiting = restore_->waiting;
  auto& at = restore_->at;
  if (at == waiting.end()) at = waiting.begin();
  Target target;
  while (at != waiting.end()) {
    auto const& [key, mac] = *at;
    if (target.intfId != key.intfId) targetIs(target, key.intfId);
    if (restoreNeighbor(target, key.addr, mac)) {
      at = waiting.erase(at);
      ++restore_->done;
    } else {
      ++at;
    }
    if (next_.shouldYield()) break;
  }
  return at == waiting.end();
}

bool ArpFileRestoreSm::restoreNeighbor(Target const& target, IpGenAddr const& addr, EthAddr const& mac) const {
  if (target.ifIndex == 0) return false;
  if (mac == target.routedAddr) {
    TRACE(2, "Skipping ip {} as ethAddr is our interface routed addr {}", addr, mac);
    return true;
  }
  if (isOwn(target.intfId, addr)) {
    TRACE(2, "Skipping ip {} as it is our own on {}", addr, target.intfId);
    return true;
  }
  if (!in.standbyMode && isArpEntryInQuarm(target, addr)) {
    TRACE(2, "Skipping ip {} as the entry already exists in quarm", addr);
    return true;
  }
  if (!in.standbyMode && isArpEntryStatic(target, addr, mac)) {
    TRACE(2, "Skipping ip {} as the entry exists in static neighbor config", addr);
    return true;
  }
  if (!(addr.isV4() ? target.v4Active : target.v6Active) || !target.socket) return false;
  auto const state = mac.isZero()     ? NeighState::resolve
                     : in.standbyMode ? NeighState::reachable
                                      : NeighState::remembered;
  TRACE(2, "ip: {}, eth: {}, neighState: {}, intfName: {}", addr, mac, state, target.intfId);
  int const result = addr.isV4() ? Arp::ipNeighAdd(target.socket.get(), target.ifIndex, addr.v4Addr(), mac, state)
                                 : Arp::ip6NeighAdd(target.socket.get(), target.ifIndex, addr.v6Addr(), mac, state);
  if (result < 0) TRACE(1, "Failed to restore arp for ip: {}, eth: {}, error: {}", addr, mac, strerror(-result));
  return result >= 0;
}

bool ArpFileRestoreSm::isOwn(IntfId intfId, IpGenAddr const& addr) const {
  auto const v4 = in.ipStatus->ipIntfStatus(intfId);
  auto const v6 = in.ip6Status->intf(intfId);
  return addr.isV4() ? v4 && Arp::GratuitousArp::has(*v4, addr) : v6 && Arp::GratuitousNd::has(*v6, addr);
}

bool ArpFileRestoreSm::isArpEntryInQuarm(Target const& target, IpGenAddr const& addr) const {
  auto const ids = in.vrfNameToIdMapWrapper->nameToIdMap();
  if (!ids || !ids->vrfNameToIdHas(target.vrfName)) return false;
  Arp::Table::ArpKey const key{ids->vrfNameToId(target.vrfName), addr, target.intfId};
  return in.arpQuarm->of(addr.af()).has(key);
}

bool ArpFileRestoreSm::isArpEntryStatic(Target const& target, IpGenAddr const& addr, EthAddr const& mac) const {
  auto const entry = in.inputConfigLookupHelper->fromVrfIpIntfId(target.vrfName, addr, target.intfId);
  return entry != Arp::InputConfigEntry() && entry.ethAddr == mac && entry.type == Arp::ArpType();
}

// Looks up the interface's current state in every slice, so its address, VRF and device may appear in any order.
void ArpFileRestoreSm::targetIs(Target& target, IntfId intfId) {
  auto const follow = [](auto& machine, auto const& status) {
    if (!status) {
      machine = nullptr;
    } else if (!machine || machine->in.status != status) {
      machine = Pelmo::make<std::remove_reference_t<decltype(*machine)>>({status});
    }
    return machine && machine->active();
  };
  auto const v4 = in.ipStatus->ipIntfStatus(intfId);
  auto const v6 = in.ip6Status->intf(intfId);
  auto& intf = restore_->intfs[intfId];
  target.intfId = intfId;
  target.ifIndex = 0;
  target.v4Active = follow(intf.v4, v4);
  target.v6Active = follow(intf.v6, v6);
  auto const l3Status = target.v4Active ? v4->l3Status() : target.v6Active ? v6->l3Status() : nullptr;
  if (!l3Status) return;

  target.vrfName = l3Status->vrf();
  auto const vrfDir = in.arpCommonData->kernelVrfIntfStatusDir(target.vrfName);
  if (!vrfDir || !vrfDir->deviceIntfStatusDir())
    return TRACE(8, "kernelVrfIntfStatusDir is NULL for {}", target.vrfName);
  auto const device = vrfDir->deviceIntfStatusDir()->intfStatusAndDeviceName(intfId);
  auto const eth = boost::dynamic_pointer_cast<Interface::EthIntfStatus const>(device.intfStatus);
  if (!eth || eth->routedAddr().isZero()) return TRACE(2, "Cannot find an ethIntfStatus or routedAddr for {}", intfId);
  target.ifIndex = device.ifIndex;
  target.routedAddr = eth->routedAddr();
  if (target.socket && target.socketVrf == target.vrfName) return;
  target.socketVrf = target.vrfName;
  target.socket = netlinkSocket(target.vrfName);
}

Pelmo::Descriptor ArpFileRestoreSm::netlinkSocket(VrfName const& vrfName) const {
  auto const vrf = in.allVrfStatusLocal->vrf(vrfName);
  if (!vrf && vrfName != "default") return {};
  auto const ns = vrfName == "default" ? NamespaceName::defaultNamespace() : vrf->networkNamespace();
  Kovnet::netlinkHandle handle{};
  if (Kovnet::createNetlinkSocket(handle, 0, ns.c_str(), SOCK_DGRAM, true, 0) != 0)
    TRACE(0, "Netlink socket create failed for {} with error {}", vrfName, strerror(errno));
  return Pelmo::Descriptor(handle.fd);
}

// The status is written last, because its watchers may start another run at once, which replaces this one.
void ArpFileRestoreSm::verifyQuarmArpStatus() {
  auto const actual = in.arpQuarm->arpEntry().size() + in.arpQuarm->neighborEntry().size();
  if (actual < restore_->read)
    return TRACE(2, "Arp entries in Quarm are not fully updated. Expected: {} Actual: {}", restore_->read, actual);
  TRACE(1, "Quarm verification done");
  next_.timeMinIs(restore_->end);
  auto const opCount = in.arpFileConfig->opCount();
  in.arpFileStatus->errCodeIs(in.arpFileConfig->name(), ErrorCode::restored);
  in.arpFileStatus->opCountIs(in.arpFileConfig->name(), opCount);
}

void ArpFileRestoreSm::handleEnd() {
  auto const fileName = in.arpFileConfig->name();
  auto const opCount = in.arpFileConfig->opCount();
  auto const ended = std::exchange(restore_, nullptr);
  if (ended->file || !ended->waiting.empty()) {
    TRACE(1, "Failed to restore arps on some of the interfaces");
    in.arpFileStatus->errCodeIs(fileName, ErrorCode::outOfTime);
  }
  in.arpCommonData->numArpsPendingRestoreIs(fileName, 0);
  refresh();
  in.arpFileStatus->opCountIs(fileName, opCount);
}

void ArpFileRestoreSm::refresh() {
  if (in.arpFileConfig->fileMode() == Mode::fileRestoreZdu) return;
  TRACE(2, "Triggering ArpMonitor to refresh arp entries");
  in.arpCommonData->triggerArpRefreshInc();
}

}  // namespace ArpRestore
