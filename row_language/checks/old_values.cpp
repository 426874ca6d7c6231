// Analyses formulas that use values from before they run, those of other rows or of a computed column that
// they replace, and formulas that may leave their column without a value.
#include <algorithm>
#include <vector>

#include "row_language/checks/checks.h"

namespace zolt {
namespace {

using namespace programs;

// Whether a program may use the value that a variable has before the program assigns one: by reading it, or
// by leaving it there as a result.
bool MayUseEarlier(const Program& program, const Symbol& variable, bool isResult) {
  const std::vector<Statement>& statements = program.statements;
  std::vector<std::size_t> places(static_cast<std::size_t>(program.labelCount));  // of the labels
  for (std::size_t i = 0; i < statements.size(); ++i) {
    if (statements[i].kind == Statement::Bind) places[static_cast<std::size_t>(statements[i].label)] = i;
  }
  const auto reads = [&](const Node* value) {
    return value && HasPart(*value, [&](const Node& part) {
             return part.symbol == &variable ||
                    (part.array && std::ranges::count(part.array->members, &variable) > 0);
           });
  };
  // Follows all paths from the beginning to the first assignment.
  std::vector<bool> isDone(statements.size());
  for (std::vector<std::size_t> open{0}; !open.empty();) {
    const std::size_t place = open.back();
    open.pop_back();
    if (place == statements.size() && isResult) return true;
    if (place == statements.size() || isDone[place]) continue;
    isDone[place] = true;
    const Statement& statement = statements[place];
    const Node* const target = statement.target;
    if (reads(statement.value) || (target && std::ranges::any_of(target->arguments, reads))) return true;
    if (target && target->symbol == &variable) continue;
    if (isResult && statement.kind == Statement::Delete) return true;
    if (statement.kind != Statement::Jump) open.push_back(place + 1);
    if (statement.label != kNone) open.push_back(places[static_cast<std::size_t>(statement.label)]);
  }
  return false;
}

}  // namespace

bool MayLeaveUnset(const SourceText& program, TextView variable) {
  const AnalyzedText analysis(program);
  const Symbol* const symbol = analysis.Compiles() ? analysis.Parsed().symbols.Find(variable) : nullptr;
  return symbol && !symbol->isText && !symbol->isRetained && MayUseEarlier(analysis.Parsed(), *symbol, true);
}

bool UsesOtherRows(const SourceText& program, TextView result) {
  const AnalyzedText analysis(program);
  const Symbol* const value = analysis.Parsed().symbols.Find(result);
  const auto isFromOthers = [&](const Symbol& symbol) {
    const bool mayBeKept = symbol.isRetained && symbol.isAssigned;
    return symbol.isAutomatic || (mayBeKept && MayUseEarlier(analysis.Parsed(), symbol, &symbol == value));
  };
  return analysis.Compiles() && std::ranges::any_of(analysis.Parsed().symbols.InOrder(), isFromOthers);
}

OldValues FindUseOfOldValues(const SourceText& formula, const KnownColumn& old) {
  const AnalyzedText alone(formula);
  if (!alone.Compiles()) return OldValues::Unknown;
  const Symbol* const result = alone.Parsed().symbols.Find(old.name);
  if (!result || result->isRetained || !MayUseEarlier(alone.Parsed(), *result, false))
    return OldValues::Unused;
  SourceText withOld = formula;
  withOld.columns.push_back(old);
  const AnalyzedText analysis(std::move(withOld));
  const Symbol* const column = analysis.Parsed().symbols.Find(old.name);
  const auto converts = [&](const Statement& each) {
    return each.kind == Statement::Assign && each.target->symbol == column &&
           each.value->isText != old.isText && !IsMissingLiteral(*each.value);
  };
  const bool isConverted = analysis.Compiles() && std::ranges::any_of(analysis.Statements(), converts);
  return isConverted ? OldValues::Converted : OldValues::Used;
}

bool CanFollow(const SourceText& formula, const SourceText& old, TextView column) {
  const AnalyzedText first(old), second(formula);
  if (!first.Compiles() || !second.Compiles()) return false;
  const std::vector<Statement>& statements = first.Parsed().statements;
  const auto endsEarly = [&](const Statement& each) {
    return each.kind == Statement::Delete ||
           (each.kind == Statement::Jump && each.label == statements.back().label);
  };
  const Symbol* const value = first.Parsed().symbols.Find(column);
  const auto isShared = [&](const Symbol& each) {
    return each.isAssigned && &each != value && second.Parsed().symbols.Find(each.name);
  };
  return !(value && value->isRetained) && std::ranges::none_of(statements, endsEarly) &&
         std::ranges::none_of(first.Parsed().symbols.InOrder(), isShared);
}

}  // namespace zolt
