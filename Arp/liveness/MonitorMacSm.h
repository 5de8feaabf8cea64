// Neighbours of a VRF that are reached through a bridge, and leave with their MAC or port.
//
// A neighbour on an SVI ("Vlan10") is behind the port on which the bridging table has the neighbour's MAC. When the MAC
// leaves that table, or the port goes down or vanishes, the neighbour cannot be reached any more, long before it would
// be given up for its silence. So it is taken from the kernel at once (L2IntfArpDelCodef.h), and learned anew wherever
// it turns up.
//
// An SVI is followed when its own setting says so; without one, when the one for all does. Here stand the learned
// neighbours of those SVIs, by VLAN, address and MAC.
#pragma once

#include "Arp/liveness/L2IntfArpDelCodef.h"
#include "Arp/liveness/TableReview.h"
#include "Model/ArpConfig.h"
#include "Model/Virtual.h"

namespace Arp {

struct MacToIp {
  std::set<IpGenAddr> ipGenAddr;
  IntfId l2Intf;  // where the bridging table last had the MAC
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

  // The neighbour table has this entry, perhaps changed, or no longer.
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
