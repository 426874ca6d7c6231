// What columns will be: a small picture of each with its numbers, or a table for each value of others.
#include "client/forecasts.h"
#include "client/results.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <stdexcept>

#include "client/derived.h"
#include "client/rows.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/measured_column.h"
#include "programs/commands/passing_table.h"
#include "programs/commands/shown_rows.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_parts.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct ForecastArguments : TableRows {
  std::vector<std::string> columns, by;
  std::string time, format, made;  // the format names the periods; without, that of the time does
  std::int32_t ahead = 6;
  double limits = 95;
  std::vector<MeasuredColumn> measured;  // the columns, which have their names alone then
};

FutureWanted WantedBy(const ForecastArguments& asked) {
  FutureWanted wanted{.columns = Decode(asked.columns),
                      .time = Decode(asked.time),
                      .format = Decode(asked.format),
                      .ahead = asked.ahead,
                      .alpha = 1 - asked.limits / 100};
  for (const MeasuredColumn& each : asked.measured) wanted.aggregators.push_back(each.statistic);
  return wanted;
}

// A value as a point; one to come with the range between its limits.
std::string Draw(double low, double high, double value, double from, double to) {
  constexpr double kWidth = 24;
  const auto place = [&](double at) {
    return high > low ? std::lround(std::clamp((at - low) / (high - low), 0.0, 1.0) * kWidth) : 0;
  };
  if (IsMissing(value)) return "";
  const bool hasRange = !IsMissing(from) && !IsMissing(to);
  const long point = place(value), begin = hasRange ? place(from) : point, end = hasRange ? place(to) : point;
  std::string line;
  for (long i = 0; i <= end; ++i) line += i == point ? (hasRange ? "○" : "●") : i < begin ? " " : "─";
  return line;
}

// Of columns in the table that the server sends.
enum Place { kTime = 3, kActual, kPredicted, kResidual, kStdErr, kUpper, kLower };

void ShowFuture(const MeasuredColumn& column, const QJTable& information, const QJTable& forecast,
                const DateColumns& dates) {
  constexpr std::size_t kBefore = 12;  // periods that are shown, too
  const auto numbers = [&](Place place) { return forecast.Columns()[place].Numbers(); };
  std::size_t known = forecast.Rows();  // rows may tell something else of what is to come
  while (known > 0 && IsMissing(numbers(kActual)[known - 1])) --known;
  const std::size_t begin = known - std::min(known, kBefore);
  double low = HUGE_VAL, high = -HUGE_VAL;
  for (std::size_t i = begin; i < forecast.Rows(); ++i) {
    for (const Place place : {kActual, kPredicted, kUpper, kLower}) {
      if (i < known && place != kActual) continue;
      low = std::fmin(low, numbers(place)[i]);
      high = std::fmax(high, numbers(place)[i]);
    }
  }
  const Text& time = forecast.Columns()[kTime].Name();
  const auto text = [&](double value) { return column.Show(value, dates); };
  TextTable table({{Encode(time)}, {column.Word(), kNumbers}, {"from", kNumbers}, {"to", kNumbers}, {""}});
  for (std::size_t i = begin; i < forecast.Rows(); ++i) {
    const bool isAhead = i >= known;
    const double value = numbers(isAhead ? kPredicted : kActual)[i];
    if (isAhead && IsMissing(value)) continue;  // such as weekends of office days
    const double from = isAhead ? numbers(kLower)[i] : kMissing, to = isAhead ? numbers(kUpper)[i] : kMissing;
    table.AddRow({dates.Show(time, numbers(kTime)[i]), text(value), isAhead ? text(from) : "",
                  isAhead ? text(to) : "", Draw(low, high, value, from, to)});
  }
  table.Print();
  const QJTabColumn& model = information.Columns().back();
  std::printf("\n%s\n\n", std::string(model.TextAt(0)).c_str());
}

// All periods, with what was known and what is expected side by side.
void PrintFutures(const std::vector<QJTable>& forecasts, const DateColumns& dates) {
  const std::size_t periods = forecasts.front().Rows();
  for (const QJTable& forecast : forecasts) {
    CheckShape(TableNamed({&forecast, 1}, U"Forecast"), {.rows = std::max(periods, std::size_t{1})});
  }
  const QJTabColumn& time = forecasts.front().Columns()[kTime];
  std::vector<Heading> headings{{Encode(time.Name()), !dates.Has(time.Name())}};
  std::vector<std::pair<const QJTabColumn*, Text>> columns;  // and what they forecast
  for (const QJTable& forecast : forecasts) {
    const std::string name(forecast.Columns()[1].TextAt(0));
    for (const auto& [place, ending] :
         {std::pair(kActual, ""), {kPredicted, "_predicted"}, {kLower, "_from"}, {kUpper, "_to"}}) {
      headings.push_back({name + ending, kNumbers});
      columns.emplace_back(&forecast.Columns()[place], Decode(name));
    }
  }
  TextTable table(headings);
  for (std::size_t row = 0; row < periods; ++row) {
    std::vector<std::string> cells{dates.Show(time.Name(), time.Numbers()[row])};
    for (const auto& [column, name] : columns) cells.push_back(dates.Show(name, column->Numbers()[row]));
    table.AddRow(cells);
  }
  table.Print();
}

void ShowAll(const ServerAddress& server, const ForecastArguments& asked) {
  FutureWanted wanted = WantedBy(asked);
  wanted.flags = ForecastParms::kTimeName | (TextTable::IsForPeople() ? ForecastParms::kInformation : 0);
  const std::vector<QJTable> tables = AskForecasts(server, asked.Selected(), wanted);
  if (tables.empty()) throw std::runtime_error("No row has a time.");
  DateColumns dates(server, asked.table);
  dates.Use(Decode(asked.time), asked.format);
  if (!TextTable::IsForPeople()) return PrintFutures(tables, dates);
  for (std::size_t i = 0; i + 1 < tables.size(); i += 2) {
    ShowFuture(asked.measured.at(i / 2), TableNamed({&tables[i], 1}, U"ForecastInfo"),
               TableNamed({&tables[i + 1], 1}, U"Forecast"), dates);
  }
}

// Rows of a table of forecasts under the names that columns have without groups. Those of the table are cut.
class FutureRows final : public RowStream {
 public:
  FutureRows(std::unique_ptr<RowStream> itsRows, const ForecastArguments& asked) : rows(std::move(itsRows)) {
    const std::vector<Column>& all = rows->Columns();
    const auto add = [&](std::size_t place, const std::string& name) {
      columns.push_back(all.at(place));
      columns.back().name = Decode(name);
    };
    const auto placeOf = [&](TextView name) {
      const auto isIt = [&](const Column& column) { return IsSameName(column.name, name); };
      return static_cast<std::size_t>(std::ranges::find_if(all, isIt) - all.begin());
    };
    for (const std::string& each : asked.by) {
      const std::string name = GroupWord(each).name;
      add(placeOf(Decode(name)), name);
    }
    std::size_t place = placeOf(U"_Date_");
    add(place, asked.time);
    constexpr std::size_t kPredicted = 2, kUpper = 5, kLower = 6, kOfEach = 6;
    for (const std::string& each : asked.columns) {
      add(place + kPredicted, each + "_predicted");
      add(place + kLower, each + "_from");
      add(place + kUpper, each + "_to");
      place += kOfEach;
    }
  }
  const char* Next() override { return rows->Next(); }

 private:
  const std::unique_ptr<RowStream> rows;
};

void ForecastGroups(const ServerAddress& server, const ForecastArguments& asked) {
  const PassingTable groups(server, AskPartition(server, asked.Selected(asked.by)));
  FutureWanted wanted = WantedBy(asked);
  if (asked.made.empty()) wanted.flags = ForecastParms::kAheadOnly;
  const std::string made = AskForecastTables(server, {groups.Name()}, wanted).tables.at(0);
  if (!asked.made.empty()) return KeepMade(server, made, asked.made);
  const PassingTable shown(server, made);
  RowQuestion question{.rows = {made}};
  for (const std::string& each : asked.by) question.order.push_back(Decode(GroupWord(each).name));
  question.order.push_back(U"_Date_");
  question.formatted = TextTable::IsForPeople();
  DateColumns dates(server, made);
  dates.Use(U"_Date_", asked.format);
  for (const std::string& each : asked.by) dates.Use(Decode(GroupWord(each).name), GroupWord(each).format);
  FutureRows rows(dates.Dated(OpenRows(server, question)), asked);
  Show(rows);
}

void AddForecast(CLI::App& command, const ServerAddress& server) {
  const auto asked = std::make_shared<ForecastArguments>();
  AddRows(command, *asked);
  AddList(
      command, "columns", asked->columns,
      "What to forecast. units:sum is the sum of the rows in a period, in place of their mean. Others are " +
          MeasuredColumn::Statistics())
      ->required();
  command
      .add_option(
          "--time", asked->time,
          "A column of dates, times or numbers. Of dates day:month makes months the periods; others are " +
              TimeWords())
      ->required();
  command.add_option("--ahead", asked->ahead, "Periods")->check(AtLeast(1))->capture_default_str();
  command.add_option("--limits", asked->limits, "Percent of the values that they hold")
      ->check(CLI::Range(1.0, 99.99).description(""))
      ->capture_default_str();
  CLI::Option* const by = AddBy(command, asked->by);
  AddInto(command, asked->made)->needs(by);
  command.callback([&server, asked] {
    const DateColumns dates(server, asked->table);
    const GroupWord time(WithFormat(asked->time, dates));
    asked->time = time.name;
    asked->format = time.format;
    for (std::string& column : asked->columns) {
      asked->measured.emplace_back(column, "mean").Check(dates);
      column = asked->measured.back().name;
    }
    asked->by.empty() ? ShowAll(server, *asked) : ForecastGroups(server, *asked);
  });
}
const Command kForecast("forecast", "Tell how columns will go on, with limits that hold most values",
                        AddForecast, Topic::Patterns, "forecast sales units --time month --ahead 3");

}  // namespace
}  // namespace zolt
