// A collection that a machine writes.
//
// If it is empty when the machine starts, the steps write to it directly. If it contains entries of an earlier run, it
// is settled first. It isn't changed while the machine finds out which entries are correct (waiting). Then the wrong
// entries are removed (deleting), and the missing ones are written (writing). During the deletion, the steps can remove
// entries at once, but their new entries are only written afterwards. So the collection never contains two entries that
// exclude each other.
#pragma once

#include <map>

#include "Kovx/Work.h"

namespace Kovx {

class Output : public Worker {
 public:
  Output(Machine& machine, char const* name, Path path);
  bool put(Keys const& keys, Ptr<Box const> value);  // null removes the entry; returns whether something changed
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
  std::map<Keys, Ptr<Box const>> produced_;  // until it is settled: entries that have not been written yet
  Keys at_ = {};                             // the position of the sweep
};

}  // namespace Kovx
