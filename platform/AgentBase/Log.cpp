#include "AgentBase/Log.h"

#include <syslog.h>

#include "Pelmo/LineOutput.h"

namespace Kuv {

namespace {
auto& sink() {
  static std::function<void(int, std::string_view)> sink = [](int severity, std::string_view line) {
    syslog(severity, "%.*s", static_cast<int>(line.size()), line.data());
  };
  return sink;
}
}  // namespace

void logSinkIs(std::function<void(int severity, std::string_view line)> next) { sink() = std::move(next); }

void log(LogDescriptor const& message, std::vector<String> const& arguments) {
  String line = String(message.name) + ": ";
  auto next = arguments.begin();
  for (std::string_view rest = message.format; !rest.empty();) {
    bool const place = rest.size() > 1 && rest[0] == '%' && std::string_view("sda").find(rest[1]) != String::npos;
    if (!place || next == arguments.end()) {
      line += rest[0];
      rest.remove_prefix(1);
    } else {
      line += *next++;
      rest.remove_prefix(2);
    }
  }
  Pelmo::keepToOneLine(line, '?');
  sink()(message.severity, line);
}

}  // namespace Kuv

namespace EventMon_Arp {

namespace {
auto& output() {
  static std::function<void(std::string_view)> output;
  return output;
}
}  // namespace

void outputIs(std::function<void(std::string_view line)> next) { output() = std::move(next); }

Pelmo::String lineOf(ArpEvent const& event) {
  auto line = Kuv::format("{} {} {} {}", event.changeType, event.ipGenAddr, event.intfId, event.vrfName);
  // A record of a removal doesn't contain the neighbour's MAC and type.
  if (event.changeType != "removed")
    line += Kuv::format(" {} {}", event.ethAddr, event.isStatic ? "static" : "dynamic");
  Pelmo::keepToOneLine(line, '?');
  return line;
}

void GenericEventMonHelper::logArp(ArpEvent const& event) {
  if (output()) output()(lineOf(event));
}

}  // namespace EventMon_Arp
