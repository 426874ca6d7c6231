/*
 * Finds the text and level of a status in a table made from statuses.def, and renders the text
 * with arguments. RenderMessage first converts the arguments to text and shortens them if needed,
 * then copies the message, replacing %1, %2 and so on and dropping bracketed parts that lack an
 * argument.
 */
#include "host/api/messages.h"

#include <algorithm>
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
// Find uses a binary search, which would miss entries in an unordered table.
static_assert(std::ranges::is_sorted(kCatalog, {}, &CatalogEntry::code));
// Half of the maximum length is reserved for arguments, and the limit for each argument must be at least as
// long as kCut.
static_assert(std::ranges::all_of(kCatalog, [](const CatalogEntry& entry) {
  return entry.text.size() <= kLongestMessage / 2;
}));

const CatalogEntry* Find(Status status) {
  const auto found = std::ranges::lower_bound(kCatalog, status.Code(), {}, &CatalogEntry::code);
  // The search gives the first code that isn't smaller, so an unknown status can land on another
  // entry or the end.
  return found != std::end(kCatalog) && found->code == status.Code() ? found : nullptr;
}

constexpr TextView kCut = U"...";

struct ToText {
  Text operator()(TextView text) const { return Text(text); }
  Text operator()(std::string_view text) const { return FromUtf8(text); }
  Text operator()(std::int64_t value) const { return FromAscii(std::to_string(value)); }
  Text operator()(double value) const { return FromAscii(NumberToText(value, kExactWidth)); }

  static constexpr int kExactWidth = 24;
};

// Truncates arguments if the message is too long, each to the same length.
std::vector<Text> ToTexts(std::string_view message, MessageArguments arguments) {
  std::vector<Text> texts;
  std::size_t length = message.size();
  for (const MessageArgument& argument : arguments) {
    texts.push_back(std::visit(ToText(), argument));
    length += texts.back().size();
  }
  if (length <= kLongestMessage) return texts;
  // There is at least one argument here, because a catalog text alone is within the limit. If 600
  // characters are left for three arguments, each may have 200: a longer one keeps 197 and gets
  // the dots, a shorter one stays whole.
  const std::size_t share = (kLongestMessage - message.size()) / texts.size();
  for (Text& text : texts) {
    if (text.size() > share) text.replace(share - kCut.size(), Text::npos, kCut);
  }
  return texts;
}

}  // namespace

std::string_view GetMessageText(Status status) {
  const CatalogEntry* const entry = Find(status);
  return entry ? entry->text : "The status has no text.";
}

StatusLevel GetMessageLevel(Status status) {
  const CatalogEntry* const entry = Find(status);
  // A status without an entry counts as an error, so that it isn't overlooked.
  return entry ? entry->level : StatusLevel::Error;
}

bool NeedsArguments(Status status) { return GetMessageText(status).find('%') != std::string_view::npos; }

Text RenderMessage(Status status, MessageArguments arguments) {
  const std::string_view message = GetMessageText(status);
  const std::vector<Text> texts = ToTexts(message, arguments);

  Text line;
  std::size_t optional = 0;  // position of the optional part in brackets
  bool isComplete = true;    // whether the part has all its arguments
  for (std::size_t at = 0; at < message.size(); ++at) {
    switch (message[at]) {
      case '[':
        optional = line.size();
        isComplete = true;
        break;
      case ']':
        // Cuts the line back to where the bracket opened. "Can't read %1[ at %2]" with the single
        // argument "x" gives "Can't read x". Only one position is remembered, so brackets can't be
        // nested.
        if (!isComplete) line.resize(optional);
        break;
      case '%': {
        // %1 is index 0. An argument that is absent or empty adds nothing, and outside brackets
        // the rest of the message still appears.
        const auto index = static_cast<std::size_t>(message[++at] - '1');
        if (index < texts.size() && !texts[index].empty())
          line += texts[index];
        else
          isComplete = false;
        break;
      }
      // Each byte becomes one character, so message texts must be ASCII.
      default: line += static_cast<QJChar>(message[at]);
    }
  }
  return line;
}

}  // namespace zolt
