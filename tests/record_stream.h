// Client of the action that scores a stream of records by a program.
#pragma once

#include <gtest/gtest.h>

#include <span>
#include <string>
#include <vector>

#include "client/selection.h"
#include "request/action_codes.h"
#include "request/wire.h"

namespace zolt {

// An open request that scores records one after another. Fields and results are numbers, or texts of 8 bytes
// if their names end with "$".
class RecordStream {
 public:
  // Opens the request with the tables, the first of which is the one to score, then describes the
  // fields.
  RecordStream(const ServerAddress& server, const std::vector<Text>& fields, const std::vector<Text>& results,
               TextView program, const std::vector<std::string>& tables)
      : RecordStream(Open(server, tables), fields, results, program) {}
  // Takes over a connection on which the server has accepted the request.
  RecordStream(Connection opened, const std::vector<Text>& fields, const std::vector<Text>& results,
               TextView program)
      : connection(std::move(opened)), fieldCount(fields.size()), resultCount(results.size()) {
    Write(fields);
    // The types, 2 for text and 1 for a number, follow the names, and then come all positions and
    // all lengths. The server reads these blocks in sequence, so their order is part of the
    // protocol.
    for (const Text& field : fields) connection.Write(std::int32_t{IsText(field) ? 2 : 1});
    for (std::size_t i = 0; i < fields.size(); ++i) connection.Write(static_cast<std::int32_t>(8 * i));
    for (std::size_t i = 0; i < fields.size(); ++i) connection.Write(std::int32_t{8});
    Write(results);
    connection.Write(static_cast<std::int32_t>(program.size()));
    connection.WriteText(program);
    connection.Expect();
    const auto length = connection.Read<std::int32_t>();
    EXPECT_EQ(length, 8 * std::ssize(results));
    // Three blocks with one number per result: positions, a block that is not checked here, and
    // whether the result is a number. For 2 results, the last block is at indices 4 and 5.
    const auto description = connection.Read<std::vector<std::int32_t>>(3 * static_cast<int>(results.size()));
    for (std::size_t i = 0; i < results.size(); ++i) {
      EXPECT_EQ(description[i], 8 * static_cast<int>(i));
      EXPECT_EQ(description[i + 2 * results.size()], !IsText(results[i]));
    }
  }

  // The 1 announces another record, where Finish sends 0. No length is sent, so the record must
  // have one value per field. A text has to be passed as the 8 bytes of a double.
  void Send(std::int64_t id, const std::vector<double>& record) {
    connection.Write(std::int32_t{1});
    connection.Write(id);
    connection.Write(std::as_bytes(std::span(record)));
  }
  // Each answer repeats the id of its record and a status of 0 before the results, so answers must
  // be read in the order in which they arrive.
  std::vector<double> Read(std::int64_t id) {
    EXPECT_EQ(connection.Read<std::int64_t>(), id);
    EXPECT_EQ(connection.Read<std::int32_t>(), 0);
    return connection.Read<std::vector<double>>(static_cast<int>(resultCount));
  }
  void Finish() {
    connection.Write(std::int32_t{0});
    EXPECT_EQ(connection.Read<std::int32_t>(), 0);
    // After the final status the server closes the connection, so reading another byte must fail.
    EXPECT_THROW(connection.Read<char>(), ConnectionLost);
  }

 private:
  static Connection Open(const ServerAddress& server, const std::vector<std::string>& tables) {
    Connection connection(server);
    // At least one table is required; at throws if the list is empty.
    Selection rows{tables.at(0)};
    rows.furtherTables.assign(tables.begin() + 1, tables.end());
    const QJPLIM_MULTITABLE options{};  // required even without further tables
    Ask(connection, MakeHeader(action::streamScore, rows.table), rows, &options);
    return connection;
  }
  static bool IsText(const Text& name) { return name.ends_with(U'$'); }
  void Write(const std::vector<Text>& names) {
    std::vector<Text> plain;
    // Without a "$", find returns npos and substr keeps the whole name.
    for (const Text& name : names) plain.push_back(name.substr(0, name.find(U'$')));
    const Text list = JoinNames(plain);
    connection.Write(static_cast<std::int32_t>(names.size()));
    connection.Write(static_cast<std::int32_t>(list.size()));
    connection.WriteText(list);
  }

  Connection connection;
  const std::size_t fieldCount, resultCount;
};

}  // namespace zolt
