#include "client/text_file.h"

#include <iconv.h>
#include <sys/stat.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <bitset>
#include <cerrno>
#include <cstring>
#include <memory>
#include <optional>
#include <ranges>
#include <stdexcept>
#include <vector>

#include "client/csv_values.h"

namespace zolt {
namespace {

// Returns the first byte that isn't valid UTF-8, or null. Sets `hasSymbols` if there are other characters
// than ASCII and letters, such as blanks of web pages.
const char* FindInvalidByte(std::string_view text, bool& hasSymbols) {
  constexpr UChar32 kFirstLetter = 0xC0, kLastLetter = 0x1FFF;  // of Latin, Greek, Cyrillic, Arabic, …
  const char* at = text.data();
  for (std::size_t left = text.size(); left > 0;) {
    if (left >= sizeof(Word) && !(ReadWord(at) & Repeat('\x80'))) {
      at += sizeof(Word);
      left -= sizeof(Word);
      continue;
    }
    int length = 0;
    UChar32 character;
    U8_NEXT(at, length, static_cast<int>(std::min<std::size_t>(left, U8_MAX_LENGTH)), character);
    if (character < 0) return at;
    hasSymbols |= character >= 0x80 && (character < kFirstLetter || character > kLastLetter);
    at += length;
    left -= static_cast<std::size_t>(length);
  }
  return nullptr;
}

// Whether a text is UTF-8 in which a few characters are damaged, such as one that was cut after a number of
// bytes.
bool IsMostlyUtf8(std::string_view text) {
  std::int64_t valid = 0, invalid = 0;
  for (std::size_t at = 0; at < text.size();) {
    if (!(text[at] & '\x80')) {
      ++at;
      continue;
    }
    int length = 0;
    UChar32 character;
    U8_NEXT(&text[at], length, static_cast<int>(std::min<std::size_t>(text.size() - at, U8_MAX_LENGTH)),
            character);
    ++(character < 0 ? invalid : valid);
    at += static_cast<std::size_t>(length);
  }
  return valid > invalid;
}

// Words that show in which encoding a text is: each has a byte that the earlier ones don't have.
std::string TypicalWords(std::string_view text) {
  constexpr std::size_t kMostBytes = 60;
  constexpr std::string_view kMarks = " \t\r\n\",;|";
  std::bitset<256> seen;
  std::string words;
  for (std::size_t begin = 0; begin < text.size() && words.size() < kMostBytes;) {
    const std::size_t end = std::min(text.find_first_of(kMarks, begin), text.size());
    const std::string_view word = text.substr(begin, std::min(end - begin, kMostBytes));
    bool isNew = false;
    for (const char each : word) {
      const auto byte = static_cast<unsigned char>(each);
      isNew |= byte >= 0x80 && !seen[byte];
      seen[byte] = true;
    }
    if (isNew) words += (words.empty() ? "" : " ") + std::string(word);
    begin = end + 1;
  }
  return words;
}

// Converts a text to UTF-8. Returns nothing if it isn't in this encoding: some have control characters where
// others have letters.
std::optional<std::string> ConvertFrom(const char* encoding, std::string text) {
  const iconv_t converter = iconv_open("UTF-8", encoding);
  if (converter == reinterpret_cast<iconv_t>(-1)) return {};
  std::string converted(4 * text.size(), '\0');
  char *from = text.data(), *to = converted.data();
  std::size_t left = text.size(), room = converted.size();
  const bool isConverted = iconv(converter, &from, &left, &to, &room) != static_cast<std::size_t>(-1);
  iconv_close(converter);
  converted.resize(converted.size() - room);
  const auto isControl = [](char first, char second) { return first == '\xC2' && second < '\xA0'; };
  const bool hasControls = std::ranges::adjacent_find(converted, isControl) != converted.end();
  return isConverted && !hasControls ? std::optional(converted) : std::nullopt;
}

// Commands that convert a file to UTF-8, each with the words that its encoding gives.
std::string SuggestEncodings(std::string_view text) {
  const std::string words = TypicalWords(text);
  std::vector<std::string> found;
  std::string commands;
  for (const char* const encoding : {"WINDOWS-1252", "WINDOWS-1250", "WINDOWS-1251", "WINDOWS-1253",
                                     "WINDOWS-1254", "ISO-8859-2", "SHIFT_JIS", "GB18030"}) {
    const auto converted = ConvertFrom(encoding, words);
    if (!converted || std::ranges::find(found, *converted) != found.end()) continue;
    found.push_back(*converted);
    commands += "\n  iconv -f " + std::string(encoding) + " -t UTF-8 FILE > NEW  # " + *converted;
  }
  return commands;
}

}  // namespace

void RefuseChangedFile() { throw std::runtime_error("The file changed while it was being read."); }

void TextFile::Open(const std::string& path) {
  file = OpenFile(path);
  if (file) identity = file.Identity();
  struct stat status;
  if (!file || fstat(file.Number(), &status) != 0) {
    throw std::runtime_error("Can't read " + path + ": " + std::strerror(errno) + ".");
  }
  if (!S_ISREG(status.st_mode)) {
    throw std::runtime_error(path + " isn't a regular file.");
  }
  size = static_cast<std::size_t>(status.st_size);
  if (size == 0) throw std::runtime_error(path + " is empty.");
  CheckIsUnchanged();  // the size must belong to the same version of the file
}

void TextFile::CheckIsUnchanged() const { CheckIsTheSame(file.Identity() == identity); }

void TextFile::ReadAt(std::size_t begin, std::span<char> target) const {
  CheckIsTheSame(file.ReadAt(static_cast<std::int64_t>(begin), std::as_writable_bytes(target)).Ok());
}

TextFile::Part TextFile::Read(std::size_t begin, std::size_t length) const {
  thread_local std::vector<char> memory;
  length = std::min(length, size - begin);
  memory.resize(length + 2 * sizeof(Word));
  const std::span text = std::span(memory).subspan(sizeof(Word), length);
  ReadAt(begin, text);
  return {{text.data(), length}, begin};
}

std::string TextFile::LineOf(const Part& part, const char* place) const {
  std::int64_t number = 1 + std::count(part.text.data(), place, '\n');
  std::vector<char> before(std::size_t{1} << 19);
  for (std::size_t at = 0; at < part.begin; at += before.size()) {
    before.resize(std::min(before.size(), part.begin - at));
    ReadAt(at, before);
    number += std::ranges::count(before, '\n');
  }
  return "Line " + std::to_string(number);
}

bool TextFile::CheckIsUtf8(const Part& part) const {
  bool hasSymbols = false;
  const char* invalid = FindInvalidByte(part.text, hasSymbols);
  const std::size_t nul = part.text.find('\0');
  const bool hasNul = nul != part.text.npos;
  if (!invalid && !hasNul) return hasSymbols;
  if (!invalid) invalid = &part.text[nul];
  std::string beginning(std::min(size, std::size_t{2}), '\0');
  ReadAt(0, beginning);
  const bool isWide = beginning == "\xFF\xFE" || beginning == "\xFE\xFF";
  if (hasNul && !isWide) throw std::runtime_error("This isn't a CSV file: it contains NUL bytes.");
  const std::string line = LineOf(part, invalid);
  if (isWide) {
    throw std::runtime_error(
        line + " isn't encoded in UTF-8. Convert the file: iconv -f UTF-16 -t UTF-8 FILE > NEW");
  }
  if (IsMostlyUtf8(part.text)) {
    throw std::runtime_error(
        line +
        " has a damaged character. To leave it out, convert the file: iconv -c -f UTF-8 -t "
        "UTF-8 FILE > NEW");
  }
  throw std::runtime_error(
      line + " isn't encoded in UTF-8. Convert the file with the command whose words are right:" +
      SuggestEncodings(part.text));
}

}  // namespace zolt
