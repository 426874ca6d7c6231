// Compiles the formulas of computed columns: of those that a table keeps, and of those that a request brings
// for itself. Also programs that change rows.
#pragma once

#include <vector>

#include "request/request.h"
#include "tables/columns/computed.h"

namespace zolt {

// Gives a table that nobody sees yet these computed columns in place of the ones it has. Formulas may use the
// stored columns and each other, and nothing else.
Status compileFormulas(RequestContext& ccx, ServerTable& table, std::vector<Formula> formulas);

// The request sees further columns behind those of its table. A formula uses what the request may see.
Status AddTemporaryColumns(RequestContext& ccx, Formula formula);

// A program that gives stored columns of the request's table new values in place: its first area is the row,
// its second one holds the values of computed columns. It uses what the request may use.
Status CompileUpdate(RequestContext& ccx, TextView program, std::unique_ptr<ProgramCompiler>& made);

}  // namespace zolt
