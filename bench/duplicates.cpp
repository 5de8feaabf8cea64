// Measures what the detection of duplicate addresses costs with 262,144 neighbours: the longest turn of the event loop
// while the detector starts, and the additional time when all neighbours get another MAC.
#include "AgentBase/Log.h"
#include "Arp/proxy/test/DuplicateBed.h"
#include "bench/Ratio.h"

namespace {
using namespace Ipv4Dad;

constexpr U32 neighbors = 262'144;

struct Hosts : Bed {
  bool lastIsReported = false;
  Hosts() {
    macsAre(1);
    // The last neighbour of the walk has an address of the switch. So its log message shows that the walk has ended.
    IpAddr last;
    for (auto const& [key, host] : hosts->arpEntry()) last = key.addr;
    auto const l3 = Pelmo::make<L3::Intf::Status>();
    l3->vrfIs("blue");
    ip->l3IntfIs(IntfId("Ethernet1"), l3)->activeAddrWithMaskIs({last, 8});
    Kuv::logSinkIs([this](int, std::string_view) { lastIsReported = true; });
  }
  void macsAre(U8 mac) {
    for (U32 i = 0; i < neighbors; ++i)
      hosts->arpEntryIs({{ifIndex, IpAddr(Kovnet::Bytes<4>{{10, U8(i >> 16), U8(i >> 8), U8(i)}}), nsIdOf.at("blue")},
                         EthAddr(Kovnet::Bytes<6>{{2, 0, 0, 0, 0, mac}})});
  }
};
}  // namespace

int main() {
  Ratios ratios;
  Hosts bed;
  Kuv::activityManager().pass(1);  // fills the directory of neighbours
  for (U8 round = 0; round < 7; ++round) {
    bed.detector = nullptr;
    auto const without = timeOf([&] { bed.macsAre(2 + 2 * round); });
    bed.lastIsReported = false;
    double longest = timeOf([&] { bed.start(); }), whole = longest;
    while (!bed.lastIsReported) {
      auto const turn = timeOf([] { Kuv::activityManager().turn(0); });
      longest = std::max(longest, turn);
      whole += turn;
    }
    ratios.record("start the duplicate detection: longest turn / whole time", longest, whole);
    ratios.record("change the MACs of all neighbours: with detection / without",
                  timeOf([&] { bed.macsAre(3 + 2 * round); }), without);
  }
}
