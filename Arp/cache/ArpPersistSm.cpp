#include "Arp/cache/ArpPersistSm.h"

#include <unistd.h>

#include <cstring>

#include "Arp/cache/ArpFileLoggerSm.h"

namespace ArpLogger {
using Arp::File::Mode;

namespace {
String recoverNameOf(String const& fileName) { return fileName + "_recover"; }

// Whether a hitless reload has saved the neighbours. Its file is moved away after the restore, but its request stays.
bool hasSaved(ArpPersistSm::Inputs const& in) {
  return in.arpFileConfig->fileEntryHas(in.reloadFileName) || ::access(in.reloadFileName.c_str(), F_OK) == 0;
}
}  // namespace

ArpPersistSm::ArpPersistSm(Inputs inputs)
    : in(std::move(inputs)),
      recoverFileName_(recoverNameOf(in.cacheFileName)),
      reloadHasSaved_(hasSaved(in)),
      nextWrite_(in.clock) {
  watch(&nextWrite_, &Kuv::Alarm::due, &ArpPersistSm::handleClock);
  follow();
}

void ArpPersistSm::inputsIs(Inputs inputs) {
  unwatch(in.arpConfig);
  unwatch(in.arpHardwareStatus);
  in = std::move(inputs);
  follow();
}

void ArpPersistSm::follow() {
  using Arp::Config, Arp::Hardware::Status;
  for (auto const changed : {&Config::ip4PersistEnabledChanged, &Config::ip6PersistEnabledChanged,
                             &Config::legacyIp4PersistEnabledChanged, &Config::legacyIp6PersistEnabledChanged})
    watch(in.arpConfig, changed, &ArpPersistSm::cleanupArpRestore);
  for (auto const changed : {&Status::arpTableSizeChanged, &Status::ip6NeighborTableSizeChanged})
    watch(in.arpHardwareStatus, changed, &ArpPersistSm::handleArpPersistancy);
  handleArpPersistancy();
}

bool ArpPersistSm::anyPersistEnabled() const {
  return legacyIp4PersistEnabled() || legacyIp6PersistEnabled() || ip4PersistEnabled() || ip6PersistEnabled();
}

void ArpPersistSm::handleArpPersistancy() {
  if (arpRestoreComplete_) return TRACE(3, "arp restore/logging already completed");
  auto const legacyRecover = recoverNameOf(in.legacyCacheFileName);
  if (in.arpFileConfig->fileEntryHas(legacyRecover)) recoverFileName_ = legacyRecover;
  bool restores = in.arpFileConfig->fileEntryHas(recoverFileName_);
  bool const writes = in.arpFileConfig->fileEntryHas(in.cacheFileName);
  if (restores || writes) {
    TRACE(3, "arp entries were already restored");
  } else if (!anyPersistEnabled()) {
    TRACE(3, "arp persistancy is disabled");
  } else if (in.standbyMode) {
    TRACE(1, "switch is becoming active from standby, no need to restore");
  } else if (reloadHasSaved_) {
    TRACE(1, "the hitless reload restores from {}", in.reloadFileName);
  } else if (!hardwareIsKnown()) {
    return;
  } else {
    restores = handleArpRestore();
  }
  arpRestoreComplete_ = true;
  if (restores) restoreEnd_ = Kuv::System::currentTime() + in.arpFileConfig->fileEntry(recoverFileName_)->timeout() + 5;
  bool const waits = !writes && (restores || reloadHasSaved_);
  nextWrite_.timeMinIs(waits ? Kuv::System::currentTime() + in.loggerInterval : 0);
  cleanupArpRestore();
}

bool ArpPersistSm::hardwareIsKnown() const {
  auto const arp = in.arpHardwareStatus->arpTableSize(), neighbor = in.arpHardwareStatus->ip6NeighborTableSize();
  if (arp && neighbor) return true;
  TRACE(3, "arp table size {} or neighbor table size {} not set in hardware", arp, neighbor);
  return false;
}

// Requests the restore. Returns false if there is nothing to restore. The legacy method saved no MACs, so its settings
// ignore those in the file.
bool ArpPersistSm::handleArpRestore() {
  bool const legacy = !ip4PersistEnabled() && !ip6PersistEnabled();
  bool saved = saveNeighborCacheFile(in.cacheFileName);
  if (!saved && legacy) {
    TRACE(1, "falling back to legacy arp cache restore method using file {}", in.legacyCacheFileName);
    recoverFileName_ = recoverNameOf(in.legacyCacheFileName);
    saved = saveNeighborCacheFile(in.legacyCacheFileName);
  }
  if (!saved) {
    TRACE(3, "error saving neighbor cache file {} logged from previous host", recoverFileName_);
    return false;
  }
  TRACE(1, "restoring arp entries from file {} with mode {}{}", recoverFileName_, restoreMode(),
        legacy ? " and ignoring mac from the cache file" : "");
  Kuv::Seconds const time = legacy ? Kuv::never : in.arpConfig->restoreTimeout();
  auto const entry = in.arpFileConfig->fileEntryIs(recoverFileName_, restoreMode(), time);
  entry->skipMacIs(legacy);
  entry->opCountInc();
  return true;
}

// Renames the previous boot's file. Returns true if its neighbours are now in the "_recover" file.
bool ArpPersistSm::saveNeighborCacheFile(String const& fileName) const {
  auto const recover = recoverNameOf(fileName);
  if (::rename(fileName.c_str(), recover.c_str()) == 0) {
    TRACE(1, "saved neighbor cache file {} from previous boot", recover);
    return true;
  }
  if (errno != ENOENT) {
    TRACE(0, "can't rename neighbor cache file {} from previous boot : {}, {} ", fileName, errno, strerror(errno));
    return false;
  }
  TRACE(1, "no neighbor cache file {} from previous boot", fileName);
  return ::access(recover.c_str(), F_OK) == 0;
}

// If only one of the two newer settings is on, legacyIp4PersistEnabled overrides it. For example, ip6PersistEnabled and
// legacyIp4PersistEnabled together restore only IPv4 neighbours.
Mode ArpPersistSm::restoreMode() const {
  if (ip4PersistEnabled() && ip6PersistEnabled()) return Mode::fileRestore;
  if (legacyIp4PersistEnabled()) return legacyIp6PersistEnabled() ? Mode::fileRestore : Mode::fileRestoreArp;
  return ip4PersistEnabled() ? Mode::fileRestoreArp : Mode::fileRestoreNeighbor;
}

void ArpPersistSm::handleClock() {
  if (Kuv::System::currentTime() >= restoreEnd_) in.arpFileConfig->fileEntryDel(recoverFileName_);
  auto const entry = in.arpFileConfig->fileEntryIs(in.cacheFileName, Mode::fileLog, 0);
  entry->skipMacIs(false);
  entry->opCountInc();
  nextWrite_.timeMinIs(Kuv::System::currentTime() + in.loggerInterval);
}

// When persistence is disabled, deletes the previous boot's file, and the request to restore it.
void ArpPersistSm::cleanupArpRestore() {
  if (anyPersistEnabled()) return;
  in.arpFileConfig->fileEntryDel(recoverFileName_);
  if (::unlink(recoverFileName_.c_str()) != 0)
    TRACE(1, "can't delete cache file {} : {}, {}", recoverFileName_, errno, strerror(errno));
}

}  // namespace ArpLogger
