// Percentiles of columns, and boxes around them.
#include "client/distributions.h"

#include <cmath>
#include <map>
#include <utility>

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
        cells.push_back(dates.Show(found[i + j].column, found[i + j].value, kAllDigits));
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
      const auto show = [&](double value) { return dates.Show(name, value, kAllDigits); };
      std::vector<std::string> cells = keys.Show(box.keys);
      cells.insert(cells.end(), {Encode(name), show(box.record.min), "", show(box.record.max),
                                 show(box.record.quartiles[1])});
      table.AddRow(cells, [record = box.record, low = low, high = high](int width) {
        return DrawBox(record, low, high, width);
      });
    }
    table.Print();
  });
}
const Command kBoxPlot("boxplot", "Draw boxes around the middle half of the values", AddBoxPlot,
                       Topic::Columns, "boxplot sales price --by region");

}  // namespace
}  // namespace zolt
