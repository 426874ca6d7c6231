// The answer to a fetch as it crosses the wire, of a connection where only the rows are still to come.
#pragma once

#include <vector>

#include "actions/rows/wire.h"
#include "client/connection.h"

namespace zolt {

struct FetchedRecords {
  QJPLIM_FETCH answer;
  Text names;                                // of the columns, each ended by a NUL
  std::vector<std::vector<double>> records;  // as if all columns were numbers
};

inline FetchedRecords ReadRecords(Connection& connection) {
  FetchedRecords fetched;
  connection.Expect();
  fetched.answer = connection.Read<QJPLIM_FETCH>();
  fetched.names = connection.Read<Text>(fetched.answer.nameChars);
  (void)connection.Read<std::vector<std::int32_t>>(3 * fetched.answer.columnCount);
  while (const auto length = connection.Read<std::int32_t>()) {
    fetched.records.push_back(connection.Read<std::vector<double>>(length / 8));
  }
  connection.Expect();
  return fetched;
}

}  // namespace zolt
