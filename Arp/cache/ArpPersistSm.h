// Keeps the neighbours over a reboot: decides once a boot what is restored, and has the table written every few
// minutes.
//
// The file of the previous boot is renamed to "..._recover", out of the way of this boot's writing, and restored from
// there. While the neighbours come back the table is nearly empty, so the first writing waits for one interval; when
// the switch reboots before that, the next boot finds no cache file and takes the "_recover" file again.
//
// The decision waits until the sizes of the hardware's tables are known. Its requests stand in the agent's input, which
// outlives the agent: a machine that finds one there, to restore or to write, knows that the decision has been taken.
// The request to restore goes once its time is over, so that nothing brings back hours later who has long left.
// Nothing is restored when persistence is off, when a standby takes over, whose kernel has the neighbours already, or
// when a hitless reload has saved them later, in a file of its own.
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
    bool standbyMode;  // it was a standby's before
    String cacheFileName, legacyCacheFileName;
    Kuv::Seconds loggerInterval;
    Ptr<Arp::Config const> arpConfig;
    Ptr<Arp::Hardware::Status const> arpHardwareStatus;
    String reloadFileName = {};  // of a hitless reload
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
  bool arpRestoreComplete_ = false;  // the decision has been taken
  Kuv::Seconds restoreEnd_ = Kuv::never;
  Kuv::Alarm nextWrite_;
};

}  // namespace ArpLogger
