/*
 * Runs LineOutput against real pipes, sockets and a tiny tmpfs. The tests write consecutively
 * numbered lines and collect what arrives, then expectNumbers() counts along, so that a lost,
 * repeated or torn line is noticed unless a report of dropped lines accounts for it.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>
#include <sstream>

#include "Pelmo/LineOutput.h"

namespace {
using Pelmo::Descriptor;

struct Ends {
  Descriptor reader, writer;
};
Ends pipeEnds() {
  int both[2];
  if (pipe(both) != 0) throw std::runtime_error("no pipe");
  return {Descriptor(both[0]), Descriptor(both[1])};
}
Ends socketEnds() {
  int both[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, both) != 0) throw std::runtime_error("no sockets");
  return {Descriptor(both[0]), Descriptor(both[1])};
}

std::string readAll(int reader) {
  std::string text;
  char part[4096];
  pollfd ready{.fd = reader, .events = POLLIN, .revents = 0};
  // The timeout of 0 ends the loop as soon as nothing more is there, so the test itself never
  // waits for the writer.
  while (poll(&ready, 1, 0) == 1) {
    auto const size = read(reader, part, sizeof part);
    if (size <= 0) break;
    text.append(part, size);
  }
  return text;
}

// Expects each number below `last` once and in order, except for those that a line reports as dropped.
void expectNumbers(std::string const& text, int last, bool dropped) {
  std::istringstream lines(text);
  int next = 0, gaps = 0;
  for (std::string line; std::getline(lines, line);) {
    if (auto const at = line.find(" numbers were dropped here"); at != std::string::npos) {
      // stoi() reads the count at the start of the report: after number 99, "250 numbers were
      // dropped here" moves next from 100 to 350.
      next += std::stoi(line);
      ++gaps;
    } else {
      ASSERT_EQ(line, "number " + std::to_string(next++));
    }
  }
  EXPECT_EQ(next, last);
  EXPECT_EQ(gaps > 0, dropped);
}

TEST(LineOutput, NeverWaitsForAReaderAndReportsHowManyLinesWereDropped) {
  for (auto const& [reader, writer] : {pipeEnds(), socketEnds()}) {
    Pelmo::LineOutput output(writer.get(), "numbers", 1 << 20);
    std::string text;
    int number = 0;
    // The numbers run on through all three phases, so a gap from one phase may be reported in the
    // next.
    for (int const readEach : {1000, 0, 100'000}) {  // with a reader, without one, with a slow one
      for (int i = 0; i < 500'000; ++i) {
        output.add("number " + std::to_string(number++));
        if (i % 100 == 0) output.flush();
        if (readEach && i % readEach == 0) text += readAll(reader.get());
      }
    }
    while (!output.flush()) text += readAll(reader.get());
    // flush() returns true once the system has taken the bytes, so the last ones may still be
    // unread.
    text += readAll(reader.get());
    expectNumbers(text, number, true);
    // O_NONBLOCK belongs to the open file that processes share, so it must not show up on the
    // caller's descriptor.
    EXPECT_EQ(fcntl(writer.get(), F_GETFL) & O_NONBLOCK, 0);
  }
}

TEST(LineOutput, GoesOnAfterTheDiskWasFull) {
  auto const path = testing::TempDir() + "/full";
  // Mounting needs the privileges for it; without them the test stops here.
  ASSERT_EQ(system(("mkdir -p " + path + " && mount -t tmpfs -o size=64k small " + path).c_str()), 0);
  Descriptor const file(open((path + "/records").c_str(), O_CREAT | O_WRONLY | O_APPEND, 0600));
  std::ofstream(path + "/other") << std::string(40'000, 'x');
  Pelmo::LineOutput output(file.get(), "numbers", 1 << 20);
  int number = 0;
  // These lines take 34,890 bytes, more than the roughly 25,000 that the other file leaves free,
  // but far less than the buffer of 1 MiB.
  for (; number < 3000; ++number) output.add("number " + std::to_string(number));
  EXPECT_FALSE(output.flush());
  // This makes room for the rest, which has stayed in the buffer.
  unlink((path + "/other").c_str());
  output.add("number " + std::to_string(number++));
  EXPECT_TRUE(output.flush());
  std::ifstream in(path + "/records");
  // No report may appear, because the buffer never filled up.
  expectNumbers(std::string(std::istreambuf_iterator<char>(in), {}), number, false);
}

}  // namespace
