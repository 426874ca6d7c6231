/*
 * Splits text at word boundaries with ICU and finds the base forms of words with Hunspell. The two
 * functions at the end create the objects, or return null if ICU has no rules to offer or a
 * dictionary file can't be read. A breaker keeps its position in the iterator, so threads must not
 * share one without a lock, whereas a dictionary has its own lock for lookups.
 */
#include "host/api/words.h"

#include <unicode/brkiter.h>
#include <unicode/ucnv.h>
#include <unicode/utext.h>
#include <unistd.h>

#include <hunspell/hunspell.hxx>
#include <mutex>

namespace zolt {
namespace {

class IcuBreaker final : public WordBreaker {
 public:
  explicit IcuBreaker(std::unique_ptr<icu::BreakIterator> itsRules) : rules(std::move(itsRules)) {}

  // The ends are byte offsets into the UTF-8 text, and blanks count as segments too: "a b" gives
  // 1, 2, 3. If ICU reports an error, `ends` stays empty.
  void Break(std::string_view text, std::vector<std::uint32_t>& ends) override {
    ends.clear();
    UErrorCode error = U_ZERO_ERROR;
    UText shown = UTEXT_INITIALIZER;
    utext_openUTF8(&shown, text.data(), static_cast<std::int64_t>(text.size()), &error);
    rules->setText(&shown, error);
    if (U_SUCCESS(error)) {
      for (std::int32_t end; (end = rules->next()) != icu::BreakIterator::DONE;) {
        ends.push_back(static_cast<std::uint32_t>(end));
      }
    }
    utext_close(&shown);
  }

 private:
  const std::unique_ptr<icu::BreakIterator> rules;
};

class HunspellDictionary final : public SpellingDictionary {
 public:
  explicit HunspellDictionary(const std::string& path)
      : dictionary((path + ".aff").c_str(), (path + ".dic").c_str()),
        encoding(dictionary.get_dict_encoding()) {}

  std::vector<std::string> BaseForms(const std::string& word) const override {
    const std::string form = Convert(word, "UTF-8", encoding);
    std::vector<std::string> found;
    {
      // Lookups in the shared dictionary take turns. The conversions use local data and need no
      // lock.
      const std::lock_guard guard(lock);
      found = dictionary.stem(form);
    }
    for (std::string& each : found) each = Convert(each, encoding, "UTF-8");
    return found;
  }

 private:
  static std::string Convert(const std::string& text, const std::string& from, const std::string& to) {
    if (from == to) return text;
    // Room for four bytes per input byte and a final zero, so 3 bytes get 13.
    std::string converted(4 * text.size() + 1, '\0');
    UErrorCode error = U_ZERO_ERROR;
    const std::int32_t length =
        ucnv_convert(to.c_str(), from.c_str(), converted.data(), static_cast<std::int32_t>(converted.size()),
                     text.data(), static_cast<std::int32_t>(text.size()), &error);
    // A failed conversion yields an empty string.
    converted.resize(U_SUCCESS(error) ? static_cast<std::size_t>(length) : 0);
    return converted;
  }

  mutable std::mutex lock;
  mutable Hunspell dictionary;
  // Must be declared after `dictionary`, from which it is initialized.
  const std::string encoding;
};

}  // namespace

std::unique_ptr<WordBreaker> CreateWordBreaker(const char* language) {
  UErrorCode error = U_ZERO_ERROR;
  std::unique_ptr<icu::BreakIterator> rules(
      icu::BreakIterator::createWordInstance(icu::Locale(language), error));
  if (U_FAILURE(error) || !rules) return nullptr;
  return std::make_unique<IcuBreaker>(std::move(rules));
}

std::unique_ptr<const SpellingDictionary> OpenSpellingDictionary(const std::string& path) {
  // The constructor can't report an unreadable file to the caller, so both files are tested first.
  for (const char* const ending : {".aff", ".dic"}) {
    if (access((path + ending).c_str(), R_OK) != 0) return nullptr;
  }
  return std::make_unique<HunspellDictionary>(path);
}

}  // namespace zolt
