// What programs for columns of a table have in common, whatever they work out.
#pragma once

#include <string>

#include "request/columns.h"
#include "results/program_options.h"
#include "results/program_text.h"

namespace zolt {

std::string NameInProgram(TextView name);  // quoted where it has to be
// The same in a program with names of its own, from which quotes tell those of columns.
std::string ColumnInProgram(TextView name);
std::string CommentName(TextView name);  // that can't end the comment
std::string QuoteInProgram(TextView value);

// BEST12. for numbers without a format of their own.
std::string FormatInProgram(const FormattedColumn& column);

// Assigns the formatted value of a column. In programs for new rows `skip` is what happens to a text that is
// longer than any in the table of the model, unless a narrower format cuts them all.
void AddFormattedValue(ProgramText& text, const FormattedColumn& column, const std::string& name,
                       const std::string& target, const ProgramOptions& options, const std::string& skip);
// The length that a text has in the program, where rows may have another encoding.
std::string LengthInProgram(const RequestContext& ccx, std::size_t bytes, const ProgramOptions& options);

// Who has written the program, and when.
void AddOrigin(const RequestContext& ccx, ProgramText& text);

// A table that has the columns itself couldn't be scored with a program that works them out, so they are left
// to programs that need some.
void AddComputedColumns(const RequestContext& ccx, ProgramText& text);

// Behind them: what the program calls its own must differ from all columns.
void KeepColumnNames(const RequestContext& ccx, ProgramText& text);

}  // namespace zolt
