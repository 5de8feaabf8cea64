// Rows as bytes.
//
// A row is a struct with KUV_FIELDS. Packed, its fields stand one after the other; texts and lists stand behind their
// length, anything else as its plain bytes. So a row whose fields hold nothing but numbers and addresses is copied in
// two or three runs, and since the first field is the key, a packed row begins with its packed key.
//
// How a type stands in memory is worked out once, when it is first asked for; everything else is the same code for all
// types.
#pragma once

#include <memory>

#include "Kuv/Value.h"

namespace Quarm {
using Pelmo::Ptr, Pelmo::String;
using Bytes = std::string_view;

class Packing {
 public:
  struct List {  // a vector, whatever its items are
    Packing const& item;
    std::size_t itemSize;
    std::pair<void const*, std::size_t> (*items)(void const* list);
    void* (*resize)(void* list, std::size_t count);
  };

  void addPlain(std::size_t size);
  void addText();
  void addList(List const& list);
  void addField(std::size_t offset, Packing const& field);
  void addNames(char const* names) { layout_ += names; }
  String const& layout() const { return layout_; }  // names and sizes of all fields: another one packs otherwise

  void pack(String& out, void const* value) const;
  void unpack(Bytes in, void* value) const { take(in, value); }

 private:
  struct Run {  // in memory: size plain bytes, a text or a list
    enum Kind : std::uint8_t { plain, text, list } kind;
    std::uint32_t offset, size;
    List const* of;
  };
  void take(Bytes& in, void* value) const;
  std::vector<Run> runs_;
  String layout_;
};

template <class T> Packing const& packing();

namespace Impl {
template <class T> Packing makePacking() {
  Packing made;
  if constexpr (Kuv::Fields<T>) {
    T const sample{};
    sample.kuvFields([&](auto const&... field) {
      auto const offset = [&](void const* at) {
        return static_cast<char const*>(at) - reinterpret_cast<char const*>(&sample);
      };
      (made.addField(offset(&field), Quarm::packing<std::remove_cvref_t<decltype(field)>>()), ...);
    });
    made.addNames(T::kuvNames);
  } else if constexpr (std::is_base_of_v<String, T>) {
    made.addText();
  } else if constexpr (Kuv::List<T>) {
    using Item = typename T::value_type;
    static Packing::List const list{Quarm::packing<Item>(), sizeof(Item),
                                    [](void const* list) {
                                      auto const& items = *static_cast<T const*>(list);
                                      return std::pair<void const*, std::size_t>(items.data(), items.size());
                                    },
                                    [](void* list, std::size_t count) -> void* {
                                      auto& items = *static_cast<T*>(list);
                                      items.resize(count);
                                      return items.data();
                                    }};
    made.addList(list);
  } else {
    static_assert(
        std::is_trivially_copyable_v<T> && (std::has_unique_object_representations_v<T> || std::is_floating_point_v<T>),
        "a field is plain bytes without padding, a text, a list, or has fields of its own");
    made.addPlain(sizeof(T));
  }
  return made;
}
}  // namespace Impl

template <class T> Packing const& packing() {
  static Packing const known = Impl::makePacking<T>();
  return known;
}

}  // namespace Quarm
