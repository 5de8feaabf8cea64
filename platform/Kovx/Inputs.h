// Follows the inputs of a machine.
//
// The paths that a machine reads form a tree of Branches, in which paths with a common beginning share their first
// branches. Each existing entity on a path has a Place. A Place has a Feed for each member of its entity that the paths
// use. If the member contains entities, the feed owns their places. If it contains values, the feed passes their
// changes to the Stream of the path, which queues them or calls the step.
//
// When an entity is removed or replaced, all its values are reported as removed. When an entity is added, all its
// values are reported at once, in the order in which the paths were declared. Removals are reported in the reverse
// order.
#pragma once

#include <map>

#include "Kovx/Work.h"

namespace Kovx {

class Place;

class Stream : public Worker {  // the changes of one path
 public:
  Stream(Machine& machine, String text, std::unique_ptr<Step> step)
      : machine_(machine), text_(std::move(text)), step_(std::move(step)) {}
  void event(Keys const& keys, Ptr<Box const> old, Ptr<Box const> now);
  void passIs();                           // begins a new pass
  bool passed() const { return passed_; }  // all changes that were waiting when the pass began are processed
  bool work(Slice const& slice) override;
  std::size_t left() const override { return waiting_.size(); }

 private:
  struct Change {
    Ptr<Box const> old, now;
  };
  void process(Keys const& keys, Change const& change) const;
  Machine& machine_;
  String const text_;
  std::unique_ptr<Step> const step_;
  std::map<Keys, Change> waiting_;  // with the first old and the last new value
  Keys last_ = {};                  // the last key that was processed
  bool passed_ = false;
};

struct Branch {  // a member that is followed
  Hop hop;
  std::vector<std::unique_ptr<Branch>> below = {};  // members of the entities in it
  Stream* stream = nullptr;                         // or the stream for its values
};
Branch& branchIs(std::vector<std::unique_ptr<Branch>>& branches, Hop const& hop);

enum class Round : std::uint8_t { none, watch, report };  // of the first scan of all inputs

class Feed {
 public:
  Feed(Machine& machine, Branch const& branch, Place& place);
  bool scan(Round round, Slice const& slice);  // false: the slice is over
  void handle(void const* key, void const* old);
  void retract();  // reports all its values as removed
  Machine& machine;

 private:
  std::shared_ptr<Place> placeOf(Ptr<Box const> const& key);
  void event(Ptr<Box const> const& key, Ptr<Box const> old, Ptr<Box const> now);
  Ptr<Pelmo::Node const> get(void const* key) const { return branch_.hop.port->get(member_, key); }

  Branch const& branch_;
  Place& place_;
  Kuv::Member const& member_;
  struct Less {
    bool operator()(Ptr<Box const> const& a, Ptr<Box const> const& b) const { return a->compare(b->value) < 0; }
  };
  std::map<Ptr<Box const>, std::shared_ptr<Place>, Less> places_;
  Ptr<Box const> scanned_[2];  // the last key that was scanned, in each round
  Kuv::Watch const watch_;
};

class Place : public std::enable_shared_from_this<Place> {  // an entity on a path
 public:
  Place(Ptr<Pelmo::Node const> entity, Keys keys) : entity(std::move(entity)), keys(std::move(keys)) {}
  void follow(Machine& machine, std::vector<std::unique_ptr<Branch>> const& branches);
  bool scan(Round round, Slice const& slice);
  void end();  // the entity was removed
  bool gone() const { return gone_; }

  Ptr<Pelmo::Node const> const entity;
  Keys const keys;

 private:
  std::vector<std::unique_ptr<Feed>> feeds_;
  Round scanned_ = Round::none;
  bool gone_ = false;
};

struct Root {  // an entity at which paths begin
  Ptr<Pelmo::Node const> entity;
  std::vector<std::unique_ptr<Branch>> branches = {};
  std::shared_ptr<Place> place = {};
};

}  // namespace Kovx
