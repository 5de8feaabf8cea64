#include "Arp/cache/ConfigSm.h"

namespace Arp::File {

ConfigSm::ConfigSm(Inputs inputs) : in(std::move(inputs)) {
  watch(in.config, &Config::fileEntryChanged, &ConfigSm::handleFileEntry);
  for (auto const& [fileName, entry] : in.config->fileEntry()) handleFileEntry(fileName);
  for (auto const& [fileName, count] : in.status->opCount()) {
    if (in.config->fileEntryHas(fileName)) continue;
    TRACE(3, "deleting status opCount for {}. No config entry is found.", fileName);
    in.status->opCountDel(fileName);
  }
}

void ConfigSm::handleFileEntry(String const& fileName) {
  auto const entry = in.config->fileEntry(fileName);
  if (!entry) {
    arpLoggerSmDel(fileName);
    arpRestoreSmDel(fileName);
    in.status->opCountDel(fileName);
    return TRACE(3, "{} has gone", fileName);
  }
  auto const mode = entry->fileMode();
  TRACE(3, "for {} with mode:{}", fileName, mode);
  if (mode == Mode::fileLog || mode == Mode::fileLogArp || mode == Mode::fileLogNeighbor) {
    arpLoggerSmIs(fileName, {in.neighbors.arpQuarm, entry, in.status, in.neighbors.clock});
  } else {
    arpRestoreSmIs(fileName, {in.neighbors, entry, in.status});
  }
}

}  // namespace Arp::File
