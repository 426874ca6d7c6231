/*
 * Converts text between 32-bit characters and UTF-8, ISO 8859-1 or Windows-1252. A Transcoder with
 * an `upper` table handles a single-byte encoding by looking characters up there; a null table
 * means UTF-8. The conversions into a target stop with QJ_E_TEXT_CUT if it is too small, and those
 * that return a string allocate enough room and then call them. What can't be converted is
 * replaced, by U+FFFD in decoding and by '?' in encoding, rather than reported.
 */
#include <algorithm>
#include <array>
#include <cstring>

#include "host/api/language.h"

namespace zolt {
namespace {

constexpr QJChar kReplacement = 0xFFFD;

// ISO 8859-1 maps the bytes 0x80 to 0xFF to the characters with the same number.
constexpr auto kLatin1Upper = [] {
  std::array<QJChar, 128> upper{};
  for (std::size_t i = 0; i < upper.size(); ++i) upper[i] = static_cast<QJChar>(0x80 + i);
  return upper;
}();

// Windows-1252 has other characters at 0x80 to 0x9F, except for five bytes that are unchanged.
constexpr auto kWindows1252Upper = [] {
  constexpr QJChar kOther[] = {0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                               0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x8D,   0x017D, 0x8F,
                               0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                               0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178};
  auto upper = kLatin1Upper;
  std::copy(std::begin(kOther), std::end(kOther), upper.begin());
  return upper;
}();

constexpr Transcoder kTranscoders[] = {
    {kUtf8, "UTF-8", nullptr},
    {kLatin1, "ISO-8859-1", kLatin1Upper.data()},
    {kWindows1252, "windows-1252", kWindows1252Upper.data()},
};

template <typename Character>
std::size_t AsciiLength(std::basic_string_view<Character> text) {
  const auto other = std::find_if(text.begin(), text.end(), [](Character character) {
    // Where char is signed, bytes from 0x80 are negative and would pass for ASCII without this
    // cast.
    return static_cast<std::make_unsigned_t<Character>>(character) >= 0x80;
  });
  return static_cast<std::size_t>(other - text.begin());
}

constexpr bool IsContinuation(char byte) { return (static_cast<unsigned char>(byte) & 0xC0) == 0x80; }

// Length of the character that begins with this byte; 1 for invalid bytes.
constexpr std::size_t Utf8Length(char first) {
  const auto byte = static_cast<unsigned char>(first);
  // 0x80 to 0xBF only continue characters, 0xC0 and 0xC1 could only begin overlong forms, and
  // bytes above 0xF4 would lead beyond U+10FFFF.
  if (byte < 0xC2 || byte > 0xF4) return 1;
  return byte < 0xE0 ? 2 : byte < 0xF0 ? 3 : 4;
}

// The lower bound excludes overlong forms, the upper bound surrogates and characters above U+10FFFF.
constexpr bool IsSecondByte(unsigned char first, unsigned char second) {
  // For example, E0 9F BF would be an overlong U+07FF, ED A0 80 the surrogate U+D800, and F4 90 80
  // 80 the number 0x110000.
  const unsigned char least = first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
  const unsigned char most = first == 0xED ? 0x9F : first == 0xF4 ? 0x8F : 0xBF;
  return second >= least && second <= most;
}

// An invalid sequence counts as one character and ends before the first byte that can't continue it.
QJChar NextUtf8(std::string_view& bytes) {
  const auto first = static_cast<unsigned char>(bytes[0]);
  const std::size_t length = Utf8Length(bytes[0]);
  // At least one byte is consumed even if it is invalid, so loops that run until the bytes are
  // used up come to an end.
  std::size_t used = 1;
  QJChar character = first < 0x80 ? first : kReplacement;
  if (length > 1) {
    // Keeps the value bits of the first byte: 5, 4 or 3 of them for lengths 2, 3 and 4. E2 82 AC
    // gives 2, then 2 << 6 | 2 = 0x82, then 0x82 << 6 | 0x2C = 0x20AC.
    character = first & (0x7Fu >> length);
    for (; used < length; ++used) {
      // The size is tested first, so a sequence cut off by the end of the input is replaced
      // without reading past it. In E2 82 41, the first two bytes become one U+FFFD and 41 is left
      // for the next call.
      const bool fits = used < bytes.size() && IsContinuation(bytes[used]) &&
                        (used > 1 || IsSecondByte(first, static_cast<unsigned char>(bytes[1])));
      if (!fits) {
        character = kReplacement;
        break;
      }
      character = character << 6 | (static_cast<unsigned char>(bytes[used]) & 0x3F);
    }
  }
  bytes.remove_prefix(used);
  return character;
}

// The bytes of an encoded character.
struct Code {
  char bytes[4];
  std::size_t length;
};

// Expects characters from 0x80, as EncodeCharacter handles ASCII itself; 0x41 would become the
// overlong C1 81 here.
Code EncodeUtf8(QJChar character) {
  const auto tail = [character](int shift) { return static_cast<char>(0x80 | (character >> shift & 0x3F)); };
  if (character < 0x800) return {{static_cast<char>(0xC0 | character >> 6), tail(0)}, 2};
  // Must precede the three-byte case, which would otherwise encode surrogates.
  if ((character >= 0xD800 && character < 0xE000) || character > 0x10FFFF) return {{'?'}, 1};
  if (character < 0x10000) return {{static_cast<char>(0xE0 | character >> 12), tail(6), tail(0)}, 3};
  return {{static_cast<char>(0xF0 | character >> 18), tail(12), tail(6), tail(0)}, 4};
}

Code EncodeByte(QJChar character, const QJChar* upper) {
  // Both tables map 0xA0 to 0xFF to themselves, so only the 32 entries before them need a search.
  // U+2122 is entry 25 for Windows-1252 and becomes 0x99; ISO 8859-1 lacks it, which gives '?'.
  if (character >= 0xA0 && character < 0x100) return {{static_cast<char>(character)}, 1};
  const QJChar* const end = upper + 0x20;
  const QJChar* const place = std::find(upper, end, character);
  return {{place == end ? '?' : static_cast<char>(0x80 + (place - upper))}, 1};
}

Code EncodeCharacter(QJChar character, const QJChar* upper) {
  if (character < 0x80) return {{static_cast<char>(character)}, 1};
  return upper ? EncodeByte(character, upper) : EncodeUtf8(character);
}

}  // namespace

// The result points into the constant table, so it must not be deleted. It is null for an encoding
// that isn't listed there.
const Transcoder* CreateTranscoder(EncodingId encoding) {
  for (const Transcoder& transcoder : kTranscoders) {
    if (transcoder.Id() == encoding) return &transcoder;
  }
  return nullptr;
}

// The pointer needs no test here or below, because kUtf8 is in the table.
std::string ToUtf8(TextView text) { return CreateTranscoder(kUtf8)->Encode(text); }
Text FromUtf8(std::string_view text) { return CreateTranscoder(kUtf8)->Decode(text); }

// Reads the first byte without a test, so the bytes must not be empty.
QJChar Transcoder::Next(std::string_view& bytes) const {
  if (!upper) return NextUtf8(bytes);
  const auto byte = static_cast<unsigned char>(bytes[0]);
  bytes.remove_prefix(1);
  return byte < 0x80 ? byte : upper[byte - 0x80];
}

// Removes up to `count` characters from the front of the text and returns how many there were,
// which is less than `count` if the text ends early.
std::size_t Transcoder::Skip(std::string_view& text, std::size_t count) const {
  if (upper) {
    const std::size_t skipped = std::min(count, text.size());
    text.remove_prefix(skipped);
    return skipped;
  }
  // Eight ASCII bytes are eight characters, so they can be skipped together. `skipped` never
  // exceeds `count`, which keeps the unsigned difference from wrapping. After the first block with
  // another byte, the rest goes one character at a time.
  std::size_t skipped = 0;
  for (std::uint64_t eight; count - skipped >= sizeof eight && text.size() >= sizeof eight;
       skipped += sizeof eight) {
    std::memcpy(&eight, text.data(), sizeof eight);
    if (eight & 0x8080808080808080) break;  // not all are ASCII
    text.remove_prefix(sizeof eight);
  }
  for (; skipped < count && !text.empty(); ++skipped) Next(text);
  return skipped;
}

std::string_view Transcoder::Cut(std::string_view bytes, std::size_t limit) const {
  std::size_t end = std::min(bytes.size(), limit);
  if (upper) return bytes.substr(0, end);
  // Only the last character can be incomplete. It begins at most three bytes before the end.
  for (std::size_t back = 1; back <= std::min<std::size_t>(end, 3); ++back) {
    const char byte = bytes[end - back];
    if (IsContinuation(byte)) continue;
    // For E2 82 AC and a limit of 2, the byte 82 is passed over, then E2 needs 3 bytes but has 2,
    // so both are dropped. A complete last character stays.
    if (Utf8Length(byte) > back) end -= back;
    break;
  }
  return bytes.substr(0, end);
}

// Both conversions first copy the leading ASCII characters in a fast loop, because most texts contain nothing
// else.
Transcoder::Result Transcoder::Decode(std::string_view bytes, std::span<QJChar> target) const {
  const std::size_t ascii = AsciiLength(bytes.substr(0, target.size()));
  std::copy_n(bytes.begin(), ascii, target.begin());
  bytes.remove_prefix(ascii);
  std::size_t length = ascii;
  while (!bytes.empty()) {
    // Tested only while bytes are left, so a target that the text fills exactly is no error.
    if (length == target.size()) return {length, QJ_E_TEXT_CUT};
    target[length++] = Next(bytes);
  }
  return {length, {}};
}

Transcoder::Result Transcoder::Encode(TextView text, std::span<char> target) const {
  std::size_t length = AsciiLength(text.substr(0, target.size()));
  std::transform(text.begin(), text.begin() + length, target.begin(),
                 [](QJChar character) { return static_cast<char>(character); });
  for (const QJChar character : text.substr(length)) {
    const Code code = EncodeCharacter(character, upper);
    // A character that doesn't fit as a whole isn't started, so the output never ends within one.
    if (code.length > target.size() - length) return {length, QJ_E_TEXT_CUT};
    std::copy_n(code.bytes, code.length, target.begin() + static_cast<std::ptrdiff_t>(length));
    length += code.length;
  }
  return {length, {}};
}

std::size_t Transcoder::EncodedLength(TextView text) const {
  if (upper) return text.size();
  std::size_t length = 0;
  for (const QJChar character : text) length += EncodeCharacter(character, upper).length;
  return length;
}

// Counts the characters before the first one that the encoding lacks. A '?' in the text itself
// must be excluded, since its code looks just like a replacement.
std::size_t Transcoder::CountKnown(TextView text) const {
  const auto isUnknown = [this](QJChar character) {
    return character != '?' && EncodeCharacter(character, upper).bytes[0] == '?';
  };
  return static_cast<std::size_t>(std::ranges::find_if(text, isUnknown) - text.begin());
}

// Cuts the text at its first unknown character and puts a mark there that begins with 0xFF, the
// highest byte, where Encode would write '?'. Texts that differ only from that place on therefore
// give equal results.
std::string Transcoder::EncodeToCompare(TextView text) const {
  constexpr char kAfterAll[] = {'\xFF', kSubstitute, '\0'};
  const std::size_t known = CountKnown(text);
  std::string bytes = Encode(text.substr(0, known));
  return known == text.size() ? bytes : bytes.append(kAfterAll);
}

std::size_t Transcoder::RoomFor(std::size_t bytes, const Transcoder& other) const {
  // Maximum UTF-8 length of characters that are one byte in other encodings.
  constexpr std::size_t kLongest = 3;
  // Here `other` is the encoding of the source. The euro sign, for example, is one byte in
  // Windows-1252 but three in UTF-8, so 10 such bytes need room for 30.
  return upper || !other.upper ? bytes : bytes * kLongest;
}

Text Transcoder::Decode(std::string_view bytes) const {
  // Each character comes from at least one byte, so this room suffices and the result can't be
  // cut. The unused end is dropped afterwards.
  Text text(bytes.size(), U' ');
  text.resize(Decode(bytes, text).length);
  return text;
}

std::string Transcoder::Encode(TextView text) const {
  std::string bytes(EncodedLength(text), ' ');
  (void)Encode(text, bytes);  // the length is exact
  return bytes;
}

}  // namespace zolt
