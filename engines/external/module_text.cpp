#include "engines/external/module_text.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "host/api/messages.h"
#include "runtime/text/format.h"

namespace zolt {
namespace {

// A printf conversion such as %-8.2f.
struct Conversion {
  std::string pattern;
  bool isLong = false, isBytes = false;
  int precision = -1;  // given by an argument
};

// Parses a conversion after its "%". Returns its type, or 0 if it isn't valid.
char ReadConversion(TextView& text, std::va_list& arguments, Conversion& place) {
  constexpr TextView kBefore = U"-0123456789.*lh", kKinds = U"sdixXugfe";
  const std::size_t length = text.find_first_not_of(kBefore);
  if (length == text.npos || kKinds.find(text[length]) == kKinds.npos) return '\0';
  place.pattern = "%";
  for (const QJChar character : text.substr(0, length)) {
    switch (character) {
      case U'l': place.isLong = true; break;
      case U'h': place.isBytes = true; break;
      case U'*':
        place.precision = va_arg(arguments, int);
        if (text[length] != U's') place.pattern += std::to_string(place.precision);
        break;
      default: place.pattern += static_cast<char>(character);
    }
  }
  const char kind = static_cast<char>(text[length]);
  text.remove_prefix(length + 1);
  return kind == 'i' || kind == 'u' ? 'd' : kind;
}

template <typename Character>
std::basic_string_view<Character> ReadText(std::va_list& arguments, int precision) {
  const auto* const text = va_arg(arguments, const Character*);
  if (!text) return {};
  std::size_t length = 0;
  while ((precision < 0 || std::cmp_less(length, precision)) && text[length] != Character()) ++length;
  return {text, length};
}

Text FormatConversion(char kind, Conversion place, std::va_list& arguments) {
  if (kind == 's') {
    // The precision is applied by ReadText.
    place.pattern = place.pattern.substr(0, place.pattern.find('.')) + 's';
    if (place.isBytes) return qjzFormat(place.pattern, {ReadText<char>(arguments, place.precision)});
    return qjzFormat(place.pattern, {ReadText<QJChar>(arguments, place.precision)});
  }
  place.pattern += kind;
  if (kind == 'g' || kind == 'f' || kind == 'e') return qjzFormat(place.pattern, {va_arg(arguments, double)});
  const std::int64_t number = place.isLong ? va_arg(arguments, std::int64_t) : va_arg(arguments, int);
  return qjzFormat(place.pattern, {number});
}

}  // namespace

Text FormatModuleText(TextView text, std::va_list given) {
  std::va_list arguments;
  va_copy(arguments, given);
  Text made;
  while (!text.empty()) {
    const std::size_t plain = std::min(text.find(U'%'), text.size());
    made += text.substr(0, plain);
    text.remove_prefix(plain);
    if (text.empty()) break;
    text.remove_prefix(1);
    Conversion place;
    if (const char kind = ReadConversion(text, arguments, place)) {
      made += FormatConversion(kind, place, arguments);
    } else {
      made += U'%';
      if (text.starts_with(U'%')) text.remove_prefix(1);
    }
  }
  va_end(arguments);
  return made;
}

Text RenderModuleStatus(Status status, std::va_list given) {
  std::va_list arguments;
  va_copy(arguments, given);
  std::array<TextView, 4> texts;
  const std::string_view message = GetMessageText(status);
  for (std::size_t i = 0; i < texts.size(); ++i) {
    if (message.find("%" + std::to_string(i + 1)) == message.npos) break;
    const int length = va_arg(arguments, int);
    const auto* const text = va_arg(arguments, const QJChar*);
    if (text && length > 0) texts[i] = {text, static_cast<std::size_t>(length)};
  }
  va_end(arguments);
  return RenderMessage(status, {texts[0], texts[1], texts[2], texts[3]});
}

}  // namespace zolt
