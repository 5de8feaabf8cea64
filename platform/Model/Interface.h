// Declares the switch's interfaces, and finds the kernel device of each interface.
//
// An interface's status contains the name of its device. The device exists while the kernel has a device of that name
// in the VRF's namespace. A device that is deleted and created again gets another index. KniIntfStatusManager combines
// the status and the device, for one namespace: the device directory contains an interface exactly while the kernel has
// its device. Watchers of the directory are notified only if an entry has changed.
//
// The three status directories contain the same objects. Device names are unique on the switch, so neither the local
// directory nor the filter by namespace has an effect of its own.
#pragma once

#include "Model/KernelNetInfo.h"

namespace Interface {
using namespace Model;

enum class OperStatus : U8 { unknown, up, down };

struct IntfStatus : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_ATTRIBUTE(String, deviceName)
  KUV_ATTRIBUTE(OperStatus, operStatus)
};

// Written by the mirror
struct EthIntfStatus : IntfStatus {
  KUV_ATTRIBUTE(EthAddr, routedAddr)
};

struct EthIntfStatusDir : Kuv::Entity {
  KUV_CHILDREN(IntfId, EthIntfStatus, intfStatus)
};

// Every interface of the switch.
struct AllIntfStatusDir : Kuv::Entity {
  KUV_MAP(IntfId, Ptr<IntfStatus>, intfStatus, ->intfId())
};

struct AllIntfStatusLocalDir : AllIntfStatusDir {};

// Written by KniIntfStatusManager
struct DeviceIntfStatusDir : Kuv::Entity {
  struct IntfStatusAndDeviceName {
    Ptr<IntfStatus const> intfStatus;
    String deviceName;
    U32 ifIndex = 0;
    bool operator==(IntfStatusAndDeviceName const&) const = default;
    KUV_FIELDS(intfStatus, deviceName, ifIndex)
  };
  KUV_MAP(IntfId, IntfStatusAndDeviceName, intfStatusAndDeviceName)
  KUV_MAP(U32, IntfStatusAndDeviceName, intfStatusByIfIndex)
};

// Created by VrfManagers
struct DeviceVrfIntfStatusDir : Kuv::Entity {
  KUV_NAMED(DeviceVrfIntfStatusDir)  // the VRF's name
  KUV_CHILD(DeviceIntfStatusDir, deviceIntfStatusDir)
};

class KniIntfStatusManager : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<AllIntfStatusDir const> allIntfStatusDir;
    Ptr<DeviceIntfStatusDir> deviceIntfStatusDir;
    Ptr<KernelNetInfo::Status const> kniStatus;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit KniIntfStatusManager(Inputs inputs);
  Ptr<DeviceIntfStatusDir> deviceIntfStatusDir() const { return in.deviceIntfStatusDir; }
  KUV_CHILD(KernelNetInfo::Root, kniRoot)
  KUV_MAP(String, IntfId, deviceToName)  // for all interface statuses, with or without a kernel device

 private:
  void handleInterface(KernelNetInfo::InterfaceKey const& key);
  void handleIntfStatus(IntfId id, Ptr<IntfStatus> const& old);
  void forget(String const& device, IntfId id);
  void join(IntfId id);
};

// Created by AllVrfDir
class NetNsIntfStatusManagerRoot : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<AllIntfStatusDir const> allIntfStatusDir;
    Ptr<AllIntfStatusLocalDir const> allIntfStatusLocalDir;
    bool filterByNetNs = true;
    bool operator==(Inputs const&) const = default;
  } in;
  explicit NetNsIntfStatusManagerRoot(Inputs inputs);
  KUV_CHILDREN(NamespaceName, KniIntfStatusManager, intfStatusManager)
  Ptr<KniIntfStatusManager> intfStatusManagerIs(Ptr<DeviceIntfStatusDir> deviceIntfStatusDir,
                                                Ptr<KernelNetInfo::Status const> kniStatus, NamespaceName const& name);
};

}  // namespace Interface
