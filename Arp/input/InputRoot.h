// Ranks the neighbours that all writers have configured, and provides them in a view for each VRF and address family.
// This is the input pipeline. It consists of these state machines:
//
//   NeighborResolutionSm    turns the neighbours configured on interfaces into the configuration of one more writer
//   KuvDirToSourceRootSm    collects the configurations of all writers by source
//   SourceRootMergeSm       selects the preferred entry of all writers for each neighbour
//   Ip4WinnerSm             decides between entries with and without an interface for the same IPv4 address
//   AddressIntfsSm          for each family, maps the addresses to their interfaces
//   InputPerAfSm            for each family, connects the view with the results of the other stages
//
// ReadySm creates each of them, except the first one, when the one before has processed all existing input. So none
// starts with incomplete data. Finally ReadySm sets the pipeline's ready flag. The agent doesn't serve any VRF before
// that.
//
// The root is created when the state database is available, and again when an entity that it reads has been replaced.
// makeVrf and cleanupVrf add and remove a VRF in all parts of the pipeline. However, the list of neighbours that are
// installed in the VRF's kernel (arpInputStatus) stays for as long as the VRF exists in the same namespace. When the
// VRF is served again, this list shows which installed neighbours are no longer configured.
#pragma once

#include "Arp/input/AddressIntfsSm.h"
#include "Arp/input/InputPerAfSm.h"
#include "Arp/input/Ip4WinnerSm.h"
#include "Arp/input/KuvDirToSourceRootSm.h"
#include "Arp/input/NeighborResolutionRoot.h"
#include "Arp/input/SourceRootMergeSm.h"
#include "Model/Interface.h"

namespace Arp::Input {

class ReadySm : public Sequencer {
 public:
  struct Inputs {
    Ptr<ReadyStatus const> neighborResolutionReadyStatus;
    Ptr<Kuv::Dir> arpInputConfig;
    Ptr<Kuv::Dir> arpInputConfigLocal;
    Ptr<InputPerAf> inputPerAfIp4;
    Ptr<InputPerAf> inputPerAfIp6;
    Kovx::SmControl kovxSmControl;
    Ptr<ReadyStatus> readyStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ReadySm(Inputs inputs);

  KUV_PART(SourceRoot, sourceRoot)
  KUV_PART(ConfigPerAf, preWinnerConfigPerAfIp4)
  KUV_PART(ConfigPerAf, configPerAfIp4)
  KUV_PART(AddressIntfsPerAf, addressIntfsPerAfIp4)
  KUV_PART(ConfigPerAf, configPerAfIp6)
  KUV_PART(AddressIntfsPerAf, addressIntfsPerAfIp6)

  KUV_CHILD(KuvDirToSourceRootSm, kuvDirToSourceRootSm)
  KUV_CHILD(SourceRootMergeSm, sourceRootMergeSm)
  KUV_CHILD(Ip4WinnerSm, ip4WinnerSm)
  KUV_CHILD(AddressIntfsSm, addressIntfsSmIp4)
  KUV_CHILD(AddressIntfsSm, addressIntfsSmIp6)
  KUV_CHILD(InputPerAfSm, inputPerAfSmIp4)
  KUV_CHILD(InputPerAfSm, inputPerAfSmIp6)

 private:
  void handleNeighborResolutionReadyStatus();
  void handleKuvDirToSourceRootReady();
  void handleSourceRootMergeReady();
  void handleIp4WinnerReady();
  void handleAddressIntfsReady();
};

// Looks up a configured neighbour in any VRF that the agent serves. Returns the default entry if there is none.
class ConfigLookupHelper : public Kuv::Entity {
 public:
  struct Inputs {
    Ptr<InputPerAf const> inputPerAfIp4;
    Ptr<InputPerAf const> inputPerAfIp6;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ConfigLookupHelper(Inputs inputs) : in(std::move(inputs)) {}
  InputConfigEntry fromVrfConfigKey(L3::VrfName const& vrfName, InputConfigKey const& key) const;
  InputConfigEntry fromVrfIpIntfId(L3::VrfName const& vrfName, IpGenAddr const& addr, IntfId intfId) const;
};

class Root : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Kuv::Dir> arpInputConfig;       // other processes' configurations
    Ptr<Kuv::Dir> arpInputConfigLocal;  // the agent's own, including the two below
    Ptr<InputStatus> arpInputStatus;
    Ptr<InputConfig> proxyInputConfig;
    Ptr<L3::Intf::StatusDir const> l3IntfStatus;
    Ptr<Interface::AllIntfStatusDir const> intfStatusAll;
    Ptr<Lib::NeighborResolution::Config::SourceRoot const> neighborResolutionSourceRoot;
    Ptr<InputConfig> neighborResolutionInputConfig;
    Ptr<ReadyStatus> readyStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit Root(Inputs inputs);
  void makeVrf(L3::VrfName const& vrfName, NamespaceName const& ns);
  void cleanupVrf(L3::VrfName const& vrfName);  // the VRF is no longer served, but may still exist
  // Deletes the installed neighbours of a VRF that no longer exists or has another namespace now, because the old
  // namespace may still exist. Works in slices of the task, and returns false while some neighbours are left.
  // arpInputStatus still lists those.
  bool forgetVrf(L3::VrfName const& vrfName, Kovkit::Task const& task);

  KUV_CHILD(Kovkit::TaskGroup, taskGroup)
  KUV_PART(InputPerAf, inputPerAfIp4)
  KUV_PART(InputPerAf, inputPerAfIp6)
  KUV_CHILD(ConfigLookupHelper, configLookupHelper)
  KUV_PART(ReadyStatus, neighborResolutionReadyStatus)
  KUV_CHILD(NeighborResolution::Root, neighborResolutionRoot)
  KUV_CHILD(ReadySm, readySm)
};

}  // namespace Arp::Input
