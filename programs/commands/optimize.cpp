#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ranges>
#include <stdexcept>

#include "client/columns.h"
#include "client/models.h"
#include "client/results.h"
#include "client/statistics.h"
#include "host/api/formats.h"
#include "host/api/missing.h"
#include "programs/commands/command.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/messages.h"
#include "programs/commands/result_tables.h"
#include "programs/commands/terminal.h"
#include "row_language/lexer.h"

namespace zolt {
namespace {

// Values for a parameter, such as its start values or a bound.
struct Setting {
  std::string parameter;
  std::vector<double> values;
};

// Parses a=1,10 or a=1,b=2,20.
std::vector<Setting> ReadSettings(const std::vector<std::string>& texts, const char* option) {
  std::vector<Setting> settings;
  for (const std::string& text : texts) {
    const std::size_t before = settings.size();
    for (const std::string& part : SplitList(text)) {
      const std::size_t equals = part.find('=');
      if (equals != part.npos) settings.push_back({part.substr(0, equals), {}});
      const std::optional<double> value = TextToNumber(part.substr(equals == part.npos ? 0 : equals + 1));
      if (settings.size() == before || settings.back().parameter.empty() || !value || IsMissing(*value)) {
        throw InvalidCommand(std::string(option) + " requires parameters with values, such as " + option +
                             " a=1.5,b=2");
      }
      settings.back().values.push_back(*value);
    }
  }
  return settings;
}

// Result tables and their names for --show, in order of output.
constexpr std::pair<TextView, const char*> kTables[] = {{U"ParameterEstimates", "estimates"},
                                                        {U"FitStatistics", "measures"},
                                                        {U"ConvergenceStatus", "reason"},
                                                        {U"Parameters", "start"}};

// Prints each table with the rows of all groups.
void Print(const ModelResult& answer, bool withDetails) {
  for (const auto& [key, tables] : answer.groups) {
    if (tables.empty())
      PrintInfo("No result for " + Trimmed(WithoutControls(key)) + ": the objective has no value there.");
  }
  for (const auto& [table, name] : kTables) {
    ResultRows found(1);
    for (const auto& [key, tables] : answer.groups) {
      const auto its = std::ranges::find(tables, table, &QJTable::Name);
      if (its != tables.end()) found.Add(*its);
    }
    const bool isDetail = &table == &std::end(kTables)[-1].first;
    if (found.IsEmpty() || (isDetail && !withDetails && NamedTables::wanted != name)) continue;
    if (NamedTables::Begin(name)) found.Print();
  }
}

// Fails if the search has no optimum, for example because the objective is unbounded.
void CheckHasOptimum(const ModelResult& answer) {
  constexpr double kNotFound = 2;  // smallest status of a failure
  for (const auto& [key, tables] : answer.groups) {
    if (tables.empty()) continue;  // no row has a value
    const QJTable& end = TableNamed(tables, U"ConvergenceStatus");
    CheckShape(end, {.last = "tn", .rows = 1});
    const std::span<const QJTabColumn> facts = end.Columns().last(2);  // reason and status
    if (facts[1].Numbers()[0] < kNotFound) continue;
    throw std::runtime_error("No optimum was found (" + std::string(facts[0].TextAt(0)) +
                             "). The objective may have no maximum, or need other values of --start.");
  }
}

// The objective may not depend on parameters far from their best values, so that the search ends there.
// Returns the estimates of such a search, or null.
const QJTable* FindFlatEnd(const ModelResult& answer, const OptimizeRequest& request) {
  for (const auto& [key, tables] : answer.groups) {
    if (tables.empty()) continue;
    const QJTable& estimates = TableNamed(tables, U"ParameterEstimates");
    const std::span<const double> values = NumbersNamed(estimates, U"Estimate"),
                                  errors = NumbersNamed(estimates, U"StdErr");
    const auto isFlat = [&](std::size_t i) {
      return IsMissing(errors[i]) && std::ranges::none_of(request.bounds, [&](const auto& bound) {
               return bound.value == values[i];
             });
    };
    const auto all = std::views::iota(std::size_t{0}, estimates.Rows());
    if (std::ranges::any_of(all, isFlat)) return &estimates;
  }
  return nullptr;
}

// Likely values of parameters, the likeliest first: rates are small, and other estimates often have the size
// of the columns in the program.
std::vector<double> LikelyValues(const ServerAddress& server, const Selection& rows, const Text& program) {
  using programs::Token;
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, rows.table);
  std::vector<Text> used;
  for (programs::Lexer lexer(program); lexer.Current().kind != Token::End; lexer.Next()) {
    const ColumnInfo* const column = FindColumn(columns, lexer.Current().text);
    if (column && column->record.type == QJPLIM_COLINFO::kNumeric)
      used.emplace_back(FieldText(column->record.name));
  }
  std::vector<double> means, likely{0.01, 1}, values;
  if (!used.empty()) {
    for (const QJPLIM_VARINFO& column : AskSummary(server, {rows.table, rows.where}, used)) {
      if (column.n > 0) means.push_back(column.mean);
    }
  }
  if (!means.empty()) likely.insert(likely.end(), {std::ranges::max(means), std::ranges::min(means)});
  likely.insert(likely.end(), {0.1, 10, 0, 100});
  for (const double value : likely) {
    if (std::ranges::count(values, value) == 0) values.push_back(value);
  }
  return values;
}

// Infinite without a value.
double LossOf(const ModelResult::Group& group) {
  const auto measures = std::ranges::find(group.tables, U"FitStatistics", &QJTable::Name);
  if (measures == group.tables.end() || measures->Rows() == 0) return HUGE_VAL;
  CheckShape(*measures, {.last = "n"});
  const double loss = measures->Columns().back().Numbers()[0];  // -2 log-likelihood
  return std::isfinite(loss) ? loss : HUGE_VAL;
}

// Without starting values, the search begins at 1, and again at the best combination of likely values. The
// objective may have several maxima, or be flat far from its only one.
ModelResult FindOptimum(const ServerAddress& server, const Selection& rows, OptimizeRequest request) {
  constexpr double kMostCombinations = 1024, kMostRows = 1e8;  // of all combinations
  constexpr double kFewestValues = 3, kBetter = 1e-6;
  ModelResult answer = AskOptimum(server, rows, request);
  const QJTable* const estimates = answer.Find(U"ParameterEstimates");
  if (!request.parameters.empty() || !estimates || estimates->Rows() == 0) return answer;
  const auto parameters = static_cast<double>(estimates->Rows()),
             count = static_cast<double>(AskNumRows(server, {rows.table, rows.where}));
  const double fewest = std::pow(kFewestValues, parameters), few = kMostRows / std::max(count, 1.0);
  // A flat end is wrong so often that large tables are worth the time, too.
  const double combinations = FindFlatEnd(answer, request) ? std::max(fewest, few) : few;
  if (!(std::min(combinations, kMostCombinations) >= fewest)) return answer;
  const double each = std::pow(std::min(combinations, kMostCombinations), 1 / parameters);
  std::vector<double> values = LikelyValues(server, rows, request.program);
  values.resize(std::min(values.size(), static_cast<std::size_t>(each + kBetter)));
  const QJTabColumn& names = ColumnNamed(*estimates, U"Parameter", CellType::Character);
  for (std::size_t i = 0; i < estimates->Rows(); ++i)
    request.parameters.push_back({FromUtf8(TrimBlanks(names.TextAt(i))), values});
  ModelResult other = AskOptimum(server, rows, request);
  for (std::size_t i = 0; i < std::min(answer.groups.size(), other.groups.size()); ++i) {
    const double loss = LossOf(answer.groups[i]), its = LossOf(other.groups[i]);
    const bool isBetter = its < loss && (loss == HUGE_VAL || loss - its > kBetter * std::abs(loss));
    if (isBetter && answer.groups[i].key == other.groups[i].key)
      answer.groups[i] = std::move(other.groups[i]);
  }
  return answer;
}

void AddOptimize(CLI::App& command, const ServerAddress& server) {
  struct Options : TableRows {
    std::string program;
    std::vector<std::string> starts, lower, upper, by;
    bool withDetails = false;
  };
  const auto options = std::make_shared<Options>();
  AddRows(command, *options);
  command
      .add_option("program", options->program,
                  "Program that assigns the objective of a row to _objfnc_; names that aren't columns are "
                  "the parameters to optimize. Standard errors are correct if _objfnc_ is a log-likelihood, "
                  "such as y*log(m) - m (Poisson) or -((y - a - b*x)/s)**2/2 - log(s) (normal)")
      ->required();
  command
      .add_option(
          "--start", options->starts,
          "Starting values for all parameters, such as a=1,b=2; a=1,10,b=2 tries two for a. By default, "
          "some likely values are tried")
      ->type_name("A=1,B=2");
  command.add_option("--min", options->lower, "Lower bounds of parameters, such as a=0,b=-1")
      ->type_name("A=1,B=2");
  command.add_option("--max", options->upper, "Upper bounds of parameters")->type_name("A=1,B=2");
  AddBy(command, options->by,
        "Optimize for each group of these columns, by which the table must be partitioned (see 'zolt copy')");
  command.add_flag("--details", options->withDetails, "Also show the starting values and their objectives");
  command.callback([&server, options] {
    OptimizeRequest request{
        .program = CheckInput(ReadInput(server, options->table, options->program, Purpose::Objective))};
    for (const auto& [name, values] : ReadSettings(options->starts, "--start")) {
      request.parameters.push_back({Decode(name), values});
    }
    for (const auto& [name, values] : ReadSettings(options->lower, "--min")) {
      request.bounds.push_back({name, BoundSpec::kAtLeast, values.front()});
    }
    for (const auto& [name, values] : ReadSettings(options->upper, "--max")) {
      request.bounds.push_back({name, BoundSpec::kAtMost, values.front()});
    }
    const ModelResult answer = FindOptimum(server, options->Selected(options->by), request);
    Print(answer, options->withDetails);
    CheckHasOptimum(answer);
    if (options->starts.empty() && FindFlatEnd(answer, request)) {
      PrintInfo(
          "Some parameters have no standard error, since the objective may not depend on them near these "
          "estimates. Others may be better: name likely values with --start.");
    }
  });
}
const Command kOptimize("optimize", "Maximize an objective function, summed over all rows", AddOptimize,
                        Topic::Models,
                        "optimize sales '_objfnc_ = -((price - m)/s)**2/2 - log(s);' --start m=5,s=1");

}  // namespace
}  // namespace zolt
