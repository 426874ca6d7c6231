#include "row_language/checks/analyzed_text.h"

#include <algorithm>

#include "row_language/checks/checks.h"
#include "row_language/copied_formulas.h"
#include "row_language/lexer.h"
#include "row_language/program_types.h"
#include "row_language/statement_parser.h"

namespace zolt::programs {

AnalyzedText::AnalyzedText(SourceText itsSource)
    : source(std::move(itsSource)), isNew(FindCopiedFormulas(source.text).empty()) {
  source.text = QuoteDates(source.text);
  for (const KnownColumn& column : source.columns) {
    Symbol& symbol = program.symbols.Mention(column.name, 0);
    symbol.isText = column.isText;
    symbol.length = column.length;
    symbol.isTyped = symbol.hasLength = symbol.isInput = true;
    if (column.length == 0) continue;
    columns.emplace(&symbol, &column);
    symbol.unit = UnitOf(column);
  }
  program.tree.ranges.emplace();
  CompilationContext context(source.encoding);
  for (const LinkedTable& table : source.linked) context.linkedTables.Attach(table);
  try {
    if (source.purpose == Purpose::Clause) {
      Lexer lexer(source.text);
      clause = ExpressionParser(lexer, program.tree, program.symbols, context).Parse();
      if (lexer.Current().kind != Token::End) return;
    } else {
      StatementParser(program, source.text, context).Parse();
    }
    FindTypes(program, &IsWholeDate);
    FindConstants();
    units = FindNodeUnits(program, [this](const Node& node) { return TextLiteral(node); });
    compiles = true;
  } catch (const CompileError& error) {
    failure = error;
  }
}

const KnownColumn* AnalyzedText::ColumnOf(const Node& node) const {
  const auto found = node.kind == Node::Variable ? columns.find(node.symbol) : columns.end();
  return found == columns.end() ? nullptr : found->second;
}

// Skips variables that are assigned conditionally, or that a `goto` may leave unassigned.
void AnalyzedText::FindConstants() {
  const std::vector<std::size_t> places = PlacesOfLabels(program);
  std::map<const Symbol*, int> assignments;
  std::size_t passed = 0;  // the last statement to which an earlier one may jump, except for the end
  for (std::size_t i = 0; i < program.statements.size(); ++i) {
    const Statement& statement = program.statements[i];
    if (statement.kind == Statement::JumpIf || statement.kind == Statement::Jump) {
      const std::size_t target = places[static_cast<std::size_t>(statement.label)];
      if (target + 1 < program.statements.size()) passed = std::max(passed, target);
    }
    if (statement.kind != Statement::Assign || statement.target->kind != Node::Variable) continue;
    const Symbol* const variable = statement.target->symbol;
    const bool isOnly = ++assignments[variable] == 1;
    const Node& value = SourceOf(*statement.value);
    const bool isKnown = isOnly && passed <= i && IsFixed(value) && !columns.contains(variable);
    isKnown ? (void)constants.emplace(variable, &value) : (void)constants.erase(variable);
  }
  for (const Array& array : program.symbols.Arrays()) {
    if (!array.isAssigned) continue;
    for (const Symbol* const member : array.members) constants.erase(member);
  }
}

// Whether a value is the same wherever the program uses it: it only depends on columns that the program
// doesn't change, and on variables of which that is known.
bool AnalyzedText::IsFixed(const Node& value) const {
  for (std::vector<const Node*> left{&value}; !left.empty();) {
    const Node* const each = left.back();
    left.pop_back();
    if (!each) continue;
    const bool isKnown = ColumnOf(*each) && !each->symbol->isAssigned;
    const bool isOfOthers =
        each->kind == Node::Operation && each->opcode == Opcode::AddTextToKey;  // in lookup()
    if (isOfOthers || each->kind == Node::Element || (each->kind == Node::Variable && !isKnown)) return false;
    left.insert(left.end(), each->arguments.begin(), each->arguments.end());
  }
  return true;
}

DateKind AnalyzedText::DatesOf(const Node& node) const {
  const auto found = units.units.find(&node);
  return found == units.units.end() ? DateKind::None : found->second.kind;
}

const Node& AnalyzedText::SourceOf(const Node& node) const {
  const auto found = node.kind == Node::Variable ? constants.find(node.symbol) : constants.end();
  const bool isKnown = found != constants.end() && RangeOf(*found->second).begin < node.position;
  return isKnown ? *found->second : node;
}

const Node* AnalyzedText::TextLiteral(const Node& node) const {
  const Node& value = SourceOf(node);
  return value.kind == Node::Text ? &value : nullptr;
}

const TextValues& AnalyzedText::TextsOf(const KnownColumn& column) const {
  const auto [found, isUnknown] = texts.try_emplace(&column);
  if (isUnknown && source.describe) found->second = source.describe(column);
  return found->second;
}

const DateUses& AnalyzedText::Dates() const {
  if (!dates) dates = FindDateUses(*this);
  return *dates;
}

bool AnalyzedText::IsConstant(const Node& node) const {
  const Node& value = SourceOf(node);
  for (std::vector<const Node*> left{&value}; !left.empty();) {
    const Node* const each = left.back();
    left.pop_back();
    if (!each) continue;
    const bool isCalculation =
        each->kind == Node::Operation && each->opcode >= Opcode::Add && each->opcode <= Opcode::Negate;
    if (!IsLiteral(*each) && !isCalculation) return false;
    left.insert(left.end(), each->arguments.begin(), each->arguments.end());
  }
  return true;
}

bool AnalyzedText::HasRows(const Text& condition) const {
  const auto [known, isUnknown] = rowsOfClauses.try_emplace(condition);
  if (isUnknown && source.hasRows) known->second = source.hasRows(condition);
  return known->second;
}

Text AnalyzedText::InClauses(const Node& value) const {
  const Node& known = SourceOf(value);
  return IsFixed(known) ? U'(' + Text(Whole(known)) + U')' : Text();
}

bool AnalyzedText::LacksText(const Node& value, TextView literal) const {
  const Text written = source.hasRows ? InClauses(value) : Text();
  return !written.empty() && !HasRows(written + U" = " + Text(literal));
}

bool AnalyzedText::HasOtherNumbers(const Node& node) const {
  const Node& value = SourceOf(node);
  const KnownColumn* const column = ColumnOf(value);
  if (!isNew || !column || column->isText || value.symbol->isAssigned) return false;
  const Text name = NameLiteral(*column);
  return HasRows(U"not missing(" + name + U") and not (" + name + U" in (0 1))");
}

WrittenConstant AnalyzedText::ConstantOf(const Node& node) const {
  const Node& value = SourceOf(node);
  return value.kind == Node::Variable ? WrittenConstant() : ReadConstant(Whole(value));
}

TextView AnalyzedText::Spelling(const Node& node) const {
  const TextView text = Written().substr(node.position);
  Lexer lexer(text);
  const auto opens = [](const Token& token) { return token.Is("(") || token.Is("[") || token.Is("{"); };
  const auto closes = [](const Token& token) { return token.Is(")") || token.Is("]") || token.Is("}"); };
  if (!opens(lexer.Current())) {
    if (IsLiteral(node) || !opens(lexer.Peek())) return lexer.Spelling();
    lexer.Next();
  }
  for (int depth = 1; depth > 0;) {
    lexer.Next();
    depth += opens(lexer.Current()) - closes(lexer.Current());
  }
  return text.substr(0, lexer.Current().end);
}

DateKind AnalyzedText::DatesInTarget(const Node& target) const {
  const auto found = units.variables.find(target.symbol);
  return found == units.variables.end() || target.isText ? DatesOf(target) : found->second;
}

SourceRange AnalyzedText::RangeOf(const Node& node) const {
  const auto found = program.tree.ranges->find(&node);
  if (found != program.tree.ranges->end()) return found->second;
  if (IsWritten(node)) return {node.position, node.position + Spelling(node).size()};
  SourceRange all{Written().size(), 0};  // of max(a, b, c), which is two nodes
  for (const Node* const each : node.arguments) {
    const SourceRange range = each ? RangeOf(*each) : all;
    all = {std::min(all.begin, range.begin), std::max(all.end, range.end)};
  }
  return all;
}

TextView AnalyzedText::Whole(const Node& value) const {
  const auto [begin, end] = RangeOf(value);
  return begin < end ? WithoutParentheses(Written().substr(begin, end - begin)) : TextView();
}

std::vector<std::size_t> PlacesOfLabels(const Program& program) {
  std::vector<std::size_t> places(static_cast<std::size_t>(program.labelCount));
  for (std::size_t i = 0; i < program.statements.size(); ++i) {
    const Statement& statement = program.statements[i];
    if (statement.kind == Statement::Bind) places[static_cast<std::size_t>(statement.label)] = i;
  }
  return places;
}

const Node& FirstLeaf(const Node& node) {
  const Node* leaf = &node;
  while (leaf->arguments[0]) leaf = leaf->arguments[0];
  return *leaf;
}

bool IsComparison(const Node& node) {
  switch (node.opcode) {
    case Opcode::IsEqual:
    case Opcode::IsUnequal:
    case Opcode::IsLess:
    case Opcode::IsLessOrEqual:
    case Opcode::IsGreater:
    case Opcode::IsGreaterOrEqual: return node.kind == Node::Operation;
    default: return false;
  }
}

bool KeepsMissing(Opcode operation) {
  constexpr Opcode kOthers[] = {Opcode::AddSkipping, Opcode::OrZero,  Opcode::IfPresent,
                                Opcode::Choose,      Opcode::Minimum, Opcode::Maximum};
  const bool isOfTexts = operation >= Opcode::Left && operation <= Opcode::Substring;
  return isOfTexts || (operation >= Opcode::Add && operation <= Opcode::Weekday &&
                       std::ranges::find(kOthers, operation) == std::end(kOthers));
}

}  // namespace zolt::programs

namespace zolt {

ProgramUnit UnitOf(const KnownColumn& column) {
  return {!column.isDate ? DateKind::None : column.hasTimes ? DateKind::DateTimes : DateKind::Dates};
}

}  // namespace zolt
