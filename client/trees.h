// Trees and forests that a server grows. Failures are thrown, as by a connection.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "actions/trees/wire.h"
#include "client/selection.h"
#include "host/api/results.h"
#include "results/program_options.h"

namespace zolt {

// A node as it travels.
struct ReceivedNode {
  QJPLIM_DTREE_SUMMARY record;
  std::vector<std::int32_t> children, levels;
  std::vector<double> shares, lower, upper;  // the intervals that lead here
  std::vector<std::string> texts;            // the levels that do
  std::string predicted;
  std::vector<std::string> targets;  // whose shares these are
  std::vector<double> targetLower, targetUpper;
};

struct TreeWish {
  Text target;
  std::vector<Text> inputs{};         // all other columns without any
  std::vector<Text> nominal{};        // numbers whose values are levels
  std::vector<Text> carried{};        // columns that scored rows keep
  std::string model{};                // a tree or forest that the server has kept as a table
  std::vector<ReceivedNode> nodes{};  // or a tree of the client's own
  // The rest as the records have it, such as flags; what is named above is filled in.
  QJPLIM_DTREE_PARMS parameters{};
  RandomForestOptions forest{};
  std::vector<std::pair<std::string, double>> weights{};  // of the target's levels in a forest
  std::optional<QJPLIM_CODEGEN_PARMS> scoreCode{};        // wanted as a program, too
};

struct TreeReply {
  std::vector<ReceivedNode> nodes;
  std::vector<QJTable> tables;
  std::string model, scored;  // names of temporary tables
  std::optional<QJPLIM_DTREE_SCORESUMMARY> score;
  // Of each scored row.
  std::vector<std::int32_t> fits, leafLevels, pathLengths, paths;
  std::vector<double> lower, upper;  // of the interval that is predicted, or the mean and its deviation
};

TreeReply AskTree(const ServerAddress& server, const Selection& rows, const TreeWish& wish);

struct ForestReply {
  std::vector<QJTable> tables;
  std::string made;  // the forest or the scored rows, when they are wanted as a table
};

ForestReply AskForest(const ServerAddress& server, const Selection& rows, const TreeWish& wish,
                      bool asTable = false);

}  // namespace zolt
