// Tables that the server derives from others. All functions return the name of a temporary table. Errors are
// thrown as by Connection.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/selection.h"

namespace zolt {

// Copies rows, distributed over the processes of a grid: partitioned and sorted by `rows.by`, or evenly.
// Includes all columns if `columns` is empty. Without `compress`, the copy is compressed if the table is.
std::string AskPartition(const ServerAddress& server, const Selection& rows,
                         const std::vector<Text>& columns = {}, std::optional<bool> compress = {});

// How to create a table from the rows of another one.
struct Derivation {
  Selection rows;               // `furtherTables` are those that the program looks up
  std::vector<Text> columns{};  // columns to include, after those of the program
  Text program{};               // empty: copies the rows
  std::string secondTable{};    // appends the rows of this table
  bool keepsPartitions = false;
};
std::string AskDerive(const ServerAddress& server, const Derivation& derivation);

// A dimension table, and the columns by which it is joined to the fact table.
struct StarDimension {
  std::string table;
  Text factKey;
  Text key{};                   // empty: the same as factKey
  std::vector<Text> columns{};  // empty: all
  std::string prefix{};         // prefix of the column names; empty: Dim1 for the first table
};
// How the rows of a dimension were used.
struct JoinedDimension {
  std::int64_t ignored = 0;  // rows that aren't used because an earlier one has the same key
  bool isMatched = true;     // whether any fact has found its row
};
// Joins a fact table with its dimension tables (star schema). Key columns may have different text lengths.
std::string AskJoin(const ServerAddress& server, const Selection& facts,
                    const std::vector<StarDimension>& dimensions, bool asView = false,
                    std::vector<JoinedDimension>* joined = nullptr);

}  // namespace zolt
