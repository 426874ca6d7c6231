// WHERE clauses, which select rows by texts such as `age > 17 and sex = 'F'`.
//
// A clause is compiled once; each thread evaluates it with its own program.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "host/api/kernel.h"
#include "host/api/language.h"
#include "host/api/status.h"
#include "host/api/text.h"
#include "host/api/value_ranks.h"

namespace zolt {

// Position of a column's value: `offset` bytes from the beginning of the row, or of the computed values of
// the row. Numbers are doubles and may be unaligned; texts are padded with blanks to `length` bytes.
struct ValueLocation {
  bool isText;  // has no default, because copies of texts and numbers have different formats
  bool isComputed = false;
  std::int64_t offset = 0;
  std::int32_t length = 8;
};

// Provides dense copies of columns for a batch of rows.
class DenseColumnSource {
 public:
  virtual ~DenseColumnSource() = default;
  // The value of the first row; null if there is no copy.
  virtual const char* Find(const ValueLocation& column) = 0;
  // Ranks of the values, starting with the first row.
  virtual ValueRanks FindRanks(const ValueLocation& column) = 0;
};

// The values of a column in consecutive rows: `first`, first + step, ...
struct ColumnValues {
  const char* first;
  std::size_t step;
  const char* Of(std::size_t row) const { return first + row * step; }
};

// Consecutive rows and their computed values, which are stored separately.
struct RowBatch {
  const char* first = nullptr;
  std::size_t rowLength = 0;
  std::size_t count = 0;
  const char* computed = nullptr;
  std::size_t computedLength = 0;  // bytes of computed values per row
  DenseColumnSource* denseColumns = nullptr;

  // Returns the copy that is fastest to read.
  ColumnValues Values(const ValueLocation& column) const {
    if (column.isComputed) return {computed + column.offset, computedLength};
    const char* const dense = denseColumns ? denseColumns->Find(column) : nullptr;
    if (dense) return {dense, static_cast<std::size_t>(column.length)};
    return {first + column.offset, rowLength};
  }
};

// Evaluates a clause in one thread. Long evaluations call CheckInterruption, which may throw. They neither
// allocate memory nor take locks, so a fault can end them at any point.
class WhereProgram {
 public:
  static constexpr std::size_t kMaxRows = 1024;

  virtual ~WhereProgram() = default;
  virtual bool Evaluate(const char* row, const char* computed = nullptr) = 0;
  // Returns the indexes of the selected rows in ascending order, valid until the next call. The batch must
  // not have more than kMaxRows rows.
  virtual std::span<const std::uint16_t> Select(const RowBatch& batch) = 0;
};

// A compiled clause, which all threads share.
class WhereClause {
 public:
  virtual ~WhereClause() = default;
  // The program may outlive the clause.
  virtual std::unique_ptr<WhereProgram> CreateProgram() const = 0;
};

// Called once for each name in the text, ignoring case. Returns nothing for unknown names.
using WhereResolver = std::function<std::optional<ValueLocation>(TextView name)>;

// An expression that selects rows, with its own names and formats.
struct WhereText {
  TextView text;
  WhereResolver resolver;
  std::span<const TextView> formatCatalogs{};  // user-defined formats for `put`
  // Whether numbers become texts with all digits, or blank if missing; otherwise with up to 12 characters.
  bool hasAllDigits = false;
};

struct WhereOptions {
  const Transcoder* encoding = nullptr;  // of the texts in the rows
  QJJournal* journal = nullptr;          // receives errors with their positions
};

// Compiles a clause that selects the rows which satisfy all texts. Fails with ZOLT_E_WHERE_INVALID, or with
// QJ_E_WHERE_UNKNOWN_NAME for unknown columns and functions.
Status CompileWhere(const std::vector<WhereText>& texts, const WhereOptions& options,
                    std::shared_ptr<const WhereClause>& clause);

}  // namespace zolt
