#include "row_language/checks/foreign_syntax.h"

#include <algorithm>

#include "host/api/language.h"
#include "row_language/checks/constants.h"
#include "row_language/lexer.h"

namespace zolt::programs {
namespace {

// An operator of other languages, which the lexer may read as two.
struct ForeignSign {
  TextView sign, instead, explanation;
};
constexpr ForeignSign kSigns[] = {
    {U"==", U"=", U"Use \"=\" for equality: "},
    {U"!=", U"~=", U"Use \"~=\" or \"<>\" for inequality: "},
    {U"&&", U"and", U"Use \"and\": "},
    {U"=>", U">=", U"Use \">=\": "},
    {U"=<", U"<=", U"Use \"<=\": "},
    {U"!", U"not ", U"Use \"not\": "},
    {U"^", U"**", U"Use \"**\" for powers: "},
    {U"||", U"or", U"\"||\" concatenates texts. Use \"or\": "},
};

// A phrase of other languages that follows a value, also with a `not` in it. In `words`, a question mark
// stands for a value, a quote for one that begins with a text literal, and dots for a list. In
// `instead`, #0 is the value before the phrase, and #1 and #2 are those in it.
struct ForeignPhrase {
  std::string_view words;
  TextView instead, explanation;
  std::string_view name{};  // if the phrase only follows this name, or a quote for a text literal
};
constexpr TextView kGap = U"To test for missing values, write: ", kPart = U"To search in a text, write: ",
                   kList = U"Use parentheses for lists: ", kChange = U"Write the assignment as: ",
                   kSpaces = U"To remove spaces, write: ";
constexpr ForeignPhrase kPhrases[] = {
    {"between ( ? , ? )", U"#1 <= #0 <= #2", kSelectRange},
    {"between ? and ?", U"#1 <= #0 <= #2", kSelectRange},
    {"in ( ? : ? )", U"#1 <= #0 <= #2", kSelectRange},
    {"in { ... }", U"#0 in (#1)", kList},
    {"in [ ... ]", U"#0 in (#1)", kList},
    {"% in % c ( ... )", U"#0 in (#1)", kList},
    {"in ?", U"index(#1, #0) > 0", kPart, "'"},
    {"is null", U"missing(#0)", kGap},
    {"is missing", U"missing(#0)", kGap},
    {"like '", U"", kPart},  // see MatchPattern
    {". str . contains ( ? )", U"index(#0, #1) > 0", kPart},
    {"contains ?", U"index(#0, #1) > 0", kPart},
    {"+ = ?", U"#0 = #0 + #1", kChange},
    {"- = ?", U"#0 = #0 - (#1)", kChange},
    {"* = ?", U"#0 = #0 * (#1)", kChange},
    {"/ = ?", U"#0 = #0 / (#1)", kChange},
    {". na ( ? )", U"missing(#1)", kGap, "is"},
    {"( ? )", U"left(#1)", kSpaces, "ltrim"},
    {"( ? )", U"left(trim(#1))", kSpaces, "strip"},
    {"( ' , ? )", U"index(#2, #1)", kPart, "find"},
    {"( ? , ' )", U"index(#1, #2) > 0", kPart, "contains"},
    {"( ? , ' )", U"index(#1, #2) = 1", kPart, "startswith"},
};

constexpr TextView kByChance = U"mod(price * 100, 10) < 7, which selects rows by the last digit of a number",
                   kAsNumber = U"+ 0, which converts text to a number";

// Equivalents of functions and unquoted values.
constexpr std::pair<TextView, TextView> kWords[] = {
    {kByChance, U"rand random ranuni runif uniform"},
    {kAsNumber, U"cast float input to_number"},
    {U"length", U"len strlen nchar"},
    {U"upper", U"ucase toupper uppercase"},
    {U"lower", U"lcase tolower lowercase"},
    {U"substr", U"substring mid"},
    {U"index", U"instr strpos"},
    {U"index(text, part)", U"find"},
    {U"missing", U"isnull is_null isna isnan"},
    {U"mean", U"avg average"},
    {U"int", U"trunc truncate"},
    {U"ceil", U"ceiling"},
    {U"log", U"ln"},
    {U"arsin", U"asin"},
    {U"the result of 'zolt aggregate TABLE COLUMN:median'", U"median"},
    {U"the result of 'zolt aggregate TABLE COLUMN:std'", U"std"},
    {U"the result of 'zolt aggregate TABLE COLUMN:var'", U"var"},
    {U".", U"null na nan none"},
    {U"1", U"true"},
    {U"0", U"false"},
};

bool IsTypographicQuote(QJChar each) {
  return (0x2018 <= each && each <= 0x201F) || each == U'´' || each == U'«' || each == U'»';
}
bool IsArithmetic(const Token& token) { return IsAmong(token, {"+", "-", "*", "/", "**", "||"}); }

// Puts texts of a list in quotes that have none: East, Los Angeles
Text QuoteNames(TextView list) {
  Text quoted;
  std::size_t done = 0;
  bool isOpen = false;
  for (Lexer lexer(list); lexer.Current().kind != Token::End; lexer.Next()) {
    const Token& token = lexer.Current();
    if (token.kind != Token::Name) continue;
    const bool isNext = lexer.Peek().kind == Token::Name;
    quoted.append(list.substr(done, token.position - done)).append(isOpen ? U"" : U"'");
    quoted.append(WithoutTypographicQuotes(token.text)).append(isNext ? U"" : U"'");
    isOpen = isNext;
    done = token.end;
  }
  return quoted.append(list.substr(done));
}

// Reads a value with its calculations and calls, such as -2 * price or upper(city), and advances to the token
// behind it. Empty if there is none.
TextView ReadValue(TextView text, Lexer& lexer) {
  const std::size_t from = lexer.Current().position;
  Lexer next = lexer;
  bool isIncomplete = true;
  for (int depth = 0; next.Current().kind != Token::End;) {
    const Token token = next.Current();
    const bool opens = IsAmong(token, {"(", "[", "{"}), joins = IsArithmetic(token),
               isOperand = isIncomplete && token.kind != Token::Symbol;
    if (depth == 0 && !opens && !joins && !isOperand) break;
    depth += opens - IsAmong(token, {")", "]", "}"});
    isIncomplete = opens || joins;
    next.Next();
    if (depth == 0 && !isIncomplete) lexer = next;
  }
  return text.substr(from, std::max(lexer.Passed(), from) - from);
}

// like 'E%t' or 'E_st', but not 'unit_%', whose underscore is probably meant as such
bool HasInnerWildcard(TextView pattern) {
  if (pattern.size() > 1 && pattern[1] == U'_') return true;
  constexpr TextView kOutside = U"'\"%";
  const TextView inner = pattern.substr(0, pattern.find_last_not_of(kOutside) + 1);
  return pattern.find(U'%') == pattern.npos
             ? inner.find(U'_') != inner.npos
             : inner.find(U'%', inner.find_first_not_of(kOutside)) != inner.npos;
}

// Replaces a value that begins at `begin`, and the phrase behind it, which begins with the current token.
std::optional<ForeignSyntax> ReplacePhrase(TextView text, std::size_t begin, Lexer lexer,
                                           const ForeignPhrase& phrase) {
  std::vector<Text> values{Text(text.substr(begin, lexer.Passed() - begin))};
  bool isNegated = false;
  for (std::string_view rest = phrase.words; !rest.empty();) {
    const std::string_view word = rest.substr(0, rest.find(' '));
    rest.remove_prefix(std::min(word.size() + 1, rest.size()));
    if (lexer.Current().Is("not")) isNegated = true, lexer.Next();
    if (word == "?" || word == "'") {
      const bool fits = word == "?" || lexer.Current().kind == Token::TextLiteral;
      const TextView value = fits ? ReadValue(text, lexer) : TextView();
      if (value.empty()) return {};
      const bool isText = phrase.explanation == kPart && std::ranges::all_of(value, IsAsciiDigit);
      values.push_back(isText ? U"'" + Text(value) + U"'" : Text(value));  // contains 004
    } else if (word == "...") {
      const std::size_t from = lexer.Current().position;
      while (!lexer.Current().Is(rest) && lexer.Current().kind != Token::End) lexer.Next();
      const TextView list = text.substr(from, lexer.Current().position - from);
      if (list.find(U'/') != list.npos && list.find_first_of(U"'\"") == list.npos)
        return {{U"Write lists in parentheses, texts in quotes, and numbers such as 0.02 instead of 2/100."}};
      values.push_back(QuoteNames(list));
    } else {
      if (!lexer.Current().Is(word) && !(word == "." && lexer.Spelling() == U".")) return {};
      lexer.Next();
    }
  }
  Text instead;
  if (phrase.instead.empty()) {
    if (HasInnerWildcard(values[1]))
      return {
          {U"To search for parts of a text, write for example: index(city, 'New') = 1 and index(city, "
           U"'York') > 0"}};
    instead = MatchPattern(values[0], values[1], isNegated);
  } else {
    for (std::size_t i = 0; i < phrase.instead.size(); ++i)
      instead += phrase.instead[i] == U'#' ? values[phrase.instead[++i] - U'0'] : Text(1, phrase.instead[i]);
    if (isNegated) instead = instead.ends_with(U')') ? U"not " + instead : U"not (" + instead + U')';
  }
  return {{Text(phrase.explanation), {{begin, lexer.Passed(), instead}}}};
}

// Replaces a phrase behind the value or name that begins with the current token.
std::optional<ForeignSyntax> FindPhrase(TextView text, const Lexer& first) {
  const Token& token = first.Current();
  Lexer name = first, value = first;
  name.Next();
  if (IsKeyword(token) || ReadValue(text, value).empty()) return {};
  for (const ForeignPhrase& phrase : kPhrases) {
    const bool isText = token.kind == Token::TextLiteral, isCall = !phrase.name.empty();
    if (isCall && !(phrase.name == "'" ? isText : token.Is(phrase.name))) continue;
    const std::optional<ForeignSyntax> found =
        ReplacePhrase(text, token.position, isCall ? name : value, phrase);
    if (found) return found;
  }
  return {};
}

std::optional<ForeignSyntax> FindSign(TextView text, const Token& before, const Token& sign,
                                      bool hasStatements) {
  const bool opens = IsAmong(sign, {"{", "["});
  if (sign.Is("%")) return {{U"Write 5% as 0.05, and the remainder of a division as mod(a, b)."}};
  if (!opens) return {};
  const bool isElement = before.kind == Token::Name && !IsKeyword(before);  // of an array
  const std::size_t end = std::min(text.find(U']', sign.end), text.size());
  const TextView name = text.substr(sign.end, end - sign.end);
  if (sign.Is("[") && !isElement && name.find_first_of(U"'\"=,") == name.npos)
    return {
        {U"Write column names without brackets: ", {{sign.position, end + 1, U'\'' + Text(name) + U"'n"}}}};
  if (isElement || !hasStatements) return {};
  return {{U"Enclose a block of statements in \"do;\" and \"end;\"."}};
}

}  // namespace

TextView WithoutTypographicQuotes(TextView words) {
  while (!words.empty() && IsTypographicQuote(words.front())) words.remove_prefix(1);
  while (!words.empty() && IsTypographicQuote(words.back())) words.remove_suffix(1);
  return words;
}

Text Fill(TextView calculation, TextView value) {
  Text filled;
  for (const QJChar each : calculation) filled.append(each == U'#' ? value : TextView(&each, 1));
  return filled;
}

Text MatchPattern(TextView value, TextView pattern, bool isNegated) {
  constexpr TextView kAny = U"%*";
  const TextView inner = WithoutQuotes(pattern);
  const std::size_t begin = std::min(inner.find_first_not_of(kAny), inner.size()),
                    end = std::max(inner.find_last_not_of(kAny) + 1, begin);
  const Text part(inner.substr(begin, end - begin)), literal = pattern.front() + part + pattern.front(),
                                                     index = U"index(" + Text(value) + U", " + literal + U')',
                                                     is = isNegated ? U" ~= " : U" = ";
  if (end == inner.size())
    return (begin > 0 ? LastCharacters(value, part.size()) : Text(value)) + is + literal;
  return index + (begin == 0 ? is + U'1' : isNegated ? U" = 0" : U" > 0");
}

Text LastCharacters(TextView value, std::size_t count) {
  const Text more = count > 1 ? U" - " + FromAscii(std::to_string(count - 1)) : Text();
  const Text written(value);  // shorter texts are kept whole
  return U"substr(" + written + U", max(length(" + written + U')' + more + U", 1))";
}

Text ApplyCorrections(TextView text, std::size_t place, const std::vector<Correction>& corrections) {
  std::size_t begin = 0, end = text.size();
  for (Lexer lexer(text); lexer.Current().kind != Token::End && end == text.size(); lexer.Next()) {
    if (lexer.Current().Is(";")) (lexer.Current().position < place ? begin : end) = lexer.Current().position;
  }
  begin = std::min(text.find_first_not_of(U"; \n", begin), place);
  return Text(TrimRight(Corrected(text, corrections, begin, end)));
}

Text Corrected(TextView text, const std::vector<Correction>& corrections, std::size_t begin,
               std::size_t end) {
  Text correct;
  for (const Correction& each : corrections) {
    if (each.begin < begin || each.end > end) continue;
    correct.append(text.substr(begin, each.begin - begin)).append(each.text);
    begin = each.end;
  }
  return correct.append(text.substr(begin, end - begin));
}

Correction Replace(TextView text, std::size_t begin, std::size_t end, TextView word) {
  const bool isWord = IsAsciiLetter(word.front());
  const bool touches = isWord && begin > 0 && text[begin - 1] != U' ';
  const bool isTouched = isWord && end < text.size() && text[end] != U' ' && !word.ends_with(U' ');
  return {begin, end, (touches ? U" " : U"") + Text(word) + (isTouched ? U" " : U"")};
}

bool IsAmong(const Token& token, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](std::string_view word) { return token.Is(word); });
}
bool IsKeyword(const Token& token) { return IsAmong(token, {"and", "or", "not", "if", "then", "else"}); }

std::optional<ForeignSyntax> FindForeignOperators(TextView text, bool joinsConditions) {
  ForeignSyntax foreign;
  bool isForeign = joinsConditions;
  for (Lexer lexer(text); lexer.Current().kind != Token::End; lexer.Next()) {
    const Token token = lexer.Current();
    const auto* const found = std::ranges::find_if(kSigns, [&](const ForeignSign& each) {
      const bool isWhole = token.end <= token.position + each.sign.size();
      return isWhole && text.substr(token.position).starts_with(each.sign);
    });
    if (found == std::end(kSigns)) continue;
    const std::size_t end = token.position + found->sign.size();
    if (token.end < end) lexer.Next();
    isForeign |= !token.Is("||");
    if (foreign.explanation.empty()) foreign.explanation = found->explanation;
    foreign.corrections.push_back(Replace(text, token.position, end, found->instead));
  }
  return isForeign ? std::optional(foreign) : std::nullopt;
}

std::optional<ForeignSyntax> FindForeignPhrase(TextView text, bool hasStatements) {
  Token before;
  for (Lexer lexer(text); lexer.Current().kind != Token::End; before = lexer.Current(), lexer.Next()) {
    std::optional<ForeignSyntax> found = FindPhrase(text, lexer);
    if (!found) found = FindSign(text, before, lexer.Current(), hasStatements);
    if (found) return found;
  }
  return {};
}

TextView EquivalentName(TextView foreign) {
  const Text word = U' ' + FoldCase(foreign) + U' ';
  const auto has = [&](const auto& words) {
    return (U' ' + Text(words.second) + U' ').find(word) != Text::npos;
  };
  const auto* const found = std::ranges::find_if(kWords, has);
  return found == std::end(kWords) ? TextView() : found->first;
}

}  // namespace zolt::programs
