// What a word can be, by the dictionaries of its language.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engines/texts/roles.h"

namespace zolt {

// What a word tells of the next one.
enum class Cue : std::uint8_t {
  Nothing,
  Determiner,  // or whose it is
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
  Nouns,  // several
};

// A part that the word can play.
struct Reading {
  WordRole role = WordRole::None;
  Cue cue = Cue::Nothing;
  float weight = 0;  // the logarithm of how often
  std::string base;
  std::int8_t praise = 0;    // -1 for blame
  bool turnsPraise = false;  // of the words behind it, as "not" does
};

// Serves any number of threads.
class Lexicon {
 public:
  virtual ~Lexicon() = default;
  // Of a word in small letters; at least one.
  virtual std::vector<Reading> Read(std::string_view word) const = 0;
  // Where a second word begins that is written together with the first one, as in "don't"; or the end.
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
// English for any other name; case doesn't matter.
Language FindLanguage(std::string_view name);
std::vector<std::string> LanguageNames();
const char* CodeOf(Language language);  // such as "en"

struct DictionaryFolders {
  std::string english = "/usr/share/wordnet", others = "/usr/share/hunspell";
};

// Without dictionaries each word is its own base form and has no role.
std::shared_ptr<const Lexicon> LoadLexicon(Language language, const DictionaryFolders& folders);

// Words that say little alone, such as "the" and "was". They are their own base forms, but for English.
std::vector<std::string_view> FunctionWordsOf(Language language);

}  // namespace zolt
