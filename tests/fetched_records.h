// Raw reply to a fetch request. Only the rows may still be unread on the connection.
#pragma once

#include <vector>

#include "actions/rows/wire.h"
#include "client/connection.h"

namespace zolt {

struct FetchedRecords {
  QJPLIM_FETCH answer;
  Text names;                                // of the columns, each terminated by a NUL
  std::vector<std::vector<double>> records;  // interpreted as if all columns were numeric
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
