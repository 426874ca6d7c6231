#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <set>

#include "client/columns.h"
#include "client/frequencies.h"
#include "client/models.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/tables.h"
#include "host/api/missing.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/messages.h"
#include "programs/commands/model_formula.h"
#include "programs/commands/predictions.h"
#include "programs/commands/result_tables.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/option_checks.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Whether some row belongs to the class in the name of a probability column.
bool IsOfClass(const ServerAddress& server, const std::string& table, const ColumnInfo& target,
               TextView chance) {
  const Text name = GenerateNLiteral(Text(FieldText(target.record.name))),
             level(chance.substr(kChanceOf.size()));
  const bool isText = target.record.type != QJPLIM_COLINFO::kNumeric;
  if (!isText && !TextToNumber(Encode(level))) return false;
  const Text is = isText ? U"left(" + name + U") = '" + DupSingleQuote(level) + U'\'' : name + U" = " + level;
  return AskRows(server, {.rows = {table, is}, .columns = {Text(FieldText(target.record.name))}, .count = 1})
             .Rows() > 0;
}

// Rejects probabilities of another class than the event.
void CheckChances(const ServerAddress& server, const std::string& table, const Text& target,
                  const std::vector<Text>& predictions, const std::vector<Text>& events) {
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  const ColumnInfo* const found = FindColumn(columns, target);
  const auto refuse = [](const Text& prediction, const std::string& why) {
    throw CLI::ValidationError("--event", Encode(prediction) + " is the probability of " + why);
  };
  for (const Text& prediction : predictions) {
    if (IsSameName(prediction, target + U"_chance") && FindColumn(columns, target + U"_predicted")) {
      refuse(prediction, "the predicted class, not of one event.");
    }
    if (!found || !IsSameName(prediction.substr(0, kChanceOf.size()), kChanceOf)) continue;
    for (const Text& event : events) {
      if (IsSameName(NameOfChance(event), prediction)) continue;
      if (IsOfClass(server, table, *found, prediction))
        refuse(prediction, "another class than " + Encode(event) + '.');
    }
  }
}

// Rejects predicted classes, and asks for the event if it is missing.
void CheckAreChances(const ServerAddress& server, const std::string& table, const Text& target,
                     const std::vector<Text>& predictions, bool hasEvents) {
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  const auto isText = [&](const Text& name) {
    const ColumnInfo* const column = FindColumn(columns, name);
    return column && column->record.type != QJPLIM_COLINFO::kNumeric;
  };
  const std::string wanted = Encode(target);
  for (const Text& prediction : predictions) {
    const std::string name = Encode(prediction);
    if (isText(prediction)) {
      TableRows{table, {}}.CheckAnyHas(server, {prediction});
      throw InvalidCommand(name +
                           " contains classes, not probabilities. To compare them, use 'zolt crosstab'.");
    }
    if (hasEvents || !isText(target)) continue;
    const bool isNamed = IsSameName(prediction.substr(0, kChanceOf.size()), kChanceOf);
    throw InvalidCommand(
        "Which value of " + wanted + " does " + name + " predict? Name it with --event" +
        (isNamed ? ' ' + ForShell(ForList(Encode(prediction.substr(kChanceOf.size())))) : "") + ".");
  }
}

// Rejects predicted days of a target with times, and the other way round.
void CheckSameDates(const DateColumns& dates, const std::string& table, const Text& target,
                    const std::vector<Text>& predictions) {
  const DateKind kind = dates.KindOf(target);
  for (const Text& prediction : predictions) {
    const DateKind its = dates.KindOf(prediction);
    if (kind == its || kind == DateKind::None || its == DateKind::None) continue;
    const Text timed = GenerateNLiteral(kind == DateKind::DateTimes ? target : prediction);
    throw std::runtime_error("Only one of " + Encode(target) + " and " + Encode(prediction) +
                             " contains times. To compare the days, write: zolt columns " + ForShell(table) +
                             ' ' + ForShell("only_day = floor(" + Encode(timed) + " / 86400)"));
  }
}

// Rows with a target and predictions. Reports rows without a prediction, whose omission makes the model look
// better.
Selection JudgedRows(const ServerAddress& server, const TableRows& rows, const std::vector<std::string>& by,
                     const Text& target, const std::vector<Text>& predictions) {
  Selection judged = rows.With({target});
  judged.by = rows.Selected(by).by;
  rows.CheckAnyHas(server, {target});
  rows.CheckAnyHas(server, predictions);
  std::vector<Text> columns = predictions;
  columns.push_back(target);
  const std::int64_t all = AskNumRows(server, rows.With({target})),
                     left = all - AskNumRows(server, rows.With(columns));
  if (left > 0) {
    PrintInfo(std::to_string(left) + " of " + CountText(all, "row") + (left == 1 ? " has" : " have") +
              " no prediction and " + (left == 1 ? "is" : "are") + " left out.");
  }
  return judged;
}

// Reports predictions such as laboratory values, to which the cut-offs of probabilities don't apply.
void NoteOtherScales(const ServerAddress& server, const Selection& rows,
                     const std::vector<Text>& predictions) {
  for (const Text& prediction : predictions) {
    const Text areLarge = rows.where + U" and " + GenerateNLiteral(prediction) + U" > 1";
    if (AskNumRows(server, {rows.table, areLarge}) == 0) continue;
    PrintInfo(Encode(prediction) +
              " has values above 1, but the cut-offs are probabilities. To convert it, use "
              "'zolt fit' or 'zolt tree'.");
  }
}

bool HasCutOffs(const QJTable& table) {
  return std::ranges::count(table.Columns(), U"CutOff", &QJTabColumn::Name) > 0;
}

std::string Percent(double share) { return PercentText(share) + '%'; }

// A printed column: its heading, the column of the result, and how its numbers are shown.
struct PrintedColumn {
  std::string heading;
  TextView column;
  std::function<std::string(double)> show = [](double value) { return NumberText(value); };
};

// A result table with runs of rows for the same groups, prediction and event, which differ in the cut-off or
// depth only.
class Runs {
 public:
  Runs(const QJTable& itsTable, bool namesEvents)
      : table(itsTable), steps(HasCutOffs(table) ? U"CutOff" : U"Depth") {
    for (const QJTabColumn& column : table.Columns().subspan(1)) {
      if (column.Name() == steps) break;
      if (column.Name() != U"Event" || namesEvents) keys.push_back(&column);
    }
  }

  // Prints all rows, or the first one of each run.
  void Print(const std::vector<PrintedColumn>& columns, bool areFirst = false) const {
    std::vector<Heading> headings;
    for (const QJTabColumn* const key : keys) {
      headings.push_back({key->Name() == U"Column" ? "Prediction" : Encode(key->Name())});
    }
    std::vector<std::span<const double>> numbers;
    for (const PrintedColumn& each : columns) {
      headings.push_back({each.heading, !each.heading.empty()});
      numbers.push_back(NumbersNamed(table, each.column));
    }
    TextTable lines(headings);
    const std::span<const double> at = NumbersNamed(table, steps);
    for (std::size_t row = 0; row < table.Rows(); ++row) {
      if (areFirst && row > 0 && at[row] > at[row - 1]) continue;
      std::vector<std::string> cells = KeysOf(row);
      for (std::size_t i = 0; i < columns.size(); ++i) cells.push_back(columns[i].show(numbers[i][row]));
      lines.AddRow(cells);
    }
    lines.Print();
  }

 private:
  std::vector<std::string> KeysOf(std::size_t row) const {
    std::vector<std::string> cells;
    for (const QJTabColumn* const key : keys) {
      cells.push_back(key->IsNumeric() ? NumberText(key->Numbers()[row]) : Trimmed(key->TextAt(row)));
    }
    return cells;
  }

  const QJTable& table;
  const TextView steps;
  std::vector<const QJTabColumn*> keys;
};

// Rejects an event that doesn't occur in the table; it may be missing in the selected rows.
void CheckEvents(const ServerAddress& server, const std::string& table, const Text& target,
                 const std::vector<std::string>& events, const QJTable& cutOffs) {
  const std::span<const double> found = NumbersNamed(cutOffs, U"TP"), missed = NumbersNamed(cutOffs, U"FN");
  const QJTabColumn& names = ColumnNamed(cutOffs, U"Event", CellType::Character);
  std::set<std::string> present;
  for (std::size_t row = 0; row < cutOffs.Rows(); ++row) {
    if (found[row] + missed[row] > 0) present.insert(Trimmed(names.TextAt(row)));
  }
  const auto isPresent = [&](const std::string& event) { return present.contains(Trimmed(event)); };
  if (std::ranges::all_of(events, isPresent)) return;
  std::string values;
  const std::vector<ColumnLevels> columns = AskFrequencies(server, {table}, std::array{target});
  for (const Level& level : columns.at(0).levels) {
    present.insert(Trimmed(level.text));
    if (values.size() < 200) values += (values.empty() ? "" : ", ") + Trimmed(level.text);
  }
  const auto unknown = std::ranges::find_if_not(events, isPresent);
  if (unknown == events.end()) return;
  throw CLI::ValidationError(
      "--event", "No row of " + table + " has " + Encode(target) + " = " + *unknown + ". Values: " + values);
}

// Rates for each probability cut-off.
void PrintCutOffs(const Runs& runs) {
  runs.Print({{"Cut-off", U"CutOff"},
              {"True positive rate", U"Sensitivity", Percent},
              {"False positive rate", U"FPR", Percent},
              {"Accuracy", U"ACC", Percent},
              {"", U"KS", [](double isBest) { return isBest == 1 ? "best" : ""; }}});
}

// Rank statistics, which don't depend on a cut-off.
void PrintRanks(const Runs& runs) {
  runs.Print({{"C (area under ROC)", U"C"},
              {"Gini", U"Gini"},
              {"Gamma", U"Gamma"},
              {"Tau", U"Tau"},
              {"Kolmogorov-Smirnov", U"KSDistance"}},
             true);
}

// Errors of numeric predictions.
void PrintErrors(const Runs& runs) { runs.Print({{"Root mean squared error", U"RMSE"}}, true); }

void AddAssess(CLI::App& command, const ServerAddress& server) {
  struct Arguments : TableRows {
    std::vector<std::string> model, events, by;
    int bins = 10;
    double step = 0.1;
  };
  const auto arguments = std::make_shared<Arguments>();
  AddRows(command, *arguments);
  command.add_option("columns", arguments->model, "Target and predictions, such as region = chance_of_West")
      ->required();
  AddList(command, "--event", arguments->events,
          "Value of the target whose probability is predicted, such as West, or 1 for a target of 0 and 1. "
          "Without it, numbers are compared. Several values are each assessed with all predictions, so "
          "columns such as chance_of_West allow only one");
  AddBy(command, arguments->by);
  command
      .add_option(
          "--bins", arguments->bins,
          "Number of bins for which predicted and actual values are compared, each with about as many rows")
      ->check(Between(2, 1000))
      ->capture_default_str();
  command.add_option("--step", arguments->step, "Distance between the probability cutoffs to evaluate")
      ->check(Between(0.001, 0.5))
      ->capture_default_str();
  command.callback([&server, arguments] {
    const ModelFormula model = ParseModel(arguments->model);
    const Text& target = model.target;
    const std::vector<Text> predictions = model.Inputs("assess");
    if (predictions.empty()) {
      throw InvalidCommand("The column that predicts " + Encode(target) +
                           " is missing. See 'zolt help assess'.");
    }
    CheckAreChances(server, arguments->table, target, predictions, !arguments->events.empty());
    if (!arguments->events.empty()) {
      CheckChances(server, arguments->table, target, predictions, Decode(arguments->events));
    }
    const DateColumns dates(server, arguments->table);
    CheckSameDates(dates, arguments->table, target, predictions);
    const Selection rows = JudgedRows(server, *arguments, arguments->by, target, predictions);
    const std::vector<QJTable> tables = AskAssessment(server, rows,
                                                      {.predictions = predictions,
                                                       .target = target,
                                                       .events = arguments->events,
                                                       .bins = arguments->bins,
                                                       .cutStep = arguments->step});
    const bool hasCutOffs = NamedTables::wanted.empty() || NamedTables::wanted == "cutoffs";
    if (hasCutOffs && !arguments->events.empty()) NoteOtherScales(server, rows, predictions);
    const auto showValue = [&](double value) { return dates.Show(target, value); };
    const auto show = [&](const QJTabColumn& column, double value) {
      const bool isNumber = column.Name() == U"Depth" || column.Name() == U"NObs" || column.Name() == U"RMSE";
      return isNumber || !dates.Has(target) ? std::nullopt : std::optional(showValue(value));
    };
    const auto cutOffs = std::ranges::find_if(tables, HasCutOffs);
    if (cutOffs != tables.end()) {
      CheckEvents(server, arguments->table, target, arguments->events, *cutOffs);
      const Runs runs(*cutOffs, arguments->events.size() > 1);
      if (NamedTables::Begin("cutoffs")) {
        TextTable::IsForPeople() ? PrintCutOffs(runs) : Print(*cutOffs, 1);
      }
      if (NamedTables::Begin("ranks")) PrintRanks(runs);
    }
    for (const QJTable& table : tables) {
      if (HasCutOffs(table)) continue;
      const bool hasErrors = cutOffs == tables.end();
      if (hasErrors && TextTable::IsForPeople()) {
        const Runs runs(table, false);
        if (NamedTables::Begin("error")) PrintErrors(runs);
        if (NamedTables::Begin("bins"))
          runs.Print({{"Depth, %", U"Depth"},
                      {"Rows", U"NObs"},
                      {"Predicted", U"meanP", showValue},
                      {"Actual", U"meanT", showValue}});
        continue;
      }
      const bool isShown = !TextTable::IsForPeople() || NamedTables::wanted == "bins";
      if (isShown && NamedTables::Begin("bins")) Print(table, 1, show);
      if (hasErrors && NamedTables::Begin("error")) PrintErrors(Runs(table, false));
    }
  });
}
const Command kAssess("assess", "Evaluate predictions: errors of numbers, ROC measures of probabilities",
                      AddAssess, Topic::Models, "assess predicted region = chance_of_West --event West");

}  // namespace
}  // namespace zolt
