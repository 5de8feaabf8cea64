// Declares the requests to write or restore a neighbour cache file, and the class that writes such a file.
//
// A request is an entry in Config, with the file's path as its key. Each increment of its opCount requests another run.
// The run is complete when Status has the same opCount.
//
// ArpFileLogger writes the file in slices, on later turns of the event loop: first a line with the version, then a line
// for each neighbour. It writes to a new file in the same directory, and gives it the old file's name at the end. So
// readers always find a complete file, either the old or the new one. While the logger writes, it keeps its own
// references to the collections. So the caller may remove them and fill new ones at once.
#pragma once

#include "Kuv/Loop.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpTable.h"

namespace Arp {
namespace File {
using namespace Model;

// fileLog... writes the file, fileRestore... restores its neighbours. Names with Arp concern only IPv4, those with
// Neighbor only IPv6, the others both. fileRestoreZdu is for a hitless reload.
enum class Mode : U8 {
  fileLog,
  fileRestore,
  fileLogArp,
  fileRestoreArp,
  fileLogNeighbor,
  fileRestoreNeighbor,
  fileRestoreZdu
};

enum class ErrorCode : U8 { none, restored = 2, outOfTime = 3 };

// Written by the requester
struct Entry : Kuv::Entity {
  KUV_KEY(String, name)  // the file's path
  KUV_ATTRIBUTE(Mode, fileMode)
  KUV_ATTRIBUTE(Kuv::Seconds, timeout)  // how long a restore may take
  KUV_ATTRIBUTE(U32, opCount)
  KUV_ATTRIBUTE(bool, skipMac)
};

// Written by InputSelector; on a standby, by ArpSsoFileRestoreSm
struct Config : Kuv::Entity {
  KUV_NAMED(Config)
  KUV_CHILDREN(String, Entry, fileEntry)
  // Returns the existing entry if it has this mode and timeout. Otherwise replaces it with a new one, which already has
  // its mode and timeout when watchers are notified.
  Ptr<Entry> fileEntryIs(String const& name, Mode mode, Kuv::Seconds timeout);
};

// Written by clients, the file, ArpPersistSm, ArpZduSm
namespace Input {
struct Config : File::Config {
  using File::Config::Config;
};
}  // namespace Input

// Written by ArpFileLoggerSm, ArpFileRestoreSm
struct Status : Kuv::Entity {
  KUV_NAMED(Status)
  KUV_MAP(String, U32, opCount)
  KUV_MAP(String, ErrorCode, errCode)
};

}  // namespace File

struct ArpIntfCollection : Kuv::Entity {
  KUV_KEY(IntfId, intfId)
  KUV_MAP(IpGenAddr, ArpGenEntry, arpGenEntry, .ipGenAddr)
};

class ArpFileLogger : public Kuv::StateMachine {  // base of ArpFileLoggerSm
 public:
  ArpFileLogger(String fileName, Ptr<Kuv::Clock const> clock);
  ~ArpFileLogger() override;
  KUV_CHILDREN(IntfId, ArpIntfCollection, arpCollection)
  // Writes the collections that are in arpCollection now. A call while the file is being written starts from the
  // beginning. The flag has no effect.
  void logArpCollection(bool);

 protected:
  virtual void handleLoggingComplete() = 0;  // called on a later turn, even if writing has failed

 private:
  class Run;
  void handleSlice();
  String const fileName_;
  Kuv::Alarm next_;
  std::unique_ptr<Run> run_;
};

}  // namespace Arp
