/*
 * Checks which calls move the calling thread to another network namespace and which leave it where
 * it was, also when they fail.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <fstream>

#include "Kovnet/NetNs.h"
#include "Kovnet/test/Net.h"

namespace Kovnet {
namespace {

// The inode number identifies the namespace. It is read through thread-self because each thread
// has a namespace of its own.
ino_t currentNamespace() {
  struct stat status {};
  stat("/proc/thread-self/ns/net", &status);
  return status.st_ino;
}

TEST(NetNs, OnlySetNsByNameLeavesTheThreadInAnotherNamespace) {
  Net::Namespace const blue("blue");
  std::ofstream("/run/netns/unfinished");  // every new namespace looks like this for a moment
  auto const own = currentNamespace();

  // "../netns/blue" would lead to an existing namespace, yet it is refused like the other names
  // that are not plain file names.
  struct {
    char const* name;
    int error;
  } const cases[] = {{"blue", 0},  {"default", 0}, {"absent", ENOENT}, {"unfinished", EINVAL},
                     {"", EINVAL}, {".", EINVAL},  {"..", EINVAL},     {"../netns/blue", EINVAL}};
  for (auto const& [name, error] : cases) {
    errno = 0;
    Descriptor const opened(socketAt(AF_INET, SOCK_DGRAM, 0, name));
    EXPECT_EQ(errno, error) << name;
    EXPECT_EQ(bool(opened), error == 0) << name;
    EXPECT_EQ(currentNamespace(), own) << name;

    netlinkHandle handle{};
    EXPECT_EQ(createNetlinkSocket(handle, 0, name, SOCK_DGRAM, true, 0), error == 0 ? 0 : -1) << name;
    EXPECT_EQ(handle.fd >= 0, error == 0) << name;
    Descriptor const close(handle.fd);
  }

  try {
    InNetNs const inside("blue");
    EXPECT_NE(currentNamespace(), own);
    // Leaving the scope through an exception must restore the namespace without changing errno.
    errno = 5;
    throw 1;
  } catch (int) {
  }
  EXPECT_EQ(errno, 5);
  EXPECT_EQ(currentNamespace(), own);

  EXPECT_EQ(setNsByName("blue"), 0);
  EXPECT_NE(currentNamespace(), own);
  // A failed call leaves the thread in blue, not in its own namespace.
  EXPECT_EQ(setNsByName("absent"), -1);
  EXPECT_NE(currentNamespace(), own);
  EXPECT_EQ(setNsByName(DEFAULT_NS), 0);
  EXPECT_EQ(currentNamespace(), own);
}

}  // namespace
}  // namespace Kovnet
