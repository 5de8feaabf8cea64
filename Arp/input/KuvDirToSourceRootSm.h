// Collects the configurations of all writers by source. This is the first stage of the input pipeline.
//
// Each writer publishes one configuration, under a name of its choice. Other processes use one directory, the agent
// itself another. This stage publishes each configuration under the source number that it contains, except for source
// 0. A source should belong to one writer. If two writers use the same source, the configuration that came last is
// published. When it is removed or gets another source, the other one is published again.
#pragma once

#include "Arp/input/InputSmTypes.h"
#include "Kuv/Dir.h"

namespace Arp::Input {

class KuvDirToSourceRootSm : public Kovx::Machine {
 public:
  struct Inputs {
    Ptr<Kuv::Dir const> input;
    Ptr<Kuv::Dir const> inputLocal;  // the agent's own
    Ptr<SourceRoot> output;
    Kovx::SmControl control;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit KuvDirToSourceRootSm(Inputs inputs);

 private:
  using MaybeSource = Kuv::Optional<ArpSource>;
  struct Writer {
    Ptr<Kuv::Dir const> dir;
    String name;
    Ptr<InputConfig const> config = {};
  };
  void eventToInputStream(String const& name, MaybeSource const& old, MaybeSource const& now);
  void eventToInputLocalStream(String const& name, MaybeSource const& old, MaybeSource const& now);
  void eventToOutputStream(Writer const& writer, MaybeSource const& old, MaybeSource const& now);
  void publish(ArpSource source);

  std::map<ArpSource, std::vector<Writer>> writers_;  // in the order in which they came
  Kovx::Into<Ptr<InputConfig const>, ArpSource> output_;
};

}  // namespace Arp::Input
