#include "Arp/cache/ArpZduSm.h"

#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "AgentBase/Log.h"
#include "Arp/announce/Families.h"

namespace ArpZdu {
using Arp::File::ErrorCode, Arp::File::Mode;

namespace {
constexpr Kuv::Seconds zduRestoreTimeout = 55;
constexpr char shutdownStage[] = "NetworkAgentShutdown", bootStage[] = "ArpStatusUpdate";
constexpr Kuv::LogDescriptor restorationTimeout{"ARP_RELOAD_HITLESS_NEIGHBOR_STATE_RESTORATION_TIMEOUT",
                                                "Failed to restore state for %d ARP and IPv6 Neighbor entries. ",
                                                "This may result in some traffic disruption during the hitless reload.",
                                                "\x01", 4};

String setting(char const* name, char const* usual) {
  auto const* const value = std::getenv(name);
  return value && *value ? value : usual;
}

bool isEligible(IntfId id) {
  return Kovnet::EthIntfId::isEthIntfId(id) || Kovnet::VlanIntfId::isVlanIntfId(id) ||
         Kovnet::PortChannelIntfId::isPortChannelIntfId(id);
}
}  // namespace

String zduArpFileName() { return setting("ZDU_PERSISTENT_FILE", "/mnt/flash/arpZduDb"); }

ArpZduSm::ArpZduSm(Inputs inputs)
    : in(std::move(inputs)),
      zduArpFileName_(zduArpFileName()),
      zduArpBackUpFileName_(setting("ZDU_PERSISTENT_FILE_BAK", "/mnt/flash/arpZduDb.bak")),
      timeout_(in.clock),
      run_(in.clock) {
  watch(in.arpFileStatus, &Arp::File::Status::opCountChanged, &ArpZduSm::handleFile);
  watch(in.arpFileInputConfig, &Arp::File::Input::Config::fileEntryChanged, &ArpZduSm::handleFile);
  watch(in.arpCommonData, &Arp::CommonData::validateArpStateChanged, &ArpZduSm::handleValidateArpState);
  watch(in.zduCompletionDetector, &Stage::ZduCompletionDetector::completeChanged, [this] {
    if (in.zduCompletionDetector->complete()) in.arpCommonData->triggerArpRefreshInc();
  });
  watch(&timeout_, &Kuv::Alarm::due, &ArpZduSm::handleTimeout);
  watch(&run_, &Kovkit::Run::due, &ArpZduSm::handleRun);
  handleValidateArpState();
  handleZduShutdown();
}

// Continues when the file has been written or restored, or when its request has been removed.
void ArpZduSm::handleFile() {
  if (!isRunOver()) return;
  if (state_ == State::saving) return announce();
  if (state_ != State::restoring) return;
  bool const wanted = in.arpFileInputConfig->fileEntryHas(zduArpFileName_);
  if (!wanted || in.arpFileStatus->errCode(zduArpFileName_) == ErrorCode::restored) completeRestore();
}

bool ArpZduSm::isRunOver() const {
  auto const request = in.arpFileInputConfig->fileEntry(zduArpFileName_);
  return !request || in.arpFileStatus->opCount(zduArpFileName_) == request->opCount();
}

// ---- shutdown

void ArpZduSm::handleZduShutdown() {
  bool const begun = state_ == State::saving || state_ == State::announcing;
  if (begun || !in.shutdownStagesHelper->stageInProgress(shutdownStage)) return;
  TRACE(8, "");
  state_ = State::idle;  // a restore in progress isn't waited for any more
  timeout_.timeMinIs(Kuv::never);
  if (hasNotRestored()) return announce();
  storeZduArpEntries();
  state_ = State::saving;
  handleFile();
}

// Whether some of the last shutdown's neighbours haven't been restored yet. Only the file has them, so it must stay as
// it is for the next boot.
bool ArpZduSm::hasNotRestored() const {
  return in.zduCompletionDetector->isHitlessReloadInProgress() && ::access(zduArpFileName_.c_str(), F_OK) == 0;
}

void ArpZduSm::storeZduArpEntries() {
  auto const old = in.arpFileInputConfig->fileEntry(zduArpFileName_);
  if (old && old->fileMode() != Mode::fileLog) moveZduArpFile();  // backs up the file that the last boot restored
  TRACE(1, " Trigger LoggerSm to store Arp Entries to file");
  in.arpFileInputConfig->fileEntryIs(zduArpFileName_, Mode::fileLog, 0)->opCountInc();
}

void ArpZduSm::moveZduArpFile() const {
  if (std::rename(zduArpFileName_.c_str(), zduArpBackUpFileName_.c_str()) != 0)
    TRACE(8, " rename error {}", strerror(errno));
}

void ArpZduSm::announce() {
  state_ = State::announcing;
  passes_.add(in.arpQuarm->arpEntry(), [this](auto const& item) { sendUnsolicitedArpReplies(item.second); });
  passes_.add(in.ipStatus->ipIntfStatus(), [this](auto const& item) { sendToAll<Arp::GratuitousArp>(*item.second); });
  passes_.add(in.ip6Status->intf(), [this](auto const& item) { sendToAll<Arp::GratuitousNd>(*item.second); });
  passes_.add(in.arpQuarm->neighborEntry(), [this](auto const& item) { sendUnicastNAPkt(item.second); });
  run_.timeMinIs(0);
}

void ArpZduSm::handleRun() {
  if (!passes_.slice(run_)) return run_.timeMinIs(0);
  if (!pamCollection().empty()) {  // one per slice, because closing packet sockets is slow
    pamCollectionDel((*pamCollection().begin()).first);
    return run_.timeMinIs(0);
  }
  TRACE(1, "Unsolicited arp send done. Total sent: {}, gratuitous arps: {}, neighbor advertisements: {}",
        numUnsolicitedArpRepliesSent(), numArpPktsSent(), numNDPktsSent());
  state_ = State::idle;
  in.shutdownStagesHelper->doStageComplete(shutdownStage);
}

void ArpZduSm::sendUnsolicitedArpReplies(Arp::Table::ArpEntry const& neighbor) {
  auto const intf = in.ipStatus->ipIntfStatus(neighbor.key.intfId);
  auto const port = portOf(neighbor.key.intfId, intf ? intf->l3Status() : nullptr);
  if (!port.pam) return;
  Arp::GratuitousArp::forEachAddress(*intf, [&](IpAddr const& own) {
    port.pam->txPktIs(Arp::makeArpPkt(neighbor.ethAddr, port.mac, port.mac, own, neighbor.ethAddr,
                                      neighbor.key.addr.v4Addr(), Kovnet::ArpOpcode::reply));
    numUnsolicitedArpRepliesSentInc();
  });
}

void ArpZduSm::sendUnicastNAPkt(Arp::Table::ArpEntry const& neighbor) {
  auto const intf = in.ip6Status->intf(neighbor.key.intfId);
  auto const port = portOf(neighbor.key.intfId, intf ? intf->l3Status() : nullptr);
  if (!port.pam) return;
  auto const addr = neighbor.key.addr.v6Addr();
  auto const own = intf->sourceAddressForDestination(addr);
  if (own.isUnspecified()) return;
  port.pam->txPktIs(Arp::makeIp6NaPkt(port.mac, neighbor.ethAddr, own, addr, own, port.mac, true, true, false));
  numNDPktsSentInc();
}

template <class Family> void ArpZduSm::sendToAll(typename Family::Intf const& intf) {
  auto const port = portOf(intf.intfId(), intf.l3Status());
  if (!port.pam) return;
  Family::forEachAddress(intf, [&](auto const& own) {
    port.pam->txPktIs(Family::packet(port.mac, own, false));
    std::is_same_v<Family, Arp::GratuitousArp> ? numArpPktsSentInc() : numNDPktsSentInc();
  });
}

ArpZduSm::Port ArpZduSm::portOf(IntfId intfId, Ptr<L3::Intf::Status const> const& l3Status) {
  if (!isEligible(intfId)) return {};
  auto const pams = l3Status ? pamCollectionOf(l3Status->vrf()) : nullptr;
  if (pams) pams->pamDesiredIntfDir()->intfDesiredIs(intfId, true);
  auto const pam = pams ? pams->ethDevPamCollection()->intfPam(intfId) : nullptr;
  auto const eth = boost::dynamic_pointer_cast<Interface::EthIntfStatus const>(in.intfStatusAll->intfStatus(intfId));
  if (pam && eth) return {pam, eth->routedAddr()};
  TRACE(1, "{} missing for {}, ignoring this interface", eth ? "pam" : "intfStatus", intfId);
  return {};
}

Ptr<PamCollection> ArpZduSm::pamCollectionOf(VrfName const& vrfName) {
  auto const vrf = in.allVrfStatusLocal->vrf(vrfName);
  bool const isDefault = vrfName == "default";
  if (!isDefault && (!vrf || vrf->state() != Ip::active)) return {};
  auto const ns = isDefault ? NamespaceName::defaultNamespace() : vrf->networkNamespace();
  if (auto const present = pamCollection(ns)) return present;
  auto const devices = in.arpCommonData->kernelVrfIntfStatusDir(vrfName);
  if (!devices || !devices->deviceIntfStatusDir()) return {};
  auto const made = pamCollectionIs(ns);
  made->pamDesiredIntfDirIs({"pdid"});
  made->ethDevPamCollectionIs({"edpc"});
  auto const manager = made->ethDevPamManagerIs(
      {made->pamDesiredIntfDir(), made->ethDevPamCollection(), devices->deviceIntfStatusDir()});
  manager->txOnlyIs(true);
  manager->netNsIs(ns);
  manager->enabledIs(true);
  return made;
}

// ---- boot

void ArpZduSm::restoreZduArpEntries() {
  TRACE(1, " Trigger RestoreSm to write to quarm table from file");
  in.arpFileInputConfig->fileEntryIs(zduArpFileName_, Mode::fileRestoreZdu, zduRestoreTimeout)->opCountInc();
}

void ArpZduSm::handleValidateArpState() {
  if (!in.arpCommonData->validateArpState() || state_ != State::idle) return;
  TRACE(8, "");
  state_ = State::restoring;
  timeout_.timeMinIs(Kuv::System::currentTime() + zduRestoreTimeout);
  handleFile();
}

void ArpZduSm::handleTimeout() {
  TRACE(5, "Failed to restore within Refresh time : {}", zduRestoreTimeout);
  Kuv::log(restorationTimeout, in.arpCommonData->numArpsPendingRestore(zduArpFileName_));
  completeRestore();
}

void ArpZduSm::completeRestore() {
  TRACE(8, "ArpStatusUpdate stage completed");
  state_ = State::idle;
  timeout_.timeMinIs(Kuv::never);
  moveZduArpFile();
  in.arpCommonData->validateArpStateIs(false);
  in.arpCommonData->validateArpStateDoneIs(true);
  in.bootStagesHelper->doStageComplete(bootStage);
}

}  // namespace ArpZdu
