/*
 * Writes what the steps put into a collection, after correcting one that already has entries.
 * Depending on the state, put() notes a value in produced_ or writes it at once along the hops.
 * work() sweeps out the entries that aren't noted, then writes the noted ones, and can stop after
 * a slice and continue later. When entries are removed, isLeftEmpty() decides whether the entities
 * above them go, too.
 */
#include "Kovx/Output.h"

#include <algorithm>

namespace Kovx {

namespace {
bool isEmpty(Hop const& hop, Pelmo::Node const& entity) { return !hop.port->next(hop.member(entity), nullptr); }
}  // namespace

Output::Output(Machine& machine, char const* name, Path path)
    : machine_(machine),
      entity_(std::move(path.entity)),
      hops_(std::move(path.hops)),
      name_(name),
      text_("into( " + path.text + " )") {
  for (auto const& hop : hops_) {
    String const member = hop.name;
    name_ += static_cast<char>(std::toupper(member[0])) + member.substr(1);
  }
  name_ += "Output";
  // Only the first hop is checked, so even an entity with nothing below it makes the output wait.
  state_ = isEmpty(hops_[0], *entity_) ? State::settled : State::waiting;
}

bool put(Output& output, std::initializer_list<void const*> keys, void const* value) {
  Keys boxes;
  std::size_t i = 0;
  for (auto const* key : keys) {
    boxes[i] = output.hops()[i].port->key(key);
    ++i;
  }
  return output.put(boxes, value ? output.hops().back().port->value(value) : nullptr);
}

bool Output::put(Keys const& keys, Ptr<Box const> value) {
  if (value && (state_ == State::waiting || state_ == State::deleting)) {
    produced_[keys] = std::move(value);
    return true;
  }
  // While writing, this also drops an older noted value, which would otherwise be written later
  // over the newer one, or bring back a removed entry.
  bool const produced = produced_.erase(keys);
  return state_ == State::waiting ? produced : write(*entity_, 0, keys, value.get());
}

bool Output::work(Slice const& slice) {
  if (state_ == State::waiting) state_ = State::deleting;
  if (state_ == State::deleting && !sweep(*entity_, 0, slice)) return false;
  state_ = State::writing;
  while (!produced_.empty()) {
    auto const next = produced_.extract(produced_.begin());
    write(*entity_, 0, next.key(), next.mapped().get());
    // If the slice ends with the last entry, the next one finds produced_ empty and settles the
    // output.
    if (slice.over()) return false;
  }
  state_ = State::settled;
  return true;
}

bool Output::write(Pelmo::Node const& entity, std::size_t i, Keys const& keys, Box const* value) {
  auto const& hop = hops_[i];
  auto& member = hop.member(entity);
  auto const* const key = keys[i]->value;
  if (i + 1 == hops_.size()) {
    auto const& traceScope = machine_.traceScope;
    TRACE_DEBUG(7, "{}: {} {}{}", text_, value ? "inserting" : "deleting", keys.text(),
                value ? ", value=" + value->text() : "");
    return hop.port->set(member, key, value ? value->value : nullptr);
  }
  // A removal only looks entities up. If one is missing, nothing is created and nothing has
  // changed.
  auto const below = value ? hop.port->make(member, key) : hop.port->get(member, key);
  bool const changed = below && write(*below, i + 1, keys, value);
  if (below && !value && isLeftEmpty(*below, i + 1)) hop.port->set(member, key, nullptr);
  return changed;
}

// Removes all entries that the steps haven't written, and all entities on the path that this leaves empty. Continues
// where the last slice ended: after the key at_[i], or, if there is a key for the next hop too, inside the entity under
// at_[i].
bool Output::sweep(Pelmo::Node const& entity, std::size_t i, Slice const& slice) {
  auto const& hop = hops_[i];
  auto& member = hop.member(entity);
  bool const isLast = i + 1 == hops_.size();
  while (true) {
    // With two hops and at_ = {a, x}, the last slice ended inside a: this level stays at a, and
    // the next one continues after x. With {a, null}, a is finished, and this level moves on. The
    // last hop has no position below it to look at.
    if (isLast || !at_[i + 1]) at_[i] = hop.port->next(member, at_[i].get());
    if (!at_[i]) return true;
    auto const* const key = at_[i]->value;
    auto const below = isLast ? nullptr : hop.port->get(member, key);
    if (!below) std::fill(at_.begin() + i + 1, at_.end(), nullptr);  // removed since the last slice
    if (below && !sweep(*below, i + 1, slice)) return false;
    // An entry whose key is noted stays even if its value is outdated. The new value is set in the
    // writing state.
    bool const keep = isLast ? produced_.contains(at_) : below && !isLeftEmpty(*below, i + 1);
    if (!keep) hop.port->set(member, key, nullptr);
    if (slice.over()) return false;
  }
}

// Whether none of the machine's outputs has an entry left in this entity.
bool Output::isLeftEmpty(Pelmo::Node const& entity, std::size_t i) const {
  // If one output writes vrf, mac and another vrf, arp in the same entity, a Vrf without mac
  // entries stays as long as arp has some. Comparing the members above is enough, since the entity
  // itself is given.
  auto const holds = [&](std::unique_ptr<Output> const& output) {
    if (output->entity_ != entity_ || output->hops_.size() <= i) return false;
    for (std::size_t above = 0; above < i; ++above) {
      if (output->hops_[above].member != hops_[above].member) return false;
    }
    return !isEmpty(output->hops_[i], entity);
  };
  return std::none_of(machine_.outputs_.begin(), machine_.outputs_.end(), holds);
}

}  // namespace Kovx
