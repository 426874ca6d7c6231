#include "groups/group_by.h"

#include <algorithm>
#include <bit>

#include "groups/decimals.h"
#include "request/body.h"
#include "request/flags.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

// Partition columns precede those named by the client and have no entry in the client's list of formats.
Status FindColumns(RequestContext& ccx, std::vector<const qjVar*>& columns, std::size_t& partitionKeys,
                   Text& formats) {
  const bool isByPartition = IsByPartition(ccx);
  if (isByPartition) columns = PartitionColumns(*ccx.visible.table);
  for (const qjVar* const column : columns) RETURN_IF_FAILED(CheckVarWithSig(ccx, *column));
  partitionKeys = columns.size();
  formats = Text(partitionKeys, U'\0') + ccx.body.secondList;
  return AddColumns(ccx, ccx.body.groupNames, columns);
}

bool IsPlain(const FormattedColumn& column) {
  const bool isNumeric = column.column->type == qjVar::kNumeric;
  return column.format.name.empty() || column.format.name == (isNumeric ? U"BEST" : U"$");
}

constexpr std::int32_t kUsualWidth = 12;

// Whether a column is numeric and has no format of its own. Class columns and partition keys have the levels
// of the table and count as formatted.
bool HasNoFormat(const VisibleTable& visible, const FormattedColumn& column) {
  const FormatRecord& format = column.format;
  return column.column->type == qjVar::kNumeric && format.isOwn && IsPlain(column) &&
         (format.w == 0 || format.w >= kUsualWidth) && !format.isClass &&
         !IsPartitionColumn(*visible.table, *column.column);
}

}  // namespace

void ShowDecimals(const VisibleTable& visible, FormattedColumn& column) {
  if (!HasNoFormat(visible, column)) return;
  const bool isPercentage = IsPercentage(column.column->format, column.column->formatD);
  column.format = {.name = U"BEST",
                   .width = kDecimalWidth,
                   .w = kDecimalWidth,
                   .d = isPercentage ? kPercentageDecimals : kDecimalDigits,
                   .raw = true};
}

bool HaveDecimals(std::span<const std::string> texts) {
  return std::ranges::any_of(texts, [](const std::string& text) {
    return std::cmp_greater(TrimBlanks(std::string_view(text)).size(), kUsualWidth);
  });
}

LevelOptions ReadLevelOptions(const QJPLIM_ACTION& header) {
  return {.keepsMissing = (header.flags & flag::keepMissing) != 0,
          .byValue = (header.flags & flag::levelsByValue) != 0,
          .isDescending = (header.flags & flag::levelsDescending) != 0,
          .showsDecimals = (header.flags2 & flag2::zoltClient) != 0};
}

void ReadLimits(const RequestContext& ccx, GroupBy& groupBy) {
  const QJPLIM_ACTION& header = ccx.header;
  if (header.flags2 & flag2::groupLimit && header.actionCount > 0) groupBy.limit = header.actionCount;
  // Our own client always sets the limits: its 0 means none.
  const LevelLimits usual = IsOurClient(ccx) ? LevelLimits() : ccx.instance.options.levelLimits;
  groupBy.mergeLimit = std::max(header.subAction != 0 ? header.subAction : usual.levels, 0);
  if (groupBy.mergeLimit == 0) return;
  std::int64_t bins = header.mergeBins != 0 ? header.mergeBins : usual.bins;
  if (bins <= 0) bins = std::bit_width(static_cast<std::uint64_t>(groupBy.mergeLimit));
  groupBy.binCount = std::min(bins, groupBy.mergeLimit);
}

Status GroupBy::Add(RequestContext& ccx, const VisibleTable& visible, FormattedColumn added) {
  constexpr std::size_t kMostKeys = 1000;  // each needs memory in every partition of the groups
  if (keys.size() == kMostKeys) return ZOLT_E_NO_MEMORY;
  auto& [column, record] = added;
  const bool isNumeric = column->type == qjVar::kNumeric;
  KeyColumn key{.place = PlaceOf(*column), .keepsMissing = options.keepsMissing};
  if (options.showsDecimals) ShowDecimals(visible, added);
  if (isNumeric) key.digits = DigitsOf(record.d);
  const std::size_t usualWidth = isNumeric ? 1 : key.RawLength();  // unformatted texts aren't truncated
  key.width = record.width > 0 ? static_cast<std::size_t>(record.width) : usualWidth;
  const bool isCut = !isNumeric && key.width < key.RawLength();  // formats truncate between characters
  if (isCut || !IsPlain(added)) {
    RETURN_IF_FAILED(LoadFormat(ccx, visible, added, key.format));
    if (record.width > 0) key.width = static_cast<std::size_t>(record.width);
  }
  columns.push_back(added);
  keys.push_back(std::move(key));
  const bool byValue = options.byValue || (isNumeric && (record.raw || record.name.empty()));
  orders.push_back({byValue, options.isDescending, collator.get()});
  return {};
}

Status GroupBy::AddTexts(RequestContext& ccx, const VisibleTable& visible, const FormattedColumn& column) {
  RETURN_IF_FAILED(Add(ccx, visible, column));
  orders.back() = {false, false, collator.get()};
  return {};
}

Status GroupBy::AddValues(RequestContext& ccx, const VisibleTable& visible, const FormattedColumn& column) {
  RETURN_IF_FAILED(Add(ccx, visible, column));
  KeyColumn& key = keys.back();
  // Formats truncate texts at characters, not at bytes.
  const bool isWhole = !key.format || column.format.raw;
  key.byValue = IsPlain(column) && (key.place.isText ? isWhole : column.format.name.empty());
  if (key.byValue) key.format = nullptr;
  orders.back() = {key.byValue, false, collator.get()};
  return {};
}

Status GroupBy::AddSteps(RequestContext& ccx, const VisibleTable& visible, const FormattedColumn& column,
                         std::shared_ptr<const Axis> axis) {
  RETURN_IF_FAILED(Add(ccx, visible, column));
  keys.back().axis = std::move(axis);
  orders.back() = {.byValue = true};
  return {};
}

void GroupBy::DropTrailingBlanks() {
  constexpr std::size_t kWide = 1024;  // in bytes; narrower keys may be sorted
  for (KeyColumn& key : keys) {
    key.byValue |= !chosen && key.ShowsRaw() && key.width == key.RawLength() && key.width > kWide;
  }
}

Status GroupBy::AddAll(RequestContext& ccx, const VisibleTable& visible,
                       const std::vector<const qjVar*>& added, TextView formats) {
  collator = TextOrder(ccx, visible);
  for (const FormattedColumn& column : FormatColumns(added, formats, true)) {
    RETURN_IF_FAILED(Add(ccx, visible, column));
  }
  return {};
}

Status GroupByPartition(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy) {
  const std::vector<const qjVar*> columns = PartitionColumns(*visible.table);
  for (const qjVar* const column : columns) RETURN_IF_FAILED(CheckVarWithSig(ccx, visible, *column));
  groupBy.options = {.keepsMissing = true};  // keeps rows without a partition key
  // Our own client repeats the formats that it has chosen for the partitions.
  return groupBy.AddAll(ccx, visible, columns, IsOurClient(ccx) ? TextView(ccx.body.secondList) : TextView());
}

Status ReadGroupBy(RequestContext& ccx, const LevelOptions& options, GroupBy& groupBy) {
  const bool isChosen = ccx.body.groups && !ccx.body.groups->tableName.empty();
  if (isChosen) return ZOLT_E_INVALID_OPTION;  // fail instead of grouping differently than requested
  std::vector<const qjVar*> columns;
  Text formats;
  RETURN_IF_FAILED(FindColumns(ccx, columns, groupBy.givenKeys, formats));
  ReadLimits(ccx, groupBy);
  groupBy.options = options;
  return groupBy.AddAll(ccx, ccx.visible, columns, formats);
}

}  // namespace zolt
