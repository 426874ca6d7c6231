#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "client/models.h"
#include "programs/commands/command.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

// b1=1 or b1=1,10,100
std::pair<std::string, std::vector<double>> ReadSetting(const std::string& text) {
  const std::size_t end = text.find('=');
  std::vector<double> values;
  for (std::size_t i = end; i < text.size(); i = text.find(',', i + 1)) {
    char* rest = nullptr;
    values.push_back(std::strtod(text.c_str() + i + 1, &rest));
    if (rest == text.c_str() + i + 1 || (*rest != ',' && *rest != '\0')) values.clear(), i = text.size();
  }
  if (end == std::string::npos || values.empty()) {
    throw WrittenWrongly("A parameter and its value look like this: b=1.5");
  }
  return {text.substr(0, end), values};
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
    const auto end = std::ranges::find(tables, U"ConvergenceStatus", &QJTable::Name);
    if (end == tables.end() || end->Rows() == 0) continue;
    const std::span<const QJTabColumn> facts = end->Columns().last(2);  // the reason and the status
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
  command.add_option("--start", options->starts,
                     "Values to start from, such as a=1,10; for all parameters or for none");
  command.add_option("--min", options->lower, "The least value of a parameter, such as a=0");
  command.add_option("--max", options->upper, "The largest value of a parameter");
  AddBy(command, options->by, "For each value of these columns, by which the table is partitioned");
  command.add_flag("--details", options->withDetails, "Show where the search has started, too");
  command.callback([&server, options] {
    OptimizeQuestion question{.program = Decode(options->program)};
    for (const std::string& start : options->starts) {
      const auto& [name, values] = ReadSetting(start);
      question.parameters.push_back({Decode(name), values});
    }
    const auto bound = [&](const std::vector<std::string>& settings, BoundSpec::Kind kind) {
      for (const std::string& setting : settings) {
        const auto& [name, values] = ReadSetting(setting);
        question.bounds.push_back({name, kind, values.front()});
      }
    };
    bound(options->lower, BoundSpec::kAtLeast);
    bound(options->upper, BoundSpec::kAtMost);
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
