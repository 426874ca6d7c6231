// Common parts of generated programs for columns of a table.
#pragma once

#include <string>

#include "request/columns.h"
#include "score_code/program_options.h"
#include "score_code/program_text.h"

namespace zolt {

std::string NameInProgram(TextView name);  // quoted if necessary
// The same for programs with variables of their own, which are distinguished from columns by quotes.
std::string ColumnInProgram(TextView name);
std::string CommentName(TextView name);  // can't contain the end of a comment
std::string QuoteInProgram(TextView value);

// BEST12. for numbers without a format.
std::string FormatInProgram(const FormattedColumn& column);

// Assigns the formatted value of a column to `target`. In programs for new rows, `skip` is executed if a text
// is longer than any text in the model's table, unless a narrower format truncates all of them.
void AddFormattedValue(ProgramText& text, const FormattedColumn& column, const std::string& name,
                       const std::string& target, const ProgramOptions& options, const std::string& skip);
// The length of a text variable in the program; rows to be scored may have a different encoding.
std::string LengthInProgram(const RequestContext& ccx, std::size_t bytes, const ProgramOptions& options);

// Adds a comment with the server that generated the program and the time.
void AddOrigin(const RequestContext& ccx, ProgramText& text);

// Adds the expressions of the table's computed columns. Only for programs that use such columns, because a
// table that already contains them couldn't be scored otherwise.
void AddComputedColumns(const RequestContext& ccx, ProgramText& text);

// Reserves the names of all columns, so that the program's own variables get different names. Call it after
// AddComputedColumns.
void ReserveColumnNames(const RequestContext& ccx, ProgramText& text);

}  // namespace zolt
