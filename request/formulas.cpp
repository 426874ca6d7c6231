/*
 * Compiles the programs that work on rows: formulas of computed columns, updates, derivations of
 * new rows, and objectives with their derivatives. The functions at the end create a
 * FormulaCompiler for a single program, and its Compile picks the Run overload by the type of the
 * result. Run binds columns to places in arrays, adds the source, parses it, checks names, binds
 * outputs if there are some, and generates code last, since that code depends on all bindings. The
 * compiler then moves into the result, so an instance can't be used twice.
 */
#include "request/formulas.h"

#include <algorithm>
#include <map>
#include <set>
#include <span>
#include <utility>

#include "host/api/formats.h"
#include "request/columns.h"
#include "request/copied_columns.h"
#include "request/flags.h"
#include "request/grants.h"
#include "request/program_log.h"
#include "request/request_state.h"
#include "runtime/time/date_formats.h"
#include "tables/columns/derived_format.h"
#include "tables/columns/row_layout.h"
#include "tables/partitions.h"
#include "tables/table.h"

namespace zolt {
namespace {

// Whether a program defines computed columns of a table or belongs to a single request.
enum class Owner { Table, Request };

// Whether the format of a column shows different days or seconds by the same text, such as their month.
bool HidesDates(const qjVar& column) {
  // This day and the next one share their month, quarter and year, so a format that shows nothing
  // finer writes the same text for both.
  constexpr double kDate = DayOf(CalendarDate{2024, 8, 14});
  const DateKind kind = DatesOfFormat(column.format);
  if (kind == DateKind::None) return false;
  const auto format = Formatter(*CreateTranscoder(kUtf8)).GetFormat(column.format, column.formatD);
  // Adding 1 to this value gives the next day or, for datetimes, the next second. A format that
  // shows hours and minutes without seconds therefore hides something too.
  const double date = kind == DateKind::Dates ? kDate : kDate * kDayLength;
  const auto textOf = [&](double value) {
    std::string text(static_cast<std::size_t>(std::max(column.formatWidth, std::int64_t{1})), ' ');
    format->Write(value, text);
    return text;
  };
  // A format that can't be loaded counts as hiding nothing. The test for null must come first,
  // because textOf dereferences the format.
  return format && textOf(date) == textOf(date + 1);
}

// Whether the program uses unknown names. The compiler has journaled them, but the language allows them.
bool ReadsUnknown(ProgramCompiler& compiler) {
  return std::ranges::any_of(compiler.Symbols(), &ProgramSymbol::IsUnknown);
}

// Compiles one program: binds its variables to the columns that it may use, checks the names, and describes
// the results.
class FormulaCompiler {
 public:
  FormulaCompiler(RequestContext& request, const ServerTable& itsTable, Owner itsOwner,
                  bool writesRows = false, bool marksNoResult = false)
      : ccx(request),
        table(itsTable),
        owner(itsOwner),
        journal(request.instance.host.CreateJournal("cmpJnl")),
        compiler(CreateCompiler({.encoding = table.encoding,
                                 .journal = journal.get(),
                                 .writesRows = writesRows,
                                 // Other clients expect texts to be truncated. Columns that a table stores
                                 // don't depend on the client.
                                 .cutsTexts = owner == Owner::Table || !IsOurClient(ccx),
                                 .marksNoResult = marksNoResult})),
        columns(std::make_shared<qjVarList>(qjVarList::Namesakes::Keep)) {}

  Status Compile(ComputedColumns& made) {
    return CompileProgram(ccx, *journal, [&] { return Run(made); });
  }
  template <typename Options, typename Program>
  Status Compile(const Options& options, Program& made) {
    return CompileProgram(ccx, *journal, [&] { return Run(options, made); });
  }

 private:
  // Computed values begin at multiples of this size, and AddColumn numbers their places in these
  // units.
  static constexpr std::size_t kSlot = 8;  // bytes
  // 16 MiB, for a derived row as well as for the computed values of a row.
  static constexpr std::size_t kLongestRow = 16 << 20;

  Status Run(ComputedColumns& made);
  Status Run(TextView update, std::unique_ptr<ProgramCompiler>& made);
  Status Run(const DeriveOptions& options, DeriveProgram& made);
  Status Run(const ObjectiveOptions& options, ObjectiveProgram& made);
  Status FindParameters(const std::vector<Text>& names, std::vector<ProgramSymbol*>& found);
  Status Differentiate(ProgramSymbol* objective, std::size_t results, ObjectiveProgram& made);
  Status AddToRow(ProgramSymbol* symbol, DeriveProgram& made);
  Status ChoosePartitioning(DeriveOptions::Partitions wanted, DeriveProgram& made);
  bool ReadsPartitions();
  void BindInputs(const qjVarList& all);  // also adds the format catalogs that programs can use
  Status CheckInputs();
  Status CheckUnknown();
  Status CheckNames(const std::vector<Formula>& formulas);
  Status ReportName(TextView name);
  Status CheckIsFree(TextView name);
  Status AddColumn(TextView name, std::string& start);
  ProgramSymbol* Bind(const qjVar& column);
  qjVar NumberOf(const ProgramSymbol* variable) const;

  RequestContext& ccx;
  const ServerTable& table;
  const Owner owner;
  // Must stand before `compiler`: members are initialized in the order of their declaration, and
  // the compiler is created with this journal.
  const std::unique_ptr<QJJournal> journal;
  std::unique_ptr<ProgramCompiler> compiler;
  // The columns that the program can use. For formulas AddColumn appends the computed ones, and
  // compileFormulas makes the result the table's own list.
  const std::shared_ptr<qjVarList> columns;
  // Without columns whose name an earlier column has already taken.
  std::vector<std::pair<const qjVar*, const ProgramSymbol*>> inputs;
  std::set<const ProgramSymbol*> inRow;  // columns and variables that are in the new row
};

Status FormulaCompiler::Run(ComputedColumns& made) {
  BindInputs(*table.columns);
  for (const Formula& formula : made.formulas) {
    // The list contains only inputs so far. If two formulas make a column of the same name, both
    // pass here and the second one fails in AddColumn.
    for (const Text& name : formula.names) RETURN_IF_FAILED(CheckIsFree(name));
    owner == Owner::Table ? compiler->AddFormula(formula.program, formula.names)
                          : compiler->AddSource(formula.program);
  }
  RETURN_IF_FAILED(compiler->ParseProgram());
  RETURN_IF_FAILED(CheckInputs());
  RETURN_IF_FAILED(owner == Owner::Table ? CheckNames(made.formulas) : CheckUnknown());
  // Follows parsing, because the symbols then tell the type and length of each column, and
  // precedes code generation, because AddColumn binds the places that the code writes to.
  for (const Formula& formula : made.formulas) {
    for (const Text& name : formula.names) RETURN_IF_FAILED(AddColumn(name, made.start));
  }
  RETURN_IF_FAILED(compiler->GenerateCode());
  const bool isDivided = ccx.Grid().Size() > 1 && !table.partitions;
  // Refused only if everything comes together: columns brought by a request of our own client,
  // several processes, a table without partitions, and values that are carried from row to row. A
  // table's own formulas pass.
  if (owner == Owner::Request && IsOurClient(ccx) && isDivided && compiler->CarriesValues()) {
    journal->Message(StatusLevel::Error,
                     U"On a grid, computed columns can't use values of previous rows. Use 'zolt derive' to "
                     U"compute such values.");
    return ZOLT_E_PROGRAM_INVALID;
  }
  made.columns = columns;
  made.program = std::move(compiler);
  return {};
}

void FormulaCompiler::BindInputs(const qjVarList& all) {
  for (const TextView catalog : owner == Owner::Table ? FormatCatalogs(table) : FormatCatalogs(ccx)) {
    compiler->AddFormatCatalog(catalog);
  }
  for (const qjVar& column : all) {
    // The formulas of a table are compiled together and replace its whole column list. Its former
    // computed columns, which have negative offsets, are left out, since CheckIsFree would
    // otherwise find the names of the formulas taken.
    const bool isInput = owner == Owner::Table ? column.offset >= 0 : !IsHidden(ccx.visible, column);
    if (isInput) columns->AddVar(column);
  }
  // The order of these calls matters: they create arrays 0 and 1, and Bind uses `isComputed` as
  // the number of the array.
  compiler->DeclareArray();  // the row
  compiler->DeclareArray();  // its computed values
  for (const qjVar& column : *columns) {
    if (compiler->FindSymbol(column.name)) continue;  // with equal names the first column counts
    ProgramSymbol* const symbol = Bind(column);
    // Distinguishes columns from variables of the program: AddToRow copies inputs instead of
    // binding them, and FindParameters refuses them.
    symbol->isInput = true;
    symbol->unit = UnitOf(column);
    inputs.emplace_back(&column, symbol);
  }
}

ProgramSymbol* FormulaCompiler::Bind(const qjVar& column) {
  const ValueLocation place = PlaceOf(column);
  const std::size_t area = place.isComputed;
  return place.isText ? compiler->BindString(area, column.name, place.offset, place.length)
                      : compiler->BindNumeric(area, column.name, place.offset);
}

// Values that are derived from dates, for example, are shown as dates: as whole ones, since month + 14 isn't
// a month.
qjVar FormulaCompiler::NumberOf(const ProgramSymbol* variable) const {
  // The variable is null if a request announces a column that its program doesn't mention. The
  // column is then described without a source column.
  qjVar column = DerivedNumberColumn(variable ? static_cast<const qjVar*>(variable->unit.column) : nullptr,
                                     ValueRelation::Value);
  if (!IsOurClient(ccx) || !HidesDates(column)) return column;
  const bool hasTime = DatesOfFormat(column.format) == DateKind::DateTimes;
  column.format = hasTime ? U"E8601DT" : U"E8601DA";
  column.formatD = 0;
  column.formatWidth = column.formatW = DateTextWidth(hasTime, 0);
  return column;
}

Status FormulaCompiler::Run(TextView update, std::unique_ptr<ProgramCompiler>& made) {
  BindInputs(ColumnsOf(ccx.visible));
  compiler->AddSource(update);
  RETURN_IF_FAILED(compiler->ParseProgram());
  // Comes before the general test for unknown names, so that a name outside the grant is reported
  // as such and not just as an invalid program.
  RETURN_IF_FAILED(CheckUnknown());
  // Updating all rows with missing values is never intended.
  if (ReadsUnknown(*compiler)) return ZOLT_E_PROGRAM_INVALID;
  bool changesRows = false;
  for (const auto& [column, symbol] : inputs) {
    if (symbol->isRead || symbol->isAssigned) RETURN_IF_FAILED(CheckVarWithSig(ccx, *column));
    // For other clients this has no effect, see UpdateTableData.
    if (IsOurClient(ccx) && symbol->isAssigned && IsPartitionColumn(table, *column)) {
      return journal->Report(ZOLT_E_UPDATE_PARTITION_VAR, {TextView(column->name)});
    }
    // A negative offset belongs to a computed column, which has no stored value that an update
    // could replace.
    if (symbol->isAssigned && column->offset < 0) {
      return journal->Report(ZOLT_E_WRITE_COMPUTED_COLUMN,
                             {TextView(column->name), TextView(table.wideName)});
    }
    changesRows |= symbol->isAssigned;
  }
  // Hidden columns weren't bound, so an assignment to one looks like an assignment to a variable.
  // If no column changes, such a name is reported in preference to the missing output.
  for (const ProgramSymbol* const symbol : compiler->Symbols()) {
    if (!changesRows && symbol->isAssigned) RETURN_IF_FAILED(CheckName(ccx, ccx.visible, symbol->name));
  }
  if (!changesRows) return journal->Report(ZOLT_E_PROGRAM_WITHOUT_OUTPUT);
  RETURN_IF_FAILED(compiler->GenerateCode());
  made = std::move(compiler);
  return {};
}

Status FormulaCompiler::Run(const DeriveOptions& options, DeriveProgram& made) {
  if (options.program.empty()) return journal->Report(ZOLT_E_PROGRAM_MISSING);
  BindInputs(ColumnsOf(ccx.visible));
  // Must be the third array, directly after the two of BindInputs: AddToRow binds to it by the
  // number 2.
  compiler->DeclareArray();  // the new row
  for (const LinkedTable& linked : options.linked) compiler->AttachLinkedTable(linked);
  compiler->AddSource(options.program);
  RETURN_IF_FAILED(compiler->ParseProgram());
  RETURN_IF_FAILED(CheckInputs());
  RETURN_IF_FAILED(CheckUnknown());
  std::vector<ProgramSymbol*> given;
  // AddToRow skips names without a symbol, so those that the grant doesn't cover have to be
  // refused beforehand.
  for (const std::vector<Text>& names : {options.variables, options.columns}) {
    for (const Text& name : names) {
      if (!compiler->FindSymbol(name)) RETURN_IF_FAILED(CheckName(ccx, ccx.visible, name));
    }
  }
  for (const Text& name : options.variables) given.push_back(compiler->FindSymbol(name));
  if (options.variables.empty()) {
    given = compiler->Symbols();
    // CheckInputs has already refused programs that assign columns, so what remains are the
    // program's own variables.
    std::erase_if(given, [](const ProgramSymbol* symbol) {
      return symbol->kind != ProgramSymbol::Variable || !symbol->isAssigned || symbol->isDropped;
    });
  }
  for (ProgramSymbol* const symbol : given) RETURN_IF_FAILED(AddToRow(symbol, made));
  // Tested before `options.columns` are added, because columns that are merely carried along don't
  // count as output. A column that is named in `options.variables` does count.
  if (made.layout.Columns()->empty()) return journal->Report(ZOLT_E_PROGRAM_WITHOUT_OUTPUT);
  for (const Text& name : options.columns) RETURN_IF_FAILED(AddToRow(compiler->FindSymbol(name), made));
  RETURN_IF_FAILED(ChoosePartitioning(options.partitions, made));
  made.clearsRows = ccx.header.flags2 & flag2::clearRows;
  RETURN_IF_FAILED(compiler->GenerateCode());
  made.program = std::move(compiler);
  return {};
}

bool FormulaCompiler::ReadsPartitions() {
  // A table column with one of these names is an input and takes precedence, so reading it doesn't
  // count as reading partitions.
  const auto isRead = [&](TextView name) {
    const ProgramSymbol* const symbol = compiler->FindSymbol(name);
    return symbol && symbol->isSpecial && !symbol->isInput;
  };
  return isRead(U"__first_in_partition") || isRead(U"__last_in_partition");
}

Status FormulaCompiler::ChoosePartitioning(DeriveOptions::Partitions wanted, DeriveProgram& made) {
  using enum DeriveOptions::Partitions;
  if (!table.partitions) return {};
  made.readsPartitions = ReadsPartitions();
  made.isPartitioned = wanted == Always || (wanted == WhenRead && made.readsPartitions);
  // Programs that read the partition marks need the grant for the partition columns even if the
  // new table isn't partitioned.
  if (made.readsPartitions || made.isPartitioned) RETURN_IF_FAILED(CheckPartitionColumns(ccx));
  if (!made.isPartitioned) return {};
  // The rows of a partitioned result must contain its key. Columns that were requested before are
  // in `inRow` and aren't added twice.
  for (const qjVar* const column : PartitionColumns(table)) {
    RETURN_IF_FAILED(AddToRow(compiler->FindSymbol(column->name), made));
  }
  return {};
}

// Ignores names that the program doesn't know and those that are in the new row already.
Status FormulaCompiler::AddToRow(ProgramSymbol* symbol, DeriveProgram& made) {
  if (!symbol || !inRow.insert(symbol).second) return {};
  // An input reaches the new row by a move, outside the program. A variable is bound to its place
  // there instead, so the generated code stores it. Special symbols are accepted but get no
  // column.
  if (symbol->isInput) {
    const qjVar& column = *columns->FindName(symbol->name);
    RETURN_IF_FAILED(CheckVarWithSig(ccx, column));
    made.copies.push_back(CopyColumn(table, column, made.layout));
  } else if (!symbol->isSpecial) {
    constexpr std::size_t kNewRow = 2;
    if (symbol->isText) {
      const qjVar& column = made.layout.AddChrVar(symbol->name, symbol->length);
      compiler->BindString(kNewRow, symbol->name, column.offset, symbol->length);
    } else {
      compiler->BindNumeric(kNewRow, symbol->name, made.layout.AddVar(NumberOf(symbol), symbol->name).offset);
    }
  }
  // Tested after each addition, so a long list fails at the first column that exceeds the limit. A
  // row of exactly 16 MiB is still accepted.
  return made.layout.RowLength() <= kLongestRow ? Status() : ZOLT_E_NO_MEMORY;
}

Status FormulaCompiler::Run(const ObjectiveOptions& options, ObjectiveProgram& made) {
  if (options.program.empty()) return journal->Report(ZOLT_E_PROGRAM_MISSING);
  BindInputs(ColumnsOf(ccx.visible));
  compiler->AddSource(options.program);
  RETURN_IF_FAILED(compiler->ParseProgram());
  RETURN_IF_FAILED(CheckInputs());
  constexpr TextView kObjective = U"_objfnc_";
  ProgramSymbol* const objective = compiler->FindSymbol(kObjective);
  if (!objective || !objective->isAssigned || objective->isText)
    return journal->Report(ZOLT_E_PROGRAM_WITHOUT_OBJECTIVE);
  RETURN_IF_FAILED(FindParameters(options.parameters, made.parameters));
  if (made.parameters.empty()) return journal->Report(ZOLT_E_PROGRAM_WITHOUT_PARAMETER);

  const std::size_t parameters = compiler->DeclareArray(), results = compiler->DeclareArray();
  std::int64_t offset = 0;
  // Parameters lie 8 bytes apart in the order of `made.parameters`: the third one is at offset 16.
  for (const ProgramSymbol* const symbol : made.parameters) {
    compiler->BindNumeric(parameters, symbol->name, std::exchange(offset, offset + 8));
  }
  if (options.hasDerivatives) RETURN_IF_FAILED(Differentiate(objective, results, made));
  made.readsPartitions = ReadsPartitions();
  // The objective takes the first 8 bytes of the results; Differentiate places derivatives by
  // `made.results` in the same array.
  compiler->BindNumeric(results, kObjective, 0);
  RETURN_IF_FAILED(compiler->GenerateCode());
  made.program = std::move(compiler);
  return {};
}

// Ignores names that the program doesn't know.
Status FormulaCompiler::FindParameters(const std::vector<Text>& names, std::vector<ProgramSymbol*>& found) {
  for (std::size_t i = 0; i < names.size(); ++i) {
    ProgramSymbol* const symbol = compiler->FindSymbol(names[i]);
    if (!symbol || std::ranges::count(found, symbol) > 0) continue;
    // Counts from 1 in the list as given, including skipped names: if the first of two names is
    // unknown, an error in the second still reports place 2.
    const auto place = static_cast<std::int64_t>(i) + 1;
    if (symbol->isInput) {
      return journal->Report(ZOLT_E_PARAMETER_IS_COLUMN,
                             {place, TextView(names[i]), TextView(table.wideName)});
    }
    if (symbol->isAssigned || symbol->isSpecial || symbol->isText) {
      return journal->Report(ZOLT_E_PROGRAM_ASSIGNS_PARAMETER, {place, TextView(names[i])});
    }
    found.push_back(symbol);
  }
  // Only an empty list selects parameters automatically. If names were given but the program knows
  // none of them, `found` stays empty and Run reports a missing parameter.
  if (!names.empty()) return {};
  found = compiler->Symbols();
  std::erase_if(found, [](const ProgramSymbol* symbol) {
    // What remains are numbers that the program uses without defining them: neither columns nor
    // assigned, special or retained variables.
    return symbol->kind != ProgramSymbol::Variable || symbol->isText || symbol->isAssigned ||
           symbol->isInput || symbol->isSpecial || symbol->isRetained;
  });
  return {};
}

Status FormulaCompiler::Differentiate(ProgramSymbol* objective, std::size_t results, ObjectiveProgram& made) {
  const auto gradient = compiler->Differentiate({&objective, 1}, made.parameters);
  if (!gradient) return journal->Report(ZOLT_E_PROGRAM_NOT_DIFFERENTIABLE);
  std::vector<ProgramSymbol*> first;
  for (const DerivativeEntry& entry : *gradient) first.push_back(entry.symbol);
  // Differentiating each first derivative again by all parameters gives the second derivatives;
  // `function` of an entry then refers to a place in `first`.
  const auto hessian = compiler->Differentiate(first, made.parameters);
  if (!hessian) return journal->Report(ZOLT_E_PROGRAM_NOT_DIFFERENTIABLE);

  // Entries can share a symbol. It is bound once, and later entries reuse its place.
  std::map<const ProgramSymbol*, std::size_t> places;
  const auto bind = [&](ProgramSymbol& symbol) -> ObjectiveProgram::Derivative {
    // Any other kind of symbol is a constant here: it takes no space in the results, and its value
    // is passed along with place 0, which is that of the objective.
    if (symbol.kind != ProgramSymbol::Derivative) return {0, symbol.value};
    const auto [known, isNew] = places.try_emplace(&symbol, made.results);
    // Place 3, for example, begins at byte 24; `made.results` grows with each distinct derivative.
    if (isNew) compiler->BindDerivative(results, symbol, static_cast<std::int64_t>(8 * made.results++));
    return {known->second, 0};
  };
  for (ProgramSymbol* const symbol : first) made.gradient.push_back(bind(*symbol));
  for (const DerivativeEntry& entry : *hessian) {
    // The matrix is symmetric, so one triangle with the diagonal is enough: with 3 parameters at
    // most 6 of 9 entries.
    if (entry.variable <= entry.function) made.hessian.push_back(bind(*entry.symbol));
  }
  return {};
}

// Row filters may use computed columns, so other programs can't assign them either.
Status FormulaCompiler::CheckInputs() {
  for (const auto& [column, symbol] : inputs) {
    if (symbol->isAssigned) return journal->Report(ZOLT_E_PROGRAM_ASSIGNS_INPUT, {TextView(column->name)});
    // Formulas of a table belong to no single request, so the grant of the request that compiles
    // them isn't applied.
    if (symbol->isRead && owner == Owner::Request) RETURN_IF_FAILED(CheckVarWithSig(ccx, *column));
  }
  return {};
}

// With a limited grant, hidden columns look like columns that don't exist, and no other column can have their
// names.
Status FormulaCompiler::CheckUnknown() {
  for (const ProgramSymbol* const symbol : compiler->Symbols()) {
    if (symbol->IsUnknown()) RETURN_IF_FAILED(CheckName(ccx, ccx.visible, symbol->name));
  }
  return {};
}

// Refuses what the language allows but what would leave a stored column without values forever: unknown
// names, which the compiler has journaled, and formulas that don't assign their column.
Status FormulaCompiler::CheckNames(const std::vector<Formula>& formulas) {
  if (ReadsUnknown(*compiler)) return ZOLT_E_PROGRAM_INVALID;
  for (const Formula& formula : formulas) {
    // Only the first name of a formula has to be assigned. The list of names must not be empty,
    // since front() requires an element.
    const ProgramSymbol* const symbol = compiler->FindSymbol(formula.names.front());
    if (!symbol || !symbol->isAssigned) return journal->Report(ZOLT_E_PROGRAM_WITHOUT_OUTPUT);
  }
  return {};
}

Status FormulaCompiler::ReportName(TextView name) {
  return journal->Report(ZOLT_E_TEMPORARY_COLUMN_EXISTS, {name, TextView(table.wideName)});
}

Status FormulaCompiler::CheckIsFree(TextView name) {
  return columns->FindName(name) ? ReportName(name) : Status();
}

Status FormulaCompiler::AddColumn(TextView name, std::string& start) {
  const ProgramSymbol* symbol = compiler->FindSymbol(name);
  const bool isText = symbol && symbol->isText;
  qjVar column = isText ? CharacterColumn(name, symbol->length) : NumberOf(symbol);
  column.name = name;
  // Continues the tags after the last column, so the list must stay in the order in which columns
  // were added.
  column.tag = columns->empty() ? 1 : (*columns)[columns->size() - 1].tag + 1;
  // Negative offsets number the slots from -1 downwards: if `start` already has 24 bytes, the
  // column gets -4. This must be computed before `start` grows.
  column.offset = -static_cast<std::int32_t>(start.size() / kSlot) - 1;
  // Rounds up to whole slots: a text of 10 bytes takes 2 of them, or 16 bytes.
  const auto slots = (static_cast<std::size_t>(column.length) + kSlot - 1) / kSlot;

  RETURN_IF_FAILED(CheckIsFree(name));  // including the columns that have been added in the meantime
  if (Bind(column)->isSpecial) return ReportName(name);
  // `start` holds the initial contents of the computed values: blanks for texts, zero bytes for
  // numbers.
  start.append(slots * kSlot, isText ? ' ' : '\0');
  columns->AddVar(std::move(column));
  return start.size() <= kLongestRow ? Status() : ZOLT_E_NO_MEMORY;
}

}  // namespace

ProgramUnit UnitOf(const qjVar& column) { return {DatesOfFormat(column.format), &column}; }

Status compileFormulas(RequestContext& ccx, ServerTable& table, std::vector<Formula> formulas) {
  auto made = std::make_shared<ComputedColumns>();
  made->formulas = std::move(formulas);
  RETURN_IF_FAILED(FormulaCompiler(ccx, table, Owner::Table).Compile(*made));
  // Reached only after success, so a failed compilation leaves the table's columns and formulas as
  // they were. Without formulas the list consists of the stored columns alone.
  table.columns = made->columns;
  table.computed = made->formulas.empty() ? nullptr : std::move(made);
  return {};
}

Status CompileUpdate(RequestContext& ccx, TextView program, bool marksNoResult,
                     std::unique_ptr<ProgramCompiler>& made) {
  return FormulaCompiler(ccx, *ccx.visible.table, Owner::Request, false, marksNoResult)
      .Compile(program, made);
}

Status CompileDerive(RequestContext& ccx, const DeriveOptions& options, DeriveProgram& made) {
  return FormulaCompiler(ccx, *ccx.visible.table, Owner::Request, true).Compile(options, made);
}

Status CompileObjective(RequestContext& ccx, const ObjectiveOptions& options, ObjectiveProgram& made) {
  return FormulaCompiler(ccx, *ccx.visible.table, Owner::Request).Compile(options, made);
}

void UseTemporaryColumns(RequestContext& ccx, std::shared_ptr<const ComputedColumns> brought) {
  MutableStateOf(ccx).visible.computed = std::move(brought);
}

Status AddTemporaryColumns(RequestContext& ccx, VisibleTable& visible, Formula formula) {
  auto made = std::make_shared<ComputedColumns>();
  RETURN_IF_FAILED(CompileClause(ccx, visible, {}, made->visible));
  made->ofTable = visible.table->computed;
  // The request's values follow those that the table computes itself, so their places don't
  // collide: after 16 bytes of the table, the first new column gets offset -3.
  if (made->ofTable) made->start = made->ofTable->start;
  made->formulas.push_back(std::move(formula));
  RETURN_IF_FAILED(FormulaCompiler(ccx, *visible.table, Owner::Request).Compile(*made));
  // Replaced last, so that `visible` keeps its former computed columns if the compilation fails.
  visible.computed = std::move(made);
  return {};
}

Status AddTemporaryColumns(RequestContext& ccx, Formula formula) {
  return AddTemporaryColumns(ccx, MutableStateOf(ccx).visible, std::move(formula));
}

}  // namespace zolt
