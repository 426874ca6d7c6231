#include "programs/commands/terminal.h"

#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unicode/uchar.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <unordered_set>
#include <utility>

#include "host/api/language.h"
#include "programs/commands/words.h"

namespace zolt {
namespace {

constexpr QJChar kZeroWidthNonJoiner = 0x200C, kZeroWidthJoiner = 0x200D;

// Columns that a character takes after another one. Joined emojis count as one character.
std::size_t WidthBehind(QJChar before, QJChar character) {
  constexpr std::uint32_t kWithoutWidth = U_GC_MN_MASK | U_GC_ME_MASK | U_GC_CF_MASK;
  constexpr QJChar kSoftHyphen = 0xAD;
  const auto code = static_cast<UChar32>(character);
  const auto syllable = u_getIntPropertyValue(code, UCHAR_HANGUL_SYLLABLE_TYPE);
  const bool isJoined =
      syllable == U_HST_VOWEL_JAMO || syllable == U_HST_TRAILING_JAMO ||
      (before == kZeroWidthJoiner && u_hasBinaryProperty(code, UCHAR_EXTENDED_PICTOGRAPHIC));
  if (isJoined || (U_GET_GC_MASK(code) & kWithoutWidth && character != kSoftHyphen)) return 0;
  const auto width = u_getIntPropertyValue(code, UCHAR_EAST_ASIAN_WIDTH);
  return width == U_EA_WIDE || width == U_EA_FULLWIDTH ? 2 : 1;
}

// Reads the variables of the locale, which needn't be installed.
bool HasUtf8() {
  static const bool hasUtf8 = [] {
    for (const char* const name : {"LC_ALL", "LC_CTYPE", "LANG"}) {
      const char* const value = std::getenv(name);
      if (!value || !*value) continue;
      std::string locale(value);
      std::ranges::transform(locale, locale.begin(),
                             [](char each) { return each >= 'a' ? each - 32 : each; });
      return locale.find("UTF-8") != locale.npos || locale.find("UTF8") != locale.npos;
    }
    return false;
  }();
  return hasUtf8;
}

std::string_view Ellipsis() { return HasUtf8() ? "…" : "..."; }

std::size_t WidthOfTerminal(int file) {
  winsize size{};
  return ioctl(file, TIOCGWINSZ, &size) == 0 ? size.ws_col : 0;
}

}  // namespace

bool IsPlain(std::string_view text) {
  return std::ranges::all_of(text, [](char each) { return each >= ' ' && each <= '~'; });
}

std::size_t OutputWidth(std::size_t ofFiles) {
  struct stat output {};
  std::size_t width = WidthOfTerminal(STDOUT_FILENO);
  // If the output is a pipe to a pager, stderr is the terminal.
  const bool isPipe = fstat(STDOUT_FILENO, &output) == 0 && S_ISFIFO(output.st_mode);
  if (width == 0 && isPipe) width = WidthOfTerminal(STDERR_FILENO);
  return width > 0 ? width : ofFiles;
}

std::size_t WidthOf(std::string_view text) {
  if (IsPlain(text)) return text.size();
  std::size_t width = 0;
  QJChar before = 0;
  for (const QJChar each : Decode(text)) width += WidthBehind(std::exchange(before, each), each);
  return width;
}

std::string Shorten(std::string_view text, std::size_t most, Omit omitted) {
  if (WidthOf(text) <= most) return std::string(text);
  const std::string mark(Ellipsis());
  const Text characters = Decode(text);
  const auto widthAt = [&](std::size_t i) {
    return WidthBehind(i > 0 ? characters[i - 1] : U'\0', characters[i]);
  };
  std::size_t room = most - std::min(most, WidthOf(mark)), end = characters.size();
  std::size_t left = omitted == Omit::End ? 0 : omitted == Omit::Middle ? room / 2 : room;
  while (end > 0 && widthAt(end - 1) <= left) {
    left -= widthAt(--end);
    room -= widthAt(end);
  }
  // Combining marks belong to the previous character.
  while (end < characters.size() && widthAt(end) == 0) ++end;
  std::size_t begin = 0;
  for (; begin < end && widthAt(begin) <= room; ++begin) room -= widthAt(begin);
  return Encode(characters.substr(0, begin)) + mark + Encode(characters.substr(end));
}

Truncation ChooseTruncation(std::span<const std::string_view> distinct, std::size_t least, std::size_t most) {
  constexpr std::size_t kStep = 4;
  for (std::size_t width = least; width <= most; width += width < most ? std::min(kStep, most - width) : 1) {
    for (const Omit omitted : {Omit::End, Omit::Middle, Omit::Beginning}) {
      std::unordered_set<std::string> shorter;
      const auto isNew = [&](std::string_view text) {
        return shorter.insert(Shorten(text, width, omitted)).second;
      };
      if (std::ranges::all_of(distinct, isNew)) return {width, omitted};
    }
  }
  return {std::max(least, most), Omit::Middle};
}

std::vector<std::string> ShortenApart(const std::vector<std::string>& texts, std::size_t least) {
  std::size_t longest = 0;
  for (const std::string& text : texts) longest = std::max(longest, WidthOf(text));
  const auto [width, omitted] =
      ChooseTruncation(std::vector<std::string_view>(texts.begin(), texts.end()), least, longest);
  std::vector<std::string> shorter;
  for (const std::string& text : texts) shorter.push_back(Shorten(text, width, omitted));
  return shorter;
}

std::string Wrap(std::string_view text, std::size_t width, std::size_t indentation) {
  std::string lines;
  while (!text.empty()) {
    std::size_t end = std::min(text.find('\n'), text.size());
    if (WidthOf(text.substr(0, end)) > width) {
      end = text.rfind(' ', width);  // a text never takes more columns than bytes
      if (end == text.npos) end = std::min(text.find_first_of(" \n"), text.size());
    }
    if (!lines.empty()) lines.append(1, '\n').append(indentation, ' ');
    lines += text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return lines;
}

std::string Wrap(std::string_view text) { return Wrap(text, OutputWidth()); }

std::string WithoutControls(const std::string& text) {
  if (IsPlain(text)) return text;
  const auto isControl = [](QJChar each) {
    // Some scripts need joiners within words.
    const bool joins = each == kZeroWidthJoiner || each == kZeroWidthNonJoiner;
    return !joins && IsInClass(each, character::cntrl);
  };
  Text characters = Decode(text);
  std::ranges::replace_if(characters, isControl, U' ');
  return Encode(characters);
}

std::string Drawn(std::string picture) {
  static constexpr struct {
    std::string_view character;
    char ascii;
  } kCharacters[] = {
      {"█", '#'}, {"▉", '#'}, {"▊", '#'}, {"▋", '#'}, {"▌", '#'}, {"▍", '.'}, {"▎", '.'}, {"▏", '.'},
      {"▁", '_'}, {"▂", '.'}, {"▃", '-'}, {"▄", '='}, {"▅", '+'}, {"▆", '*'}, {"▇", '%'}, {"░", '.'},
      {"▒", ':'}, {"▓", '%'}, {"─", '-'}, {"│", '|'}, {"┃", '|'}, {"└", '+'}, {"╰", '`'}, {"╯", '\''},
      {"╮", '.'}, {"╭", '.'}, {"·", '.'}, {"○", 'o'}, {"●", '*'},
  };
  if (HasUtf8()) return picture;
  for (const auto& [character, ascii] : kCharacters) {
    for (std::size_t at = 0; (at = picture.find(character, at)) != picture.npos; ++at) {
      picture.replace(at, character.size(), 1, ascii);
    }
  }
  return picture;
}

}  // namespace zolt
