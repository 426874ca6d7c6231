#include "actions/stats/forecast_tables.h"

#include <algorithm>

#include "engines/aggregates/aggregators.h"
#include "groups/period_start.h"
#include "groups/result_table.h"
#include "request/flags.h"
#include "request/flags_of.h"
#include "results/layout.h"

namespace zolt {
namespace {

// Describes a series and its model.
struct Information {
  TextView unit;
  Text interval, model;
  std::vector<double> numbers;
};

Information Describe(const ForecastQuestion& question, const Calendar& calendar, const SeriesFuture& series) {
  const std::size_t ahead = static_cast<std::size_t>(question.lead);
  const std::size_t periods = series.actual.size() - ahead;
  const char32_t* const unit = calendar.KindOfTimes() == DateKind::Dates       ? U"D"
                               : calendar.KindOfTimes() == DateKind::DateTimes ? U"T"
                                                                               : U"O";
  Information told{unit, FromAscii(calendar.Interval()), FromAscii(series.forecast.model), {}};
  for (const std::size_t number :
       {series.forecast.season, series.stamps, periods - series.known, periods, series.known, ahead}) {
    told.numbers.push_back(static_cast<double>(number));
  }
  if (question.Has(question.kHelpers)) told.numbers.push_back(static_cast<double>(question.Helpers().size()));
  told.numbers.push_back(0);  // always success, because failed forecasts have no table
  return told;
}

std::vector<TextView> NumbersOf(const ForecastQuestion& question) {
  std::vector<TextView> names{U"Seasonality", U"NStamps", U"NMissT", U"NPeriods", U"NFit", U"NFor"};
  if (question.Has(question.kHelpers)) names.push_back(U"NIndep");
  names.push_back(U"RunCode");
  return names;
}

TextView TableName(const RequestContext& ccx, const ForecastQuestion& question) {
  return question.Has(question.kClientSeries) ? U"    " : TextView(ccx.work.table->wideName);
}

QJTable ForecastInfo(const RequestContext& ccx, const ForecastQuestion& question, const Calendar& calendar,
                     std::size_t column, const SeriesFuture& series) {
  QJTable table = MakeQJTab(ccx, U"ForecastInfo");
  std::vector<cDesc> columns;
  for (const TextView name : {U"Table", U"Variable", U"Aggregator", U"TimeStamp", U"Interval", U"Units"}) {
    columns.push_back({name, CellType::Character});
  }
  for (const TextView name : NumbersOf(question)) columns.push_back({name});
  columns.push_back({U"ModelUsed", CellType::Character});
  table.AddColumns(columns);
  const Information told = Describe(question, calendar, series);
  table.Add(TableName(ccx, question));
  table.Add(TextView(question.columns[column]->name));
  table.Add(NameOfAggregator(question.aggregators[column]).text);
  table.Add(FieldText(question.timeVar));
  table.Add(TextView(told.interval));
  table.Add(told.unit);
  for (const double number : told.numbers) table.Add(number);
  table.Add(TextView(told.model));
  table.EndRow();
  return table;
}

double ResidualAt(const SeriesFuture& series, std::size_t i) {
  const double actual = series.actual[i], predicted = series.forecast.predicted[i];
  return IsMissing(actual) || IsMissing(predicted) ? kMissing : actual - predicted;
}

TextView TimeName(const ForecastQuestion& question, TextView otherwise) {
  return question.Has(question.kTimeName) ? FieldText(question.timeVar) : otherwise;
}

QJTable ForecastTable(const RequestContext& ccx, const ForecastQuestion& question, std::size_t column,
                      const std::vector<double>& times, const SeriesFuture& series) {
  QJTable table = MakeQJTab(ccx, U"Forecast");
  table.AddColumns({{U"Table", CellType::Character},
                    {U"Variable", CellType::Character},
                    {U"Aggregator", CellType::Character},
                    {TimeName(question, U"Date")},
                    {U"Actual"},
                    {U"Predict"},
                    {U"Residual"},
                    {U"StdErr"},
                    {U"Upper"},
                    {U"Lower"}});
  const auto& [predicted, stdErr, lower, upper, model, season, criterion] = series.forecast;
  for (std::size_t i = series.begin; i < series.end; ++i) {
    table.AddRow(TableName(ccx, question), TextView(question.columns[column]->name),
                 NameOfAggregator(question.aggregators[column]).text, times[i], series.actual[i],
                 predicted[i], ResidualAt(series, i), stdErr[i], upper[i], lower[i]);
  }
  return table;
}

QJTable ForecastXVars(const RequestContext& ccx, const ForecastQuestion& question, const GroupFuture& future,
                      const SeriesFuture& series) {
  QJTable table = MakeQJTab(ccx, U"ForecastXVars");
  std::vector<cDesc> columns{{U"Table", CellType::Character}};
  for (const std::size_t helper : question.Helpers()) columns.push_back({question.columns[helper]->name});
  columns.push_back({TimeName(question, U"Date")});
  table.AddColumns(columns);
  for (std::size_t i = series.begin; i < series.end; ++i) {
    table.Add(TableName(ccx, question));
    for (const Helper& helper : future.helpers) table.Add(helper.values[i]);
    table.Add(future.times[i]);
    table.EndRow();
  }
  return table;
}

// Returns a name like `_sales_Mean_Predict_`.
ColumnName ComposeName(TextView name, std::initializer_list<TextView> parts) {
  constexpr std::size_t kLongest = 31;  // limit of clients
  Text ending = U"_";
  for (const TextView part : parts) (ending += part) += U'_';
  return {U"_", name, ending, kLongest};
}

Status KeepInformation(RequestContext& ccx, const ForecastQuestion& question, const Calendar& calendar,
                       const GroupBy& groupBy, const FutureByGroup& futures, TemporaryTable& made) {
  constexpr std::int64_t kInterval = 88, kUnit = 4, kModel = 1024, kAggregator = 6;
  const Transcoder& encoding = *ccx.work.table->encoding;
  const std::vector<std::size_t> columns = question.Series();
  const std::string time = encoding.Encode(FieldText(question.timeVar));
  std::vector<std::string> names;
  std::size_t width = 1;
  for (const std::size_t column : columns) {
    names.push_back(encoding.Encode(question.columns[column]->name));
    width = std::max(width, names.back().size());
  }
  RowLayout layout;
  AddKeyColumns(groupBy, layout);
  layout.AddChrVar(U"_Variable_", static_cast<std::int64_t>(width));
  layout.AddChrVar(U"_Aggregator_", kAggregator);
  layout.AddChrVar(U"_TimeStamp_", static_cast<std::int64_t>(time.size()));
  layout.AddChrVar(U"_Interval_", kInterval);
  layout.AddChrVar(U"_Unit_", kUnit);
  for (const TextView name : NumbersOf(question)) layout.AddNumVar(U"_" + Text(name) + U"_");
  layout.AddChrVar(U"_ModelUsed_", kModel);
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    const GroupFuture& future = futures[group];
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const Information told = Describe(question, calendar, future.series[i]);
      const auto encode = [&](TextView text) { return encoding.Encode(text); };
      RowWriter& row = rows.Add();
      row.Add(names[i]).Add(encode(NameOfAggregator(question.aggregators[columns[i]]).text)).Add(time);
      row.Add(encode(told.interval)).Add(encode(told.unit));
      for (const double number : told.numbers) row.Add(number);
      row.Add(encode(told.model));
    }
  };
  return MakeGroupTable(ccx, groupBy, futures.AllKeys(), layout, write, made);
}

Status KeepPredictions(RequestContext& ccx, const ForecastQuestion& question, const GroupBy& groupBy,
                       const FutureByGroup& futures, TemporaryTable& made) {
  RowLayout layout;
  AddKeyColumns(groupBy, layout);
  qjVar time = *question.time;
  time.name = TimeName(question, U"_Date_");
  layout.AddRawVar(time, question.timeShown);
  GroupBy periods;
  RETURN_IF_FAILED(periods.Add(ccx, ccx.work, {question.time, question.timeShown}));
  PeriodStart start;
  if (Flags2(ccx) & flag2::zoltClient) {
    start = PeriodStart(periods.keys.front(), DatesOfFormat(question.timeShown.name));
  }
  for (const std::size_t column : question.Series()) {
    const TextView name = question.columns[column]->name;
    const TextView aggregator = NameOfAggregator(question.aggregators[column]).inName;
    const Kinship kinship = KinshipOf(question.aggregators[column]);
    for (const TextView part : {U"Actual", U"Predict", U"Residual", U"StdErr", U"Upper", U"Lower"}) {
      const bool isDistance = part == U"Residual" || part == U"StdErr";
      layout.AddVar(NumberFrom(question.columns[column], isDistance ? Kinship::None : kinship),
                    ComposeName(name, {aggregator, part}));
    }
    if (!question.Has(question.kHelpers)) continue;
    for (const std::size_t helper : question.Helpers()) {
      const TextView other = question.columns[helper]->name;
      layout.AddNumVar(ComposeName(name, {other.substr(0, 28)}));
    }
  }
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    const GroupFuture& future = futures[group];
    const SeriesFuture& any = future.series.front();
    for (std::size_t i = any.begin; i < any.end; ++i) {
      RowWriter& row = rows.Add().Add(IsMissing(future.times[i]) ? kMissing : start.Of(future.times[i]));
      for (const SeriesFuture& series : future.series) {
        const Forecast& forecast = series.forecast;
        row.Add(series.actual[i]).Add(forecast.predicted[i]).Add(ResidualAt(series, i));
        row.Add(forecast.stdErr[i]).Add(forecast.upper[i]).Add(forecast.lower[i]);
        if (!question.Has(question.kHelpers)) continue;
        for (const Helper& helper : future.helpers) row.Add(helper.values[i]);
      }
    }
  };
  return MakeGroupTable(ccx, groupBy, futures.AllKeys(), layout, write, made);
}

}  // namespace

std::vector<QJTable> ForecastTables(const RequestContext& ccx, const ForecastQuestion& question,
                                    const Calendar& calendar, const GroupFuture& future) {
  std::vector<QJTable> tables;
  const std::vector<std::size_t> columns = question.Series();
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const SeriesFuture& series = future.series[i];
    if (question.Has(question.kInformation)) {
      tables.push_back(ForecastInfo(ccx, question, calendar, columns[i], series));
    }
    tables.push_back(ForecastTable(ccx, question, columns[i], future.times, series));
    if (!question.ShowsHelpers()) continue;
    const bool isEmpty = question.Has(question.kClientSeries) && future.helpers.empty();
    tables.push_back(isEmpty ? QJTable(U"") : ForecastXVars(ccx, question, future, series));
  }
  return tables;
}

Status KeepForecasts(RequestContext& ccx, const ForecastQuestion& question, const Calendar& calendar,
                     const GroupBy& groupBy, const FutureByGroup& futures, TableAnswer& answer) {
  const bool isInformed = question.Has(question.kInformation);
  answer.kept.resize(isInformed ? 2 : 1);
  if (isInformed) {
    RETURN_IF_FAILED(KeepInformation(ccx, question, calendar, groupBy, futures, answer.kept.front()));
  }
  RETURN_IF_FAILED(KeepPredictions(ccx, question, groupBy, futures, answer.kept.back()));
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    QJTable table = MakeQJTab(ccx, U"ForecastSummary");
    table.AddColumns({{U"Descr", CellType::Character}, {U"Value", CellType::Character}});
    table.AddRow(ZOLT_T_RESULTTAB_8DD, TextView(ccx.work.table->wideName));
    if (isInformed) table.AddRow(ZOLT_T_FCSTTAB_A0A, std::string_view(answer.kept.front().table->name));
    table.AddRow(ZOLT_T_FCSTTAB_A0B, std::string_view(answer.kept.back().table->name));
    answer.tables.push_back(std::move(table));
    return Status();
  });
}

}  // namespace zolt
