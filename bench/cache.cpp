// Measures what cache files cost. Saving 262,144 neighbours is compared with writing the same text, and restoring
// neighbours with one `ip -batch` that adds the same ones. The longest turn of the event loop is measured for both.
//
// Only 900 neighbours are restored, but several times. The kernel's limit for learned neighbours is gc_thresh3 of the
// machine's first namespace, 1,024 by default, and a sandbox can't change it.
#include <filesystem>
#include <fstream>

#include "Arp/cache/ArpFileLoggerSm.h"
#include "Arp/cache/ArpFileRestoreSm.h"
#include "Kovnet/test/Net.h"
#include "bench/Ratio.h"

namespace {
using namespace Model;
using Arp::File::Entry, Arp::File::Status;

constexpr U32 saved = 262'144, restored = 900;
String const file = "/tmp/neighbors";
EthAddr const mac("02:00:00:00:00:09");
IntfId const intfId("Ethernet1");

IpAddr addressOf(U32 i) { return IpAddr(Kovnet::Bytes<4>{{10, U8(i >> 16), U8(i >> 8), U8(i)}}); }
// Serves both as the text that saving is compared with and as the content of the file to be
// restored.
String lineOf(U32 i) { return "Ethernet1 " + addressOf(i).stringValue() + " " + mac.stringValue() + "\n"; }

// Asks for one operation on the file, a save or a restore depending on the mode. The operation is
// requested by an opCount of 1 in the entry, and it is finished when the status shows the same
// count.
struct Request {
  // Has to be declared before `entry`, which is created from it during initialization.
  Ptr<Arp::File::Config> const config = Pelmo::make<Arp::File::Config>();
  Ptr<Status> const status = Pelmo::make<Status>();
  Ptr<Entry> const entry;
  explicit Request(Arp::File::Mode mode) : entry(config->fileEntryIs(file, mode, 60)) { entry->opCountIs(1); }
  double longestTurn = 0;
  // Turns the event loop until the request is served. The state machine that serves it must exist
  // by then, or the loop doesn't end. It also sets longestTurn, which is meaningful only
  // afterwards.
  double timeToServe() {
    return timeOf([&] {
      while (status->opCount(file) != 1)
        longestTurn = std::max(longestTurn, timeOf([] { Kuv::activityManager().turn(0.01); }));
    });
  }
};

void save(Ratios& ratios, Ptr<Arp::Table::Status> const& table) {
  Request request(Arp::File::Mode::fileLog);
  auto const logger =
      Pelmo::make<ArpLogger::ArpFileLoggerSm>({table, request.entry, request.status, Kuv::activityManager().clock()});
  auto const time = request.timeToServe();
  // The stream is closed at the end of the lambda, so the time includes writing out its buffer.
  auto const text = timeOf([] {
    std::ofstream stream("/tmp/text");
    for (U32 i = 0; i < saved; ++i) stream << lineOf(i);
  });
  ratios.record("save 262,144 neighbours / write the same text to a file", time, text);
  ratios.record("longest turn / 0.2 s: 262,144 neighbours are saved", request.longestTurn, 0.2);
}

// A real interface in a namespace, with the inputs that describe it to the restore. Creating it
// once is enough, because restore() only changes the neighbours.
struct Port {
  Net::Namespace const ns{"default"};
  Arp::CacheInputs inputs;
  Port() {
    ns.ip("link add Ethernet1 type veth peer name other");
    for (auto const* device : {"Ethernet1", "other"}) ns.ip(String("link set up dev ") + device);
    auto const l3 = Pelmo::make<L3::Intf::Status>();
    l3->vrfIs("default");
    auto const ip = Pelmo::make<Ip::Status>();
    // The /8 makes every address of addressOf() on-link for this interface.
    ip->l3IntfIs(intfId, l3)->activeAddrWithMaskIs(IpAddrWithMask("10.255.0.1/8"));
    auto const eth = Pelmo::make<Interface::EthIntfStatus>();
    eth->routedAddrIs(ns.mac("Ethernet1"));
    auto const common = Pelmo::make<Arp::CommonData>();
    common->kernelVrfIntfStatusDirIs("default")->deviceIntfStatusDirIs()->intfStatusAndDeviceNameIs(
        intfId, {eth, "Ethernet1", ns.ifIndex("Ethernet1")});
    inputs = {.arpQuarm = Pelmo::make<Arp::Table::Status>(),
              .vrfNameToIdMapWrapper = Pelmo::make<Vrf::VrfIdMap::NameToIdMapWrapper>(),
              .ipStatus = ip,
              .ip6Status = Pelmo::make<Ip6::Status>(),
              .inputConfigLookupHelper = {},
              .allVrfStatusLocal = Pelmo::make<Ip::AllVrfStatusLocal>(),
              .arpCommonData = common,
              .clock = Kuv::activityManager().clock(),
              .standbyMode = true};
  }
};

void restore(Ratios& ratios, Port const& port, Ptr<Arp::Table::Status> const& table) {
  // Both files come from the same loop, so that the restore and `ip` add exactly the same
  // neighbours. Opening the first one discards its content from the previous save.
  std::ofstream stream(file), batch("/tmp/batch");
  for (U32 i = 0; i < restored; ++i) {
    stream << lineOf(i);
    batch << "neigh replace " << addressOf(i).stringValue() << " lladdr " << mac.stringValue()
          << " dev Ethernet1 nud reachable\n";
  }
  // Without closing, the end of the text could still be in the buffers when the files are read.
  stream.close();
  batch.close();
  // Starts with an empty neighbour table in the kernel. The same is done again before `ip -batch`,
  // which would otherwise only replace what the restore has added.
  port.ns.ip("neigh flush all");
  Request request(Arp::File::Mode::fileRestore);
  // A copy, because the port is shared by all rounds and only the table is to be exchanged.
  auto inputs = port.inputs;
  inputs.arpQuarm = table;  // full, so that the restore doesn't wait for the managers
  auto const machine = Pelmo::make<ArpRestore::ArpFileRestoreSm>({inputs, request.entry, request.status});
  auto const time = request.timeToServe();
  port.ns.ip("neigh flush all");
  ratios.record("restore 900 neighbours / add them with `ip -batch`", time,
                timeOf([&] { port.ns.ip("-batch /tmp/batch"); }));
  ratios.record("longest turn / 0.2 s: 900 neighbours are restored", request.longestTurn, 0.2);
}
}  // namespace

int main() {
  auto const table = Pelmo::make<Arp::Table::Status>();
  // Filled once and outside of any measurement. Both save() and restore() use this table in every
  // round.
  for (U32 i = 0; i < saved; ++i) table->arpEntryIs({{VrfId(0), addressOf(i), intfId}, mac, false, {}});
  Port const port;
  Ratios ratios;
  for (int round = 0; round < 5; ++round) {
    save(ratios, table);
    restore(ratios, port, table);
  }
}
