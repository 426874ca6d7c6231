// A window of the rows that a request sees.
#include <algorithm>

#include "actions/rows/actions.h"
#include "actions/rows/wire.h"
#include "engines/row_order.h"
#include "request/action_codes.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "runtime/text/strings.h"
#include "tables/file.h"

namespace zolt {
namespace {

struct Question : QJPLIM_FETCH_PARMS {
  std::vector<const qjVar*> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_FETCH_PARMS>(*this);
    list.Item("Fetchflags=", flags);
    list.Item("From=", from);
    list.Item("To=", to);
    if (nameCount != 0) list.Columns(columns, nameChars, nameCount);
  }
};

Status Read(RequestContext& ccx, Parameters<Question>& question) {
  RETURN_IF_FAILED(question.Read());
  const bool wantsRows = question.from != 1 || question.to != 0;
  if (ccx.header.action == action::fetchRowsOBY && wantsRows) return ZOLT_E_AUTH_FAILED;
  if (question.nameCount == 0) question.columns = AllColumns(ccx);
  question.from = std::max(question.from, std::int64_t{0});
  // With a list of columns a window has at least one row.
  question.to = std::max(question.to, question.nameCount == 0 ? -1 : question.from);
  return {};
}

void Describe(ClientLink& client, const Question& question, const RecordLayout& layout, std::int64_t mostRows,
              bool withoutColumns) {
  Text names;
  std::vector<std::int32_t> offsets, widths, types;
  for (std::size_t i = 0; i < question.columns.size(); ++i) {
    const qjVar& column = *question.columns[i];
    (names += column.name) += U'\0';
    offsets.push_back(static_cast<std::int32_t>(layout.Fields()[i].offset));
    widths.push_back(static_cast<std::int32_t>(layout.Fields()[i].width));
    types.push_back(column.type == qjVar::kNumeric ? QJPLIM_FETCH::kNumeric : QJPLIM_FETCH::kCharacter);
  }
  QJPLIM_FETCH answer{};
  answer.columnCount = static_cast<std::int32_t>(question.columns.size());
  answer.nameChars = static_cast<std::int32_t>(names.size());
  answer.recordLength = static_cast<std::int32_t>(layout.FieldsLength());
  answer.from = question.from;
  answer.mostRows = mostRows;
  client.Write(answer);
  if (withoutColumns) return;
  client.WriteText(names);
  for (const auto& list : {offsets, widths, types}) client.Write(std::as_bytes(std::span(list)));
}

}  // namespace

Status FetchRows(RequestContext& ccx) {
  Parameters<Question> question(ccx);
  RETURN_IF_FAILED(Read(ccx, question));
  RecordLayout records(RecordLayout::Head::Length);
  for (const qjVar* const column : question.columns) records.Add(PlaceOf(*column));
  const std::int64_t last = std::min(question.to, ccx.work.file->liveRows - 1);
  std::int64_t most = std::max(last - question.from + 1, std::int64_t{0});
  std::unique_ptr<RowOrder> order;
  RETURN_IF_FAILED(FindTableOrder(ccx, question.from + most, order));
  // Who may not see all rows isn't told how many there are.
  const bool isFiltered = ccx.work.grant && !ccx.work.grant->rowFilter.empty();
  if (isFiltered) most = std::clamp(order->Total() - question.from, std::int64_t{0}, most);

  SendRCAndMessages(ccx, {});
  const bool lengthsOnly = ccx.header.flags2 & flag2::firstRecordOnly;
  Describe(ccx.client, question, records, most, lengthsOnly);
  const std::int64_t end = std::min(question.from + most, order->Total());
  const Status status =
      SendRows(ccx, *order, question.from, end, lengthsOnly ? records.HeadAlone() : records);
  ccx.client.Write(std::int32_t{0});
  return Answer(ccx, status);
}

}  // namespace zolt
