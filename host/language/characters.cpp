/*
 * Changes the case of characters and of encoded text, and classifies characters by case and
 * category with ICU's data. UpperCaseText and LowerCaseText share ChangeCase, which works in place
 * and therefore never changes the length of the text.
 */
#include <unicode/uchar.h>
#include <unicode/uniset.h>

#include <algorithm>

#include "host/api/language.h"

namespace zolt {
namespace {

constexpr std::uint32_t Bit(int place) { return std::uint32_t{1} << place; }

// Maps ICU's general categories, which begin with Cn, to our bits.
constexpr int kPlaces[] = {16, 0,  1,  2,  17, 18, 3,  5,  4,  6,  7,  8,  9,  10, 11,
                           12, 13, 15, 14, 20, 21, 22, 19, 25, 26, 27, 28, 29, 23, 24};

// `first` is the first ASCII letter that changes.
void ChangeCase(std::span<char> text, EncodingId encoding, char first, QJChar (*map)(QJChar)) {
  // Without a transcoder, that is in encodings other than UTF-8, only ASCII letters are changed.
  const Transcoder* const utf8 = encoding == kUtf8 ? CreateTranscoder(kUtf8) : nullptr;
  for (std::string_view rest(text.data(), text.size()); !rest.empty();) {
    char* const place = text.data() + (text.size() - rest.size());
    if (!utf8 || static_cast<unsigned char>(*place) < 0x80) {
      if (*place >= first && *place < first + 26) *place = static_cast<char>(*place ^ ('a' ^ 'A'));
      rest.remove_prefix(1);
      continue;
    }
    const std::size_t before = rest.size();
    // Next removes the character from `rest`, so the difference to `before` is its length in
    // bytes.
    const QJChar character = utf8->Next(rest), changed = map(character);
    if (changed == character) continue;  // also for invalid characters
    const std::string mapped = utf8->Encode(TextView(&changed, 1));
    if (mapped.size() == before - rest.size()) std::copy(mapped.begin(), mapped.end(), place);
  }
}

}  // namespace

QJChar UpperCase(QJChar character) { return static_cast<QJChar>(u_toupper(static_cast<UChar32>(character))); }

QJChar LowerCase(QJChar character) { return static_cast<QJChar>(u_tolower(static_cast<UChar32>(character))); }

// Returns the smallest and largest character that are equal to this one if case is ignored. For k
// these are K and the Kelvin sign U+212A.
CaseClass CaseClassOf(QJChar character) {
  constexpr QJChar kDottedI = 0x130;  // only some languages treat these as forms of I
  constexpr QJChar kDotlessI = 0x131;
  if (character == 'I' || character == 'i' || character == kDottedI || character == kDotlessI) {
    return {'I', kDotlessI};
  }
  icu::UnicodeSet cases(static_cast<UChar32>(character), static_cast<UChar32>(character));
  cases.closeOver(USET_CASE_INSENSITIVE);
  CaseClass found{character, character};
  // The size also counts strings, such as "ss" for U+00DF, for which charAt returns -1. Characters
  // come in ascending order before them, so the loop may end at the first one that is out of
  // range.
  for (std::int32_t i = 0; i < cases.size() && cases.charAt(i) >= 0 && cases.charAt(i) < 0x10000; ++i) {
    found.first = std::min(found.first, static_cast<QJChar>(cases.charAt(i)));
    found.last = std::max(found.last, static_cast<QJChar>(cases.charAt(i)));
  }
  return found;
}

bool IsInClass(QJChar character, std::uint32_t classes) {
  // The category is an index into kPlaces. A has category 1, whose place is 0, so the lowest bit
  // of `classes` decides.
  return (Bit(kPlaces[u_charType(static_cast<UChar32>(character))]) & classes) != 0;
}

void UpperCaseText(std::span<char> text, EncodingId encoding) { ChangeCase(text, encoding, 'a', UpperCase); }
void LowerCaseText(std::span<char> text, EncodingId encoding) { ChangeCase(text, encoding, 'A', LowerCase); }

}  // namespace zolt
