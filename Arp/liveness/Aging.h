// One neighbour's aging, and the limit that the probes of all VRFs share.
//
// A neighbour counts down the time for which it is trusted. When that is up, the kernel is asked when it last heard of
// the neighbour; one that it has not heard of lately is probed, and the kernel is asked again.
//
//   init          counts down; of an IPv6 neighbour also the interface's reachable time
//   nlSent        waits for the kernel's answer
//   quickRefresh  counts down to the probe that a writer of configured neighbours has asked for
//   arpNeeded     is to be probed, or, with its probes used up, to leave the kernel
//   arpSent       has been probed
#pragma once

#include "Kuv/Loop.h"
#include "Model/ArpTable.h"

namespace ArpMonitor {
using namespace Model;
using Kuv::Seconds;

constexpr U32 retries = 3;     // probes before a neighbour is given up
constexpr U32 probeDelay = 5;  // seconds that an IPv6 neighbour has beyond the reachable time

enum class ArpRefreshState : U8 { init, nlSent, quickRefresh, arpNeeded, arpSent };

struct ArpGenEntryStatus {
  IpGenAddr ipGenAddr;
  EthAddr ethAddr;
  U32 timeLeft = 0;           // seconds
  U32 reachableTimeLeft = 0;  // 0: not counted
  U32 retriesLeft = 0;
  ArpRefreshState state = ArpRefreshState::init;
  Seconds quickRefreshStartTime = 0;  // 0 in all three: no
  Seconds forceRefreshStartTime = 0;
  Seconds firstProbeTime = 0;  // since it last counted; whoever is heard of after it is alive
  U64 query = 0;               // whose answers it waits for
  bool refreshInProgress() const { return quickRefreshStartTime != 0 || forceRefreshStartTime != 0; }
  KUV_VALUE(ArpGenEntryStatus, ipGenAddr, ethAddr, timeLeft, reachableTimeLeft, retriesLeft, state,
            quickRefreshStartTime, forceRefreshStartTime, firstProbeTime, query)
};

enum class ProbeResult : U8 {
  sent,
  notSent,      // for want of something; another time
  notNeeded,    // the address is the switch's own
  overTheLimit  // and so would be any other now
};

// A tenth of the second's probes in each tenth of a second, and one at least.
struct ArpRefreshRateLimit : Kuv::Entity {
  KUV_ATTRIBUTE(U64, sentRateLimitDeciSecond)  // in which the count began
  KUV_ATTRIBUTE(U32, sentRateLimitCount)
  KUV_ATTRIBUTE(U32, sentRateLimitMax)  // a second

  static U64 deciSecond(Seconds time) { return U64(time * 10 + 1e-6); }
  bool isNetlinkUnderRateLimit() {
    auto const now = deciSecond(Kuv::System::currentTime());
    if (now == sentRateLimitDeciSecond()) return sentRateLimitCount() < std::max(sentRateLimitMax() / 10, 1u);
    sentRateLimitDeciSecondIs(now);
    sentRateLimitCountIs(0);
    return true;
  }
};

}  // namespace ArpMonitor
