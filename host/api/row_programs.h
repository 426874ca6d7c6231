// Row programs: texts in the row language that run once for every row and work out columns, rows of new
// tables, scores or the terms of an objective function.
//
// The order of calls: bind the inputs, add the texts, parse, look at the symbols, differentiate if need be,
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

#include "host/api/kernel.h"
#include "host/api/language.h"
#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

// What the numbers of a column count, such as days, which sums with other numbers keep. Callers number the
// kinds, and know the column.
struct ProgramUnit {
  int kind = 0;  // 0: none
  const void* column = nullptr;

  friend bool operator==(const ProgramUnit&, const ProgramUnit&) = default;
};

struct ProgramSymbol {
  enum Kind : char {
    Declared = ' ',  // no statement uses it
    Variable = 'v',
    Derivative = 'd',          // worked out for each row
    ConstantDerivative = 'l',  // `value`, the same for all rows
  };

  Text name;
  Kind kind = Declared;
  bool isText = false;
  std::int32_t length = 8;  // bytes of a text at most

  // What the program does with it. Final when the program has been parsed.
  bool isRead = false;
  bool isAssigned = false;
  bool isRetained = false;  // keeps its value from row to row
  bool isDropped = false;
  bool isSpecial = false;  // an automatic variable such as __first_in_partition, never output or parameter
  double value = 0;        // of a constant derivative

  bool isInput = false;  // a mark for callers, which the compiler neither sets nor reads
  ProgramUnit unit;      // callers give inputs theirs; that of a variable is known after parsing

  // A name that nobody gives a value.
  bool IsUnknown() const { return isRead && !isAssigned && !isRetained && !isInput && !isSpecial; }
};

struct DerivativeEntry {
  ProgramSymbol* symbol;
  std::size_t function;  // places in the lists that were given
  std::size_t variable;
};

// A table whose rows programs look up. Its rows stay where they are while programs use them. Texts that the
// encoding of the program lacks begin with kSubstitute.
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

class ColumnsBeside;

// Where the values of one area lie for the first row, and how far from row to row.
struct ProgramArea {
  char* first;
  std::size_t step;
  ColumnsBeside* beside = nullptr;  // of an area that is only read: its rows are those of a batch
};

// The variables of one thread. Long runs call CheckInterruption, which may throw. Apart from `put` and
// `output`, a run neither allocates nor locks, so a fault may leave it at any point.
class RowProgram {
 public:
  enum class Result { Normal, Error, Delete };

  virtual ~RowProgram() = default;
  // Retained variables take their initial values again at the next run. To be called before each pass over
  // the rows and at the beginning of a partition; a new program is at that point already.
  virtual void StartPass() = 0;
  // What variables keep from row to row, and how another program of the same compiler goes on from there.
  virtual std::string SaveKept() const = 0;
  virtual void GoOn(std::string_view kept) = 0;
  // `areas` holds an address for each declared area. Derivatives are worked out when asked for.
  virtual Result Run(std::span<char* const> areas, bool withDerivatives = false) = 0;
  // The same as a run for each row, only faster. Stops at an error.
  virtual Result RunRows(std::span<const ProgramArea> areas, std::size_t count,
                         bool withDerivatives = false) = 0;
  // The rows that it has deleted, from 0 on and ascending.
  virtual std::span<const std::size_t> DeletedRows() const = 0;

  // The value of a variable that isn't bound, before a run or after it. The address stays.
  virtual double& Number(const ProgramSymbol& symbol) = 0;
  // The same for a text, without trailing blanks: bytes of this object, never of a row, until the next run.
  virtual std::string_view GetString(const ProgramSymbol& symbol) = 0;
};

// What a program may use beside its rows.
struct ProgramServices {
  QJJournal* journal = nullptr;  // lines of `put`, and warnings
  std::function<bool()> output;  // for each `output` statement; false ends the run with an error
};

struct CompilerOptions {
  const Transcoder* encoding = nullptr;  // of all texts that the program sees
  QJJournal* journal = nullptr;  // where and why a text doesn't compile; warnings have their own level
  // Backwards in one run: more is taken for an endless loop. Work on long texts counts as so many jumps as it
  // takes time.
  std::int64_t mostJumps = 100'000'000;
  bool writesRows = true;  // else there is none to delete, and `delete` ends its text as `return` does
  // A text that is too long for its column or for an undeclared variable is cut. Otherwise it ends the run
  // with an error, as a number that is too long for a text does in any case.
  bool cutsTexts = true;
};

class ProgramCompiler {
 public:
  virtual ~ProgramCompiler() = default;

  virtual void AddFormatCatalog(TextView catalog) = 0;
  virtual void AttachLinkedTable(LinkedTable table) = 0;

  // Declares an area of memory whose address is given to each run, in this order.
  virtual std::size_t DeclareArray() = 0;
  // Bind a name to `offset` in an area: before parsing as an input, afterwards as an output. Null when the
  // name has another type.
  virtual ProgramSymbol* BindNumeric(std::size_t area, TextView name, std::int64_t offset) = 0;
  virtual ProgramSymbol* BindString(std::size_t area, TextView name, std::int64_t offset,
                                    std::int32_t length) = 0;

  virtual void AddSource(TextView text) = 0;
  // Several of these form one program. Each has variables of its own: the next ones see its results, and
  // nobody sees more. Where one assigns an element that its array doesn't have, it ends without results: they
  // are missing. `return` ends only the one that holds it.
  virtual void AddFormula(TextView text, std::span<const Text> results) = 0;
  virtual Status ParseProgram() = 0;

  // Null when the name is neither bound nor in the program, or only a formula knows it.
  virtual ProgramSymbol* FindSymbol(TextView name) = 0;
  // Bound names first, then the others in the order of their first mention.
  virtual std::vector<ProgramSymbol*> Symbols() = 0;
  virtual bool HasOutputStatement() const = 0;

  // An entry for each pair, functions outermost. Functions are numeric variables or derivatives. Nothing when
  // the program can't be differentiated.
  virtual std::optional<std::vector<DerivativeEntry>> Differentiate(
      std::span<ProgramSymbol* const> functions, std::span<ProgramSymbol* const> variables) = 0;
  virtual void BindDerivative(std::size_t area, ProgramSymbol& derivative, std::int64_t offset) = 0;

  virtual Status GenerateCode() = 0;
  // Whether the rows must be run in their order: a run depends on those before it, or on the caller.
  virtual bool HasOrder() const = 0;
  // Whether a run may read what an earlier one has left in its variables.
  virtual bool CarriesValues() const = 0;
  // Whether a run does nothing but work out values of its row, and can't fail.
  virtual bool IsPlain() const = 0;
  // One for each thread. Programs may outlive the compiler, but not the linked tables.
  virtual std::unique_ptr<RowProgram> CreateProgram(ProgramServices services = {}) const = 0;
};

std::unique_ptr<ProgramCompiler> CreateCompiler(const CompilerOptions& options);

// The value of an automatic variable. Null when the program doesn't mention it, or has a column of that name.
inline double* FindAutomatic(ProgramCompiler& compiler, RowProgram& program, TextView name) {
  const ProgramSymbol* const symbol = compiler.FindSymbol(name);
  return symbol && symbol->isSpecial && !symbol->isInput ? &program.Number(*symbol) : nullptr;
}

}  // namespace zolt
