// WHERE clauses: which rows does a text such as `age > 17 and sex = 'F'` select?
//
// A clause is compiled once for all threads; each thread evaluates it with a program of its own.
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

// Where a row keeps the value of a column: `offset` bytes from the beginning of the row, or of the row's
// computed values. Numbers are doubles at any address, texts are padded with blanks to `length` bytes.
struct ValuePlace {
  bool isText;  // always told: texts have copies of another form than numbers
  bool isComputed = false;
  std::int64_t offset = 0;
  std::int32_t length = 8;
};

// Knows where columns of a batch lie beside its rows, one value right behind the other.
class ColumnsBeside {
 public:
  virtual ~ColumnsBeside() = default;
  // That of the first row; null for columns that are in the rows only.
  virtual const char* Find(const ValuePlace& column) = 0;
  // From that of the first row on.
  virtual ValueRanks FindRanks(const ValuePlace& column) = 0;
};

// The values of a column in rows that lie one after another: `first`, first + step, ...
struct ColumnValues {
  const char* first;
  std::size_t step;
  const char* Of(std::size_t row) const { return first + row * step; }
};

// Rows that lie one after another, and their computed values, which do the same elsewhere.
struct RowBatch {
  const char* first = nullptr;
  std::size_t rowLength = 0;
  std::size_t count = 0;
  const char* computed = nullptr;
  std::size_t computedLength = 0;  // bytes of computed values a row
  ColumnsBeside* beside = nullptr;

  // From wherever they are read fastest.
  ColumnValues Values(const ValuePlace& column) const {
    if (column.isComputed) return {computed + column.offset, computedLength};
    const char* const dense = beside ? beside->Find(column) : nullptr;
    if (dense) return {dense, static_cast<std::size_t>(column.length)};
    return {first + column.offset, rowLength};
  }
};

// Serves one thread. Long work calls CheckInterruption, which may throw. Evaluation neither allocates nor
// locks, so a fault may leave it at any point.
class WhereProgram {
 public:
  static constexpr std::size_t kMaxRows = 1024;

  virtual ~WhereProgram() = default;
  virtual bool Evaluate(const char* row, const char* computed = nullptr) = 0;
  // The places in the batch, from 0 on and ascending, of the rows that the clause selects. The batch has at
  // most kMaxRows rows. The answer is good until the next call.
  virtual std::span<const std::uint16_t> Select(const RowBatch& batch) = 0;
};

class WhereClause {
 public:
  virtual ~WhereClause() = default;
  // The program may outlive the clause.
  virtual std::unique_ptr<WhereProgram> CreateProgram() const = 0;
};

// Asked once for each name in the text, whatever its case. Nothing refuses the name.
using WhereResolver = std::function<std::optional<ValuePlace>(TextView name)>;

// A condition for rows: one expression, with names and formats that mean nothing in another text.
struct WhereText {
  TextView text;
  WhereResolver resolver;
  std::span<const TextView> formatCatalogs{};  // what `put` knows beside the built-in formats
};

struct WhereOptions {
  const Transcoder* encoding = nullptr;  // of the rows' texts
  QJJournal* journal = nullptr;          // is told where and why a text doesn't compile
};

// Selects the rows that all texts select.
// Fails with ZOLT_E_WHERE_INVALID, or with QJ_E_WHERE_UNKNOWN_NAME for an unknown column or function.
Status CompileWhere(const std::vector<WhereText>& texts, const WhereOptions& options,
                    std::shared_ptr<const WhereClause>& clause);

}  // namespace zolt
