// Returns a range of the visible rows, in the order of the table or in one that the client specifies.
#include <algorithm>
#include <array>
#include <cstring>

#include "actions/rows/description.h"
#include "actions/rows/fetch_direct.h"
#include "actions/rows/orders.h"
#include "actions/rows/wire.h"
#include "engines/sort/ordered_rows.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/grants.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "runtime/text/strings.h"
#include "scan/visible_rows.h"
#include "tables/columns/row_layout.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr std::int32_t kMostElements = 100'000;

struct FetchQuery : QJPLIM_FETCH_PARMS {
  bool sortsRows = false;                   // from the header of the request
  Text columnNames, formats, orderFormats;  // each name is terminated by a NUL
  std::vector<const qjVar*> columns;
  std::int32_t orderFormatChars = 0;
  std::int32_t order = 0;  // number of a stored sort order
  std::array<std::int32_t, 2> elements{
      0, 1};  // for columns with several values: index of the first one, and their number

  bool IsFormatted() const { return flags & kFormatted || !formats.empty(); }
  bool UsesStoredOrder() const { return flags & kStoredOrder && !sortsRows; }
  // Without sorting, a grid returns a record for each element instead of one for each row.
  bool WantsElements(const Communicator& grid) const {
    return flags & kElements && !sortsRows && !UsesStoredOrder() && grid.Size() > 1;
  }

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_FETCH_PARMS>(*this);
    list.Elements(formats, formatChars);
    if (flags & kOrderFormats) {
      list.Record(orderFormatChars);
      list.Elements("OrderByFormatNames=", orderFormats, orderFormatChars);
    }
    if (UsesStoredOrder()) list.Record(order);
    if (nameCount != 0) list.Elements(columnNames, nameChars);
    if (flags & kElements) list.Record(elements);
    list.Item("Fetchflags=", flags);
    list.Item("Formatnames=", formats);
    list.Item("From=", from);
    list.Item("To=", to);
    list.Item("Sortid=", order);
    list.Item("VarNames=", columnNames);
  }
};

Status Read(RequestContext& ccx, Parameters<FetchQuery>& query, std::shared_ptr<const SortOrder>& order) {
  RETURN_IF_FAILED(query.Read());
  const bool onlyLooks = ccx.header.action == action::fetchRowsOBY;  // the client only needs the columns
  if (onlyLooks && (query.from != 1 || query.to != 0)) return ZOLT_E_AUTH_FAILED;
  if (LooksAtColumns(ccx) && query.UsesStoredOrder()) return ZOLT_E_AUTH_FAILED;
  const auto [first, count] = query.elements;
  if (first < 0 || count < 1 || count > kMostElements) return ZOLT_E_INVALID_OPTION;
  if (query.UsesStoredOrder()) {
    RETURN_IF_FAILED(FindStoredOrder(ccx, query.order, order));
  }
  if (query.nameCount == 0) {
    query.columns = AllColumns(ccx);
  } else {
    RETURN_IF_FAILED(FindColumns(ccx, query.columnNames, query.columns));
    RETURN_IF_FAILED(KeepNamed(query.columns, query.nameCount));
  }
  query.from = std::max(query.from, std::int64_t{0});
  // With a list of columns, the range has at least one row.
  const bool hasRow = query.nameCount != 0 && !onlyLooks;
  query.to = std::max(query.to, hasRow ? query.from : -1);
  // Permissions may exclude all columns. A row without any would be the end marker.
  if (query.columns.empty()) query.to = -1;
  return {};
}

// A column in the requested representation.
struct ShownColumn {
  ValueLocation place;
  std::int64_t values;                     // in each row
  std::shared_ptr<const Format> format{};  // null: unformatted
  std::size_t width = 0;

  // `element` selects one of several values. It is ignored for a single value.
  void AddTo(RecordLayout& records, std::int64_t element) const {
    if (values > 1 && element >= values) {
      std::string missing(format ? width : sizeof kMissing, '\0');
      if (format) {
        format->Write(kMissing, std::span(missing));
      } else {
        std::memcpy(missing.data(), &kMissing, sizeof kMissing);
      }
      return records.Add(missing);
    }
    ValueLocation from = place;
    if (values > 1) from.offset += element * place.length;
    format ? records.Add(from, format, width) : records.Add(from);
  }
};

Status FindShownColumns(RequestContext& ccx, const FetchQuery& query, std::vector<ShownColumn>& columns) {
  for (FormattedColumn& column : FormatColumns(query.columns, query.formats, true)) {
    ShownColumn& shown = columns.emplace_back();
    shown.place = PlaceOf(*column.column);
    shown.values = CountValues(*ccx.visible.table->columns, *column.column, ccx.visible.file->RowLength());
    if (!query.IsFormatted()) continue;
    RETURN_IF_FAILED(LoadFormat(ccx, ccx.visible, column, shown.format));
    const std::int32_t width = column.format.width > 0 ? column.format.width : shown.place.length;
    shown.width = static_cast<std::size_t>(width);
  }
  return {};
}

// Lays out the first record of a row, and all records of it.
Status LayOut(RequestContext& ccx, const FetchQuery& query, RecordLayout& first, RecordLayout& all) {
  constexpr std::int64_t kMostFields = 1'000'000;  // a field takes more memory than its bytes
  const std::size_t longest = LongestRecord(ccx);
  std::vector<ShownColumn> columns;
  RETURN_IF_FAILED(FindShownColumns(ccx, query, columns));
  const bool isByElement = query.WantsElements(ccx.Grid());
  const std::int64_t begin = isByElement ? query.elements[0] : 0;
  const std::int64_t count = isByElement ? query.elements[1] : 1;
  if (count * std::ssize(columns) > kMostFields) return ZOLT_E_NO_MEMORY;
  for (std::int64_t i = 0; i < count; ++i) {
    RecordLayout record(RecordLayout::Head::Length);
    for (const ShownColumn& column : columns) {
      column.AddTo(record, begin + i);
      if (all.Length() + record.Length() > longest) return ZOLT_E_NO_MEMORY;
    }
    if (i == 0) first = record;
    all.Append(ccx.header.flags2 & flag2::firstRecordOnly ? record.HeadAlone() : record);
  }
  return {};
}

// Sorts rows by the order in the request's header.
Status SortForRequest(RequestContext& ccx, const FetchQuery& query, std::int64_t most,
                      std::unique_ptr<OrderedRows>& rows) {
  OrderRequest order{{}, ccx.body.orderBy.directions, query.orderFormats};
  std::shared_ptr<const SortKey> key;
  RowSource source;
  auto sorted = std::make_shared<RowNumbers>();
  CopiedRows copies;
  const Status status = Agreed(ccx, [&] {
    for (const Text& name : ccx.body.orderBy.names) {
      RETURN_IF_FAILED(FindColumn(ccx, name, order.columns.emplace_back()));
    }
    RETURN_IF_FAILED(MakeSortKey(ccx, order, key));
    return SortRows(ccx, *key, most, source, *sorted, &copies);
  });
  RETURN_IF_FAILED(status);
  if (copies.file) source.file = copies.file.get();
  rows = JoinSortedRows(ccx, source, source, std::move(key), std::move(sorted), std::move(copies));
  return {};
}

// `keyTable` becomes the input of the sort key. It must outlive the rows.
Status OpenStoredOrder(RequestContext& ccx, const SortOrder& order, VisibleTable& keyTable,
                       std::unique_ptr<OrderedRows>& rows) {
  RowSource source, keySource;
  const Status status = Agreed(ccx, [&] {
    keyTable = ccx.visible;
    keyTable.computed = order.computed;
    keyTable.needsComputedColumns = nullptr;  // the sort key can contain them
    RETURN_IF_FAILED(OpenVisibleRows(ccx, keyTable, keySource));
    return OpenVisibleRows(ccx, source);
  });
  RETURN_IF_FAILED(status);
  rows = JoinSortedRows(ccx, source, keySource, order.key, order.rows);
  return {};
}

RowDescription Describe(const FetchQuery& query, const RecordLayout& records) {
  RowDescription description;
  for (std::size_t i = 0; i < query.columns.size(); ++i) {
    const qjVar& column = *query.columns[i];
    const auto [offset, width] = records.Fields()[i];
    description.Add(column, offset, width, column.type != qjVar::kNumeric || query.IsFormatted());
  }
  return description;
}

}  // namespace

Status FetchRows(RequestContext& ccx) {
  if (!(ccx.header.flags & flag::readByGeneral)) return FetchRowsOBY(ccx);
  Parameters<FetchQuery> query(ccx);
  query.sortsRows = ccx.header.flags & flag::orderBy;
  std::shared_ptr<const SortOrder> order;
  RETURN_IF_FAILED(Read(ccx, query, order));
  RecordLayout record(RecordLayout::Head::Length), records(RecordLayout::Head::None);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return LayOut(ccx, query, record, records); }));

  const std::int64_t last = std::min(query.to, ccx.visible.file->liveRows - 1);
  std::int64_t most = std::max(last - query.from + 1, std::int64_t{0});
  const std::int64_t end = query.from + most;
  std::unique_ptr<OrderedRows> rows;
  VisibleTable keyTable;
  RETURN_IF_FAILED(query.sortsRows ? SortForRequest(ccx, query, end, rows)
                   : order         ? OpenStoredOrder(ccx, *order, keyTable, rows)
                                   : FindTableOrder(ccx, ccx.visible, end, rows));
  const std::int64_t total = std::min(rows->Total(), order ? order->most : kAllRows);
  // If row permissions hide rows, the client only gets the number of visible ones.
  if (HidesRows(ccx.visible)) most = std::clamp(total - query.from, std::int64_t{0}, most);

  SendRCAndMessages(ccx, {});
  const bool lengthsOnly = ccx.header.flags2 & flag2::firstRecordOnly;
  Describe(query, record)
      .Write(ccx.client, record.FieldsLength(), query.from, most * query.elements[1], !lengthsOnly);
  const Status status =
      SendRows(ccx, *rows, query.from, std::min(end, total), records, query.flags & query.kCompressed);
  ccx.client.Write(std::int32_t{0});
  return SendStatus(ccx, status);
}

}  // namespace zolt
