// Tests how the requests of several clients for cache files are merged.
#include <gtest/gtest.h>

#include "Arp/cache/InputSelector.h"

namespace Arp::File {
namespace {

TEST(InputSelector, ChangesNothingWhenItIsCreatedAgain) {
  auto const inputs = Pelmo::make<Kuv::Dir>();
  for (auto const* client : {"one", "two"}) {
    auto const input = Pelmo::make<Input::Config>();
    input->fileEntryIs(client, Mode::fileRestore, 300)->opCountInc();
    inputs->entityPtrIs(client, input);
  }
  auto const merged = Pelmo::make<Config>();
  auto const select = [&] { Pelmo::make<InputSelector>({inputs, Pelmo::make<Input::Config>(), merged}); };
  select();
  EXPECT_EQ(merged->fileEntry().size(), 2u);
  auto const watch = merged->fileEntryChanged().watch([](String const& name) { ADD_FAILURE() << name; });
  select();
}

}  // namespace
}  // namespace Arp::File
