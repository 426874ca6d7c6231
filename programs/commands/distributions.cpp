// How the values of columns are distributed, as numbers and as pictures.
#include "client/distributions.h"
#include "client/statistics.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <utility>

#include "programs/commands/bar.h"
#include "programs/commands/box.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/key_cells.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

struct DistributionQuestion : TableRows {
  std::vector<std::string> columns, by;
};

void AddDistribution(CLI::App& command, DistributionQuestion& question) {
  AddRows(command, question);
  AddList(command, "columns", question.columns, "All numeric columns by default");
  AddBy(command, question.by);
}

void AddPercentiles(CLI::App& command, const ServerAddress& server) {
  struct Question : DistributionQuestion {
    std::vector<double> at{0, 25, 50, 75, 100};
  };
  const auto question = std::make_shared<Question>();
  AddDistribution(command, *question);
  AddList(command, "--at", question->at,
          "Which ones: the value up to which so many percent of all lie, or the mean of this one and the "
          "next where "
          "these are exactly so many")
      ->check(CLI::Range(0.0, 100.0))
      ->capture_default_str();
  command.callback([&server, question] {
    std::vector<Heading> headings = KeyHeadings(question->by);
    headings.push_back({"Column"});
    for (const double percentage : question->at) {
      headings.push_back({NumberText(percentage) + " %", kNumbers});
    }
    TextTable table(headings);
    const DateColumns dates(server, question->table);
    const KeyCells keys(server, question->table, question->by);
    const auto found =
        AskPercentiles(server, question->Selected(question->by), Decode(question->columns), question->at);
    for (std::size_t i = 0; i < found.size(); i += question->at.size()) {
      std::vector<std::string> cells = keys.Show(found[i].keys);
      cells.push_back(Encode(found[i].column));
      for (std::size_t j = 0; j < question->at.size(); ++j) {
        cells.push_back(dates.Show(found[i + j].column, found[i + j].value));
      }
      table.AddRow(cells);
    }
    table.Print();
  });
}
const Command kPercentiles("percentiles", "Percentiles of numeric columns", AddPercentiles, Topic::Columns,
                           "percentiles sales price --at 5,95");

void AddBoxPlot(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<DistributionQuestion>();
  AddDistribution(command, *question);
  command.callback([&server, question] {
    std::vector<Heading> headings = KeyHeadings(question->by);
    headings.insert(headings.end(), {{"Column"},
                                     {"Minimum", kNumbers},
                                     {.text = "", .drawnWidth = 50},
                                     {"Maximum", kNumbers},
                                     {"Median", kNumbers}});
    TextTable table(headings);
    const DateColumns dates(server, question->table);
    const KeyCells keys(server, question->table, question->by);
    const std::vector<Box> boxes =
        AskBoxPlot(server, question->Selected(question->by), Decode(question->columns));
    std::map<TextView, std::pair<double, double>> scales;  // one for all boxes of a column
    for (const Box& box : boxes) {
      const auto its = scales.try_emplace(FieldText(box.record.name), box.record.min, box.record.max).first;
      auto& [low, high] = its->second;
      low = std::fmin(low, box.record.min);
      high = std::fmax(high, box.record.max);
    }
    for (const Box& box : boxes) {
      const TextView name = FieldText(box.record.name);
      const auto [low, high] = scales.at(name);
      std::vector<std::string> cells = keys.Show(box.keys);
      cells.insert(cells.end(),
                   {Encode(name), dates.Show(name, box.record.min), "", dates.Show(name, box.record.max),
                    dates.Show(name, box.record.quartiles[1])});
      table.AddRow(cells, [record = box.record, low = low, high = high](int width) {
        return DrawBox(record, low, high, width);
      });
    }
    table.Print();
  });
}
const Command kBoxPlot("boxplot", "Draw boxes around the middle half of the values", AddBoxPlot,
                       Topic::Columns, "boxplot sales price --by region");

void AddHistogram(CLI::App& command, const ServerAddress& server) {
  struct Question : TableRows {
    std::string column, cut;
    int bins = 0;
  };
  const auto question = std::make_shared<Question>();
  AddRows(command, *question);
  command.add_option("column", question->column)->required();
  command.add_option("--bins", question->bins, "How many intervals")->check(CLI::Range(1, 1000));
  command
      .add_option("--cut", question->cut,
                  "How they are cut: equal, or quantile for about as many rows in each")
      ->check(CLI::IsMember({"equal", "quantile"}).description(""))
      ->needs("--bins");
  command.callback([&server, question] {
    question->CheckHaveNumbers(server, {question->column}, "histogram");
    const DateColumns dates(server, question->table);
    const Text column = Decode(question->column);
    const auto summary = AskSummary(server, question->Selected(), std::vector{column});
    const double least = summary.at(0).min, largest = summary.at(0).max;
    // Bins of one each suit a few whole numbers, which missing ones would hide. Of others they may hold all.
    Selection rows = summary.at(0).nMiss > 0 ? question->With({column}) : question->Selected();
    if (std::floor(least) != least || std::floor(largest) != largest) rows.by.flags2 |= flag2::noUnitBins;
    auto bins = AskHistogram(
        server, rows,
        {.column = column, .bins = question->bins, .haveEqualCounts = question->cut == "quantile"});
    // Bins have round ends, but there is nothing beyond the values.
    for (auto& bin : bins) {
      bin.lower = std::max(bin.lower, least);
      bin.upper = std::min(bin.upper, largest);
    }
    std::erase_if(bins, [](const auto& bin) { return bin.count == 0 && bin.lower >= bin.upper; });
    if (!bins.empty()) bins.back().upper = largest;
    double most = 1;
    for (const auto& bin : bins) most = std::max(most, bin.count);
    TextTable table({{"From", kNumbers}, {"To", kNumbers}, {"Rows", kNumbers}, kOverBars});
    for (const auto& bin : bins) {
      table.AddRow({dates.Show(column, bin.lower), dates.Show(column, bin.upper), NumberText(bin.count), ""},
                   BarOf(bin.count / most));
    }
    table.Print();
  });
}
const Command kHistogram("histogram", "Count the rows in intervals of a column", AddHistogram, Topic::Columns,
                         "histogram sales price");

void AddDensity(CLI::App& command, const ServerAddress& server) {
  struct Question : TableRows {
    std::string column;
  };
  const auto question = std::make_shared<Question>();
  AddRows(command, *question);
  command
      .add_option(
          "column", question->column,
          "Each value counts as a normal curve, whose standard deviation is 0.785 times the distance between "
          "the quartiles, divided by the fifth root of the number of values")
      ->required();
  command.callback([&server, question] {
    question->CheckHaveNumbers(server, {question->column}, "density");
    QJPLIM_KDE_PARMS parameters{};
    FillField(parameters.var, Decode(question->column));
    parameters.scale = 2;  // shares
    parameters.lowerBound = parameters.upperBound = kMissing;
    parameters.points = 64;
    const Density density = AskDensity(server, question->Selected(), parameters);
    const double most = density.y.empty() ? 1 : *std::ranges::max_element(density.y);
    const DateColumns dates(server, question->table);
    TextTable table({{"Value", kNumbers}, {"Density", kNumbers}, kOverBars});
    for (std::size_t i = 0; i < density.x.size(); ++i) {
      table.AddRow({dates.Show(FieldText(parameters.var), density.x[i]), NumberText(density.y[i]), ""},
                   BarOf(density.y[i] / most));
    }
    table.Print();
  });
}
const Command kDensity("density", "Draw the density of a column's values as a curve", AddDensity,
                       Topic::Columns, "density sales price");

}  // namespace
}  // namespace zolt
