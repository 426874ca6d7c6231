#include <algorithm>
#include <cstdio>

#include "client/networks.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/model_words.h"
#include "programs/commands/passing_table.h"
#include "programs/commands/predictions.h"
#include "programs/commands/progress.h"
#include "programs/commands/text_table.h"

namespace zolt {
namespace {

struct NetworkOptions : TableRows {
  std::vector<std::string> model, nominal;
  std::vector<std::int32_t> hidden;
  std::string weight, start;
  KeptModel kept;
  int iterations = 500, tries = 1, best = 1;
  double seed = 1, penalty = 0.1;
  bool wantsProgram = false;

  NetworkWish Wish() const;
};

NetworkWish NetworkOptions::Wish() const {
  const ModelWords words = ReadModel(model);
  NetworkWish wish{.target = words.target,
                   .nominal = Decode(nominal),
                   .weight = Decode(weight),
                   .model = start,
                   .units = hidden};
  wish.inputs = words.Inputs("network");
  wish.parameters.neuralFlags = ANNParms::kTrain | ANNParms::kHistory;
  if (!start.empty()) wish.parameters.neuralFlags |= ANNParms::kGoOn;
  wish.parameters.seed = seed;
  wish.parameters.weightDecay = penalty;
  wish.parameters.fConv = 1e-10;
  wish.parameters.retryCount = tries;
  wish.parameters.ANNCount = best;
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
    NetworkReply reply = AskNetwork(server, options.Selected(), wish, true);
    made.Take(reply.made);
    done += wish.parameters.maxIter;
    const double last = reply.Find(U"OptIterHistory")->Columns()[2].Numbers().back();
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

// How far the network is from what the rows have.
QJTable AskError(const ServerAddress& server, const NetworkOptions& options, const PassingTable& made) {
  NetworkWish wish{.model = made.Name()};
  wish.parameters.neuralFlags = ANNParms::kScore;
  return *AskNetwork(server, options.Selected(), wish).Find(U"ScoreInfo");
}
void PrintError(const QJTable& score) {
  if (!TextTable::IsForPeople()) return Print(score, 1);
  const auto last = [&](std::size_t column) {
    return std::string(score.Columns()[column].TextAt(score.Rows() - 1));
  };
  std::puts(Wrap(last(1) + ": " + last(2)).c_str());
}

void AddNetwork(CLI::App& command, const ServerAddress& server) {
  const auto options = std::make_shared<NetworkOptions>();
  AddRows(command, *options);
  command.add_option("columns", options->model, "region = price units; without inputs, all other columns")
      ->required();
  AddList(command, "--hidden", options->hidden, "Nodes between inputs and outputs; 10,5 makes two layers");
  AddList(command, "--class", options->nominal, "Columns of numbers that stand for classes, as texts do");
  command.add_option("--weight", options->weight, "Column that tells how much a row counts");
  command
      .add_option("--penalty", options->penalty, "On large weights: times their squares, added to the error")
      ->capture_default_str();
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
    PassingTable made(server);
    const NetworkReply reply = Train(server, *options, made);
    if (const QJTable* const program = reply.Find(U"CodeGen")) {
      const std::string_view text = program->Columns()[0].Texts();
      std::fwrite(text.data(), 1, text.size(), stdout);
      return;
    }
    // Whoever makes a table of the rows hears of their error, too.
    std::optional<QJTable> error;
    if (options->kept.into.empty()) error = AskError(server, *options, made);
    if (options->kept.IsWanted()) {
      auto found = options->kept.Finish(server, options->Selected(), made.Release());
      if (found) error = std::move(found);
    }
    if (NamedTables::Begin("error")) PrintError(*error);
    if (NamedTables::Begin("description")) Print(*reply.Find(U"ModelInfo"), 1);
  });
}
const Command kNetwork("network", "Train a neural network that tells a column from others", AddNetwork,
                       Topic::Patterns, "network sales region = price units --hidden 3");

}  // namespace
}  // namespace zolt
