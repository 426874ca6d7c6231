// Each process returns its own rows. The coordinator only sends their layout. Processes don't wait for each
// other, so a range of rows applies to each process.
#include "actions/rows/fetch_direct.h"

#include <algorithm>

#include "actions/rows/description.h"
#include "engines/sort/ordered_rows.h"
#include "request/flags.h"
#include "request/grants.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/tables.h"
#include "request/wire.h"
#include "tables/columns/computed.h"

namespace zolt {
namespace {

struct DirectFetchQuery : QJPLIM_FETCH_PARMS {
  std::vector<const qjVar*> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_FETCH_PARMS>(*this);
    if (nameCount != 0) list.Columns(columns, nameChars, nameCount);
    list.Item("Fetchflags=", flags);
    list.Item("From=", from);
    list.Item("To=", to);
  }
};

// Without a selection of columns, rows are sent as stored, followed by their computed values.
void LayOutWhole(const VisibleTable& visible, RecordLayout& records, RowDescription& description) {
  const ComputedColumns* const computed =
      visible.computed ? visible.computed.get() : visible.table->computed.get();
  const std::size_t rowLength = visible.file->RowLength();
  records.AddRow(rowLength, computed ? computed->RowLength() : 0);
  for (const qjVar* const column : AllColumns(visible)) {
    const ValueLocation place = PlaceOf(*column);
    const std::size_t offset = static_cast<std::size_t>(place.offset) + (place.isComputed ? rowLength : 0);
    description.Add(*column, offset, static_cast<std::size_t>(place.length), place.isText);
  }
}

Status LayOut(const RequestContext& ccx, const DirectFetchQuery& query, RecordLayout& records,
              RowDescription& description) {
  const bool isSigned = ccx.header.flags & flag::isSigned;  // permissions may exclude columns
  if (query.nameCount == 0 && !isSigned) return LayOutWhole(ccx.visible, records, description), Status();
  for (const qjVar* const column : query.nameCount == 0 ? AllColumns(ccx) : query.columns) {
    const ValueLocation place = PlaceOf(*column);
    records.Add(place);
    description.Add(*column, records.Fields().back().offset, records.Fields().back().width, place.isText);
    if (records.Length() > LongestRecord(ccx)) return ZOLT_E_NO_MEMORY;
  }
  return {};
}

// Writes the records in batches that clients can process at once, each after its length.
void WriteBatches(ClientLink& client, std::span<const char> records, std::size_t longest) {
  while (!records.empty()) {
    const auto part = records.first(std::min(longest, records.size()));
    client.Write(static_cast<std::int64_t>(part.size()));
    client.Write(std::as_bytes(part));
    records = records.subspan(part.size());
  }
}

// Writes the rows of this process.
Status WriteRows(RequestContext& ccx, OrderedRows& rows, const DirectFetchQuery& query,
                 const RecordLayout& records) {
  constexpr std::size_t kBatch = std::size_t{16} << 10, kWindow = std::size_t{4} << 20;  // bytes
  if (records.Length() == 0) return {};  // permissions may exclude all columns
  const MemoryLimit limit{ccx.instance.streamPercent};
  const std::size_t batchRows = std::max(kBatch / records.Length(), std::size_t{1});
  const std::size_t batchLength = batchRows * records.Length();
  const auto step = static_cast<std::int64_t>(std::max(kWindow / batchLength, std::size_t{1}) * batchRows);
  const std::int64_t end = std::min(query.to, rows.Here() - 1) + 1;
  RecordBatch batch;
  for (std::int64_t begin = std::max(query.from, std::int64_t{0}); begin < end; begin += step) {
    RETURN_IF_FAILED(limit.CheckMemLimit(static_cast<double>(kWindow)));
    RETURN_IF_FAILED(rows.Read(begin, std::min(begin + step, end), records, batch));
    WriteBatches(ccx.client, batch.records, batchLength);
    RETURN_IF_FAILED(ccx.client.Flush());
  }
  return {};
}

}  // namespace

Status FetchRowsOBY(RequestContext& ccx) {
  Parameters<DirectFetchQuery> query(ccx);
  RecordLayout records(RecordLayout::Head::None);
  RowDescription description;
  std::unique_ptr<OrderedRows> rows;
  const auto find = [&]() -> Status {
    RETURN_IF_FAILED(query.Read());
    if (LooksAtColumns(ccx) && (query.from != 1 || query.to != 0)) return ZOLT_E_AUTH_FAILED;
    RETURN_IF_FAILED(Agreed(ccx, [&] { return LayOut(ccx, query, records, description); }));
    const std::int64_t last = std::clamp(query.to, std::int64_t{-1}, ccx.visible.file->liveRows);
    return FindTableOrder(ccx, ccx.visible, last + 1, rows);
  };
  const Status found = find();
  if (found.Failed()) {
    if (!ccx.instance.TalksToClients()) ccx.client.SuppressWrites();
    return found;
  }

  if (ccx.instance.role == Role::General) {
    SendRCAndMessages(ccx, {});
    description.Write(ccx.client, records.Length(), 0,
                      HidesRows(ccx.visible) ? rows->Total() : ccx.visible.file->liveRows);
    return SendStatus(ccx, {});
  }
  const Status status = Attempt([&] { return WriteRows(ccx, *rows, query, records); });
  ccx.client.Write(std::int64_t{static_cast<std::int32_t>(status.Code())});
  if (ccx.instance.role == Role::Soloist) return SendStatus(ccx, status);
  ccx.answered = true;
  return status;
}

}  // namespace zolt
