// Writes the kernel's view of one VRF into the entities and tables that the neighbour agent reads.
//
// Each change that the kernel reports is written at once; an equal value changes nothing. An interface is added before
// its neighbours, and removed after them. The namespace's row in the map of namespaces is added when everything else is
// complete, and removed last: while this row exists, the agent assumes that an entry that is missing from the tables
// does not exist.
//
// When the mirror starts, and again when events or rows of its tables were lost, a pass reads the whole namespace. This
// is done in slices. New events wait in the socket until the pass is complete:
//
//   1. It reads links, addresses and neighbours. The kernel reports its neighbours in parts, and may move them in its
//      own table in between. If this table grows, the kernel reports some neighbours twice and leaves out as many
//      others. In this case, all neighbours are read anew.
//   2. If known neighbours were not found, it reads the neighbours a second time, because the kernel may have skipped
//      some.
//   3. It removes the neighbours that were not found either time. Then it removes missing addresses and devices, in one
//      step.
//
// After a repeated pass, the change count of each device is increased. The device may have been down in the meantime
// and have lost its neighbours, although its flags are the same as before. The pass itself removes lost neighbours from
// the table. The new change count makes the agent check the configured neighbours, and install them again.
//
// Each device has a row in the table of its namespace. A device that is named like an interface ("Ethernet1")
// represents this interface. If other devices of the switch have the same name, the first one represents it; when that
// device is deleted or renamed, the next one replaces it. A device that is not used for this reason is reported to the
// operator, and so is each replacement.
#pragma once

#include <unordered_map>

#include "KernelMirror/ConnectedRoutes.h"
#include "KernelMirror/Interfaces.h"
#include "Kovkit/Run.h"
#include "Kovnet/KernelFeed.h"

namespace Mirror {

struct Device;

// Shared by the mirrors of all VRFs.
struct Shared {
  Shared(AgentBase::Services const& services, int receiveBuffer);
  VrfId vrfIdOf(VrfName const& vrf);    // a VRF that is removed and added again keeps its id
  U32 nsIdOf(NamespaceName const& ns);  // a new id each time, but always 0 for the default namespace

  AgentBase::Services const services;
  int const receiveBuffer;
  Interfaces interfaces;
  WrittenTable<Vrf::VrfIdMap::Status> const vrfIdMap;
  WrittenTable<KernelNetInfo::NsIdMap> const nsMap;
  WrittenTable<KernelNetInfo::ArpIntfStatus> const neighbors;
  Ptr<Vrf::VrfIdMap::NameToIdMapWrapper> const vrfNames;
  Ptr<Kuv::Dir> const fibReady;
  Ptr<L3::Config const> const l3Config;
  std::map<IntfId, std::vector<Device*>> named;  // the devices named like an interface; the first one represents it
  U64 lastFecId = 0;

 private:
  std::map<VrfName, VrfId> vrfIds_;
  U32 lastNsId_ = 0;
};

class VrfMirror : public Kuv::StateMachine, private Kovnet::KernelFeed::Sink {
 public:
  struct Inputs {
    Shared* shared;  // owned by the KernelMirror
    VrfName name;
    NamespaceName ns;
    U64 nsInode;  // differs between a namespace and a later one with the same name
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit VrfMirror(Inputs inputs);  // throws when the namespace cannot be read
  ~VrfMirror() override;
  bool serves(Inputs const& wanted) const { return feed_ && in == wanted; }
  bool leave();  // removes a slice of the neighbours; true: none are left, so it can be deleted quickly

 private:
  struct Neighbor {
    U32 ifIndex;
    IpGenAddr addr;
    bool operator==(Neighbor const&) const = default;
  };
  struct Hash {
    std::size_t operator()(Neighbor const& neighbor) const;
  };

  void handleDestruction() override { withdraw(); }
  void publish();
  void withdraw();
  void stop();
  void writeAgain();
  void publishIds();

  void passBegins() override;
  void handleWork();
  bool continuePass();
  void passEnds();
  void link(Kovnet::KernelLink const& link, bool present) override;
  void address(Kovnet::KernelAddress const& address, bool present) override;
  void neighbor(Kovnet::KernelNeighbor const& neighbor, bool present) override;

  void deviceDel(U32 ifIndex);
  void rowIs(Device const& device);
  void nameIs(Device& device, IntfId intfId);
  void interfaceIs(Device& device);
  void interfaceDel(Device& device);
  void connectedAre(Device& device, std::set<IpGenPrefix> prefixes);
  void neighborDel(Neighbor neighbor);

  VrfId const vrfId_;
  U32 const nsId_;
  std::map<U32, Device> devices_;
  using Neighbors = std::unordered_map<Neighbor, unsigned, Hash>;
  Neighbors neighbors_;  // and the number of the reading that found them last

  void readNeighborsAnew();
  unsigned pass_ = 0;
  unsigned reading_ = 0;       // the number of the current reading of the neighbours
  unsigned readingsLeft_ = 0;  // limits the readings in a pass if neighbours are reported twice each time
  bool reportedTwice_ = false;
  enum class Reads : U8 { all, neighborsAgain, nothing } reads_ = Reads::all;
  std::size_t unseen_ = 0;    // known neighbours that this reading has not found yet
  Neighbors::iterator next_;  // the next one to check; nothing else adds or removes neighbours meanwhile
  bool complete_ = false;     // the first pass is complete
  Kovkit::Run work_;

  WrittenTable<KernelNetInfo::Status> const rows_;
  ConnectedRoutes routes_;
  Kuv::Optional<Kovnet::KernelFeed> feed_;
  KUV_CHILD(Kuv::FileDescriptor, kernel)
};

}  // namespace Mirror
