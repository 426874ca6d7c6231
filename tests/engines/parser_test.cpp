// Tokenization, part-of-speech tagging and lemmatization.
#include "engines/texts/parser.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <random>

namespace zolt {
namespace {

using testing::ElementsAre;

// Feeds the text to an English tokenizer and copies each token's text. Begin sets the text, then
// Next fills the token until it returns false.
std::vector<std::string> TokensOf(std::string_view text) {
  std::vector<std::string> texts;
  Tokens tokens("en");
  tokens.Begin(text);
  for (Token token; tokens.Next(token);) texts.emplace_back(token.text);
  return texts;
}

// Plain texts are tokenized without ICU, with the same result.
TEST(Tokens, AreTheSameForPlainTexts) {
  constexpr std::string_view kCharacters = "aB3.,;:'_-@ \t!$";
  // The fixed seed gives the same 3000 texts in every run, so a text printed by a failure can be
  // reproduced.
  std::mt19937 random(1);
  for (int i = 0; i < 3000; ++i) {
    std::string text;
    while (text.size() < 12) text += kCharacters[random() % kCharacters.size()];
    // The added non-ASCII letter keeps the text from being plain, so this call takes the other
    // path. The space before it makes the letter a token of its own, which pop_back then removes.
    std::vector<std::string> others = TokensOf(text + " \u00e9");
    others.pop_back();
    ASSERT_EQ(TokensOf(text), others) << text;
  }
}

// Returns tokens such as "walked>walk/Verb".
std::vector<std::string> Parse(std::string_view text, const ParserOptions& options = {},
                               Language language = Language::English) {
  // Terms hold numbers of keys in this table instead of strings, so both the text and the base
  // form are looked up here.
  TextKeys words;
  TextParser parser(language, LoadLexicon(language, {}), options, words);
  std::vector<std::string> found;
  for (const std::uint32_t number : parser.Parse(text)) {
    const TextParser::Term term = parser[number];
    std::string& word = found.emplace_back(words[term.text].text);
    // The base form is shown only where it differs: "fall/Verb" is its own base form,
    // "saw>see/Verb" isn't. A role with an empty name leaves just the slash, as in "homme/".
    if (term.base != term.text) (word += '>') += words[term.base].text;
    (word += '/') += kRoleNames[static_cast<std::size_t>(term.role)];
  }
  return found;
}

// The same spelling needs different base forms: "leaves" is a noun after "the" but a verb after
// "She". Punctuation yields no terms, and "weren't" yields two.
TEST(TextParser, FindsBaseFormsByContext) {
  EXPECT_THAT(Parse("He saw the leaves fall."),
              ElementsAre("he/Pron", "saw>see/Verb", "the/Det", "leaves>leaf/Noun", "fall/Verb"));
  EXPECT_THAT(Parse("She leaves. The saws weren't theirs."),
              ElementsAre("she/Pron", "leaves>leave/Verb", "the/Det", "saws>saw/Noun", "were>be/Aux",
                          "n't>not/Part", "theirs/Pron"));
  EXPECT_THAT(Parse("Ladies carried boxes to both cities."),
              ElementsAre("ladies>lady/Noun", "carried>carry/Verb", "boxes>box/Noun", "to/Part", "both/Det",
                          "cities>city/Noun"));
}

TEST(TextParser, DistinguishesHomographsByContext) {
  // Each sentence is paired with one term that must occur somewhere in its result; other terms
  // aren't checked. The last two differ in the period: a new sentence starts after "Inc.", but
  // "St. James" belongs together, so "bark" changes its role.
  const std::pair<const char*, const char*> cases[] = {
      {"The children's shoes.", "'s/Part"},
      {"The children think it's good.", "'s>be/Aux"},
      {"He'd gone home.", "'d>have/Aux"},
      {"He'd go home.", "'d>would/Aux"},
      {"She found the office files.", "files>file/Noun"},
      {"She files the letters.", "files>file/Verb"},
      {"They say that the car stopped.", "that/Pron"},
      {"That car stopped.", "that/Det"},
      {"The film was boring.", "boring/Adj"},
      {"He works for Stone Inc. The dogs bark.", "bark/Verb"},
      {"He works for the St. James dogs bark.", "bark/Noun"},
  };
  for (const auto& [text, word] : cases) EXPECT_THAT(Parse(text), testing::Contains(word)) << text;
}

// Besides giving equal results, the typographic apostrophe is stored as the ASCII one, as the
// expected "l'" shows.
TEST(TextParser, TreatsBothApostrophesAlike) {
  EXPECT_EQ(Parse("The dog\u2019s owners don\u2019t care\u2019"), Parse("The dog's owners don't care'"));
  EXPECT_THAT(Parse("L\u2019homme", {}, Language::French), ElementsAre("l'/", "homme/"));
}

TEST(TextParser, FindsNamesAndGroups) {
  const std::vector<std::string> names = Parse(
      "Yesterday Mary Smith paid $500 to mary@example.com. On 12 May 2020 the old red cars left New York.",
      {.hasNames = true, .hasGroups = true});
  // Single words are returned too, so only a superset is required. In a group, just the last noun
  // is reduced, and the article isn't part of it.
  EXPECT_THAT(names, testing::IsSupersetOf({"mary@example.com/ADDRESS", "$500/CURRENCY", "12 May 2020/DATE",
                                            "New York/NAME", "old red cars>old red car/NOUN_GROUP"}));
}

TEST(TextParser, DetectsSentiment) {
  TextKeys words;
  TextParser parser(Language::English, LoadLexicon(Language::English, {}), {}, words);
  // The probability belongs to the text parsed last, so Parse must run first even though its terms
  // are ignored. One parser serves all texts, so nothing may carry over from one to the next.
  const auto sentiment = [&](std::string_view text) {
    (void)parser.Parse(text);
    return parser.PositiveProbability();
  };
  EXPECT_GT(sentiment("A great film with wonderful actors."), 0.5);
  EXPECT_LT(sentiment("It wasn't good."), 0.5);
  EXPECT_LT(sentiment("It wasn\u2019t good."), 0.5);
  EXPECT_LT(sentiment("The worst service ever, and rude staff."), 0.5);
  // Without any sign of an opinion, and for an empty text, the result must be exactly neutral.
  EXPECT_EQ(sentiment("The film has two parts."), 0.5);
  EXPECT_EQ(sentiment(""), 0.5);
}

// Without a dictionary, words aren't lemmatized.
TEST(TextParser, TokenizesOtherLanguages) {
  // Words are still converted to lower case, as "VU" shows. The Japanese text has no spaces and
  // must nevertheless be split into three words.
  EXPECT_THAT(Parse("L'homme d\u00e9j\u00e0 VU", {}, Language::French),
              ElementsAre("l'/", "homme/", "d\u00e9j\u00e0/", "vu/"));
  EXPECT_THAT(Parse("\u6771\u4eac\u306b\u884c\u304f", {}, Language::Japanese),
              ElementsAre("\u6771\u4eac/", "\u306b/", "\u884c\u304f/"));
}

TEST(TextParser, ConvertsTurkishToLowerCase) {
  EXPECT_EQ(Parse("IŞIK ışık İyi iyi.", {}, Language::Turkish),
            Parse("ışık ışık iyi iyi.", {}, Language::Turkish));
}

TEST(TextParser, TakesBaseFormsFromSpellingDictionaries) {
  // The process number keeps test processes that run at the same time from sharing a directory.
  const std::string path = testing::TempDir() + "parser_" + std::to_string(getpid());
  std::filesystem::create_directories(path);
  // Each suffix rule names what to strip, with 0 for nothing, and what to add: N makes "Kinder"
  // from "Kind", while E strips "en" and makes "such" from "suchen". Both streams are temporary
  // objects, so the files are closed before the lexicon is loaded.
  std::ofstream(path + "/de_DE.aff")
      << "SET ISO8859-1\nSFX N Y 1\nSFX N 0 er .\nPFX U Y 1\nPFX U 0 un .\nPFX V Y 1\nPFX V 0 ver .\n"
         "SFX E Y 1\nSFX E en 0 en\nSFX W Y 1\nSFX W 0 en .\n";
  // The first line is the number of entries. The byte F6 is ö in the encoding that the .aff file
  // declares, so words must be converted before they can match UTF-8 text.
  std::ofstream(path + "/de_DE.dic")
      << "8\nKind/N\nsch\xF6n/N\nm\xF6glich/U\nsuchen/EV\nVersuch\nversuchen/E\nWar/W\nwarten\n";
  TextKeys words;
  TextParser parser(Language::German, LoadLexicon(Language::German, {.others = path}), {}, words);
  // "Versuch" could also be derived from "versuchen", but its own entry wins. "waren" matches the
  // plural of "War" only if case is ignored, and "unbekannt" isn't in the dictionary, so both stay
  // as they are.
  const std::pair<const char*, const char*> cases[] = {{"Kinder", "kind"},
                                                       {"sch\u00f6ner", "sch\u00f6n"},
                                                       // A negation isn't reduced to its stem.
                                                       {"such", "suchen"},
                                                       {"unm\u00f6glich", "unm\u00f6glich"},
                                                       {"Versuch", "versuch"},
                                                       {"waren", "waren"},  // not a plural
                                                       {"unbekannt", "unbekannt"}};
  for (const auto& [word, base] : cases) {
    const std::span<const std::uint32_t> found = parser.Parse(word);
    // Stops before found[0] is read if a word gave no term.
    ASSERT_EQ(found.size(), 1u) << word;
    EXPECT_EQ(words[parser[found[0]].base].text, base) << word;
  }
  std::filesystem::remove_all(path);
}

// The word of 16 MiB must vanish as a whole, neither cut nor split, and the word after it must
// still be found.
TEST(TextParser, SkipsOverlongWords) {
  EXPECT_THAT(Parse(std::string(1 << 24, 'a') + " cat"), ElementsAre("cat/Noun"));
}

}  // namespace
}  // namespace zolt
