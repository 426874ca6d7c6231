#include "row_language/analyzed_text.h"

#include "row_language/lexer.h"
#include "row_language/program_types.h"
#include "row_language/statement_parser.h"

namespace zolt::programs {

AnalyzedText::AnalyzedText(const SourceText& itsText) : source(itsText) {
  for (const KnownColumn& column : source.columns) {
    Symbol& symbol = program.symbols.Mention(column.name, 0);
    symbol.isText = column.isText;
    symbol.length = column.length;
    symbol.isTyped = symbol.hasLength = symbol.isInput = true;
    if (column.length > 0) columns.emplace(&symbol, &column);
  }
  CompilationContext context(source.encoding);
  for (const LinkedTable& table : source.linked) context.linkedTables.Attach(table);
  try {
    if (source.purpose == Purpose::Clause) {
      Lexer lexer(source.text);
      clause = ExpressionParser(lexer, program.tree, program.symbols, context).Parse();
      if (lexer.Current().kind != Token::End) return;
    } else {
      StatementParser(program, source.text, context).Parse();
    }
    FindTypes(program);
    compiles = true;
  } catch (const CompileError& error) {
    failure = error;
  }
}

const KnownColumn* AnalyzedText::ColumnOf(const Node& node) const {
  const auto found = node.kind == Node::Variable ? columns.find(node.symbol) : columns.end();
  return found == columns.end() ? nullptr : found->second;
}

TextView AnalyzedText::Spelling(const Node& leaf) const {
  return Lexer(source.text.substr(leaf.position)).Spelling();
}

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

}  // namespace zolt::programs
