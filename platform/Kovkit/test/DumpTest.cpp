/*
 * Dumps one half of a small chassis and compares the whole text. What lies below the dumped entity
 * is written out, while a pointer to an entity elsewhere, here the peer, becomes a path, so the
 * circle of peers does not lead the dump round and round.
 */
#include <gtest/gtest.h>

#include "Kovkit/Dump.h"

namespace {
using Kuv::Ptr, Kuv::String;

struct Port : Kuv::Entity, Kovkit::Dumper {
  KUV_KEY(String, name)
  KUV_ATTRIBUTE(std::uint32_t, speed)
  KUV_SET(std::uint32_t, vlan)
  KUV_ATTRIBUTE(Ptr<Kuv::Entity>, peer)
  void dump(Kovkit::DumpContext& context, unsigned indent) const override {
    context.print(indent, "{} is well", name());
  }
};
struct Slot : Kuv::Entity {
  KUV_CHILDREN(String, Port, port)
};
struct Chassis : Kuv::Entity {
  KUV_CHILD(Slot, left)
  KUV_CHILD(Slot, right)
};

TEST(Dump, ShowsOwnedEntitiesInFullAndOthersAsPaths) {
  auto const chassis = Pelmo::make<Chassis>();
  auto const a = chassis->leftIs()->portIs("a"), b = chassis->rightIs()->portIs("b");
  a->speedIs(10);
  a->vlanIs(7);
  a->peerIs(b);
  b->peerIs(a);  // in a circle

  String text;
  Kovkit::DumpContext context(-1, nullptr, 1);
  context.writerIs([&](std::string_view part) { text += part; });
  context.objDumpGeneric(chassis->left(), 2);
  EXPECT_EQ(text,
            "  /left:\n"
            "    port:\n"
            "      a:\n"
            "        speed: 10\n"
            "        vlan:\n"
            "          7\n"
            "        peer: /right/port/b\n"
            "  a is well\n");
  // Breaks the circle of the two peers, so that they do not keep each other alive.
  a->peerIs(nullptr);
}
}  // namespace
