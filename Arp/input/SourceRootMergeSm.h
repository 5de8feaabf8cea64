// Selects the preferred entry of all writers for each neighbour. This is the second stage of the input pipeline.
//
// A neighbour is identified by its VRF, its address and its interface, which may be missing. All writers can configure
// the same neighbour. Permanent entries are preferred over dynamic ones, then entries from the greater source. The
// source is that of the writer's configuration, whatever the entry itself contains. IPv4 neighbours go to the first
// output, all others to the second.
//
// A change only says which neighbour must be checked. The decision uses the present entries of all sources, so a
// neighbour that passes from one source to another stays in the output.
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
