// WHERE clauses that test whether values are missing; faster than a compiled program.
#pragma once

#include <memory>
#include <vector>

#include "host/api/where.h"

namespace zolt {

// Whether a row has a value in a column: a number that isn't missing, or a text that isn't blank.
bool HasValue(const ValuePlace& column, const char* row, const char* computed);

enum class ValuesIn { AllColumns, AnyColumn };

// Selects the rows of `clause` that have values in these columns. Without a clause it tests all rows.
std::shared_ptr<const WhereClause> WithValues(std::shared_ptr<const WhereClause> clause,
                                              std::vector<ValuePlace> columns, ValuesIn wanted);

}  // namespace zolt
