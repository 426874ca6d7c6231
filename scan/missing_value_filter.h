// WHERE clauses that test whether values are missing; faster than a compiled program.
#pragma once

#include <memory>
#include <vector>

#include "row_language/where.h"

namespace zolt {

// Whether a row has a value in a column: a number that isn't missing, or a text that isn't blank.
bool HasValue(const ValueLocation& column, const char* row, const char* computed);

enum class ValuesIn { AllColumns, AnyColumn };

// Selects the rows of `clause` that have values in these columns. Without a clause it tests all rows.
std::shared_ptr<const WhereClause> WithoutMissing(std::shared_ptr<const WhereClause> clause,
                                                  std::vector<ValueLocation> columns, ValuesIn wanted);

}  // namespace zolt
