/*
 * Builds expression nodes, works out how long their texts can get, and maps names to symbols and
 * arrays. Nodes, symbols and arrays live in deques, so pointers to them stay valid as more are
 * added. Adding an operation leaves its type and length open; FindType derives them in a separate
 * step, after those of its arguments. Names are looked up in maps by case-folded key, and clearing
 * such a map leaves the symbols or arrays alive for nodes that refer to them.
 */
#include "row_language/syntax_tree.h"

#include <algorithm>
#include <limits>

#include "row_language/lexer.h"

namespace zolt::programs {
namespace {

// These names must be in folded form, since Mention compares them with the folded key.
constexpr TextView kAutomatic[] = {U"__first_in_partition", U"__last_in_partition", U"__threadid",
                                   U"__rankid", U"__zolt_output"};
constexpr TextView kObjective = U"_objfnc_";

// A length beyond the range is clamped: allocating such a buffer is refused later.
std::int32_t LengthOf(const Node& operation) {
  // The sum is taken in 64 bits, so it can't overflow before it is clamped. A key of 10 bytes to
  // which a number is added gets 10 + 8 = 18.
  const auto add = [first = TextLength(*operation.arguments[0])](std::int64_t more) {
    return static_cast<std::int32_t>(
        std::min<std::int64_t>(first + more, std::numeric_limits<std::int32_t>::max()));
  };
  switch (operation.opcode) {
    case Opcode::Join: return add(TextLength(*operation.arguments[1]));
    case Opcode::AddNumberToKey: return add(sizeof(double));
    case Opcode::AddTextToKey:
      return add(static_cast<std::int64_t>(operations::kKeyHeader) + TextLength(*operation.arguments[1]));
    default: return add(0);
  }
}

}  // namespace

Node* Tree::AddNumber(double value) {
  Node& node = New();
  node.number = value;
  return &node;
}

Node* Tree::AddText(std::string value) {
  Node& node = New();
  node.kind = Node::Text;
  node.isText = true;
  node.length = static_cast<std::int32_t>(value.size());
  // The size must be read before the text is moved away.
  budget.Spend(value.size());
  node.text = std::move(value);
  return &node;
}

Node* Tree::AddVariable(Symbol& symbol) {
  Node& node = New();
  node.kind = Node::Variable;
  node.symbol = &symbol;
  return &node;
}

Node* Tree::AddElement(Array& array, Node* index) {
  Node& node = New();
  node.kind = Node::Element;
  node.array = &array;
  node.arguments = {index};
  return &node;
}

Node* Tree::Add(Node::Kind kind, Node* first, Node* second) {
  Node& node = New();
  node.kind = kind;
  node.arguments = {first, second};
  return &node;
}

Node* Tree::Add(Opcode opcode, Node* first, Node* second, Node* third) {
  Node& node = New();
  node.kind = Node::Operation;
  node.opcode = opcode;
  node.arguments = {first, second, third};
  const bool passesText =
      // LookUpText returns another text than its argument.
      SignatureOf(opcode).result == OperandKind::Text && opcode != Opcode::LookUpText;
  for (const Node* const argument : node.arguments) {
    // kNone is -1, so the maximum keeps an existing index: -1 and 2 give 2. If several arguments
    // have one, the highest is kept.
    if (passesText && argument) node.foreign = std::max(node.foreign, argument->foreign);
  }
  return &node;
}

Opcode TextVariant(Opcode opcode) {
  switch (opcode) {
    case Opcode::Copy: return Opcode::CopyText;
    case Opcode::IsEqual: return Opcode::IsTextEqual;
    case Opcode::IsUnequal: return Opcode::IsTextUnequal;
    case Opcode::IsLess: return Opcode::IsTextLess;
    case Opcode::IsLessOrEqual: return Opcode::IsTextLessOrEqual;
    case Opcode::IsGreater: return Opcode::IsTextGreater;
    case Opcode::IsGreaterOrEqual: return Opcode::IsTextGreaterOrEqual;
    case Opcode::IsMissingNumber: return Opcode::IsBlankText;
    default: return opcode;
  }
}

std::int32_t TextLength(const Node& node) { return node.isText ? node.length : node.numberWidth; }

// Looks at direct arguments without descending, so these need their types first. Visiting
// Tree::nodes from front to back ensures that.
void FindType(Node& node) {
  switch (node.kind) {
    case Node::Variable:
      node.isText = node.symbol->isText;
      node.length = node.symbol->length;
      break;
    case Node::Element:
      node.isText = node.array->isText;
      node.length = node.array->length;
      break;
    case Node::Operation: {
      const Signature& signature = SignatureOf(node.opcode);
      node.isText = signature.result == OperandKind::Text;
      // An explicit width wins: with width 20, a 5-byte argument still gives length 20.
      if (node.isText) node.length = node.width != 0 ? node.width : LengthOf(node);
      break;
    }
    default: break;
  }
}

// Doesn't see names that are local to a formula.
Symbol* SymbolTable::Find(TextView name) const {
  const auto found = byName.find(FoldCase(name));
  return found == byName.end() ? nullptr : found->second;
}

void SymbolTable::StartFormula() {
  isInFormula = true;
  ofFormula.clear();
  arraysByName.clear();
}

Symbol& SymbolTable::Mention(TextView name, std::size_t position) {
  const Text key = FoldCase(name);
  const bool isAutomatic = std::ranges::find(kAutomatic, key) != std::end(kAutomatic);
  // A name known outside formulas keeps its meaning inside one. Automatic names are shared even if
  // a formula is the first to mention them.
  const bool isOwn = isInFormula && !isAutomatic && !byName.contains(key);
  Symbol*& symbol = (isOwn ? ofFormula : byName)[key];
  if (symbol == nullptr) {
    budget.Spend(sizeof(Symbol) + 2 * name.size() * sizeof(QJChar));
    symbol = &symbols.emplace_back();
    symbol->name = name;
    symbol->source = source;
    symbol->position = position;
    symbol->isAutomatic = isAutomatic;
    // Otherwise a row that skips the assignment would count the objective of the previous row.
    if (key == kObjective) symbol->start = kMissing;
    // Tests whether a start value is present, so a start of kMissing counts too.
    symbol->isSpecial = symbol->isAutomatic || symbol->start;
  }
  return *symbol;
}

Array* SymbolTable::FindArray(TextView name) const {
  if (arrays.empty()) return nullptr;
  const auto found = arraysByName.find(FoldCase(name));
  return found == arraysByName.end() ? nullptr : found->second;
}

Array& SymbolTable::AddArray(TextView name) {
  // A repeated name leads to the new array from now on, while nodes made earlier keep the old one.
  return *(arraysByName[FoldCase(name)] = &arrays.emplace_back());
}

}  // namespace zolt::programs
