// Compiles programs in the row language for a request: formulas of computed columns, of tables and of single
// requests, and programs that change rows, create rows or compute an objective function.
#pragma once

#include <vector>

#include "request/request.h"
#include "tables/columns/computed.h"
#include "tables/columns/row_layout.h"
#include "tables/columns/row_map.h"

namespace zolt {

// Unit of a column's numbers, such as dates. `column` must outlive the program.
ProgramUnit UnitOf(const qjVar& column);

// Replaces the computed columns of a table that other requests can't see yet. Formulas can use the stored
// columns and each other, and nothing else.
Status compileFormulas(RequestContext& ccx, ServerTable& table, std::vector<Formula> formulas);

// Adds computed columns for this request only. The formula can use all columns that the request may see.
Status AddTemporaryColumns(RequestContext& ccx, Formula formula);
// The same with columns that another request has compiled for the same table.
void UseTemporaryColumns(RequestContext& ccx, std::shared_ptr<const ComputedColumns> brought);
// Adds computed columns to a table that the request has made.
Status AddTemporaryColumns(RequestContext& ccx, VisibleTable& visible, Formula formula);

// Compiles a program that updates stored columns of the request's table in place. Its first area is the row,
// its second one holds the values of computed columns. It can use all columns that the request may see.
Status CompileUpdate(RequestContext& ccx, TextView program, bool marksNoResult,
                     std::unique_ptr<ProgramCompiler>& made);

// A program that creates new rows from the rows of the request's table.
struct DeriveOptions {
  // When a table that is derived from a partitioned one gets the same partitions: never, if the program reads
  // the position of a row in its partition, or always.
  enum class Partitions { None, WhenRead, Always };

  TextView program;
  // Variables of the program that become columns; none: all variables that it assigns.
  std::vector<Text> variables{};
  std::vector<Text> columns{};  // columns of the table that are copied
  Partitions partitions = Partitions::None;
  std::vector<LinkedTable> linked{};  // tables in which the program looks up values
};

// The compiled program. Its third area is the new row, after the two of an update program; it sets only the
// columns that aren't copied.
struct DeriveProgram {
  std::unique_ptr<ProgramCompiler> program;
  RowLayout layout;
  std::vector<RowMap::Move> copies;
  // Otherwise variables that the program doesn't set keep their value from the previous row.
  bool clearsRows = false;
  bool readsPartitions = false;  // uses the position of a row in its partition
  bool isPartitioned = false;    // the new table has the partitions of the old one
};

Status CompileDerive(RequestContext& ccx, const DeriveOptions& options, DeriveProgram& made);

// An objective function to be maximized: the sum over all rows of what a program assigns to `_objfnc_`. Its
// parameters are the variables that the program doesn't assign.
struct ObjectiveOptions {
  TextView program;
  std::vector<Text> parameters{};  // none: all of them
  bool hasDerivatives = true;
};

// The compiled objective function. Its third area holds the parameters, the fourth one the results: the
// objective and those derivatives that change from row to row.
struct ObjectiveProgram {
  // A derivative of the objective: a result of the program, or a constant.
  struct Derivative {
    std::size_t place;  // index among the results; 0: constant
    double value;       // of a constant derivative
  };

  std::unique_ptr<ProgramCompiler> program;
  std::vector<ProgramSymbol*> parameters;
  std::vector<Derivative> gradient, hessian;  // lower triangle for the Hessian matrix
  std::size_t results = 1;
  bool readsPartitions = false;  // uses the position of a row in its partition
};

Status CompileObjective(RequestContext& ccx, const ObjectiveOptions& options, ObjectiveProgram& made);

}  // namespace zolt
