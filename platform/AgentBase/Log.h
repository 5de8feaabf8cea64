// Writes messages to syslog, and a line for each change of the neighbour table.
#pragma once

#include <functional>

#include "Kovnet/Types.h"
#include "Kuv/Entity.h"

namespace Kuv {

// Describes a message. There is one constant for each message. In the format, each %s, %d or %a is replaced by the text
// of the next argument.
struct LogDescriptor {
  char const *name, *format, *explanation, *action;
  int severity;
};
void log(LogDescriptor const& message, std::vector<String> const& arguments);
template <class... A> void log(LogDescriptor const& message, A const&... a) {
  log(message, std::vector<String>{text(a)...});
}
void logSinkIs(std::function<void(int severity, std::string_view line)> sink);  // default: syslog(3)

}  // namespace Kuv

namespace EventMon_Arp {

struct ArpEvent {
  ArpEvent(Pelmo::String first, Pelmo::String second) : first(std::move(first)), second(std::move(second)) {}
  Pelmo::String first, second;  // unused
  Pelmo::String changeType;     // "added" (also for a changed neighbour), "removed", or "present" in a list of all
  Kovnet::IpGenAddr ipGenAddr;
  Kovnet::IntfId intfId;
  L3::VrfName vrfName;
  Kovnet::EthAddr ethAddr;
  std::uint32_t isStatic = 0;
};
using NeighborEvent = ArpEvent;

Pelmo::String lineOf(ArpEvent const& event);  // "added 10.0.1.2 Ethernet1 default 02:00:00:00:00:09 static"

struct GenericEventMonHelper : Pelmo::Node {
  // Doesn't keep the event after the call.
  void logArp(ArpEvent const& event);
  void logNeighbor(NeighborEvent const& event) { logArp(event); }
};

void outputIs(std::function<void(std::string_view line)> output);  // default: none, records are dropped

}  // namespace EventMon_Arp
