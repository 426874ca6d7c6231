// The commands percentiles and boxplot.
#include "client/distributions.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "programs/commands/box.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/group_cells.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/commands/visible_rows.h"
#include "programs/option_checks.h"

namespace zolt {
namespace {

struct DistributionArguments : TableRows {
  std::vector<std::string> columns, by;
};

void AddDistributionArguments(CLI::App& command, DistributionArguments& arguments) {
  AddRows(command, arguments);
  AddList(command, "columns", arguments.columns, "Numeric columns; all of them by default");
  AddBy(command, arguments.by);
}

// Refuses shares, as in 0.25,0.75, but not the first percentile.
void CheckArePercentages(const std::vector<double>& at) {
  const auto isPart = [](double percentage) { return percentage > 0 && percentage < 1; };
  if (std::ranges::none_of(at, isPart) || std::ranges::max(at) > 1) return;
  throw CLI::ValidationError(
      "--at", "expected percentages. Write: " + AsPercentages(at) + ". For percentiles below 1, add 100.");
}

void AddPercentiles(CLI::App& command, const ServerAddress& server) {
  struct Arguments : DistributionArguments {
    std::vector<double> at{0, 25, 50, 75, 100};
  };
  const auto arguments = std::make_shared<Arguments>();
  AddDistributionArguments(command, *arguments);
  AddList(command, "--at", arguments->at,
          "Percentiles to compute, from 0 to 100; each is a value of the column or the mean of two, as by "
          "quantile(type = 2) in R")
      ->check(Between(0.0, 100.0))
      ->capture_default_str();
  command.callback([&server, arguments] {
    CheckArePercentages(arguments->at);
    std::vector<Heading> headings = GroupingHeadings(arguments->by);
    headings.push_back({"Column"});
    for (const double percentage : arguments->at) {
      headings.push_back({ReadableNumber(percentage) + " %", kNumbers});
    }
    TextTable table(headings);
    const DateColumns dates(server, arguments->table);
    const GroupCells keys(server, arguments->table, arguments->by);
    const auto found =
        AskPercentiles(server, arguments->Selected(arguments->by), Decode(arguments->columns), arguments->at);
    for (std::size_t i = 0; i < found.size(); i += arguments->at.size()) {
      std::vector<std::string> cells = keys.Show(found[i].keys);
      cells.push_back(Encode(found[i].column));
      for (std::size_t j = 0; j < arguments->at.size(); ++j) {
        cells.push_back(dates.Show(found[i + j].column, found[i + j].value, kAllDigits));
      }
      table.AddRow(cells);
    }
    table.Print();
  });
}
const Command kPercentiles("percentiles", "Compute percentiles of numeric columns", AddPercentiles,
                           Topic::Statistics, "percentiles sales price --at 5,95");

// Returns the boxes as they are drawn: those of the rows without extreme outliers. Adds the columns that have
// some to `withOutliers`.
std::vector<Box> WithoutOutliers(const ServerAddress& server, const DistributionArguments& arguments,
                                 std::vector<Box> boxes, std::vector<VisibleRows>& withOutliers) {
  std::map<Text, std::vector<Box*>> ofColumns;
  std::vector<Text> columns;  // in their order
  for (Box& box : boxes) {
    if (box.record.n == 0) continue;
    std::vector<Box*>& its = ofColumns[Text(FieldText(box.record.name))];
    if (its.empty()) columns.emplace_back(FieldText(box.record.name));
    its.push_back(&box);
  }
  std::vector<Text> keys;
  for (const std::string& each : arguments.by) keys.push_back(Decode(GroupColumn(each).name));
  for (const Text& column : columns) {
    const std::vector<Box*>& its = ofColumns[column];
    const VisibleRange usual = UsualRange(boxes, column);
    const auto isUsual = [&](const Box* box) {
      return usual.Has(box->record.min) && usual.Has(box->record.max);
    };
    if (std::ranges::all_of(its, isUsual)) continue;
    const VisibleRows visible(server, arguments.With(keys), column, usual);
    if (visible.AreAll()) continue;
    Selection rows = arguments.Selected(arguments.by);
    rows.where = visible.Rows().where;
    std::map<std::vector<std::string>, Box> shown;
    for (const Box& box : AskDrawnBoxes(server, rows, std::vector{column})) shown[box.keys] = box;
    for (Box* const box : its) {
      const auto found = shown.find(box->keys);
      if (found != shown.end()) {
        *box = found->second;
      } else {
        box->record.quartiles[0] = box->record.min = box->record.max = kMissing;  // draws nothing
      }
    }
    withOutliers.push_back(visible);
  }
  return boxes;
}

void AddBoxPlot(CLI::App& command, const ServerAddress& server) {
  const auto arguments = std::make_shared<DistributionArguments>();
  AddDistributionArguments(command, *arguments);
  command.callback([&server, arguments] {
    std::vector<Heading> headings = GroupingHeadings(arguments->by);
    headings.insert(headings.end(), {{"Column"},
                                     {"Minimum", kNumbers},
                                     {.text = "", .drawnWidth = 50},
                                     {"Maximum", kNumbers},
                                     {"Median", kNumbers}});
    TextTable table(headings);
    const DateColumns dates(server, arguments->table);
    const GroupCells keys(server, arguments->table, arguments->by);
    const std::vector<Box> boxes =
        AskDrawnBoxes(server, arguments->Selected(arguments->by), Decode(arguments->columns));
    std::vector<VisibleRows> withOutliers;
    const std::vector<Box> drawn =
        TextTable::IsForPeople() ? WithoutOutliers(server, *arguments, boxes, withOutliers) : boxes;
    std::map<TextView, std::pair<double, double>> scales;  // common scale for all groups of a column
    for (const Box& box : drawn) {
      const auto its = scales.try_emplace(FieldText(box.record.name), box.record.min, box.record.max).first;
      auto& [low, high] = its->second;
      low = std::fmin(low, box.record.min);
      high = std::fmax(high, box.record.max);
    }
    for (std::size_t i = 0; i < boxes.size(); ++i) {
      const Box& box = boxes[i];
      const TextView name = FieldText(box.record.name);
      const auto [low, high] = scales.at(name);
      const auto show = [&](double value) { return dates.Show(name, value, kAllDigits); };
      std::vector<std::string> cells = keys.Show(box.keys);
      cells.insert(cells.end(), {Encode(name), show(box.record.min), "", show(box.record.max),
                                 show(box.record.quartiles[1])});
      table.AddRow(cells, [picture = drawn[i], low = low, high = high](int width) {
        return DrawBox(picture, low, high, width);
      });
    }
    table.Print();
    VisibleRows::PrintOutliers(withOutliers, dates);
  });
}
const Command kBoxPlot("boxplot", "Draw box plots", AddBoxPlot, Topic::Statistics,
                       "boxplot sales price --by region");

}  // namespace
}  // namespace zolt
