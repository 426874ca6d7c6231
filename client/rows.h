// Rows of a table, as its clients see them. Failures are thrown, as by a connection.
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

struct RowQuestion {
  Selection rows{};
  std::vector<Text> columns{};  // all of them when none is named
  std::int64_t first = 0;
  std::int64_t count = std::numeric_limits<std::int64_t>::max();
  std::vector<Text> order{};    // "-price" begins with the highest; that of the table without names
  std::int32_t keptOrder = 0;   // from AskSortOrder
  bool formatted = false;       // all columns are texts, as people like to read them
  std::vector<Text> formats{};  // such as COMMA10.2; columns have their own where there is none
};

// Rows as they come, for those who don't want to keep them all. Texts are in UTF-8.
class RowStream {
 public:
  struct Column {
    Text name;
    bool isText;
    std::size_t offset;  // in a row
    std::size_t width;
  };

  virtual ~RowStream() = default;
  const std::vector<Column>& Columns() const { return columns; }
  // Valid until the next call; null after the last row.
  virtual const char* Next() = 0;

  static double Number(const char* row, const Column& column);
  static std::string_view TextOf(const char* row, const Column& column);  // without trailing blanks

 protected:
  std::vector<Column> columns;
  std::vector<char> row;
};

std::unique_ptr<RowStream> OpenRows(const ServerAddress& server, const RowQuestion& question);
QJTable Collect(RowStream& rows, std::int64_t most = std::numeric_limits<std::int64_t>::max());

// Lets the table keep an order of its rows as long as they don't change, and gives its number.
std::int32_t AskSortOrder(const ServerAddress& server, const Selection& rows, const std::vector<Text>& order);

QJTable AskRows(const ServerAddress& server, const RowQuestion& question);

// How many small servers beside a grid answer about each table. Those without a copy are left out.
std::map<std::string, int> AskCopies(const ServerAddress& server);

// Rows that a program makes of those of a table.
struct ScoreQuestion {
  Selection rows;
  Text program;
  std::vector<Text> columns{};    // of the table, that are carried along
  std::vector<Text> variables{};  // of the program, that become columns; all when none is named
};

std::unique_ptr<RowStream> OpenScores(const ServerAddress& server, const ScoreQuestion& question);
// Leaves them in a temporary table and tells its name.
std::string AskScoredTable(const ServerAddress& server, const ScoreQuestion& question);

}  // namespace zolt
