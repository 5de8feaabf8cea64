// Runs one kind of proxy in a VRF. It owns the table of reply MACs, and the responder that answers with these MACs.
//
// Another state machine decides on which interfaces the proxy answers, and calls replyMacIs for each. The table has at
// most one entry for each interface. The responder exists only while the table has entries, because it needs a socket
// that receives from all ports. If the responder can't start, this is retried a few seconds later.
#pragma once

#include "Arp/view/TryAgain.h"
#include "Neighbor/Responder.h"

namespace Arp {

template <class Responder> class ProxyService : public Kuv::StateMachine {
 public:
  using Family = typename Responder::Family;
  using Macs = typename Family::ReplyMacs;
  using Inputs = typename Responder::Inputs;  // without the table, which is created here
  Inputs const in;
  explicit ProxyService(Inputs inputs) : in(std::move(inputs)), tryAgain_(Kuv::activityManager().clock()) {
    watch(&tryAgain_, &Kuv::Alarm::due, &ProxyService::enableResponder);
  }

  // Sets the MAC with which the proxy answers on an interface. If there is none, or it is zero, the proxy doesn't
  // answer there. Returns true if this is a change.
  bool replyMacIs(IntfId intfId, Kuv::Optional<ArpMacAddrPair> mac) {
    if (mac && (mac->mac.isZero() || mac->arpMac.isZero())) mac.reset();
    IntfIpPair const pair{intfId, Family::any()};
    if (Family::replyMac(*macs(), pair) == mac) return false;
    Family::replyMacIs(*macs(), pair, mac);
    macs()->mac().empty() ? disableResponder() : enableResponder();
    return true;
  }

  void enableResponder() try {
    if (responder() || macs()->mac().empty()) return;
    TRACE(2, "vrf {} enabling {} responder SM", in.vrfName, Responder::service);
    auto inputs = in;
    inputs.intfIpToMac = macs();
    responderIs(std::move(inputs));
  } catch (std::exception const& failure) {
    TRACE(0, "vrf {}: {} cannot start: {}", in.vrfName, Responder::service, failure.what());
    tryAgain_.timeMinIs(Kuv::System::currentTime() + untilTriedAgain);
  }
  void disableResponder() {
    tryAgain_.timeMinIs(Kuv::never);
    if (responderDel()) TRACE(2, "vrf {} disabling {} responder SM", in.vrfName, Responder::service);
  }

  KUV_PART(Macs, macs)
  KUV_CHILD(Responder, responder)

 private:
  Kuv::Alarm tryAgain_;
};

}  // namespace Arp
