/*
 * Turns a value into a flat list of runs, which pack() and take() then walk in the same order, so
 * that reading mirrors writing. A struct's runs are those of its fields, shifted to their offsets
 * in the struct; lists call the packing of their items for each item. Input that ends early is not
 * an error: the rest is read as empty texts and lists, and plain bytes keep their values.
 */
#include "Quarm/Packing.h"

#include <algorithm>
#include <cstring>
#include <deque>

namespace Quarm {

namespace {
void putSize(String& out, std::size_t size) {
  auto const narrow = static_cast<std::uint32_t>(size);
  out.append(reinterpret_cast<char const*>(&narrow), sizeof narrow);
}
// Returns fewer bytes if fewer are left, so no caller reads past the end.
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

Packing& Packing::make(String layout) {
  // A deque, because adding to it moves no element: ofFields() still holds its reference while the
  // packings of its fields are made.
  static std::deque<Packing> all;
  auto& made = all.emplace_back();
  made.layout_ = std::move(layout);
  return made;
}

Packing const& Packing::ofPlain(std::size_t size) {
  auto& made = make(std::to_string(size) + " ");
  made.runs_.push_back({Run::plain, 0, static_cast<std::uint32_t>(size), nullptr});
  return made;
}

Packing const& Packing::ofText() {
  auto& made = make("text ");
  made.runs_.push_back({Run::text, 0, 0, nullptr});
  return made;
}

Packing const& Packing::ofList(List const& list) {
  auto& made = make("list of " + list.item().layout_);
  // Only the pointer is kept, so the List must live as long as the packing.
  made.runs_.push_back({Run::list, 0, 0, &list});
  return made;
}

Packing const& Packing::ofFields(void const* sample, Field const* fields, std::size_t count, char const* names) {
  auto& made = make({});
  for (std::size_t i = 0; i < count; ++i) {
    auto const& field = fields[i].packing();
    auto const offset = static_cast<char const*>(fields[i].at) - static_cast<char const*>(sample);
    made.layout_ += field.layout_;
    for (auto run : field.runs_) {
      run.offset += static_cast<std::uint32_t>(offset);
      auto* const last = made.runs_.empty() ? nullptr : &made.runs_.back();
      // Runs of 8 bytes at offset 0 and 4 at offset 8 become one of 12. Padding between fields
      // starts a new run, so it is never packed.
      if (last && last->kind == Run::plain && run.kind == Run::plain && last->offset + last->size == run.offset) {
        last->size += run.size;  // adjacent in memory, so they are copied together
      } else {
        made.runs_.push_back(run);
      }
    }
  }
  made.layout_ += names;
  return made;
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
      auto const& item = run.of->item();
      putSize(out, count);
      for (std::size_t i = 0; i < count; ++i) item.pack(out, static_cast<char const*>(items) + i * run.of->itemSize);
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
      // The limit also keeps a damaged count from causing a huge allocation.
      auto const count = std::min(takeSize(in), in.size());  // an item takes at least one byte
      auto* const items = static_cast<char*>(run.of->resize(at, count));
      for (std::size_t i = 0; i < count; ++i) run.of->item().take(in, items + i * run.of->itemSize);
    }
  }
}

}  // namespace Quarm
