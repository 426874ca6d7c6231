// What programs for columns of a table have in common, whatever they work out.
#pragma once

#include <string>

#include "request/columns.h"
#include "results/program_text.h"

namespace zolt {

std::string NameInProgram(TextView name);  // quoted where it has to be
// The same in a program with names of its own, from which quotes tell those of columns.
std::string ColumnInProgram(TextView name);
std::string CommentName(TextView name);  // that can't end the comment
std::string QuoteInProgram(TextView value);

// BEST12. for numbers without a format of their own.
std::string FormatInProgram(const FormattedColumn& column);

// Who has written the program, and when.
void AddOrigin(const RequestContext& ccx, ProgramText& text);

// A table that has the columns itself couldn't be scored with a program that works them out, so they are left
// to programs that need some.
void AddComputedColumns(const RequestContext& ccx, ProgramText& text);

// Behind them: what the program calls its own must differ from all columns.
void KeepColumnNames(const RequestContext& ccx, ProgramText& text);

}  // namespace zolt
