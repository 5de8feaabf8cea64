/*
 * Collects lines in one string and passes them on as fast as the system takes them. add() only
 * appends a line or counts it as dropped; flush() calls write() until that makes no progress, and
 * finish() repeats flush() with pauses. The first written_ bytes of waiting_ are already out, so
 * the backlog is the difference of the two sizes.
 */
#include "Pelmo/LineOutput.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>

namespace Pelmo {

namespace {
Descriptor openedAgain(int descriptor) {
  struct stat status {};
  // A regular file isn't opened again, because the new descriptor would have its own offset,
  // starting at 0.
  if (fstat(descriptor, &status) != 0 || !(S_ISFIFO(status.st_mode) || S_ISCHR(status.st_mode))) return {};
  auto const path = "/proc/self/fd/" + std::to_string(descriptor);
  Descriptor own(open(path.c_str(), O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  if (own) fcntl(own.get(), F_SETPIPE_SZ, 1 << 20);
  return own;
}
}  // namespace

void keepToOneLine(String& line, char mark) {
  // The parameter is unsigned because bytes from 0x80, as in UTF-8, could otherwise be negative
  // and count as control characters.
  std::replace_if(
      line.begin(), line.end(), [](unsigned char c) { return c < 0x20 || c == 0x7f; }, mark);
}

LineOutput::LineOutput(int descriptor, char const* what, std::size_t most)
    : own_(openedAgain(descriptor)), descriptor_(own_ ? own_.get() : descriptor), what_(what), most_(most) {}

void LineOutput::add(std::string_view line) {
  auto const waiting = waiting_.size() - written_;
  // With most_ = 1000, dropping starts when the backlog would reach 1000, and ends only when
  // backlog and line together are below 500.
  if (waiting + line.size() >= (dropped_ ? most_ / 2 : most_)) {
    ++dropped_;
    return;
  }
  reportDropped();
  waiting_.append(line) += '\n';
}

void LineOutput::reportDropped() {
  if (!dropped_) return;
  auto const count = std::to_string(std::exchange(dropped_, 0));
  waiting_ += count + " " + what_ + " were dropped here, because the output was blocked\n";
}

bool LineOutput::flush() {
  int const error = errno;
  while (written_ < waiting_.size() && write()) continue;
  errno = error;
  // Erasing only after about half is written keeps the cost of moving the rest in proportion to
  // the bytes written.
  if (written_ >= waiting_.size() / 2) waiting_.erase(0, std::exchange(written_, 0));
  if (!waiting_.empty()) return false;
  if (!dropped_) return true;
  reportDropped();
  // This recurs only once, because reportDropped() has set dropped_ to 0.
  return flush();
}

bool LineOutput::write() {
  auto rest = std::string_view(waiting_).substr(written_);
  auto written = send(descriptor_, rest.data(), rest.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
  // Pipes, terminals and files refuse send() with ENOTSOCK, and need a plain write.
  if (written < 0 && errno == ENOTSOCK) {
    pollfd ready{.fd = descriptor_, .events = POLLOUT, .revents = 0};
    if (!own_) rest = rest.substr(0, PIPE_BUF);  // a pipe that is ready takes this much without blocking
    if (!own_ && poll(&ready, 1, 0) != 1) return false;
    written = ::write(descriptor_, rest.data(), rest.size());
  }
  if (written > 0) written_ += written;
  return written > 0;
}

void LineOutput::finish() {
  constexpr int step = 20;  // milliseconds
  for (int idle = 0; idle < 1000; idle += step) {
    auto const before = waiting_.size() - written_;
    if (flush()) return;
    // Progress restarts the count; without any, 50 rounds of 20 ms make up the second.
    if (waiting_.size() - written_ < before) idle = 0;
    poll(nullptr, 0, step);
  }
}

}  // namespace Pelmo
