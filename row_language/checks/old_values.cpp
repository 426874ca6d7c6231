// Analyses formulas that use values from before they run, those of other rows or of a computed column that
// they replace, and formulas that may leave their column without a value.
#include "row_language/checks/checks.h"

namespace zolt {
namespace {

using namespace programs;

// Whether a program may use the value that a variable has before the program assigns one: by reading it, or
// by leaving it there as a result.
bool MayUseEarlier(const Program& program, const Symbol& variable, bool isResult) {
  const auto reads = [&](const Node* value) {
    return value && HasPart(*value, [&](const Node& part) {
             return part.symbol == &variable ||
                    (part.array && std::ranges::count(part.array->members, &variable) > 0);
           });
  };
  // Labels that a path from the beginning reaches before it assigns a value.
  std::vector<bool> reached(static_cast<std::size_t>(program.labelCount));
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    bool isUnset = true;
    for (const Statement& each : program.statements) {
      const auto label = static_cast<std::size_t>(each.label);
      isUnset |= each.kind == Statement::Bind && reached[label];
      if (!isUnset) continue;
      if (reads(each.value) || (each.target && std::ranges::any_of(each.target->arguments, reads)))
        return true;
      if (isResult && each.kind == Statement::Delete) return true;
      isUnset = !each.target || each.target->symbol != &variable;
      if (isUnset && each.label != kNone && !reached[label]) reached[label] = hasChanged = true;
      isUnset &= each.kind != Statement::Jump;
    }
    if (isUnset && isResult) return true;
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
  const bool isConverted = analysis.Compiles() && std::ranges::any_of(analysis.Parsed().statements, converts);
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
