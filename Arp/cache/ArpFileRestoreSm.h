// Puts the neighbours of a cache file back into the kernel.
//
// A run begins whenever the request's count differs from the status's, in place of one that is still going on:
//
//   reading     the file, in slices
//   restoring   a pass through the neighbours that wait, each second: who can be added now, is. The others wait for
//               their interface, its address, VRF or device, or for a kernel that takes them
//   verifying   all are handled; the neighbour table must come to hold as many as were read. Then the run is told as
//               restored, and sleeps
//   over        the request's time and five seconds have gone by. What was left makes it fail; and the neighbours that
//               were put back are refreshed, since nobody has heard of them since they were saved. After a hitless
//               reload that is done when the whole reload is over
//
// The refresh comes also when the run is ended before. A machine that finds the counts equal has nothing to restore,
// but waits and refreshes: the agent before it may not have come to that.
//
// The kernel tells of what was added, and the managers take it into the table like any other neighbour. Those that the
// table, the configuration or the kernel has already are left alone, since the file is older. On a standby it is newer,
// and all are set. An address that is the switch's own by now is nobody's.
#pragma once

#include "Arp/cache/CacheFile.h"
#include "Arp/cache/CacheInputs.h"
#include "Kovkit/Run.h"
#include "Model/ArpFile.h"

namespace ArpRestore {
using namespace Model;

class ArpFileRestoreSm : public Kuv::StateMachine {
 public:
  struct Inputs : Arp::CacheInputs {
    Ptr<Arp::File::Entry const> arpFileConfig;
    Ptr<Arp::File::Status> arpFileStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpFileRestoreSm(Inputs inputs);
  ~ArpFileRestoreSm() override;

 private:
  struct Restore;  // a run
  struct Target;   // an interface, as it is now

  void handleDestruction() override;
  void restoreArpEntries();
  void handleRun();
  bool parseInputFile();
  bool restorePass();
  bool restoreNeighbor(Target const& target, IpGenAddr const& addr, EthAddr const& mac) const;  // false: it waits
  bool isOwn(IntfId intfId, IpGenAddr const& addr) const;
  bool isArpEntryInQuarm(Target const& target, IpGenAddr const& addr) const;
  bool isArpEntryStatic(Target const& target, IpGenAddr const& addr, EthAddr const& mac) const;
  void targetIs(Target& target, IntfId intfId);
  Pelmo::Descriptor netlinkSocket(VrfName const& vrfName) const;
  void verifyQuarmArpStatus();
  void handleEnd();
  void refresh();

  std::unique_ptr<Restore> restore_;
  Kovkit::Run next_;
};

}  // namespace ArpRestore
