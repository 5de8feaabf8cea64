// A VRF counts as ready while the routing agents report that it is.
#include <gtest/gtest.h>

#include "Arp/view/FibReadySm.h"
#include "Model/Virtual.h"

namespace {
using namespace Arp;

Kuv::Ptr<TormelReady::FibReady> makeReadyFlag() {
  auto const flag = Pelmo::make<TormelReady::FibReady>();
  flag->vrfReadyIs(true);
  return flag;
}

TEST(FibReadySm, IgnoresChangesThatDoNotLast) {
  auto const input = Pelmo::make<Kuv::Dir>();
  auto const output = Pelmo::make<FibReadyStatus>();
  auto const sm = Pelmo::make<FibReadySm>({.input = input, .output = output, .control = {}});
  unsigned notices = 0;
  auto const watch = output->vrfChanged().watch([&] { ++notices; });
  // The state machine's work is deferred, so results are checked only after this pass.
  auto const settle = [] { Kuv::activityManager().pass(1); };
  settle();
  // With no VRFs in the input, nothing has to be waited for.
  EXPECT_TRUE(sm->ready());

  auto const flag = makeReadyFlag();
  input->entityPtrIs("red", Kuv::Ptr<Kuv::Entity>(flag));
  input->entityPtrIs(Kuv::String(101, 'x'), Kuv::Ptr<Kuv::Entity>(makeReadyFlag()));
  // Down and up again before the next pass, so only the final state may count.
  flag->vrfReadyIs(false);
  flag->vrfReadyIs(true);
  settle();
  EXPECT_TRUE(output->vrfHas("red"));
  // One notice in all, although two names were added and the flag of "red" changed twice.
  EXPECT_EQ(notices, 1u);

  // Another entity under the same name, also ready: the result is the same, so no notice may
  // follow.
  input->entityPtrIs("red", Kuv::Ptr<Kuv::Entity>(makeReadyFlag()));
  settle();
  EXPECT_EQ(notices, 1u);

  input->entityPtrDel("red");
  settle();
  EXPECT_FALSE(output->vrfHas("red"));
}

}  // namespace
