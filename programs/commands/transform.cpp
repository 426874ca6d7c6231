#include "client/transform.h"

#include <cstdio>
#include <map>

#include "client/columns.h"
#include "client/results.h"
#include "client/tables.h"
#include "engines/transform/transformation.h"
#include "host/api/formats.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/shown_rows.h"
#include "programs/commands/text_table.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"

namespace zolt {
namespace {

template <typename Method>
using Words = std::map<std::string, Method>;

const Words<Imputation> kImputations{{"mean", Imputation::Mean},
                                     {"median", Imputation::Median},
                                     {"min", Imputation::Minimum},
                                     {"max", Imputation::Maximum}};
const Words<OutlierTreatment> kTreatments{{"trim", OutlierTreatment::Trim},
                                          {"winsor", OutlierTreatment::Winsor}};
const Words<FunctionType> kFunctions{
    {"center", FunctionType::Center}, {"standardize", FunctionType::Standardize},
    {"range", FunctionType::Range},   {"square", FunctionType::Power},
    {"exp", FunctionType::Exp},       {"sqrt", FunctionType::Sqrt},
    {"log", FunctionType::Log},       {"inverse", FunctionType::Inverse},
    {"arcsin", FunctionType::ArcSin}, {"sinh", FunctionType::Sinh},
    {"cosh", FunctionType::Cosh},     {"tanh", FunctionType::Tanh},
    {"abs", FunctionType::Abs}};
const Words<Binning> kBinnings{
    {"equal", Binning::Bucket}, {"quantile", Binning::Quantile}, {"mdlp", Binning::Mdlp},
    {"tree", Binning::Tree},    {"chisplit", Binning::ChiSplit}, {"chimerge", Binning::ChiMerge},
    {"echi2", Binning::EChi2},  {"khiops", Binning::Khiops},     {"monotone", Binning::MonotoneEvidence}};

template <typename Method>
void Choose(const Words<Method>& words, const std::string& word, std::int32_t& code) {
  if (!word.empty()) code = static_cast<std::int32_t>(words.at(word));
}

struct TransformOptions : TableRows {
  std::vector<std::string> columns, carried;
  std::string imputation, outliers, function, method, target, event, weight, kept, name;
  std::vector<double> percents;
  int bins = 0;
  bool wantsCode = false, wantsBins = false;

  TransformWish Wish() const;
  // Of the target, if one is named: whether a row has it is a column that only this question knows.
  void AddEvent(const ServerAddress& server, Selection& rows, TransformWish& wish) const;
};

TransformWish TransformOptions::Wish() const {
  TransformWish wish{.carried = Decode(carried), .weight = Decode(weight)};
  ColumnPhases& phases = wish.phases.emplace_back(ColumnPhases{Decode(name), Decode(columns)});
  TransSpecRequest& options = phases.options;
  if (const auto word = kImputations.find(imputation); word != kImputations.end()) {
    options.imputeMethod = static_cast<std::int32_t>(word->second);
  } else if (!imputation.empty()) {
    options.imputeMethod = static_cast<std::int32_t>(Imputation::Value);
    options.imputeValue = std::stod(imputation);
  }
  Choose(kTreatments, outliers, options.outlierTreat);
  if (!percents.empty()) {
    if (percents[0] >= percents[1]) throw CLI::ValidationError("--at", "The second one isn't larger.");
    options.outlierMethod = static_cast<std::int32_t>(OutlierBounds::Percentile);
    options.outlierLowPerc = percents[0], options.outlierUppPerc = percents[1];
  }
  Choose(kFunctions, function, options.funcMethod);
  options.nBinsRequested = options.maxNBins = options.treeBins = bins;
  if (bins > 0 || !method.empty() || !target.empty())
    options.binningMethod = static_cast<std::int32_t>(Binning::Bucket);
  Choose(kBinnings, method, options.binningMethod);
  options.treeCriterion = 1;  // its ratio would set a few rows apart from all others

  TransRequestParms& parameters = wish.parameters;
  if (!target.empty()) {
    phases.targets = {Decode(target)};
    parameters.hasStatistics = parameters.statistics[3] = 1;
    parameters.woeAdjust = 0.5;
  }
  parameters.scoreTable = !kept.empty();
  parameters.allVars = carried.empty();
  parameters.defaultBinningInit =
      static_cast<std::int32_t>(FirstBins::Quantile);  // widths fail skewed columns
  parameters.wantScoreCode = wantsCode;
  parameters.codeFlags[1] = 1;
  parameters.formatWidth = 32;
  parameters.wantBinDetails = wantsBins;
  return wish;
}

void TransformOptions::AddEvent(const ServerAddress& server, Selection& rows, TransformWish& wish) const {
  if (event.empty()) return;
  const Text column = Decode(target), value = Decode(event);
  const std::vector<ColumnInfo> known = AskColumnInfo(server, table);
  const ColumnInfo* const found = FindColumn(known, column);
  if (!found) throw CLI::ValidationError("--target", "There is no such column.");
  const bool isText = found->record.type != qjVar::kNumeric;
  if (!isText && !TextToNumber(Trimmed(event))) {
    throw CLI::ValidationError("--event", "The column has numbers only.");
  }
  const Text literal = GenerateNLiteral(column);
  const Text isEvent =
      FreeName(U"_event_", [&](TextView wanted) { return FindColumn(known, wanted) != nullptr; });
  rows.columns = wish.phases[0].targets = {isEvent};
  // Computed columns are 0 until they get a value.
  rows.program = isEvent + U" = .; if not missing(" + literal + U") then " + isEvent + U" = " + literal +
                 U" = " + (isText ? U'\'' + DupSingleQuote(value) + U'\'' : value) + U';';
  wish.phases[0].events = {"1"};
  // The server knows the helper alone as the target.
  std::vector<Text>& inputs = wish.phases[0].columns;
  if (inputs.empty()) {
    for (const ColumnInfo& each : known) {
      const Text input(FieldText(each.record.name));
      if (each.record.type == qjVar::kNumeric && !IsSameName(input, column)) inputs.push_back(input);
    }
    if (inputs.empty()) throw std::runtime_error("There are no numbers to transform beside " + target + ".");
  } else if (std::ranges::any_of(inputs, [&](const Text& input) { return IsSameName(input, column); })) {
    throw std::runtime_error(target + " is the target, so it can't be transformed, too.");
  }
  std::fill_n(wish.parameters.statistics, 3, std::uint8_t{1});
}

// Texts among the columns that people name stay as they are, as long as there are numbers.
void TellTexts(const ServerAddress& server, const TransformOptions& options) {
  if (options.columns.empty()) return;
  const std::vector<ColumnInfo> known = AskColumnInfo(server, options.table);
  for (const std::string& name : options.columns) {
    const ColumnInfo* const column = FindColumn(known, Decode(name));
    if (!column || column->record.type == qjVar::kNumeric) continue;
    std::fprintf(stderr, "%s has texts, which aren't transformed.\n", WithoutControls(name).c_str());
  }
}

// Of a variable with dates those numbers are dates that stand for values of it.
std::string CellText(const QJTable& table, const QJTabColumn& column, std::size_t row,
                     const DateColumns& dates) {
  constexpr TextView kValues[] = {U"ImputedValue", U"OutlierLowThreshold", U"OutlierUppThreshold",
                                  U"FuncLoc"};
  const Text variable = Decode(ColumnNamed(table, U"Variable", CellType::Character).TextAt(row));
  if (column.Name() == U"Range" && dates.Has(variable)) {
    return dates.Show(variable, NumbersNamed(table, U"MinInBin")[row]) + " - " +
           dates.Show(variable, NumbersNamed(table, U"MaxInBin")[row]);
  }
  if (!column.IsNumeric()) return Trimmed(column.TextAt(row));
  const double value = column.Numbers()[row];
  return std::ranges::count(kValues, column.Name()) > 0 ? dates.Show(variable, value) : NumberText(value);
}

// Some columns of a result table, as far as it has them, under other headings.
void PrintColumns(const QJTable& table, const std::vector<std::pair<TextView, const char*>>& wanted,
                  const DateColumns& dates) {
  std::vector<const QJTabColumn*> columns;
  std::vector<Heading> headings;
  for (const auto& [name, heading] : wanted) {
    const auto column = std::ranges::find(table.Columns(), name, &QJTabColumn::Name);
    if (column == table.Columns().end()) continue;
    columns.push_back(&*column);
    headings.push_back({heading, column->IsNumeric()});
  }
  TextTable shown(headings);
  for (std::size_t row = 0; row < table.Rows(); ++row) {
    std::vector<std::string> cells;
    for (const QJTabColumn* const column : columns) cells.push_back(CellText(table, *column, row, dates));
    shown.AddRow(cells);
  }
  shown.Print();
}

bool HasColumn(const QJTable& table, TextView name) {
  return std::ranges::find(table.Columns(), name, &QJTabColumn::Name) != table.Columns().end();
}

void PrintReport(const TransformReply& reply, const DateColumns& dates) {
  PrintColumns(reply.Table(U"VarTransInfo"),
               {{U"Variable", "column"},
                {U"ImputedValue", "missing"},
                {U"OutlierLowThreshold", "from"},
                {U"OutlierUppThreshold", "to"},
                {U"FuncLoc", "middle"},
                {U"FuncScale", "scale"},
                {U"NBins", "bins"},
                {U"IV", "IV"},
                {U"Gini", "Gini"},
                {U"ChiSqValue", "chi-square"},
                {U"ProbChiSq", "p"},
                {U"ResultVar", "new column"}},
               dates);
}

void AddTransform(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<TransformOptions>();
  AddRows(command, *options);
  AddList(command, "columns", options->columns, "Numbers; without, all that there are");
  const auto word = [&](const char* name, std::string& value, const auto& words, const std::string& text) {
    command.add_option(name, value, text + ": " + Choices(words))
        ->check(CLI::IsMember(words).description(""));
  };
  command
      .add_option("--impute", options->imputation,
                  "What missing values become: a number, " + Choices(kImputations) +
                      ". A --function takes middle and spread from the values that were there")
      ->check((CLI::IsMember(kImputations) | CLI::Number).description(""));
  word("--outliers", options->outliers, kTreatments,
       "What becomes of values further from the quartiles than 1.5 times their distance");
  command.add_option("--at", options->percents, "Outliers are below and above these percentiles instead")
      ->expected(2)
      ->delimiter(',')
      ->type_name("5,95")
      ->check(CLI::Range(0.0, 100.0).description(""));
  word("--function", options->function, kFunctions, "What is done with each value then");
  command.add_option("--bins", options->bins, "Put the values into so many bins, or fewer by class")
      ->check(CLI::Range(1, 10'000).description(""));
  word("--cut", options->method, kBinnings,
       "How bins are cut, of equal width without; all but these and quantile need a target, monotone an "
       "event, too");
  CLI::Option* const target = command.add_option(
      "--target", options->target,
      "Column about which the bins tell something. IV is twice the usual information value");
  command.add_option("--event", options->event, "The value of it that counts, such as East")->needs(target);
  command.add_option("--weight", options->weight, "Column that tells how much a row counts");
  command.add_option("--prefix", options->name, "In front of the names of the new columns");
  CLI::Option* const into =
      AddInto(command, options->kept, "Make a table with this name of the new columns beside the old ones");
  AddKeep(command, options->carried, "Other columns that come along there; all of them by default")
      ->needs(into);
  command.add_flag("--details", options->wantsBins, "Show the bins, too");
  command.add_flag("--code", options->wantsCode,
                   "Write a program for 'zolt derive' that does the same to other rows");
  command.callback([&server, options] {
    Selection rows = options->Selected();
    TransformWish wish = options->Wish();
    options->AddEvent(server, rows, wish);
    const std::int64_t count = AskNumRows(server, rows);
    if (count == 0) throw std::runtime_error("There are no rows to learn from.");
    // Bins by class may begin between any two values of few rows. Of many the usual small bins tell as much,
    // much sooner.
    constexpr std::int64_t kFewRows = 100'000;
    if (count <= kFewRows) wish.parameters.defaultNBins = 1000;
    const TransformReply reply = AskTransform(server, rows, wish);
    TellTexts(server, *options);
    if (!wish.phases[0].events.empty() && !HasColumn(reply.Table(U"VarTransInfo"), U"IV")) {
      if (!reply.made.empty()) AskDrop(server, reply.made);
      throw CLI::ValidationError("--event", "No row has this value, or all have it.");
    }
    if (!options->kept.empty()) KeepMade(server, reply.made, options->kept);
    if (options->wantsCode) {
      const std::string_view program = reply.Table(U"CodeGen").Columns()[0].Texts();
      std::fwrite(program.data(), 1, program.size(), stdout);
      return;
    }
    const DateColumns dates(server, options->table);
    const bool hasBins = options->wantsBins && reply.tables.back().Name() == U"BinDetails";
    if (!hasBins) return PrintReport(reply, dates);
    if (NamedTables::Begin("columns")) PrintReport(reply, dates);
    if (!NamedTables::Begin("bins")) return;
    PrintColumns(reply.tables.back(),
                 {{U"Variable", "column"},
                  {U"BinId", "bin"},
                  {U"Range", "range"},
                  {U"NInBin", "rows"},
                  {U"NEvents", "events"},
                  {U"WOE", "evidence"}},
                 dates);
  });
}
const Command kTransform("transform", "Fill gaps, treat outliers, scale and bin columns", AddTransform,
                         Topic::Patterns, "transform sales price --bins 5");

}  // namespace
}  // namespace zolt
