/*
 * Cuts a text into sentences, picks for each word the reading that best fits the word before it,
 * and returns the numbers of the chosen terms. Parse gathers tokens in `sentence` until a closing
 * sign or the length limit leads to EndSentence, which looks up the forms, chooses readings and
 * appends to `found`, with names and noun groups after the words if requested. `readings` and
 * `terms` outlive a text, so a form is learned once and its term numbers stay the same in later
 * calls. Sentence tokens are views into the current text, and their addresses tell whether two of
 * them touch.
 */
#include "engines/texts/parser.h"

#include <algorithm>
#include <array>

#include "host/api/interruption.h"
#include "host/api/language.h"

namespace zolt {
namespace {

constexpr std::size_t kLongestSentence = 512;  // in words; longer ones are split

// Classes of word forms, to score the roles of a word by the word before it.
enum Shape : std::uint8_t { kNoun, kVerb, kVerbWithS, kParticiple, kAdjective, kAdverb, kAuxiliary, kOther };

// A verb is classed by its spelling: with the base "walk", "walk" is kVerb, "walks" is kVerbWithS,
// and both "walked" and "walking" are kParticiple. The result is a column of kAfter, and
// EndOfEntity relies on the open word classes being numbered below kAuxiliary, so the order of
// Shape matters in both places.
Shape ShapeOf(WordRole role, std::string_view form, std::string_view base) {
  switch (role) {
    case WordRole::Noun: return kNoun;
    case WordRole::Adjective: return kAdjective;
    case WordRole::Adverb: return kAdverb;
    case WordRole::Verb: return form == base ? kVerb : form.ends_with('s') ? kVerbWithS : kParticiple;
    case WordRole::Auxiliary: return kAuxiliary;
    default: return kOther;
  }
}

// Log-odds of a shape after a cue.
constexpr float kAfter[13][8] = {
    // noun, verb, verb with s, participle, adjective, adverb, auxiliary, other
    {0, 1, -3, -1, 0, 0, 0, 0},     // nothing: a sentence may begin
    {5, -6, -6, -6, 2, -2, -5, 0},  // determiner
    {-5, 5, 5, 4, -2, 1, 5, 0},     // subject
    {-1, -6, -6, 4, 2, 0, 0, 0},    // being
    {0, -2, -5, 5, -2, 0, 0, 0},    // having
    {-5, 6, -6, -3, -3, 1, 0, 0},   // modal
    {-2, 4, -6, -3, -1, -1, 0, 0},  // to
    {3, -4, -4, 1, 1, -1, -5, 0},   // preposition
    {4, -4, -4, -2, 0, -2, -5, 0},  // adjective
    {0, -2, 3, 2, -1, 1, -1, 0},    // noun
    {1, -4, -4, 0, 1, 2, -5, 0},    // verb
    {-1, 1, 1, 2, 2, 0, 1, 0},      // adverb
    {-1, 2, -3, 2, -1, 1, -1, 0},   // nouns
};

// In lower case and without the period, because EndsSentence compares them with the lower-cased
// word before the period.
constexpr std::string_view kShortened[] = {
    "mr", "mrs", "ms",     "dr",  "prof", "gen",  "capt", "lt",  "gov", "sen", "rev",  "st",  "jr",  "sr",
    "vs", "etc", "inc",    "ltd", "co",   "corp", "dept", "no",  "nos", "fig", "figs", "vol", "pp",  "p",
    "cf", "al",  "approx", "ca",  "jan",  "feb",  "mar",  "apr", "aug", "sep", "sept", "oct", "nov", "dec"};
// Compared with lower-cased word forms, so these must be in lower case too.
constexpr std::string_view kMonths[] = {"january",   "february", "march",    "april",
                                        "may",       "june",     "july",     "august",
                                        "september", "october",  "november", "december"};
constexpr std::string_view kCurrencySigns[] = {"$", "€", "£", "¥"};
constexpr std::string_view kCurrencies[] = {"dollar", "dollars", "euro", "euros",
                                            "pounds", "usd",     "eur",  "gbp"};

template <typename List>
bool Has(const List& list, std::string_view text) {
  return std::ranges::find(list, text) != std::end(list);
}

// Tests ASCII only: a word that begins with "É" doesn't count as capitalized, neither for names
// nor for the beginning of a sentence.
bool IsCapital(char letter) { return letter >= 'A' && letter <= 'Z'; }

// Recognizes abbreviations such as U.S or e.g, which a period completes.
bool IsDotted(std::string_view word) {
  if (word.size() < 3) return false;
  for (std::size_t i = 0; i < word.size(); ++i) {
    if (i % 2 == 0 ? !IsAsciiLetter(static_cast<unsigned char>(word[i])) : word[i] != '.') return false;
  }
  // With an even length, the word would already end in a period; callers pass it without the last
  // one.
  return word.size() % 2 == 1;
}

// In Turkish, "ı" and "i" have different capital letters.
void AddWithTurkishLetters(std::string_view text, std::string& to) {
  // Takes more than one byte in UTF-8, so it is matched as a string. The other letters are copied
  // byte by byte, which keeps longer sequences intact.
  constexpr std::string_view kWithPoint = "İ";
  while (!text.empty()) {
    const bool isWithPoint = text.starts_with(kWithPoint);
    isWithPoint ? to += 'i' : text[0] == 'I' ? to += "ı" : to += text[0];
    text.remove_prefix(isWithPoint ? kWithPoint.size() : 1);
  }
}

std::string ToLowerCase(std::string_view text) {
  std::string lowerCase(text);
  LowerCaseText(lowerCase, kUtf8);
  return lowerCase;
}

}  // namespace

// `tokens` is initialized from the member `language`, which therefore has to be declared before
// it. The parser keeps a reference to `itsWords`, which must outlive it.
TextParser::TextParser(Language itsLanguage, std::shared_ptr<const Lexicon> itsLexicon,
                       const ParserOptions& itsOptions, TextKeys& itsWords)
    : language(itsLanguage),
      lexicon(std::move(itsLexicon)),
      options(itsOptions),
      tokens(CodeOf(language)),
      words(itsWords) {}

std::span<const std::uint32_t> TextParser::Parse(std::string_view utf8) {
  found.clear();
  sentence.clear();
  positive = negative = 0;
  // The tokens point into the caller's text or into `plain`, so neither may change until the last
  // EndSentence below.
  tokens.Begin(WithPlainApostrophes(utf8));
  for (Token token; tokens.Next(token);) {
    if (token.text.size() > kLongestTerm) continue;
    if (token.kind == TokenKind::Word) {
      TakeWord(token);
    } else if (token.kind == TokenKind::Number || !EndsSentence(token)) {
      // Signs within a sentence are kept even without hasSigns: ChooseRoles needs them as clause
      // boundaries and EndOfEntity for dates and amounts. EndSentence leaves them out of the
      // result.
      sentence.push_back({token.text, token.kind, TextKeys::kNone});
    }
    // TakeWord may add two tokens at once, so a sentence can exceed the limit by one.
    if (sentence.size() >= kLongestSentence) EndSentence();
  }
  // The last sentence may lack a closing sign. If nothing is left, this adds no terms.
  EndSentence();
  return found;
}

// Lexicons contain "don't" with an ASCII apostrophe; typographically correct texts have U+2019.
std::string_view TextParser::WithPlainApostrophes(std::string_view utf8) {
  constexpr std::string_view kCurved = "\u2019";
  std::size_t at = utf8.find(kCurved);
  // Most work is avoided here: without a curved apostrophe, the text is used in place and not
  // copied.
  if (at == utf8.npos) return utf8;
  plain.clear();
  for (; at != utf8.npos; at = utf8.find(kCurved)) {
    (plain += utf8.substr(0, at)) += '\'';
    utf8.remove_prefix(at + kCurved.size());
  }
  return plain += utf8;
}

void TextParser::TakeWord(const Token& token) {
  if (token.text.find('\'') == token.text.npos) {
    sentence.push_back({token.text, token.kind, TextKeys::kNone});
    return;
  }
  // SecondWord gives the offset at which a contraction is split; an offset at or beyond the end
  // leaves the word whole. Both parts remain views of adjoining bytes, so AddSpan joins them again
  // without a space.
  const std::size_t second = lexicon->SecondWord(ToLowerCase(token.text));
  sentence.push_back({token.text.substr(0, second), token.kind, TextKeys::kNone});
  if (second < token.text.size())
    sentence.push_back({token.text.substr(second), token.kind, TextKeys::kNone});
}

// Returns true if the sign has been dealt with, false if Parse should store it. True doesn't imply
// that the sentence ended: the period after "etc" is absorbed, and the sentence goes on unless
// BeginsSentence finds a new one.
bool TextParser::EndsSentence(const Token& sign) {
  const bool isPoint = sign.text == ".";
  if (!isPoint && sign.text != "!" && sign.text != "?" && sign.text != "。" && sign.text != "！" &&
      sign.text != "？") {
    return false;
  }
  if (isPoint && !sentence.empty()) {
    SentenceToken& last = sentence.back();
    // Compares addresses: the period must follow the word without a space to belong to it.
    const bool isBeside = last.text.data() + last.text.size() == sign.text.data();
    const bool isDotted = isBeside && IsDotted(last.text);
    const bool isInitial = last.text.size() == 1 && IsCapital(last.text[0]);
    // Extends the view by the adjoining period, so that "U.S" becomes the term "U.S."; this is why
    // isDotted requires isBeside.
    if (isDotted) last.text = {last.text.data(), last.text.size() + 1};
    // A single capital letter counts as an initial, as in "J. Smith", except "I", which can be the
    // last word of a sentence.
    const bool isShortened =
        isDotted || (isInitial ? last.text != "I" : Has(kShortened, ToLowerCase(last.text)));
    if (isBeside && isShortened) {  // the period belongs to the word
      if (BeginsSentence(tokens.Rest())) EndSentence();
      return true;
    }
  }
  if (options.hasSigns) sentence.push_back({sign.text, sign.kind, TextKeys::kNone});
  EndSentence();
  return true;
}

// Decides whether a sentence begins after the period of an abbreviation. Names are capitalized anywhere,
// words such as "the" only at the beginning.
bool TextParser::BeginsSentence(std::string_view rest) const {
  // Skips blanks, opening quotes and parentheses. The minimum covers a rest without any other
  // character, where the search returns npos.
  rest.remove_prefix(std::min(rest.find_first_not_of(" \t\r\n\"'("), rest.size()));
  if (rest.empty() || !IsCapital(rest[0])) return false;
  const auto* const end = std::ranges::find_if_not(
      rest, [](char each) { return IsAsciiLetter(static_cast<unsigned char>(each)); });
  // Only the first reading decides, and Read must return at least one. The comparison below
  // depends on the order of WordRole, in which the roles after Adjective are taken as signs of a
  // new sentence.
  const WordRole role = lexicon->Read(ToLowerCase({rest.begin(), end})).front().role;
  return role > WordRole::Adjective;
}

void TextParser::EndSentence() {
  CheckInterruption();  // a text may be long
  // The order matters: FindForms sets a provisional term for each token, ChooseRoles replaces it
  // by the best reading, and the steps after that use the chosen one.
  FindForms();
  ChooseRoles();
  for (const SentenceToken& place : sentence) {
    if (place.kind == TokenKind::Word || options.hasSigns) found.push_back(place.term);
  }
  CountSentiments();
  if (options.hasNames) AddNames();
  if (options.hasGroups) AddGroups();
  sentence.clear();
}

// Looks up all words of a sentence at once, because memory latency dominates.
void TextParser::FindForms() {
  lowerCase.clear();
  ends.clear();
  for (const SentenceToken& place : sentence) {
    language == Language::Turkish ? AddWithTurkishLetters(place.text, lowerCase)
                                  : (void)(lowerCase += place.text);
    // These offsets are taken before LowerCaseText changes the buffer, so they fit only if it
    // keeps the byte lengths.
    ends.push_back(lowerCase.size());
  }
  LowerCaseText(lowerCase, kUtf8);
  keys.clear();
  // The keys are views into `lowerCase` and are made only now, when it no longer grows. Kind 0
  // keeps plain words apart from entities and groups, whose kind is their role.
  for (std::size_t begin = 0; const std::size_t end : ends) {
    keys.push_back({std::string_view(lowerCase).substr(begin, end - begin), 0});
    begin = end;
  }
  numbers.resize(keys.size());
  words.FindMany(keys, numbers.data());
  for (std::size_t i = 0; i < keys.size(); ++i) {
    // A new word that occurs twice in the sentence is missing from `numbers` both times; FindOrAdd
    // adds it the first time and finds it the second time.
    const std::uint32_t form = numbers[i] != TextKeys::kNone ? numbers[i] : words.FindOrAdd(keys[i]);
    // Numbers can skip ahead, because base forms and other code add words too. The gaps get count
    // 0, which marks a form as not learned yet.
    if (form >= readings.size()) readings.resize(form + 1);
    if (readings[form].count == 0) Learn(form, keys[i].text, sentence[i].kind);
    sentence[i].term = readings[form].first;
  }
}

void TextParser::Learn(std::uint32_t form, std::string_view text, TokenKind kind) {
  std::vector<Reading> known;
  if (kind == TokenKind::Word) {
    known = lexicon->Read(text);
  } else {
    known.push_back(
        {kind == TokenKind::Number ? WordRole::Number : WordRole::Sign, Cue::Nothing, 0, std::string(text)});
  }
  // Set before the terms are added, since Size() is the number of the first one. With 40 terms and
  // two readings, the form gets first 40 and count 2, for terms 40 and 41. ChooseRoles relies on
  // them being successive and on at least one reading.
  readings[form] = {Size(), static_cast<std::uint32_t>(known.size())};
  for (const Reading& reading : known) (void)AddTerm(form, reading);
}

std::uint32_t TextParser::AddTerm(std::uint32_t form, const Reading& reading) {
  const Shape shape = ShapeOf(reading.role, words[form].text, reading.base);
  // The base gets the kind of its form, so the base of a noun group is itself a noun group key.
  const std::uint32_t base = words.FindOrAdd({reading.base, words[form].kind});
  terms.push_back(
      {form, base, reading.weight, reading.role, reading.cue, shape, reading.sentiment, reading.negates});
  return Size() - 1;
}

// Greedy, from left to right: scores each reading by the word before it.
void TextParser::ChooseRoles() {
  Cue before = Cue::Nothing;
  bool hasVerb = false;  // in the current clause
  for (std::size_t i = 0; i < sentence.size(); ++i) {
    const Form& form = readings[terms[sentence[i].term].form];
    if (form.count > 1) {
      const bool hasNext = i + 1 < sentence.size() && sentence[i + 1].kind == TokenKind::Word;
      // The next word hasn't been decided yet, so this is its first reading. Without a next word,
      // the index i merely keeps the access in range, and hasNext disables the conditions below.
      const Known& next = terms[sentence[hasNext ? i + 1 : i].term];
      const bool isBeforeNoun = hasNext && next.shape == kNoun;
      const bool isBeforeOther = hasNext && (next.cue == Cue::Determiner || next.cue == Cue::Subject);
      const bool isBeforeParticiple =
          hasNext && (next.shape == kParticiple || (next.cue == Cue::Being && next.form != next.base));
      float best = -1000;
      for (std::uint32_t term = form.first; term < form.first + form.count; ++term) {
        const Known& known = terms[term];
        // With equal weights, a noun scores 5 and a verb -6 after a determiner, but -5 and 6 after
        // a modal. Rows follow the order of Cue, columns that of Shape.
        float score = known.weight + kAfter[static_cast<std::size_t>(before)][known.shape];
        if (known.shape == kAdjective && isBeforeNoun) score += 2;
        const bool isBehindNoun = before == Cue::Noun || before == Cue::Nouns;
        if (known.cue == Cue::Subject && isBehindNoun) score += 1;            // "the car that stopped"
        if (known.role == WordRole::Determiner && isBeforeOther) score -= 3;  // "say that the car stopped"
        if (known.cue == Cue::Having) score += isBeforeParticiple ? 2 : -2;   // "he'd gone", "he'd go"
        const bool isVerb = known.shape == kVerb || known.shape == kVerbWithS;
        // In the example, "files" after "office" scores 3 as a verb with s and 0 as a noun; the
        // deduction leaves -2, so the noun wins if the weights are equal.
        if (isVerb && isBehindNoun && hasVerb) score -= 5;  // "she found the office files"
        // On a tie, the earlier reading stays.
        if (score <= best) continue;
        best = score;
        sentence[i].term = term;
      }
    }
    const Known& chosen = terms[sentence[i].term];
    const bool isNewClause =
        chosen.role == WordRole::Conjunction || chosen.role == WordRole::Sign || chosen.cue == Cue::Subject;
    // A conjunction, sign or subject opens a clause that may have a verb of its own, so the
    // deduction above no longer applies.
    hasVerb =
        !isNewClause && (hasVerb || chosen.role == WordRole::Verb || chosen.role == WordRole::Auxiliary);
    // Adverbs between auxiliary and verb don't change the context: "doesn't often walk" is like "does walk".
    const bool isBetween =
        chosen.role == WordRole::Adverb && before != Cue::Determiner && before != Cue::Nothing;
    if (!isBetween) before = chosen.cue;
  }
}

void TextParser::CountSentiments() {
  constexpr std::size_t kReach = 3;  // number of words that a negation inverts
  std::size_t inverted = 0;
  for (const SentenceToken& place : sentence) {
    const Known& term = terms[place.term];
    // Takes the sign only, so strong and weak words count alike. A single positive word in a text
    // gives a probability of (1 + 1) / (2 + 1) = 2/3.
    const int feeling = inverted > 0 ? -term.sentiment : term.sentiment;
    positive += feeling > 0;
    negative += feeling < 0;
    if (inverted > 0) --inverted;
    // Set after the word itself is counted, so a negation doesn't invert itself. In "not a very
    // good", `inverted` is 3, 2 and 1 at the words after "not", so "good" is still inverted. A
    // second negation restarts the count instead of cancelling the first, and numbers and signs
    // use it up too.
    if (term.negates) inverted = kReach;
  }
}

void TextParser::AddSpan(std::size_t begin, std::size_t end, WordRole role) {
  std::string text, base;
  for (std::size_t i = begin; i < end; ++i) {
    // Puts a space only where the text had a gap, so a date written as 5/3/2020 stays in one
    // piece.
    const bool isApart =
        i > begin && sentence[i - 1].text.data() + sentence[i - 1].text.size() != sentence[i].text.data();
    const std::string_view word =
        IsEntity(role) ? sentence[i].text : words[terms[sentence[i].term].form].text;
    // Restarts from the text so far, so that only the last word of a group is replaced by its
    // base: "big cars" has the base "big car". Entities keep their spelling in both.
    base = text;
    if (isApart) (text += ' '), (base += ' ');
    text += word;
    base += i + 1 == end && !IsEntity(role) ? words[terms[sentence[i].term].base].text : word;
  }
  // A span that is too long is dropped, but its words are already in `found`.
  if (text.size() > kLongestTerm) return;
  const std::uint32_t form = words.FindOrAdd({text, static_cast<std::uint32_t>(role)});
  if (form >= readings.size()) readings.resize(form + 1);
  // An entity or group has exactly one reading, so later occurrences reuse its term.
  if (readings[form].count == 0) readings[form] = {AddTerm(form, {role, Cue::Nothing, 0, base}), 1};
  found.push_back(readings[form].first);
}

// Returns the end of the name, date, amount or address that begins at `begin`, or `begin` if there is none.
std::size_t TextParser::EndOfEntity(std::size_t begin, WordRole& role) const {
  const auto isNumber = [&](std::size_t i) {
    return i < sentence.size() && sentence[i].kind == TokenKind::Number;
  };
  // Compares the lower-cased form, so "May" and "may" both match. Like isNumber, it is false
  // beyond the end of the sentence, which permits looking ahead without further checks.
  const auto has = [&](std::size_t i, const auto& list) {
    return i < sentence.size() && Has(list, words[terms[sentence[i].term].form].text);
  };
  const std::string_view word = sentence[begin].text;
  // `role` is set before each group of tests and is meaningful only if the returned end is after
  // `begin`.
  role = WordRole::Address;
  if (word.find('@') != word.npos && word.find('.') != word.npos) return begin + 1;
  if (word.starts_with("www.")) return begin + 1;
  role = WordRole::Amount;
  if (has(begin, kCurrencySigns) && isNumber(begin + 1)) return begin + 2;
  if (isNumber(begin) && has(begin + 1, kCurrencies)) return begin + 2;
  role = WordRole::Date;
  if (has(begin, kMonths) && isNumber(begin + 1)) {
    // For "May 5, 2020" the comma is skipped and the end is begin + 4. If no number follows the
    // comma, the date ends after "May 5" and the comma stays outside.
    const std::size_t comma = begin + 2 < sentence.size() && sentence[begin + 2].text == "," ? 1 : 0;
    return isNumber(begin + 2 + comma) ? begin + 3 + comma : begin + 2;
  }
  if (isNumber(begin) && has(begin + 1, kMonths)) return isNumber(begin + 2) ? begin + 3 : begin + 2;
  if (isNumber(begin) && isNumber(begin + 2) && isNumber(begin + 4)) {
    // The number at begin + 4 proves that the signs between are in range. Both must be the same.
    const std::string_view sign = sentence[begin + 1].text;
    if ((sign == "/" || sign == "-") && sentence[begin + 3].text == sign) return begin + 5;
  }
  role = WordRole::Name;
  const auto isName = [&](std::size_t i) {
    if (i >= sentence.size() || sentence[i].kind != TokenKind::Word || !IsCapital(sentence[i].text[0]))
      return false;
    const Known& term = terms[sentence[i].term];
    // Excludes words such as determiners and prepositions even if capitalized, but admits words
    // without a known role, as many names are.
    return term.shape < kAuxiliary || term.role == WordRole::None;
  };
  std::size_t end = begin;
  while (isName(end)) ++end;
  // The first word of a sentence is always capitalized, and in German all nouns are.
  const bool isAlone = end == begin + 1;
  return isAlone && (begin == 0 || language == Language::German) ? begin : end;
}

void TextParser::AddNames() {
  // True for headlines, where capitals say little about names. AddNames then drops runs of four or
  // more words but keeps shorter ones.
  const bool isAllCapitals = std::ranges::none_of(sentence, [](const SentenceToken& place) {
    return place.kind == TokenKind::Word && !IsCapital(place.text[0]);
  });
  for (std::size_t i = 0; i < sentence.size();) {
    WordRole role;
    const std::size_t end = EndOfEntity(i, role);
    if (end > i && !(isAllCapitals && role == WordRole::Name && end - i > 3)) AddSpan(i, end, role);
    // Continues behind the entity, even a dropped one, so entities don't overlap; the minimum step
    // of one prevents an endless loop.
    i = std::max(end, i + 1);
  }
}

void TextParser::AddGroups() {
  constexpr std::size_t kLongest = 5;  // in words
  const auto shape = [&](std::size_t i) {
    // Numbers and signs count as kOther and thus end a group.
    return sentence[i].kind == TokenKind::Word ? terms[sentence[i].term].shape : std::uint8_t{kOther};
  };
  for (std::size_t begin = 0; begin < sentence.size();) {
    std::size_t end = begin, afterNoun = begin;
    for (; end < sentence.size() && end - begin < kLongest; ++end) {
      if (shape(end) == kNoun) {
        afterNoun = end + 1;
      } else if (shape(end) != kAdjective) {
        break;
      }
    }
    // Cuts off adjectives after the last noun and requires two words, since a single noun is
    // already a term. A run of seven nouns gives a group of five and one of two.
    if (afterNoun > begin + 1) AddSpan(begin, afterNoun, WordRole::NounGroup);
    begin = std::max(end, begin + 1);
  }
}

}  // namespace zolt
