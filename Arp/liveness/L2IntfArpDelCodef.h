// Deletes neighbours of a VRF from the kernel when they can't be reached through their layer-2 port any more.
//
// When a port goes down or is removed, all neighbours behind it are deleted. When only a MAC leaves the port, the
// neighbours with this MAC are deleted. A backlog lists what must be deleted, either a whole port or one address behind
// a port, and is processed in slices. If a port is up again before its turn, its neighbours stay. Each neighbour is
// deleted only once: if the kernel refuses, the neighbour will age.
#pragma once

#include <map>
#include <set>

#include "Arp/kernel/KernelNeighborDel.h"
#include "Kovkit/Task.h"

namespace Arp {
class L2IntfArpDelCodef;

struct ArpAndSvi {
  IpGenAddr ipGenAddr;
  EthAddr ethAddr;
  IntfId svi;
  KUV_VALUE(ArpAndSvi, ipGenAddr, ethAddr, svi)
};
using L2IntfToArp = std::set<ArpAndSvi>;  // the neighbours behind a port, ordered by address

struct L2IntfIdAndIp {
  IntfId intfId;
  IpGenAddr ipGenAddr = {};  // unset: all neighbours behind the port
  KUV_VALUE(L2IntfIdAndIp, intfId, ipGenAddr)
};

// Watches the state of a port with neighbours behind it.
class L2IntfStatusSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Interface::IntfStatus const> intfStatus;
    L2IntfArpDelCodef* parent;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit L2IntfStatusSm(Inputs inputs);

 private:
  void handleOperStatus();
};

class L2IntfArpDelCodef : public Kovkit::CodefBase {
 public:
  struct Inputs {
    VrfName vrfName;
    Ptr<Kuv::Clock const> clock;
    Ptr<Interface::AllIntfStatusDir const> allIntfStatusDir;
    KernelNeighborDel neighborDel;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit L2IntfArpDelCodef(Inputs inputs);

  // Anything but an Ethernet port or a Port-Channel is ignored.
  void addArpToL2Intf(IntfId l2Intf, ArpAndSvi const& neighbor);
  void delArpFromL2Intf(IntfId l2Intf, ArpAndSvi const& neighbor);
  void addBacklog(L2IntfIdAndIp const& item);
  void delBacklog(L2IntfIdAndIp const& item);

  KUV_CHILDREN(IntfId, L2IntfStatusSm, l2IntfStatusSm)
  KUV_SET(L2IntfIdAndIp, backlog)
  KUV_MAP(IntfId, U64, arpDeleteCount)  // by port
  KUV_ATTRIBUTE(U32, netlinkErrCount)

 private:
  std::uint32_t backlogSize() const override { return std::uint32_t(backlog().size()); }
  std::uint32_t processBacklog(Kuv::Seconds start) override;
  void handleIntf(IntfId l2Intf);
  void deleteArp(IntfId l2Intf, ArpAndSvi const& neighbor);
  void forget(IntfId l2Intf);

  std::map<IntfId, L2IntfToArp> l2IntfToArp_;
};

}  // namespace Arp
