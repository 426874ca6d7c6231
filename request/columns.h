// Columns as a request may use them: those of a table and those that the request has brought. A signed
// request sees only the columns of its grant. Overloads without a VisibleTable use the request's own table.
#pragma once

#include <memory>
#include <vector>

#include "request/request.h"
#include "runtime/varlist/varlist.h"
#include "tables/columns/formats.h"

namespace zolt {

// The columns that can be named. If the request has brought columns, hidden columns of the table are missing
// here, because the request's columns may have the same names. Otherwise check each column with IsGranted.
const qjVarList& ColumnsOf(const VisibleTable& visible);

// Whether the grant of the request lacks a column. The request may have brought another column of the same
// name.
bool IsHidden(const VisibleTable& visible, const qjVar& column);

// Fails with ZOLT_E_VAR_NOT_GRANTED, journaled, for any name that is neither in the grant of the request nor
// one of its own columns, whether the table has it or not: guessing names must not reveal which ones exist.
Status CheckName(RequestContext& ccx, const VisibleTable& visible, TextView name);

// Whether the request may use a column; if so, the column counts as used. For callers that silently omit all
// other columns.
bool IsGranted(const VisibleTable& visible, const qjVar& column);
// Fails with ZOLT_E_VAR_NOT_GRANTED, journaled, for a column that the request may not use.
Status CheckVarWithSig(RequestContext& ccx, const VisibleTable& visible, const qjVar& column);
inline Status CheckVarWithSig(RequestContext& ccx, const qjVar& column) {
  return CheckVarWithSig(ccx, ccx.visible, column);
}
// The same for the columns by which the table is partitioned, since the key of a partition contains their
// values.
Status CheckPartitionColumns(RequestContext& ccx);

// Fails with ZOLT_E_VAR_NOT_FOUND, or with ZOLT_E_VAR_NOT_GRANTED for a name that the request may not use;
// both are journaled.
Status FindColumn(RequestContext& ccx, const VisibleTable& visible, TextView name, const qjVar*& column);
inline Status FindColumn(RequestContext& ccx, TextView name, const qjVar*& column) {
  return FindColumn(ccx, ccx.visible, name, column);
}
// The same; text columns fail with ZOLT_E_VAR_NOT_NUMERIC.
Status FindNumericColumn(RequestContext& ccx, const VisibleTable& visible, TextView name,
                         const qjVar*& column);
inline Status FindNumericColumn(RequestContext& ccx, TextView name, const qjVar*& column) {
  return FindNumericColumn(ccx, ccx.visible, name, column);
}
// Appends the columns of a list of names, each terminated by NUL. The list may be empty.
Status AddColumns(RequestContext& ccx, const VisibleTable& visible, TextView names,
                  std::vector<const qjVar*>& columns);
inline Status AddColumns(RequestContext& ccx, TextView names, std::vector<const qjVar*>& columns) {
  return AddColumns(ccx, ccx.visible, names, columns);
}
// The same for a list that must not be empty.
Status FindColumns(RequestContext& ccx, TextView names, std::vector<const qjVar*>& columns);

// In the order of the table.
std::vector<const qjVar*> AllColumns(const VisibleTable& visible);
std::vector<const qjVar*> NumericColumns(const VisibleTable& visible);  // without class columns
inline std::vector<const qjVar*> AllColumns(const RequestContext& ccx) { return AllColumns(ccx.visible); }
inline std::vector<const qjVar*> NumericColumns(const RequestContext& ccx) {
  return NumericColumns(ccx.visible);
}
// All columns, for a request that names none. The request log shows them as if they had been named.
std::vector<const qjVar*> UseAllColumns(RequestContext& ccx);

// Class columns. Tables that have some accept neither further rows nor new values.
std::vector<const qjVar*> ColumnsWithLevels(const VisibleTable& visible);
bool HasLevels(const ServerTable& table);

// Where a row stores the values of a column.
ValueLocation PlaceOf(const qjVar& column);
std::vector<ValueLocation> PlacesOf(const std::vector<const qjVar*>& columns);

// Reads a list of names from the client, each terminated by NUL, and finds their columns. Collective.
Status ReadColumnNames(RequestContext& ccx, std::int32_t characters, std::vector<const qjVar*>& columns);
// The same for numeric columns; without characters: all of them except class columns.
Status ReadNumericColumns(RequestContext& ccx, std::int32_t characters, std::vector<const qjVar*>& columns);

// A column in the format in which the request wants to see it.
struct FormattedColumn {
  const qjVar* column;
  FormatRecord format;
};

// Combines columns with a list of formats such as COMMA10.2. The list may be shorter or have empty entries:
// those columns have no format, or their own if `force` is set. Text columns always have a format.
std::vector<FormattedColumn> FormatColumns(const std::vector<const qjVar*>& columns, TextView formats,
                                           bool force);

// The same with both lists read from the client. Collective.
Status ReadFormattedColumns(RequestContext& ccx, std::int32_t characters, std::int32_t formatCharacters,
                            bool force, std::vector<FormattedColumn>& columns);

// Collation of the table's texts by the rules of the client's locale; null if the client wants them ordered
// by their bytes.
std::unique_ptr<const Collator> TextOrder(const RequestContext& ccx, const VisibleTable& visible);
inline std::unique_ptr<const Collator> TextOrder(const RequestContext& ccx) {
  return TextOrder(ccx, ccx.visible);
}

// Loads a format, which may be user-defined. Sets the width of `column` to that of a field in bytes, which
// for texts differs from the number of characters in the format. Failures are journaled.
Status LoadFormat(RequestContext& ccx, const VisibleTable& visible, FormattedColumn& column,
                  std::shared_ptr<const Format>& format);

// Catalogs of user-defined formats. The catalog of a request replaces the first one of the table.
std::vector<TextView> FormatCatalogs(const ServerTable& table);
std::vector<TextView> FormatCatalogs(const RequestContext& ccx, const ServerTable& table);
inline std::vector<TextView> FormatCatalogs(const RequestContext& ccx) {
  return FormatCatalogs(ccx, *ccx.visible.table);
}

// Restricts `visible` to the rows that the request may see and that `where` selects; an empty text selects
// all. The clause in the request's header is already applied to the request's own table.
// Clauses of our own client convert numbers to texts with all digits. Those that the server stores
// (`isStored`) mean the same to all clients: like row filters, they use at most 12 characters.
Status ChooseRows(RequestContext& ccx, VisibleTable& visible, Text where, bool isStored = false);
// Compiles the clause only; null selects all rows.
Status CompileClause(RequestContext& ccx, const VisibleTable& visible, TextView where,
                     std::shared_ptr<const WhereClause>& clause, bool isStored = false);

}  // namespace zolt
