/*
 * Keeps two processes from writing to standard output at the same time. New records and requests
 * only make the alarm due, and handleTime does the writing and starts the copy. While copy_ is
 * set, this process leaves its records in output_; the end of the copy clears copy_ and makes the
 * alarm due again.
 */
#include "standalone/Records.h"

#include <poll.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstring>
#include <filesystem>

#include "Brisktrace/Trace.h"

Records::Records(std::function<void(Write const&)> state)
    : state_(std::move(state)), output_(STDOUT_FILENO, "records"), next_(Kuv::activityManager().clock()) {
  copyEndsIs({.name = "copyEnds"});
  watch(&next_, &Kuv::Alarm::due, &Records::handleTime);
  watch(copyEnds(), &Kuv::FileDescriptor::readable, &Records::handleStateWritten);
  handleTime();
}

void Records::add(std::string_view line) {
  output_.add(line);
  if (!copy_) next_.timeMinIs(0);
}

void Records::showState() {
  // A flag, not a count: three requests while a copy runs lead to one more state.
  stateWanted_ = true;
  if (!copy_) next_.timeMinIs(0);
}

// Also writes what is still waiting for the reader of standard error.
void Records::handleTime() {
  bool done = Pelmo::standardError().flush();
  if (!copy_) {
    bool const written = output_.flush();
    // Forks only once output_ is empty, so that records added earlier come before the state.
    if (written && std::exchange(stateWanted_, !written)) writeStateInCopy();
    done &= written;
  }
  // Tries again after 10 ms if a reader is behind, otherwise after a second.
  next_.timeMinIs(Kuv::System::currentTime() + (done ? 1 : 0.01));
}

namespace {
// An open socket would keep a deleted VRF's namespace alive.
void closeSockets() {
  struct stat status {};
  for (auto const& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
    int const descriptor = std::stoi(entry.path().filename());
    if (fstat(descriptor, &status) == 0 && S_ISSOCK(status.st_mode) && descriptor > STDERR_FILENO) close(descriptor);
  }
}
}  // namespace

void Records::writeStateInCopy() {
  auto const copy = fork();
  if (copy < 0) return TRACE(0, "the state cannot be shown, errno {}: {}", errno, std::strerror(errno));
  if (copy > 0) {
    copy_ = Pelmo::Descriptor(static_cast<int>(syscall(SYS_pidfd_open, copy, 0)));
    if (copy_) return copyEnds()->descriptorIs(copy_.get());
    TRACE(0, "the state cannot be shown, errno {}: {}", errno, std::strerror(errno));
    // Without a pidfd the loop can't notice the copy's end, so it is killed and reaped, and the
    // request is dropped.
    kill(copy, SIGKILL);
    return void(waitpid(copy, nullptr, 0));
  }
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  closeSockets();
  Pelmo::LineOutput output(STDOUT_FILENO, "lines", std::numeric_limits<std::size_t>::max());
  auto const writeAll = [&] {
    while (!output.flush()) poll(nullptr, 0, 5);
  };
  unsigned lines = 0;
  state_([&](std::string_view line) {
    output.add(line);
    // Limits what piles up in memory: 2500 lines are drained at 1000, at 2000 and after the last.
    if (++lines % 1000 == 0) writeAll();
  });
  writeAll();
  // Skips destructors and exit handlers, which are the parent's to run.
  _exit(0);
}

void Records::handleStateWritten() {
  siginfo_t end{};
  waitid(P_PIDFD, copy_.get(), &end, WEXITED);
  if (end.si_code != CLD_EXITED || end.si_status != 0) TRACE(0, "the state is incomplete: its writer has ended early");
  copyEnds()->descriptorIs(-1);
  copy_ = {};
  next_.timeMinIs(0);
}

void Records::handleDestruction() {
  if (copy_) {
    constexpr int most = 2000;  // milliseconds
    pollfd end{.fd = copy_.get(), .events = POLLIN, .revents = 0};
    // poll returns 0 only on timeout. The copy must have ended before output_ writes its remaining
    // records.
    if (poll(&end, 1, most) == 0) syscall(SYS_pidfd_send_signal, copy_.get(), SIGKILL, nullptr, 0);
    handleStateWritten();
  }
  output_.finish();
  Pelmo::standardError().finish();
}
