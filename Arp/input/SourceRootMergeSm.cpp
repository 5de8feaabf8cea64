#include "Arp/input/SourceRootMergeSm.h"

#include "Arp/input/Members.h"

namespace Arp::Input {

SourceRootMergeSm::SourceRootMergeSm(Inputs inputs)
    : Machine("SourceRootMergeSm", Kovx::asynchronous, inputs.control), in(std::move(inputs)) {
  using namespace Members;
  queued("v4InputStream", from("input", in.input, source, vrf, ipv4), &SourceRootMergeSm::eventToGenInputStream);
  queued("v6InputStream", from("input", in.input, source, vrf, ipv6), &SourceRootMergeSm::eventToGenInputStream);
  v4_ = into("outputV4", in.outputV4, vrf, afEntry);
  v6_ = into("outputV6", in.outputV6, vrf, afEntry);
  start();
}

void SourceRootMergeSm::eventToGenInputStream(ArpSource source, String const& vrf, InputConfigKey const& key,
                                              MaybeEntry const&, MaybeEntry const& now) {
  int const level = key.addr.isV4() ? 3 : 4;
  TRACE(level, "SourceRootMergeSm::genInputStream => source {} vrf {} neighbor {} is {}", source, vrf, key, now);
  if (vrf.size() > L3::VrfName::maxLength) {
    TRACE(1, "source {} names a vrf of {} bytes", source, vrf.size());
    return;
  }

  bool const sound = !now || now->key() == key;
  if (!sound) TRACE(1, "source {} has filed {} under {}", source, now, key);

  auto const place = groups_.try_emplace({vrf, key}).first;
  auto& group = place->second;
  std::erase_if(group, [&](auto const& entry) { return entry.first.arpSource == source; });
  if (now && sound) group.emplace(PriorityKey{now->type, source}, *now);

  MaybeEntry const winner = group.empty() ? MaybeEntry() : group.begin()->second;
  TRACE(level, "SourceRootMergeSm::genInputStream => vrf {} neighbor {} has {} as most preferred with priority {}", vrf,
        key, winner, group.empty() ? std::nullopt : std::optional(group.begin()->first));
  if (group.empty()) groups_.erase(place);
  (key.addr.isV4() ? v4_ : v6_).put(vrf, key, winner);
}

}  // namespace Arp::Input
