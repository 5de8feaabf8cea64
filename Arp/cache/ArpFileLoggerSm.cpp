#include "Arp/cache/ArpFileLoggerSm.h"

namespace ArpLogger {
using Arp::File::Mode, Kovnet::InternalIntfId, Kovnet::MgmtIntfId;

ArpFileLoggerSm::ArpFileLoggerSm(Inputs inputs)
    : ArpFileLogger(inputs.configEntry->name(), inputs.clock), in(std::move(inputs)), snapshot_(in.clock) {
  watch(in.configEntry, &Arp::File::Entry::opCountChanged, &ArpFileLoggerSm::handleOpCount);
  watch(&snapshot_, &Kovkit::Run::due, &ArpFileLoggerSm::buildArpCollection);
  TRACE(3, "for {} config opCount is {} while status opCount is {}", in.configEntry->name(), in.configEntry->opCount(),
        in.statusEntry->opCount(in.configEntry->name()));
  handleOpCount();
}

void ArpFileLoggerSm::handleOpCount() {
  TRACE(3, "for {} with mode {}", in.configEntry->name(), in.configEntry->fileMode());
  if (!served_) snapshot_.timeMinIs(0);
}

void ArpFileLoggerSm::buildArpCollection() {
  if (!served_) {
    served_ = in.configEntry->opCount();
    auto const take = [this, skipMac = in.configEntry->skipMac()](auto const& item) {
      auto const& [key, entry] = item;
      if (InternalIntfId::isInternalIntfId(key.intfId) || MgmtIntfId::isMgmtIntfId(key.intfId)) return;
      arpCollectionIs(key.intfId)->arpGenEntryIs({key.addr, skipMac ? EthAddr() : entry.ethAddr});
    };
    auto const mode = in.configEntry->fileMode();
    if (mode != Mode::fileLogNeighbor) passes_.add(in.arpQuarm->arpEntry(), take);
    if (mode != Mode::fileLogArp) passes_.add(in.arpQuarm->neighborEntry(), take);
  }
  if (!passes_.slice(snapshot_)) return snapshot_.timeMinIs(0);
  logArpCollection(false);
  arpCollectionDelAll();  // the writer holds its own references
}

void ArpFileLoggerSm::handleLoggingComplete() {
  auto const served = *std::exchange(served_, {});
  TRACE(3, "logging for {} is complete", in.configEntry->name());
  if (served != in.configEntry->opCount()) snapshot_.timeMinIs(0);
  in.statusEntry->opCountIs(in.configEntry->name(), served);
}

}  // namespace ArpLogger
