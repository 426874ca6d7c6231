#include "row_language/mistakes.h"

#include <cmath>

#include "row_language/checks/checks.h"
#include "row_language/where.h"

namespace zolt {

using namespace programs;

Text programs::Instead(TextView better, TextView written) {
  if (written.find(U';') != written.npos) return {};  // of several statements
  return U" Write " + Text(better) + U" instead of " + Text(written) + U'.';
}

std::optional<bool> programs::FindTruth(const AnalyzedText& text, TextView clause) {
  std::shared_ptr<const WhereClause> compiled;
  const WhereText alone{clause, [](TextView) { return std::optional<ValueLocation>(); }};
  if (CompileWhere({alone}, {&text.Source().encoding}, compiled).Failed()) return {};
  return compiled->CreateProgram()->Evaluate(nullptr);
}

Text programs::ExplainSingleValue(TextView value) {
  return U"The condition is only \"" + Text(value) +
         U"\", without a comparison. Put all of it in quotes, because the shell takes < and > for itself: "
         U"--where 'units < 2'";
}

Text SourceText::OwnPrefix() const {
  Text prefix = U"__";
  const auto begins = [&](const KnownColumn& column) { return column.name.starts_with(prefix); };
  while (text.find(prefix) != Text::npos || std::ranges::any_of(columns, begins)) prefix += U'_';
  return prefix;
}

ParsedText::ParsedText(SourceText source)
    : analysis(std::make_shared<const AnalyzedText>(std::move(source))) {}
const SourceText& ParsedText::Source() const { return analysis->Source(); }

bool ParsedText::UsesAutomatic(TextView variable) const {
  const Symbol* const symbol = analysis->Parsed().symbols.Find(variable);
  return symbol && symbol->isAutomatic && !symbol->isInput;
}

std::optional<Text> ParsedText::FindMistake() const try {
  const AnalyzedText& text = *analysis;
  ExplainFailure(text);
  if (!text.Compiles()) return {};
  if (text.Dates().mistake) return text.Dates().mistake;
  for (const Symbol& symbol : text.Parsed().symbols.InOrder()) CheckName(text, symbol);
  if (!text.IsNew()) return {};
  CheckNumbersAsNames(text);
  CheckFunctions(text);
  CheckKinds(text);
  CheckLogic(text);
  return {};
} catch (const Mistake& mistake) {
  return mistake.sentence;
} catch (const CompileError&) {  // unterminated quotes or comments
  return {};
}

bool LooksLikeDate(double number) {
  constexpr int kEarliest = 1583, kLatest = 2100;
  const auto isYear = [](double year) { return year >= kEarliest && year <= kLatest; };
  if (isYear(number)) return true;
  if (number < 1e6) number = 100 * number + 1;  // the first day of a month
  const double year = std::floor(number / 10000), monthAndDay = number - year * 10000;
  const double month = std::floor(monthAndDay / 100), day = monthAndDay - month * 100;
  return isYear(year) && month >= 1 && month <= 12 && day >= 1 && day <= 31 && day == std::floor(day);
}

}  // namespace zolt
