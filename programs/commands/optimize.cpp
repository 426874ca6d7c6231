#include <algorithm>
#include <cstdio>
#include <ranges>
#include <stdexcept>

#include "client/models.h"
#include "client/results.h"
#include "host/api/formats.h"
#include "host/api/missing.h"
#include "programs/commands/command.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/text_table.h"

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

// Without starting values, the search begins at 1. If it ends where the objective is flat, it begins again at
// the best combination of a few values: even 0.01 is large for the rate of an exponential function.
ModelResult FindOptimum(const ServerAddress& server, const Selection& rows, OptimizeRequest request) {
  constexpr std::size_t kMostParameters = 6;
  ModelResult answer = AskOptimum(server, rows, request);
  const QJTable* const end = request.parameters.empty() ? FindFlatEnd(answer, request) : nullptr;
  if (!end || end->Rows() > kMostParameters) return answer;
  const QJTabColumn& names = ColumnNamed(*end, U"Parameter", CellType::Character);
  for (std::size_t i = 0; i < end->Rows(); ++i)
    request.parameters.push_back({FromUtf8(TrimBlanks(names.TextAt(i))), {0, 0.01, 1}});
  return AskOptimum(server, rows, request);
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
      .add_option("--start", options->starts,
                  "Starting values for all parameters, such as a=1,b=2; a=1,10,b=2 tries two for a")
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
