// The kernel's neighbour timers of every device that carries one of the agent's interfaces.
//
// Whoever ages neighbours must be alone in it: on the active supervisor the agent sets the kernel's timers so long that
// it never ages an entry, on a standby it gives the kernel ordinary ones. The default entries of the agent's own
// namespace are written when the machine is made. After that a backlog of (VRF, interface) pairs, filled by the VRFs'
// device directories, is written on later turns in slices of 0.05 s; for a VRF in another namespace the thread enters
// that namespace meanwhile. A device that begins to speak IPv6 is written again: the kernel has made new settings for
// it, as after an MTU below 1280.
#pragma once

#include "Arp/view/CommonData.h"
#include "Kuv/Loop.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpConfig.h"
#include "Model/Ip.h"

namespace Arp {

// Texts for the kernel's settings of a device: milliseconds, seconds, seconds.
struct ProcSetting {
  String baseReachableTime, delayFirstProbeTime, gcStaleTime;
  explicit operator bool() const { return *this != ProcSetting(); }
  KUV_VALUE(ProcSetting, baseReachableTime, delayFirstProbeTime, gcStaleTime)
};
// The active agent ages neighbours itself, so the kernel must not; on a standby the kernel does.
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
  auto operator<=>(IntfVrfName const& other) const {  // a VRF's interfaces stand together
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

  KUV_ATTRIBUTE(U32, baseReachableTimeMsErrors)  // refused writes to a device, IPv4 only
  KUV_ATTRIBUTE(U32, delayFirstProbeTimeErrors)
  KUV_ATTRIBUTE(U32, gcStaleTimeErrors)
  KUV_ATTRIBUTE(U32, proxyDelayErrors)
  KUV_ATTRIBUTE(U64, updatesProcessed)
  KUV_ATTRIBUTE(U64, dispatchCount)
  KUV_ATTRIBUTE(U64, yieldBeforeFinishingCount)
  KUV_SET(IntfVrfName, backlog)
  KUV_ATTRIBUTE(Kuv::Seconds, backlogDelay)  // when an interrupted run goes on: on the next turn
  KUV_ATTRIBUTE(Kuv::Seconds, backlogQuantum, 0.05)
  KUV_ATTRIBUTE(IntfVrfName, bookmark)  // where the last run stopped; empty: it did not

  void doConfigureDefaults();
  void handleTime();
  void handleProxyMaxDelay();
  void doBacklogAdd(IntfId intfId, String const& vrfName);
  void doBacklogDel(IntfId intfId, String const& vrfName);
  void doBacklogProcess(IntfVrfName const& key);
  void handleDel(String const& vrfName);

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"ArpKernel", "ArpKernelIntfSm"};

  // One VRF's devices.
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

  Kuv::Alarm clock_;
};

}  // namespace ArpKernel
