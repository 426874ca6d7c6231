// Splits texts into terms: words with their part of speech and base form and, if requested, named entities
// and noun groups.
//
//   TextKeys words;
//   TextParser parser(Language::English, lexicon, {}, words);
//   for (const std::uint32_t term : parser.Parse("She walked home.")) {
//     words[parser[term].base].text;  // she walk home
//   }
// Not thread-safe. The numbers of terms are valid for the parser's lifetime.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engines/texts/lexicon.h"
#include "engines/texts/tokens.h"
#include "groups/text_keys.h"

namespace zolt {

struct ParserOptions {
  bool hasNames = false;   // also return named entities as terms: names, dates, amounts of money, addresses
  bool hasGroups = false;  // also return noun groups: nouns with their adjectives
  bool hasSigns = false;   // return punctuation and numbers
};

class TextParser {
 public:
  // Longer words are ignored.
  static constexpr std::size_t kLongestTerm = 256;  // bytes

  struct Term {
    std::uint32_t text, base;  // in `words`; the key's kind is the role of entities and groups, otherwise 0
    WordRole role;
  };

  // Other code may also add words to `itsWords`.
  TextParser(Language itsLanguage, std::shared_ptr<const Lexicon> itsLexicon, const ParserOptions& itsOptions,
             TextKeys& itsWords);

  // Returns the terms of a text. Valid until the next call.
  std::span<const std::uint32_t> Parse(std::string_view utf8);
  // Probability that the sentiment of the last text is positive; 0.5 without any evidence.
  double PositiveProbability() const { return (1 + positive) / (2 + positive + negative); }

  std::uint32_t Size() const { return static_cast<std::uint32_t>(terms.size()); }
  Term operator[](std::uint32_t term) const { return {terms[term].form, terms[term].base, terms[term].role}; }

 private:
  // A word in one of its roles.
  struct Known {
    std::uint32_t form, base;
    float weight;
    WordRole role;
    Cue cue;
    std::uint8_t shape;  // see Shape
    std::int8_t sentiment;
    bool negates;
  };
  // The terms of a word form, one for each of its roles.
  struct Form {
    std::uint32_t first = 0, count = 0;  // of its terms
  };
  // A word, number or sign of the current sentence.
  struct SentenceToken {
    std::string_view text;  // as written
    TokenKind kind;
    std::uint32_t term;
  };

  std::string_view WithPlainApostrophes(std::string_view utf8);
  void TakeWord(const Token& token);
  bool EndsSentence(const Token& sign);
  bool BeginsSentence(std::string_view rest) const;
  void EndSentence();
  void FindForms();
  void Learn(std::uint32_t form, std::string_view text, TokenKind kind);
  std::uint32_t AddTerm(std::uint32_t form, const Reading& reading);
  void ChooseRoles();
  void CountSentiments();
  void AddNames();
  void AddGroups();
  void AddSpan(std::size_t begin, std::size_t end, WordRole role);
  std::size_t EndOfEntity(std::size_t begin, WordRole& role) const;

  const Language language;
  const std::shared_ptr<const Lexicon> lexicon;
  const ParserOptions options;
  Tokens tokens;
  TextKeys& words;
  std::vector<Form> readings;  // by word; count is 0 until the word occurs
  std::vector<Known> terms;

  std::string plain;  // copy of the text with replaced apostrophes, if needed
  std::vector<SentenceToken> sentence;
  std::vector<std::uint32_t> found;
  std::string lowerCase;          // the sentence in lower case
  std::vector<std::size_t> ends;  // of its words in `lowerCase`
  std::vector<TextKey> keys;
  std::vector<std::uint32_t> numbers;  // of the keys
  double positive = 0, negative = 0;
};

}  // namespace zolt
