// A collection that a machine writes.
//
// One that is empty when the machine starts is written at once. One that holds entries of an earlier run is settled
// first: it stays as it is while the machine finds out what belongs there (waiting), then loses what does not
// (deleting), then gets the rest (writing). What the steps take out while it is deleting goes at once, what they put
// comes with the rest; so at no time do two entries stand there that exclude each other.
#pragma once

#include <map>

#include "Kovx/Work.h"

namespace Kovx {

class Output : public Worker {
 public:
  Output(Machine& machine, char const* name, Path path);
  bool put(Keys const& keys, Ptr<Box const> value);  // null takes out; did it change what stands there?
  bool settled() const { return state_ == State::settled; }
  bool work(Slice const& slice) override;  // settles it
  std::size_t left() const override { return produced_.size(); }
  std::vector<Hop> const& hops() const { return hops_; }
  String const& name() const { return name_; }  // "outputV4VrfAfEntryOutput"

 private:
  enum class State : std::uint8_t { waiting, deleting, writing, settled };
  bool write(Pelmo::Node const& entity, std::size_t hop, Keys const& keys, Box const* value);
  bool sweep(Pelmo::Node const& entity, std::size_t hop, Slice const& slice);
  bool isLeftEmpty(Pelmo::Node const& entity, std::size_t hop) const;

  Machine& machine_;
  Ptr<Pelmo::Node const> const entity_;
  std::vector<Hop> const hops_;
  String name_, text_;
  State state_;
  std::map<Keys, Ptr<Box const>> produced_;  // while it is not settled: what the output has still to get
  Keys at_ = {};                             // how far the sweep is
};

}  // namespace Kovx
