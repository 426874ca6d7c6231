// Row programs: programs in the row language that run once for each row and compute columns, rows of new
// tables, scores or the terms of an objective function.
//
// Order of calls: bind the inputs, add the texts, parse, inspect the symbols, differentiate if necessary,
// bind the outputs, generate the code, create a program for each thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "host/api/calendar.h"
#include "host/api/kernel.h"
#include "host/api/language.h"
#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

// Unit of the numbers in a column, which sums with other numbers preserve. Callers define the meaning of
// `column`.
struct ProgramUnit {
  DateKind kind = DateKind::None;
  const void* column = nullptr;

  friend bool operator==(const ProgramUnit&, const ProgramUnit&) = default;
};

// A variable of a program, or a derivative that was added to it.
struct ProgramSymbol {
  enum Kind : char {
    Declared = ' ',  // not used by any statement
    Variable = 'v',
    Derivative = 'd',          // computed for each row
    ConstantDerivative = 'l',  // `value`, which is the same for all rows
  };

  Text name;
  Kind kind = Declared;
  bool isText = false;
  std::int32_t length = 8;  // maximum length of a text in bytes

  // How the program uses it; valid after parsing.
  bool isRead = false;
  bool isAssigned = false;
  bool isRetained = false;  // keeps its value from row to row
  bool isDropped = false;
  // An automatic variable such as __first_in_partition, which can't be an output or parameter.
  bool isSpecial = false;
  double value = 0;  // for constant derivatives

  bool isInput = false;  // for callers; the compiler doesn't use it
  ProgramUnit unit;      // set by callers for inputs, and by the parser for variables

  // A name that has no value.
  bool IsUnknown() const { return isRead && !isAssigned && !isRetained && !isInput && !isSpecial; }
};

// The symbol that contains the derivative of a function by a variable.
struct DerivativeEntry {
  ProgramSymbol* symbol;
  std::size_t function;  // indexes in the lists passed to Differentiate
  std::size_t variable;
};

// A table in which programs look up rows. The rows must exist as long as programs use them. Texts that can't
// be represented in the encoding of the program begin with kSubstitute.
struct LinkedTable {
  struct Column {
    Text name;
    bool isText;
    std::int64_t offset;
    std::int32_t length;
    ProgramUnit unit{};
  };
  struct Chunk {
    const char* rows;
    std::size_t count;
  };

  Text name;
  std::size_t rowLength;
  std::vector<Column> columns;
  std::vector<Chunk> chunks;
};

class DenseColumnSource;

// The values of an area: their address for the first row, and the distance between rows.
struct ProgramArea {
  char* first;
  std::size_t step;
  // Dense copies of the columns, for read-only areas whose rows form a batch.
  DenseColumnSource* denseColumns = nullptr;
};

// A compiled program with the variables of one thread. Long runs call CheckInterruption, which may throw.
// Except for `put` and `output`, a run neither allocates memory nor takes locks, so a fault can end it at any
// point.
class RowProgram {
 public:
  enum class Result { Normal, Error, Delete };

  virtual ~RowProgram() = default;
  // Resets retained variables to their initial values at the next run. Must be called before each scan and at
  // the beginning of each partition; new programs are already in this state.
  virtual void StartPass() = 0;
  // Saves the values that variables keep from row to row, and restores them in another program of the same
  // compiler.
  virtual std::string SaveState() const = 0;
  virtual void RestoreState(std::string_view saved) = 0;
  // `areas` contains an address for each declared area. Derivatives are computed only on request.
  virtual Result Run(std::span<char* const> areas, bool withDerivatives = false) = 0;
  // Runs the program for several rows, with the same result as single runs but faster. Stops at an error.
  virtual Result RunRows(std::span<const ProgramArea> areas, std::size_t count,
                         bool withDerivatives = false) = 0;
  // Indexes of the rows that the program has deleted, in ascending order.
  virtual std::span<const std::size_t> DeletedRows() const = 0;

  // The value of an unbound variable, before or after a run. The address doesn't change.
  virtual double& Number(const ProgramSymbol& symbol) = 0;
  // The same for a text, without trailing blanks. The text belongs to this object and is valid until the next
  // run.
  virtual std::string_view GetString(const ProgramSymbol& symbol) = 0;
};

// Services that programs can use.
struct ProgramServices {
  QJJournal* journal = nullptr;  // receives the lines of `put`, and warnings
  std::function<bool()> output;  // called for each `output` statement; false ends the run with an error
};

struct CompilerOptions {
  const Transcoder* encoding = nullptr;  // of all texts that the program reads and writes
  QJJournal* journal = nullptr;          // receives compiler errors and warnings with their positions
  // Maximum number of backward jumps in a run, to stop endless loops. Operations on long texts count as
  // several jumps, depending on their duration.
  std::int64_t mostJumps = 100'000'000;
  bool writesRows = true;  // otherwise there is no row to delete, and `delete` ends the program like `return`
  // Whether texts that don't fit their column or undeclared variable are truncated, texts that aren't numbers
  // are missing in numeric columns, and numbers are converted to texts of at most 12 characters, such as "."
  // for missing ones. Otherwise such texts fail, as numbers that don't fit a text always do, and missing
  // numbers become empty texts.
  bool cutsTexts = true;
  // Whether columns get kNoResult where a calculation has no result, and texts a NUL, unless the program
  // replaces them. Otherwise they get a missing value as if the program had written it.
  bool marksNoResult = false;
};

// Compiles the source texts of one program.
class ProgramCompiler {
 public:
  virtual ~ProgramCompiler() = default;

  virtual void AddFormatCatalog(TextView catalog) = 0;
  virtual void AttachLinkedTable(LinkedTable table) = 0;

  // Declares an area of memory. Each run gets the addresses of all areas in the order of their declaration.
  virtual std::size_t DeclareArray() = 0;
  // Bind a name to `offset` in an area: before parsing as an input, afterwards as an output. Return null if
  // the name has another type.
  virtual ProgramSymbol* BindNumeric(std::size_t area, TextView name, std::int64_t offset) = 0;
  virtual ProgramSymbol* BindString(std::size_t area, TextView name, std::int64_t offset,
                                    std::int32_t length) = 0;

  virtual void AddSource(TextView text) = 0;
  // Adds a formula. Several formulas form one program. Each has its own variables, and later formulas can
  // only use its results. If a formula assigns an array element that doesn't exist, it ends and its results
  // are missing. `return` ends only its own formula.
  virtual void AddFormula(TextView text, std::span<const Text> results) = 0;
  virtual Status ParseProgram() = 0;

  // Null if the name is neither bound nor used in the program, or used only inside a formula.
  virtual ProgramSymbol* FindSymbol(TextView name) = 0;
  // Bound names first, then the others in the order of their first occurrence.
  virtual std::vector<ProgramSymbol*> Symbols() = 0;
  virtual bool HasOutputStatement() const = 0;

  // Returns an entry for each pair, ordered by function. Functions are numeric variables or derivatives.
  // Returns nothing if the program can't be differentiated.
  virtual std::optional<std::vector<DerivativeEntry>> Differentiate(
      std::span<ProgramSymbol* const> functions, std::span<ProgramSymbol* const> variables) = 0;
  virtual void BindDerivative(std::size_t area, ProgramSymbol& derivative, std::int64_t offset) = 0;

  virtual Status GenerateCode() = 0;
  // Whether rows must be processed in order, because a run depends on earlier ones or on the caller.
  virtual bool NeedsRowOrder() const = 0;
  // Whether a run may use values that an earlier run has left in variables.
  virtual bool CarriesValues() const = 0;
  // Whether a run only computes values of its row and can't fail.
  virtual bool IsPure() const = 0;
  // Called once per thread. Programs may outlive the compiler, but not the linked tables.
  virtual std::unique_ptr<RowProgram> CreateProgram(ProgramServices services = {}) const = 0;
};

std::unique_ptr<ProgramCompiler> CreateCompiler(const CompilerOptions& options);

// The value of an automatic variable. Null if the program doesn't use it, or has a column of that name.
inline double* FindAutomatic(ProgramCompiler& compiler, RowProgram& program, TextView name) {
  const ProgramSymbol* const symbol = compiler.FindSymbol(name);
  return symbol && symbol->isSpecial && !symbol->isInput ? &program.Number(*symbol) : nullptr;
}

}  // namespace zolt
