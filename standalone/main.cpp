// Runs the neighbour agent on a plain Linux machine, without the switch's other agents.
//
// The program does for the agent what the other agents of a switch do: it fills the state database from FILE, mirrors
// the kernel into the tables that the agent reads, and starts the boot and shutdown stages. Each start is a boot of the
// switch, with empty tables.
//
// Standard output has a line for each change of the neighbour table and, after SIGUSR1, the agent's state. Standard
// error has the debug trace, and a copy of the messages to syslog. SIGTERM or SIGINT ends the agent in order. If a
// hitless reload is configured, the shutdown stages run first; a second signal ends the wait for them.
#include <linux/capability.h>
#include <sys/resource.h>
#include <sys/signalfd.h>
#include <sys/syscall.h>
#include <syslog.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <random>

#include "AgentBase/Log.h"
#include "AgentBase/ShowCommand.h"
#include "AgentBase/Toggle.h"
#include "Arp/agent/ArpAgent.h"
#include "Arp/view/Toggles.h"
#include "Brisktrace/RingFile.h"
#include "KernelMirror/KernelMirror.h"
#include "Kovnet/NetNs.h"
#include "standalone/Boot.h"
#include "standalone/ConfigCheck.h"
#include "standalone/Records.h"

namespace {
using Kuv::Ptr, Kuv::String;

char const* const tables = "/run/arp";

class StandaloneAgent : public Kuv::StateMachine {
 public:
  explicit StandaloneAgent(String const& file);

 private:
  void handleDestruction() override;
  void takeSignals();
  void takeTables();
  void load(String const& file);
  void startAgent();
  void handleSignal();
  bool beginShutdown();
  Stage::Master::Inputs stages(String const& stageClass);
  template <class T> Ptr<T> at(String const& path) { return Mirror::entityAt<T>(services_.stateDatabase, path); }

  AgentBase::Services services_;
  Ptr<Records> records_;
  Ptr<KernelMirror> mirror_;
  Ptr<AgentBase::Runner> agent_;
  KUV_CHILD(Stage::Master, boot)
  KUV_CHILD(Stage::Master, shutdown)
  KUV_CHILD(Kuv::FileDescriptor, signals)
};

// Runs in a copy of this process, which opens the tables like any other process.
void writeState(Records::Write const& write) {
  write("=== the agent's state begins ===");
  auto const manager = Pelmo::make<KuvSharedMem::EntityManager>(tables);
  auto const table = [&](char const* path, String const& type) {
    manager->doMount(path, type, {});
    return manager->getEntity(path);
  };
  auto const vrfs = boost::dynamic_pointer_cast<Vrf::VrfIdMap::Status>(
      table("vrf/vrfIdMapStatus", Kuv::typeName(*Pelmo::make<Vrf::VrfIdMap::Status>())));
  auto const neighbors = boost::dynamic_pointer_cast<Arp::Table::Status>(
      table("arp/status", Kuv::typeName(*Pelmo::make<Arp::Table::Status>())));
  auto const writeRow = [&](auto const& key, auto const& entry) {
    write(EventMon_Arp::lineOf(ArpEventMon::eventOf("present", key, entry, *vrfs)));
  };
  for (auto const& [key, entry] : neighbors->arpEntry()) writeRow(key, entry);
  for (auto const& [key, entry] : neighbors->neighborEntry()) writeRow(key, entry);
  auto const agent = Agent::agentCommandRequestDirSm()->run("dumpState", "");
  write(std::string_view(agent).substr(0, agent.find_last_not_of('\n') + 1));
  write("=== the agent's state ends ===");
}

StandaloneAgent::StandaloneAgent(String const& file) {
  takeSignals();
  takeTables();
  load(file);
  for (auto const& line : ineffectiveSettings(services_.stateDatabase)) std::cerr << file << ": " << line << std::endl;
  deletePermanentNeighbors(*at<Ip::AllVrfStatusLocal>(Cell::path("ip/vrf/status/local", 0)));
  records_ = Pelmo::make<Records>(&writeState);
  EventMon_Arp::outputIs([this](std::string_view line) { records_->add(line); });
  startAgent();
  mirror_ = Pelmo::make<KernelMirror>(services_);
  bootIs(stages("boot"));
}

void StandaloneAgent::handleDestruction() {
  agent_ = nullptr;
  mirror_ = nullptr;
  EventMon_Arp::outputIs({});
  records_ = nullptr;
  AgentBase::Services::current() = {};
}

void StandaloneAgent::takeSignals() {
  sigset_t taken;
  sigemptyset(&taken);
  for (int const signal : {SIGTERM, SIGINT, SIGUSR1}) sigaddset(&taken, signal);
  sigprocmask(SIG_BLOCK, &taken, nullptr);
  signalsIs({.name = "signals"})->descriptorIs(signalfd(-1, &taken, SFD_CLOEXEC | SFD_NONBLOCK));
  watch(signals(), &Kuv::FileDescriptor::readable, &StandaloneAgent::handleSignal);
}

void StandaloneAgent::takeTables() try {
  services_ = AgentBase::Services::current() = AgentBase::Services::fresh(tables);
  services_.sharedMemory->clear();
} catch (Kuv::Errno const& failure) {
  if (failure.error != EWOULDBLOCK) throw;
  throw std::runtime_error(String("another neighbour-agent is already running, and uses the tables in ") + tables);
}

void StandaloneAgent::load(String const& file) {
  auto const vrf = at<Ip::AllVrfStatusLocal>(Cell::path("ip/vrf/status/local", 0))->vrfIs("default");
  vrf->networkNamespaceIs(Kovnet::NamespaceName::defaultNamespace());
  vrf->stateIs(Ip::active);
  if (std::filesystem::is_directory(file)) throw std::invalid_argument(file + " is a directory");
  std::ifstream stream(file);
  String const text(std::istreambuf_iterator<char>(stream), {});
  if (!stream) throw std::invalid_argument(file + " cannot be read: " + std::strerror(errno));
  toggleDirectoryIs(std::filesystem::absolute(file).parent_path());
  for (auto const& mistake : Arp::toggleMistakes()) std::cerr << mistake << std::endl;
  try {
    services_.stateDatabase->load(text);
    refuseSharedNamespaces(*at<Ip::AllVrfStatusLocal>(Cell::path("ip/vrf/status/local", 0)));
  } catch (std::invalid_argument const& failure) {
    throw std::invalid_argument(file + (failure.what()[0] == ':' ? "" : ": ") + failure.what());
  }
}

// Called before the mirror is created, so that the agent's tables can be opened while there are free descriptors.
void StandaloneAgent::startAgent() {
  agent_ = Pelmo::make<AgentBase::Runner>(Pelmo::make<Arp::Agent>());
  auto const neighbors = services_.sharedMemory->getEntity("arp/status");
  if (!neighbors || !neighbors->writable()) throw std::runtime_error("the neighbour table cannot be written");
}

void StandaloneAgent::handleSignal() {
  signalfd_siginfo signal;
  if (read(signals()->descriptor(), &signal, sizeof signal) != sizeof signal) return;
  if (signal.ssi_signo == SIGUSR1) return records_->showState();
  if (shutdown() || !beginShutdown()) Kuv::activityManager().stop();
}

// Returns false if there is nothing to wait for.
bool StandaloneAgent::beginShutdown() {
  auto const all = stages("shutdown");
  if (!at<Zdu::ZduStatus>("zdu/hardware/status")->hitlessReload() || all.config->stage().empty()) return false;
  watch(all.completion, &Stage::CompletionStatusDir::completeChanged, [] { Kuv::activityManager().stop(); });
  shutdownIs(all);
  return true;
}

Stage::Master::Inputs StandaloneAgent::stages(String const& stageClass) {
  auto const cell = [](String const& path) { return Cell::path(path, 0); };
  return {at<Stage::AgentConfig>(cell("stageInput/" + stageClass + "/Arp")),
          at<Stage::AgentStatus>(cell("stageAgentStatus/" + stageClass + "/Arp")),
          at<Stage::ProgressDir>(cell("stage/" + stageClass + "/progress")),
          at<Stage::CompletionStatusDir>(cell("stage/" + stageClass + "/completionstatus"))};
}

// Throws if the process lacks a right that the agent needs. Otherwise, the agent would run, but its work would fail. In
// a container, root may have all these rights, but not for a network that the container shares with the machine.
void requireRights() {
  __user_cap_header_struct self{_LINUX_CAPABILITY_VERSION_3, 0};
  __user_cap_data_struct have[_LINUX_CAPABILITY_U32S_3]{};
  syscall(SYS_capget, &self, have);
  std::pair<int, char const*> const wanted[] = {
      {CAP_NET_ADMIN, "CAP_NET_ADMIN"}, {CAP_NET_RAW, "CAP_NET_RAW"}, {CAP_SYS_ADMIN, "CAP_SYS_ADMIN"}};
  for (auto const& [right, name] : wanted) {
    if (!(have[0].effective & CAP_TO_MASK(right)))
      throw std::runtime_error(String("neighbour-agent must run as root: it lacks ") + name);
  }
  if (!Kovnet::InNetNs(Kovnet::DEFAULT_NS))
    throw std::runtime_error(
        "neighbour-agent must run as root of the machine: it is not allowed to change the network");
}

// Allows as many open files as the administrator permits, because each table and each VRF needs some.
void raiseLimit() {
  rlimit files{};
  getrlimit(RLIMIT_NOFILE, &files);
  files.rlim_cur = files.rlim_max;
  setrlimit(RLIMIT_NOFILE, &files);
}

constexpr char const* usage =
    "usage: neighbour-agent FILE.json\n"
    "         runs the agent with the settings in FILE.json; {} is enough\n"
    "       neighbour-agent --traces RINGFILE...\n"
    "         prints the debug messages in these ring files";

int run(std::vector<String> const& arguments) {
  if (arguments.empty()) throw std::invalid_argument(usage);
  auto const& first = arguments[0];
  if (first == "--help") {
    std::cout << usage << std::endl;
    return 0;
  }
  if (first == "--traces" && arguments.size() > 1) {
    for (auto const& line : Brisktrace::linesOf({arguments.begin() + 1, arguments.end()})) std::cout << line << '\n';
    return 0;
  }
  if (arguments.size() > 1 || first.starts_with("-")) throw std::invalid_argument(usage);
  requireRights();
  std::signal(SIGPIPE, SIG_IGN);  // the agent keeps running when its records are no longer read
  raiseLimit();
  srand48(std::random_device()());  // machines that start together do not probe their hosts at the same times
  Kuv::logSinkIs([](int severity, std::string_view line) {
    syslog(LOG_DAEMON | severity, "%.*s", static_cast<int>(line.size()), line.data());
    Pelmo::standardError().add(line);
    Pelmo::standardError().flush();
  });
  openlog("Arp", 0, LOG_DAEMON);
  auto const agent = Pelmo::make<StandaloneAgent>(first);
  Kuv::activityManager().run();
  return 0;
}
}  // namespace

int main(int argc, char** argv) try {
  return run({argv + 1, argv + argc});
} catch (std::invalid_argument const& failure) {  // the command line or the file
  std::cerr << failure.what() << std::endl;
  return 2;
} catch (std::exception const& failure) {
  std::cerr << failure.what() << std::endl;
  return 1;
}
