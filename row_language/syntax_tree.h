// Abstract syntax tree and symbol table of the row language, in which WHERE clauses are single expressions
// and row programs are lists of statements.
//
// The Lexer, the ExpressionParser and, for programs, the StatementParser turn a text into the tree. The
// Emitter compiles it to bytecode (Code), which a Machine runs row by row and a BatchMachine over many rows
// at once. Both call the functions of operations.h, so their results agree. No pass recurses along chains of
// operators or statements, since callers have small stacks.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <variant>
#include <vector>

#include "host/api/text.h"
#include "row_language/budget.h"
#include "row_language/code.h"
#include "row_language/row_programs.h"

namespace zolt::programs {

inline constexpr std::int32_t kLongestText = 16 << 20;
// Length of an undeclared text variable whose value depends on its own previous one, in a loop or from row to
// row.
inline constexpr std::int32_t kGrowingText = 1024;
inline constexpr std::int32_t kNone = -1;

using Constant = std::variant<double, std::string>;

// A variable or column that a program mentions.
struct Symbol : ProgramSymbol {
  std::size_t source = 0;           // index of the source that mentions it first
  std::size_t position = 0;         // of that first mention
  bool isTyped = false;             // has a type that assignments don't change
  bool hasLength = false;           // has a length that assignments don't change
  bool isDeclared = false;          // by a statement of the program, with type and length
  std::optional<Constant> initial;  // of a retained variable; missing if not set

  // Code generation needs one of these two. `location` is the index of the column or output to which the
  // caller bound the name.
  std::int32_t location = kNone;
  std::int32_t index = kNone;  // register
  // A bound variable that is held in a register during a run: retained variables, since their column's
  // address changes with the row, and members of arrays that are accessed with a computed index.
  bool isCached = false;
  // Value at the beginning of each run, unless that is missing or set by the caller.
  std::optional<double> start;
  bool isAutomatic = false;  // the caller sets it before runs and reads it after them
};

// An array is either temporary storage or a list of variables.
struct Array {
  struct Dimension {
    std::int64_t lower;
    std::int64_t count;
  };

  std::vector<Dimension> dimensions;
  std::int64_t size = 1;
  bool isText = false;
  std::int32_t length = 8;
  std::vector<Symbol*> members;  // empty for temporary storage
  std::vector<Constant> initial;
  // Which accesses with a computed index apply to all members.
  bool isRead = false;
  bool isAssigned = false;
  bool isSummed = false;
  std::int32_t longest = 0;        // longest value assigned, in bytes
  bool isCompanion = false;        // holds derivatives, which start at 0
  std::int32_t index = kNone;      // in Code::arrays
  std::int32_t firstRegister = 0;  // of temporary storage
  // Indexes in Code::arrays of the members' capacities for numbers and for texts, where these differ between
  // members.
  std::array<std::int32_t, 2> capacities = {kNone, kNone};
};

// A text literal with characters that the table's encoding lacks. It can be compared with values but not
// assigned.
struct ForeignText {
  Text text;
  std::size_t position;
};

// An expression of the syntax tree: a value or an operation.
struct Node {
  enum Kind : std::uint8_t { Number, Text, Variable, Element, Operation, And, Or, Not };

  Kind kind = Number;
  Opcode opcode = Opcode::Copy;  // for numbers; texts use its TextVariant
  bool isShared = false;         // an argument of several nodes, evaluated once
  bool isText = false;
  std::int32_t length = 0;       // maximum length of a text in bytes
  std::int32_t numberWidth = 0;  // maximum length of the text that a number is converted to
  std::int32_t width = 0;        // length where it doesn't follow from the arguments
  // Index of the format, list or linked value that the operation uses. For a value of a lookup, the kind of
  // unit that the key column has.
  std::int32_t constant = 0;
  std::int32_t foreign = kNone;  // index of a ForeignText that this text contains or may return
  // The first argument of an element is its index: as the array counts or, with several dimensions,
  // zero-based. It is null for a constant index, which `constant` then has, zero-based.
  std::array<Node*, 3> arguments{};
  std::size_t position = std::string::npos;  // in the source, for literals, names, lists and calls
  double number = 0;                         // value, or the number of characters that a format gives a text
  std::string text;
  Symbol* symbol = nullptr;
  Array* array = nullptr;
};

// The characters of an expression in the source, with the parentheses around it.
struct SourceRange {
  std::size_t begin, end;
};

// Owns the expressions of a program or clause, and the data that they refer to.
struct Tree {
  std::int32_t numberWidth = kNumberWidth;   // of all nodes
  bool marksNoResult = false;                // see CompilerOptions
  std::deque<Node> nodes;                    // arguments precede their node
  std::vector<std::vector<Constant>> lists;  // operands of `in`
  std::vector<std::shared_ptr<const Format>> formats;
  std::vector<LinkedValue> linkedValues;
  std::vector<ForeignText> foreignTexts;

  Node* AddNumber(double value);
  Node* AddText(std::string value);
  Node* AddVariable(Symbol& symbol);
  Node* AddElement(Array& array, Node* index);
  Node* Add(Node::Kind kind, Node* first, Node* second = nullptr);
  Node* Add(Opcode opcode, Node* first = nullptr, Node* second = nullptr, Node* third = nullptr);

  Budget budget{std::size_t{64} << 20};
  // Of each expression that the parser has read. Only those who explain a text need them.
  std::optional<std::unordered_map<const Node*, SourceRange>> ranges;

 private:
  Node& New() {
    budget.Spend(sizeof(Node));
    Node& node = nodes.emplace_back();
    node.numberWidth = numberWidth;
    return node;
  }
};

// The opcode to use when all arguments are texts: the same one if it has no variant for texts.
Opcode TextVariant(Opcode opcode);

// Maximum length in bytes of the value when used as a text.
std::int32_t TextLength(const Node& node);

// Sets the type and length of a node from those of its arguments and variables, as far as they are known.
void FindType(Node& node);

// Symbol table of a program. Names are compared without regard to case.
class SymbolTable {
 public:
  Symbol* Find(TextView name) const;
  void StartSource(std::size_t number) { source = number; }
  // Names that first appear between these two calls are local to the formula.
  void StartFormula();
  void EndFormula() { isInFormula = false; }
  Symbol& Mention(TextView name, std::size_t position);
  Symbol& AddHidden() { return hidden.emplace_back(); }
  // All symbols that have a name, in the order in which the program mentions them.
  std::deque<Symbol>& InOrder() { return symbols; }
  const std::deque<Symbol>& InOrder() const { return symbols; }
  std::deque<Symbol>& Hidden() { return hidden; }

  // The latest array of that name.
  Array* FindArray(TextView name) const;
  Array& AddArray(TextView name);
  Array& AddHiddenArray() { return arrays.emplace_back(); }
  std::deque<Array>& Arrays() { return arrays; }

 private:
  Budget budget{std::size_t{1} << 30};  // a short text may name a million variables
  std::size_t source = 0;
  std::deque<Symbol> symbols;
  std::deque<Symbol> hidden;
  std::deque<Array> arrays;
  std::map<Text, Symbol*, std::less<>> byName;
  std::map<Text, Symbol*, std::less<>> ofFormula;
  bool isInFormula = false;
  std::map<Text, Array*, std::less<>> arraysByName;
};

}  // namespace zolt::programs
