/*
 * Follows one kernel namespace and keeps maps of its devices and neighbours, from which the
 * published rows, interfaces and routes are derived. The feed calls `link`, `address` and
 * `neighbor` both for single events and during a pass, so they must accept what is already known.
 * A pass marks what it finds with its number, and what still has an older number at the end is
 * removed. The mirrors of different VRFs meet in `Shared::named`, where a device of one VRF can
 * take over an interface from another.
 */
#include "KernelMirror/VrfMirror.h"

#include <linux/if_addr.h>
#include <net/if.h>

#include <algorithm>

#include "Model/Virtual.h"

namespace Mirror {

struct Address {
  Kovnet::KernelAddress kernel;
  unsigned pass;
};

// `Shared::named` holds pointers to devices, which stay valid because `devices_` is a map whose
// elements do not move. `vrf` leads back to the owner when a device of another mirror takes over.
struct Device {
  VrfMirror* vrf = nullptr;
  IntfId intfId = {};  // empty: it is not named like an interface
  Kovnet::KernelLink kernel = {};
  U32 changeCount = 0;
  unsigned pass = 0;
  std::vector<Address> addresses = {};
  std::set<IpGenPrefix> connected = {};  // its connected routes, and those to its own addresses
};

namespace {
constexpr U32 shownFlags = IFF_UP | IFF_RUNNING;  // changes of other flags do not affect neighbours

// Adds the routes of an address: one to the address itself and, while the interface is up, one to its subnet. A
// link-local address has none, because its subnet exists on every link.
void addRoutes(std::set<IpGenPrefix>& routes, IpGenAddrWithMask const& address, bool up) {
  if (address.addr().isLinkLocal()) return;
  routes.emplace(address.addr());
  if (up) routes.emplace(address.addr(), address.len());
}
}  // namespace

Shared::Shared(AgentBase::Services const& services, int receiveBuffer)
    : services(services),
      receiveBuffer(receiveBuffer),
      interfaces(services.stateDatabase),
      vrfIdMap(services.sharedMemory, "vrf/vrfIdMapStatus"),
      nsMap(services.sharedMemory, "kni/global/nsMap"),
      neighbors(services.sharedMemory, "kni/global/arpIntfStatus", {{"arpEntry", 262144}, {"neighborEntry", 131072}}),
      vrfNames(entityAt<Vrf::VrfIdMap::NameToIdMapWrapper>(services.stateDatabase, Cell::path("vrf/vrfNameStatus", 0))),
      fibReady(entityAt<Kuv::Dir>(services.stateDatabase, Cell::path("routing/fibReady", 0))),
      l3Config(entityAt<L3::Config>(services.stateDatabase, "l3/config")) {
  vrfIds_["default"] = 0;
}

// The size is taken before the insertion, so the first VRF after "default" gets 1. Names are not
// erased, so no id is given to a second name.
VrfId Shared::vrfIdOf(VrfName const& vrf) { return vrfIds_.emplace(vrf, U32(vrfIds_.size())).first->second; }

U32 Shared::nsIdOf(NamespaceName const& ns) { return ns == NamespaceName::defaultNamespace() ? 0 : ++lastNsId_; }

std::size_t VrfMirror::Hash::operator()(Neighbor const& neighbor) const {
  auto const& bytes = neighbor.addr.bytes().b;
  std::string_view const text(reinterpret_cast<char const*>(bytes.data()), bytes.size());
  // The index is mixed in because the same link-local address can occur on many interfaces.
  return std::hash<std::string_view>()(text) + neighbor.ifIndex * 0x9E3779B97F4A7C15;
}

VrfMirror::VrfMirror(Inputs inputs)
    : in(std::move(inputs)),
      vrfId_(in.shared->vrfIdOf(in.name)),
      nsId_(in.shared->nsIdOf(in.ns)),
      work_(Kuv::activityManager().clock()),
      rows_(in.shared->services.sharedMemory, "kni/ns/" + in.ns + "/status"),
      routes_(in.shared->services.sharedMemory, in.name, in.shared->l3Config->fecMode(), in.shared->lastFecId) {
  try {
    publish();
  } catch (...) {
    // The destructor does not run when a constructor throws, so what was published so far must be
    // removed here.
    withdraw();
    throw;
  }
}

// Defined here because `Device` is incomplete in the header, and destroying `devices_` needs the
// full type.
VrfMirror::~VrfMirror() = default;

void VrfMirror::publish() {
  auto& shared = *in.shared;
  kernelIs({.name = in.ns});
  watch(kernel(), &Kuv::FileDescriptor::readable, [this] { feed_->readChanges(); });
  watch(&work_, &Kovkit::Run::due, &VrfMirror::handleWork);
  watch(shared.services.sharedMemory, &KuvSharedMem::EntityManager::writeAgain, &VrfMirror::writeAgain);
  publishIds();
  feed_.emplace(in.ns, static_cast<Sink&>(*this), shared.receiveBuffer);
  // The descriptor comes last, because the handler for readable data uses `feed_`.
  kernel()->descriptorIs(feed_->descriptor());
}

void VrfMirror::publishIds() {
  auto& shared = *in.shared;
  shared.vrfIdMap->vrfIs({vrfId_, in.name});
  shared.vrfNames->nameToIdMapIs()->vrfNameToIdIs(in.name, vrfId_);
  if (!complete_) return;
  if (!shared.fibReady->entityPtrHas(in.name)) {
    auto const ready = Pelmo::make<TormelReady::FibReady>();
    ready->vrfReadyIs(true);
    shared.fibReady->entityPtrIs(in.name, ready);
  }
  shared.nsMap->nsMapIs({{in.ns}, nsId_});
}

void VrfMirror::writeAgain() {
  // After `stop`, writing again would bring back rows that are being removed.
  if (!feed_) return;
  publishIds();
  routes_.writeAgain();
  feed_->beginPass();
}

void VrfMirror::stop() {
  // There is no child yet if `publish` failed early. The descriptor is detached while its feed
  // still exists.
  if (kernel()) kernel()->descriptorIs(-1);
  feed_.reset();
  work_.timeMinIs(Kuv::never);
  in.shared->fibReady->entityPtrDel(in.name);
}

bool VrfMirror::leave() {
  if (feed_) stop();
  // With 2500 neighbours, the first two calls remove 1000 each and return false, and the third
  // removes 500 and returns true. No new ones arrive in between, because the feed is gone.
  for (int i = 0; i < 1000 && !neighbors_.empty(); ++i) neighborDel(neighbors_.begin()->first);
  return neighbors_.empty();
}

void VrfMirror::withdraw() {
  auto& shared = *in.shared;
  stop();
  while (!neighbors_.empty()) neighborDel(neighbors_.begin()->first);
  while (!devices_.empty()) deviceDel(devices_.begin()->first);
  shared.vrfNames->nameToIdMapIs()->vrfNameToIdDel(in.name);
  shared.vrfIdMap->vrfDel(vrfId_);
  shared.nsMap->nsMapDel({in.ns});
}

// ---- a pass

void VrfMirror::passBegins() {
  ++pass_;
  reads_ = Reads::all;
  readingsLeft_ = 8;
  readNeighborsAnew();
  kernel()->notifyOnReadableIs(false);
  work_.timeMinIs(0);
}

void VrfMirror::readNeighborsAnew() {
  ++reading_;
  // No known neighbour has the new number yet. From here on, `unseen_` equals the count of entries
  // whose number is not `reading_`.
  unseen_ = neighbors_.size();
  reportedTwice_ = false;
}

void VrfMirror::handleWork() try {
  while (continuePass()) {
    if (work_.shouldYield()) return work_.timeMinIs(0);
  }
} catch (std::exception const& failure) {
  TRACE(1, "vrf {} in {}: {}", in.name, in.ns, failure.what());
  feed_->beginPass();
  // The delay is set after `beginPass`, because `passBegins` makes the work due at once.
  work_.timeMinIs(Kuv::System::currentTime() + 1);
}

// Does one step of the pass. Returns false when the pass is complete.
bool VrfMirror::continuePass() {
  if (reads_ != Reads::nothing) {
    if (feed_->readPass()) return true;
    // Allows 8 repetitions, so at most 9 full readings, before the pass goes on with what it has.
    if (reads_ == Reads::all && reportedTwice_ && readingsLeft_-- > 0) {
      readNeighborsAnew();
      feed_->readNeighborsAgain();
      return true;
    }
    // The second reading keeps the number `reading_`, so neighbours found by the first one stay
    // marked and only those missed by both remain unseen.
    bool const again = reads_ == Reads::all && unseen_ > 0;
    reads_ = again ? Reads::neighborsAgain : Reads::nothing;
    if (again) feed_->readNeighborsAgain();
    // The iterator is taken after a reading, because insertions can rehash the map and make it
    // invalid.
    next_ = neighbors_.begin();
    return true;
  }
  if (unseen_ > 0) {
    // The iterator moves on before the entry is erased. The walk ends as soon as `unseen_` is 0,
    // so it does not run past the end.
    auto const each = next_++;
    if (each->second != reading_) neighborDel(each->first);
    return true;
  }
  passEnds();
  kernel()->notifyOnReadableIs(true);
  return false;
}

void VrfMirror::passEnds() {
  for (auto next = devices_.begin(); next != devices_.end();) {
    auto& [ifIndex, device] = *next++;
    if (device.pass != pass_) {
      deviceDel(ifIndex);
    } else if (std::erase_if(device.addresses, [this](auto& address) { return address.pass != pass_; })) {
      interfaceIs(device);
    }
  }
  // The first pass publishes what waited for `complete_`, and does not increase the change counts.
  if (!std::exchange(complete_, true)) return publishIds();
  for (auto& [ifIndex, device] : devices_) {
    ++device.changeCount;
    rowIs(device);
  }
}

// ---- devices

void VrfMirror::link(Kovnet::KernelLink const& link, bool present) {
  if (!present) return deviceDel(link.ifIndex);
  auto& device = devices_.try_emplace(link.ifIndex, Device{this}).first->second;
  // The name is handled before the new state is stored, so that an interface under the old name is
  // removed first.
  nameIs(device, IntfId(link.deviceName));
  // A new device starts with flags 0, so one that is already running gets the count 1, and 2 when
  // it stops running.
  if ((link.flags ^ device.kernel.flags) & IFF_RUNNING) ++device.changeCount;
  device.kernel = link;
  device.pass = pass_;
  rowIs(device);
  interfaceIs(device);
}

void VrfMirror::deviceDel(U32 ifIndex) {
  auto const device = devices_.find(ifIndex);
  if (device == devices_.end()) return;
  // Must precede the erasure, because `named` still points to the device.
  nameIs(device->second, IntfId());
  rows_->interfaceDel(ifIndex);
  devices_.erase(device);
}

void VrfMirror::rowIs(Device const& device) {
  auto const& kernel = device.kernel;
  rows_->interfaceIs({kernel.ifIndex, kernel.deviceName, kernel.flags & shownFlags, device.changeCount, kernel.mac});
}

void VrfMirror::address(Kovnet::KernelAddress const& address, bool present) {
  auto const device = devices_.find(address.ifIndex);
  if (device == devices_.end()) return;
  auto& all = device->second.addresses;
  std::erase_if(all, [&](auto& known) { return !present && known.kernel.addr == address.addr; });
  if (present) {
    auto const known =
        std::find_if(all.begin(), all.end(), [&](auto& known) { return known.kernel.addr == address.addr; });
    // A known address keeps its place, so a change of its flags does not change which IPv4 address
    // is the active one.
    auto& place = known == all.end() ? all.emplace_back() : *known;
    place = {address, pass_};
  }
  interfaceIs(device->second);
}

// ---- interfaces

void VrfMirror::nameIs(Device& device, IntfId intfId) {
  auto& named = in.shared->named;
  if (intfId == device.intfId) return;
  if (device.intfId != IntfId()) {
    auto const place = named.find(device.intfId);
    auto const wasInterface = place->second.front() == &device;
    std::erase(place->second, &device);
    // Needs the old `intfId`, so it comes before the assignment below. It also comes before the
    // next device is shown, or it would remove that device's entities.
    if (wasInterface) interfaceDel(device);
    if (place->second.empty()) {
      named.erase(place);
    } else if (wasInterface) {
      auto& next = *place->second.front();
      TRACE(0, "{} in VRF {} is served from now on", next.intfId, next.vrf->in.name);
      next.vrf->interfaceIs(next);
    }
  }
  device.intfId = intfId;
  if (intfId == IntfId()) return;
  auto& all = named[intfId];
  if (!all.empty())
    TRACE(0, "{} in VRF {} is not served: VRF {} has one already", intfId, in.name, all.front()->vrf->in.name);
  all.push_back(&device);
}

void VrfMirror::interfaceIs(Device& device) {
  if (device.intfId == IntfId() || in.shared->named[device.intfId].front() != &device) return;
  bool const up = device.kernel.flags & IFF_UP;
  Interface shown;
  shown.intfId = device.intfId;
  shown.vrf = in.name;
  shown.vrfId = vrfId_;
  shown.deviceName = device.kernel.deviceName;
  shown.running = device.kernel.flags & IFF_RUNNING;
  shown.mac = device.kernel.mac;
  std::set<IpGenPrefix> connected;
  for (auto const& address : device.addresses) {
    // A tentative address is left out until the kernel reports it without this flag.
    if (address.kernel.flags & IFA_F_TENTATIVE) continue;
    shown.addresses.push_back(address.kernel.addr);
    addRoutes(connected, address.kernel.addr, up);
  }
  in.shared->interfaces.is(shown);
  connectedAre(device, std::move(connected));
}

void VrfMirror::interfaceDel(Device& device) {
  connectedAre(device, {});
  in.shared->interfaces.del(device.intfId);
}

// The routes are derived from the addresses, because the kernel sends no message when it deletes the IPv4 route of a
// device that goes down.
void VrfMirror::connectedAre(Device& device, std::set<IpGenPrefix> prefixes) {
  // After the swap, `prefixes` holds the old routes. If they were A and B and the new ones are B
  // and C, A is deleted, C is added and B is not touched.
  device.connected.swap(prefixes);
  for (auto const& old : prefixes) {
    if (!device.connected.contains(old)) routes_.del(old, device.intfId);
  }
  for (auto const& prefix : device.connected) {
    if (!prefixes.contains(prefix)) routes_.is(prefix, device.intfId);
  }
}

// ---- neighbours

void VrfMirror::neighbor(Kovnet::KernelNeighbor const& neighbor, bool present) {
  Neighbor const key{neighbor.ifIndex, neighbor.addr};
  if (!present) return neighborDel(key);
  auto const [known, added] = neighbors_.try_emplace(key, reading_);
  if (!added && known->second == reading_) reportedTwice_ = true;
  // A new entry already has the current number and was not counted. An entry from an earlier
  // reading is counted off once, even if it is reported twice.
  if (std::exchange(known->second, reading_) != reading_) --unseen_;
  auto const& rows = in.shared->neighbors;
  if (neighbor.addr.isV4()) {
    rows->arpEntryIs({{neighbor.ifIndex, neighbor.addr.v4Addr(), nsId_}, neighbor.mac, neighbor.isStatic});
  } else {
    rows->neighborEntryIs({{neighbor.ifIndex, neighbor.addr.v6Addr(), nsId_}, neighbor.mac, neighbor.isStatic});
  }
}

// The key is passed by value, because callers pass the one inside the map, and it is still needed
// after the erasure.
void VrfMirror::neighborDel(Neighbor neighbor) {
  auto const known = neighbors_.find(neighbor);
  if (known == neighbors_.end()) return;
  if (known->second != reading_) --unseen_;
  neighbors_.erase(known);
  auto const& rows = in.shared->neighbors;
  if (neighbor.addr.isV4()) {
    // The tables are shared by the VRFs, and two namespaces can use the same index, so the key
    // includes `nsId_`.
    rows->arpEntryDel({neighbor.ifIndex, neighbor.addr.v4Addr(), nsId_});
  } else {
    rows->neighborEntryDel({neighbor.ifIndex, neighbor.addr.v6Addr(), nsId_});
  }
}

}  // namespace Mirror
