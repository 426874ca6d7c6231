/*
 * Orders encoded strings, either by their bytes or by the rules of a locale from ICU.
 * CreateCollator chooses the class and sets up the rules; Compare then orders two strings
 * directly, while AppendKey produces bytes for the order of the rules. CreateLocale brings locale
 * names to one spelling, and CollationVersion tells which rules and library are in use.
 */
#include <unicode/coll.h>
#include <unicode/locid.h>

#include <algorithm>
#include <array>

#include "host/api/language.h"

namespace zolt {
namespace {

class ByteCollator : public Collator {
 public:
  int Compare(std::string_view a, std::string_view b) const override { return CompareBytes(a, b); }
  void AppendKey(std::string_view, std::string&) const override {}
};

class LocaleCollator : public Collator {
 public:
  // Owns the rules but only refers to the transcoder, which must live longer than the collator.
  LocaleCollator(std::unique_ptr<const icu::Collator> localeRules, const Transcoder& textEncoding)
      : rules(std::move(localeRules)), encoding(textEncoding) {}

  int Compare(std::string_view a, std::string_view b) const override {
    a = TrimRight(a);
    b = TrimRight(b);
    // ASCII text is the same in UTF-8, so it needs no conversion if both strings consist of it.
    const bool isUtf8 = encoding.Id() == kUtf8 || (IsAscii(a) && IsAscii(b));
    const int order = isUtf8 ? CompareUtf8(a, b) : CompareUtf8(Utf8Of(a), Utf8Of(b));
    // Different strings may be equal by the rules; their bytes then decide.
    return order != 0 ? order : CompareBytes(a, b);
  }

  // Appends the key behind what `key` already contains. It expresses the order of the rules alone,
  // without the comparison of bytes by which Compare breaks ties.
  void AppendKey(std::string_view text, std::string& key) const override {
    const Text characters = encoding.Decode(TrimRight(text));
    const auto count = static_cast<int32_t>(characters.size());
    const auto utf16 =
        icu::UnicodeString::fromUTF32(reinterpret_cast<const UChar32*>(characters.data()), count);
    const std::size_t begin = key.size();
    // A first guess, 56 bytes for 10 characters. If it is too small, the second round uses the
    // length that ICU asked for.
    std::size_t room = 4 * characters.size() + 16;
    for (;;) {  // ICU returns the required length and terminates the key with a 0 byte, which no key contains
      key.resize(begin + room);
      auto* const to = reinterpret_cast<std::uint8_t*>(key.data()) + begin;
      const auto taken = static_cast<std::size_t>(rules->getSortKey(utf16, to, static_cast<int32_t>(room)));
      key.resize(begin + std::min(taken, room));
      if (taken <= room) return;
      room = taken;
    }
  }

 private:
  int CompareUtf8(std::string_view a, std::string_view b) const {
    UErrorCode error = U_ZERO_ERROR;
    const auto length = [](std::string_view text) { return static_cast<int32_t>(text.size()); };
    return rules->compareUTF8(icu::StringPiece(a.data(), length(a)), icu::StringPiece(b.data(), length(b)),
                              error);
  }
  std::string Utf8Of(std::string_view text) const { return ToUtf8(encoding.Decode(text)); }

  std::unique_ptr<const icu::Collator> rules;
  const Transcoder& encoding;
};

}  // namespace

// Accepts two letters, an underscore and two letters in any case, so de_de becomes de_DE. Only the
// form is checked, not whether ICU knows the locale.
std::optional<Locale> CreateLocale(TextView name) {
  if (name.size() != 5 || name[2] != '_') return {};
  Text normal;
  for (std::size_t i = 0; i < name.size(); ++i) {
    if (i != 2 && !IsAsciiLetter(name[i])) return {};
    normal.push_back(i < 2 ? LowerCase(name[i]) : UpperCase(name[i]));
  }
  return Locale(std::move(normal));
}

std::string CollationVersion() {
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<const icu::Collator> rules(
      icu::Collator::createInstance(icu::Locale::getRoot(), error));
  if (U_FAILURE(error)) return "none";
  UVersionInfo ofRules, ofLibrary;
  rules->getVersion(ofRules);
  u_getVersion(ofLibrary);
  std::string all;
  for (const UVersionInfo* const version : {&ofRules, &ofLibrary}) {
    std::array<char, U_MAX_VERSION_STRING_LENGTH> text;
    u_versionToString(*version, text.data());
    all.append(text.data()).push_back(' ');
  }
  return all;
}

std::unique_ptr<const Collator> CreateCollator(const Locale& locale, EncodingId encoding,
                                               Collation collation) {
  const Transcoder* const transcoder = CreateTranscoder(encoding);
  // Comes before the choice of the collation, so an encoding without transcoder gives null for the
  // order by bytes too.
  if (!transcoder) return nullptr;
  if (collation == Collation::RUX) return std::make_unique<ByteCollator>();

  UErrorCode error = U_ZERO_ERROR;
  const std::string name(locale.Name().begin(), locale.Name().end());
  std::unique_ptr<icu::Collator> rules(icu::Collator::createInstance(icu::Locale(name.c_str()), error));
  // For an unknown locale ICU falls back to more general rules and sets a warning, which isn't a
  // failure.
  if (U_FAILURE(error)) return nullptr;
  rules->setStrength(icu::Collator::TERTIARY);
  // Blanks and punctuation count as characters of their own instead of being skipped.
  rules->setAttribute(UCOL_ALTERNATE_HANDLING, UCOL_NON_IGNORABLE, error);
  if (U_FAILURE(error)) return nullptr;
  return std::make_unique<LocaleCollator>(std::move(rules), *transcoder);
}

}  // namespace zolt
