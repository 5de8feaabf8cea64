// Builds networks for tests. Namespaces, the cables between them, and everything else that `ip` can do take one line
// each:
//
//   Net::Namespace const blue("blue"), host("host");
//   auto const port = Net::cable({blue, "et1", "10.0.2.1/24"}, {host, "eth0", "10.0.2.9/24"}).first;
//   blue.ip("neigh show dev et1");
//
// Test programs run in namespaces of their own, so names cannot clash and nothing is left behind.
#pragma once

#include <net/if.h>
#include <poll.h>

#include <chrono>
#include <cstdio>
#include <fstream>
#include <sstream>

#include "Kovnet/NetNs.h"

namespace Net {
using Pelmo::String;

// Runs a command and returns its output. If the command fails, the output is in the exception.
inline String run(String const& command) {
  String output;
  auto* const pipe = popen(("exec " + command + " 2>&1").c_str(), "re");
  char part[4096];
  while (auto const size = std::fread(part, 1, sizeof part, pipe)) output.append(part, size);
  if (pclose(pipe) != 0) throw std::runtime_error(command + ": " + output);
  return output;
}
inline String ip(String const& arguments) { return run("ip " + arguments); }

// Waits until the kernel or another process has made the condition true. Returns false if this takes too long.
template <class Condition>
bool eventually(Condition holds, std::chrono::milliseconds most = std::chrono::seconds(100)) {
  auto const end = std::chrono::steady_clock::now() + most;
  while (!holds()) {
    if (std::chrono::steady_clock::now() > end) return false;
    poll(nullptr, 0, 1);
  }
  return true;
}

struct Namespace {
  String const name;  // "default": the one in which the program runs

  explicit Namespace(String name) : name(std::move(name)) {
    if (!isOwn()) Net::ip("netns add " + this->name);
  }
  Namespace(Namespace const&) = delete;
  ~Namespace() {
    try {
      if (!isOwn()) Net::ip("netns delete " + name);
    } catch (std::runtime_error const&) {  // the test has deleted it already
    }
  }
  bool isOwn() const { return name == Kovnet::DEFAULT_NS; }
  String ip(String const& arguments) const { return Net::ip((isOwn() ? "" : "-n " + name + " ") + arguments); }
  void settingIs(String const& name, String const& value) const {  // "ipv6/conf/et1/accept_dad", "0"
    Kovnet::InNetNs const inside(this->name.c_str());
    if (!(std::ofstream("/proc/sys/net/" + name) << value << std::flush)) throw std::runtime_error(name);
  }
  // Renames a device. Returns false if it has lost its neighbours: before version 6.2, Linux renames a device only
  // while it is down, and a device that goes down loses them.
  bool rename(String const& device, String const& name) const {
    auto const command = "link set " + device + " name " + name;
    try {
      ip(command);
      return true;
    } catch (std::runtime_error const&) {
      ip("link set " + device + " down");
      ip(command);
      ip("link set " + name + " up");
      return false;
    }
  }
  unsigned ifIndex(String const& device) const {
    Kovnet::InNetNs const inside(name.c_str());
    return inside ? if_nametoindex(device.c_str()) : 0;
  }
  Kovnet::EthAddr mac(String const& device) const {
    auto const link = ip("-br link show dev " + device);  // "et1@if2  UP  02:00:00:00:00:01 <...>"
    auto const colon = link.find(':');
    return Kovnet::EthAddr(std::string_view(link).substr(colon - 2, 17));
  }
};

struct Port {
  Namespace const& in;
  String device;
  String address = {};  // "10.0.2.1/24"; several addresses are separated by blanks
  unsigned ifIndex = 0;
  Kovnet::EthAddr mac = {};
};

// Creates two devices that are connected and up. Their IPv6 addresses, including the link-local ones, can be used at
// once.
inline std::pair<Port, Port> cable(Port a, Port b) {
  a.in.ip("link add " + a.device + " type veth peer name " + b.device + " netns " + b.in.name);
  for (auto* port : {&a, &b}) {
    port->in.settingIs("ipv6/conf/" + port->device + "/accept_dad", "0");
    std::istringstream addresses(port->address);
    for (String address; addresses >> address;) port->in.ip("address add " + address + " dev " + port->device);
    port->in.ip("link set " + port->device + " up");
    port->ifIndex = port->in.ifIndex(port->device);
    port->mac = port->in.mac(port->device);
  }
  return {std::move(a), std::move(b)};
}

}  // namespace Net
