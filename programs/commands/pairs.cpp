#include "client/pairs.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "client/columns.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/model_words.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

struct PairsQuestion : TableRows {
  std::vector<std::string> columns;
};

std::string Rounded(double value) {
  if (IsMissing(value) || !TextTable::IsForPeople()) return NumberText(value);
  char text[16];
  std::snprintf(text, sizeof text, "%.3f", value);
  return text;
}

// The names as the table has them, also when none was given.
std::vector<std::string> NamesOf(const ServerAddress& server, const PairsQuestion& question) {
  if (!question.columns.empty()) return question.columns;
  std::vector<std::string> names;
  for (const auto& [record, label] : AskColumnInfo(server, question.table)) {
    const bool isNumeric = record.type == QJPLIM_COLINFO::kNumeric && record.isClass == 0;
    if (isNumeric) names.push_back(Encode(FieldText(record.name)));
  }
  return names;
}

void PrintCorrelations(const std::vector<std::string>& names, const std::vector<double>& correlations) {
  std::vector<Heading> headings{{TextTable::IsForPeople() ? "" : "Column"}};
  for (const std::string& name : names) headings.push_back({name, kNumbers});
  TextTable table(headings);
  // Half of them says all to people; programs go on with the whole matrix.
  const bool isWhole = !TextTable::IsForPeople();
  const auto between = [&](std::size_t a, std::size_t b) {
    const auto [less, more] = std::minmax(a, b);
    return correlations.at(more * (more + 1) / 2 + less);
  };
  for (std::size_t row = 0; row < names.size(); ++row) {
    std::vector<std::string> cells{names[row]};
    for (std::size_t column = 0; column < names.size(); ++column) {
      cells.push_back(column <= row || isWhole ? Rounded(between(row, column)) : "");
    }
    table.AddRow(cells);
  }
  table.Print();
}

constexpr int kWidth = 60, kHeight = 20;

// Points with the rows that are near to them.
void PrintPoints(const ScatterAnswer& answer, const DateColumns& dates) {
  const TextView x = FieldText(answer.plot.xName), y = FieldText(answer.plot.yName);
  TextTable table({{Encode(x), kNumbers}, {Encode(y), kNumbers}, {"Rows", kNumbers}});
  for (const QJPLIM_POINT& point : answer.points) {
    table.AddRow({dates.Show(x, point.x), dates.Show(y, point.y), NumberText(point.value)});
  }
  table.Print();
}

// The more rows a cell has, the darker it is.
void PrintPlot(const ScatterAnswer& answer, const DateColumns& dates) {
  if (!TextTable::IsForPeople()) return PrintPoints(answer, dates);
  constexpr const char* kShades[] = {" ", "░", "▒", "▓", "█"};
  std::vector<double> cells(kWidth * kHeight);
  const QJPLIM_SCATTERPLOT& plot = answer.plot;
  // Of levels that are too many the neighbours share a cell.
  const auto widthOf = [](const std::vector<std::string>& levels, double width, int most) {
    return std::max(width, levels.empty() ? 0 : static_cast<double>(levels.size() - 1) / (most - 1));
  };
  const double xWidth = widthOf(answer.xLevels, plot.xWidth, kWidth);
  const double yWidth = widthOf(answer.yLevels, plot.yWidth, kHeight);
  const auto placeOf = [](double value, double anchor, double width, int most) {
    return std::clamp(static_cast<int>(std::lround((value - anchor) / width)), 0, most - 1);
  };
  double most = 1;
  for (const QJPLIM_POINT& point : answer.points) {
    const int x = placeOf(point.x, plot.xAnchor, xWidth, kWidth);
    const int y = placeOf(point.y, plot.yAnchor, yWidth, kHeight);
    double& cell = cells[static_cast<std::size_t>((kHeight - 1 - y) * kWidth + x)];
    cell += point.value;
    most = std::max(most, cell);
  }
  const auto end = [&](TextView column, double value) {
    return dates.Has(column) ? dates.Show(column, value) : NumberText(static_cast<float>(value));
  };
  const TextView x = FieldText(plot.xName), y = FieldText(plot.yName);
  const std::string top = end(y, plot.yAnchor + (kHeight - 1) * yWidth), bottom = end(y, plot.yAnchor);
  const auto margin = static_cast<int>(std::max(top.size(), bottom.size()));
  std::printf("%s\n", WithoutControls(Encode(y)).c_str());
  for (int row = 0; row < kHeight; ++row) {
    std::string drawn;
    for (int column = 0; column < kWidth; ++column) {
      const double cell = cells[static_cast<std::size_t>(row * kWidth + column)];
      drawn += kShades[cell > 0 ? std::max(1, static_cast<int>(std::ceil(std::sqrt(cell / most) * 4))) : 0];
    }
    const std::string label = row == 0 ? top : row == kHeight - 1 ? bottom : "";
    std::printf("%*s │%s\n", margin, label.c_str(), drawn.c_str());
  }
  std::string axis;
  for (int column = 0; column < kWidth; ++column) axis += "─";
  // The name stands between the ends of its axis.
  const std::string left = end(x, plot.xAnchor), right = end(x, plot.xAnchor + (kWidth - 1) * xWidth);
  const auto room =
      static_cast<std::size_t>(kWidth) - std::min<std::size_t>(left.size() + right.size(), kWidth / 2);
  const std::string name = Shorten(WithoutControls(Encode(x)), room - 2);
  const std::size_t before = (room - WidthOf(name)) / 2, behind = room - WidthOf(name) - before;
  std::printf("%*s └%s\n%*s  %s%s%s%s%s\n", margin, "", axis.c_str(), margin, "", left.c_str(),
              std::string(before, ' ').c_str(), name.c_str(), std::string(behind, ' ').c_str(),
              right.c_str());
}

void AddScatter(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<PairsQuestion>();
  AddRows(command, *question);
  command.add_option("columns", question->columns, "units = price: the vertical and the horizontal column")
      ->required();
  command.callback([&server, question] {
    const ModelWords model = ReadModel(question->columns);
    std::vector<Text> columns = model.Inputs("scatter");
    if (columns.size() != 1) {
      const std::string y = Encode(model.target);
      throw WrittenWrongly(y + " against what? Write: scatter " + question->table + ' ' + y + " =" +
                           OthersThan(model.target, AskColumnInfo(server, question->table), 1));
    }
    columns.insert(columns.begin(), model.target);
    const auto plots = AskScatter(
        server, question->Selected(),
        {.y = {.column = columns[0], .pixels = kHeight}, .x = {.column = columns[1], .pixels = kWidth}});
    if (plots.empty()) PrintRemark("There are no values to draw.");
    const DateColumns dates(server, question->table);
    for (const ScatterAnswer& plot : plots) PrintPlot(plot, dates);
  });
}
const Command kScatter("scatter", "Draw the values of one column against another", AddScatter, Topic::Columns,
                       "scatter sales units = price");

void AddCorrelation(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<PairsQuestion>();
  AddRows(command, *question);
  AddList(command, "columns", question->columns, "All numeric columns by default");
  command.callback([&server, question] {
    const std::vector<double> correlations =
        AskCorrelations(server, question->Selected(), Decode(question->columns));
    PrintCorrelations(NamesOf(server, *question), correlations);
  });
}
const Command kCorrelation("correlation", "Correlations of numeric columns", AddCorrelation, Topic::Columns,
                           "correlation sales");

}  // namespace
}  // namespace zolt
