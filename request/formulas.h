// Compiles the formulas of computed columns: of those that a table keeps, and of those that a request brings
// for itself. Also programs that change rows, make new ones or rate them.
#pragma once

#include <vector>

#include "request/request.h"
#include "tables/columns/computed.h"
#include "tables/columns/row_layout.h"
#include "tables/columns/row_map.h"

namespace zolt {

// Of the numbers of a column that stays as long as the program.
ProgramUnit UnitOf(const qjVar& column);

// Gives a table that nobody sees yet these computed columns in place of the ones it has. Formulas may use the
// stored columns and each other, and nothing else.
Status compileFormulas(RequestContext& ccx, ServerTable& table, std::vector<Formula> formulas);

// The request sees further columns behind those of its table. A formula uses what the request may see.
Status AddTemporaryColumns(RequestContext& ccx, Formula formula);
// The same with those that another request has brought to the same columns.
void SeeTemporaryColumns(RequestContext& ccx, std::shared_ptr<const ComputedColumns> brought);

// A program that gives stored columns of the request's table new values in place: its first area is the row,
// its second one holds the values of computed columns. It uses what the request may use.
Status CompileUpdate(RequestContext& ccx, TextView program, std::unique_ptr<ProgramCompiler>& made);

// New rows that a client wants made of those of the request's table.
struct DeriveQuestion {
  enum class Partitions { None, WhenRead, Kept };  // of the new table, when the old one has them

  TextView program;
  std::vector<Text> variables{};  // of the program, that become columns; none: all that it gives values
  std::vector<Text> columns{};    // of the table, that are carried along
  Partitions partitions = Partitions::None;
  std::vector<LinkedTable> linked{};  // that the program looks up
};

// Its third area is the new row, behind those that an update has too. It fills the columns that don't come
// from the table.
struct DeriveProgram {
  std::unique_ptr<ProgramCompiler> program;
  RowLayout layout;
  std::vector<RowMap::Move> copies;
  bool clearsRows = false;       // else a variable that the program skips has the value of the row before
  bool readsPartitions = false;  // asks which row begins or ends one
  bool isPartitioned = false;    // the new table has the partitions of the old one
};

Status CompileDerive(RequestContext& ccx, const DeriveQuestion& question, DeriveProgram& made);

// A function of rows whose sum a client wants to be as large as it can be: what a program assigns to
// `_objfnc_`. Its parameters are variables that nobody gives a value.
struct ObjectiveQuestion {
  TextView program;
  std::vector<Text> parameters{};  // none: all that there are
  bool hasDerivatives = true;
};

// Its third area holds the parameters. The fourth one is for results: the objective, and those of its
// derivatives that change from row to row.
struct ObjectiveProgram {
  struct Derivative {
    std::size_t place;  // among the results; 0: none
    double value;       // then the same for all rows
  };

  std::unique_ptr<ProgramCompiler> program;
  std::vector<ProgramSymbol*> parameters;
  std::vector<Derivative> gradient, hessian;  // packed
  std::size_t results = 1;
  bool readsPartitions = false;  // asks which row begins or ends one
};

Status CompileObjective(RequestContext& ccx, const ObjectiveQuestion& question, ObjectiveProgram& made);

}  // namespace zolt
