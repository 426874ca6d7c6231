// Predictions of saved models, with the same result columns for all models: the selected columns of the
// table, TARGET_predicted and, for classes, chance_of_CLASS for each class. Of two classes only the last one
// has this column, such as yes or 1.
#pragma once

#include <CLI/CLI.hpp>
#include <optional>
#include <string>
#include <vector>

#include "client/selection.h"
#include "host/api/results.h"
#include "runtime/time/date_formats.h"

namespace zolt {

// Comment in programs of models whose search has failed, for all rows or for some groups.
inline constexpr TextView kNoModel = U"The model fit was not successful";
// Comment in programs of models that also predict rows with missing inputs.
inline constexpr TextView kWithMissing = U"Missing values are replaced";
inline constexpr TextView kChanceOf = U"chance_of_";
Text NameOfChance(TextView level);

struct PredictionProgram;

// The options --model, --into and --keep of commands that fit models.
struct ModelOutput {
  std::string model, into;  // tables to create: the model, and the rows with predictions
  std::vector<std::string> columns;

  void AddTo(CLI::App& command);
  bool IsWanted() const { return !model.empty() || !into.empty(); }
  // Saves a model from a temporary table and applies it, as the options say. Call it before the command
  // prints its result, like SaveResult.
  void Finish(const ServerAddress& server, const Selection& rows, const std::string& made) const;
  // The same for a program. Also saves these temporary tables, one of which may replace the table of the
  // rows.
  void Finish(const ServerAddress& server, const Selection& rows, const PredictionProgram& program,
              std::vector<std::pair<std::string, std::string>> tables) const;
};

// An input that has dates, or dates with times, in the table of a model.
struct DatedInput {
  Text name;
  DateKind dates;
};

// A program that computes predictions.
struct PredictionProgram {
  Text program;
  std::vector<Text> results;
  const QJTable* estimates = nullptr;  // estimates that the program looks up, before they are uploaded
  std::string model{};                 // the table with the estimates
  DateKind dates = DateKind::None;     // that are predicted, as far as this table says
  std::vector<DatedInput> inputs{};
};
// Converts the program that the server generated for a fitted model. `levels` are the one or two levels of a
// categorical response; the probability is that of the last one.
PredictionProgram MakePredictionProgram(const Text& program, const Text& response,
                                        const std::vector<std::string>& levels, const QJTable* estimates);

// Prints a program that the server generated, with the kinds of dates that its inputs have in this table.
void PrintScoreCode(const ServerAddress& server, const std::string& table, std::string_view program);
// Binds such a program to the columns of another table. `results` keep their names also if the table has such
// columns. Returns other programs unchanged.
std::string BindScoreCode(const ServerAddress& server, const std::string& table, const std::string& program,
                          std::vector<Text> results = {});

// A class as it is stored in its column: numbers are trimmed, but texts may begin with spaces.
std::string ClassText(std::string_view shown);

// Applies a model and returns the name of a temporary table. Includes all columns of the table if none are
// given. Reports the number of rows without a prediction.
std::string Predict(const ServerAddress& server, const Selection& rows, const std::string& model,
                    std::vector<Text> columns);

// Fails if an input of a saved tree, forest or network has dates with times in one of both tables only.
void CheckDates(const ServerAddress& server, const std::string& table, const std::string& model);

std::vector<Text> InputsOfNetwork(const ServerAddress& server, const std::string& model);
// Reports the number of rows without a prediction, and whether inputs are missing or unknown to the model, or
// the model itself is missing. `inputs` are those without which the model predicts nothing.
void PrintUnpredicted(const ServerAddress& server, const Selection& rows, std::int64_t count,
                      const std::vector<Text>& inputs, bool lackModels = false);

}  // namespace zolt
