// Preserves the neighbours across a reboot: decides once per boot what is restored, and requests a write of the
// neighbour table every few minutes.
//
// The previous boot's file is renamed to "..._recover", so that this boot's writes don't overwrite it, and is restored
// from there. During the restore, the neighbour table is nearly empty, so the first write waits for one interval. If
// the switch reboots before that write, the next boot finds no cache file, and uses the "_recover" file again.
//
// The decision is made when the sizes of the hardware's tables are known. It results in requests to restore and to
// write, in "arp/file/input/config/zdu". These requests outlive the agent. So if this state machine finds one when it
// starts, the decision has already been made in this boot. The request to restore is removed when its time is over.
// Otherwise, it could bring back neighbours hours after they have left.
//
// Nothing is restored in three cases: persistence is disabled; a standby takes over, whose kernel already has the
// neighbours; or a hitless reload has saved the neighbours more recently, in its own file.
#pragma once

#include "Kuv/Loop.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpConfig.h"
#include "Model/ArpFile.h"

namespace ArpLogger {
using namespace Model;

class ArpPersistSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Arp::File::Input::Config> arpFileConfig;
    Ptr<Kuv::Clock const> clock;
    bool standbyMode;  // the agent was on a standby before
    String cacheFileName, legacyCacheFileName;
    Kuv::Seconds loggerInterval;
    Ptr<Arp::Config const> arpConfig;
    Ptr<Arp::Hardware::Status const> arpHardwareStatus;
    String reloadFileName = {};  // the file of a hitless reload
    bool operator==(Inputs const&) const = default;
  } in;
  explicit ArpPersistSm(Inputs inputs);
  void inputsIs(Inputs inputs);

  bool ip4PersistEnabled() const { return in.arpConfig->ip4PersistEnabled(); }
  bool ip6PersistEnabled() const { return in.arpConfig->ip6PersistEnabled(); }
  bool legacyIp4PersistEnabled() const { return in.arpConfig->legacyIp4PersistEnabled(); }
  bool legacyIp6PersistEnabled() const { return in.arpConfig->legacyIp6PersistEnabled(); }
  bool anyPersistEnabled() const;

 private:
  void follow();
  void handleArpPersistancy();
  bool hardwareIsKnown() const;
  bool handleArpRestore();
  bool saveNeighborCacheFile(String const& fileName) const;
  Arp::File::Mode restoreMode() const;
  void handleClock();
  void cleanupArpRestore();

  String recoverFileName_;
  bool const reloadHasSaved_;
  bool arpRestoreComplete_ = false;  // the decision has been made
  Kuv::Seconds restoreEnd_ = Kuv::never;
  Kuv::Alarm nextWrite_;
};

}  // namespace ArpLogger
