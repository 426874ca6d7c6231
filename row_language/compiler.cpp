#include <algorithm>
#include <utility>

#include "row_language/batch_machine.h"
#include "row_language/code_analysis.h"
#include "row_language/derivatives.h"
#include "row_language/machine.h"
#include "row_language/messages.h"
#include "row_language/program_emitter.h"
#include "row_language/program_types.h"
#include "row_language/program_units.h"
#include "row_language/row_programs.h"
#include "row_language/statement_parser.h"

namespace zolt {
namespace {

using namespace programs;

class CompiledProgram : public RowProgram, private Machine::Host {
 public:
  CompiledProgram(const std::shared_ptr<const Code>& compiled, ProgramServices outside,
                  std::int64_t mostJumps)
      : code(compiled), services(std::move(outside)), machine(compiled, this, mostJumps) {
    if (BatchMachine::CanRun(*code)) {
      batchMachine = std::make_unique<BatchMachine>(code, mostJumps);
      returned.resize(batchMachine->MostLanes() + kFilterGroup);
    }
  }

  void StartPass() override { isFirstRow = true; }
  std::string SaveState() const override { return isFirstRow ? std::string() : '+' + machine.SaveState(); }
  void RestoreState(std::string_view saved) override {
    isFirstRow = saved.empty();
    if (!isFirstRow) machine.RestoreState(saved.substr(1));
  }

  Result Run(std::span<char* const> areas, bool withDerivatives) override {
    if (isStopped) return Result::Error;
    if (isFirstRow) machine.StartPass();
    isFirstRow = false;
    return Finish(machine.Run(areas.data(), withDerivatives ? code->derivativesStart : 0));
  }

  Result RunRows(std::span<const ProgramArea> areas, std::size_t count, bool withDerivatives) override {
    std::vector<Area> rows(areas.size());
    std::transform(areas.begin(), areas.end(), rows.begin(), [](const ProgramArea& area) {
      return Area{area.first, area.step, area.denseColumns};
    });
    deleted.clear();
    if (isStopped) return Result::Error;
    constexpr std::size_t kFew = 4;  // rows that are run faster one by one
    std::size_t row = 0;
    while (count - row >= kFew && batchMachine != nullptr && !batchMachine->HasDiverged()) {
      const std::size_t some = std::min(batchMachine->MostLanes(), count - row);
      if (RunBatch(rows, row, some, withDerivatives) == Result::Error) return Result::Error;
      row += some;
    }
    std::vector<char*> addresses(rows.size());
    for (; row < count; ++row) {
      std::transform(rows.begin(), rows.end(), addresses.begin(),
                     [row](const Area& area) { return area.Of(row); });
      if (!Note(row, Run(addresses, withDerivatives))) return Result::Error;
    }
    return Result::Normal;
  }
  std::span<const std::size_t> DeletedRows() const override { return deleted; }

  double& Number(const ProgramSymbol& symbol) override {
    return machine.Number(static_cast<const Symbol&>(symbol).index);
  }

  std::string_view GetString(const ProgramSymbol& symbol) override {
    return machine.Text(static_cast<const Symbol&>(symbol).index);
  }

 private:
  void WarnIf(bool wasOutside) {
    if (wasOutside && !std::exchange(hasWarned, true)) {
      Tell(StatusLevel::Warning, U"An array was read outside its bounds.");
    }
  }

  Result Explain(std::int32_t result) const {
    if (result < kFirstMessage) return static_cast<Result>(result);
    Tell(StatusLevel::Error, code->failureMessages[static_cast<std::size_t>(result - kFirstMessage)]);
    return Result::Error;
  }

  Result Finish(std::int32_t result) {
    static_assert(kFailed == static_cast<std::int32_t>(Result::Error) &&
                  kRowSelected == static_cast<std::int32_t>(Result::Delete));
    WarnIf(machine.WasOutside());
    if (result != Machine::kEndless) return Explain(result);
    isStopped = true;
    Tell(StatusLevel::Error, U"The program was stopped because of an endless loop.");
    return Result::Error;
  }

  bool Note(std::size_t row, Result result) {
    if (result == Result::Delete) deleted.push_back(row);
    return result != Result::Error;
  }

  Result RunBatch(const std::vector<Area>& rows, std::size_t first, std::size_t count, bool withDerivatives) {
    const std::size_t before = deleted.size();
    const std::uint16_t* const end = batchMachine->Run(rows.data(), first, count, returned.data(),
                                                       withDerivatives ? code->derivativesStart : 0);
    WarnIf(batchMachine->WasOutside());
    if (const std::int32_t failure = batchMachine->Failure(); failure != 0) return Explain(failure);
    for (const std::uint16_t* row = returned.data(); row != end; ++row) {
      // `returned` has only the lower 16 bits of row numbers.
      deleted.push_back(first + static_cast<std::uint16_t>(*row - first));
    }
    for (const BatchMachine::UnfinishedLane& unfinished : batchMachine->UnfinishedLanes()) {
      if (!Note(first + unfinished.lane, FinishLane(rows, first, unfinished))) return Result::Error;
    }
    std::sort(deleted.begin() + static_cast<std::ptrdiff_t>(before), deleted.end());
    return Result::Normal;
  }

  Result FinishLane(const std::vector<Area>& rows, std::size_t firstRow,
                    const BatchMachine::UnfinishedLane& unfinished) {
    std::vector<char*> addresses;
    for (const Area& area : rows) addresses.push_back(area.Of(firstRow + unfinished.lane));
    for (std::int32_t i = 0; i < code->numberRegisters; ++i) {
      machine.Number(i) = batchMachine->Number(unfinished.lane, i);
    }
    for (std::int32_t i = 0; i < code->textRegisters; ++i) {
      machine.Text(i) = batchMachine->Text(unfinished.lane, i);
    }
    return Finish(machine.Continue(addresses.data(), unfinished.instruction, unfinished.jumps));
  }

  bool Output() override { return services.output && services.output(); }
  void Put(Slice line) override { Tell(StatusLevel::Plain, code->encoding->Decode(line)); }
  void Tell(StatusLevel level, TextView line) const {
    if (services.journal != nullptr) services.journal->Message(level, line);
  }

  std::shared_ptr<const Code> code;
  ProgramServices services;
  Machine machine;
  std::unique_ptr<BatchMachine> batchMachine;
  std::vector<std::uint16_t> returned;  // lower 16 bits of the numbers of deleted rows
  std::vector<std::size_t> deleted;     // row numbers
  bool isFirstRow = true;
  bool isStopped = false;  // after an endless loop, as later runs would probably not end either
  bool hasWarned = false;
};

class Compiler : public ProgramCompiler {
 public:
  explicit Compiler(const CompilerOptions& given) : options(given), context(*given.encoding) {
    program.writesRows = given.writesRows;
    program.cutsTexts = given.cutsTexts;
    program.tree.marksNoResult = given.marksNoResult;
    if (!given.cutsTexts) program.tree.numberWidth = kWholeNumberWidth;
    context.linkedTables.matchMissing = given.cutsTexts;
  }

  void AddFormatCatalog(TextView catalog) override { context.formatter.AddFormatCatalog(catalog); }
  void AttachLinkedTable(LinkedTable table) override { context.linkedTables.Attach(std::move(table)); }
  std::size_t DeclareArray() override { return areaCount++; }

  ProgramSymbol* BindNumeric(std::size_t area, TextView name, std::int64_t offset) override {
    return Bind(name, area, {.isText = false, .offset = offset});
  }
  ProgramSymbol* BindString(std::size_t area, TextView name, std::int64_t offset,
                            std::int32_t length) override {
    return Bind(name, area, {.isText = true, .offset = offset, .length = length});
  }

  void AddSource(TextView text) override { sources.push_back({Text(text), {}, false}); }
  void AddFormula(TextView text, std::span<const Text> results) override {
    sources.push_back({Text(text), {results.begin(), results.end()}, true});
  }
  Status ParseProgram() override;

  ProgramSymbol* FindSymbol(TextView name) override { return program.symbols.Find(name); }
  std::vector<ProgramSymbol*> Symbols() override {
    std::vector<ProgramSymbol*> list;
    for (Symbol& symbol : program.symbols.InOrder()) list.push_back(&symbol);
    return list;
  }
  bool HasOutputStatement() const override { return program.hasOutput; }

  std::optional<std::vector<DerivativeEntry>> Differentiate(
      std::span<ProgramSymbol* const> functions, std::span<ProgramSymbol* const> variables) override;
  void BindDerivative(std::size_t area, ProgramSymbol& derivative, std::int64_t offset) override {
    SetLocation(static_cast<Symbol&>(derivative), area, {.isText = false, .offset = offset});
  }

  Status GenerateCode() override;
  bool NeedsRowOrder() const override { return code->hasOrder; }
  bool CarriesValues() const override { return code->carriesValues; }
  bool IsPure() const override {
    constexpr std::int64_t kMostRounds = 100;  // as callers may run it again in every pass
    const bool mayFail = !code->arrays.empty();
    return !mayFail && BatchMachine::CanRun(*code) &&
           HasFewRounds(*code, std::min(kMostRounds, options.mostJumps));
  }
  std::unique_ptr<RowProgram> CreateProgram(ProgramServices services) const override {
    return std::make_unique<CompiledProgram>(code, std::move(services), options.mostJumps);
  }

 private:
  struct Source {
    Text text;
    std::vector<Text> results;
    bool isFormula;
  };

  ProgramSymbol* Bind(TextView name, std::size_t area, const ValueLocation& place);
  void SetLocation(Symbol& symbol, std::size_t area, const ValueLocation& place);

  CompilerOptions options;
  CompilationContext context;
  std::size_t areaCount = 0;
  std::vector<Source> sources;
  Program program;
  Differentiator differentiator{program};
  std::vector<BoundLocation> locations;
  std::shared_ptr<const Code> code;
};

ProgramSymbol* Compiler::Bind(TextView name, std::size_t area, const ValueLocation& place) {
  Symbol& symbol = program.symbols.Mention(name, 0);
  if (symbol.isTyped && symbol.isText != place.isText) return nullptr;
  if (place.isText) symbol.length = place.length;
  symbol.isText = place.isText;
  symbol.isTyped = symbol.hasLength = true;
  SetLocation(symbol, area, place);
  return &symbol;
}

void Compiler::SetLocation(Symbol& symbol, std::size_t area, const ValueLocation& place) {
  symbol.location = static_cast<std::int32_t>(locations.size());
  locations.push_back({static_cast<std::int32_t>(area), place});
}

std::optional<std::vector<DerivativeEntry>> Compiler::Differentiate(
    std::span<ProgramSymbol* const> functions, std::span<ProgramSymbol* const> variables) {
  try {
    return differentiator.Differentiate(functions, variables);
  } catch (const CompileError& error) {
    if (options.journal != nullptr) options.journal->Message(StatusLevel::Error, error.message + U'.');
    return {};
  }
}

Status Compiler::ParseProgram() {
  std::size_t source = 0;
  try {
    for (; source < sources.size(); ++source) {
      program.symbols.StartSource(source);
      const auto& [text, results, isFormula] = sources[source];
      StatementParser parser(program, text, context);
      isFormula ? parser.ParseFormula(results) : parser.Parse();
    }
    FindTypes(program);
    FindUnits(program);
  } catch (const CompileError& error) {
    Report(options.journal, sources[error.source.value_or(source)].text, error);
    return ZOLT_E_PROGRAM_INVALID;
  }
  // `start` doesn't apply to texts and bound variables that have a special name.
  for (Symbol& symbol : program.symbols.InOrder()) {
    if (options.marksNoResult && !symbol.isAutomatic) symbol.start = kNoResult;
    if (symbol.isText || symbol.location != kNone) symbol.start.reset();
  }
  std::vector<PositionFormatter> finders;
  for (const Source& each : sources) finders.emplace_back(each.text);
  for (const Symbol& symbol : program.symbols.InOrder()) {
    if (!symbol.isRead || symbol.isAssigned || symbol.isRetained || symbol.location != kNone ||
        symbol.isSpecial)
      continue;
    Report(options.journal, StatusLevel::Warning, finders[symbol.source], symbol.position,
           U"\"" + symbol.name + U"\" is never assigned a value");
  }
  return {};
}

Status Compiler::GenerateCode() {
  auto made = std::make_shared<Code>();
  made->encoding = options.encoding;
  made->locations = locations;
  try {
    EmitProgram(program, *made);
  } catch (const CompileError& error) {
    if (options.journal != nullptr) options.journal->Message(StatusLevel::Error, error.message + U'.');
    return ZOLT_E_PROGRAM_FAILED;
  }
  code = std::move(made);
  return {};
}

}  // namespace

std::unique_ptr<ProgramCompiler> CreateCompiler(const CompilerOptions& options) {
  return std::make_unique<Compiler>(options);
}

}  // namespace zolt
