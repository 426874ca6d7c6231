// What models say about rows, in one form for all models: columns that come along, then TARGET_predicted and,
// for classes, chance_of_CLASS for each. Of two classes only the last one has it, such as yes or 1.
#pragma once

#include <CLI/CLI.hpp>
#include <optional>
#include <string>
#include <vector>

#include "client/selection.h"
#include "host/api/results.h"

namespace zolt {

inline constexpr TextView kChanceOf = U"chance_of_";
Text NameOfChance(TextView level);

struct KeptProgram;

// What commands that make models leave behind.
struct KeptModel {
  std::string model, into;  // tables to make: of the model, and of what it says about its rows
  std::vector<std::string> columns;

  void AddTo(CLI::App& command);
  bool IsWanted() const { return !model.empty() || !into.empty(); }
  // Gives a temporary table with a model its name, or drops it.
  void Finish(const ServerAddress& server, const Selection& rows, const std::string& made) const;
  void Finish(const ServerAddress& server, const Selection& rows, const KeptProgram& program) const;
};

// A program that predicts, with the variables that it leaves.
struct KeptProgram {
  Text program;
  std::vector<Text> results;
  const QJTable* estimates = nullptr;  // that it looks up, until they are in a table
  std::string model{};                 // that table
  bool knowsDates = false;             // it has the format of predicted dates
};
// Makes such a program of one that the server has written for a fitted model. Of a response with levels, two
// at most, these are known, and the chance is that of the last one.
KeptProgram MakeKeptProgram(const Text& program, const Text& response, const std::vector<std::string>& levels,
                            const QJTable* estimates);

// A class as its column has it. The texts of numbers stand at the right of their field, and other texts may
// begin with blanks of their own.
std::string ClassText(std::string_view shown);

// Leaves a temporary table and returns its name. Without columns all come along. Tells how many rows get no
// prediction.
std::string Predict(const ServerAddress& server, const Selection& rows, const std::string& model,
                    std::vector<Text> columns);

std::vector<Text> InputsOfNetwork(const ServerAddress& server, const std::string& model);
// Says that a model predicts nothing for so many of the rows, and why: some miss an input, and others have
// texts that the model doesn't know.
void TellUnpredicted(const ServerAddress& server, const Selection& rows, std::int64_t count,
                     const std::vector<Text>& inputs);

}  // namespace zolt
