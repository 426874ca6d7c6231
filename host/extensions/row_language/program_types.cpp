#include "host/extensions/row_language/program_types.h"

#include <algorithm>

#include "host/extensions/row_language/lexer.h"

namespace zolt::programs {
namespace {

void TakeType(Symbol& symbol, const Node& value) {
  if (!symbol.isTyped) {
    symbol.isTyped = true;
    symbol.isText = value.isText;
    if (value.isText) symbol.length = 1;
  }
  if (!symbol.isText || symbol.hasLength) return;
  symbol.length = std::clamp(TextLength(value), symbol.length, kLongestText);
}

// Members that have a type only change it for a longer value.
void TakeType(Array& array, const Node& value) {
  if (TextLength(value) <= array.longest) return;
  array.longest = TextLength(value);
  for (Symbol* member : array.members) TakeType(*member, value);
}

void FindType(Array& array) {
  if (array.members.empty()) return;
  array.isText = array.members.front()->isText;
  for (const Symbol* member : array.members) {
    if (member->isText != array.isText) {
      throw CompileError{U"an array holds both numbers and texts, among them \"" + member->name + U"\"",
                         member->position, ZOLT_E_PROGRAM_INVALID, member->source};
    }
    array.length = std::max(array.length, member->length);
  }
}

}  // namespace

void FindTypes(Program& program) {
  std::size_t node = 0;
  for (const Statement& statement : program.statements) {
    for (; node < statement.nodesEnd; ++node) FindType(program.tree.nodes[node]);
    if (statement.kind != Statement::Assign) continue;
    if (statement.target->kind == Node::Variable) TakeType(*statement.target->symbol, *statement.value);
    if (statement.target->kind == Node::Element) TakeType(*statement.target->array, *statement.value);
  }
  for (Array& array : program.symbols.Arrays()) FindType(array);
  for (Node& each : program.tree.nodes) FindType(each);
}

}  // namespace zolt::programs
