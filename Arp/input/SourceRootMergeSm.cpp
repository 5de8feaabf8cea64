/*
 * Keeps one chosen entry for each VRF and neighbour. An event from either stream serves only to
 * name the key: preferred() then searches the configurations of all sources for it, and the
 * winner, or none, goes to the output for the address. No choice is stored here between events.
 */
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

  // This is only traced. preferred() skips such an entry, because its own key must equal the one
  // searched for.
  if (now && now->key() != key) TRACE(1, "source {} has filed {} under {}", source, now, key);
  auto const [winner, priority] = preferred(vrf, key);
  TRACE(level, "SourceRootMergeSm::genInputStream => vrf {} neighbor {} has {} as most preferred with priority {}", vrf,
        key, winner, winner ? std::optional(priority) : std::nullopt);
  (key.addr.isV4() ? v4_ : v6_).put(vrf, key, winner);
}

SourceRootMergeSm::Preferred SourceRootMergeSm::preferred(String const& vrf, InputConfigKey const& key) const {
  Preferred best{};
  for (auto const& [source, config] : in.input->source()) {
    auto const entries = config->vrf(vrf);
    if (!entries) continue;
    auto const offer = [&](InputConfigEntry const& entry) {
      // With a permanent entry from source 2 and a dynamic one from source 5, source 2 wins. If
      // both are permanent, source 5 wins.
      PriorityKey const priority{entry.type, source};
      if (entry.key() == key && (!best.entry || priority < best.priority)) best = {entry, priority};
    };
    // Both tables are searched, since either may hold the key. If both do with the same type, the
    // priorities are equal and the entry from ipv4 stays.
    if (entries->ipv4Has(key)) offer(entries->ipv4(key));
    if (entries->ipv6Has(key)) offer(entries->ipv6(key));
  }
  return best;
}

}  // namespace Arp::Input
