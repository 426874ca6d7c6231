// Encodings, collation, case, character classes and locales. All objects are stateless and thread-safe.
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

// Number of an encoding in records, files and messages. All encodings contain ASCII unchanged.
using EncodingId = std::int32_t;
inline constexpr EncodingId kUtf8 = 20;
inline constexpr EncodingId kLatin1 = 29;
inline constexpr EncodingId kWindows1252 = 62;

// Replaces texts that can't be represented. It doesn't occur in the texts of tables.
inline constexpr char kSubstitute = '\x1A';

// Converts between bytes of an encoding and characters. It never fails because of the content: invalid bytes
// become U+FFFD, and characters that the encoding lacks become "?".
class Transcoder {
 public:
  struct Result {
    std::size_t length;  // written
    Status status;       // QJ_E_TEXT_CUT if the target was too small; it then contains complete characters
  };

  // `upperHalf`: the characters of the bytes 0x80 to 0xFF, or null for UTF-8.
  constexpr Transcoder(EncodingId encodingId, std::string_view encodingName, const QJChar* upperHalf)
      : id(encodingId), name(encodingName), upper(upperHalf) {}

  EncodingId Id() const { return id; }
  std::string_view Name() const { return name; }
  int MostBytes() const { return upper ? 1 : 4; }  // maximum per character

  Text Decode(std::string_view bytes) const;
  std::string Encode(TextView text) const;
  Result Decode(std::string_view bytes, std::span<QJChar> target) const;
  Result Encode(TextView text, std::span<char> target) const;
  std::size_t EncodedLength(TextView text) const;

  // Whether the encoding contains all characters of the text.
  bool Has(TextView text) const { return CountKnown(text) == text.size(); }
  // For comparisons with the values of tables: a text with a character that the encoding lacks differs from
  // all of them, and comes after those with the same beginning.
  std::string EncodeToCompare(TextView text) const;
  // Maximum length of a text that has `bytes` bytes in another encoding.
  std::size_t RoomFor(std::size_t bytes, const Transcoder& other) const;

  // Removes the first character from `bytes`, which must not be empty.
  QJChar Next(std::string_view& bytes) const;
  // Removes up to `count` characters from the text and returns their number.
  std::size_t Skip(std::string_view& text, std::size_t count) const;
  // The longest prefix of at most `limit` bytes that ends with a complete character.
  std::string_view Cut(std::string_view bytes, std::size_t limit) const;

 private:
  std::size_t CountKnown(TextView text) const;  // number of leading characters that the encoding contains

  EncodingId id;
  std::string_view name;
  const QJChar* upper;
};

// Returns null for unknown encodings. There is one transcoder per encoding, which is never destroyed.
const Transcoder* CreateTranscoder(EncodingId encoding);

// UTF-8 is used for user input and output, and for names and paths of systems and programs.
std::string ToUtf8(TextView text);
Text FromUtf8(std::string_view text);

// Change the case in place. The length in bytes must not change, so characters for which it would aren't
// converted. In encodings other than UTF-8 only ASCII letters are converted.
void UpperCaseText(std::span<char> text, EncodingId encoding);
void LowerCaseText(std::span<char> text, EncodingId encoding);
QJChar UpperCase(QJChar character);
QJChar LowerCase(QJChar character);

// Names of columns, variables and labels are equal if their characters are equal after case folding. The case
// of letters outside the basic multilingual plane is significant.
inline QJChar FoldCase(QJChar character) {
  constexpr QJChar kEndOfFirstPlane = 0x10000;
  if (character < 0x80) return character >= 'A' && character <= 'Z' ? character + ('a' - 'A') : character;
  return character < kEndOfFirstPlane ? LowerCase(character) : character;
}

// The first and the last character below 0x10000 that differ from this one only in case.
struct CaseClass {
  QJChar first;
  QJChar last;
};
CaseClass CaseClassOf(QJChar character);

// Sets of Unicode general categories. The bits, starting with bit 0, are: Lu Ll Lt Mn Mc Me Nd Nl No Zs Zl Zp
// Cc Cf Cs Co Cn Lm Lo Pc Pd Ps Pe Pi Pf Po Sm Sc Sk So.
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

// The client's locale determines only the order of texts for Collation::UCA. Texts of numbers, names of
// months and messages are the same in all locales, so that the keys of all processes match.
class Locale {
 public:
  const Text& Name() const { return name; }  // in the form en_US

 private:
  friend std::optional<Locale> CreateLocale(TextView);
  explicit Locale(Text normalName) : name(std::move(normalName)) {}

  Text name;
};

// Returns nothing unless the name has the form en_US, in any case.
std::optional<Locale> CreateLocale(TextView name);

// Compares texts by unsigned bytes, padding the shorter one with blanks. Returns -1, 0 or 1.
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

// Version of the data that determines the order of texts in a locale. Processes with different versions sort
// differently.
std::string CollationVersion();

enum class Collation {
  RUX,  // like CompareBytes
  UCA,  // by the rules of the locale; ties like RUX
};

// A total order of texts in one encoding. Texts are equal only if they differ in nothing but trailing blanks.
class Collator {
 public:
  virtual ~Collator() = default;
  virtual int Compare(std::string_view a, std::string_view b) const = 0;  // -1, 0 or 1
  // Appends a sort key. Followed by the text itself, the keys of texts with equal length compare like the
  // texts.
  virtual void AppendKey(std::string_view text, std::string& key) const = 0;
};

// Returns null if the encoding is unknown or the rules of the locale aren't available.
std::unique_ptr<const Collator> CreateCollator(const Locale& locale, EncodingId encoding,
                                               Collation collation);

}  // namespace zolt
