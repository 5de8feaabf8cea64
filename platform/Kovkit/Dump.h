// The object dump: the whole state of an entity as text.
//
// Every declared attribute, collection and owned child is written by name, at any depth. What is owned elsewhere
// appears as its path only, so the text ends whatever points where. After it come the lines of every Dumper below the
// entity: what it knows that is no declared member. The whole text is written within the call, and nothing is changed.
#pragma once

#include <functional>
#include <list>

#include "Kuv/Entity.h"

namespace Kovkit {
using Pelmo::Ptr, Pelmo::String;
using DumpLevel = std::uint8_t;

class DumpContext {
 public:
  // descriptor: -1 for none, then there must be a writer. The compressed file is always none, the level has no effect.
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

// Second base of an entity that has lines of its own.
class Dumper {
 public:
  Dumper();
  Dumper(Dumper const&) = delete;
  virtual ~Dumper();
  virtual void dump(DumpContext& context, unsigned indent) const = 0;

 private:
  std::list<Dumper*>::iterator const place_;  // among all living ones
};

}  // namespace Kovkit
