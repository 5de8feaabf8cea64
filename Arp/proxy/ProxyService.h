// One kind of answering for others in a VRF: a table of reply MACs, and the responder that answers with them.
//
// The table has at most one entry an interface, and the responder exists exactly while the table has entries, since it
// costs a socket that receives from all ports. Whoever decides about an interface only says with which MAC it is to be
// answered there. A responder that cannot start is tried again a little later; until then nobody is answered.
#pragma once

#include "Arp/Responder.h"
#include "Arp/view/TryAgain.h"

namespace Arp {

template <class Responder> class ProxyService : public Kuv::StateMachine {
 public:
  using Family = typename Responder::Family;
  using Macs = typename Family::ReplyMacs;
  using Inputs = typename Responder::Inputs;  // without the table, which is made here
  Inputs const in;
  explicit ProxyService(Inputs inputs) : in(std::move(inputs)), tryAgain_(Kuv::activityManager().clock()) {
    watch(&tryAgain_, &Kuv::Alarm::due, &ProxyService::enableResponder);
  }

  // No MAC, or one that nobody has written yet: nobody is answered on the interface. Tells whether that is new.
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
