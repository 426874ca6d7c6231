// Expressions between parser and code.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <string>
#include <variant>
#include <vector>

#include "host/api/text.h"
#include "host/extensions/programs/code.h"

namespace zolt::programs {

struct Symbol {
  Text name;  // as first written
  bool isText = false;
  std::int32_t length = 8;   // bytes of a text at most
  std::int32_t place = -1;   // in Code::places when the caller bound the name
  std::size_t position = 0;  // of its first mention
};

struct Node {
  enum Kind : std::uint8_t { Number, Text, Variable, Operation, And, Or, Not };

  Kind kind = Number;
  Opcode opcode = Opcode::Copy;  // for numbers; texts use its TextVariant
  bool isShared = false;         // several nodes have it as argument: it is worked out once
  bool isText = false;
  std::int32_t length = 0;    // bytes of a text at most
  std::int32_t constant = 0;  // the format or the list that an operation takes
  std::array<Node*, 3> arguments{};
  double number = 0;
  std::string text;
  Symbol* symbol = nullptr;
};

using Constant = std::variant<double, std::string>;

struct Tree {
  std::deque<Node> nodes;                    // arguments stand before their node
  std::vector<std::vector<Constant>> lists;  // those after `in`
  std::vector<std::shared_ptr<const Format>> formats;

  Node* AddNumber(double value);
  Node* AddText(std::string value);
  Node* AddVariable(Symbol& symbol);
  Node* Add(Node::Kind kind, Node* first, Node* second = nullptr);
  Node* Add(Opcode opcode, Node* first = nullptr, Node* second = nullptr, Node* third = nullptr);
};

// What an operation becomes when all its arguments are texts: itself, unless it treats them as texts.
Opcode TextVariant(Opcode opcode);

// Sets type and length of the nodes from `first` on, as far as those of the variables are known.
void FindTypes(Tree& tree, std::size_t first = 0);

// The names of a program, without regard to case.
class SymbolTable {
 public:
  Symbol* Find(TextView name) const;
  Symbol& Mention(TextView name, std::size_t position);
  std::deque<Symbol>& InOrder() { return symbols; }

 private:
  std::deque<Symbol> symbols;
  std::map<Text, Symbol*, std::less<>> byName;
};

}  // namespace zolt::programs
