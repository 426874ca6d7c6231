// Tables that the server makes of others. Each question returns the name of a temporary table. Failures are
// thrown, as by a connection.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/selection.h"

namespace zolt {

// Spreads rows over the processes of a grid: by the columns and in the order in `rows.by`, or evenly. Without
// `columns` all of them come along. Without `compress` the rows are compressed if those of the table are.
std::string AskPartition(const ServerAddress& server, const Selection& rows,
                         const std::vector<Text>& columns = {}, std::optional<bool> compress = {});

struct Derivation {
  Selection rows;  // the program may look up the further tables
  std::vector<Text>
      columns{};              // of the table; those that are named behind a program come along with its rows
  Text program{};             // none: the rows as they are
  std::string secondTable{};  // whose rows come behind them
  bool keepsPartitions = false;
};
std::string AskDerive(const ServerAddress& server, const Derivation& derivation);

struct StarDimension {
  std::string table;
  Text factKey;
  Text key{};                   // none: as in the facts
  std::vector<Text> columns{};  // none: all
  std::string prefix{};         // of their new names; none: Dim1 for the first
};
// Facts with what their dimensions know of them. Texts may be wider on one side.
std::string AskJoin(const ServerAddress& server, const Selection& facts,
                    const std::vector<StarDimension>& dimensions, bool asView = false);

}  // namespace zolt
