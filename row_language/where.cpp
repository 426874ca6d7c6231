#include "row_language/where.h"

#include <algorithm>

#include "row_language/batch_machine.h"
#include "row_language/emitter.h"
#include "row_language/expression_parser.h"
#include "row_language/machine.h"
#include "row_language/messages.h"
#include "row_language/rank_filter.h"

namespace zolt {
namespace {

using namespace programs;

// A compiled clause. Each column is an area of its own, since its values may be stored apart from the rows.
struct Clause {
  Code code;
  std::vector<ValueLocation> columns;
  std::vector<Condition> conditions{};
};

class ClauseProgram : public WhereProgram {
 public:
  explicit ClauseProgram(const std::shared_ptr<const Clause>& itsClause)
      : clause(itsClause),
        areas(clause->columns.size()),
        values(clause->columns.size()),
        machine({clause, &clause->code}),
        rankFilter(clause->conditions),
        batchMachine(BatchMachine::CanRun(clause->code)
                         ? std::make_unique<BatchMachine>(std::shared_ptr<const Code>(clause, &clause->code))
                         : nullptr) {}

  bool Evaluate(const char* row, const char* computed) override {
    FindAreas({.first = row, .computed = computed});
    return Evaluate(0);
  }

  std::span<const std::uint16_t> Select(const RowBatch& batch) override {
    if (const std::uint16_t* const last = rankFilter.Select(batch, selected)) return {selected, last};
    FindAreas(batch);
    const std::size_t count = std::min(batch.count, kMaxRows);
    std::uint16_t* end = selected;
    if (batchMachine != nullptr) {
      const std::size_t step = batchMachine->MostLanes();
      for (std::size_t row = 0; row < count; row += step) {
        end = batchMachine->Run(areas.data(), row, std::min(step, count - row), end);
      }
    } else {
      for (std::size_t row = 0; row < count; ++row) {
        *end = static_cast<std::uint16_t>(row);
        end += Evaluate(row);
      }
    }
    return {selected, end};
  }

 private:
  void FindAreas(const RowBatch& batch) {
    for (std::size_t i = 0; i < areas.size(); ++i) {
      const ColumnValues column = batch.Values(clause->columns[i]);
      areas[i] = {const_cast<char*>(column.first), column.step};  // clauses only read
    }
  }
  bool Evaluate(std::size_t row) {
    for (std::size_t i = 0; i < areas.size(); ++i) values[i] = areas[i].Of(row);
    return machine.Run(values.data()) != 0;
  }

  const std::shared_ptr<const Clause> clause;
  std::vector<Area> areas;    // by column
  std::vector<char*> values;  // of one row
  Machine machine;
  RankFilter rankFilter;
  std::unique_ptr<BatchMachine> batchMachine;
  std::uint16_t selected[kMaxRows + kFilterGroup];
};

class CompiledClause : public WhereClause {
 public:
  explicit CompiledClause(std::shared_ptr<const Clause> compiled) : clause(std::move(compiled)) {}
  std::unique_ptr<WhereProgram> CreateProgram() const override {
    return std::make_unique<ClauseProgram>(clause);
  }

 private:
  std::shared_ptr<const Clause> clause;
};

void Resolve(SymbolTable& symbols, const WhereResolver& resolver, Clause& clause) {
  for (Symbol& symbol : symbols.InOrder()) {
    const std::optional<ValueLocation> column = resolver(symbol.name);
    if (!column) {
      throw CompileError{U"unknown column \"" + symbol.name + U"\"", symbol.position,
                         QJ_E_WHERE_UNKNOWN_NAME};
    }
    symbol.isText = column->isText;
    symbol.length = column->length;
    symbol.location = static_cast<std::int32_t>(clause.columns.size());
    clause.code.locations.push_back({symbol.location, {.isText = column->isText, .length = column->length}});
    clause.columns.push_back(*column);
  }
}

// `current` is set to the text that is being parsed.
std::shared_ptr<const Clause> Compile(const std::vector<WhereText>& texts, const Transcoder& encoding,
                                      TextView& current) {
  auto clause = std::make_shared<Clause>();
  Code& code = clause->code;
  code.encoding = &encoding;
  Tree tree;
  std::deque<SymbolTable> symbols;
  std::vector<const Node*> conditions;
  const auto chooseWidth = [&](const WhereText& text) {
    tree.numberWidth = text.hasAllDigits ? kWholeNumberWidth : kNumberWidth;
  };
  for (const WhereText& each : texts) {
    current = each.text;
    chooseWidth(each);
    CompilationContext context(encoding);
    for (const TextView catalog : each.formatCatalogs) context.formatter.AddFormatCatalog(catalog);
    Lexer lexer(each.text);
    ExpressionParser parser(lexer, tree, symbols.emplace_back(), context);
    conditions.push_back(parser.Parse());
    if (lexer.Current().kind != Token::End) parser.Fail("unexpected text");
    Resolve(symbols.back(), each.resolver, *clause);
  }
  for (Node& node : tree.nodes) FindType(node);
  Emitter emitter(code, tree);
  Label isFalse;
  for (std::size_t i = 0; i < texts.size(); ++i) {
    chooseWidth(texts[i]);
    emitter.JumpIf(*conditions[i], false, isFalse);
  }
  emitter.Return(kRowSelected);
  emitter.Bind(isFalse);
  emitter.Finish();
  clause->conditions = FindConditions(code, clause->columns);
  return clause;
}

}  // namespace

Status CompileWhere(const std::vector<WhereText>& texts, const WhereOptions& options,
                    std::shared_ptr<const WhereClause>& clause) {
  TextView text;
  try {
    clause = std::make_shared<CompiledClause>(Compile(texts, *options.encoding, text));
    return {};
  } catch (const CompileError& error) {
    Report(options.journal, text, error);
    return error.status == QJ_E_WHERE_UNKNOWN_NAME ? error.status : ZOLT_E_WHERE_INVALID;
  }
}

}  // namespace zolt
