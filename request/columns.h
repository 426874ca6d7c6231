// The columns of a table that a request works on, and those that it has brought, as it may use them. A signed
// request sees no others. Without a Work the request's own table is meant.
#pragma once

#include <memory>
#include <vector>

#include "request/request.h"
#include "runtime/varlist/varlist.h"
#include "tables/columns/formats.h"

namespace zolt {

// Those that may be named. A request that has brought some finds no hidden ones here, whose names it may have
// given to its own; else IsGranted tells them apart.
const qjVarList& ColumnsOf(const Work& work);

// Whether the grant of the request lacks a column, which may have the name of one that the request has
// brought.
bool IsHidden(const Work& work, const qjVar& column);

// Fails with ZOLT_E_VAR_NOT_GRANTED, journaled, for any name that neither the grant of the request nor its
// own columns have: whoever guesses names mustn't learn which ones the table has.
Status CheckName(RequestContext& ccx, const Work& work, TextView name);

// Whether the request may use a column, which it then does. For those who leave out others without a word.
bool IsGranted(const Work& work, const qjVar& column);
// Fails with ZOLT_E_VAR_NOT_GRANTED, journaled, for a column that the request may not use.
Status CheckVarWithSig(RequestContext& ccx, const Work& work, const qjVar& column);
inline Status CheckVarWithSig(RequestContext& ccx, const qjVar& column) {
  return CheckVarWithSig(ccx, ccx.work, column);
}
// The same for those by which the table is partitioned: who knows a key of a partition knows their values.
Status CheckPartitionColumns(RequestContext& ccx);

// Fails with ZOLT_E_VAR_NOT_FOUND, or with ZOLT_E_VAR_NOT_GRANTED for a name that the request may not use;
// both are journaled.
Status FindColumn(RequestContext& ccx, const Work& work, TextView name, const qjVar*& column);
inline Status FindColumn(RequestContext& ccx, TextView name, const qjVar*& column) {
  return FindColumn(ccx, ccx.work, name, column);
}
// The same, and with ZOLT_E_VAR_NOT_NUMERIC for a text.
Status FindNumericColumn(RequestContext& ccx, const Work& work, TextView name, const qjVar*& column);
inline Status FindNumericColumn(RequestContext& ccx, TextView name, const qjVar*& column) {
  return FindNumericColumn(ccx, ccx.work, name, column);
}
// The columns of a list of names, each ended by a NUL. They may be behind others; none is fine.
Status AddColumns(RequestContext& ccx, const Work& work, TextView names, std::vector<const qjVar*>& columns);
inline Status AddColumns(RequestContext& ccx, TextView names, std::vector<const qjVar*>& columns) {
  return AddColumns(ccx, ccx.work, names, columns);
}
// The same where there must be some.
Status FindColumns(RequestContext& ccx, TextView names, std::vector<const qjVar*>& columns);

// In the order of the table.
std::vector<const qjVar*> AllColumns(const Work& work);
std::vector<const qjVar*> NumericColumns(const Work& work);  // without class columns
inline std::vector<const qjVar*> AllColumns(const RequestContext& ccx) { return AllColumns(ccx.work); }
inline std::vector<const qjVar*> NumericColumns(const RequestContext& ccx) {
  return NumericColumns(ccx.work);
}
// For a request that names none and means all. The log shows them as if it had named them.
std::vector<const qjVar*> TakeAllColumns(RequestContext& ccx);

// Class columns. A table that has some takes neither more rows nor new values.
std::vector<const qjVar*> ColumnsWithLevels(const Work& work);
bool HasLevels(const ServerTable& table);

// Where rows keep its values.
ValuePlace PlaceOf(const qjVar& column);
std::vector<ValuePlace> PlacesOf(const std::vector<const qjVar*>& columns);

// Reads a list of names from the client, each ended by a NUL, and finds their columns. Collective.
Status ReadColumnNames(RequestContext& ccx, std::int32_t characters, std::vector<const qjVar*>& columns);
// The same for numeric columns; without characters all of them but class columns.
Status ReadNumericColumns(RequestContext& ccx, std::int32_t characters, std::vector<const qjVar*>& columns);

// Columns in the formats in which the request wants to see them.
struct FormattedColumn {
  const qjVar* column;
  FormatRecord format;
};

// With formats from a list such as COMMA10.2, which may end early or have empty entries: those columns have
// no format, or their own one when `force` is set. Texts always have one.
std::vector<FormattedColumn> FormatColumns(const std::vector<const qjVar*>& columns, TextView formats,
                                           bool force);

// The same with both lists read from the client. Collective.
Status ReadFormattedColumns(RequestContext& ccx, std::int32_t characters, std::int32_t formatCharacters,
                            bool force, std::vector<FormattedColumn>& columns);

// The order of the table's texts by the rules of the client's locale; null when he wants them in that of
// their bytes.
std::unique_ptr<const Collator> TextOrder(const RequestContext& ccx, const Work& work);
inline std::unique_ptr<const Collator> TextOrder(const RequestContext& ccx) {
  return TextOrder(ccx, ccx.work);
}

// The format itself, with those that users define. Its width becomes that of a field in bytes, while texts
// count the characters that it names. Failures are journaled.
Status LoadFormat(RequestContext& ccx, const Work& work, FormattedColumn& column,
                  std::shared_ptr<const Format>& format);

// User-defined formats: in a request its own ones take the place of the first that the table has.
std::vector<TextView> FormatCatalogs(const ServerTable& table);
std::vector<TextView> FormatCatalogs(const RequestContext& ccx, const ServerTable& table);
inline std::vector<TextView> FormatCatalogs(const RequestContext& ccx) {
  return FormatCatalogs(ccx, *ccx.work.table);
}

// From now on `work` has those of its rows that the request may see and that `where` selects; an empty text
// selects all. What the client has asked for in its header holds for the request's own table already.
Status ChooseRows(RequestContext& ccx, Work& work, Text where);
// The same as a clause alone, which is null for all rows.
Status CompileClause(RequestContext& ccx, const Work& work, TextView where,
                     std::shared_ptr<const WhereClause>& clause);

}  // namespace zolt
