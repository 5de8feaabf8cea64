// Second stage of the input pipeline: of all writers' entries for a neighbour, the preferred one.
//
// A neighbour is a VRF, an address and an interface, or none. Every writer may configure it; the best type wins, then
// the greater source, that is the one under which the writer's configuration stands, whatever the entry says of itself.
// IPv4 neighbours go to one output, all others to the second one.
//
// A change only says which neighbour to look at. What counts is what all sources hold of it now, so a neighbour that
// passes from one source to another stays in the output.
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
  struct Preferred {
    MaybeEntry entry;
    PriorityKey priority;
  };
  void eventToGenInputStream(ArpSource source, String const& vrf, InputConfigKey const& key, MaybeEntry const& old,
                             MaybeEntry const& now);
  Preferred preferred(String const& vrf, InputConfigKey const& key) const;

  IntoConfig v4_, v6_;
};

}  // namespace Arp::Input
