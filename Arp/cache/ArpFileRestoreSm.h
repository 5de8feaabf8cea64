// Restores the neighbours of a cache file by adding them to the kernel.
//
// A run starts whenever the request's opCount differs from the one in the status. It replaces a run that is still in
// progress. Its phases are:
//
//   reading     reads the file, in slices
//   restoring   tries to add the remaining neighbours, once a second. Each of them has to wait while its interface, the
//               interface's address, VRF or device is missing, or while the kernel refuses it
//   verifying   all neighbours have been handled. The run waits until the neighbour table has as many entries as were
//               read. Then it reports success, and sleeps until its end
//   end         comes five seconds after the request's timeout. If neighbours are left, the run has failed. The
//               restored neighbours are refreshed, because nothing has confirmed them since they were saved. After a
//               hitless reload, they are refreshed when the whole reload is complete
//
// Except on a standby, the neighbours are also refreshed if the run ends early, for example because its request is
// removed. If a new state machine finds equal opCounts, it has nothing to restore. It still waits and refreshes,
// because the agent may have restarted before the refresh.
//
// The kernel reports the added neighbours, and the managers publish them like all others. Neighbours that are already
// in the table, the configuration or the kernel stay unchanged, because the file is older. On a standby, the file is
// newer, so all its neighbours are written to the kernel. Addresses that now belong to the switch itself are skipped.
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
  struct Target;   // an interface in its current state

  void handleDestruction() override;
  void restoreArpEntries();
  void handleRun();
  bool parseInputFile();
  bool restorePass();
  bool restoreNeighbor(Target const& target, IpGenAddr const& addr, EthAddr const& mac) const;  // false: it has to wait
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
