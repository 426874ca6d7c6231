/*
 * Maps language names to their codes and dictionaries, and loads the lexicon of a language.
 * English has its own lexicon with roles; the other languages share one class that looks up base
 * forms in a spelling dictionary and gives no roles. The number of a language is the index into
 * both the table here and the list of function words, so the three orders must agree. A loaded
 * lexicon doesn't change any more: a word goes through Read, which leaves function words as they
 * are and otherwise picks the most similar base form.
 */
#include "engines/texts/lexicon.h"

#include <algorithm>
#include <array>
#include <unordered_set>

#include "engines/texts/english.h"
#include "engines/texts/function_words.h"
#include "host/api/language.h"
#include "host/api/words.h"

namespace zolt {
namespace {

// The strings are literals, so views and pointers to them can be handed out without copies.
struct LanguageInfo {
  std::string_view name;
  const char* code;
  const char* dictionary;  // name of Hunspell's files
};

// In the order of the enumeration Language: Known turns the language into an index, and
// FindLanguage turns an index into the language. The names must be in lower case, because
// FindLanguage compares them with a lower-case name.
constexpr std::array<LanguageInfo, 14> kLanguages{{
    {"english", "en", "en_US"},
    {"german", "de", "de_DE"},
    {"dutch", "nl", "nl"},
    {"finnish", "fi", "fi_FI"},
    {"french", "fr", "fr"},
    {"italian", "it", "it_IT"},
    {"portuguese", "pt", "pt_PT"},
    {"spanish", "es", "es_ES"},
    {"chinese", "zh", "zh"},
    {"japanese", "ja", "ja"},
    {"korean", "ko", "ko"},
    {"russian", "ru", "ru_RU"},
    {"turkish", "tr", "tr_TR"},
    {"danish", "da", "da_DK"},
}};

// The index isn't checked, so the value must be one of the declared languages.
const LanguageInfo& Known(Language language) { return kLanguages[static_cast<std::size_t>(language)]; }

// The spelling dictionary of a language, which contains base forms but no roles.
class SpelledWords final : public Lexicon {
 public:
  // The dictionary may be null; then BaseOf returns words unchanged. Spanish and Portuguese don't
  // count as Romance here, because the flag only controls the split at apostrophes.
  SpelledWords(Language language, std::unique_ptr<const SpellingDictionary> itsDictionary)
      : isRomance(language == Language::French || language == Language::Italian),
        functionWords(SetOf(FunctionWordsOf(language))),
        dictionary(std::move(itsDictionary)) {}

  // There is one reading, whatever the word. Its sentiment and negation keep their defaults, so in
  // these languages a lexicon gives no hint of either.
  std::vector<Reading> Read(std::string_view word) const override {
    return {{WordRole::None, Cue::Nothing, 0, BaseOf(word)}};
  }
  // Splits l'homme and dell'arte after the apostrophe.
  std::size_t SecondWord(std::string_view word) const override {
    // In "dell'arte" the apostrophe is at 4, so the result is 5, where "arte" begins. For the
    // other languages the search is skipped, and the word stays whole.
    const std::size_t apostrophe = isRomance ? word.find('\'') : word.npos;
    // A word that ends with its apostrophe, such as "l'", also yields its size, so there is no
    // empty second part.
    return apostrophe == word.npos ? word.size() : apostrophe + 1;
  }

 private:
  // Returns the word itself if it is a base form, otherwise the base form with the longest common prefix.
  // Dictionaries also split compounds and return antonyms ("un-möglich") or unrelated words; the common
  // prefix excludes most of these.
  std::string BaseOf(std::string_view word) const {
    std::string best(word);
    // Function words skip the dictionary, which could otherwise reduce them to some other word.
    if (!dictionary || functionWords.contains(word)) return best;
    const Transcoder& utf8 = *CreateTranscoder(kUtf8);
    std::string_view rest = word;
    if (!rest.empty()) (void)utf8.Next(rest);
    // One byte less than the first character has, so that a base form must share at least that
    // whole character. For "über" this is 1: "öl" shares one byte with it, the first of two in "ö"
    // and "ü", and is rejected. For an empty word the subtraction wraps around to the largest
    // number, so that nothing can exceed it.
    std::size_t longest = word.size() - rest.size() - 1;
    for (const std::string& form :
         {std::string(word), Capitalized(word)}) {  // some are only known capitalized
      // The word is in lower case, but the dictionary may return "Haus", so its answers are
      // converted before the comparison. An answer that equals the word ends the search at once,
      // whatever was found before.
      for (std::string& base : dictionary->BaseForms(form)) {
        LowerCaseText(base, kUtf8);
        if (base == word) return base;
        // Counts equal bytes from the start. For "häuser" and "haus" this is 1, which is more than
        // the initial 0, so "haus" is accepted; for "unmöglich" and "möglich" it is 0, and the
        // word stays as it is.
        const auto common = static_cast<std::size_t>(std::ranges::mismatch(base, word).in1 - base.begin());
        // With equal prefixes the first answer wins, so the order of the dictionary matters, and
        // the spelling in lower case goes before the capitalized one.
        if (common > longest) longest = common, best = std::move(base);
      }
    }
    return best;
  }
  // Converts only the bytes of the first character, which can be several: two for "über", one for
  // "haus". The conversion works in place on a span, so the length of the text stays the same. An
  // empty word gives an empty span.
  static std::string Capitalized(std::string_view word) {
    std::string text(word);
    const Transcoder& utf8 = *CreateTranscoder(kUtf8);
    std::string_view rest = word;
    if (!rest.empty()) (void)utf8.Next(rest);
    UpperCaseText(std::span(text).first(word.size() - rest.size()), kUtf8);
    return text;
  }

  // Merges duplicates. The set holds views and no copies, so the texts behind them must outlive
  // it; those of function_words.h are literals.
  static std::unordered_set<std::string_view> SetOf(const std::vector<std::string_view>& words) {
    return {words.begin(), words.end()};
  }

  const bool isRomance;
  const std::unordered_set<std::string_view> functionWords;
  const std::unique_ptr<const SpellingDictionary> dictionary;
};

}  // namespace

// Only full names are known: "German" is found at index 1 and becomes Language::German, but the
// code "de" gives English, as does an empty name.
Language FindLanguage(std::string_view name) {
  std::string lowerCase(name);
  LowerCaseText(lowerCase, kUtf8);
  const auto* const found = std::ranges::find(kLanguages, lowerCase, &LanguageInfo::name);
  return found == kLanguages.end() ? Language::English : static_cast<Language>(found - kLanguages.begin());
}

std::vector<std::string> LanguageNames() {
  std::vector<std::string> names;
  for (const LanguageInfo& language : kLanguages) names.emplace_back(language.name);
  return names;
}

const char* CodeOf(Language language) { return Known(language).code; }

std::vector<std::string_view> FunctionWordsOf(Language language) {
  if (language == Language::English) return EnglishFunctionWords();
  // A new language needs a row in both tables. This fails to compile if one of them was forgotten.
  static_assert(std::size(kOtherFunctionWords) == kLanguages.size());
  return SplitWords(kOtherFunctionWords[static_cast<std::size_t>(language)]);
}

// The path has no extension: for German it is "/usr/share/hunspell/de_DE" with the default folder.
// English uses the other folder and never reaches SpelledWords.
std::shared_ptr<const Lexicon> LoadLexicon(Language language, const DictionaryFolders& folders) {
  if (language == Language::English) return LoadEnglish(folders.english);
  return std::make_shared<SpelledWords>(
      language, OpenSpellingDictionary(folders.others + '/' + Known(language).dictionary));
}

}  // namespace zolt
