// Keeps a standby's kernel in step with the active supervisor: requests a restore whenever a new copy of the active
// supervisor's cache file has arrived.
//
// The request has no timeout, and stays when this state machine ends.
#pragma once

#include "Kuv/StateMachine.h"
#include "Model/ArpFile.h"
#include "Stage/Entities.h"

namespace ArpSsoSync {
using namespace Model;

class ArpSsoFileRestoreSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Arp::File::Config> arpFileConfig;
    String cacheFileName;
    Ptr<FileReplication::FileStatus const> fileStatus;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpSsoFileRestoreSm(Inputs inputs) : in(std::move(inputs)) {
    watch(in.fileStatus, &FileReplication::FileStatus::lastSynchronizedChanged,
          &ArpSsoFileRestoreSm::handleLastSynchronized);
    handleLastSynchronized();
  }

 private:
  static inline constinit Pelmo::TraceScope const traceScope{"ArpSsoFileSyncer"};
  void handleLastSynchronized() {
    auto const request = in.arpFileConfig->fileEntryIs(in.cacheFileName, Arp::File::Mode::fileRestore, Kuv::never);
    TRACE(8, "fileStatus is {}, lastSynchronized is {}", in.fileStatus->status(), in.fileStatus->lastSynchronized());
    if (in.fileStatus->status() == FileReplication::FileStatus::Status::synchronized) request->opCountInc();
  }
};

}  // namespace ArpSsoSync
