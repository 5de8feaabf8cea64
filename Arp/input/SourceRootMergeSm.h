// Second stage of the input pipeline: of all writers' entries for a neighbour, the preferred one.
//
// A neighbour is a VRF, an address and an interface, or none. Every writer may configure it; the best type wins, then
// the greater source, that is the one under which the writer's configuration stands, whatever the entry says of itself.
// IPv4 neighbours go to one output, all others to the second one.
#pragma once

#include "Arp/input/InputSmTypes.h"
#include "Arp/input/InputTypes.h"

namespace Arp::Input {

class SourceRootMergeSm : public Kovx::Machine {
 public:
  struct Inputs {
    Ptr<SourceRoot const> input;
    Ptr<ConfigPerAf> outputV4;
    Ptr<ConfigPerAf> outputV6;
    Kovx::SmControl control;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit SourceRootMergeSm(Inputs inputs);

 private:
  using Group = std::map<PriorityKey, InputConfigEntry>;  // at most one entry of each source
  void eventToGenInputStream(ArpSource source, String const& vrf, InputConfigKey const& key, MaybeEntry const& old,
                             MaybeEntry const& now);

  std::map<std::pair<String, InputConfigKey>, Group> groups_;
  IntoConfig v4_, v6_;
};

}  // namespace Arp::Input
