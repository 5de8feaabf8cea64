// Decides which entries of an IPv4 address are used if it is configured both on interfaces and without one. This is the
// third stage of the input pipeline.
//
// The entry without an interface is blocked if any other entry of the address is preferred over it. An entry on an
// interface is blocked if the one without an interface is preferred over it, even if that one is blocked itself. So the
// output never contains an address both with and without an interface, not even while a change is processed. If all
// entries have an interface, none is blocked.
//
// A change is processed in two steps:
//
//   1. The records are updated: seenEntries contains all entries of each address, and seenEmptyEntries the key of the
//      one without an interface.
//   2. All entries of the address are decided again. First the blocked and deleted ones are removed from the output,
//      then the others are added. Only changed decisions (blocked) reach the output, so a neighbour that passes to
//      another writer never leaves it.
#pragma once

#include "Arp/input/InputSmTypes.h"
#include "Arp/input/InputTypes.h"

namespace Arp::Input {

class Ip4WinnerSm : public Kovx::Machine {
 public:
  struct Inputs {
    Ptr<ConfigPerAf const> input;
    Ptr<ConfigPerAf> output;
    Kovx::SmControl control;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit Ip4WinnerSm(Inputs inputs);

  KUV_CHILD(KovexCode::Ip4WinnerSm::LocalAttrStore, localAttrStore)

 private:
  using Key = PriorityInterfaceKey;
  using MaybeKey = Kuv::Optional<Key>;
  void eventToInputStream(String const& vrf, InputConfigKey const& key, MaybeEntry const& old, MaybeEntry const& now);
  void eventToSeenStream(String const& vrf, InputConfigKey const& key, MaybeEntry const& now);
  void eventToEmptyStream(String const& vrf, IpGenAddr const& addr, MaybeEntry const& now);
  void eventToRemoveStream(String const& vrf, InputConfigKey const& key);
  void eventToForeachStream(String const& vrf, IpGenAddr const& addr);
  void eventToIsBlockedStream(String const& vrf, BlockedConfigEntry const& record);
  void eventToBlockedStream(String const& vrf, InputConfigKey const& key,
                            Kuv::Optional<BlockedConfigEntry> const& record);
  bool isBlocked(String const& vrf, IpGenAddr const& addr, Key const& key) const;
  MaybeKey emptyKey(String const& vrf, IpGenAddr const& addr) const;  // of the entry without an interface
  MaybeKey bestKey(String const& vrf, IpGenAddr const& addr) const;

  Kovx::Into<InputConfigEntry, String, IpGenAddr, Key> seen_;
  Kovx::Into<Key, String, IpGenAddr> seenEmpty_;
  Kovx::Into<BlockedConfigEntry, String, InputConfigKey> decided_;
  IntoConfig output_;
};

}  // namespace Arp::Input
