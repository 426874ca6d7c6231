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

#include "engines/new_tables/row_distributor.h"
#include "request/temporary.h"

namespace zolt {

// Passes rows to a RowDistributor in batches.
class WrittenRows {
 public:
  WrittenRows(const RowLayout& layout, RowDistributor& itsDistributor)
      : writer(layout), distributor(itsDistributor) {}

  // Starts the next row and returns the writer for its values.
  RowWriter& Next() {
    if (++count % kRowsAtOnce == 0) Flush();
    return writer;
  }
  Status Finish() {
    Flush();
    return status;
  }

 private:
  static constexpr std::size_t kRowsAtOnce = 4096;

  void Flush() {
    if (const std::vector<std::byte> rows = writer.Take(); status.Ok() && !rows.empty()) {
      status = distributor.Add(rows);
    }
  }

  RowWriter writer;
  RowDistributor& distributor;
  std::size_t count = 0;
  Status status;
};

// `write` is called on the coordinator. The table is partitioned by the columns in `partitionBy`, if any.
// Collective.
Status MakeWrittenTable(RequestContext& ccx, const RowLayout& layout, TextView partitionBy,
                        const std::function<void(WrittenRows&)>& write, TemporaryTable& newTable);
// The same for callers that produce rows in their own way.
Status MakeDistributedTable(RequestContext& ccx, const RowLayout& layout, TextView partitionBy,
                            const std::function<Status(RowDistributor&)>& write, TemporaryTable& newTable);

// Sends the coordinator's layout to all processes. Collective.
Status ShareLayout(RequestContext& ccx, RowLayout& layout);

}  // namespace zolt
