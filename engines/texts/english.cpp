/*
 * Gives the possible readings of an English word, each with a role, a base form, a weight, a
 * sentiment and a mark for negation. The constructor loads WordNet's files and the built-in word
 * lists, and after that the tables are only read. Read gets its readings from LookUp, which tries
 * function words, then the dictionary through AddReading, and guesses if both find nothing. Lemmas
 * are numbered, and the same number leads to their count, from which the weight comes.
 */
#include "engines/texts/english.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <fstream>
#include <sstream>
#include <unordered_map>
#include <unordered_set>

#include "engines/texts/english_words.h"
#include "groups/text_keys.h"

namespace zolt {
namespace {

// The suffixes of WordNet's files, in the order of the numbers in its keys.
struct OpenClass {
  WordRole role;
  Cue cue;
  const char* ending;
};
// The position here is the `part` that numbers lemmas and exceptions and that ReadCounts works out
// from a digit, so the order must not change.
constexpr std::array<OpenClass, 4> kOpen{{
    {WordRole::Noun, Cue::Noun, "noun"},
    {WordRole::Verb, Cue::Verb, "verb"},
    {WordRole::Adjective, Cue::Adjective, "adj"},
    {WordRole::Adverb, Cue::Adverb, "adv"},
}};

// A suffix rule: replacing `form` by `base` yields the base form.
struct Ending {
  WordRole role;
  std::string_view form, base;
};
// All rules that fit are tried, and the counts decide between the results: "hoped" gives both
// "hope" and "hop". On a tie the earlier rule wins.
constexpr Ending kEndings[] = {
    {WordRole::Noun, "s", ""},          {WordRole::Noun, "ses", "s"},      {WordRole::Noun, "xes", "x"},
    {WordRole::Noun, "zes", "z"},       {WordRole::Noun, "ches", "ch"},    {WordRole::Noun, "shes", "sh"},
    {WordRole::Noun, "men", "man"},     {WordRole::Noun, "ies", "y"},      {WordRole::Verb, "s", ""},
    {WordRole::Verb, "ies", "y"},       {WordRole::Verb, "es", ""},        {WordRole::Verb, "ed", "e"},
    {WordRole::Verb, "ed", ""},         {WordRole::Verb, "ied", "y"},      {WordRole::Verb, "ing", "e"},
    {WordRole::Verb, "ing", ""},        {WordRole::Adjective, "er", ""},   {WordRole::Adjective, "est", ""},
    {WordRole::Adjective, "er", "e"},   {WordRole::Adjective, "est", "e"}, {WordRole::Adjective, "ier", "y"},
    {WordRole::Adjective, "iest", "y"},
};

// English words from WordNet and english_words.h.
class English final : public Lexicon {
 public:
  explicit English(const std::string& folder) {
    for (std::uint32_t part = 0; part < kOpen.size(); ++part) {
      ReadIndex(folder + "/index." + kOpen[part].ending, part);
      ReadExceptions(folder + '/' + kOpen[part].ending + ".exc", part);
    }
    // Must follow the loop, because counts are kept only for lemmas that are already known. A file
    // that cannot be opened is read as empty, without an error.
    ReadCounts(folder + "/cntlist.rev");
    for (const FunctionWords& words : kFunctionWords) {
      for (const std::string_view word : SplitWords(words.forms)) {
        // An entry is "form:base", or only a form that is its own base.
        const std::size_t colon = std::min(word.find(':'), word.size());
        const std::string_view form = word.substr(0, colon);
        const std::string_view base = colon < word.size() ? word.substr(colon + 1) : form;
        // A form listed in several groups collects a reading from each, and the last group decides
        // `isAlways`.
        FunctionWord& known = function[std::string(form)];
        known.readings.push_back({words.role, words.cue, kUsual, std::string(base)});
        known.isAlways = words.isAlways;
      }
    }
    for (const std::string_view word : SplitWords(kPositiveWords)) sentiments[std::string(word)] = 1;
    for (const std::string_view word : SplitWords(kNegativeWords)) sentiments[std::string(word)] = -1;
    for (const std::string_view word : SplitWords(kNegations)) negations.emplace(word);
  }

  std::vector<Reading> Read(std::string_view word) const override {
    std::vector<Reading> readings = LookUp(word);
    for (Reading& reading : readings) {
      // Sentiment goes by the base form, so "loved" is found under "love". Negation below goes by
      // the word as written.
      const auto found = sentiments.find(reading.base);
      if (found != sentiments.end()) reading.sentiment = found->second;
      // In "It was boring" the word is an adjective, not a participle.
      const bool isDescription = reading.role == WordRole::Adjective && word.ends_with("ing");
      // Weights are logarithms, so 5 is much: an adjective that was never counted then passes a
      // verb counted 20 times, whose weight is about 4.4.
      if (isDescription && reading.base == word && found != sentiments.end()) reading.weight += 5;
      reading.negates = negations.contains(std::string(word));
    }
    return readings;
  }

  // Returns where the second word of a short form begins, or the length if there is none. "she'll"
  // gives 3, for "she" and "'ll".
  std::size_t SecondWord(std::string_view word) const override {
    const std::size_t apostrophe = word.rfind('\'');
    if (apostrophe == word.npos || apostrophe == 0) return word.size();
    const std::string_view end = word.substr(apostrophe);
    // The "n" belongs to the second word: "don't" gives 2, for "do" and "n't". A bare "n't" stays
    // whole, as its first part would be empty.
    if (end == "'t" && apostrophe > 1 && word[apostrophe - 1] == 'n') return apostrophe - 1;
    return std::ranges::count(kShortened, end) ? apostrophe : word.size();
  }

 private:
  // As much as a lemma counted 255 times, since log2(256) is 8.
  static constexpr float kUsual = 8;  // weight of a frequent word
  static constexpr std::array<std::string_view, 6> kShortened{"'s", "'ll", "'re", "'ve", "'d", "'m"};

  struct FunctionWord {
    std::vector<Reading> readings;
    bool isAlways = true;
  };

  void ReadIndex(const std::string& path, std::uint32_t part) {
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
      if (line.starts_with(' ')) continue;  // the licence
      const std::string_view lemma(line.data(), std::min(line.find(' '), line.size()));
      // Lemmas of several words are joined by underscores and left out, because words are looked
      // up one at a time.
      if (lemma.find('_') == lemma.npos) (void)lemmas.FindOrAdd({lemma, part});
    }
    // Keeps one count for each lemma number. New entries start at 0 and earlier ones keep their
    // values.
    counts.resize(lemmas.Size());
  }

  void ReadExceptions(const std::string& path, std::uint32_t part) {
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
      std::istringstream words(line);
      std::string form, base;
      // A line holds a form and then its base forms, so one form may get several entries.
      for (words >> form; words >> base;) exceptions[part].emplace(form, base);
    }
  }

  // Reads lines such as "certify%2:40:02:: 2 3". The last number is the frequency of the meaning.
  void ReadCounts(const std::string& path) {
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
      const std::size_t percent = line.find('%'), space = line.rfind(' ');
      if (percent == line.npos || space == line.npos || percent + 1 >= line.size()) continue;
      // In the example the digit 2 gives 1, the place of verbs in kOpen. Digits 3 and 5 both lead
      // to adjectives.
      const int type = line[percent + 1] - '1';
      // Adjectives have two types.
      const std::uint32_t part = type == 4 ? 2 : static_cast<std::uint32_t>(type);
      const std::uint32_t lemma = lemmas.Find({std::string_view(line).substr(0, percent), part});
      std::uint32_t count = 0;
      std::from_chars(line.data() + space + 1, line.data() + line.size(), count);
      // The frequencies of all meanings of a lemma are added up. Lemmas that ReadIndex left out
      // are skipped.
      if (lemma != TextKeys::kNone) counts[lemma] += count;
    }
  }

  // A lemma that was never counted weighs 0, one counted 3 times weighs 2.
  float WeightOf(std::uint32_t lemma) const { return std::log2(1 + static_cast<float>(counts[lemma])); }

  std::vector<Reading> LookUp(std::string_view word) const {
    std::vector<Reading> readings;
    if (const auto found = function.find(std::string(word)); found != function.end()) {
      readings = found->second.readings;
      // Other function words keep these readings and get those of the dictionary as well.
      if (found->second.isAlways) return readings;
    }
    for (std::uint32_t part = 0; part < kOpen.size(); ++part) AddReading(word, part, readings);
    if (readings.empty()) readings.push_back(Guess(word));
    return readings;
  }

  // Adds the reading for a part of speech, with the most frequent of the possible base forms.
  void AddReading(std::string_view word, std::uint32_t part, std::vector<Reading>& readings) const {
    std::uint32_t best = TextKeys::kNone;
    const auto consider = [&](std::string_view base) {
      const std::uint32_t lemma = lemmas.Find({base, part});
      // The forms of "be" are listed as function words.
      if (lemma == TextKeys::kNone || base.size() < 2 || base == "be") return;
      // Only a higher count replaces the best, so on a tie the word as written wins, being
      // considered first.
      if (best == TextKeys::kNone || counts[lemma] > counts[best]) best = lemma;
    };
    consider(word);
    const auto [begin, end] = exceptions[part].equal_range(std::string(word));
    for (auto each = begin; each != end; ++each) consider(each->second);
    // A listed irregular form is not cut by the rules, so "geese" leads to "goose" and nothing
    // else.
    if (begin == end) {
      for (const Ending& ending : kEndings) {
        if (ending.role != kOpen[part].role || !word.ends_with(ending.form)) continue;
        // Keeps "glass" from becoming "glas".
        if (ending.form == "s" && word.ends_with("ss")) continue;
        const std::string stem(word.substr(0, word.size() - ending.form.size()));
        consider(stem + std::string(ending.base));
        const std::size_t size = stem.size();  // as in "stopped"
        // "stopped" leaves "stopp", and "stop" is tried as well. The size limit protects short
        // stems such as "add" in "adding".
        if (ending.base.empty() && size > 3 && stem[size - 1] == stem[size - 2])
          consider(stem.substr(0, size - 1));
      }
    }
    if (best == TextKeys::kNone) return;
    const std::string_view base = lemmas[best].text;
    // A noun is plural if another base form won. "people" can be its own base and is named for
    // that reason.
    const bool isPlural = kOpen[part].cue == Cue::Noun && (base != word || word == "people");
    const Cue cue = isPlural ? Cue::Nouns : kOpen[part].cue;
    readings.push_back({kOpen[part].role, cue, WeightOf(best), std::string(base)});
  }

  // The reading of a word that no dictionary contains.
  static Reading Guess(std::string_view word) {
    if (word.ends_with("ly")) return {WordRole::Adverb, Cue::Adverb, 0, std::string(word)};
    return {WordRole::Noun, Cue::Noun, 0, std::string(word)};
  }

  TextKeys lemmas;  // the kind of a key is the part of speech
  std::vector<std::uint32_t> counts;
  std::array<std::unordered_multimap<std::string, std::string>, kOpen.size()> exceptions;
  std::unordered_map<std::string, FunctionWord> function;
  std::unordered_map<std::string, std::int8_t> sentiments;  // by base form
  std::unordered_set<std::string> negations;
};

}  // namespace

// The results are views into `text`, which must outlive them. Several spaces in a row give no
// empty words.
std::vector<std::string_view> SplitWords(std::string_view text) {
  std::vector<std::string_view> words;
  while (!text.empty()) {
    const std::size_t end = std::min(text.find(' '), text.size());
    if (end > 0) words.push_back(text.substr(0, end));
    // The last word has no space behind it, so the step is limited to what is left.
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return words;
}

// Each call reads all the files again, so callers should share the result.
std::shared_ptr<const Lexicon> LoadEnglish(const std::string& folder) {
  return std::make_shared<English>(folder);
}

std::vector<std::string_view> EnglishFunctionWords() {
  std::vector<std::string_view> all;
  for (const FunctionWords& words : kFunctionWords) {
    // Only the form before the colon is kept. A form that stands in several groups appears several
    // times.
    for (const std::string_view word : SplitWords(words.forms)) all.push_back(word.substr(0, word.find(':')));
  }
  return all;
}

}  // namespace zolt
