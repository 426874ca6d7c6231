// Decision trees and random forests. Errors are thrown as by Connection.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "actions/trees/wire.h"
#include "client/selection.h"
#include "host/api/results.h"
#include "score_code/program_options.h"

namespace zolt {

// A node in requests and replies.
struct ReceivedNode {
  QJPLIM_DTREE_SUMMARY record;
  std::vector<std::int32_t> children, levels;
  std::vector<double> shares, lower, upper;  // intervals of the split that lead to this node
  std::vector<std::string> texts;            // levels of the split that lead to this node
  std::string predicted;
  std::vector<std::string> targets;  // levels of the target that `shares` refers to
  std::vector<double> targetLower, targetUpper;
};

// Grows a tree or a forest, or applies one to the rows.
struct TreeRequest {
  Text target;
  std::vector<Text> inputs{};         // empty: all other columns
  std::vector<Text> nominal{};        // numeric columns to treat as categorical
  std::vector<Text> carried{};        // columns to include with scored rows
  std::string model{};                // a saved tree or forest
  std::vector<ReceivedNode> nodes{};  // alternatively, a tree that the client sends
  // Further parameters, such as flags. Fields for the members above are filled in.
  QJPLIM_DTREE_PARMS parameters{};
  RandomForestOptions forest{};
  std::vector<std::pair<std::string, double>> weights{};  // weights of target levels in a forest
  std::optional<QJPLIM_CODEGEN_PARMS> scoreCode{};        // requests a program, too
};

// The tree, and the results for rows that were scored.
struct TreeReply {
  std::vector<ReceivedNode> nodes;
  std::vector<QJTable> tables;
  std::string model, scored;  // names of temporary tables
  std::optional<QJPLIM_DTREE_SCORESUMMARY> score;
  // For each scored row.
  std::vector<std::int32_t> fits, leafLevels, pathLengths, paths;
  std::vector<double> lower, upper;  // of the predicted interval, or mean and standard deviation
};

TreeReply AskTree(const ServerAddress& server, const Selection& rows, const TreeRequest& request);

struct ForestReply {
  std::vector<QJTable> tables;
  std::string made;  // name of the table with the forest or scored rows, if requested
};

ForestReply AskForest(const ServerAddress& server, const Selection& rows, const TreeRequest& request,
                      bool asTable = false);

}  // namespace zolt
