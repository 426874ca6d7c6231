// Result of parsing a text for diagnostics: its syntax tree, with references to the columns of a table and to
// the source.
#pragma once

#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "row_language/lexer.h"
#include "row_language/mistakes.h"
#include "row_language/program.h"

namespace zolt::programs {

class AnalyzedText {
 public:
  explicit AnalyzedText(const SourceText& itsText);

  bool Compiles() const { return compiles; }
  const std::optional<CompileError>& Failure() const { return failure; }
  const Program& Parsed() const { return program; }
  const Node* Clause() const { return clause; }         // null for programs
  const KnownColumn* ColumnOf(const Node& node) const;  // null unless the node is a column

  // The node's characters in the source.
  TextView Spelling(const Node& leaf) const;

 private:
  const SourceText& source;
  Program program;
  const Node* clause = nullptr;
  bool compiles = false;
  std::optional<CompileError> failure;
  std::map<const Symbol*, const KnownColumn*> columns;
};

bool IsComparison(const Node& node);
inline bool IsLiteral(const Node& node) { return node.kind == Node::Text || node.kind == Node::Number; }

}  // namespace zolt::programs
