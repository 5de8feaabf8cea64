// The switch's interfaces, and which kernel device each of them is.
//
// An interface status names its device. The device exists while the kernel has an interface of that name in the VRF's
// namespace, and may come back with another index. KniIntfStatusManager joins the two for one namespace: an interface
// is in the device directory exactly while its status names a device that the kernel has there. What did not change is
// told to nobody.
//
// The three status directories hold the same objects. A device name is unique on the switch, so neither the local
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

// Made by VrfManagers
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
  KUV_MAP(String, IntfId, deviceToName)  // of every interface status, also without a kernel device

 private:
  void handleInterface(KernelNetInfo::InterfaceKey const& key);
  void handleIntfStatus(IntfId id, Ptr<IntfStatus> const& old);
  void forget(String const& device, IntfId id);
  void join(IntfId id);
};

// Made by AllVrfDir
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
