// Describes the columns that conditions and programs use, and replaces dates in these texts by numbers, as
// the server needs them.
#pragma once

#include <vector>

#include "row_language/mistakes.h"
#include "runtime/time/date_formats.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

KnownColumn DescribeColumn(TextView name, bool isText, std::int64_t length, TextView format, int decimals,
                           TextView label);
std::vector<KnownColumn> DescribeColumns(const qjVarList& columns);  // of a file
// Whether a condition on unknown columns contains a date, or a function of dates such as year().
bool HasDates(TextView clause);
// Replaces dates that meet date columns, such as day > '2015-01-31', by their numbers.
Text WithNumbers(const ParsedText& written);

}  // namespace zolt
