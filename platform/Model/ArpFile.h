// Neighbour cache files: who wants one written or read, and the writer.
//
// A request is an entry under the file's path; how it ended is told in Status. ArpFileLogger writes neighbours to the
// file in slices on later turns of the loop: first a line with the version, then a line for each neighbour. It fills a
// new file beside the old one and renames it at the end, so a reader finds the old file or the new one, whole. It keeps
// the collections of its run, so the caller may take them out and fill new ones at once.
#pragma once

#include "Kuv/Loop.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpTable.h"

namespace Arp {
namespace File {
using namespace Model;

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
  KUV_ATTRIBUTE(Kuv::Seconds, timeout)
  KUV_ATTRIBUTE(U32, opCount)
  KUV_ATTRIBUTE(bool, skipMac)
};

// Written by InputSelector
struct Config : Kuv::Entity {
  KUV_NAMED(Config)
  KUV_CHILDREN(String, Entry, fileEntry)
  // The entry there is when mode and timeout are the same, else another, complete before anybody is told of it.
  Ptr<Entry> fileEntryIs(String const& name, Mode mode, Kuv::Seconds timeout);
};

// Written by the file, ArpPersistSm, ArpZduSm, ArpSsoFileRestoreSm
namespace Input {
struct Config : File::Config {
  using File::Config::Config;
};
}  // namespace Input

// Written by the cache writer and the restore engine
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
  // Writes what arpCollection holds now; a call during a run starts over. The flag means nothing.
  void logArpCollection(bool);

 protected:
  virtual void handleLoggingComplete() = 0;  // on a later turn, also after a run that failed

 private:
  class Run;
  void handleSlice();
  String const fileName_;
  Kuv::Alarm next_;
  std::unique_ptr<Run> run_;
};

}  // namespace Arp
