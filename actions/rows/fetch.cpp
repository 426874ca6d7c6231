// A window of the rows that a request sees, in the order of their table or in one that the client has chosen.
#include <algorithm>
#include <array>

#include "actions/rows/actions.h"
#include "actions/rows/orders.h"
#include "actions/rows/wire.h"
#include "engines/ordered_rows.h"
#include "request/action_codes.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "runtime/text/strings.h"
#include "scan/computed.h"
#include "tables/file.h"

namespace zolt {
namespace {

struct FetchQuestion : QJPLIM_FETCH_PARMS {
  bool sortsRows = false;  // as the header of the request tells
  std::vector<const qjVar*> columns;
  Text formats, orderFormats;  // each ended by a NUL
  std::int32_t orderFormatChars = 0;
  std::int32_t order = 0;                // the number of one that the table keeps
  std::array<std::int32_t, 2> elements;  // of columns with several values, which there are none of

  bool IsFormatted() const { return flags & kFormatted || !formats.empty(); }
  bool WantsKeptOrder() const { return flags & kKeptOrder && !sortsRows; }

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_FETCH_PARMS>(*this);
    list.Elements(formats, formatChars);
    if (flags & kOrderFormats) {
      list.Record(orderFormatChars);
      list.Elements("OrderByFormatNames=", orderFormats, orderFormatChars);
    }
    if (WantsKeptOrder()) list.Record(order);
    if (nameCount != 0) list.Columns(columns, nameChars, nameCount);
    if (flags & kElements) list.Record(elements);
    list.Item("Fetchflags=", flags);
    list.Item("Formatnames=", formats);
    list.Item("From=", from);
    list.Item("To=", to);
    list.Item("Sortid=", order);
  }
};

Status Read(RequestContext& ccx, Parameters<FetchQuestion>& question) {
  RETURN_IF_FAILED(question.Read());
  const bool wantsRows = question.from != 1 || question.to != 0;
  if (ccx.header.action == action::fetchRowsOBY && wantsRows) return ZOLT_E_AUTH_FAILED;
  if (question.nameCount == 0) question.columns = AllColumns(ccx);
  question.from = std::max(question.from, std::int64_t{0});
  // With a list of columns a window has at least one row.
  question.to = std::max(question.to, question.nameCount == 0 ? -1 : question.from);
  return {};
}

Status LayOut(RequestContext& ccx, const FetchQuestion& question, RecordLayout& records) {
  constexpr std::size_t kLongest = std::size_t{1} << 28;  // bytes
  for (const FormattedColumn& column : FormatColumns(question.columns, question.formats, true)) {
    const WhereColumn place = PlaceOf(*column.column);
    if (question.IsFormatted()) {
      std::shared_ptr<const Format> format;
      RETURN_IF_FAILED(LoadFormat(ccx, column, format));
      const std::int32_t width = column.format.width > 0 ? column.format.width : place.length;
      records.Add(place, std::move(format), static_cast<std::size_t>(width));
    } else {
      records.Add(place);
    }
    if (records.Length() > kLongest) return ZOLT_E_NO_MEMORY;
  }
  return {};
}

// What the request brings in its header, for itself alone.
Status SortForRequest(RequestContext& ccx, const FetchQuestion& question, std::int64_t most,
                      std::unique_ptr<OrderedRows>& rows) {
  OrderRequest order{{}, ccx.body.orderBy.directions, question.orderFormats};
  std::shared_ptr<const SortKey> key;
  RowSource source;
  auto sorted = std::make_shared<RowNumbers>();
  const Status status = Agreed(ccx, [&] {
    for (const Text& name : ccx.body.orderBy.names) {
      RETURN_IF_FAILED(FindColumn(ccx, name, order.columns.emplace_back()));
    }
    RETURN_IF_FAILED(MakeSortKey(ccx, order, key));
    return SortRows(ccx, *key, most, source, *sorted);
  });
  RETURN_IF_FAILED(status);
  rows = JoinSortedRows(ccx, source, source, std::move(key), std::move(sorted));
  return {};
}

// An order that the table keeps, and what its key is made from.
struct KeptOrderInUse {
  std::shared_ptr<const KeptOrder> order;
  Work work;
};

Status UseKeptOrder(RequestContext& ccx, std::int32_t number, KeptOrderInUse& used,
                    std::unique_ptr<OrderedRows>& rows) {
  RowSource source, keySource;
  const Status status = Agreed(ccx, [&] {
    RETURN_IF_FAILED(FindKeptOrder(ccx, number, used.order));
    used.work = ccx.work;
    used.work.computed = used.order->computed;
    RETURN_IF_FAILED(FindRows(ccx, used.work, keySource));
    return FindRows(ccx, source);
  });
  RETURN_IF_FAILED(status);
  rows = JoinSortedRows(ccx, source, keySource, used.order->key, used.order->rows);
  return {};
}

void WriteDescription(ClientLink& client, const FetchQuestion& question, const RecordLayout& records,
                      std::int64_t mostRows, bool withColumns) {
  Text names;
  std::vector<std::int32_t> offsets, widths, types;
  for (std::size_t i = 0; i < question.columns.size(); ++i) {
    const qjVar& column = *question.columns[i];
    const bool isNumeric = column.type == qjVar::kNumeric && !question.IsFormatted();
    (names += column.name) += U'\0';
    offsets.push_back(static_cast<std::int32_t>(records.Fields()[i].offset));
    widths.push_back(static_cast<std::int32_t>(records.Fields()[i].width));
    types.push_back(isNumeric ? QJPLIM_FETCH::kNumeric : QJPLIM_FETCH::kCharacter);
  }
  QJPLIM_FETCH answer{};
  answer.columnCount = static_cast<std::int32_t>(question.columns.size());
  answer.nameChars = static_cast<std::int32_t>(names.size());
  answer.recordLength = static_cast<std::int32_t>(records.FieldsLength());
  answer.from = question.from;
  answer.mostRows = mostRows;
  client.Write(answer);
  if (!withColumns) return;
  client.WriteText(names);
  for (const auto& list : {offsets, widths, types}) client.Write(std::as_bytes(std::span(list)));
}

}  // namespace

Status FetchRows(RequestContext& ccx) {
  Parameters<FetchQuestion> question(ccx);
  question.sortsRows = ccx.header.flags & flag::orderBy;
  RETURN_IF_FAILED(Read(ccx, question));
  RecordLayout records(RecordLayout::Head::Length);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return LayOut(ccx, question, records); }));

  const std::int64_t last = std::min(question.to, ccx.work.file->liveRows - 1);
  std::int64_t most = std::max(last - question.from + 1, std::int64_t{0});
  const std::int64_t end = question.from + most;
  std::unique_ptr<OrderedRows> rows;
  KeptOrderInUse order;
  RETURN_IF_FAILED(question.sortsRows          ? SortForRequest(ccx, question, end, rows)
                   : question.WantsKeptOrder() ? UseKeptOrder(ccx, question.order, order, rows)
                                               : FindTableOrder(ccx, ccx.work, end, rows));
  // Who may not see all rows isn't told how many there are.
  const bool isFiltered = ccx.work.grant && !ccx.work.grant->rowFilter.empty();
  if (isFiltered) most = std::clamp(rows->Total() - question.from, std::int64_t{0}, most);

  SendRCAndMessages(ccx, {});
  const bool lengthsOnly = ccx.header.flags2 & flag2::firstRecordOnly;
  WriteDescription(ccx.client, question, records, most, !lengthsOnly);
  const Status status = SendRows(ccx, *rows, question.from, std::min(end, rows->Total()),
                                 lengthsOnly ? records.HeadAlone() : records);
  ccx.client.Write(std::int32_t{0});
  return Answer(ccx, status);
}

}  // namespace zolt
