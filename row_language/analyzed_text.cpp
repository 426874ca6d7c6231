#include "row_language/analyzed_text.h"

#include <algorithm>

#include "row_language/copied_formulas.h"
#include "row_language/lexer.h"
#include "row_language/program_types.h"
#include "row_language/statement_parser.h"

namespace zolt::programs {

AnalyzedText::AnalyzedText(SourceText itsSource)
    : source(std::move(itsSource)), isNew(FindCopiedFormulas(source.text).empty()) {
  for (const KnownColumn& column : source.columns) {
    Symbol& symbol = program.symbols.Mention(column.name, 0);
    symbol.isText = column.isText;
    symbol.length = column.length;
    symbol.isTyped = symbol.hasLength = symbol.isInput = true;
    if (column.length == 0) continue;
    columns.emplace(&symbol, &column);
    symbol.unit = UnitOf(column);
  }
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
    FindTypes(program);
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
    const bool isConstant = statement.value->kind == Node::Text || ColumnOf(*statement.value);
    const bool isKnown = isOnly && passed <= i && isConstant && !columns.contains(variable);
    isKnown ? (void)constants.emplace(variable, statement.value) : (void)constants.erase(variable);
  }
  for (const Array& array : program.symbols.Arrays()) {
    if (!array.isAssigned) continue;
    for (const Symbol* const member : array.members) constants.erase(member);
  }
}

DateKind AnalyzedText::DatesOf(const Node& node) const {
  const auto found = units.units.find(&node);
  return found == units.units.end() ? DateKind::None : found->second.kind;
}

const Node& AnalyzedText::SourceOf(const Node& node) const {
  const auto found = node.kind == Node::Variable ? constants.find(node.symbol) : constants.end();
  const bool isKnown = found != constants.end() && found->second->position < node.position;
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

TextView AnalyzedText::UnquotedDate(std::size_t number) const {
  constexpr std::size_t kYear = 4;
  const TextView rest = Written().substr(std::min(number, source.text.size())),
                 date = rest.substr(0, rest.find_first_not_of(U"0123456789-/"));
  const std::size_t first = date.find_first_of(U"-/"), second = date.find_last_of(U"-/");
  return first == kYear && second > first + 1 && second + 1 < date.size() ? date : TextView();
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

TextView AnalyzedText::Whole(const Node& value) const {
  std::size_t begin = Written().size(), end = 0;
  for (std::vector<const Node*> left{&value}; !left.empty();) {
    const Node* const each = left.back();
    left.pop_back();
    if (!each) continue;
    left.insert(left.end(), each->arguments.begin(), each->arguments.end());
    if (!IsWritten(*each)) continue;
    begin = std::min(begin, each->position);
    end = std::max(end, each->position + Spelling(*each).size());
  }
  // (day + 7) * 1 begins with a parenthesis, which isn't an operand.
  int depth = 0, lowest = 0;
  for (Lexer lexer(Written().substr(begin, end - begin)); lexer.Current().kind != Token::End; lexer.Next()) {
    depth += lexer.Current().Is("(") - lexer.Current().Is(")");
    lowest = std::min(lowest, depth);
  }
  for (int i = lowest; i < 0; ++i) begin = Written().rfind(U'(', begin - 1);
  for (int i = lowest; i < depth; ++i) end = Written().find(U')', end) + 1;
  return Written().substr(begin, end - begin);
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
