#include "Arp/input/InputRoot.h"

#include <net/if.h>
#include <sys/socket.h>

#include "Arp/input/InputTrace.h"
#include "Arp/view/RingFile.h"
#include "Kovnet/NetNs.h"
#include "Neighbor/Neigh.h"

namespace Arp::Input {

namespace {
unsigned ifIndexIn(NamespaceName const& ns, String const& device) {  // 0: the device isn't there any more
  Kovnet::InNetNs const inside(ns.c_str());
  return inside ? if_nametoindex(device.c_str()) : 0;
}

void neighborDel(int socket, unsigned ifIndex, IpGenAddr const& addr) {
  addr.isV4() ? ipNeighDel(socket, ifIndex, addr.v4Addr(), NeighState::permanent)
              : ip6NeighDel(socket, ifIndex, addr.v6Addr(), NeighState::permanent);
}
}  // namespace

Brisktrace::TraceHandle* traceHandle = nullptr;

void doInit() {
  if (traceHandle) return;
  traceHandle = Brisktrace::initialize_handle(ringFile("ArpInput"), {1, 1, 0, 1000, 1000, 0, 0, 0, 100, 0});
  TRACE(1, "tracing initialized");
}

Brisktrace::TraceHandle* bkHandle() { return traceHandle; }

ReadySm::ReadySm(Inputs inputs) : in(std::move(inputs)) {
  when(in.neighborResolutionReadyStatus, &ReadySm::handleNeighborResolutionReadyStatus);
}

void ReadySm::handleNeighborResolutionReadyStatus() {
  auto const sm = kuvDirToSourceRootSmIs({in.arpInputConfig, in.arpInputConfigLocal, sourceRoot(), in.kovxSmControl});
  when(sm->outputState(), &ReadySm::handleKuvDirToSourceRootReady);
}

void ReadySm::handleKuvDirToSourceRootReady() {
  auto const sm = sourceRootMergeSmIs({sourceRoot(), preWinnerConfigPerAfIp4(), configPerAfIp6(), in.kovxSmControl});
  when(sm->outputState(), &ReadySm::handleSourceRootMergeReady);
}

void ReadySm::handleSourceRootMergeReady() {
  auto const winner = ip4WinnerSmIs({preWinnerConfigPerAfIp4(), configPerAfIp4(), in.kovxSmControl});
  when(winner->outputState(), &ReadySm::handleIp4WinnerReady);
  auto const index = addressIntfsSmIp6Is({configPerAfIp6(), addressIntfsPerAfIp6(), in.kovxSmControl});
  when(index->outputState(), &ReadySm::handleAddressIntfsReady);
}

void ReadySm::handleIp4WinnerReady() {
  auto const index = addressIntfsSmIp4Is({configPerAfIp4(), addressIntfsPerAfIp4(), in.kovxSmControl});
  when(index->outputState(), &ReadySm::handleAddressIntfsReady);
}

void ReadySm::handleAddressIntfsReady() {
  for (auto const& index : {addressIntfsSmIp4(), addressIntfsSmIp6()}) {
    if (!index || !index->ready()) return;
  }
  inputPerAfSmIp4Is({configPerAfIp4(), addressIntfsPerAfIp4(), in.inputPerAfIp4});
  inputPerAfSmIp6Is({configPerAfIp6(), addressIntfsPerAfIp6(), in.inputPerAfIp6});
  in.readyStatus->readyIs(true);
}

InputConfigEntry ConfigLookupHelper::fromVrfConfigKey(L3::VrfName const& vrfName, InputConfigKey const& key) const {
  if (!key.addr.isV4() && !key.addr.isV6()) return {};
  auto const vrf = (key.addr.isV4() ? in.inputPerAfIp4 : in.inputPerAfIp6)->vrf(vrfName);
  return vrf ? vrf->fromConfigKey(key) : InputConfigEntry();
}

InputConfigEntry ConfigLookupHelper::fromVrfIpIntfId(L3::VrfName const& vrfName, IpGenAddr const& addr,
                                                     IntfId intfId) const {
  return fromVrfConfigKey(vrfName, {addr, intfId});
}

Root::Root(Inputs inputs) : in(std::move(inputs)) {
  taskGroupIs({"ArpInput", 3, 2, Kovkit::TaskSchedulerRoot::findOrCreateScheduler()});
  Kovx::SmControl const control{.scheduler = taskGroup(), .bkHandle = bkHandle()};
  configLookupHelperIs({inputPerAfIp4(), inputPerAfIp6()});
  neighborResolutionRootIs({in.l3IntfStatus, in.neighborResolutionSourceRoot, in.neighborResolutionInputConfig, control,
                            neighborResolutionReadyStatus()});
  readySmIs({neighborResolutionReadyStatus(), in.arpInputConfig, in.arpInputConfigLocal, inputPerAfIp4(),
             inputPerAfIp6(), control, in.readyStatus});
}

void Root::makeVrf(L3::VrfName const& vrfName, NamespaceName const& ns) {
  TRACE(1, "vrfName {}", vrfName);
  inputPerAfIp4()->vrfIs(vrfName);
  inputPerAfIp6()->vrfIs(vrfName);
  in.proxyInputConfig->vrfIs(vrfName);
  in.arpInputStatus->vrfIs(vrfName)->networkNamespaceIs(ns);
}

void Root::cleanupVrf(L3::VrfName const& vrfName) {
  TRACE(1, "vrfName {}", vrfName);
  inputPerAfIp4()->vrfDel(vrfName);
  inputPerAfIp6()->vrfDel(vrfName);
  in.proxyInputConfig->vrfDel(vrfName);
}

bool Root::forgetVrf(L3::VrfName const& vrfName, Kovkit::Task const& task) {
  auto const status = in.arpInputStatus->vrf(vrfName);
  if (!status) return true;
  auto const ns = status->networkNamespace();
  Kovnet::netlinkHandle kernel{};
  Kovnet::createNetlinkSocket(kernel, 0, ns.c_str(), SOCK_DGRAM, true, 0);  // fails if the namespace is gone, too
  Kovnet::Descriptor const socket(kernel.fd);
  for (auto* const intfs : {&status->ipv4_, &status->ipv6_}) {
    for (auto const& [intfId, intf] : intfs->walk()) {
      auto const intfStatus = in.intfStatusAll->intfStatus(intfId);
      auto const ifIndex = ifIndexIn(ns, intfStatus ? intfStatus->deviceName() : intfId.stringValue());
      for (auto const& [addr, entry] : intf->entry()) {
        if (ifIndex != 0 && entry.type == ArpType()) neighborDel(socket.get(), ifIndex, addr);
        intf->entryDel(addr);
        if (task.taskShouldYield()) return false;
      }
      intfs->del(intfId);
    }
  }
  TRACE(1, "vrfName {} in {}", vrfName, ns);
  in.arpInputStatus->vrfDel(vrfName);
  return true;
}

}  // namespace Arp::Input
