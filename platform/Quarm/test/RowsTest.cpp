#include <map>
#include <set>

#include "Tables.h"

namespace QuarmTest {
namespace {

TEST(Rows, AreToldInsideTheWriteAndReadableThere) {
  auto const tables = Pelmo::make<Tables>("local");
  std::vector<std::pair<HostKey, std::uint64_t>> told;
  auto const watch =
      tables->hostChanged().watch([&](HostKey const& key) { told.emplace_back(key, tables->host(key).value); });
  HostKey const one{1, 1}, two{1, 2};

  EXPECT_TRUE(tables->hostIs({one, 7}));
  EXPECT_TRUE(tables->hostIs({two, 8}));
  EXPECT_TRUE(tables->hostIs({one, 7}));
  EXPECT_TRUE(tables->hostIs({one, 9, true}));
  EXPECT_EQ(tables->hostDel({3, 3}), Host());
  EXPECT_EQ(tables->hostDel(one), (Host{one, 9, true}));
  EXPECT_EQ(told, (std::vector<std::pair<HostKey, std::uint64_t>>{{one, 7}, {two, 8}, {one, 9}, {one, 0}}));
  EXPECT_EQ(tables->host().size(), 1u);
  EXPECT_FALSE(tables->hostHas(one));
}

TEST(Rows, StandInTheJsonOfTheirTable) {
  auto const tables = Pelmo::make<Tables>(), copy = Pelmo::make<Tables>();
  tables->hostIs({{1, 2}, 3, true});
  tables->fecIs(fecOf(5, 6, 2));
  copy->jsonIs(tables->json());
  EXPECT_EQ(copy->host({1, 2}), (Host{{1, 2}, 3, true}));
  EXPECT_EQ(copy->fec(5), fecOf(5, 6, 2));
  copy->jsonIs(R"({"fec": {"5": null, "7": {"name": "seven"}}})");
  EXPECT_FALSE(copy->fecHas(5));
  EXPECT_EQ(copy->fec(7).id, 7u);
  EXPECT_THROW(copy->jsonIs(R"({"fec": {"8": {"nam": "x"}}})"), std::invalid_argument);
}

TEST(Rows, AreMetOnceWhateverTheWalkDoes) {
  auto const tables = Pelmo::make<Tables>();
  for (std::uint32_t i = 0; i < 5000; ++i) tables->hostIs({{0, i}, i});
  std::mt19937 random(1);
  std::set<HostKey> met, deleted;
  for (auto const& [key, host] : tables->host()) {
    ASSERT_TRUE(met.insert(key).second);
    ASSERT_FALSE(deleted.contains(key));
    HostKey const other{0, static_cast<std::uint32_t>(random() % 5000)},
        rewritten{0, static_cast<std::uint32_t>(random() % 5000)};
    auto const inHand = key;
    for (auto const& gone : {other, inHand}) {
      if (random() % 3 == 0 && tables->hostHas(gone)) {
        tables->hostDel(gone);
        deleted.insert(gone);
      }
    }
    if (tables->hostHas(rewritten)) tables->hostIs({rewritten, random()});
    tables->hostIs({{1, static_cast<std::uint32_t>(random() % 1000)}, 1});
  }
  for (std::uint32_t i = 0; i < 5000; ++i) EXPECT_TRUE(met.contains({0, i}) || deleted.contains({0, i})) << i;
}

TEST(Rows, AreWalkedFromEveryBookmark) {
  auto const tables = Pelmo::make<Tables>();
  for (std::uint32_t i = 0; i < 300; ++i)
    tables->hostIs({{0, i}, i});  // {0, 0}, the default key, is one like any other
  std::vector<HostKey> order;
  for (auto const& [key, host] : tables->host()) order.push_back(key);
  ASSERT_EQ(order.size(), 300u);
  for (std::size_t i = 0; i < order.size(); ++i) {
    EXPECT_EQ((*tables->host().from(order[i]).begin()).first, order[i]);
    tables->hostDel(order[i]);
    auto const rest = tables->host().from(order[i]).begin();
    ASSERT_EQ(rest == nullptr, i + 1 == order.size());
    if (i + 1 == order.size()) break;
    EXPECT_EQ((*rest).first, order[i + 1]);
  }
}

TEST(Rows, OfAnyLengthAreAsInAMap) {
  auto const tables = Pelmo::make<Tables>();
  std::map<std::uint64_t, Fec> wanted;
  std::mt19937 random(2);
  for (int i = 0; i < 60'000; ++i) {
    std::uint64_t const id = random() % 300;
    if (random() % 3 == 0) {
      EXPECT_EQ(tables->fecDel(id), wanted[id]);
      wanted.erase(id);
    } else {
      auto const fec = fecOf(id, random(), random() % 50 ? random() % 8 : 600);
      ASSERT_TRUE(tables->fecIs(fec));
      wanted[id] = fec;
    }
  }
  std::map<std::uint64_t, Fec> found;
  for (auto const& [id, fec] : tables->fec()) found.emplace(id, fec);
  EXPECT_EQ(found, wanted);
  EXPECT_EQ(tables->fec().size(), wanted.size());

  auto huge = fecOf(1000, 1, 0);
  huge.name.assign(48 * 1024, 'x');
  EXPECT_FALSE(tables->fecIs(huge));
  EXPECT_FALSE(tables->fecHas(1000));
}

}  // namespace
}  // namespace QuarmTest
