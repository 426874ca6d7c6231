#include "host/api/messages.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>

#include "host/api/formats.h"
#include "host/api/language.h"

namespace zolt {
namespace {

struct CatalogEntry {
  std::uint32_t code;
  StatusLevel level;
  std::string_view text;
};

// Ordered by code.
constexpr CatalogEntry kCatalog[] = {
#define STATUS(name, code, level, text) {code, StatusLevel::level, text},
#include "host/api/statuses.def"
#undef STATUS
};
static_assert(std::ranges::is_sorted(kCatalog, {}, &CatalogEntry::code));

const CatalogEntry* Find(Status status) {
  const auto found = std::ranges::lower_bound(kCatalog, status.Code(), {}, &CatalogEntry::code);
  return found != std::end(kCatalog) && found->code == status.Code() ? found : nullptr;
}

struct ToText {
  Text operator()(TextView text) const { return Text(text); }
  Text operator()(std::string_view text) const { return CreateTranscoder(kUtf8)->Decode(text); }
  Text operator()(std::int64_t value) const { return FromAscii(std::to_string(value)); }
  Text operator()(double value) const { return FromAscii(NumberToText(value, kExactWidth)); }

  static constexpr int kExactWidth = 24;
};

constexpr bool IsPlaceholder(std::string_view text, std::size_t at) {
  return text[at] == '%' && at + 1 < text.size() && text[at + 1] >= '1' && text[at + 1] <= '9';
}

}  // namespace

std::string_view GetMessageText(Status status) {
  const CatalogEntry* const entry = Find(status);
  return entry ? entry->text : "The status has no text.";
}

StatusLevel GetMessageLevel(Status status) {
  const CatalogEntry* const entry = Find(status);
  return entry ? entry->level : StatusLevel::Error;
}

Text RenderMessage(Status status, MessageArguments arguments) {
  std::vector<Text> texts;
  for (const MessageArgument& argument : arguments) texts.push_back(std::visit(ToText(), argument));

  const std::string_view message = GetMessageText(status);
  const std::size_t room = (kLongestMessage - message.size()) / std::max<std::size_t>(texts.size(), 1);
  std::size_t length = message.size();
  for (const Text& text : texts) length += text.size();
  if (length > kLongestMessage) {
    for (Text& text : texts) {
      if (text.size() > room) text.replace(room - 3, Text::npos, U"...");
    }
  }

  Text line;
  for (std::size_t at = 0; at < message.size(); ++at) {
    if (!IsPlaceholder(message, at)) {
      line += static_cast<QJChar>(message[at]);
      continue;
    }
    const auto index = static_cast<std::size_t>(message[++at] - '1');
    if (index < texts.size()) line += texts[index];
  }
  return line;
}

}  // namespace zolt
