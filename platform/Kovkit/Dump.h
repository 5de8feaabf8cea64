// The object dump: writes the whole state of an entity as text.
//
// All declared attributes, collections and owned children are written by name, at any depth. Of an entity that is owned
// elsewhere, only the path is written, so references in a circle do no harm. After that, each Dumper inside the entity
// adds its own lines, with state that isn't in declared members. The whole text is written before objDumpGeneric
// returns, and the entity isn't changed.
#pragma once

#include <functional>
#include <list>

#include "Kuv/Entity.h"

namespace Kovkit {
using Pelmo::Ptr, Pelmo::String;
using DumpLevel = std::uint8_t;

class DumpContext {
 public:
  // descriptor: -1 for none; in this case, call writerIs. compressedFile is always null, and level has no effect.
  DumpContext(int descriptor, void* compressedFile, DumpLevel level);
  void writerIs(std::function<void(std::string_view)> writer) { writer_ = std::move(writer); }
  void objDumpGeneric(Ptr<Pelmo::Node const> const& node, unsigned indent);
  template <class... A> void print(unsigned indent, Pelmo::Message<sizeof...(A)> message, A const&... a) {
    line(indent, Kuv::format(message, a...));
  }

 private:
  void line(unsigned indent, std::string_view text);
  void tree(unsigned indent, String const& name, Kuv::Tree const& tree);
  std::function<void(std::string_view)> writer_;
};

// The second base class of an entity that adds lines of its own to the dump.
class Dumper {
 public:
  Dumper();
  Dumper(Dumper const&) = delete;
  virtual ~Dumper();
  virtual void dump(DumpContext& context, unsigned indent) const = 0;

 private:
  std::list<Dumper*>::iterator const place_;  // in the list of all Dumpers
};

}  // namespace Kovkit
