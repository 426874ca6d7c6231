// Clauses that ask for values, where a program would take longer.
#pragma once

#include <memory>
#include <vector>

#include "host/api/where.h"

namespace zolt {

enum class ValuesIn { AllColumns, AnyColumn };

// Of the rows that `clause` selects those that have values in these columns: numbers that aren't missing,
// texts that aren't blank. Without a clause all rows are looked at.
std::shared_ptr<const WhereClause> WithValues(std::shared_ptr<const WhereClause> clause,
                                              std::vector<WhereColumn> columns, ValuesIn wanted);

}  // namespace zolt
