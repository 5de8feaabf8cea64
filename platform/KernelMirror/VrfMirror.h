// The kernel's view of one VRF, as the agent reads it.
//
// What the kernel reports of the VRF's namespace is written on at once, and only where it differs. An interface comes
// before its neighbours and goes after them; the namespace's row in the map of namespaces comes when all the rest is
// there, and goes last, because the agent takes what the tables lack from then on for gone.
//
// A pass over the whole namespace goes in slices, and so does what follows from it: first the neighbours that it has
// not found leave, then addresses and devices. Events wait in the socket until then. The kernel moves neighbours while
// it tells them part by part, and may pass one by; so before any leaves they are read a second time. When its table
// grows meanwhile, it tells some twice and as many others not at all, and they are read anew. After a repeated pass,
// when events were lost, the change count of every interface goes up: a device may have been down meanwhile, without
// its neighbours. Its flags are as before then, the learned neighbours have been told, and what is left to look at are
// those that are configured.
//
// Every device has a row in the table of its namespace. One that is named like an interface ("Ethernet1") is that
// interface, unless another device of the switch had the name first; when that one goes, this one takes its place. The
// operator is told of both.
#pragma once

#include <unordered_map>

#include "KernelMirror/ConnectedRoutes.h"
#include "KernelMirror/Interfaces.h"
#include "Kovkit/Run.h"
#include "Kovnet/KernelFeed.h"

namespace Mirror {

struct Device;

// What all VRFs have in common.
struct Shared {
  Shared(AgentBase::Services const& services, int receiveBuffer);
  VrfId vrfIdOf(VrfName const& vrf);    // the same one whenever the VRF comes back
  U32 nsIdOf(NamespaceName const& ns);  // never one that was used before, but for the default namespace's 0

  AgentBase::Services const services;
  int const receiveBuffer;
  Interfaces interfaces;
  WrittenTable<Vrf::VrfIdMap::Status> const vrfIdMap;
  WrittenTable<KernelNetInfo::NsIdMap> const nsMap;
  WrittenTable<KernelNetInfo::ArpIntfStatus> const neighbors;
  Ptr<Vrf::VrfIdMap::NameToIdMapWrapper> const vrfNames;
  Ptr<Kuv::Dir> const fibReady;
  Ptr<L3::Config const> const l3Config;
  std::map<IntfId, std::vector<Device*>> named;  // devices by interface name; the first one is the interface
  U64 lastFecId = 0;

 private:
  std::map<VrfName, VrfId> vrfIds_;
  U32 lastNsId_ = 0;
};

class VrfMirror : public Kuv::StateMachine, private Kovnet::KernelFeed::Sink {
 public:
  struct Inputs {
    Shared* shared;  // the owner's
    VrfName name;
    NamespaceName ns;
    U64 nsInode;  // another one: another namespace of the same name
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit VrfMirror(Inputs inputs);  // throws when the namespace cannot be read
  ~VrfMirror() override;
  bool serves(Inputs const& wanted) const { return feed_ && in == wanted; }
  bool leave();  // begins to, or goes on; true: it can be deleted without many words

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
  void announce();

  void passBegins() override;
  void handleWork();
  bool goOn();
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
  Neighbors neighbors_;  // and the reading that saw them last

  void readNeighborsAnew();
  unsigned pass_ = 0;
  unsigned reading_ = 0;       // of the neighbours
  unsigned readingsLeft_ = 0;  // of this pass, should the kernel tell some twice each time
  bool toldTwice_ = false;
  enum class Reads : U8 { all, neighborsAgain, nothing } reads_ = Reads::all;
  std::size_t unseen_ = 0;    // neighbours that the pass has not found
  Neighbors::iterator next_;  // to be compared; only this adds or removes any meanwhile
  bool complete_ = false;     // the first pass is
  Kovkit::Run work_;

  WrittenTable<KernelNetInfo::Status> const rows_;
  ConnectedRoutes routes_;
  Kuv::Optional<Kovnet::KernelFeed> feed_;
  KUV_CHILD(Kuv::FileDescriptor, kernel)
};

}  // namespace Mirror
