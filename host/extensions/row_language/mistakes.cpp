#include "host/api/mistakes.h"

#include "host/extensions/row_language/lexer.h"
#include "host/extensions/row_language/program_types.h"
#include "host/extensions/row_language/statement_parser.h"

namespace zolt {
namespace {

using namespace programs;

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

void AddUnknown(const Symbol& symbol, std::vector<Text>& mistakes) {
  const bool hasValue = symbol.isAssigned || symbol.isRetained || symbol.isSpecial || symbol.isInput;
  if (!symbol.isRead || hasValue) return;
  mistakes.push_back(U"There is no column \"" + symbol.name + U"\".");
}

void AddComparison(const Node& node, std::vector<Text>& mistakes) {
  if (!IsComparison(node)) return;
  const Node &first = *node.arguments[0], &second = *node.arguments[1];
  const Node& text = first.isText ? first : second;
  if (first.isText == second.isText || text.kind != Node::Variable) return;
  mistakes.push_back(U"\"" + text.symbol->name +
                     U"\" has texts, but is compared with a number. Texts stand in quotes.");
}

void AddLongText(const Statement& statement, const Transcoder& encoding, std::vector<Text>& mistakes) {
  if (statement.kind != Statement::Assign || statement.target->kind != Node::Variable) return;
  const Symbol& column = *statement.target->symbol;
  const std::string& text = statement.value->text;
  const std::size_t length = text.find_last_not_of(' ') + 1;
  if (!column.isText || !column.isInput || length <= static_cast<std::size_t>(column.length)) return;
  mistakes.push_back(U"\"" + encoding.Decode(text) + U"\" doesn't fit into \"" + column.name +
                     U"\", which has room for " + FromAscii(std::to_string(column.length)) + U" bytes.");
}

}  // namespace

std::vector<Text> FindMistakes(TextView text, std::span<const KnownColumn> columns,
                               const Transcoder& encoding) {
  Program program;
  for (const KnownColumn& column : columns) {
    Symbol& symbol = program.symbols.Mention(column.name, 0);
    symbol.isText = column.isText;
    symbol.length = column.length;
    symbol.isTyped = symbol.hasLength = symbol.isInput = true;
  }
  Surroundings surroundings(encoding);
  std::vector<Text> mistakes;
  try {
    StatementParser(program, text, surroundings).Parse();
    FindTypes(program);
  } catch (const CompileError&) {
    return mistakes;
  }
  for (const Symbol& symbol : program.symbols.InOrder()) AddUnknown(symbol, mistakes);
  for (const Node& node : program.tree.nodes) AddComparison(node, mistakes);
  for (const Statement& statement : program.statements) AddLongText(statement, encoding, mistakes);
  return mistakes;
}

}  // namespace zolt
