// First stage of the input pipeline: the configurations of all writers, by source.
//
// Writers publish a configuration each, under a name of their choosing, in one of two directories: other processes in
// one, the agent itself in the other. This stage files them under the source that each one carries; source 0 is not
// published. A source belongs to one writer. When two carry the same, the one that came last stands, and the other one
// comes back after it.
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
