// Deletes neighbours behind a bridge when their MAC or port is gone.
//
// A neighbour on an SVI (a VLAN interface, such as "Vlan10") is behind the port on which the bridging table has its
// MAC. When the MAC is removed from that table, or the port goes down or is removed, the neighbour can't be reached any
// more. Aging would notice this much later. So the neighbour is deleted from the kernel at once (L2IntfArpDelCodef.h),
// and learned again wherever it appears.
//
// An SVI is monitored if its own setting (monitorMac) enables this. If that is unset, the global setting decides. This
// state machine stores the learned neighbours of the monitored SVIs, by VLAN, address and MAC.
#pragma once

#include "Arp/liveness/L2IntfArpDelCodef.h"
#include "Arp/liveness/TableReview.h"
#include "Model/ArpConfig.h"
#include "Model/Virtual.h"

namespace Arp {

struct MacToIp {
  std::set<IpGenAddr> ipGenAddr;
  IntfId l2Intf;  // the port where the bridging table last had the MAC
};

struct FidToArp {
  IntfId svi;
  std::map<IpGenAddr, EthAddr> ipToMac;
  std::map<EthAddr, MacToIp> macToIp;
};

class MonitorMacSm : public Kuv::StateMachine, public TableReader {
 public:
  struct Inputs {
    VrfName vrfName;
    VrfId vrfId;
    Ptr<Config const> arpConfig;
    Ptr<Quarm::Bridging::Status const> bridgingStatus;
    Ptr<Interface::AllIntfStatusDir const> allIntfStatusDir;
    Ptr<Kuv::Clock const> clock;
    Ptr<Table::Status const> arpQuarm;
    KernelNeighborDel neighborDel;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit MonitorMacSm(Inputs inputs);

  // Called when an entry was added to the neighbour table or changed, and when it was removed.
  void handleArpGenEntryAdd(Table::ArpEntry const& entry) override;
  void handleArpGenEntryDel(Table::ArpKey const& key);

  KUV_CHILD(L2IntfArpDelCodef, l2IntfArpDelCodef)

 private:
  bool monitorMacEnabled(IntfId svi) const;
  void handleArpIntfConfig(String const& name, Ptr<ArpIntfConfig> const& old);
  void followArpIntfConfig(String const& name);
  void handleMonitorMac(IntfId svi);
  void handleGlobalMonitorMac();
  void handleFdbStatus(::Bridging::HostKey const& key);

  void forget(FidToArp& fid, IpGenAddr const& addr);
  void clearFidToArp(IntfId svi);

  std::map<U16, FidToArp> fidToArp_;  // by VLAN
  KUV_CHILD(TableReview, tableReview)
};

}  // namespace Arp
