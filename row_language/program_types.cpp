#include "row_language/program_types.h"

#include <algorithm>

#include "row_language/lexer.h"

namespace zolt::programs {
namespace {

// Passes over the assignments until the types and lengths of all variables are known.
class TypeFinder {
 public:
  using IsDate = bool (*)(TextView text);

  TypeFinder(Program& itsProgram, IsDate ofClient) : program(itsProgram), isDate(ofClient) {}

  void Find() {
    // A length that still grows after some passes depends on the variable's own old value.
    constexpr int kMostPasses = 8;
    for (int pass = 0; pass < kMostPasses && HasChanged(); ++pass) RunPass();
    for (Symbol* const symbol : grown) symbol->length = std::max(symbol->length, kGrowingText);
    for (Array& array : program.symbols.Arrays()) FindType(array);
    for (Node& each : program.tree.nodes) programs::FindType(each);
    for (const Statement& statement : program.statements) Check(statement);
  }

 private:
  bool HasChanged() const { return !hasRun || hasNewType || !grown.empty(); }

  void RunPass() {
    hasRun = true;
    hasNewType = false;
    grown.clear();
    std::size_t node = 0;
    for (const Statement& statement : program.statements) {
      for (; node < statement.nodesEnd; ++node) programs::FindType(program.tree.nodes[node]);
      if (statement.kind != Statement::Assign) continue;
      if (statement.target->kind == Node::Variable) Infer(*statement.target->symbol, *statement.value);
      if (statement.target->kind == Node::Element) Infer(*statement.target->array, *statement.value);
    }
    for (Array& array : program.symbols.Arrays()) FindType(array);
  }

  void Infer(Symbol& symbol, const Node& value) {
    const Symbol* const source = value.kind == Node::Variable ? value.symbol : nullptr;
    if (source && source != &symbol && !source->isTyped && source->isAssigned) {
      hasNewType = true;  // the next pass knows the type of the source, which a later statement sets
      return;
    }
    if (!symbol.isTyped) {
      symbol.isTyped = true;
      symbol.isText = value.isText;
      if (value.isText) symbol.length = 1;
      hasNewType |= value.isText;
    }
    if (!symbol.isText || symbol.hasLength || TextLength(value) <= symbol.length) return;
    if (symbol.length < kLongestText) grown.push_back(&symbol);
    symbol.length = std::min(TextLength(value), kLongestText);
  }

  // Members that already have a type only change for a longer value.
  void Infer(Array& array, const Node& value) {
    if (TextLength(value) <= array.longest) return;
    array.longest = TextLength(value);
    for (Symbol* const member : array.members) Infer(*member, value);
  }

  static void FindType(Array& array) {
    if (array.members.empty()) return;
    array.isText = array.members.front()->isText;
    for (const Symbol* member : array.members) {
      if (member->isText != array.isText) {
        throw CompileError{
            U"an array can't contain both numbers and texts, such as \"" + member->name + U"\"",
            member->position, ZOLT_E_PROGRAM_INVALID, member->source};
      }
      array.length = std::max(array.length, member->length);
    }
  }

  // Refuses a text that isn't a number for a variable whose type is numeric only because of its first
  // assignment.
  void Check(const Statement& statement) const {
    if (statement.kind != Statement::Assign || statement.target->kind != Node::Variable) return;
    const Symbol& symbol = *statement.target->symbol;
    const Node& value = *statement.value;
    const bool isOpen = !symbol.isText && !symbol.isDeclared && symbol.location == kNone && !symbol.isInput;
    if (!isOpen || value.kind != Node::Text) return;
    if (operations::IsBlankText(value.text) || TextToNumber(value.text)) return;
    if (isDate && isDate(FromUtf8(value.text))) return;
    throw CompileError{U"\"" + symbol.name + U"\" is assigned a number elsewhere, but a text here",
                       value.position, ZOLT_E_PROGRAM_INVALID, symbol.source};
  }

  Program& program;
  const IsDate isDate;
  bool hasRun = false, hasNewType = false;
  std::vector<Symbol*> grown;  // symbols whose length has grown in the last pass
};

}  // namespace

void FindTypes(Program& program, bool (*isDate)(TextView text)) { TypeFinder(program, isDate).Find(); }

}  // namespace zolt::programs
