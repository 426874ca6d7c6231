#include <algorithm>
#include <cstdio>
#include <map>

#include "client/networks.h"
#include "client/results.h"
#include "client/tables.h"
#include "engines/networks/network_model.h"
#include "host/api/messages.h"
#include "programs/commands/command.h"
#include "programs/commands/model_columns.h"
#include "programs/commands/model_words.h"
#include "programs/commands/passing_table.h"
#include "programs/commands/predictions.h"
#include "programs/commands/progress.h"
#include "programs/commands/text_table.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct NetworkOptions : TableRows {
  std::vector<std::string> model, nominal;
  std::vector<Text> inputs;
  std::vector<std::int32_t> hidden{100};
  std::string weight, start, imputation;
  KeptModel kept;
  int iterations = 500, tries = 1, best = 1;
  double seed = 1, penalty = kMissing;
  bool wantsProgram = false;

  void Complete(const ServerAddress& server);
  NetworkWish Wish() const;
  Selection Rows() const { return With({ReadModel(model).target}); }
};

const std::map<std::string, Replacement> kReplacements{
    {"mean", Replacement::Mean}, {"min", Replacement::Minimum}, {"max", Replacement::Maximum}};

// Chooses what people leave open.
void NetworkOptions::Complete(const ServerAddress& server) {
  const ModelWords words = ReadModel(model);
  inputs = words.Inputs("network");
  if (inputs.empty()) inputs = ChooseInputs(server, *this, words.target);
  const auto isTarget = [&](const Text& name) { return IsSameName(name, words.target); };
  const bool isClass = std::ranges::any_of(Decode(nominal), isTarget);
  const TargetValues values = AskTargetValues(server, *this, words.target);
  // The penalty keeps weights small that the rows don't need. In small tables it must leave some, and the
  // more classes there are, the more weights are needed.
  constexpr double kMostPenalty = 5, kMostForTwoClasses = 10, kRowsForOne = 100;
  const bool hasTwoClasses = (isClass || values.areTexts) && values.distinct <= 2;
  const auto rows = static_cast<double>(AskNumRows(server, Rows()));
  if (IsMissing(penalty))
    penalty = std::min(hasTwoClasses ? kMostForTwoClasses : kMostPenalty, rows / kRowsForOne);
  if (isClass || values.areTexts || !values.MayBeClasses()) return;
  const std::string target = WithoutControls(Encode(words.target));
  PrintNote("The values of " + target + " are treated as numbers. With --class " + target +
            " they are classes.");
}

NetworkWish NetworkOptions::Wish() const {
  const ModelWords words = ReadModel(model);
  NetworkWish wish{.target = words.target,
                   .nominal = Decode(nominal),
                   .weight = Decode(weight),
                   .model = start,
                   .units = hidden};
  wish.inputs = inputs;
  wish.parameters.neuralFlags = ANNParms::kTrain | ANNParms::kHistory;
  if (!start.empty()) wish.parameters.neuralFlags |= ANNParms::kGoOn;
  wish.parameters.seed = seed;
  wish.parameters.weightDecay = penalty;
  wish.parameters.fConv = 1e-10;
  wish.parameters.retryCount = tries;
  wish.parameters.ANNCount = best;
  if (!imputation.empty()) wish.parameters.missing = static_cast<std::int32_t>(kReplacements.at(imputation));
  using Code = QJPLIM_CODEGEN_PARMS;
  if (wantsProgram) wish.scoreCode.emplace().flags = Code::kComments | Code::kKeepBlanks;
  return wish;
}

// Trains some steps at a time, so that people see how far it is. Several tries are one step.
NetworkReply Train(const ServerAddress& server, const NetworkOptions& options, PassingTable& made) {
  constexpr std::int32_t kAtOnce = 100;
  NetworkWish wish = options.Wish();
  Progress progress;
  for (std::int32_t done = 0;;) {
    wish.parameters.maxIter =
        options.tries > 1 ? options.iterations : std::min(kAtOnce, options.iterations - done);
    NetworkReply reply = AskNetwork(server, options.Rows(), wish, true);
    made.Take(reply.made);
    done += wish.parameters.maxIter;
    const double last = TableNamed(reply.tables, U"OptIterHistory").Columns()[2].Numbers().back();
    const bool hasEnded = last < wish.parameters.maxIter;
    if (hasEnded) return reply;
    if (done >= options.iterations) {
      std::fputs("More --iterations may lead further.\n", stderr);
      return reply;
    }
    progress.Show(static_cast<double>(done) / options.iterations);
    wish.model = reply.made;
    wish.parameters.neuralFlags |= ANNParms::kGoOn;
  }
}

// How far the network is from what the rows have, and how many it can't predict.
void PrintError(const ServerAddress& server, const NetworkOptions& options, const PassingTable& made) {
  NetworkWish wish{.weight = Decode(options.weight), .model = made.Name()};
  wish.parameters.neuralFlags = ANNParms::kScore;
  const QJTable score = TableNamed(AskNetwork(server, options.Rows(), wish).tables, U"ScoreInfo");
  const auto text = [&](std::size_t row, std::size_t column) {
    return std::string(score.Columns()[column].TextAt(row));
  };
  if (NamedTables::Begin("error")) {
    const std::size_t last = score.Rows() - 1;
    TextTable::IsForPeople() ? void(std::puts(Wrap(text(last, 1) + ": " + text(last, 2)).c_str()))
                             : Print(score, 1);
  }
  std::int64_t unpredicted = AskNumRows(server, options.Rows());
  for (std::size_t row = 0; row < score.Rows(); ++row) {
    if (text(row, 1) != GetMessageText(ZOLT_T_ANNTAB_8D7)) continue;  // how many rows it has predicted
    unpredicted -= static_cast<std::int64_t>(TextToNumber(text(row, 2)).value_or(0));
  }
  if (unpredicted == 0 || !options.kept.into.empty()) return;  // or the table with the predictions tells
  TellUnpredicted(server, options.Rows(), unpredicted, InputsOfNetwork(server, made.Name()));
  if (options.imputation.empty())
    PrintNote("With --impute mean the network learns from rows that miss inputs, too.");
}

void AddNetwork(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<NetworkOptions>();
  AddRows(command, *options);
  command.add_option("columns", options->model, "region = price units; without inputs, all other columns")
      ->required();
  AddList(
      command, "--hidden", options->hidden,
      "Number of nodes between inputs and outputs: 100 by default, 10,5 for two layers, 0 for a regression");
  AddList(command, "--class", options->nominal, "Columns of numbers that stand for classes, as texts do");
  command.add_option("--weight", options->weight, "Column that tells how much a row counts");
  command
      .add_option("--impute", options->imputation,
                  "What stands for missing numbers, also in predictions; missing texts become a class: " +
                      Choices(kReplacements) + ". Without, rows that miss an input don't count")
      ->check(CLI::IsMember(kReplacements).description(""));
  command.add_option(
      "--penalty", options->penalty,
      "Penalty on weights: times their squares, added to the error. By default a hundredth of the number of "
      "rows, up to 5, or 10 for two classes");
  const auto addNumber = [&](const char* name, int& value, const char* help) {
    command.add_option(name, value, help)
        ->check(CLI::Range(1, 1'000'000).description(""))
        ->capture_default_str();
  };
  addNumber("--iterations", options->iterations, "At most");
  addNumber("--tries", options->tries, "From so many starts");
  addNumber("--best", options->best, "How many of the tries to keep, whose mean counts");
  command.add_option("--seed", options->seed, "The same one gives the same network")->capture_default_str();
  command.add_option("--start", options->start, "A kept network of the same form, to go on from")
      ->type_name("TABLE");
  options->kept.AddTo(command);
  command.add_flag("--code", options->wantsProgram, "Write it as a program for 'zolt derive'")
      ->excludes("--model")
      ->excludes("--into");
  command.callback([&server, options] {
    options->Complete(server);
    PassingTable made(server);
    const NetworkReply reply = Train(server, *options, made);
    if (const QJTable* const program = reply.Find(U"CodeGen")) {
      const std::string_view text = program->Columns()[0].Texts();
      std::fwrite(text.data(), 1, text.size(), stdout);
      return;
    }
    PrintError(server, *options, made);
    if (NamedTables::Begin("description")) Print(TableNamed(reply.tables, U"ModelInfo"), 1);
    if (options->kept.IsWanted()) options->kept.Finish(server, options->Selected(), made.Release());
  });
}
const Command kNetwork("network", "Train a neural network that tells a column from others", AddNetwork,
                       Topic::Patterns, "network sales region = price units --hidden 3");

}  // namespace
}  // namespace zolt
