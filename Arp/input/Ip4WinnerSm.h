// Third stage of the input pipeline, for IPv4: which entries of an address stand when it is configured both without an
// interface and on some.
//
// The entry without an interface is blocked when one of the address's other entries is preferred over it; an entry on
// an interface is blocked when the one without is preferred over it, itself blocked or not. So the output never holds
// an address both without and with an interface, not even while a change is handled. Without an interface-less entry
// nothing is blocked.
//
// A change is filed in the record of its address (seenEntries), and the key of the address's interface-less entry is
// brought up to date (seenEmptyEntries). Then the whole address is decided once: first every entry that is blocked or
// has gone leaves the output, then those that stand come. Only a decision that changes (blocked) reaches the output, so
// a neighbour that another writer takes over never leaves it.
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
