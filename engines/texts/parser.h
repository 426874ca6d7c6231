// Takes texts apart into terms: words with their part in the sentence and their base form and, if they are
// wanted, names and groups of words.
//
//   TextKeys words;
//   TextParser parser(Language::English, lexicon, {}, words);
//   for (const std::uint32_t term : parser.Parse("She walked home.")) {
//     words[parser[term].base].text;  // she walk home
//   }
//
// Serves one thread. A term keeps its number as long as the parser lives.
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
  bool hasNames = false;   // also as one term: names, dates, amounts of money, addresses
  bool hasGroups = false;  // the same for nouns with what describes them
  bool hasSigns = false;   // signs and numbers
};

class TextParser {
 public:
  // Longer words are none.
  static constexpr std::size_t kLongestTerm = 256;  // bytes

  struct Term {
    std::uint32_t text, base;  // among the words, whose kind is the role of names and groups
    WordRole role;
  };

  // Others may add words, too.
  TextParser(Language itsLanguage, std::shared_ptr<const Lexicon> itsLexicon, const ParserOptions& itsOptions,
             TextKeys& itsWords);

  // Valid until the next call.
  std::span<const std::uint32_t> Parse(std::string_view utf8);
  // How sure it is that the last text praises: 0.5 when nothing tells.
  double Praise() const { return (1 + praise) / (2 + praise + blame); }

  std::uint32_t Size() const { return static_cast<std::uint32_t>(terms.size()); }
  Term operator[](std::uint32_t term) const { return {terms[term].form, terms[term].base, terms[term].role}; }

 private:
  // A form in one of its parts.
  struct Known {
    std::uint32_t form, base;
    float weight;
    WordRole role;
    Cue cue;
    std::uint8_t shape;  // see Context
    std::int8_t praise;
    bool turnsPraise;
  };
  struct Form {
    std::uint32_t first = 0, count = 0;  // of its terms
  };
  struct Place {
    std::string_view text;  // as it is written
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
  void TellPraise();
  void AddNames();
  void AddGroups();
  void AddSpan(std::size_t begin, std::size_t end, WordRole role);
  std::size_t EndOfEntity(std::size_t begin, WordRole& role) const;

  const Language language;
  const std::shared_ptr<const Lexicon> lexicon;
  const ParserOptions options;
  Tokens tokens;
  TextKeys& words;
  std::vector<Form> readings;  // by word; none until it is met
  std::vector<Known> terms;

  std::string plain;  // the text, where it isn't the caller's
  std::vector<Place> sentence;
  std::vector<std::uint32_t> found;
  std::string small;              // the sentence in small letters
  std::vector<std::size_t> ends;  // of its words there
  std::vector<TextKey> keys;
  std::vector<std::uint32_t> numbers;  // of the keys
  double praise = 0, blame = 0;
};

}  // namespace zolt
