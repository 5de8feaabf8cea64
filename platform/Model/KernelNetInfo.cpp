#include "Model/KernelNetInfo.h"

namespace KernelNetInfo {
using Quarm::Found;

namespace {
auto& changeCounts(NeighborDirByInterface& dir, IpAddr) { return dir.arpChgCount_; }
auto& changeCounts(NeighborDirByInterface& dir, Ip6Addr const&) { return dir.neighborChgCount_; }
}  // namespace

ArpEntryKey NeighborDirByInterface::arpEntryKey(IpAddr address, U32 nsId) const {
  return arpChgCountHas(address) ? ArpEntryKey{ifIndex().value, address, nsId} : ArpEntryKey();
}
NeighborEntryKey NeighborDirByInterface::neighborEntryKey(Ip6Addr const& address, U32 nsId) const {
  return neighborChgCountHas(address) ? NeighborEntryKey{ifIndex().value, address, nsId} : NeighborEntryKey();
}

ArpIntfStatusManagerRoot::ArpIntfStatusManagerRoot(Inputs inputs)
    : in(std::move(inputs)), filling_(Kuv::activityManager().clock()) {
  if (!in.kniArpStatus) return;
  watch(in.kniArpStatus, &ArpIntfStatus::arpEntryChanged,
        [this](ArpEntryKey const& key) { handleNeighbor(in.kniArpStatus->arpEntry_, key); });
  watch(in.kniArpStatus, &ArpIntfStatus::neighborEntryChanged,
        [this](NeighborEntryKey const& key) { handleNeighbor(in.kniArpStatus->neighborEntry_, key); });
  watch(&filling_, &Kovkit::Run::due, &ArpIntfStatusManagerRoot::fill);
  filling_.timeMinIs(0);
}

// ---- the neighbours that are in the table from the start

void ArpIntfStatusManagerRoot::fill() {
  arpFilled_ = arpFilled_ || readSlice(in.kniArpStatus->arpEntry_, arpPlace_);
  filled_ = arpFilled_ && readSlice(in.kniArpStatus->neighborEntry_, neighborPlace_);
  if (!filled_) return filling_.timeMinIs(0);
  for (auto const& [nsId, complete] : dir()) complete->fillingIs(false);
}

// Returns true when the whole table has been read.
template <class Neighbors, class Key>
bool ArpIntfStatusManagerRoot::readSlice(Neighbors const& table, Kuv::Optional<Key>& place) {
  bool begun = false;
  auto const all = table.walk();
  for (auto const& [key, row] : place ? all.from(*place) : all) {
    if (std::exchange(begun, true) && filling_.shouldYield()) {
      place = key;
      return false;
    }
    auto const inNamespace = dir(key.nsId);
    auto const onInterface = inNamespace ? inNamespace->neighborDirByInterface(key.ifIndex) : nullptr;
    if (!onInterface || !changeCounts(*onInterface, key.addr).has(key.addr)) handleNeighbor(table, key);
  }
  return true;
}

Ptr<NeighborDir> ArpIntfStatusManagerRoot::findOrCreateDir(U32 nsId) {
  if (auto const known = dir(nsId)) return known;
  auto const made = Pelmo::make<NeighborDir>();
  made->fillingIs(!filled_ && in.kniArpStatus);
  dirIs(nsId, made);
  return made;
}

// ---- the directories

Ptr<NeighborDir const> ArpIntfStatusManagerRoot::neighborDir(U32 nsId) const { return dir(nsId); }

Ptr<NeighborDir const> ArpIntfStatusManagerRoot::neighborDirIs(U32 nsId) {
  auto const wanted = findOrCreateDir(nsId);
  wanted->wanted = true;
  return wanted;
}

void ArpIntfStatusManagerRoot::neighborDirDel(U32 nsId) {
  if (auto const unwanted = dir(nsId)) unwanted->wanted = false;
  release(nsId);
}

void ArpIntfStatusManagerRoot::release(U32 nsId) {
  if (auto const known = dir(nsId); known && !known->wanted && known->neighbors == 0) dirDel(nsId);
}

template <class Neighbors, class Key>
void ArpIntfStatusManagerRoot::handleNeighbor(Neighbors const& table, Key const& key) {
  Neighbor<decltype(key.addr)> row;
  auto const found = table.find(key, row);
  if (found == Found::unreadable) return;

  if (found == Found::yes) {
    auto const inNamespace = findOrCreateDir(key.nsId);
    auto& counts = changeCounts(*inNamespace->neighborDirByInterfaceIs(key.ifIndex), key.addr);
    if (!counts.has(key.addr)) ++inNamespace->neighbors;
    return counts.set(key.addr, counts.get(key.addr) + 1);
  }

  auto const inNamespace = dir(key.nsId);
  if (!inNamespace) return;
  auto const onInterface = inNamespace->neighborDirByInterfaceIs(key.ifIndex);
  auto& counts = changeCounts(*onInterface, key.addr);
  if (counts.has(key.addr)) {
    --inNamespace->neighbors;
  } else if (inNamespace->filling()) {
    counts.set(key.addr, 1);  // not added yet; without this, del() wouldn't notify the watchers
  }
  counts.del(key.addr);
  if (onInterface->arpChgCount().empty() && onInterface->neighborChgCount().empty())
    inNamespace->neighborDirByInterfaceDel(key.ifIndex);
  release(key.nsId);
}

Root::Root(Inputs inputs) : in(std::move(inputs)) {
  if (!in.kniStatus) return;
  watch(in.kniStatus, &Status::interfaceChanged, &Root::handleInterface);
  for (auto const& [key, row] : in.kniStatus->interface()) handleInterface(key);
}

Interface Root::interface(InterfaceKey key) const { return in.kniStatus ? in.kniStatus->interface(key) : Interface(); }

Interface Root::interfaceByDeviceName(String const& name) const {
  auto const known = byName_.find(name);
  if (known == byName_.end()) return {};
  Interface row;
  auto const found = in.kniStatus->interfaceFind(known->second, row);
  if (found == Found::unreadable) {  // it had this name when it was last readable
    row.key = known->second;
    row.deviceName = name;
  }
  return row.deviceName == name ? row : Interface();
}

void Root::handleInterface(InterfaceKey const& key) {
  Interface row;
  if (in.kniStatus->interfaceFind(key, row) == Found::unreadable) return;
  auto const old = nameOf_.find(key);
  if (old != nameOf_.end()) {
    if (old->second == row.deviceName) return;
    if (auto const named = byName_.find(old->second); named->second == key) byName_.erase(named);
    nameOf_.erase(old);
  }
  if (row.deviceName.empty()) return;
  nameOf_[key] = row.deviceName;
  byName_[row.deviceName] = key;
}

}  // namespace KernelNetInfo
