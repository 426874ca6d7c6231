// Lexicons: the possible roles and base forms of words in a language.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engines/texts/roles.h"

namespace zolt {

// The context that a word creates for the next one. The parser scores the readings of that by it.
enum class Cue : std::uint8_t {
  Nothing,
  Determiner,  // or possessive
  Subject,
  Being,
  Having,
  Modal,
  To,
  Preposition,
  Adjective,
  Noun,
  Verb,
  Adverb,
  Nouns,  // plural
};

// A possible role of a word, with its base form.
struct Reading {
  WordRole role = WordRole::None;
  Cue cue = Cue::Nothing;
  float weight = 0;  // logarithm of the frequency
  std::string base;
  std::int8_t sentiment = 0;  // 1: positive, -1: negative
  bool negates = false;       // inverts the sentiment of the words after it, such as "not"
};

// The words of a language. Thread-safe.
class Lexicon {
 public:
  virtual ~Lexicon() = default;
  // Returns the readings of a lower-case word, at least one.
  virtual std::vector<Reading> Read(std::string_view word) const = 0;
  // Returns where the second part of a contraction such as "don't" begins, or the end of the word.
  virtual std::size_t SecondWord(std::string_view word) const { return word.size(); }
};

enum class Language : std::uint8_t {
  English,
  German,
  Dutch,
  Finnish,
  French,
  Italian,
  Portuguese,
  Spanish,
  Chinese,
  Japanese,
  Korean,
  Russian,
  Turkish,
  Danish,
};
// Returns English for unknown names. Ignores case.
Language FindLanguage(std::string_view name);
std::vector<std::string> LanguageNames();
const char* CodeOf(Language language);  // such as "en"

// Folders with the dictionaries of English and of all other languages.
struct DictionaryFolders {
  std::string english = "/usr/share/wordnet", others = "/usr/share/hunspell";
};

// Without dictionaries each word is its own base form and has no role.
std::shared_ptr<const Lexicon> LoadLexicon(Language language, const DictionaryFolders& folders);

// Function words such as "the" and "was". Except in English, they are their own base forms.
std::vector<std::string_view> FunctionWordsOf(Language language);

}  // namespace zolt
