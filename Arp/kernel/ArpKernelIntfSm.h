// Sets the kernel's neighbour timers on every device that belongs to an interface of the switch.
//
// Neighbours must be aged either by the agent or by the kernel, not by both. On the active supervisor, the agent does
// it. So it makes the kernel's timers so long that the kernel never ages an entry. On a standby, the kernel does it,
// with ordinary timers. The active agent also sets how long the kernel may delay its proxy answers.
//
// The defaults of the agent's own namespace are written when this state machine is created. The devices are written on
// later turns of the event loop, in slices of 0.05 s. Their backlog contains pairs (VRF, interface), which come from
// the device directories of the VRFs. If a VRF has another namespace, the thread enters it for the time of writing.
// When IPv6 is enabled on a device again, for example after an MTU below 1280, the kernel has created new settings for
// the device. So it is written again.
#pragma once

#include "Arp/view/CommonData.h"
#include "Kuv/Loop.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpConfig.h"
#include "Model/Ip.h"

namespace Arp {

// Values for the kernel's settings of a device, as text: in milliseconds, seconds and seconds.
struct ProcSetting {
  String baseReachableTime, delayFirstProbeTime, gcStaleTime;
  explicit operator bool() const { return *this != ProcSetting(); }
  KUV_VALUE(ProcSetting, baseReachableTime, delayFirstProbeTime, gcStaleTime)
};
// The active agent ages neighbours itself, so the kernel must not. On a standby, the kernel does it.
struct ActiveProcSetting : ProcSetting {
  ActiveProcSetting() : ProcSetting{"2147483000", "2147483", "2147483"} {}
};
struct StandbyProcSetting : ProcSetting {
  StandbyProcSetting() : ProcSetting{"720000", "60", "60"} {}
};

}  // namespace Arp

namespace ArpKernel {
using namespace Model;

struct IntfVrfName {
  IntfId intfId;
  String vrfName;
  explicit operator bool() const { return *this != IntfVrfName(); }
  KUV_FIELDS(intfId, vrfName)
  bool operator==(IntfVrfName const&) const = default;
  auto operator<=>(IntfVrfName const& other) const {  // keeps the interfaces of a VRF together
    return std::tie(vrfName, intfId) <=> std::tie(other.vrfName, other.intfId);
  }
};

class ArpKernelIntfSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Arp::ProcSetting procSetting;
    Ptr<Arp::CommonData const> arpCommonData;
    Ptr<Ip::AllVrfStatusLocal const> allVrfStatusLocal;
    Ptr<Arp::Config const> arpConfig;  // null on a standby: no proxy delay is written
    Ptr<Kuv::Clock const> clock;
    Ptr<Ip6::Status const> ip6Status = {};
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpKernelIntfSm(Inputs inputs);

  KUV_ATTRIBUTE(U32, baseReachableTimeMsErrors)  // failed writes to a device, IPv4 only
  KUV_ATTRIBUTE(U32, delayFirstProbeTimeErrors)
  KUV_ATTRIBUTE(U32, gcStaleTimeErrors)
  KUV_ATTRIBUTE(U32, proxyDelayErrors)
  KUV_ATTRIBUTE(U64, updatesProcessed)
  KUV_ATTRIBUTE(U64, dispatchCount)
  KUV_ATTRIBUTE(U64, yieldBeforeFinishingCount)
  KUV_SET(IntfVrfName, backlog)
  KUV_ATTRIBUTE(Kuv::Seconds, backlogDelay)  // clock time at which an interrupted run continues; 0: next turn
  KUV_ATTRIBUTE(Kuv::Seconds, backlogQuantum, 0.05)
  KUV_ATTRIBUTE(IntfVrfName, bookmark)  // where the last run was interrupted; empty: it was completed

  void doConfigureDefaults();
  void handleTime();
  void handleProxyMaxDelay();
  void doBacklogAdd(IntfId intfId, String const& vrfName);
  void doBacklogDel(IntfId intfId, String const& vrfName);
  void doBacklogProcess(IntfVrfName const& key);
  void handleDel(String const& vrfName);

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"ArpKernel", "ArpKernelIntfSm"};

  // The devices of one VRF.
  class NestedSm_KernelVrfIntfStatusDir : public Kuv::StateMachine {
   public:
    struct Inputs {
      ArpKernelIntfSm* owner;
      Ptr<Interface::DeviceVrfIntfStatusDir const> dir;
      bool operator==(Inputs const&) const = default;
    } in;
    explicit NestedSm_KernelVrfIntfStatusDir(Inputs inputs);
    void handleKernelIntf(IntfId intfId);
    void handleKernelIntf();  // all of them
    Ptr<Interface::DeviceIntfStatusDir const> devices() const { return in.dir->deviceIntfStatusDir(); }

   private:
    static inline constinit Pelmo::TraceScope const traceScope{"ArpKernel", "ArpKernelIntfSm::KuvArpInputStatusIntf"};
    void handleDestruction() override { in.owner->handleDel(in.dir->name()); }
    void handleDeviceIntfStatusDir(Ptr<Interface::DeviceIntfStatusDir const> const& old);
  };
  KUV_CHILDREN(String, NestedSm_KernelVrfIntfStatusDir, kernelVrfIntfStatusDir)

  struct Setting {
    char const* key;
    String value;
    Kuv::Attribute<U32>* errors;
  };
  std::vector<Setting> settings();
  void handleKernelVrfIntfStatusDir(String const& vrfName);
  void handleIp6Intf(IntfId intfId);
  void writeDevice(String const& device);

  Kuv::Alarm alarm_;
};

}  // namespace ArpKernel
