#include "row_language/checks/foreign_syntax.h"

#include <algorithm>

#include "host/api/language.h"
#include "row_language/checks/constants.h"
#include "row_language/lexer.h"

namespace zolt::programs {
namespace {

// An operator of other languages that consists of one token or two adjacent ones.
struct ForeignSign {
  std::string_view first, second;
  TextView instead, explanation;
};
constexpr ForeignSign kSigns[] = {
    {"=", "=", U"=", U"Use \"=\" for equality: "},
    {"!", "=", U"~=", U"Use \"~=\" or \"<>\" for inequality: "},
    {"&", "&", U"and", U"Use \"and\": "},
    {"=", ">", U">=", U"Use \">=\": "},
    {"=", "<", U"<=", U"Use \"<=\": "},
    {"!", "", U"not ", U"Use \"not\": "},
    {"^", "", U"**", U"Use \"**\" for powers: "},
    {"||", "", U"or", U"\"||\" concatenates texts. Use \"or\": "},
};

// A phrase of other languages that follows a value, also with a `not` in it. In `words`, a question mark
// stands for a value, and a quote for one that begins with a text literal. In `instead`, #0 is the value
// before the phrase, and #1 and #2 are those in it.
struct ForeignPhrase {
  std::string_view words;
  TextView instead, explanation;
  std::string_view name{};  // if the phrase only follows this name, or a quote for a text literal
};
constexpr TextView kGap = U"To test for missing values, write: ", kPart = U"To search in a text, write: ",
                   kChange = U"Write the assignment as: ", kSpaces = U"To remove spaces, write: ";
constexpr ForeignPhrase kPhrases[] = {
    {"between ( ? , ? )", U"#1 <= #0 <= #2", kSelectRange},
    {"between ? and ?", U"#1 <= #0 <= #2", kSelectRange},
    {"in ( ? : ? )", U"#1 <= #0 <= #2", kSelectRange},
    {"in ?", U"index(#1, #0) > 0", kPart, "'"},
    {"is null", U"missing(#0)", kGap},
    {"is missing", U"missing(#0)", kGap},
    {"like ?", U"", kPart},  // see MatchPattern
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

// Reads a value with its calculations and calls, such as -2 * price or upper(city). Empty if there is none.
TextView ReadValue(TextView text, Lexer& lexer) {
  const std::size_t from = lexer.Current().position;
  bool isIncomplete = true;
  for (int depth = 0; lexer.Current().kind != Token::End; lexer.Next()) {
    const Token& token = lexer.Current();
    const bool opens = token.Is("("), joins = IsArithmetic(token),
               isOperand = isIncomplete && token.kind != Token::Symbol;
    if (depth == 0 && !opens && !joins && !isOperand) break;
    depth += opens - token.Is(")");
    isIncomplete = opens || joins;
  }
  return isIncomplete ? TextView() : text.substr(from, lexer.Passed() - from);
}

// like 'E%t' or 'E_st', but not 'unit_%', whose underscore is probably meant as such
bool HasInnerWildcard(TextView pattern) {
  if (!IsQuoted(pattern)) return false;
  if (pattern[1] == U'_' || pattern.find(U'%') == pattern.npos) return pattern.find(U'_') != pattern.npos;
  constexpr TextView kOutside = U"'\"%";
  return pattern.find(U'%', pattern.find_first_not_of(kOutside)) < pattern.find_last_not_of(kOutside);
}

// Replaces a value and the phrase behind it. The value begins at `begin` and ends with the current token.
std::optional<ForeignSyntax> ReplacePhrase(TextView text, std::size_t begin, Lexer lexer,
                                           const ForeignPhrase& phrase) {
  std::vector<Text> values{Text(text.substr(begin, lexer.Current().end - begin))};
  if (values.front().find(U'\n') != Text::npos) return {};  // only the last line is shown
  bool isNegated = false;
  lexer.Next();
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

std::optional<ForeignSyntax> FindPhrase(TextView text, std::size_t begin, const Lexer& last) {
  if (IsKeyword(last.Current())) return {};
  for (const ForeignPhrase& phrase : kPhrases) {
    const bool isText = last.Current().kind == Token::TextLiteral, isCall = !phrase.name.empty();
    if (isCall && !(phrase.name == "'" ? isText : last.Current().Is(phrase.name))) continue;
    const std::optional<ForeignSyntax> found =
        ReplacePhrase(text, isCall ? last.Current().position : begin, last, phrase);
    if (found) return found;
  }
  return {};
}

// Tells where the value begins that ends with a token: `price` in price * units between 5 and 9.
class ValueBegin {
 public:
  std::size_t Pass(const Token& token) {
    const bool opens = IsAmong(token, {"(", "[", "{"}), closes = IsAmong(token, {")", "]", "}"});
    if (closes && begins.size() > 1) begins.pop_back();
    if (isNext || (token.kind != Token::Symbol && !isJoined)) begins.back() = token.position;
    const std::size_t begin = begins.back();
    if (opens) begins.push_back(token.end);
    isJoined = IsArithmetic(token);
    isNext = opens || IsKeyword(token) || (token.kind == Token::Symbol && !closes && !isJoined);
    return begin;
  }

 private:
  std::vector<std::size_t> begins{0};  // in each of the open parentheses
  bool isNext = true;                  // whether the next token begins a value
  bool isJoined = false;               // whether the next token continues a calculation
};

// Replaces {'a', 'b'}, ['a', 'b'] and %in% c('a', 'b').
ForeignSyntax ReplaceList(TextView text, std::size_t begin) {
  const std::size_t open = text.find_first_of(U"([{", begin),
                    end = std::min(text.find_first_of(U")]}", open), text.size() - 1);
  const TextView list = text.substr(open + 1, end - open - 1);
  // {East West} and {Los Angeles} may be one text or two.
  const bool hasQuotes = list.find_first_of(U"'\"") != list.npos,
             areWords =
                 TrimRight(list).find(U' ') != list.npos && list.find_first_of(U",0123456789") == list.npos;
  if (!hasQuotes && (areWords || list.find(U'/') != list.npos))
    return {U"Write lists in parentheses, texts in quotes, and numbers such as 0.02 instead of 2/100."};
  const TextView in = text[begin] == U'%' ? U"in (" : U"(";
  return {U"Use parentheses for lists: ", {{begin, end + 1, Text(in) + QuoteNames(list) + U')'}}};
}

std::optional<ForeignSyntax> FindSign(TextView text, const Token& before, const Token& sign,
                                      bool hasStatements) {
  const bool opens = IsAmong(sign, {"{", "["});
  if ((opens && before.Is("in")) || text.substr(sign.position).starts_with(U"%in% c("))
    return ReplaceList(text, sign.position);
  if (sign.Is("%")) return {{U"Write 5% as 0.05, and the remainder of a division as mod(a, b)."}};
  if (!opens) return {};
  const bool isElement = before.kind == Token::Name && !IsKeyword(before);  // of an array
  const bool isName =
      sign.Is("[") && text.substr(0, text.find(U']')).find_first_of(U"'\"=,", sign.end) == text.npos;
  if (isName && !isElement) {
    std::vector<Correction> names;
    for (std::size_t begin = sign.position, end; (end = text.find(U']', begin)) != text.npos;
         begin = std::min(text.find(U'[', end), text.size()))
      names.push_back({begin, end + 1, U'\'' + Text(text.substr(begin + 1, end - begin - 1)) + U"'n"});
    return {{U"Write column names without brackets: ", names}};
  }
  if (isElement || !hasStatements) return {};
  return {{U"Enclose a block of statements in \"do;\" and \"end;\"."}};
}

// Returns a part of a text with the corrections applied.
Text Corrected(TextView text, std::size_t at, std::size_t end, const std::vector<Correction>& corrections) {
  Text correct;
  for (const Correction& each : corrections) {
    if (each.begin < at || each.end > end) continue;
    correct.append(text.substr(at, each.begin - at)).append(each.text);
    at = each.end;
  }
  return correct.append(text.substr(at, end - at));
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
  const QJChar quote = pattern.front();
  if (quote != U'\'' && quote != U'"') return Text(value) + (isNegated ? U" ~= " : U" = ") + Text(pattern);
  const TextView inner = pattern.substr(1, pattern.size() - 2);
  const std::size_t begin = std::min(inner.find_first_not_of(kAny), inner.size()),
                    end = std::max(inner.find_last_not_of(kAny) + 1, begin);
  const Text part(inner.substr(begin, end - begin)), literal = quote + part + quote,
                                                     index = U"index(" + Text(value) + U", " + literal + U')';
  const TextView is = isNegated ? U" ~= " : U" = ";
  if (begin > 0 && end < inner.size()) return index + (isNegated ? U" = 0" : U" > 0");
  if (end < inner.size()) return index + Text(is) + U'1';
  return (begin > 0 ? LastCharacters(value, part.size()) : Text(value)) + Text(is) + literal;
}

Text LastCharacters(TextView value, std::size_t count) {
  const Text more = count > 1 ? U" - " + FromAscii(std::to_string(count - 1)) : Text();
  const Text written(value);  // shorter texts are kept whole
  return U"substr(" + written + U", max(length(" + written + U')' + more + U", 1))";
}

Text ApplyCorrections(TextView text, std::size_t place, const std::vector<Correction>& corrections) {
  Text statements(text);  // without the texts in quotes
  for (Lexer lexer(text); lexer.Current().kind != Token::End; lexer.Next()) {
    const Token& token = lexer.Current();
    const std::size_t size = token.end - token.position;
    if (token.kind != Token::Symbol) statements.replace(token.position, size, size, U'x');
  }
  const std::size_t before = TextView(statements).substr(0, place).rfind(U';');
  std::size_t at = before == text.npos ? 0 : before + 1;
  at = std::min(text.find_first_not_of(U" \n", at), place);
  const std::size_t end = std::min(statements.find(U';', place), text.size());
  return Text(TrimRight(Corrected(text, at, end, corrections)));
}

Text Corrected(TextView text, const std::vector<Correction>& corrections) {
  return Corrected(text, 0, text.size(), corrections);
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
  ForeignSyntax found;
  bool isForeign = joinsConditions;
  for (Lexer lexer(text); lexer.Current().kind != Token::End; lexer.Next()) {
    const Token token = lexer.Current(), next = lexer.Peek();
    const auto* const sign = std::ranges::find_if(kSigns, [&](const ForeignSign& each) {
      const bool isWhole = each.second.empty() || (next.Is(each.second) && next.position == token.end);
      return token.Is(each.first) && isWhole;
    });
    if (sign == std::end(kSigns)) continue;
    isForeign |= !token.Is("||");
    if (found.explanation.empty()) found.explanation = sign->explanation;
    if (!sign->second.empty()) lexer.Next();
    found.corrections.push_back(Replace(text, token.position, lexer.Current().end, sign->instead));
  }
  return isForeign ? std::optional(found) : std::nullopt;
}

std::optional<ForeignSyntax> FindForeignPhrase(TextView text, bool hasStatements) {
  Token before;
  ValueBegin values;
  for (Lexer lexer(text); lexer.Current().kind != Token::End; before = lexer.Current(), lexer.Next()) {
    const Token& token = lexer.Current();
    const std::size_t begin = values.Pass(token);
    const bool isEnd = token.kind != Token::Symbol || IsAmong(token, {")", "]", "}"});
    const std::optional<ForeignSyntax> found =
        isEnd ? FindPhrase(text, begin, lexer) : FindSign(text, before, token, hasStatements);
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
