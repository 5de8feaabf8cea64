#include "Model/Model.h"

#include <charconv>

namespace Kuv {

Optional<std::uint64_t> digits(std::string_view text, std::uint64_t most) {
  std::uint64_t number = 0;
  auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size() || number > most) return {};
  if (text.size() > 1 && text[0] == '0') return {};
  return number;
}

}  // namespace Kuv
