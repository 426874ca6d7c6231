#include "request/columns.h"

#include <algorithm>
#include <utility>

#include "request/body.h"
#include "request/flags.h"
#include "request/grants.h"
#include "runtime/text/strings.h"
#include "tables/columns/computed.h"
#include "tables/partitions.h"
#include "tables/table.h"

namespace zolt {
namespace {

bool IsClass(const qjVar& column) { return column.measure == 1; }

ColumnFormat FormatOf(const qjVar& column) {
  return {.numeric = column.type == qjVar::kNumeric,
          .name = column.format,
          .width = static_cast<std::int32_t>(column.formatWidth),
          .w = column.formatW,
          .d = column.formatD,
          .isClass = IsClass(column)};
}

// Whether the table computes the column, not the request. The values of the table's formulas come first.
bool IsComputedByTable(const ServerTable& table, const qjVar& column) {
  return column.offset < 0 && table.computed &&
         PlaceOf(column).offset < static_cast<std::int64_t>(table.computed->RowLength());
}

void MarkUsed(const VisibleTable& visible, const qjVar& column) {
  if (visible.needsComputedColumns && IsComputedByTable(*visible.table, column))
    *visible.needsComputedColumns = true;
}

template <typename Condition>
std::vector<const qjVar*> Choose(const VisibleTable& visible, Condition isWanted) {
  std::vector<const qjVar*> chosen;
  for (const qjVar& column : ColumnsOf(visible)) {
    if (isWanted(column) && IsGranted(visible, column)) chosen.push_back(&column);
  }
  return chosen;
}

// A column may be named more than once, but the list of columns takes much more memory than the names.
constexpr std::size_t kMostNamed = 1'000'000;

// Texts without user-defined labels need no more space than their column has.
std::int32_t FieldWidth(const Transcoder& encoding, const FormattedColumn& column) {
  const FormatRecord& format = column.format;
  const std::int64_t most = format.name == U"$" ? column.column->length : FormatText::kLargestWidth;
  const std::int64_t wanted = std::min(std::int64_t{format.w} * encoding.MostBytes(), most);
  return std::max(format.width, static_cast<std::int32_t>(wanted));
}

using FindFunction = Status(RequestContext& ccx, const VisibleTable& visible, TextView name,
                            const qjVar*& column);

Status AddEach(RequestContext& ccx, const VisibleTable& visible, TextView names, FindFunction find,
               std::vector<const qjVar*>& columns) {
  while (!names.empty()) {
    const qjVar* column;
    RETURN_IF_FAILED(find(ccx, visible, TakeName(names), column));
    if (columns.size() == kMostNamed) return ZOLT_E_NO_MEMORY;
    columns.push_back(column);
  }
  return {};
}

Status FindEach(RequestContext& ccx, TextView names, FindFunction find, std::vector<const qjVar*>& columns) {
  RETURN_IF_FAILED(AddEach(ccx, ccx.visible, names, find, columns));
  return columns.empty() ? ccx.journal->Report(ZOLT_E_FORMAT_INVALID) : Status();
}

Status ReadNames(RequestContext& ccx, std::int32_t characters, FindFunction find,
                 std::vector<const qjVar*>& columns) {
  Text names;
  RETURN_IF_FAILED(ccx.client.Read(names, characters));
  const Status status = FindEach(ccx, names, find, columns);
  names.insert(0, ccx.logRecord.varNames);  // of former lists
  ccx.logRecord.varNames = std::move(names);
  return status;
}

}  // namespace

bool IsHidden(const VisibleTable& visible, const qjVar& column) {
  if (!IsHidden(visible, column.name)) return false;
  const qjVar* const seen = visible.computed ? visible.computed->columns->FindName(column.name) : nullptr;
  return !seen || seen->offset != column.offset;
}

Status CheckName(RequestContext& ccx, const VisibleTable& visible, TextView name) {
  if (!IsHidden(visible, name) || (visible.computed && visible.computed->columns->FindName(name))) return {};
  return ccx.journal->Report(ZOLT_E_VAR_NOT_GRANTED, {name, TextView(visible.table->wideName)});
}

bool IsGranted(const VisibleTable& visible, const qjVar& column) {
  MarkUsed(visible, column);
  return !IsHidden(visible, column);
}

const qjVarList& ColumnsOf(const VisibleTable& visible) {
  return visible.computed ? *visible.computed->columns : *visible.table->columns;
}

Status CheckVarWithSig(RequestContext& ccx, const VisibleTable& visible, const qjVar& column) {
  if (IsGranted(visible, column)) return {};
  // No client has named this column: names that clients send are refused earlier, whether they exist or not.
  ccx.journal->Message(
      StatusLevel::Error,
      U"Permission denied: the signature of the request doesn't allow all columns of table \"" +
          visible.table->wideName + U"\".");
  return ZOLT_E_VAR_NOT_GRANTED;
}

Status CheckPartitionColumns(RequestContext& ccx) {
  for (const qjVar* const column : PartitionColumns(*ccx.visible.table)) {
    RETURN_IF_FAILED(CheckVarWithSig(ccx, *column));
  }
  return {};
}

Status FindColumn(RequestContext& ccx, const VisibleTable& visible, TextView name, const qjVar*& column) {
  RETURN_IF_FAILED(CheckName(ccx, visible, name));
  column = ColumnsOf(visible).FindName(name);
  if (column) return CheckVarWithSig(ccx, visible, *column);
  return ccx.journal->Report(ZOLT_E_VAR_NOT_FOUND, {name, TextView(visible.table->wideName)});
}

Status FindNumericColumn(RequestContext& ccx, const VisibleTable& visible, TextView name,
                         const qjVar*& column) {
  RETURN_IF_FAILED(FindColumn(ccx, visible, name, column));
  if (column->type == qjVar::kNumeric) return {};
  return ccx.journal->Report(ZOLT_E_VAR_NOT_NUMERIC,
                             {TextView(column->name), TextView(visible.table->wideName)});
}

std::vector<const qjVar*> AllColumns(const VisibleTable& visible) {
  return Choose(visible, [](const qjVar&) { return true; });
}

std::vector<const qjVar*> NumericColumns(const VisibleTable& visible) {
  return Choose(visible,
                [](const qjVar& column) { return column.type == qjVar::kNumeric && !IsClass(column); });
}

std::vector<const qjVar*> UseAllColumns(RequestContext& ccx) {
  std::vector<const qjVar*> columns = AllColumns(ccx);
  for (const qjVar* const column : columns) (ccx.logRecord.varNames += column->name) += U'\0';
  return columns;
}

std::vector<const qjVar*> ColumnsWithLevels(const VisibleTable& visible) { return Choose(visible, IsClass); }

bool HasLevels(const ServerTable& table) {
  return std::any_of(table.columns->begin(), table.columns->end(), IsClass);
}

ValueLocation PlaceOf(const qjVar& column) {
  const bool isText = column.type != qjVar::kNumeric;
  const auto length = static_cast<std::int32_t>(column.length);
  // Computed values have 8-byte slots, counted from -1 downwards.
  if (column.offset < 0) return {isText, true, -(std::int64_t{column.offset} + 1) * 8, length};
  return {isText, false, column.offset, length};
}

std::vector<ValueLocation> PlacesOf(const std::vector<const qjVar*>& columns) {
  std::vector<ValueLocation> places;
  for (const qjVar* column : columns) places.push_back(PlaceOf(*column));
  return places;
}

Status AddColumns(RequestContext& ccx, const VisibleTable& visible, TextView names,
                  std::vector<const qjVar*>& columns) {
  return AddEach(ccx, visible, names, FindColumn, columns);
}

Status FindColumns(RequestContext& ccx, TextView names, std::vector<const qjVar*>& columns) {
  return FindEach(ccx, names, FindColumn, columns);
}

Status ReadColumnNames(RequestContext& ccx, std::int32_t characters, std::vector<const qjVar*>& columns) {
  return ReadNames(ccx, characters, FindColumn, columns);
}

Status ReadNumericColumns(RequestContext& ccx, std::int32_t characters, std::vector<const qjVar*>& columns) {
  if (characters != 0) return ReadNames(ccx, characters, FindNumericColumn, columns);
  columns = NumericColumns(ccx);
  if (!columns.empty()) return {};
  (void)ccx.journal->Report(ZOLT_E_VAR_NAME_MISSING);  // more specific than the returned status
  return ZOLT_E_INVALID_OPTION;
}

std::vector<FormattedColumn> FormatColumns(const std::vector<const qjVar*>& columns, TextView formats,
                                           bool force) {
  std::vector<ColumnFormat> own;
  for (const qjVar* column : columns) own.push_back(FormatOf(*column));
  const std::vector<FormatRecord> wanted = BuildFormatList(formats, own, force);
  std::vector<FormattedColumn> formatted;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const bool isPlain = wanted[i].name.empty() && columns[i]->type != qjVar::kNumeric;
    formatted.push_back({columns[i], isPlain ? OwnFormat(own[i]) : wanted[i]});
  }
  return formatted;
}

Status ReadFormattedColumns(RequestContext& ccx, std::int32_t characters, std::int32_t formatCharacters,
                            bool force, std::vector<FormattedColumn>& columns) {
  std::vector<const qjVar*> named;
  Text& formats = ccx.logRecord.formatNames;
  RETURN_IF_FAILED(ReadColumnNames(ccx, characters, named));
  RETURN_IF_FAILED(ccx.client.Read(formats, formatCharacters));
  columns = FormatColumns(named, formats, force);
  return {};
}

std::unique_ptr<const Collator> TextOrder(const RequestContext& ccx, const VisibleTable& visible) {
  if (!(ccx.header.flags2 & flag2::textsByLocale)) return nullptr;
  const Locale locale = ccx.body.locale.value_or(ccx.instance.locale);
  return CreateCollator(locale, visible.table->encoding->Id(), Collation::UCA);
}

Status LoadFormat(RequestContext& ccx, const VisibleTable& visible, FormattedColumn& column,
                  std::shared_ptr<const Format>& format) {
  const bool isNumeric = column.column->type == qjVar::kNumeric;
  const TextView given = column.format.name, name = !given.empty() ? given : isNumeric ? U"BEST" : U"$";
  Formatter formats(*visible.table->encoding);
  for (const TextView catalog : FormatCatalogs(ccx, *visible.table)) formats.AddFormatCatalog(catalog);
  format = formats.GetFormat(name, column.format.d, column.format.w);
  if (!isNumeric) column.format.width = FieldWidth(*visible.table->encoding, column);
  return CheckFormatCompat(ccx.journal.get(), format.get(), name, isNumeric, column.column->name);
}

std::vector<TextView> FormatCatalogs(const ServerTable& table) {
  return {table.formatCatalogs.begin(), table.formatCatalogs.end()};
}

std::vector<TextView> FormatCatalogs(const RequestContext& ccx, const ServerTable& table) {
  std::vector<TextView> catalogs = FormatCatalogs(table);
  if (ccx.body.formatCatalog.empty()) return catalogs;
  if (catalogs.empty()) catalogs.emplace_back();
  catalogs.front() = ccx.body.formatCatalog;
  return catalogs;
}

// The filter of a grant and the clause of the client are compiled separately so that they can't affect each
// other: the filter sees only the columns and formats of the table, the client's clause only the columns that
// the request may see or has brought.
Status CompileClause(RequestContext& ccx, const VisibleTable& visible, TextView where,
                     std::shared_ptr<const WhereClause>& clause, bool isStored) {
  clause = nullptr;
  const auto find = [&](TextView name) -> std::optional<ValueLocation> {
    const qjVar* const column = visible.table->columns->FindName(name);
    if (!column) return {};
    MarkUsed(visible, *column);
    return PlaceOf(*column);
  };
  const auto findSeen = [&](TextView name) -> std::optional<ValueLocation> {
    const qjVar* const column = ColumnsOf(visible).FindName(name);
    return column && IsGranted(visible, *column) ? std::optional(PlaceOf(*column)) : std::nullopt;
  };
  const std::vector<TextView> own = FormatCatalogs(*visible.table), all = FormatCatalogs(ccx, *visible.table);
  std::vector<WhereText> texts;
  if (HidesRows(visible)) texts.push_back({visible.grant->rowFilter, find, own});
  if (!where.empty()) texts.push_back({where, findSeen, all, IsOurClient(ccx) && !isStored});
  if (texts.empty()) return {};
  const WhereOptions options{visible.table->encoding, ccx.journal.get()};
  return Supervise(ccx, [&] {
    const Status status = CompileWhere(texts, options, clause);
    return status == QJ_E_WHERE_UNKNOWN_NAME ? ZOLT_E_WHERE_UNKNOWN_VAR : status;
  });
}

Status ChooseRows(RequestContext& ccx, VisibleTable& visible, Text where, bool isStored) {
  visible.where = std::move(where);
  return CompileClause(ccx, visible, visible.where, visible.clause, isStored);
}

}  // namespace zolt
