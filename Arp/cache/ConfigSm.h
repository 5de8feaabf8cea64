// Serves the requests for cache files: each has a machine that writes the file or restores from it, as its mode says.
//
// Another request under the same name is another machine, and the finished count of the old one goes with it. What was
// told of files that nobody asks for any more goes at the next start.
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
