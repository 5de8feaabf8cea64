// Splits the configuration of one writer by address family.
//
// This is for components that watch a single writer. The agent's own pipeline doesn't use it. The family of an entry is
// that of the collection that contains it, whatever its address is.
#pragma once

#include "Arp/input/InputSmTypes.h"
#include "Arp/input/InputTypes.h"

namespace Arp::Input {

class InputConfigSplitSm : public Kovx::Machine {
 public:
  struct Inputs {
    Ptr<InputConfig const> input;
    Ptr<ConfigPerAf> outputV4;
    Ptr<ConfigPerAf> outputV6;
    Kovx::SmControl control;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit InputConfigSplitSm(Inputs inputs);

 private:
  void eventToV4Stream(String const& vrf, InputConfigKey const& key, MaybeEntry const& old, MaybeEntry const& now);
  void eventToV6Stream(String const& vrf, InputConfigKey const& key, MaybeEntry const& old, MaybeEntry const& now);
  IntoConfig v4_, v6_;
};

inline Ptr<InputConfigSplitSm> inputConfigSplitSmFactory(InputConfigSplitSm::Inputs inputs) {
  return Pelmo::make<InputConfigSplitSm>(std::move(inputs));
}

}  // namespace Arp::Input
