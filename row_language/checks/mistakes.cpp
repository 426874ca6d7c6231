#include "row_language/mistakes.h"

#include <cmath>

#include "row_language/checks/checks.h"
#include "row_language/checks/nearest_name.h"
#include "row_language/function_names.h"

namespace zolt::programs {
namespace {

// All checks of texts that compile, in their order.
void CheckAll(const AnalyzedText& text) {
  using CheckNode = void (*)(const AnalyzedText&, const Node&);
  const auto checkNodes = [&](std::initializer_list<CheckNode> checks) {
    for (const Node& node : text.Nodes()) {
      for (const CheckNode check : checks) check(text, node);
    }
  };
  const auto checkAssignments = [&](void (*check)(const AnalyzedText&, const Statement&)) {
    for (const Statement& statement : text.Statements()) {
      if (statement.kind == Statement::Assign) check(text, statement);
    }
  };
  checkAssignments(CheckAmpersands);
  CheckTruths(text);
  CheckUnits(text);
  for (const Symbol& symbol : text.Parsed().symbols.InOrder()) CheckName(text, symbol);
  if (text.IsNew()) {
    checkNodes({CheckStatistic, CheckDecimals, CheckPosition, CheckJoinForOr});
    checkAssignments(CheckDeclaredLength);
    checkAssignments(CheckSeveralAssigned);
    checkNodes({CheckComparedTruth});
    CheckConditions(text);
    checkAssignments(CheckAssignedTruth);
    CheckTimes(text);
    CheckOperators(text);
    CheckConstants(text);
    CheckPercentages(text);
    CheckSwap(text);
  }
  checkNodes({CheckNamesInFunctions, CheckArgument, CheckCalculatedDate, CheckArithmetic, CheckDatesAsTexts,
              CheckKey, CheckComparison, CheckMembership});
  checkAssignments(CheckAssignment);
  if (text.IsNew()) CheckNumbers(text);
}

[[noreturn]] void RefuseFunction(TextView name) {
  const Text own(EquivalentName(name)), near = own.empty() ? NearestName(name, FunctionNames()) : own;
  throw LikelyMistake(U"There is no function ", name, U".",
                      near.empty() ? Text() : U" Did you mean " + near + U"?");
}

// Explains why a text doesn't compile, unless the compiler reports the error more precisely.
void ExplainFailure(const AnalyzedText& text) {
  for (Lexer lexer(text.Written()); lexer.Current().kind != Token::End; lexer.Next()) {
    const Token &token = lexer.Current(), next = lexer.Peek();
    const bool isOther = next.kind != Token::Name || IsAmong(next, {"and", "or", "then", "in"});
    if (token.kind == Token::Name || (!isOther && next.position == token.end))  // also 7a > 20
      CheckBareName(text, token.position);
    if (token.kind == Token::TextLiteral && !isOther)  // 'unit price' between 2 and 3
      CheckNameInQuotes(text, token.text, token.position);
  }
  if (const auto foreign = FindForeignOperators(text.Written())) RefuseForeign(text, *foreign);
  CheckThousands(text);
  CheckWhere(text);
  const bool hasStatements = text.Source().purpose != Purpose::Clause;
  if (const auto foreign = FindForeignPhrase(text.Written(), hasStatements)) RefuseForeign(text, *foreign);
  const std::optional<CompileError>& failure = text.Failure();
  if (failure && failure->status == QJ_E_WHERE_UNKNOWN_NAME)
    RefuseFunction(Lexer(text.Written().substr(failure->position)).Spelling());
  CheckBareWords(text);
  if (failure) CheckNewName(text, *failure);
}

void Check(const AnalyzedText& text) { text.Compiles() ? CheckAll(text) : ExplainFailure(text); }

}  // namespace

bool CheckCorrected(const AnalyzedText& text, const std::vector<Correction>& corrections) {
  const AnalyzedText corrected(text, Corrected(text.Written(), corrections));
  constexpr std::size_t kLongest = 2000;  // longer texts have been generated, maybe with hundreds of mistakes
  if (text.Written().size() <= kLongest) Check(corrected);
  return corrected.Compiles();
}

void RefuseForeign(const AnalyzedText& text, const ForeignSyntax& foreign) {
  if (foreign.corrections.empty()) throw LikelyMistake(foreign.explanation);
  CheckCorrected(text, foreign.corrections);
  const Text advice = text.WithAll(foreign.corrections);
  throw LikelyMistake(foreign.explanation,
                      foreign.explanation == kSelectRange ? WithWholeDays(text, advice) : advice);
}

}  // namespace zolt::programs

namespace zolt {

using namespace programs;

Text SourceText::OwnPrefix() const {
  Text prefix = U"__";
  const auto isUsed = [&] {
    return text.find(prefix) != Text::npos || std::ranges::any_of(columns, [&](const KnownColumn& column) {
             return column.name.starts_with(prefix);
           });
  };
  for (int i = 1; isUsed(); ++i) prefix = U"__" + FromAscii(std::to_string(i)) + U'_';
  return prefix;
}

ParsedText::ParsedText(SourceText source)
    : analysis(std::make_shared<const AnalyzedText>(std::move(source))) {}
const SourceText& ParsedText::Source() const { return analysis->Source(); }

bool ParsedText::UsesAutomatic(TextView variable) const {
  const Symbol* const symbol = analysis->Parsed().symbols.Find(variable);
  return symbol && symbol->isAutomatic && !symbol->isInput;
}

std::optional<Text> ParsedText::FindMistake() const {
  try {
    Check(*analysis);
  } catch (LikelyMistake& mistake) {
    return std::move(mistake.sentence);
  } catch (const CompileError&) {  // unterminated quotes or comments
  }
  return {};
}

bool LooksLikeDate(double number) {
  const auto isYear = [](double year) { return year >= kEarliestYear && year <= kLatestYear; };
  if (isYear(number)) return true;
  if (number < 1e6) number = 100 * number + 1;  // the first day of a month
  const double year = std::floor(number / 10000), monthAndDay = number - year * 10000;
  const double month = std::floor(monthAndDay / 100), day = monthAndDay - month * 100;
  return isYear(year) && month >= 1 && month <= 12 && day >= 1 && day <= 31 && day == std::floor(day);
}

bool IsSingleValue(TextView clause) {
  const bool hasComment = clause.find(U"/*") != clause.npos,
             isOneWord = !hasComment && clause.find_first_of(U" \n()[:<>=~&|'\"") == clause.npos;
  if (isOneWord) return !clause.empty();
  try {
    const Lexer lexer(clause);
    const Token::Kind kind = lexer.Current().kind;
    const bool isValue = kind == Token::Name || kind == Token::QuotedName || kind == Token::Number;
    return isValue && lexer.Peek().kind == Token::End;
  } catch (const CompileError&) {
    return false;
  }
}

}  // namespace zolt
