// Writes the neighbour table to a cache file: once when it is created, and then whenever the request's opCount is
// incremented.
//
// A write begins with a snapshot of the table, taken in slices and grouped by interface. Then the file is written
// (ArpFileLogger). There is one write at a time. It answers all requests that were made before its snapshot began: at
// the end, even if writing has failed, the opCount of that time is copied to the status, where the client sees it. If
// the request's opCount was incremented in the meantime, another write follows. Neighbours on management and internal
// interfaces aren't written.
#pragma once

#include "Kovkit/Passes.h"
#include "Model/ArpFile.h"

namespace ArpLogger {
using namespace Model;
inline constinit Pelmo::TraceScope const traceScope{"ArpLogger"};

class ArpFileLoggerSm : public Arp::ArpFileLogger {
 public:
  struct Inputs {
    Ptr<Arp::Table::Status const> arpQuarm;
    Ptr<Arp::File::Entry const> configEntry;
    Ptr<Arp::File::Status> statusEntry;
    Ptr<Kuv::Clock const> clock;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpFileLoggerSm(Inputs inputs);

 private:
  void handleOpCount();
  void buildArpCollection();
  void handleLoggingComplete() override;

  Kovkit::Run snapshot_;
  Kovkit::Passes passes_;
  std::optional<U32> served_;  // the opCount that the write in progress serves
};

}  // namespace ArpLogger
