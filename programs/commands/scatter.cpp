// The command scatter.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>

#include "client/columns.h"
#include "client/groups.h"
#include "client/pairs.h"
#include "client/statistics.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/messages.h"
#include "programs/commands/model_formula.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/commands/visible_rows.h"
#include "request/flags.h"

namespace zolt {
namespace {

constexpr int kWidth = 60, kHeight = 20;

// An axis of the plot, for texts or numbers.
class Axis {
 public:
  Axis(TextView itsColumn, double anchor, double width, const std::vector<std::string>& itsLevels)
      : column(itsColumn), first(anchor), step(width) {
    for (const std::string& level : itsLevels) levels.push_back(WithoutControls(Trimmed(level)));
  }

  std::string Name() const { return WithoutControls(Encode(column)); }
  const std::vector<std::string>& Levels() const { return levels; }
  // Number of character cells. Each level of a text column gets an equal share; if there are more levels than
  // cells, neighbours share one.
  void SetCells(int itsCells) { cells = itsCells; }
  int Cells() const { return cells; }
  int BeginOf(std::size_t level) const {
    return static_cast<int>(level * static_cast<std::size_t>(cells) / levels.size());
  }
  // First and last (exclusive) cell of a value.
  std::pair<int, int> CellsOf(double value) const {
    const double found = std::round((value - first) / step), place = found > 0 ? found : 0;
    if (levels.empty()) {
      const int cell = static_cast<int>(std::min(place, cells - 1.0));
      return {cell, cell + 1};
    }
    constexpr int kWithGap = 4;  // minimum width for a gap to the next level
    const auto level = static_cast<std::size_t>(std::min(place, static_cast<double>(levels.size() - 1)));
    const int begin = BeginOf(level);
    const int end = std::max(BeginOf(level + 1), begin + 1);
    return {begin, end - begin < kWithGap ? end : end - 1};
  }

 private:
  const Text column;
  const double first, step;
  std::vector<std::string> levels;
  int cells = 0;
};

// Labels below the plot, each on the first line with enough space.
class LabelLines {
 public:
  LabelLines(std::size_t itsWidth, std::size_t mostLines) : width(itsWidth), most(mostLines) {}

  void Add(std::size_t place, const std::string& label) {
    const std::string shown = Shorten(label, width, Omit::Middle);
    place = std::min(place, width - WidthOf(shown));
    const std::size_t end = place + WidthOf(shown);
    const auto hasRoom = [&](const Line& line) {
      const auto next = line.lower_bound(place);
      const bool isFreeBehind = next == line.end() || end < next->first;
      return isFreeBehind && (next == line.begin() || EndOf(*std::prev(next)) < place);
    };
    auto line = std::ranges::find_if(lines, hasRoom);
    if (line == lines.end()) {
      if (lines.size() == most) return;
      line = lines.emplace(lines.end());
    }
    line->emplace(place, shown);
  }
  void Print(std::size_t margin) const {
    for (const Line& line : lines) {
      std::string text(margin, ' ');
      std::size_t end = 0;
      for (const auto& label : line) {
        text.append(label.first - end, ' ').append(label.second);
        end = EndOf(label);
      }
      std::puts(text.c_str());
    }
  }

 private:
  using Line = std::map<std::size_t, std::string>;
  static std::size_t EndOf(const Line::value_type& label) { return label.first + WidthOf(label.second); }

  const std::size_t width, most;
  std::vector<Line> lines;
};

// Limits of a numeric axis, as text.
struct Limits {
  std::string low, high;
};

// A scatter plot in the terminal. Darker cells contain more rows.
class Plot {
 public:
  Plot(const ServerAddress& itsServer, const TableRows& arguments, const std::vector<Text>& columns)
      : server(itsServer), dates(server, arguments.table), rows(arguments.With(columns)) {
    rows.by.flags2 |= flag2::exactBins;
    wanted.y = Side(columns[0], columns[1], y);
    wanted.x = Side(columns[1], columns[0], x);
    wanted.y.pixels = kHeight;
  }

  void Print() {
    constexpr std::size_t kUsual = 80, kLeast = 10;
    const std::size_t room = std::max(OutputWidth(kUsual), 2 * kLeast);
    std::size_t margin = std::max(WidthOf(y.low), WidthOf(y.high)), before = 0;
    do {  // repeats the request if level names need a wider margin
      before = margin;
      wanted.x.pixels = static_cast<int>(room - std::min(margin + 2, room - kLeast));
      std::vector<ScatterResult> plots = AskScatter(server, rows, wanted);
      if (plots.empty()) return PrintMessage("There are no values to plot.");
      answer = std::move(plots.front());
      for (const std::string& level : answer.yLevels) {
        margin = std::max(margin, std::min(WidthOf(Trimmed(level)), room / 3));
      }
    } while (margin != before);
    Draw(margin);
    for (const VisibleRows& column : withOutliers) column.PrintOutliers(dates, true);
  }

 private:
  bool IsText(const Text& column) const {
    const KnownColumn* const known = dates.FindColumn(column);
    return known && known->isText;
  }

  ScatterRequest::Axis Side(const Text& column, const Text& other, Limits& limits) {
    ScatterRequest::Axis axis{.column = column};
    if (IsText(column)) return axis;
    const QJPLIM_VARINFO_12BIN values = AskTwelveBins(server, rows, std::vector{column}).at(0);
    axis.lowest = values.min;
    axis.highest = values.max;
    if (MayHaveOutliers(values) && !VisibleRows(server, rows, column).AreAll()) {
      const VisibleRows visible(server, rows, column, RangeOfGroups(column, other));
      axis.lowest = visible.Lowest();
      axis.highest = visible.Highest();
      withOutliers.push_back(visible);
    }
    limits = {dates.Show(column, axis.lowest, kAllDigits), dates.Show(column, axis.highest, kAllDigits)};
    return axis;
  }

  // The usual values of all groups, if `by` has so few values that they are groups.
  VisibleRange RangeOfGroups(const Text& column, const Text& by) const {
    constexpr std::int32_t kFewNumbers = 20, kFewTexts = 1000;
    const std::int32_t most = IsText(by) ? kFewTexts : kFewNumbers;
    const std::vector groups{by};
    if (AskDistinct(server, rows, groups, {}, most + 1).at(0).columns.at(0).distinct > most) return {};
    Selection grouped = rows;
    grouped.by.columns = groups;
    return UsualRange(AskBoxPlot(server, grouped, std::vector{column}), column);
  }

  void Draw(std::size_t margin) const {
    constexpr std::size_t kMostLevels = 40;
    const QJPLIM_SCATTERPLOT& plot = answer.plot;
    Axis vertical(FieldText(plot.yName), plot.yAnchor, plot.yWidth, answer.yLevels),
        horizontal(FieldText(plot.xName), plot.xAnchor, plot.xWidth, answer.xLevels);
    const std::size_t lines = std::min(vertical.Levels().size(), kMostLevels);
    vertical.SetCells(lines == 0 ? kHeight : static_cast<int>(lines));
    horizontal.SetCells(wanted.x.pixels);
    std::puts(vertical.Name().c_str());
    DrawCells(vertical, horizontal, margin);
    std::string line = std::string(margin + 1, ' ') + "└";
    for (int i = 0; i < horizontal.Cells(); ++i) line += "─";
    std::puts(Drawn(line).c_str());
    PrintLabels(horizontal, margin + 2);
  }

  void PrintLabels(const Axis& axis, std::size_t margin) const {
    constexpr std::size_t kShort = 16, kFew = 20;
    const auto width = static_cast<std::size_t>(axis.Cells());
    const std::vector<std::string> levels = ShortenApart(axis.Levels(), kShort);
    // With many levels, one line of labels is sufficient, as they are sorted.
    LabelLines labels(width, levels.size() <= kFew ? kFew : 1), title(width, 1);
    for (std::size_t i = 0; i < levels.size(); ++i) {
      labels.Add(static_cast<std::size_t>(axis.BeginOf(i)), levels[i]);
    }
    if (levels.empty()) {
      labels.Add(0, x.low);
      labels.Add(width, x.high);
    }
    // The title is placed between the two limits, or below the levels.
    const std::string name = Shorten(axis.Name(), width);
    (levels.empty() ? labels : title).Add((width - WidthOf(name)) / 2, name);
    labels.Print(margin);
    title.Print(margin);
  }

  void DrawCells(const Axis& vertical, const Axis& horizontal, std::size_t margin) const {
    constexpr const char* kShades[] = {" ", "░", "▒", "▓", "█"};
    std::vector<std::vector<double>> cells(static_cast<std::size_t>(vertical.Cells()),
                                           std::vector<double>(static_cast<std::size_t>(horizontal.Cells())));
    double most = 1;
    for (const QJPLIM_POINT& point : answer.points) {
      const auto [begin, end] = horizontal.CellsOf(point.x);
      std::vector<double>& row = cells[static_cast<std::size_t>(vertical.CellsOf(point.y).first)];
      for (int i = begin; i < end; ++i)
        most = std::max(most, row[static_cast<std::size_t>(i)] += point.value);
    }
    for (std::size_t row = cells.size(); row-- > 0;) {
      std::string drawn = "│";
      for (const double cell : cells[row]) {
        drawn += kShades[cell > 0 ? std::max(1, static_cast<int>(std::ceil(std::sqrt(cell / most) * 4))) : 0];
      }
      std::string label = row + 1 == cells.size() ? y.high : row == 0 ? y.low : "";
      if (!vertical.Levels().empty()) {
        label = vertical.Levels()[row * vertical.Levels().size() / cells.size()];
      }
      label = Shorten(label, margin, Omit::Middle);
      std::printf("%s%s %s\n", std::string(margin - WidthOf(label), ' ').c_str(), label.c_str(),
                  Drawn(drawn).c_str());
    }
  }

  const ServerAddress& server;
  const DateColumns dates;
  Selection rows;
  Limits y, x;
  std::vector<VisibleRows> withOutliers;
  ScatterRequest wanted;
  ScatterResult answer{};
};

// Output for programs: points with the number of rows near them.
void PrintPoints(const ScatterResult& answer, const DateColumns& dates) {
  const TextView x = FieldText(answer.plot.xName), y = FieldText(answer.plot.yName);
  const auto show = [&](TextView column, const std::vector<std::string>& levels,
                        double value) -> std::string {
    if (!levels.empty()) return Trimmed(levels.at(static_cast<std::size_t>(value)));
    return dates.Show(column, RoundedPlace(value));
  };
  // Numbers and dates are the centers of the plot's cells.
  const auto heading = [](TextView column, const std::vector<std::string>& levels) {
    return Heading{Encode(column) + (levels.empty() ? "_center" : ""), levels.empty()};
  };
  TextTable table({heading(x, answer.xLevels), heading(y, answer.yLevels), {"Rows", kNumbers}});
  for (const QJPLIM_POINT& point : answer.points) {
    table.AddRow(
        {show(x, answer.xLevels, point.x), show(y, answer.yLevels, point.y), NumberText(point.value)});
  }
  table.Print();
}

void AddScatter(CLI::App& command, const ServerAddress& server) {
  struct Arguments : TableRows {
    std::vector<std::string> columns;
  };
  const auto arguments = std::make_shared<Arguments>();
  AddRows(command, *arguments);
  command.add_option("columns", arguments->columns, "Vertical and horizontal axis, such as units = price")
      ->required();
  command.callback([&server, arguments] {
    const ModelFormula model = ParseModel(arguments->columns);
    std::vector<Text> columns = model.Inputs("scatter");
    if (columns.size() != 1) {
      throw InvalidCommand(Encode(model.target) +
                           " requires a column for the horizontal axis. See 'zolt help scatter'.");
    }
    columns.insert(columns.begin(), model.target);
    NoteCategories(server, arguments->table, columns);
    if (TextTable::IsForPeople()) return Plot(server, *arguments, columns).Print();
    const auto plots = AskScatter(
        server, arguments->Selected(),
        {.y = {.column = columns[0], .pixels = kHeight}, .x = {.column = columns[1], .pixels = kWidth}});
    if (plots.empty()) PrintMessage("There are no values to plot.");
    const DateColumns dates(server, arguments->table);
    for (const ScatterResult& plot : plots) PrintPoints(plot, dates);
  });
}
const Command kScatter("scatter", "Draw a scatter plot", AddScatter, Topic::Statistics,
                       "scatter sales units = price");

}  // namespace
}  // namespace zolt
