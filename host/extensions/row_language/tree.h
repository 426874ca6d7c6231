// The row language, of which WHERE clauses are single expressions and row programs lists of statements.
//
// A text goes through the Lexer, the ExpressionParser and, for programs, the StatementParser, which leave the
// abstract syntax tree that is described here. The Emitter turns it into Code, a bytecode, and a Machine runs
// that for one row, a BatchMachine for many. Both call the functions of operations.h, so they can't disagree.
// No pass recurses along chains of operators or statements, since callers have small stacks.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "host/api/row_programs.h"
#include "host/api/text.h"
#include "host/extensions/row_language/budget.h"
#include "host/extensions/row_language/code.h"

namespace zolt::programs {

inline constexpr std::int32_t kLongestText = 16 << 20;
// Room of an undeclared variable whose value grows from its own old one, in a loop or from row to row.
inline constexpr std::int32_t kGrowingText = 1024;
inline constexpr std::int32_t kNone = -1;

using Constant = std::variant<double, std::string>;

struct Symbol : ProgramSymbol {
  std::size_t source = 0;           // the text of its first mention
  std::size_t position = 0;         // and the place in it
  bool isTyped = false;             // has a type that no assignment changes
  bool hasLength = false;           // has a length that no assignment changes
  bool isDeclared = false;          // by the program, with a type and a length
  std::optional<Constant> initial;  // of a retained variable, else missing

  // One of these is known when code is generated. A place is where the caller bound the name.
  std::int32_t place = kNone;
  std::int32_t index = kNone;  // of its register
  // A bound variable that lives in a register during the run: a retained one, whose place moves with the row,
  // and one that an array reaches by a computed index.
  bool isCached = false;
  std::optional<double> start;  // what each run begins with, unless that is missing or the caller's
  bool isAutomatic = false;     // the caller writes it before runs and reads it after them
};

// Work storage of its own, or a second name for variables.
struct Array {
  struct Dimension {
    std::int64_t lower;
    std::int64_t count;
  };

  std::vector<Dimension> dimensions;
  std::int64_t size = 1;
  bool isText = false;
  std::int32_t length = 8;
  std::vector<Symbol*> members;  // none for work storage
  std::vector<Constant> initial;
  // What a computed index has done to all members.
  bool isRead = false;
  bool isAssigned = false;
  bool isSummed = false;
  std::int32_t longest = 0;        // bytes of a value that was assigned
  bool isCompanion = false;        // holds derivatives, which begin with 0
  std::int32_t index = kNone;      // in Code::arrays
  std::int32_t firstRegister = 0;  // of work storage
  // In Code::arrays: the room of each member for a number and for a text, where members differ.
  std::array<std::int32_t, 2> rooms = {kNone, kNone};
};

// A text of the source with characters that the encoding lacks. Values can be compared with it, but not be
// it.
struct ForeignText {
  Text text;
  std::size_t position;
};

struct Node {
  enum Kind : std::uint8_t { Number, Text, Variable, Element, Operation, And, Or, Not };

  Kind kind = Number;
  Opcode opcode = Opcode::Copy;  // for numbers; texts use its TextVariant
  bool isShared = false;         // several nodes have it as argument: it is worked out once
  bool isText = false;
  std::int32_t length = 0;       // bytes of a text at most
  std::int32_t width = 0;        // the length, where that doesn't follow from the arguments
  std::int32_t constant = 0;     // the format, list or linked value that an operation takes
  std::int32_t foreign = kNone;  // one that the text of this node has or may get
  // Of an element the first one is its index, as the array counts or, with several dimensions, from 0 on. It
  // is null when the text names a fixed element: that is number `constant`, from 0 on.
  std::array<Node*, 3> arguments{};
  std::size_t position = std::string::npos;  // in its source, of what people write: a value, a name or a list
  double number = 0;                         // or the characters that a format gives a text
  std::string text;
  Symbol* symbol = nullptr;
  Array* array = nullptr;
};

struct Tree {
  std::deque<Node> nodes;                    // arguments stand before their node
  std::vector<std::vector<Constant>> lists;  // those after `in`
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

 private:
  Node& New() {
    budget.Spend(sizeof(Node));
    return nodes.emplace_back();
  }
};

// What an operation becomes when all its arguments are texts: itself, unless it treats them as texts.
Opcode TextVariant(Opcode opcode);

// Bytes of the value at most when it is used as a text.
std::int32_t TextLength(const Node& node);

// Sets type and length, as far as those of arguments and variables are known.
void FindType(Node& node);

// The names of a program, without regard to case.
class SymbolTable {
 public:
  Symbol* Find(TextView name) const;
  void StartSource(std::size_t number) { source = number; }
  // Between these, new names are known to the formula alone.
  void StartFormula();
  void EndFormula() { isInFormula = false; }
  Symbol& Mention(TextView name, std::size_t position);
  Symbol& AddHidden() { return hidden.emplace_back(); }
  std::deque<Symbol>& InOrder() { return symbols; }
  const std::deque<Symbol>& InOrder() const { return symbols; }
  std::deque<Symbol>& Hidden() { return hidden; }

  // The newest array of that name.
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
