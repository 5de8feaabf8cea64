// Runs the neighbour agent on a plain Linux machine, as root:
//
//   host [FILE.json]
//
// The host plays the switch around the agent: it fills the state database from FILE, mirrors the kernel into the tables
// that the agent reads, and begins the stages of a start or a shutdown. Its start is a boot: all tables are empty then.
// While the program has no agent in it, the mirror runs alone.
//
// Standard output carries a line for each change of the neighbour table and, on SIGUSR1, the agent's state (without an
// agent the tables); standard error the debug trace and a copy of what goes to syslog. On SIGTERM or SIGINT the agent
// ends in order. A hitless reload takes the stages of a shutdown first; a second signal ends the wait for them.
#include <sys/signalfd.h>
#include <syslog.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <iostream>

#include "AgentBase/Log.h"
#include "AgentBase/ShowCommand.h"
#include "AgentBase/Toggle.h"
#include "KernelMirror/KernelMirror.h"
#include "Stage/Stage.h"

namespace {
using Kuv::Ptr, Kuv::String;

class Host : public Kuv::StateMachine {
 public:
  explicit Host(String const& file);

 private:
  void handleDestruction() override;
  void takeSignals();
  void load(String const& file);
  void handleSignal();
  void show();
  bool beginShutdown();
  Stage::Master::Inputs stages(String const& stageClass);
  template <class T> Ptr<T> at(String const& path) { return Mirror::entityAt<T>(services_.stateDatabase, path); }

  AgentBase::Services services_;
  Ptr<KernelMirror> mirror_;
  Ptr<AgentBase::Runner> agent_;
  KUV_CHILD(Stage::Master, boot)
  KUV_CHILD(Stage::Master, shutdown)
  KUV_CHILD(Kuv::FileDescriptor, signals)
};

Host::Host(String const& file) {
  takeSignals();
  services_ = AgentBase::Services::current() = AgentBase::Services::fresh("/run/arp");
  services_.sharedMemory->clear();
  load(file);
  mirror_ = Pelmo::make<KernelMirror>(services_);
  bootIs(stages("boot"));
  if (auto const agent = boost::dynamic_pointer_cast<AgentBase::CAgent>(Kuv::newEntity("Arp::Agent"))) {
    agent_ = Pelmo::make<AgentBase::Runner>(agent);
  }
}

void Host::handleDestruction() {
  agent_ = nullptr;
  mirror_ = nullptr;
  AgentBase::Services::current() = {};
}

void Host::takeSignals() {
  sigset_t taken;
  sigemptyset(&taken);
  for (int const signal : {SIGTERM, SIGINT, SIGUSR1}) sigaddset(&taken, signal);
  sigprocmask(SIG_BLOCK, &taken, nullptr);
  signalsIs({.name = "signals"})->descriptorIs(signalfd(-1, &taken, SFD_CLOEXEC | SFD_NONBLOCK));
  watch(signals(), &Kuv::FileDescriptor::readable, &Host::handleSignal);
}

void Host::load(String const& file) {
  auto const vrf = at<Ip::AllVrfStatusLocal>(Cell::path("ip/vrf/status/local", 0))->vrfIs("default");
  vrf->networkNamespaceIs(Kovnet::NamespaceName::defaultNamespace());
  vrf->stateIs(Ip::active);
  if (file.empty()) return;
  std::ifstream stream(file);
  String const text(std::istreambuf_iterator<char>(stream), {});
  if (!stream) throw std::invalid_argument(file + " cannot be read");
  toggleDirectoryIs(std::filesystem::absolute(file).parent_path());
  services_.stateDatabase->load(text);
}

void Host::handleSignal() {
  signalfd_siginfo signal;
  if (read(signals()->descriptor(), &signal, sizeof signal) != sizeof signal) return;
  if (signal.ssi_signo == SIGUSR1) return show();
  if (shutdown() || !beginShutdown()) Kuv::activityManager().stop();
}

void Host::show() {
  std::cout << (agent_ ? Agent::agentCommandRequestDirSm()->run("dumpState", "") : services_.sharedMemory->json())
            << std::endl;
}

// False: there is nothing to wait for.
bool Host::beginShutdown() {
  auto const all = stages("shutdown");
  if (!at<Zdu::ZduStatus>("zdu/hardware/status")->hitlessReload() || all.config->stage().empty()) return false;
  watch(all.completion, &Stage::CompletionStatusDir::completeChanged, [] { Kuv::activityManager().stop(); });
  shutdownIs(all);
  return true;
}

Stage::Master::Inputs Host::stages(String const& stageClass) {
  auto const cell = [](String const& path) { return Cell::path(path, 0); };
  return {at<Stage::AgentConfig>(cell("stageInput/" + stageClass + "/Arp")),
          at<Stage::AgentStatus>(cell("stageAgentStatus/" + stageClass + "/Arp")),
          at<Stage::ProgressDir>(cell("stage/" + stageClass + "/progress")),
          at<Stage::CompletionStatusDir>(cell("stage/" + stageClass + "/completionstatus"))};
}
}  // namespace

int main(int argc, char** argv) try {
  if (argc > 2) throw std::invalid_argument("usage: host [FILE.json]");
  std::signal(SIGPIPE, SIG_IGN);  // the agent works on when nobody reads its records any more
  openlog("Arp", LOG_PERROR, LOG_DAEMON);
  EventMon_Arp::outputIs([](std::string_view line) { std::cout << line << std::endl; });
  auto const host = Pelmo::make<Host>(argc == 2 ? argv[1] : "");
  Kuv::activityManager().run();
  return 0;
} catch (std::invalid_argument const& failure) {  // the command line or the file
  std::cerr << failure.what() << std::endl;
  return 2;
} catch (std::exception const& failure) {
  std::cerr << failure.what() << std::endl;
  return 1;
}
