#include "Arp/input/KuvDirToSourceRootSm.h"

#include <algorithm>

#include "Arp/input/Members.h"

namespace Arp::Input {

KuvDirToSourceRootSm::KuvDirToSourceRootSm(Inputs inputs)
    : Machine("KuvDirToSourceRootSm", Kovx::asynchronous, inputs.control), in(std::move(inputs)) {
  using namespace Members;
  queued("inputLocalStream", from("inputLocal", in.inputLocal, Kovx::entityPtr<InputConfig>, source),
         &KuvDirToSourceRootSm::eventToInputLocalStream);
  queued("inputStream", from("input", in.input, Kovx::entityPtr<InputConfig>, source),
         &KuvDirToSourceRootSm::eventToInputStream);
  output_ = into("output", in.output, source);
  start();
}

void KuvDirToSourceRootSm::eventToInputStream(String const& name, MaybeSource const& old, MaybeSource const& now) {
  eventToOutputStream({in.input, name, in.input->entity<InputConfig>(name)}, old, now);
}

void KuvDirToSourceRootSm::eventToInputLocalStream(String const& name, MaybeSource const& old, MaybeSource const& now) {
  eventToOutputStream({in.inputLocal, name, in.inputLocal->entity<InputConfig>(name)}, old, now);
}

void KuvDirToSourceRootSm::eventToOutputStream(Writer const& writer, MaybeSource const& old, MaybeSource const& now) {
  TRACE(2, "KuvDirToSourceRootSm::outputStream => source {} with old id {} has new id {}", writer.name, old, now);
  auto const isWriter = [&](Writer const& other) { return other.dir == writer.dir && other.name == writer.name; };
  auto const known = [&](Writer const& other) { return isWriter(other) && other.config == writer.config; };

  if (old && old != now) {
    std::erase_if(writers_[*old], isWriter);
    publish(*old);
  }
  if (!now || now->id() == 0 || !writer.config) return;
  auto& writers = writers_[*now];
  if (std::any_of(writers.begin(), writers.end(), known)) return;
  std::erase_if(writers, isWriter);
  if (!writers.empty()) TRACE(1, "source {} of {} hides that of {}", *now, writer.name, writers.back().name);
  writers.push_back(writer);
  publish(*now);
}

void KuvDirToSourceRootSm::publish(ArpSource source) {
  auto const& writers = writers_[source];
  output_.put(source, writers.empty() ? std::nullopt : std::optional(writers.back().config));
}

}  // namespace Arp::Input
