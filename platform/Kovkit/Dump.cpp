/*
 * Turns an entity into indented text and hands it to a writer, line by line. objDumpGeneric first
 * writes the tree of declared members, then goes through the process-wide list of Dumpers, which
 * they enter on construction and leave on destruction, and calls those inside the entity.
 */
#include "Kovkit/Dump.h"

#include <unistd.h>

namespace Kovkit {

namespace {
std::list<Dumper*>& dumpers() {
  static auto& all = *new std::list<Dumper*>;  // never destroyed, because static objects may be Dumpers
  return all;
}

// Also true for top itself. A Dumper that isn't an Entity arrives here as null and is below
// nothing.
bool isBelow(Kuv::Entity const* entity, Kuv::Entity const* top) {
  while (entity && entity != top) entity = entity->parent();
  return entity;
}

void writeAll(int descriptor, std::string_view text) {
  while (!text.empty()) {
    auto const written = write(descriptor, text.data(), text.size());
    // On an error, the rest of the text is dropped. Only a partial write continues, with what is
    // left.
    if (written <= 0) return;
    text.remove_prefix(written);
  }
}
}  // namespace

Dumper::Dumper() : place_(dumpers().insert(dumpers().end(), this)) {}
Dumper::~Dumper() { dumpers().erase(place_); }

DumpContext::DumpContext(int descriptor, void*, DumpLevel)
    : writer_([descriptor](auto text) { writeAll(descriptor, text); }) {}

void DumpContext::line(unsigned indent, std::string_view text) { writer_(String(indent, ' ').append(text) + "\n"); }

void DumpContext::tree(unsigned indent, String const& name, Kuv::Tree const& tree) {
  if (tree.parts.empty() && tree.list.empty()) return print(indent, "{}: {}", name, tree.text);
  print(indent, "{}:", name);
  for (auto const& [part, value] : tree.parts) this->tree(indent + 2, part, value);
  for (auto const& item : tree.list) line(indent + 2, item.parts.empty() ? item.text : item.json());
}

void DumpContext::objDumpGeneric(Ptr<Pelmo::Node const> const& node, unsigned indent) {
  auto const* const entity = dynamic_cast<Kuv::Entity const*>(node.get());
  if (!entity) return;
  tree(indent, entity->path(), entity->tree());
  for (auto const* dumper : dumpers()) {
    if (isBelow(dynamic_cast<Kuv::Entity const*>(dumper), entity)) dumper->dump(*this, indent);
  }
}

}  // namespace Kovkit
