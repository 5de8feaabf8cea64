// Serves the requests for cache files. For each request, a state machine writes the file or restores from it, depending
// on the request's mode.
//
// If a request is replaced by another one for the same file, its state machine is replaced, too, and its opCount is
// removed from the status. At the start, the opCounts of files without a request are removed from the status.
#pragma once

#include "Arp/cache/ArpFileLoggerSm.h"
#include "Arp/cache/ArpFileRestoreSm.h"

namespace Arp::File {

class ConfigSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Config const> config;
    Ptr<Status> status;
    CacheInputs neighbors;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ConfigSm(Inputs inputs);
  KUV_CHILDREN(String, ArpLogger::ArpFileLoggerSm, arpLoggerSm)
  KUV_CHILDREN(String, ArpRestore::ArpFileRestoreSm, arpRestoreSm)

 private:
  void handleFileEntry(String const& fileName);
};

}  // namespace Arp::File
