// Rows of tables. Errors are thrown as by Connection.
//
//   const QJTable rows = AskRows(server, {{"SALES", U"units > 10"}, {U"region", U"units"}});
//   rows.Columns()[1].Numbers()[0];
#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "client/selection.h"
#include "host/api/results.h"

namespace zolt {

struct Shape;

// Selects rows and columns to read.
struct RowRequest {
  Selection rows{};
  std::vector<Text> columns{};  // empty: all columns
  std::int64_t first = 0;
  std::int64_t count = std::numeric_limits<std::int64_t>::max();
  std::vector<Grouping::Order> order{};  // empty: order of the table
  std::int32_t storedOrder = 0;          // result of AskSortOrder
  bool formatted = false;                // returns all columns as formatted texts
  std::vector<Text> formats{};           // such as COMMA10.2; by default those of the columns
};

// Reads rows one at a time. Texts are UTF-8.
class RowStream {
 public:
  struct Column {
    Text name;
    bool isText;
    std::size_t offset;  // in the row
    std::size_t width;
  };

  virtual ~RowStream() = default;
  const std::vector<Column>& Columns() const { return columns; }
  // Valid until the next call; null after the last row.
  virtual const char* Next() = 0;

  static double Number(const char* row, const Column& column);
  static std::string_view TextOf(const char* row, const Column& column);  // without trailing spaces

 protected:
  std::vector<Column> columns;
  std::vector<char> row;
};

std::unique_ptr<RowStream> OpenRows(const ServerAddress& server, const RowRequest& query);
QJTable Collect(RowStream& rows, std::int64_t most = std::numeric_limits<std::int64_t>::max());

// Stores a sort order with the table until its rows change, and returns its number.
std::int32_t AskSortOrder(const ServerAddress& server, const Selection& rows,
                          const std::vector<Grouping::Order>& order);

QJTable AskRows(const ServerAddress& server, const RowRequest& query);
// The same for callers that read columns by their places. Throws if the rows have another shape.
QJTable AskRows(const ServerAddress& server, const RowRequest& query, const Shape& shape);

// Number of read replicas of each table. Tables without replicas are omitted.
std::map<std::string, int> AskReplicaCounts(const ServerAddress& server);

// A program that computes new columns for the rows of a table.
struct ScoreRequest {
  Selection rows;
  Text program;
  std::vector<Text> columns{};    // columns of the table to include
  std::vector<Text> variables{};  // variables of the program to return; empty: all
};

std::unique_ptr<RowStream> OpenScores(const ServerAddress& server, const ScoreRequest& query);
// Saves the rows as a temporary table and returns its name.
std::string AskScoredTable(const ServerAddress& server, const ScoreRequest& query);

}  // namespace zolt
