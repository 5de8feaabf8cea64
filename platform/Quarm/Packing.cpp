#include "Quarm/Packing.h"

#include <cstring>

namespace Quarm {

namespace {
void putSize(String& out, std::size_t size) {
  auto const narrow = static_cast<std::uint32_t>(size);
  out.append(reinterpret_cast<char const*>(&narrow), sizeof narrow);
}
Bytes takeBytes(Bytes& in, std::size_t size) {
  auto const bytes = in.substr(0, size);
  in.remove_prefix(bytes.size());
  return bytes;
}
std::size_t takeSize(Bytes& in) {
  std::uint32_t size = 0;
  auto const bytes = takeBytes(in, sizeof size);
  std::memcpy(&size, bytes.data(), bytes.size());
  return size;
}
}  // namespace

void Packing::addPlain(std::size_t size) {
  runs_.push_back({Run::plain, 0, static_cast<std::uint32_t>(size), nullptr});
  layout_ = std::to_string(size) + " ";
}

void Packing::addText() {
  runs_.push_back({Run::text, 0, 0, nullptr});
  layout_ = "text ";
}

void Packing::addList(List const& list) {
  runs_.push_back({Run::list, 0, 0, &list});
  layout_ = "list of " + list.item.layout();
}

void Packing::addField(std::size_t offset, Packing const& field) {
  for (auto run : field.runs_) {
    run.offset += static_cast<std::uint32_t>(offset);
    auto* const last = runs_.empty() ? nullptr : &runs_.back();
    if (last && last->kind == Run::plain && run.kind == Run::plain && last->offset + last->size == run.offset) {
      last->size += run.size;
    } else {
      runs_.push_back(run);
    }
  }
  layout_ += field.layout_;
}

void Packing::pack(String& out, void const* value) const {
  for (auto const& run : runs_) {
    auto const* const at = static_cast<char const*>(value) + run.offset;
    if (run.kind == Run::plain) {
      out.append(at, run.size);
    } else if (run.kind == Run::text) {
      auto const& text = *reinterpret_cast<String const*>(at);
      putSize(out, text.size());
      out += text;
    } else {
      auto const [items, count] = run.of->items(at);
      putSize(out, count);
      for (std::size_t i = 0; i < count; ++i)
        run.of->item.pack(out, static_cast<char const*>(items) + i * run.of->itemSize);
    }
  }
}

void Packing::take(Bytes& in, void* value) const {
  for (auto const& run : runs_) {
    auto* const at = static_cast<char*>(value) + run.offset;
    if (run.kind == Run::plain) {
      auto const bytes = takeBytes(in, run.size);
      std::memcpy(at, bytes.data(), bytes.size());
    } else if (run.kind == Run::text) {
      auto const size = takeSize(in);
      *reinterpret_cast<String*>(at) = takeBytes(in, size);
    } else {
      auto const count = std::min(takeSize(in), in.size());  // an item takes a byte at least
      auto* const items = static_cast<char*>(run.of->resize(at, count));
      for (std::size_t i = 0; i < count; ++i) run.of->item.take(in, items + i * run.of->itemSize);
    }
  }
}

}  // namespace Quarm
