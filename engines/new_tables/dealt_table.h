// Temporary tables whose rows the process that talks to the client makes. In a grid others keep them.
//
//   RowLayout layout;
//   layout.AddChrVar(U"Term", width);
//   layout.AddNumVar(U"Freq");
//   return MakeWrittenTable(ccx, layout, {}, [&](WrittenRows& rows) {
//     for (const Term& term : terms) rows.Next().Add(term.text).Add(term.count);
//   }, made);
#pragma once

#include <cstddef>
#include <functional>

#include "engines/new_tables/dealer.h"
#include "request/temporary.h"

namespace zolt {

// Rows for the dealer, some at a time.
class WrittenRows {
 public:
  WrittenRows(const RowLayout& layout, RowDealer& itsDealer) : writer(layout), dealer(itsDealer) {}

  // Takes the values of the next row.
  RowWriter& Next() {
    if (++count % kRowsAtOnce == 0) Deal();
    return writer;
  }
  Status Finish() {
    Deal();
    return status;
  }

 private:
  static constexpr std::size_t kRowsAtOnce = 4096;

  void Deal() {
    if (const std::vector<std::byte> rows = writer.Take(); status.Ok() && !rows.empty()) {
      status = dealer.Add(rows);
    }
  }

  RowWriter writer;
  RowDealer& dealer;
  std::size_t count = 0;
  Status status;
};

// `write` is called where the client is talked to. The table is partitioned by the columns that are named, if
// any. Collective.
Status MakeWrittenTable(RequestContext& ccx, const RowLayout& layout, TextView partitionBy,
                        const std::function<void(WrittenRows&)>& write, TemporaryTable& made);
// For those who make rows in a way of their own.
Status MakeDealtTable(RequestContext& ccx, const RowLayout& layout, TextView partitionBy,
                      const std::function<Status(RowDealer&)>& write, TemporaryTable& made);

// Gives all processes the columns that the one with the client has laid out. Collective.
Status ShareLayout(RequestContext& ccx, RowLayout& layout);

}  // namespace zolt
