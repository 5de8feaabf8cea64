// The aging state of a neighbour, and the rate limit that the probes of all VRFs share.
//
// Each neighbour has a timeout. When it expires, the agent asks the kernel when the neighbour was last confirmed to be
// reachable. If that is too long ago, the neighbour is probed, and the kernel is queried again.
//
//   init          the timeout is running; for an IPv6 neighbour, the interface's reachable time is running, too
//   nlSent        waits for the kernel's answer
//   quickRefresh  a shorter timeout is running, until the probe that a writer of configured neighbours has requested
//   arpNeeded     must be probed, or deleted from the kernel if it has no probes left
//   arpSent       has been probed
#pragma once

#include "Kuv/Loop.h"
#include "Model/ArpTable.h"

namespace ArpMonitor {
using namespace Model;
using Kuv::Seconds;

constexpr U32 retries = 3;     // probes before a silent neighbour is deleted
constexpr U32 probeDelay = 5;  // seconds that are added to the reachable time of an IPv6 neighbour

enum class ArpRefreshState : U8 { init, nlSent, quickRefresh, arpNeeded, arpSent };

struct ArpGenEntryStatus {
  IpGenAddr ipGenAddr;
  EthAddr ethAddr;
  U32 timeLeft = 0;           // seconds
  U32 reachableTimeLeft = 0;  // 0: it isn't running
  U32 retriesLeft = 0;
  ArpRefreshState state = ArpRefreshState::init;
  Seconds quickRefreshStartTime = 0;  // 0: no refresh of this kind is in progress
  Seconds forceRefreshStartTime = 0;  // the same
  Seconds firstProbeTime = 0;  // 0: not probed yet. If the kernel confirms the neighbour after this time, it is alive
  U64 query = 0;               // the number of the query whose answers it waits for
  bool refreshInProgress() const { return quickRefreshStartTime != 0 || forceRefreshStartTime != 0; }
  KUV_VALUE(ArpGenEntryStatus, ipGenAddr, ethAddr, timeLeft, reachableTimeLeft, retriesLeft, state,
            quickRefreshStartTime, forceRefreshStartTime, firstProbeTime, query)
};

enum class ProbeResult : U8 {
  sent,
  notSent,      // something was missing; it is tried again later
  notNeeded,    // the address is the switch's own
  overTheLimit  // no probe can be sent at the moment, to any neighbour
};

// Allows a tenth of sentRateLimitMax in each tenth of a second, but at least one probe.
struct ArpRefreshRateLimit : Kuv::Entity {
  KUV_ATTRIBUTE(U64, sentRateLimitDeciSecond)  // the tenth of a second that sentRateLimitCount refers to
  KUV_ATTRIBUTE(U32, sentRateLimitCount)
  KUV_ATTRIBUTE(U32, sentRateLimitMax)  // probes per second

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
