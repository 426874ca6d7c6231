/*
 * Finds types and lengths by going over the statements until a pass brings nothing new. Nodes take
 * their types from variables and variables from the values assigned to them, so each pass can
 * carry what is known a step further. When the passes end, arrays and all nodes are brought up to
 * date once more, and only then are assignments of texts to numbers checked. Contradictions are
 * thrown as CompileError.
 */
#include "host/extensions/row_language/program_types.h"

#include <algorithm>

#include "host/extensions/row_language/lexer.h"

namespace zolt::programs {
namespace {

class TypeFinder {
 public:
  explicit TypeFinder(Program& itsProgram) : program(itsProgram) {}

  void Find() {
    // What still grows after a few passes grows from its own old value.
    constexpr int kMostPasses = 8;
    for (int pass = 0; pass < kMostPasses && HasNews(); ++pass) ReadOnce();
    // Empty if the passes ended for lack of news. Otherwise these grew in the last one, as `s`
    // does when each assignment adds to its old value; a length above kGrowingText stays.
    for (Symbol* const symbol : grown) symbol->length = std::max(symbol->length, kGrowingText);
    for (Array& array : program.symbols.Arrays()) FindType(array);
    // Arguments stand before their node, so one round carries the final lengths all the way up.
    for (Node& each : program.tree.nodes) programs::FindType(each);
    for (const Statement& statement : program.statements) Check(statement);
  }

 private:
  bool HasNews() const { return !hasRead || hasNewType || !grown.empty(); }

  void ReadOnce() {
    hasRead = true;
    hasNewType = false;
    grown.clear();
    std::size_t node = 0;
    for (const Statement& statement : program.statements) {
      // Only nodes up to this statement are typed before its assignment is taken, so they see what
      // earlier statements gave. That makes the first assignment in the text decide a type.
      for (; node < statement.nodesEnd; ++node) programs::FindType(program.tree.nodes[node]);
      if (statement.kind != Statement::Assign) continue;
      if (statement.target->kind == Node::Variable) Take(*statement.target->symbol, *statement.value);
      if (statement.target->kind == Node::Element) Take(*statement.target->array, *statement.value);
    }
    for (Array& array : program.symbols.Arrays()) FindType(array);
  }

  void Take(Symbol& symbol, const Node& value) {
    const Symbol* const source = value.kind == Node::Variable ? value.symbol : nullptr;
    // In `b = a; a = "xyz";` b waits in the first pass, while a becomes a text of 3 bytes; the
    // second gives b the same. A variable assigned to itself mustn't wait, as it would do so in
    // every pass.
    if (source && source != &symbol && !source->isTyped && source->isAssigned) {
      hasNewType = true;  // in the next pass, when a later statement has given the source its type
      return;
    }
    if (!symbol.isTyped) {
      symbol.isTyped = true;
      symbol.isText = value.isText;
      // The smallest room, even for an empty text; the lines below widen it to the value.
      if (value.isText) symbol.length = 1;
      // Nodes before this one were typed without knowing of the text, so they need another pass.
      hasNewType |= value.isText;
    }
    if (!symbol.isText || symbol.hasLength || TextLength(value) <= symbol.length) return;
    // At the limit a variable no longer counts as growing, or it would keep the passes going.
    if (symbol.length < kLongestText) grown.push_back(&symbol);
    symbol.length = std::min(TextLength(value), kLongestText);
  }

  // Members that have a type only change it for a longer value.
  void Take(Array& array, const Node& value) {
    if (TextLength(value) <= array.longest) return;
    array.longest = TextLength(value);
    for (Symbol* const member : array.members) Take(*member, value);
  }

  // Work storage has no members and keeps what it has. Other arrays take the type of their first
  // member, which the rest must share, and at least the length of the longest. The length never
  // shrinks.
  static void FindType(Array& array) {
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

  // A variable that begins with a number would be missing wherever it gets a text that is none.
  static void Check(const Statement& statement) {
    if (statement.kind != Statement::Assign || statement.target->kind != Node::Variable) return;
    const Symbol& symbol = *statement.target->symbol;
    const Node& value = *statement.value;
    // Such a variable owes its type to an assignment alone. After `x = 1`, `x = "abc"` is an
    // error, but a blank text or one that reads as a number passes.
    const bool isOpen = !symbol.isText && !symbol.isDeclared && symbol.place == kNone && !symbol.isInput;
    if (!isOpen || value.kind != Node::Text) return;
    if (operations::IsBlankText(value.text) || TextToNumber(value.text)) return;
    throw CompileError{U"\"" + symbol.name + U"\" gets a number elsewhere, and a text here", value.position,
                       ZOLT_E_PROGRAM_INVALID, symbol.source};
  }

  Program& program;
  bool hasRead = false, hasNewType = false;
  // May name a variable twice, which does no harm as its length is only raised to a fixed minimum.
  std::vector<Symbol*> grown;  // in the last pass
};

}  // namespace

void FindTypes(Program& program) { TypeFinder(program).Find(); }

}  // namespace zolt::programs
