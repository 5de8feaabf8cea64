/*
 * Keeps the cache capacity and entries of interfaces in two forms, as Status children and as table
 * rows, separately for arp and nbr. Changes go from child to row through watches; handleMounted
 * goes the other way, and writeAgain sets the rows anew from the children. The default
 * arpManagerConfig and the lookup of a FEC's interfaces are here too.
 */
#include "Model/ArpConfig.h"

#include <map>

#include "Model/Fib.h"

namespace Arp {

Config::Config() { arpManagerConfigIs(); }

Ptr<IntfIdDir> getIntfs(Ptr<Quarm::FibGen::ForwardingStatus const> const& forwardingStatus, Quarm::Fib::FecId fecId) {
  auto const intfs = Pelmo::make<IntfIdDir>();
  if (!forwardingStatus) return intfs;
  for (auto const& via : forwardingStatus->fecDirect(fecId).via) intfs->intfIdIs(via.intfId);
  return intfs;
}

namespace CacheCapacity {

class StatusDir::Image {
 public:
  using Intfs = Kuv::Children<IntfId, Status>;
  Image(Intfs& intfs, Quarm::QuarmMap<Capacity>& capacities, Quarm::QuarmMap<CacheEntry>& entries)
      : intfs_(intfs), capacities_(capacities), entries_(entries) {
    // The callbacks capture this, so the Image must stay at one address; StatusDir holds it by
    // pointer.
    intf_ = intfs.changed.watch([this](IntfId id, Ptr<Status> const& old) { handleIntf(id, old); });
  }

  // Adds each interface only when it is complete, so that watchers never see a part of it.
  void restore() {
    std::map<IntfId, Ptr<Status>> found;
    auto const statusOf = [&](IntfId id) {
      // An interface may have entry rows but no capacity row, or the reverse; whichever comes
      // first creates its Status.
      auto& status = found[id];
      if (!status) status = Pelmo::make<Status>();
      return status;
    };
    for (auto const& [id, row] : capacities_.walk()) {
      statusOf(id)->capacityIs(row.capacity);
      statusOf(id)->linkLocalExcludedIs(row.linkLocalExcluded);
    }
    for (auto const& [key, row] : entries_.walk()) statusOf(key.intfId)->cacheEntryIs(key.addr);
    for (auto const& [id, status] : found) intfs_.put(id, status);
  }
  void writeAgain() {
    // The Status has not been replaced, so there is no old one to pass. handleIntf renews the
    // watches and sets the interface's rows; nothing is deleted.
    for (auto const& [id, status] : intfs_.walk()) handleIntf(id, nullptr);
  }

 private:
  void handleIntf(IntfId id, Ptr<Status> const& old) {
    watches_.erase(id);
    if (old) {
      for (auto const& address : old->cacheEntry()) handleEntry(id, address);
    }
    auto const now = intfs_.get(id);
    // When an interface is removed, the loop above has already deleted its entry rows, since
    // handleEntry finds no Status; only the capacity row is left.
    if (!now) return void(capacities_.del(id));
    auto const handleThisCapacity = [this, id] { handleCapacity(id); };
    auto const handleThisEntry = [this, id](IpGenAddr const& address) { handleEntry(id, address); };
    auto& watches = watches_[id];
    watches.push_back(now->capacityChanged().watch(handleThisCapacity));
    watches.push_back(now->linkLocalExcludedChanged().watch(handleThisCapacity));
    watches.push_back(now->cacheEntryChanged().watch(handleThisEntry));
    handleCapacity(id);
    for (auto const& address : now->cacheEntry()) handleEntry(id, address);
  }
  void handleCapacity(IntfId id) {
    auto const intf = intfs_.get(id);
    capacities_.set({id, intf->capacity(), intf->linkLocalExcluded()});
  }
  void handleEntry(IntfId id, IpGenAddr const& address) {
    auto const intf = intfs_.get(id);
    if (intf && intf->cacheEntryHas(address)) {
      entries_.set({{id, address}});
    } else {
      entries_.del({id, address});
    }
  }

  Intfs& intfs_;
  Quarm::QuarmMap<Capacity>& capacities_;
  Quarm::QuarmMap<CacheEntry>& entries_;
  Kuv::Watch intf_;
  std::map<IntfId, std::vector<Kuv::Watch>> watches_;
};

StatusDir::StatusDir(String name)
    : Table(std::move(name)),
      arp_(std::make_unique<Image>(arpIntfStatus_, arpCapacity_, arpCacheEntry_)),
      nbr_(std::make_unique<Image>(nbrIntfStatus_, nbrCapacity_, nbrCacheEntry_)) {}
// Defined here, where Image is complete, because unique_ptr needs the full type to delete it.
StatusDir::~StatusDir() = default;

void StatusDir::handleMounted() {
  arp_->restore();
  nbr_->restore();
}

void StatusDir::writeAgain() {
  arp_->writeAgain();
  nbr_->writeAgain();
}

}  // namespace CacheCapacity

}  // namespace Arp
