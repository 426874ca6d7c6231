#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "client/models.h"
#include "client/results.h"
#include "host/api/formats.h"
#include "host/api/missing.h"
#include "programs/commands/command.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

struct Setting {
  std::string parameter;
  std::vector<double> values;
};

// a=1,10 or a=1,b=2,20
std::vector<Setting> ReadSettings(const std::vector<std::string>& texts, const char* option) {
  std::vector<Setting> settings;
  for (const std::string& text : texts) {
    const std::size_t before = settings.size();
    for (const std::string& part : SplitList(text)) {
      const std::size_t equals = part.find('=');
      if (equals != part.npos) settings.push_back({part.substr(0, equals), {}});
      const std::optional<double> value = TextToNumber(part.substr(equals == part.npos ? 0 : equals + 1));
      if (settings.size() == before || settings.back().parameter.empty() || !value || IsMissing(*value)) {
        throw WrittenWrongly(std::string(option) + " takes parameters with their values: " + option +
                             " a=1.5,b=2");
      }
      settings.back().values.push_back(*value);
    }
  }
  return settings;
}

// The first ones first.
constexpr std::pair<TextView, const char*> kTables[] = {{U"ParameterEstimates", "estimates"},
                                                        {U"FitStatistics", "measures"},
                                                        {U"ConvergenceStatus", "reason"},
                                                        {U"StartingValues", "start"}};

// Groups are rows of one table.
void Print(const ModelAnswer& answer, bool withDetails) {
  for (const auto& [key, tables] : answer.groups) {
    if (tables.empty()) PrintNote(WithoutControls(key) + " has no result.");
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

// A search that didn't come to its end, such as that for the largest of sums without end, has failed.
void CheckHasOptimum(const ModelAnswer& answer) {
  constexpr double kNotFound = 2;  // and from there on
  for (const auto& [key, tables] : answer.groups) {
    if (tables.empty()) continue;  // no row has a value
    const QJTable& end = TableNamed(tables, U"ConvergenceStatus");
    CheckShape(end, {.last = "tn", .rows = 1});
    const std::span<const QJTabColumn> facts = end.Columns().last(2);  // the reason and the status
    if (facts[1].Numbers()[0] >= kNotFound) throw std::runtime_error(std::string(facts[0].TextAt(0)));
  }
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
                  "Such as '_objfnc_ = y*log(m) - m;', the logarithm of a likelihood: only for these the "
                  "errors are right. A sum of squares, -(y - a - b*x)**2, becomes one by the deviation s of "
                  "what is left: '_objfnc_ = -((y - a - b*x)/s)**2/2 - log(s);'")
      ->required();
  command.add_option(
      "--start", options->starts,
      "Values to start from: a=1,b=2, or a=1,10,b=2 to try several; for all parameters or for none");
  command.add_option("--min", options->lower, "Lower bounds of parameters, such as a=0,b=-1");
  command.add_option("--max", options->upper, "Upper bounds of parameters");
  AddBy(command, options->by, "For each value of these columns, by which the table is partitioned");
  command.add_flag("--details", options->withDetails, "Show where the search has started, too");
  command.callback([&server, options] {
    OptimizeQuestion question{.program = Decode(options->program)};
    for (const auto& [name, values] : ReadSettings(options->starts, "--start")) {
      question.parameters.push_back({Decode(name), values});
    }
    for (const auto& [name, values] : ReadSettings(options->lower, "--min")) {
      question.bounds.push_back({name, BoundSpec::kAtLeast, values.front()});
    }
    for (const auto& [name, values] : ReadSettings(options->upper, "--max")) {
      question.bounds.push_back({name, BoundSpec::kAtMost, values.front()});
    }
    const ModelAnswer answer = AskOptimum(server, options->Selected(options->by), question);
    Print(answer, options->withDetails);
    CheckHasOptimum(answer);
  });
}
const Command kOptimize("optimize",
                        "Find the parameters for which the sum of _objfnc_ over all rows is largest",
                        AddOptimize, Topic::Patterns, "optimize sales '_objfnc_ = -(price - m)**2;'");

}  // namespace
}  // namespace zolt
