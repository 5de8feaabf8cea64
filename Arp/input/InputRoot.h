// The neighbour input pipeline: what all writers have configured, ranked, in one view for each VRF and family.
//
//   NeighborResolutionSm    the neighbours configured on interfaces, by VRF, as one more writer's configuration
//   KuvDirToSourceRootSm    all writers' configurations by source
//   SourceRootMergeSm       of all writers' entries for a neighbour, the preferred one
//   Ip4WinnerSm             IPv4 only: addresses configured both with and without an interface
//   AddressIntfsSm          for each family an index from addresses to interfaces
//   InputPerAfSm            for each family the view, bound to what the stages before have left
//
// ReadySm makes the stages one after the other, each when the one before it has caught up, so none begins over half an
// input. At the end it binds the views and raises the pipeline's flag; the agent waits for it before it serves VRFs.
//
// The root is made once, when the state database is there. makeVrf and cleanupVrf add and remove a VRF everywhere in
// the pipeline where it has a part of its own. The record of what is installed in its kernel (arpInputStatus) stays for
// as long as there is such a VRF: who serves it next finds there what is no longer configured.
#pragma once

#include "Arp/input/AddressIntfsSm.h"
#include "Arp/input/InputPerAfSm.h"
#include "Arp/input/Ip4WinnerSm.h"
#include "Arp/input/KuvDirToSourceRootSm.h"
#include "Arp/input/NeighborResolutionRoot.h"
#include "Arp/input/SourceRootMergeSm.h"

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

// Looks a configured neighbour up in any VRF that the agent serves. Where there is none it gives the default entry.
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
    Ptr<Kuv::Dir> arpInputConfigLocal;  // the agent's own, the two below among them
    Ptr<InputStatus> arpInputStatus;
    Ptr<InputConfig> proxyInputConfig;
    Ptr<L3::Intf::StatusDir const> l3IntfStatus;
    Ptr<Lib::NeighborResolution::Config::SourceRoot const> neighborResolutionSourceRoot;
    Ptr<InputConfig> neighborResolutionInputConfig;
    Ptr<ReadyStatus> readyStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit Root(Inputs inputs);
  void makeVrf(L3::VrfName const& vrfName, NamespaceName const& ns);
  void cleanupVrf(L3::VrfName const& vrfName);  // nobody serves it for now
  // There is no such VRF any more, but perhaps its namespace still: what is installed there goes, in slices of the
  // task. False: some is left, and the record says what.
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
