// Converts rows to bytes and back.
//
// A row is a struct with KUV_FIELDS. Its packed form consists of its fields, one after the other. Texts and lists are
// preceded by their length; all other fields are copied as they are in memory. So a row that contains only numbers and
// addresses is copied in two or three pieces. Because the first field is the key, a packed row begins with its packed
// key.
//
// The memory layout of a type is determined once, when it is first needed. All other code is the same for all types.
#pragma once

#include <memory>

#include "Kuv/Value.h"

namespace Quarm {
using Pelmo::Ptr, Pelmo::String;
using Bytes = std::string_view;

class Packing;
template <class T> Packing const& packing();

class Packing {
 public:
  struct Field {
    void const* at;
    Packing const& (*packing)();
  };
  struct List {  // a vector with items of any type
    Packing const& (*item)();
    std::size_t itemSize;
    std::pair<void const*, std::size_t> (*items)(void const* list);
    void* (*resize)(void* list, std::size_t count);
  };
  // Called once for each type. The results exist until the process ends.
  static Packing const& ofPlain(std::size_t size);
  static Packing const& ofText();
  static Packing const& ofList(List const& list);
  static Packing const& ofFields(void const* sample, Field const* fields, std::size_t count, char const* names);

  String const& layout() const { return layout_; }  // the names and sizes of all fields; they determine the packed form
  void pack(String& out, void const* value) const;
  void unpack(Bytes in, void* value) const { take(in, value); }

 private:
  struct Run {  // a piece of the struct in memory: plain bytes, a text or a list
    enum Kind : std::uint8_t { plain, text, list } kind;
    std::uint32_t offset, size;
    List const* of;
  };
  static Packing& make(String layout);
  void take(Bytes& in, void* value) const;
  std::vector<Run> runs_;
  String layout_;
};

namespace Impl {
template <class T> Packing const& makePacking() {
  if constexpr (Kuv::Fields<T>) {
    T const sample{};
    return sample.kuvFields([&](auto const&... field) -> Packing const& {
      Packing::Field const fields[] = {{&field, &packing<std::remove_cvref_t<decltype(field)>>}...};
      return Packing::ofFields(&sample, fields, sizeof...(field), T::kuvNames);
    });
  } else if constexpr (std::is_base_of_v<String, T>) {
    return Packing::ofText();
  } else if constexpr (Kuv::List<T>) {
    using Item = typename T::value_type;
    static constexpr Packing::List list{&packing<Item>, sizeof(Item),
                                        [](void const* at) {
                                          auto const& items = *static_cast<T const*>(at);
                                          return std::pair<void const*, std::size_t>(items.data(), items.size());
                                        },
                                        [](void* at, std::size_t count) -> void* {
                                          auto& items = *static_cast<T*>(at);
                                          items.resize(count);
                                          return items.data();
                                        }};
    return Packing::ofList(list);
  } else {
    static_assert(
        std::is_trivially_copyable_v<T> && (std::has_unique_object_representations_v<T> || std::is_floating_point_v<T>),
        "a field is plain bytes without padding, a text, a list, or has fields of its own");
    return Packing::ofPlain(sizeof(T));
  }
}
}  // namespace Impl

template <class T> Packing const& packing() {
  static Packing const& known = Impl::makePacking<T>();
  return known;
}

}  // namespace Quarm
