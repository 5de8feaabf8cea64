#include "Arp/cache/InputSelector.h"

namespace Arp::File {

ConfigReactor::ConfigReactor(Inputs inputs) : in(std::move(inputs)) {
  watch(in.inputConfig, &Input::Config::fileEntryChanged, &ConfigReactor::handleFileEntry);
  for (auto const& [fileName, entry] : in.inputConfig->fileEntry()) follow(fileName);
}

void ConfigReactor::handleFileEntry(String const& fileName, Ptr<Entry> const& old) {
  unwatch(old);
  follow(fileName);
  in.selector->merge(fileName);
}

void ConfigReactor::follow(String const& fileName) {
  watch(in.inputConfig->fileEntry(fileName), &Entry::opCountChanged,
        [this, fileName] { in.selector->merge(fileName); });
}

InputSelector::InputSelector(Inputs inputs) : in(std::move(inputs)) {
  watch(in.inputDir, &Kuv::Dir::entityPtrChanged, &InputSelector::handleInput);
  for (auto const& [name, entity] : in.inputDir->entityPtr()) follow(name);
  mergeAll();  // only when all inputs are known, because it removes requests that none of them has
}

void InputSelector::handleInput(String const& name) {
  follow(name);
  mergeAll();
}

void InputSelector::follow(String const& name) {
  if (!in.inputDir->entityPtrHas(name)) return TRACE(3, "{}: unexpected delete of input directory entity", name);
  auto const input = in.inputDir->entity<Input::Config>(name);
  if (!input) return TRACE(3, "{} error. Check the ptr cast", name);
  fileConfigReactorIs(name, {this, input});
}

void InputSelector::mergeAll() {
  for (auto const& [fileName, entry] : in.config->fileEntry()) merge(fileName);
  for (auto const& [name, reactor] : fileConfigReactor()) {
    for (auto const& [fileName, entry] : reactor->in.inputConfig->fileEntry()) merge(fileName);
  }
}

void InputSelector::merge(String const& fileName) {
  auto const wanted = request(fileName);
  if (!wanted) {
    in.config->fileEntryDel(fileName);
    return TRACE(3, "deleting config fileEntry {}. No input fileEntry found", fileName);
  }
  auto const merged = in.config->fileEntryIs(fileName, wanted->fileMode(), wanted->timeout());
  merged->skipMacIs(wanted->skipMac());
  merged->opCountIs(wanted->opCount());
}

Ptr<Entry const> InputSelector::request(String const& fileName) const {
  auto first = in.fileInputConfigLocal->fileEntry(fileName);
  for (auto const& [name, reactor] : fileConfigReactor()) {
    auto const entry = reactor->in.inputConfig->fileEntry(fileName);
    if (!first) {
      first = entry;
    } else if (entry && entry != first) {
      TRACE(1, "ignoring the request of {} for {}, because another input has one, too", name, fileName);
    }
  }
  return first;
}

}  // namespace Arp::File
