#include "host/api/where.h"

#include <algorithm>

#include "host/extensions/row_language/batch_machine.h"
#include "host/extensions/row_language/emitter.h"
#include "host/extensions/row_language/expression_parser.h"
#include "host/extensions/row_language/machine.h"
#include "host/extensions/row_language/messages.h"

namespace zolt {
namespace {

using namespace programs;

enum AreaOfRow : std::int32_t { kStored, kComputed };

class ClauseProgram : public WhereProgram {
 public:
  explicit ClauseProgram(const std::shared_ptr<const Code>& code)
      : machine(code),
        batchMachine(BatchMachine::CanRun(*code) ? std::make_unique<BatchMachine>(code) : nullptr) {}

  // Code of a clause only reads rows.
  bool Evaluate(const char* row, const char* computed) override {
    char* const areas[] = {const_cast<char*>(row), const_cast<char*>(computed)};
    return machine.Run(areas) != 0;
  }

  std::span<const std::uint16_t> Select(const RowBatch& batch) override {
    const Area areas[] = {{const_cast<char*>(batch.first), batch.rowLength},
                          {const_cast<char*>(batch.computed), batch.computedLength}};
    const std::size_t count = std::min(batch.count, kMaxRows);
    std::uint16_t* end = selected;
    if (batchMachine != nullptr) {
      const std::size_t step = batchMachine->MostLanes();
      for (std::size_t row = 0; row < count; row += step) {
        end = batchMachine->Run(areas, row, std::min(step, count - row), end);
      }
    } else {
      for (std::size_t row = 0; row < count; ++row) {
        *end = static_cast<std::uint16_t>(row);
        end += Evaluate(areas[kStored].Of(row), areas[kComputed].Of(row));
      }
    }
    return {selected, end};
  }

 private:
  Machine machine;
  std::unique_ptr<BatchMachine> batchMachine;
  std::uint16_t selected[kMaxRows + 1];
};

class CompiledClause : public WhereClause {
 public:
  explicit CompiledClause(std::shared_ptr<const Code> compiled) : code(std::move(compiled)) {}
  std::unique_ptr<WhereProgram> CreateProgram() const override {
    return std::make_unique<ClauseProgram>(code);
  }

 private:
  std::shared_ptr<const Code> code;
};

void Resolve(SymbolTable& symbols, const WhereResolver& resolver, Code& code) {
  for (Symbol& symbol : symbols.InOrder()) {
    const std::optional<ValuePlace> column = resolver(symbol.name);
    if (!column) {
      throw CompileError{U"unknown column \"" + symbol.name + U"\"", symbol.position,
                         QJ_E_WHERE_UNKNOWN_NAME};
    }
    symbol.isText = column->isText;
    symbol.length = column->length;
    symbol.place = static_cast<std::int32_t>(code.places.size());
    code.places.push_back({column->isComputed ? kComputed : kStored, column->length, column->offset});
  }
}

std::shared_ptr<const Code> Compile(TextView text, const WhereOptions& options,
                                    const WhereResolver& resolver) {
  Surroundings surroundings(*options.encoding);
  for (const TextView catalog : options.formatCatalogs) surroundings.formatter.AddFormatCatalog(catalog);
  Lexer lexer(text);
  Tree tree;
  SymbolTable symbols;
  ExpressionParser parser(lexer, tree, symbols, surroundings);
  const Node* condition = parser.Parse();
  if (lexer.Current().kind != Token::End) parser.Fail("the expression should end");

  auto code = std::make_shared<Code>();
  code->encoding = options.encoding;
  Resolve(symbols, resolver, *code);
  for (Node& node : tree.nodes) FindType(node);
  Emitter emitter(*code, tree);
  Label isFalse;
  emitter.JumpIf(*condition, false, isFalse);
  emitter.Return(1);
  emitter.Bind(isFalse);
  emitter.Finish();
  return code;
}

}  // namespace

Status CompileWhere(TextView text, const WhereOptions& options, const WhereResolver& resolver,
                    std::shared_ptr<const WhereClause>& clause) {
  try {
    clause = std::make_shared<CompiledClause>(Compile(text, options, resolver));
    return {};
  } catch (const CompileError& error) {
    Report(options.journal, text, error);
    return error.status == QJ_E_WHERE_UNKNOWN_NAME ? error.status : ZOLT_E_WHERE_INVALID;
  }
}

}  // namespace zolt
