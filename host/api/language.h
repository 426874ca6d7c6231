// Encodings, text order, case, character classes and locales. Nothing here keeps state between calls, so any
// object may be used by any number of threads at once.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

// The number of an encoding in records, files and messages; opaque to all but this layer. All encodings hold
// ASCII as it is.
using EncodingId = std::int32_t;
inline constexpr EncodingId kUtf8 = 20;
inline constexpr EncodingId kLatin1 = 29;
inline constexpr EncodingId kWindows1252 = 62;

// Stands for what can't be written. No text of a table has it.
inline constexpr char kSubstitute = '\x1A';

// Between the bytes of an encoding and characters. Content never fails it: what is no character becomes
// U+FFFD, a character that the encoding lacks becomes "?".
class Transcoder {
 public:
  struct Result {
    std::size_t length;  // written
    Status status;       // QJ_E_TEXT_CUT when the target was too small; then it holds whole characters
  };

  // `upperHalf`: the characters of bytes 0x80 to 0xFF, or null for UTF-8.
  constexpr Transcoder(EncodingId encodingId, std::string_view encodingName, const QJChar* upperHalf)
      : id(encodingId), name(encodingName), upper(upperHalf) {}

  EncodingId Id() const { return id; }
  std::string_view Name() const { return name; }
  int MostBytes() const { return upper ? 1 : 4; }  // of a character

  Text Decode(std::string_view bytes) const;
  std::string Encode(TextView text) const;
  Result Decode(std::string_view bytes, std::span<QJChar> target) const;
  Result Encode(TextView text, std::span<char> target) const;
  std::size_t EncodedLength(TextView text) const;

  // Whether the encoding has all characters of the text.
  bool Has(TextView text) const { return CountKnown(text) == text.size(); }
  // To compare with the values of tables: a text with a character that the encoding lacks equals none of
  // them, and stands behind those that begin like it.
  std::string EncodeToCompare(TextView text) const;
  // Bytes that a text takes at most which has so many in another encoding.
  std::size_t RoomFor(std::size_t bytes, const Transcoder& other) const;

  // Takes the first character off `bytes`, which must not be empty.
  QJChar Next(std::string_view& bytes) const;
  // Takes up to `count` characters off the text and tells how many there were.
  std::size_t Skip(std::string_view& text, std::size_t count) const;
  // The beginning of `bytes` that has at most `limit` bytes and doesn't end inside a character.
  std::string_view Cut(std::string_view bytes, std::size_t limit) const;

 private:
  std::size_t CountKnown(TextView text) const;  // characters at the beginning that the encoding has

  EncodingId id;
  std::string_view name;
  const QJChar* upper;
};

// Null for an unknown encoding. There is one transcoder an encoding, which lives as long as the process.
const Transcoder* CreateTranscoder(EncodingId encoding);

// UTF-8 is what people type and see, and what systems and programs know names and paths in.
std::string ToUtf8(TextView text);
Text FromUtf8(std::string_view text);

// Change a text in place. It keeps its length in bytes: what would change that stays as it is. In encodings
// other than UTF-8 only the letters of ASCII change.
void UpperCaseText(std::span<char> text, EncodingId encoding);
void LowerCaseText(std::span<char> text, EncodingId encoding);
QJChar UpperCase(QJChar character);
QJChar LowerCase(QJChar character);

// Names are the same when their characters are, folded: the one rule for columns, variables and labels.
// Letters outside the first plane are told apart by their case.
inline QJChar FoldCase(QJChar character) {
  constexpr QJChar kEndOfFirstPlane = 0x10000;
  if (character < 0x80) return character >= 'A' && character <= 'Z' ? character + ('a' - 'A') : character;
  return character < kEndOfFirstPlane ? LowerCase(character) : character;
}

// The first and the last of the characters below 0x10000 that differ from this one in case only.
struct CaseClass {
  QJChar first;
  QJChar last;
};
CaseClass CaseClassOf(QJChar character);

// A bit for each general category of Unicode: Lu Ll Lt Mn Mc Me Nd Nl No Zs Zl Zp Cc Cf Cs Co Cn Lm Lo Pc Pd
// Ps Pe Pi Pf Po Sm Sc Sk So, from bit 0 on.
namespace character {
inline constexpr std::uint32_t upper = 0x1;
inline constexpr std::uint32_t lower = 0x2;
inline constexpr std::uint32_t digit = 0x40;
inline constexpr std::uint32_t alpha = 0x60007;
inline constexpr std::uint32_t alnum = 0x60047;
inline constexpr std::uint32_t print = 0x3FFE03FF;
inline constexpr std::uint32_t punct = 0x3F80000;
inline constexpr std::uint32_t graph = ~0x17E00u;
inline constexpr std::uint32_t cntrl = 0x3C00;
}  // namespace character

bool IsInClass(QJChar character, std::uint32_t classes);

// What a client's locale decides is the order of texts under Collation::UCA. Number texts, names of months
// and messages are the same in all: otherwise the keys of two processes would stop matching.
class Locale {
 public:
  const Text& Name() const { return name; }  // in the form en_US

 private:
  friend std::optional<Locale> CreateLocale(TextView);
  explicit Locale(Text normalName) : name(std::move(normalName)) {}

  Text name;
};

// Nothing when the name doesn't have the shape of en_US, in any case.
std::optional<Locale> CreateLocale(TextView name);

// The order of texts by unsigned bytes, the shorter one padded with blanks: -1, 0 or 1.
inline int CompareBytes(std::string_view a, std::string_view b) {
  const std::size_t common = std::min(a.size(), b.size());
  const int difference = a.substr(0, common).compare(b.substr(0, common));
  if (difference != 0) return (difference > 0) - (difference < 0);
  const bool isLonger = a.size() > common;
  const std::string_view rest = (isLonger ? a : b).substr(common);
  const std::size_t other = rest.find_first_not_of(' ');
  if (other == rest.npos) return 0;
  return (static_cast<unsigned char>(rest[other]) > ' ') == isLonger ? 1 : -1;
}

// Of what decides on the order of texts by the rules of locales: processes with different ones sort
// differently.
std::string OrderVersion();

enum class Collation {
  RUX,  // as CompareBytes
  UCA,  // by the rules of the locale, then as RUX
};

// A total order of texts in one encoding. Only texts that are the same up to trailing blanks are equal.
class Collator {
 public:
  virtual ~Collator() = default;
  virtual int Compare(std::string_view a, std::string_view b) const = 0;  // -1, 0 or 1
  // Adds bytes that, with the text itself behind them, are in the order of texts of the same length.
  virtual void AppendKey(std::string_view text, std::string& key) const = 0;
};

// Null when the encoding is unknown or the rules of the locale can't be had.
std::unique_ptr<const Collator> CreateCollator(const Locale& locale, EncodingId encoding,
                                               Collation collation);

}  // namespace zolt
