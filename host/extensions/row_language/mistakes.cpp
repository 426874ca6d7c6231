/*
 * Compiles a text against a table's columns and tells, in plain sentences, what is valid in the
 * language but can hardly be meant. FindMistakes enters the columns as symbols, then parses and
 * types the text, and only then asks the small checks, since these read the types that FindTypes
 * leaves in nodes and symbols. One check goes over names, two over the nodes of the tree and two
 * over assignments. All append to the same list, so messages about names come first.
 */
#include "host/api/mistakes.h"

#include "host/api/formats.h"
#include "host/extensions/row_language/lexer.h"
#include "host/extensions/row_language/program_types.h"
#include "host/extensions/row_language/statement_parser.h"

namespace zolt {
namespace {

using namespace programs;

// The kind is asked as well, since an opcode means something for operations alone.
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

// A name is unknown when it is read but never assigned. Where results go to columns, one that is
// assigned but never read is unknown too: after `totl = a + b` nothing uses `totl`, so its value
// would be lost. Names that are neither read nor assigned give no message.
void AddUnknown(const Symbol& symbol, Results results, std::vector<Text>& mistakes) {
  if (symbol.isRetained || symbol.isSpecial || symbol.isInput) return;
  const bool isLost = symbol.isAssigned && !symbol.isRead && results == Results::Columns;
  if (!isLost && (symbol.isAssigned || !symbol.isRead)) return;
  mistakes.push_back(U"There is no column \"" + symbol.name + U"\".");
}

// An empty one, or a point, is a missing number.
bool IsNoNumber(const std::string& text) {
  // The first test keeps texts of nothing but spaces and points, such as " . ", away from
  // TextToNumber, whose failure would count as a mistake.
  return text.find_first_not_of(" .") != text.npos && !TextToNumber(text);
}

void AddTextsWithNumber(const Symbol& column, std::vector<Text>& mistakes) {
  mistakes.push_back(U"\"" + column.name +
                     U"\" has texts, but is compared with a number. Texts stand in quotes.");
}

void AddNumbersWithText(const Symbol& column, const std::string& text, const Transcoder& encoding,
                        std::vector<Text>& mistakes) {
  // A quoted number is fine here: `age = "17"` passes and `age = "old"` doesn't.
  if (!IsNoNumber(text)) return;
  mistakes.push_back(U"\"" + column.name + U"\" has numbers, but is compared with \"" +
                     encoding.Decode(text) + U"\".");
}

// Speaks up only where one side is a text and the other a number. A text variable is wrong against
// any number, even a computed one. A text constant is judged by what it says, and only against a
// variable, as the message needs a name.
void AddComparison(const Node& node, const Transcoder& encoding, std::vector<Text>& mistakes) {
  if (!IsComparison(node)) return;
  const Node &first = *node.arguments[0], &second = *node.arguments[1];
  if (first.isText == second.isText) return;
  const Node &text = first.isText ? first : second, &number = first.isText ? second : first;
  if (text.kind == Node::Variable) return AddTextsWithNumber(*text.symbol, mistakes);
  if (text.kind != Node::Text || number.kind != Node::Variable) return;
  AddNumbersWithText(*number.symbol, text.text, encoding, mistakes);
}

void AddMembership(const Node& node, const Tree& tree, const Transcoder& encoding,
                   std::vector<Text>& mistakes) {
  if (node.kind != Node::Operation || node.opcode != Opcode::IsAmongNumbers) return;
  if (node.arguments[0]->kind != Node::Variable) return;
  const Symbol& column = *node.arguments[0]->symbol;
  for (const Constant& constant : tree.lists[static_cast<std::size_t>(node.constant)]) {
    const auto* const text = std::get_if<std::string>(&constant);
    // The message names no value, so the first number in the list ends the search. A column of
    // numbers goes on instead, and gets a message for each text that is no number.
    if (column.isText && !text) return AddTextsWithNumber(column, mistakes);
    if (!column.isText && text) AddNumbersWithText(column, *text, encoding, mistakes);
  }
}

// FindTypes rejects such an assignment for undeclared variables of the program but leaves out
// inputs, so for columns it is told here.
void AddTextForNumber(const Statement& statement, const Transcoder& encoding, std::vector<Text>& mistakes) {
  if (statement.kind != Statement::Assign || statement.target->kind != Node::Variable) return;
  const Symbol& column = *statement.target->symbol;
  const Node& value = *statement.value;
  if (column.isText || !column.isInput || value.kind != Node::Text || !IsNoNumber(value.text)) return;
  mistakes.push_back(U"\"" + column.name + U"\" has numbers, but \"" + encoding.Decode(value.text) +
                     U"\" is none.");
}

void AddLongText(const Statement& statement, const Transcoder& encoding, std::vector<Text>& mistakes) {
  if (statement.kind != Statement::Assign || statement.target->kind != Node::Variable) return;
  const Symbol& column = *statement.target->symbol;
  const std::string& text = statement.value->text;
  // Blanks at the end need no room: "abc  " counts 2 + 1 = 3. For a blank or empty text the search
  // gives npos, and adding 1 wraps that to 0, which fits everywhere. These are bytes in the
  // encoding, not characters.
  const std::size_t length = text.find_last_not_of(' ') + 1;
  if (!column.isText || !column.isInput || length <= static_cast<std::size_t>(column.length)) return;
  mistakes.push_back(U"\"" + encoding.Decode(text) + U"\" doesn't fit into \"" + column.name +
                     U"\", which has room for " + FromAscii(std::to_string(column.length)) +
                     (column.length == 1 ? U" byte." : U" bytes."));
}

}  // namespace

std::vector<Text> FindMistakes(TextView text, std::span<const KnownColumn> columns,
                               const Transcoder& encoding, Results results) {
  Program program;
  for (const KnownColumn& column : columns) {
    Symbol& symbol = program.symbols.Mention(column.name, 0);
    symbol.isText = column.isText;
    symbol.length = column.length;
    // With these set FindTypes changes neither type nor length of a column, whatever the text
    // assigns to it, and AddUnknown passes it over.
    symbol.isTyped = symbol.hasLength = symbol.isInput = true;
  }
  Surroundings surroundings(encoding);
  std::vector<Text> mistakes;
  try {
    StatementParser(program, text, surroundings).Parse();
    FindTypes(program);
  } catch (const CompileError&) {
    // Still empty here, so callers can't tell a text that doesn't compile from one without
    // mistakes.
    return mistakes;
  }
  for (const Symbol& symbol : program.symbols.InOrder()) AddUnknown(symbol, results, mistakes);
  for (const Node& node : program.tree.nodes) {
    AddComparison(node, encoding, mistakes);
    AddMembership(node, program.tree, encoding, mistakes);
  }
  // At most one of the two speaks for a statement, as the first wants a text column and the second
  // a column of numbers.
  for (const Statement& statement : program.statements) {
    AddLongText(statement, encoding, mistakes);
    AddTextForNumber(statement, encoding, mistakes);
  }
  return mistakes;
}

}  // namespace zolt
