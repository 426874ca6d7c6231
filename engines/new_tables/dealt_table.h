// Temporary tables whose rows the coordinator writes. In a grid the worker processes store them.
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

// Passes rows to a RowDealer in batches.
class WrittenRows {
 public:
  WrittenRows(const RowLayout& layout, RowDealer& itsDealer) : writer(layout), dealer(itsDealer) {}

  // Starts the next row and returns the writer for its values.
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

// `write` is called on the coordinator. The table is partitioned by the columns in `partitionBy`, if any.
// Collective.
Status MakeWrittenTable(RequestContext& ccx, const RowLayout& layout, TextView partitionBy,
                        const std::function<void(WrittenRows&)>& write, TemporaryTable& made);
// The same for callers that produce rows in their own way.
Status MakeDealtTable(RequestContext& ccx, const RowLayout& layout, TextView partitionBy,
                      const std::function<Status(RowDealer&)>& write, TemporaryTable& made);

// Sends the coordinator's layout to all processes. Collective.
Status ShareLayout(RequestContext& ccx, RowLayout& layout);

}  // namespace zolt
