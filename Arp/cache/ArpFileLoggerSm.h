// Writes the neighbour table to a cache file: once when it is made, then whenever the request's count is raised.
//
// First a snapshot is taken, by interface and in slices, then the file is written (ArpFileLogger). There is one write
// at a time. It serves the count that stood when its snapshot began, and that count is what the requester finds in the
// status; one that was raised meanwhile gets the next write. Management and internal interfaces stay out of the file.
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
  std::optional<U32> served_;  // the count of the write in progress
};

}  // namespace ArpLogger
