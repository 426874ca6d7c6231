#include "client/transform.h"

#include <map>

#include "client/columns.h"
#include "client/groups.h"
#include "client/results.h"
#include "client/tables.h"
#include "engines/transform/transformation.h"
#include "host/api/formats.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/error_messages.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/messages.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/predictions.h"
#include "programs/commands/result_tables.h"
#include "programs/commands/row_output.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/option_checks.h"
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

std::string CheckImputation(const std::string& word) {
  if (kImputations.contains(word) || TextToNumber(word)) return "";
  return "expected a number or one of " + Choices(kImputations) + ", not \"" + word + "\".";
}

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

  TransformRequest Request() const;
  // Replaces the target by a temporary computed column that is 1 for the event.
  void AddEvent(const ServerAddress& server, Selection& rows, TransformRequest& request) const;
};

TransformRequest TransformOptions::Request() const {
  // The other methods begin with quantiles, which the server only computes without weights.
  if (!weight.empty() && !method.empty() && kBinnings.at(method) != Binning::Bucket) {
    throw InvalidCommand("--cut " + method + " can't be combined with --weight. Use --cut equal.");
  }
  TransformRequest request{.carried = Decode(carried), .weight = Decode(weight)};
  ColumnTransformation& phases =
      request.phases.emplace_back(ColumnTransformation{Decode(name), Decode(columns)});
  TransSpecRequest& options = phases.options;
  if (const auto word = kImputations.find(imputation); word != kImputations.end()) {
    options.imputeMethod = static_cast<std::int32_t>(word->second);
  } else if (!imputation.empty()) {
    options.imputeMethod = static_cast<std::int32_t>(Imputation::Value);
    options.imputeValue = std::stod(imputation);
  }
  Choose(kTreatments, outliers, options.outlierTreat);
  if (!percents.empty()) {
    if (percents[0] >= percents[1])
      throw CLI::ValidationError("--at", "the second percentile must be larger than the first.");
    if (percents[1] <= 1)
      throw CLI::ValidationError("--at", "expected percentages. Write: " + AsPercentages(percents));
    options.outlierMethod = static_cast<std::int32_t>(OutlierBounds::Percentile);
    options.outlierLowPerc = percents[0], options.outlierUppPerc = percents[1];
  }
  Choose(kFunctions, function, options.funcMethod);
  options.nBinsRequested = options.maxNBins = options.treeBins = bins;
  if (bins > 0 || !method.empty() || !target.empty())
    options.binningMethod = static_cast<std::int32_t>(Binning::Bucket);
  Choose(kBinnings, method, options.binningMethod);
  options.treeCriterion = 1;  // its ratio would set a few rows apart from all others

  TransRequestParms& parameters = request.parameters;
  if (!target.empty()) {
    phases.targets = {Decode(target)};
    parameters.hasStatistics = parameters.statistics[3] = 1;
    parameters.woeAdjust = 0.5;
  }
  parameters.scoreTable = !kept.empty();
  parameters.allVars = carried.empty();
  // Equal widths fail for skewed columns.
  parameters.defaultBinningInit = static_cast<std::int32_t>(FirstBins::Quantile);
  parameters.wantScoreCode = wantsCode;
  parameters.codeFlags[1] = 1;
  parameters.formatWidth = 32;
  parameters.wantBinDetails = wantsBins;
  return request;
}

void TransformOptions::AddEvent(const ServerAddress& server, Selection& rows,
                                TransformRequest& request) const {
  if (event.empty()) return;
  const Text column = Decode(target), value = Decode(event);
  const std::vector<ColumnInfo> known = AskColumnInfo(server, table);
  const ColumnInfo* const found = FindColumn(known, column);
  if (!found) throw std::runtime_error(NoColumn(target, known));
  const bool isText = found->record.type != qjVar::kNumeric;
  if (!isText && !TextToNumber(Trimmed(event))) {
    throw CLI::ValidationError("--event",
                               target + " contains numbers, and \"" + event + "\" is not a number.");
  }
  const Text literal = GenerateNLiteral(column);
  const Text isEvent =
      UniqueName(U"_event_", [&](TextView wanted) { return FindColumn(known, wanted) != nullptr; });
  rows.columns = request.phases[0].targets = {isEvent};
  // Computed columns are initialized to 0, which isn't missing.
  rows.program = isEvent + U" = .; if not missing(" + literal + U") then " + isEvent + U" = " + literal +
                 U" = " + (isText ? U'\'' + DupSingleQuote(value) + U'\'' : value) + U';';
  request.phases[0].events = {"1"};
  // The original target must not be transformed, but the server only knows the computed column.
  std::vector<Text>& inputs = request.phases[0].columns;
  if (inputs.empty()) {
    for (const ColumnInfo& each : known) {
      const Text input(FieldText(each.record.name));
      if (each.record.type == qjVar::kNumeric && !IsSameName(input, column)) inputs.push_back(input);
    }
    if (inputs.empty())
      throw std::runtime_error("There are no numeric columns to transform besides " + target + ".");
  } else if (std::ranges::any_of(inputs, [&](const Text& input) { return IsSameName(input, column); })) {
    throw std::runtime_error(target + " is the target, so it can't be transformed.");
  }
  std::fill_n(request.parameters.statistics, 3, std::uint8_t{1});
}

// Classes of a target with many numbers, such as amounts, would hardly have more than a row each: its means
// are compared instead.
void CompareMeansOfAmounts(const ServerAddress& server, const Selection& rows, TransformRequest& request) {
  constexpr std::int32_t kMostClasses = 10;
  const std::vector<Text>& targets = request.phases[0].targets;
  if (targets.empty() || !request.phases[0].events.empty()) return;
  const std::vector<ColumnInfo> known = AskColumnInfo(server, rows.table);
  const ColumnInfo* const target = FindColumn(known, targets[0]);
  if (!target || target->record.type != qjVar::kNumeric) return;
  const auto found = AskDistinct(server, rows, targets, {}, kMostClasses + 1);
  if (found.at(0).columns.at(0).distinct <= kMostClasses) return;
  request.parameters.statistics[3] = 0;
  request.parameters.statistics[5] = 1;
}

// Reports selected text columns, which the server ignores.
void WarnOfTexts(const ServerAddress& server, const TransformOptions& options) {
  if (options.columns.empty()) return;
  const std::vector<ColumnInfo> known = AskColumnInfo(server, options.table);
  for (const std::string& name : options.columns) {
    const ColumnInfo* const column = FindColumn(known, Decode(name));
    if (!column || column->record.type == qjVar::kNumeric) continue;
    const bool hasValues = AskNumRows(server, options.With({Decode(name)})) > 0;
    PrintInfo(WithoutControls(name) +
              (hasValues ? " contains texts, which aren't transformed." : " has no values."));
  }
}

// Formats values of date columns as dates.
std::string CellText(const QJTable& table, const QJTabColumn& column, std::size_t row,
                     const DateColumns& dates) {
  constexpr TextView kValues[] = {U"ImputedValue", U"OutlierLowThreshold", U"OutlierUppThreshold",
                                  U"FuncLoc"};
  const Text variable = Decode(ColumnNamed(table, U"Variable", CellType::Character).TextAt(row));
  if (column.Name() == U"Range" && dates.Has(variable)) {
    return dates.Show(variable, NumbersNamed(table, U"MinInBin")[row]).InSentence() + " - " +
           dates.Show(variable, NumbersNamed(table, U"MaxInBin")[row]).InSentence();
  }
  if (!column.IsNumeric()) return Trimmed(column.TextAt(row));
  const double value = column.Numbers()[row];
  return std::ranges::count(kValues, column.Name()) > 0 ? dates.Show(variable, value) : NumberText(value);
}

// Prints selected columns of a result table under other headings.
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
                {U"ImputedValue", "imputed"},
                {U"OutlierLowThreshold", "from"},
                {U"OutlierUppThreshold", "to"},
                {U"FuncLoc", "location"},
                {U"FuncScale", "scale"},
                {U"NBins", "bins"},
                {U"IV", "IV"},
                {U"Gini", "Gini"},
                {U"ChiSqValue", "chi-square"},
                {U"ProbChiSq", "p"},
                {U"FValue", "F"},
                {U"ProbF", "p"},
                {U"ResultVar", "new column"}},
               dates);
}

void AddTransform(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<TransformOptions>();
  AddRows(command, *options);
  AddList(command, "columns", options->columns, "Numeric columns; all by default");
  const auto word = [&](const char* name, std::string& value, const auto& words, const std::string& text) {
    command.add_option(name, value, text + ". Choices: " + Choices(words))
        ->transform(OneOf(words))
        ->type_name("NAME");
  };
  command
      .add_option(
          "--impute", options->imputation,
          "Replace missing values by a number or a statistic of the column: " + Choices(kImputations) +
              ". Imputed values don't affect the location and scale of --function")
      ->check(CheckImputation)
      ->type_name("VALUE");
  command
      .add_option(
          "--outliers", options->outliers,
          "Treatment of outliers, which are more than 1.5 interquartile ranges outside the quartiles: "
          "trim makes them missing, winsor replaces them by the nearest limit")
      ->transform(OneOf(kTreatments))
      ->type_name("METHOD");
  command
      .add_option("--at", options->percents,
                  "With --outliers, treat values below the first and above the second percentile as outliers")
      ->expected(2)
      ->delimiter(',')
      ->type_name("5,95")
      ->check(Between(0.0, 100.0));
  word("--function", options->function, kFunctions,
       "Function to apply to each value; range scales to 0 to 1, standardize to mean 0 and standard "
       "deviation 1, and arcsin computes the arcsine of the square root");
  command
      .add_option("--bins", options->bins,
                  "Divide each column into so many bins, or with --target at most so many")
      ->check(Between(1, 10'000));
  word("--cut", options->method, kBinnings,
       "Binning method, by default equal width. All but equal and quantile require --target, monotone also "
       "--event");
  CLI::Option* const target =
      AddColumn(command, "--target", options->target,
                "Column that the bins should predict. The printed IV is twice the usual information value");
  command
      .add_option("--event", options->event,
                  "With --target, predict whether the target has this value, such as East, instead of which "
                  "value it has")
      ->needs(target)
      ->type_name("VALUE");
  AddColumn(command, "--weight", options->weight,
            "Column with the number of observations that each row represents; bins then require --cut equal");
  command.add_option("--prefix", options->name, "Prefix of the names of new columns; ln makes ln_price");
  CLI::Option* const into = AddInto(command, options->kept, "Save a table with the transformed columns");
  AddKeep(command, options->carried, "Columns to include in the table of --into; all by default")
      ->needs(into);
  command.add_flag("--details", options->wantsBins, "Also show the bins");
  command.add_flag("--code", options->wantsCode,
                   "Print a program for 'zolt derive' that applies the same transformation to other rows");
  command.callback([&server, options] {
    Selection rows = options->Selected();
    if (!options->weight.empty()) {  // negative numbers of observations would be subtracted
      const Text weight = GenerateNLiteral(Decode(options->weight));
      if (!rows.where.empty()) rows.where = U'(' + rows.where + U") and ";
      rows.where += U'(' + weight + U" >= 0 or missing(" + weight + U"))";
    }
    TransformRequest request = options->Request();
    options->AddEvent(server, rows, request);
    const std::int64_t count = AskNumRows(server, rows);
    if (count == 0) throw std::runtime_error("There are no rows to transform.");
    CompareMeansOfAmounts(server, rows, request);
    // For small tables, supervised binning considers all cut points between values. For large ones, the
    // default pre-binning is nearly as good and much faster.
    constexpr std::int64_t kFewRows = 100'000;
    if (count <= kFewRows) request.parameters.defaultNBins = 1000;
    WarnOfTexts(server, *options);
    const TransformReply reply = AskTransform(server, rows, request);
    if (!request.phases[0].events.empty() && !HasColumn(reply.Table(U"VarTransInfo"), U"IV")) {
      if (!reply.made.empty()) AskDrop(server, reply.made);
      throw CLI::ValidationError("--event", "no row has this value, or all rows have it.");
    }
    const DateColumns dates(server, options->table);
    if (!options->kept.empty()) SaveResult(server, reply.made, options->kept);
    if (options->wantsCode) {
      return PrintScoreCode(server, options->table, reply.Table(U"CodeGen").Columns()[0].Texts());
    }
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
                  {U"WOE", "WOE"}},
                 dates);
  });
}
const Command kTransform("transform", "Impute missing values, treat outliers, scale and bin columns",
                         AddTransform, Topic::Models, "transform sales price --bins 5");

}  // namespace
}  // namespace zolt
