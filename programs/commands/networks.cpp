#include <algorithm>
#include <cstdio>
#include <functional>
#include <map>
#include <random>

#include "client/groups.h"
#include "client/networks.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "engines/networks/network_model.h"
#include "host/api/messages.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/command.h"
#include "programs/commands/error_messages.h"
#include "programs/commands/messages.h"
#include "programs/commands/model_columns.h"
#include "programs/commands/model_formula.h"
#include "programs/commands/predictions.h"
#include "programs/commands/progress.h"
#include "programs/commands/result_tables.h"
#include "programs/commands/scoped_table.h"
#include "programs/commands/text_table.h"
#include "programs/option_checks.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct NetworkOptions : TableRows {
  std::vector<std::string> model, nominal;
  std::vector<Text> inputs;
  std::vector<std::int32_t> hidden{300};
  std::string weight, start, imputation;
  ModelOutput output;
  int iterations = 500, tries = 1, best = 1;
  double seed = 1, penalty = kMissing, tolerance = 0;
  Scaling scaling = Scaling::ToUnits;  // of inputs
  bool wantsProgram = false;

  using IsNumber = std::function<bool(const Text& input)>;  // whether an input isn't categorical

  void Complete(const ServerAddress& server);
  void ListInputs(const ServerAddress& server, const std::vector<ColumnInfo>& columns);
  void DropConstants(const ServerAddress& server, const IsNumber& isNumber);
  void ScaleInputs(const ServerAddress& server, const IsNumber& isNumber);
  NetworkRequest Request() const;
  // The rows to train with that have values in these columns.
  Selection Rows(std::vector<Text> complete = {}) const;
};

const std::map<std::string, Replacement> kReplacements{
    {"mean", Replacement::Mean}, {"min", Replacement::Minimum}, {"max", Replacement::Maximum}};

Selection NetworkOptions::Rows(std::vector<Text> complete) const {
  complete.push_back(ParseModel(model).target);
  Selection rows = With(complete);
  if (!weight.empty()) rows.where += U" and " + GenerateNLiteral(Decode(weight)) + U" > 0";
  return rows;
}

// Whether a few values of a column, such as very large incomes, take up most of its range.
bool IsSkewed(const QJPLIM_VARINFO& column) {
  constexpr double kMostDeviations = 12, kShareOfTwoValues = 0.9;
  // Rare values such as 1 in a column of 0 and 1 aren't outliers. Two values have the largest variance.
  const double varianceOfTwoValues = (column.mean - column.min) * (column.max - column.mean);
  return column.max - column.min > kMostDeviations * column.std &&
         column.var < kShareOfTwoValues * varianceOfTwoValues;
}

// The option --impute of a saved network.
std::string ImputationOf(const ServerAddress& server, const std::string& network) {
  const Text column = U"_Missing_";
  if (!FindColumn(AskColumnInfo(server, network), column)) return "";
  const QJTable row = AskRows(server, {.rows = {network}, .columns = {column}, .count = 1}, {"n"});
  const auto isIt = [&](const auto& choice) {
    return row.Rows() > 0 && row.Columns()[0].Numbers()[0] == static_cast<double>(choice.second);
  };
  const auto found = std::ranges::find_if(kReplacements, isIt);
  return found == kReplacements.end() ? "" : found->first;
}

// Lists the inputs of the model, by default those of the saved network or all other columns.
void NetworkOptions::ListInputs(const ServerAddress& server, const std::vector<ColumnInfo>& columns) {
  const ModelFormula formula = ParseModel(model);
  inputs = formula.Inputs("network");
  NoteCategories(server, table, inputs);
  if (!start.empty() && FindColumn(AskColumnInfo(server, start), U"_NodeType_")) {
    const std::vector<Text> named = std::exchange(inputs, InputsOfNetwork(server, start));
    for (const Text& name : named) {
      const auto isIt = [&](const Text& other) { return IsSameName(name, other); };
      if (std::ranges::any_of(inputs, isIt)) continue;
      PrintInfo(WithoutControls(Encode(name)) + " is ignored, because it isn't an input of " + start + ".");
    }
  }
  if (!inputs.empty() && columns.size() > 1) return;
  inputs = ChooseInputs(server, *this, formula.target);
  if (inputs.empty()) {
    for (const ColumnInfo& column : columns) inputs.emplace_back(FieldText(column.record.name));
  }
  std::erase_if(inputs, [&](const Text& name) {
    return IsSameName(name, formula.target) || IsSameName(name, Decode(weight));
  });
  if (inputs.empty()) throw std::runtime_error("There are no usable inputs in " + table + ".");
}

// What some rows have in an input.
struct InputValues {
  Text name;
  bool isConstant;  // apart from missing values
  bool hasMissing;
};

std::vector<InputValues> DescribeInputs(const ServerAddress& server, const Selection& rows,
                                        const std::vector<Text>& inputs,
                                        const NetworkOptions::IsNumber& isNumber) {
  std::vector<Text> numbers, classes;
  std::ranges::partition_copy(inputs, std::back_inserter(numbers), std::back_inserter(classes), isNumber);
  std::vector<InputValues> found;
  if (!numbers.empty()) {
    for (const QJPLIM_VARINFO& each : AskSummary(server, rows, numbers)) {
      const bool isConstant = !(each.min < each.max) && each.n + each.nMiss > 0;
      found.push_back({Text(FieldText(each.name)), isConstant, each.nMiss > 0});
    }
  }
  if (classes.empty()) return found;
  for (const DistinctInGroup& all : AskDistinct(server, rows, classes)) {
    for (const DistinctValues& each : all.columns) {
      const bool isConstant = each.distinct <= 1 && each.distinct + each.missing > 0;
      found.push_back({each.column, isConstant, each.missing > 0});
    }
  }
  return found;
}

// Leaves out constant inputs, which explain nothing: numbers such as a year would saturate the hidden units.
// An input that is only constant in the complete rows stays if it has missing values, because more rows would
// be complete without it.
void NetworkOptions::DropConstants(const ServerAddress& server, const IsNumber& isNumber) {
  std::string dropped;
  std::vector<Text> incomplete;
  const auto drop = [&](const Text& name) {
    if (inputs.size() == 1) return;
    std::erase_if(inputs, [&](const Text& input) { return IsSameName(input, name); });
    dropped += (dropped.empty() ? "" : ", ") + Encode(name);
  };
  for (const auto& [name, isConstant, hasMissing] : DescribeInputs(server, Rows(), inputs, isNumber)) {
    // With --impute, missing texts are a class.
    const bool isClass = !imputation.empty() && hasMissing && !isNumber(name);
    if (isConstant && !isClass) {
      drop(name);
    } else if (hasMissing) {
      incomplete.push_back(name);
    }
  }
  if (imputation.empty() && !incomplete.empty()) {
    for (const auto& [name, isConstant, hasMissing] :
         DescribeInputs(server, Rows(inputs), inputs, isNumber)) {
      if (isConstant && std::ranges::count(incomplete, name) == 0) drop(name);
    }
  }
  if (dropped.empty()) return;
  PrintInfo("Not used as inputs, because they have a single value in the training rows: " +
            WithoutControls(dropped) + ".");
}

// Chooses the scaling of the numeric inputs.
void NetworkOptions::ScaleInputs(const ServerAddress& server, const IsNumber& isNumber) {
  std::vector<Text> numbers;
  std::ranges::copy_if(inputs, std::back_inserter(numbers), isNumber);
  if (numbers.empty()) return;
  const Selection rows = imputation.empty() ? Rows(inputs) : Rows();
  // Inputs between -1 and 1 give smoother predictions, but most values of skewed ones would be nearly equal.
  const bool areSkewed = std::ranges::any_of(AskSummary(server, rows, numbers), IsSkewed);
  scaling = areSkewed ? Scaling::ToDeviations : Scaling::ToUnits;
}

// Sets defaults that depend on the table.
void NetworkOptions::Complete(const ServerAddress& server) {
  const ModelFormula formula = ParseModel(model);
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  std::vector<std::string> named = nominal;
  if (!weight.empty()) named.push_back(weight);
  for (const std::string& name : named) {
    if (!FindColumn(columns, Decode(name))) throw std::runtime_error(NoColumn(name, columns));
  }
  CheckHaveNumbers(server, {weight}, "--weight");
  if (!start.empty()) CheckDates(server, table, start);
  if (!start.empty() && imputation.empty()) imputation = ImputationOf(server, start);
  ListInputs(server, columns);
  const std::vector<Text> classes = Decode(nominal);
  const auto isClass = [&](const Text& name) {
    return std::ranges::any_of(classes, [&](const Text& other) { return IsSameName(other, name); });
  };
  const auto isNumber = [&](const Text& name) {
    const ColumnInfo* const column = FindColumn(columns, name);
    return column && column->record.type == QJPLIM_COLINFO::kNumeric && !isClass(name);
  };
  if (start.empty()) DropConstants(server, isNumber);  // a saved network needs all of its inputs
  const bool hasClasses = !std::ranges::all_of(inputs, isNumber);
  const TargetValues values = AskTargetValues(server, *this, formula.target);
  // A network must be able to learn from few rows, too.
  constexpr double kMostPenalty = 1.5, kRowsForOne = 100;
  const auto rows = static_cast<double>(AskNumRows(server, Rows()));
  if (IsMissing(penalty)) {
    penalty = std::min(kMostPenalty, rows / kRowsForOne);
    // With class inputs, it would otherwise learn the noise of a class target by heart. The more classes, the
    // fewer rows each has to outweigh the penalty.
    constexpr double kForClasses = 20;
    const bool mayLearnNoise = hasClasses && (values.areTexts || isClass(formula.target));
    if (mayLearnNoise)
      penalty *= std::max(kForClasses / std::max(static_cast<double>(values.distinct), 2.0), 1.0);
  }
  // Large networks have lower errors on new rows if training ends before the weights fit every row. But small
  // ones, and those with class inputs, make little progress at first.
  constexpr std::int32_t kLargeLayer = 100;
  const bool startsSlowly = hasClasses || std::ranges::min(hidden) < kLargeLayer;
  tolerance = startsSlowly ? 1e-5 : std::min(1e-3, 1 / std::max(rows, 1.0));
  ScaleInputs(server, isNumber);
  // All steps of the training need the same initial weights.
  if (seed <= 0) seed = 1.0 + std::random_device()();
  if (isClass(formula.target) || values.areTexts || !values.MayBeClasses()) return;
  const std::string target = WithoutControls(Encode(formula.target));
  PrintInfo("The values of " + target + " are treated as numbers. Use --class " + ForShell(ForList(target)) +
            " to treat them as classes.");
}

NetworkRequest NetworkOptions::Request() const {
  const ModelFormula formula = ParseModel(model);
  NetworkRequest request{.target = formula.target,
                         .nominal = Decode(nominal),
                         .weight = Decode(weight),
                         .model = start,
                         .units = hidden};
  request.inputs = inputs;
  request.parameters.neuralFlags = ANNParms::kTrain | ANNParms::kHistory;
  if (!start.empty()) request.parameters.neuralFlags |= ANNParms::kGoOn;
  request.parameters.seed = seed;
  request.parameters.weightDecay = penalty;
  request.parameters.fConv = tolerance;
  request.parameters.std = static_cast<std::int32_t>(scaling);
  request.parameters.retryCount = tries;
  request.parameters.ANNCount = best;
  if (!imputation.empty())
    request.parameters.missing = static_cast<std::int32_t>(kReplacements.at(imputation));
  if (wantsProgram) request.scoreCode = QJPLIM_CODEGEN_PARMS::Exact();
  return request;
}

// Trains in steps, to show the progress. Random restarts are a single step.
NetworkReply Train(const ServerAddress& server, const NetworkOptions& options, ScopedTable& made) {
  constexpr std::int32_t kAtOnce = 100;
  NetworkRequest request = options.Request();
  Progress progress;
  for (std::int32_t done = 0;;) {
    request.parameters.maxIter =
        options.tries > 1 ? options.iterations : std::min(kAtOnce, options.iterations - done);
    NetworkReply reply = AskNetwork(server, options.Rows(), request, true);
    made.Take(reply.made);
    done += request.parameters.maxIter;
    const double last = TableNamed(reply.tables, U"OptIterHistory").Columns()[2].Numbers().back();
    const bool hasEnded = last < request.parameters.maxIter;
    if (hasEnded) return reply;
    if (done >= options.iterations) {
      PrintInfo("The training hasn't converged. Use more --iterations.");
      return reply;
    }
    progress.Show(static_cast<double>(done) / options.iterations);
    request.model = reply.made;
    request.parameters.neuralFlags |= ANNParms::kGoOn;
  }
}

std::string TextIn(const QJTable& score, std::size_t row, std::size_t column) {
  return std::string(score.Columns()[column].TextAt(row));
}

// Computes the error in the training rows, and reports the number of rows without a prediction.
QJTable AskError(const ServerAddress& server, const NetworkOptions& options, const ScopedTable& made) {
  NetworkRequest request{.weight = Decode(options.weight), .model = made.Name()};
  request.parameters.neuralFlags = ANNParms::kScore;
  const QJTable score = TableNamed(AskNetwork(server, options.Rows(), request).tables, U"ScoreInfo");
  std::int64_t unpredicted = AskNumRows(server, options.Rows());
  for (std::size_t row = 0; row < score.Rows(); ++row) {
    if (TextIn(score, row, 1) != GetMessageText(ZOLT_T_ANNTAB_8D7)) continue;  // number of predicted rows
    unpredicted -= static_cast<std::int64_t>(TextToNumber(TextIn(score, row, 2)).value_or(0));
  }
  if (unpredicted == 0 || !options.output.into.empty()) return score;  // with --into, Predict reports them
  const bool imputes = !options.imputation.empty();
  PrintUnpredicted(server, options.Rows(), unpredicted,
                   imputes ? std::vector<Text>() : InputsOfNetwork(server, made.Name()));
  if (!imputes) PrintInfo("Use --impute mean to include rows with missing inputs.");
  return score;
}

void PrintError(const QJTable& score) {
  if (!NamedTables::Begin("error")) return;
  if (!TextTable::IsForPeople()) return Print(score, 1);
  const std::size_t last = score.Rows() - 1;
  std::puts(Wrap(TextIn(score, last, 1) + ": " + TextIn(score, last, 2) + " (training rows)").c_str());
}

void AddNetwork(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<NetworkOptions>();
  command.footer(
      "The printed error is that of the training rows; in new rows it is usually larger. To test a network, "
      "train it with some of the rows (--where), and apply it to the others (zolt predict).");
  AddRows(command, *options);
  command
      .add_option(
          "columns", options->model,
          "Target and inputs, such as region = price units; without inputs, all other columns are used")
      ->required();
  AddList(command, "--hidden", options->hidden,
          "Number of units in each hidden layer, by default 300; 10,5 makes two layers, 0 a linear model")
      ->check(AtLeast(0));
  AddList(command, "--class", options->nominal,
          "Numeric columns to treat as categorical; text columns always are");
  AddColumn(command, "--weight", options->weight, "Column with the weight of each row");
  command
      .add_option("--impute", options->imputation,
                  "Replace missing numbers, also in predictions, by a statistic of their column: " +
                      Choices(kReplacements) +
                      ". Missing texts become a class. By default, rows with missing inputs are left out")
      ->transform(OneOf(kReplacements))
      ->type_name("STATISTIC");
  command
      .add_option(
          "--penalty", options->penalty,
          "L2 penalty on changes of the initial weights; by default the number of rows divided by "
          "100, but at most 1.5. If the target and inputs have classes, it is 10 times as large for two "
          "classes, and less for more")
      ->check(AtLeast(0.0));
  const auto addNumber = [&](const char* name, int& value, const char* help) {
    command.add_option(name, value, help)->check(Between(1, 1'000'000))->capture_default_str();
  };
  addNumber("--iterations", options->iterations, "Maximum number of iterations");
  addNumber("--restarts,--tries", options->tries, "Number of trainings from different random weights");
  addNumber("--best", options->best, "Number of networks to average: the best ones of all --restarts");
  command.add_option("--seed", options->seed, "Random seed")->capture_default_str();
  command
      .add_option("--start", options->start,
                  "Continue to train this saved network, which must have the same structure; use its --seed. "
                  "Its inputs and --impute are kept")
      ->type_name("TABLE");
  options->output.AddTo(command);
  command
      .add_flag("--code", options->wantsProgram,
                "Print the network as a program for 'zolt derive'. Its NN_P_TARGET is the probability of the "
                "predicted class; 'zolt predict' computes that of a certain class")
      ->excludes("--model")
      ->excludes("--into");
  command.callback([&server, options] {
    options->Complete(server);
    ScopedTable made(server);
    const NetworkReply reply = Train(server, *options, made);
    if (const QJTable* const program = reply.Find(U"CodeGen")) {
      return PrintScoreCode(server, options->table, program->Columns()[0].Texts());
    }
    const QJTable score = AskError(server, *options, made);
    if (options->output.IsWanted()) options->output.Finish(server, options->Selected(), made.Release());
    PrintError(score);
    if (NamedTables::Begin("description")) Print(TableNamed(reply.tables, U"ModelInfo"), 1);
  });
}
const Command kNetwork("network", "Train a neural network", AddNetwork, Topic::Models,
                       "network sales region = price units --hidden 3");

}  // namespace
}  // namespace zolt
