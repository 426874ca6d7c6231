// A text as its author sees it: what its words mean for a table, and where they stand.
#pragma once

#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "host/api/mistakes.h"
#include "host/extensions/row_language/lexer.h"
#include "host/extensions/row_language/program.h"

namespace zolt::programs {

class UnderstoodText {
 public:
  explicit UnderstoodText(const WrittenText& itsText);

  bool Compiles() const { return compiles; }
  const std::optional<CompileError>& Failure() const { return failure; }
  const Program& Parts() const { return program; }
  const Node* Clause() const { return clause; }         // null for programs
  const KnownColumn* ColumnOf(const Node& node) const;  // null for all but columns

  // As it is written.
  TextView Spelling(const Node& leaf) const;

 private:
  const WrittenText& written;
  Program program;
  const Node* clause = nullptr;
  bool compiles = false;
  std::optional<CompileError> failure;
  std::map<const Symbol*, const KnownColumn*> columns;
};

bool IsComparison(const Node& node);
inline bool IsLiteral(const Node& node) { return node.kind == Node::Text || node.kind == Node::Number; }

}  // namespace zolt::programs
