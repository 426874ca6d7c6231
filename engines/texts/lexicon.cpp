#include "engines/texts/lexicon.h"

#include <algorithm>
#include <array>

#include "engines/texts/english.h"
#include "host/api/language.h"
#include "host/api/words.h"

namespace zolt {
namespace {

struct KnownLanguage {
  std::string_view name;
  const char* code;
  const char* dictionary;  // as Hunspell's files are called
};

constexpr std::array<KnownLanguage, 14> kLanguages{{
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

const KnownLanguage& Known(Language language) { return kLanguages[static_cast<std::size_t>(language)]; }

class SpelledWords final : public Lexicon {
 public:
  SpelledWords(Language language, std::unique_ptr<const SpellingDictionary> itsDictionary)
      : isRomance(language == Language::French || language == Language::Italian),
        dictionary(std::move(itsDictionary)) {}

  std::vector<Reading> Read(std::string_view word) const override {
    std::string base = dictionary ? dictionary->BaseForm(std::string(word)) : "";
    // Dictionaries write some words with capitals.
    if (dictionary && base.empty()) base = dictionary->BaseForm(Capitalized(word));
    if (base.empty()) base = word;
    LowerCaseText(base, kUtf8);
    return {{WordRole::None, Cue::Nothing, 0, std::move(base)}};
  }
  // l'homme, dell'arte
  std::size_t SecondWord(std::string_view word) const override {
    const std::size_t apostrophe = isRomance ? word.find('\'') : word.npos;
    return apostrophe == word.npos ? word.size() : apostrophe + 1;
  }

 private:
  static std::string Capitalized(std::string_view word) {
    std::string text(word);
    const Transcoder& utf8 = *CreateTranscoder(kUtf8);
    std::string_view rest = word;
    if (!rest.empty()) (void)utf8.Next(rest);
    UpperCaseText(std::span(text).first(word.size() - rest.size()), kUtf8);
    return text;
  }

  const bool isRomance;
  const std::unique_ptr<const SpellingDictionary> dictionary;
};

}  // namespace

Language FindLanguage(std::string_view name) {
  std::string small(name);
  LowerCaseText(small, kUtf8);
  const auto* const found = std::ranges::find(kLanguages, small, &KnownLanguage::name);
  return found == kLanguages.end() ? Language::English : static_cast<Language>(found - kLanguages.begin());
}

std::vector<std::string> LanguageNames() {
  std::vector<std::string> names;
  for (const KnownLanguage& language : kLanguages) names.emplace_back(language.name);
  return names;
}

const char* CodeOf(Language language) { return Known(language).code; }

std::shared_ptr<const Lexicon> LoadLexicon(Language language, const DictionaryFolders& folders) {
  if (language == Language::English) return LoadEnglish(folders.english);
  return std::make_shared<SpelledWords>(
      language, OpenSpellingDictionary(folders.others + '/' + Known(language).dictionary));
}

}  // namespace zolt
