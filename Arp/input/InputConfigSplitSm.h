// One writer's configuration, split by family.
//
// For components that follow a single writer; the agent's own pipeline does not need it. An entry's family is that of
// the collection it stands in.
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
