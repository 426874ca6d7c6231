// Explains what is written as in other languages: texts that don't compile, and functions with other
// arguments.
#include <regex>
#include <span>

#include "row_language/checks/checks.h"
#include "row_language/checks/nearest_name.h"
#include "row_language/function_names.h"

namespace zolt::programs {
namespace {

// What to write instead of words and signs of other languages.
using Equivalent = std::pair<TextView, TextView>;
constexpr Equivalent kSigns[] = {{U"=", U"=="},   {U"<>", U"!="}, {U">=", U"=>"}, {U"<=", U"=<"},
                                 {U"and", U"&&"}, {U"**", U"^"},  {U"not", U"!"}};
// Explanations for other signs and words.
constexpr Equivalent kPhrases[] = {
    {U"To choose between values, write for example: if units > 5 then size = 'big'; else size = 'small';",
     U"? if case elif elseif elsif else"},
    {U"To change a value, write for example: total = total + 1", U"+= -= *= /= := set let update"},
    {U"Write only the condition behind --where.", U"where"},
    {U"To select a range, write for example: 18 <= age <= 64", U"between .. to"},
    {U"To search in a text, write for example: index(city, 'New') > 0, or = 1 for its beginning",
     U"like contains str starts ends"},
    {U"Write missing(price) to find missing values, and = for others.", U"is"},
    {U"Write ranges as 18 <= age <= 64, and comparisons as region = 'East'.", U":"},
    {U"Write lists as region in ('East' 'West'), and blocks of statements as do; ... end;", U"{ [ isin %i"},
    {U"Write lists as region in ('East' 'West'), \"and\" between conditions, and ; between changes.", U","},
    {U"Write 5% as 0.05, price + 5% as price * 1.05, and the remainder of a division as mod(a, b).", U"%"},
};
constexpr std::size_t kOfStatements = 3;  // that many explain how statements begin

constexpr TextView kSeparators = U"Write numbers without separators, and decimals with a point, unlike ";

// Equivalents of functions and unquoted values.
constexpr Equivalent kWords[] = {
    {U"mod(id, 10) < 7, which selects rows by the last digit of a number",
     U"rand random ranuni runif uniform"},
    {U"+ 0, which converts text to a number", U"cast float input to_number number"},
    {U"length", U"len strlen nchar"},
    {U"upper", U"ucase toupper uppercase"},
    {U"lower", U"lcase tolower lowercase"},
    {U"substr", U"substring mid right"},
    {U"index(text, part)", U"instr strpos find startswith contains"},
    {U"missing", U"isnull is_null isna isnan"},
    {U"sum(price, 0), which is 0 for missing numbers", U"coalesce nvl ifnull"},
    {U"if ... then ...; else ...", U"if iif ifelse"},
    {U"region in ('East' 'West')", U"isin"},
    {U"mean", U"avg average"},
    {U"int", U"trunc truncate"},
    {U"ceil", U"ceiling"},
    {U"log", U"ln"},
    {U"arsin", U"asin"},
    {U"max", U"greatest pmax"},
    {U"min", U"least pmin"},
    {U"trim", U"rtrim"},
    {U"left", U"strip ltrim"},
    {U"the result of 'zolt aggregate', such as COLUMN:median", U"median std var"},
    {U".", U"null na n/a nan none"},
    {U"1", U"true yes"},
    {U"0", U"false no"},
};

const Equivalent* Find(std::span<const Equivalent> all, TextView word) {
  const auto has = [&](const Equivalent& each) {
    return (U' ' + Text(each.second) + U' ').find(U' ' + FoldCase(word) + U' ') != Text::npos;
  };
  const auto found = std::ranges::find_if(all, has);
  return word.empty() || found == all.end() ? nullptr : &*found;
}
// The same for the word or the one or two signs at a token.
const Equivalent* Find(std::span<const Equivalent> all, TextView text, const Token& token) {
  const Equivalent* const both =
      token.kind == Token::Symbol ? Find(all, text.substr(token.position, 2)) : nullptr;
  return both || token.kind == Token::TextLiteral ? both : Find(all, token.text);
}

SourceText WithOwnSigns(SourceText source) {
  for (const auto& [own, foreign] : kSigns) {
    for (std::size_t at = 0; (at = source.text.find(foreign, at)) != Text::npos; at += own.size()) {
      if (foreign != U"^" || !TextView(source.text).substr(at).starts_with(U"^="))  // not equal
        source.text.replace(at, foreign.size(), U' ' + Text(own) + U' ');
    }
  }
  return source;
}

// price > mean(price), the mean of a single value. Objectives are summed over all rows anyway.
void CheckStatistic(const AnalyzedText& text, const Node& node) {
  // The parser adds a missing value to a single argument.
  const auto isAdded = [](const Node* value) {
    return value && IsMissingLiteral(*value) && value->position == Text::npos;
  };
  const Node& combined = node.opcode == Opcode::Divide ? *node.arguments[0] : node;  // mean() divides
  if (!text.IsWritten(node) || std::ranges::none_of(combined.arguments, isAdded)) return;
  throw Mistake(text.Whole(node),
                U" only sees one row. Instead, write the result of 'zolt aggregate TABLE COLUMN:",
                FoldCase(Lexer(text.Whole(node)).Spelling()), U"'.");
}

// round(price, 2), which gives multiples of 2
void CheckDecimals(const AnalyzedText& text, const Node& node) {
  constexpr Equivalent kUnits[] = {{U"100", U"-2"}, {U"10", U"-1"},   {U"1.0", U"0"},   {U"0.1", U"1"},
                                   {U"0.01", U"2"}, {U"0.001", U"3"}, {U"0.0001", U"4"}};
  const TextView written =
      Is(node, Opcode::Round) ? text.Whole(text.SourceOf(*node.arguments[1])) : TextView();
  if (const Equivalent* const unit = Find(kUnits, written))
    throw Mistake(U"round() needs the unit, not the number of decimals.", Instead(unit->first, written));
}

// substr(city, 0, 3) and substr(city, -3), which are empty
void CheckPosition(const AnalyzedText& text, const Node& node) {
  if (!Is(node, Opcode::Substring) || !text.IsWritten(node)) return;
  const Node& from = *node.arguments[1];
  if (!Is(from, Opcode::Negate) && !(from.kind == Node::Number && from.number == 0)) return;
  const Text value(text.Whole(*node.arguments[0]));
  throw Mistake(U"Positions begin at 1. For the last two characters, write for example: substr(", value,
                U", length(", value, U") - 1)");
}

// price < 3 || price > 9, where || joins 3 and `price`, since it has a higher precedence than comparisons
void CheckJoin(const AnalyzedText& text, const Node& node) {
  const auto isVariable = [](const Node& part) { return part.kind == Node::Variable; };
  const auto isForOr = [&](const auto& operands) {
    const auto& [joined, other] = operands;
    return joined && Is(*joined, Opcode::Join) && text.Written()[text.RangeOf(*joined).begin] != U'(' &&
           (joined->isShared || !HasPart(*joined, isVariable) || (other && !other->isText));
  };
  const auto& [first, second, third] = node.arguments;
  const bool joinsConditions = Is(node, Opcode::Join) && (IsTruth(*first) || IsTruth(*second)),
             isTest = IsComparison(node) || IsList(node);
  if (joinsConditions || (isTest && std::ranges::any_of(BothOrders(node), isForOr)))
    throw Mistake(U"\"||\" joins texts. Between conditions, write \"or\".");
}

// fee =+ 10, which sets it to 10
void CheckPlus(const AnalyzedText& text, const Node& target, const Node& value) {
  const auto [begin, end] = text.RangeOf(value);
  const TextView whole = text.Written().substr(0, end), name = text.Whole(target);
  if (begin == 0 || begin >= end || !whole.substr(begin - 1).starts_with(U"=+")) return;
  throw Mistake(U"=+ doesn't add.",
                Instead(Text(name) + U" = " + Text(name) + U' ' + Text(whole.substr(begin)),
                        whole.substr(text.RangeOf(target).begin)));
}

// min(amount, 1,000) and in (0,5 1,5), but not (100,200)
void CheckSeparators(const AnalyzedText& text) {
  constexpr std::size_t kMost = 1000;  // characters, since regular expressions need much stack
  static const std::regex kQuoted(R"('[^']*'|"[^"]*")"),
      kNumber(R"(\b(?:in|min|max|sum|mean) ?\((?=[^()]*[^() ] )[^()]*\b(\d\d?,\d{3}|\d+,\d+(?= +\d))\b)");
  const std::string written = std::regex_replace(ToUtf8(text.Written().substr(0, kMost)), kQuoted, "''");
  std::smatch found;
  if (std::regex_search(written, found, kNumber)) throw Mistake(kSeparators, FromAscii(found.str(1)));
}

// days to pay = paid - ordered, 'unit price' = 3, but not set price = 3
void CheckNewName(TextView statement) {
  Lexer lexer(statement);
  const Token first = lexer.Current();
  const bool isQuoted = first.kind == Token::TextLiteral;
  if (first.kind == Token::Symbol || Find(std::span(kPhrases).first(kOfStatements), first.text)) return;
  while (!isQuoted && (lexer.Peek().kind == Token::Name || lexer.Peek().Is("-"))) lexer.Next();
  if (!lexer.Peek().Is("=")) return;
  throw Mistake(U"Write this name as ",
                NameLiteral(isQuoted ? first.text : statement.substr(0, lexer.Current().end)), U".");
}

}  // namespace

TextView EquivalentName(TextView foreign) {
  const Equivalent* const found = Find(kWords, foreign);
  return found ? found->first : TextView();
}

void ExplainFailure(const AnalyzedText& text) {
  constexpr std::size_t kLongest = 5000;  // characters; longer texts have been generated
  const TextView written = text.Written();
  if (text.Compiles() || written.size() > kLongest) return;
  const Equivalent* sign = nullptr;
  for (Lexer lexer(written); lexer.Current().kind != Token::End; lexer.Next()) {
    if (lexer.Current().kind != Token::TextLiteral) CheckNameAt(text, lexer.Current().position);
    if (!sign) sign = Find(kSigns, written, lexer.Current());
  }
  if (sign) {
    const AnalyzedText own(WithOwnSigns(text.Source()));
    ExplainFailure(own);
    throw Mistake(sign->second, U" is unknown.",
                  own.Compiles() ? Instead(sign->first, sign->second) : Text());
  }
  const CompileError& failure = *text.Failure();
  if (failure.status == QJ_E_WHERE_UNKNOWN_NAME) {
    const Text name(Lexer(written.substr(failure.position)).Spelling()), own(EquivalentName(name)),
        near = own.empty() ? NearestName(name, FunctionNames()) : own;
    throw Mistake(U"There is no function ", name, U".",
                  near.empty() ? Text() : U" Did you mean " + near + U"?");
  }
  // At the word that fails, or beside it. Other errors are about its meaning.
  Token first, before;
  for (Lexer lexer(written); failure.message.find(U"expected") != Text::npos;
       first = before, before = lexer.Current(), lexer.Next()) {
    if (lexer.Current().end <= failure.position && lexer.Current().kind != Token::End) continue;
    if (failure.message.starts_with(U"expected \"=\"")) CheckNewName(written.substr(before.position));
    if (failure.message.starts_with(U"expected a name")) CheckNewName(written.substr(failure.position));
    if (before.kind == Token::Number && lexer.Current().Is(",") && lexer.Peek().kind == Token::Number)
      throw Mistake(kSeparators, written.substr(before.position, lexer.Peek().end - before.position));
    for (const Token& token : {lexer.Current(), lexer.Peek(), before}) {
      if (const Equivalent* const phrase = Find(kPhrases, written, token)) throw Mistake(phrase->first);
    }
    const auto isWord = [](const Token& each) {
      return each.kind == Token::Name && !each.Is("and") && !each.Is("or") && !each.Is("not");
    };
    const bool isValue = first.kind == Token::Symbol || (first.kind == Token::Name && !isWord(first));
    if (!isValue || !isWord(before) || !isWord(lexer.Current()) || text.Source().purpose != Purpose::Clause)
      return;
    while (isWord(lexer.Peek())) lexer.Next();
    const Token next = lexer.Peek();  // or lat flag = 1, (select max(price)), x = price mod 3
    if (next.Is("=") || next.Is("(") || ColumnAt(text, before.position)) return;
    const TextView words = written.substr(before.position, lexer.Current().end - before.position);
    throw Mistake(U"Put text in quotes.", Instead(QuoteWords(words), words));  // city = Los Angeles
  }
}

void CheckFunctions(const AnalyzedText& text) {
  CheckSeparators(text);
  for (const auto& [target, value] : text.Assignments()) CheckPlus(text, *target, *value);
  for (const Node& node : text.Nodes()) {
    if (text.Source().purpose != Purpose::Objective) CheckStatistic(text, node);
    CheckDecimals(text, node);
    CheckPosition(text, node);
    CheckJoin(text, node);
  }
}

}  // namespace zolt::programs
