/*
 * Changes to interfaces, VRF directories or the proxy delay write nothing themselves: they put a
 * key into the backlog and set the alarm. handleTime() then works the backlog off and looks up the
 * device, the namespace and the values only at that moment. A key therefore carries no state, and
 * several changes to one interface before its turn cost one write. A nested state machine for each
 * VRF feeds the backlog and takes its keys out again when the VRF or its directory goes.
 */
#include "Arp/kernel/ArpKernelIntfSm.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstring>

#include "Arp/kernel/ProcSys.h"
#include "Kovnet/NetNs.h"

namespace ArpKernel {

namespace {
// Converts milliseconds to the kernel's clock ticks.
String ticks(U32 milliseconds) {
  // At 100 ticks per second a tick lasts 10 ms, so 805 ms become 80 ticks. The lower bound of 1
  // prevents a division by zero above 1000 ticks per second, and also covers a failed sysconf(),
  // which returns -1.
  auto const length = std::max(1000 / sysconf(_SC_CLK_TCK), 1L);
  return std::to_string(milliseconds / static_cast<U32>(length));
}

// The name is checked, because it comes from another agent and becomes part of a path.
bool isDeviceName(String const& name) {
  // The kernel's limit of 16 bytes includes the terminating zero, so a name has at most 15
  // characters. "." and ".." contain no slash but would still lead to another directory.
  return !name.empty() && name.size() < 16 && name.find('/') == String::npos && name != "." && name != "..";
}
}  // namespace

ArpKernelIntfSm::ArpKernelIntfSm(Inputs inputs) : in(std::move(inputs)), alarm_(in.clock) {
  watch(&alarm_, &Kuv::Alarm::due, &ArpKernelIntfSm::handleTime);
  watch(in.arpCommonData, &Arp::CommonData::kernelVrfIntfStatusDirChanged,
        &ArpKernelIntfSm::handleKernelVrfIntfStatusDir);
  watch(in.arpConfig, &Arp::Config::proxyMaxDelayChanged, &ArpKernelIntfSm::handleProxyMaxDelay);
  watch(in.ip6Status, &Ip6::Status::intfChanged, &ArpKernelIntfSm::handleIp6Intf);
  TRACE(8, "");
  doConfigureDefaults();
  if (!in.arpCommonData) return;
  // Directories that exist already take the same path as those that are reported later.
  for (auto const& [vrfName, dir] : in.arpCommonData->kernelVrfIntfStatusDir()) handleKernelVrfIntfStatusDir(vrfName);
}

// The list is built for each use, so a write takes the proxy delay of that moment. The pointers
// refer to the counters of this object.
std::vector<ArpKernelIntfSm::Setting> ArpKernelIntfSm::settings() {
  std::vector<Setting> settings{
      {"base_reachable_time_ms", in.procSetting.baseReachableTime, &baseReachableTimeMsErrors_},
      {"delay_first_probe_time", in.procSetting.delayFirstProbeTime, &delayFirstProbeTimeErrors_},
      {"gc_stale_time", in.procSetting.gcStaleTime, &gcStaleTimeErrors_}};
  if (in.arpConfig) settings.push_back({"proxy_delay", ticks(in.arpConfig->proxyMaxDelay()), &proxyDelayErrors_});
  return settings;
}

// Writes the defaults of the agent's own namespace. They only exist if this is the machine's first namespace.
void ArpKernelIntfSm::doConfigureDefaults() {
  // Both families are checked before anything is written, so the defaults are set for both or for
  // neither.
  bool there = true;
  for (auto const af : {Kovnet::ipv4(), Kovnet::ipv6()}) {
    auto const path = getProcSysNetNeighPath(af, "default", "");
    struct stat status {};
    if (stat(path.c_str(), &status) == 0) continue;
    TRACE(1, "stat failed on {} {}: {}", path, errno, std::strerror(errno));
    there = false;
  }
  if (!there) return;
  for (auto const& [key, value, errors] : settings()) {
    writeProc(getProcSysNetNeighPath(Kovnet::ipv4(), "default", key), value);
    writeProc(getProcSysNetNeighPath(Kovnet::ipv6(), "default", key), value);
  }
}

void ArpKernelIntfSm::handleKernelVrfIntfStatusDir(String const& vrfName) {
  if (auto const dir = in.arpCommonData->kernelVrfIntfStatusDir(vrfName)) {
    kernelVrfIntfStatusDirIs(vrfName, {.owner = this, .dir = dir});
  } else {
    kernelVrfIntfStatusDirDel(vrfName);
  }
}

void ArpKernelIntfSm::handleIp6Intf(IntfId intfId) {
  auto const status = in.ip6Status->intf(intfId);
  auto const l3Status = status ? status->l3Status() : nullptr;
  if (l3Status) doBacklogAdd(intfId, l3Status->vrf().stringValue());
}

void ArpKernelIntfSm::handleProxyMaxDelay() {
  TRACE(8, "");
  // Queues all known devices again. The new delay is not passed along, because settings() reads it
  // when each device is written.
  for (auto const& [vrfName, vrf] : kernelVrfIntfStatusDir()) vrf->handleKernelIntf();
}

void ArpKernelIntfSm::doBacklogAdd(IntfId intfId, String const& vrfName) {
  TRACE(8, "add {} in vrf {}", intfId, vrfName);
  backlogIs({intfId, vrfName});
  // Makes the alarm due on the next turn, even if an interrupted run had set it to a later time.
  alarm_.timeMinIs(0);
}

void ArpKernelIntfSm::doBacklogDel(IntfId intfId, String const& vrfName) {
  TRACE(8, "delete {} in vrf {}", intfId, vrfName);
  backlogDel({intfId, vrfName});
}

void ArpKernelIntfSm::handleDel(String const& vrfName) {
  TRACE(8, "in vrf {}", vrfName);
  // Keys are sorted by VRF and then by interface, so those of the VRF are adjacent and the first
  // key of another VRF ends the search.
  for (auto const& key : backlog().from({IntfId(0), vrfName})) {
    if (key.vrfName != vrfName) return;
    doBacklogDel(key.intfId, vrfName);
  }
}

void ArpKernelIntfSm::handleTime() {
  TRACE(8, "");
  auto const deadline = Kuv::System::currentTime() + backlogQuantum();
  U64 processed = 0;
  bookmarkIs({});
  for (auto const& key : backlog()) {
    // The first key is processed without a look at the clock, so each run makes progress however
    // short the quantum is.
    if (processed && Kuv::System::currentTime() > deadline) {
      // The bookmark only records where the run stopped. The next run starts at the front of the
      // backlog, which is this key unless smaller ones have been added meanwhile.
      bookmarkIs(key);
      yieldBeforeFinishingCountInc();
      alarm_.timeMinIs(backlogDelay());
      break;
    }
    doBacklogProcess(key);
    // The key goes even if its device was not found or not written. It is tried again only when
    // something queues it again, so a failing device cannot keep the alarm busy.
    backlogDel(key);
    ++processed;
  }
  updatesProcessedInc(processed);
  dispatchCountInc();
}

void ArpKernelIntfSm::doBacklogProcess(IntfVrfName const& key) {
  auto const& [intf, vrf] = key;
  TRACE(8, "process {} in vrf {}", intf, vrf);
  auto const vrfDevices = kernelVrfIntfStatusDir(vrf);
  auto const devices = vrfDevices ? vrfDevices->devices() : nullptr;
  auto const vrfName = VrfName::fromText(vrf);
  auto const status = vrfName && in.allVrfStatusLocal ? in.allVrfStatusLocal->vrf(*vrfName) : nullptr;
  bool const isDefault = vrf == "default";
  // The default VRF lies in the agent's own namespace and needs no status. Another VRF must be
  // active, since its status supplies the namespace to enter.
  if (!devices || (!isDefault && (!status || status->state() != Ip::active))) {
    TRACE(1, "did not find vrf {} for {}", vrf, intf);
    return;
  }
  auto const device = devices->intfStatusAndDeviceName(intf).deviceName;
  if (!isDeviceName(device)) {
    TRACE(1, "did not find device for {} in vrf {}", intf, vrf);
    return;
  }
  TRACE(9, "{} is device {}", intf, device);
  if (isDefault) return writeDevice(device);

  auto const netNs = status->networkNamespace();
  TRACE(9, "setting ns to {}", netNs);
  // Paths below /proc/sys/net show the namespace of the calling thread, so the same path reaches
  // another device while this object exists.
  Kovnet::InNetNs const inside(netNs.c_str());
  if (!inside) {  // otherwise the agent's own device of that name would be written
    TRACE(1, "could not enter ns {} for {} {}: {}", netNs, intf, errno, std::strerror(errno));
    return;
  }
  writeDevice(device);
  TRACE(9, "resetting ns to default");
}

void ArpKernelIntfSm::writeDevice(String const& device) {
  for (auto const& [key, value, errors] : settings()) {
    for (auto const af : {Kovnet::ipv4(), Kovnet::ipv6()}) {
      auto const path = getProcSysNetNeighPath(af, device, key);
      if (writeProc(path, value)) continue;
      TRACE(1, "ERROR for writeProc() for {}", path);
      // Failures for IPv6 are only traced. A device on which IPv6 is off has no such settings, and
      // it is queued again through handleIp6Intf().
      if (af == Kovnet::ipv4()) errors->set(errors->get() + 1);
    }
  }
}

ArpKernelIntfSm::NestedSm_KernelVrfIntfStatusDir::NestedSm_KernelVrfIntfStatusDir(Inputs inputs)
    : in(std::move(inputs)) {
  watch(in.dir, &Interface::DeviceVrfIntfStatusDir::deviceIntfStatusDirChanged,
        &NestedSm_KernelVrfIntfStatusDir::handleDeviceIntfStatusDir);
  handleDeviceIntfStatusDir(nullptr);
}

void ArpKernelIntfSm::NestedSm_KernelVrfIntfStatusDir::handleDeviceIntfStatusDir(
    Ptr<Interface::DeviceIntfStatusDir const> const& old) {
  unwatch(old);
  // The old directory's keys must go before the new directory's interfaces are queued below, since
  // both have the same VRF name and would be deleted together.
  if (old) in.owner->handleDel(in.dir->name());
  if (!devices()) return TRACE(8, "handle delete of deviceIntfStatusDir");
  TRACE(8, "handle initial state of kernel interfaces");
  watch(devices(), &Interface::DeviceIntfStatusDir::intfStatusAndDeviceNameChanged,
        [this](IntfId intfId) { handleKernelIntf(intfId); });
  handleKernelIntf();
}

void ArpKernelIntfSm::NestedSm_KernelVrfIntfStatusDir::handleKernelIntf() {
  if (!devices()) return;
  for (auto const& [intfId, device] : devices()->intfStatusAndDeviceName()) handleKernelIntf(intfId);
}

void ArpKernelIntfSm::NestedSm_KernelVrfIntfStatusDir::handleKernelIntf(IntfId intfId) {
  auto const vrfName = in.dir->name();
  // The notification does not say what has happened, so the directory's present content decides
  // between queueing and dropping.
  if (devices()->intfStatusAndDeviceNameHas(intfId)) {
    TRACE(8, "added {} to vrf {}", intfId, vrfName);
    in.owner->doBacklogAdd(intfId, vrfName);
  } else {
    TRACE(8, "deleted {} from vrf {}", intfId, vrfName);
    in.owner->doBacklogDel(intfId, vrfName);
  }
}

}  // namespace ArpKernel
