/*
 * Narrows the rows of an optional WHERE clause to those with values in all, or in at least one, of
 * some columns. WithoutMissing wraps the clause in a filter, whose CreateProgram also creates the
 * clause's own program. That program runs first, and only the rows it keeps are tested, one at a
 * time in Evaluate or by batch in Select, with the same rule for both.
 */
#include "scan/missing_value_filter.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>
#include <utility>

#include "host/api/missing.h"

namespace zolt {
namespace {

bool HasNumber(const char* at) {
  double value;
  // Copying works for any alignment of the value within the row.
  std::memcpy(&value, at, sizeof value);
  return !IsMissing(value);
}

bool HasText(const char* at, std::int32_t length) {
  // Text that consists of blanks counts as missing, as does text of length 0.
  return std::any_of(at, at + length, [](char byte) { return byte != ' '; });
}

// Selects the rows of another clause that have values in some columns.
class NonMissingFilter final : public WhereClause {
 public:
  NonMissingFilter(std::shared_ptr<const WhereClause> itsClause, std::vector<ValueLocation> itsColumns,
                   ValuesIn itsWanted)
      : clause(std::move(itsClause)), columns(std::move(itsColumns)), wanted(itsWanted) {}

  std::unique_ptr<WhereProgram> CreateProgram() const override {
    return std::make_unique<Program>(clause ? clause->CreateProgram() : nullptr, columns, wanted);
  }

 private:
  // Owns the buffers that Select returns spans of, so a result must be used before the next call
  // overwrites it.
  class Program final : public WhereProgram {
   public:
    Program(std::unique_ptr<WhereProgram> itsWhere, std::vector<ValueLocation> itsColumns, ValuesIn itsWanted)
        : where(std::move(itsWhere)), columns(std::move(itsColumns)), wanted(itsWanted) {
      std::iota(all.begin(), all.end(), std::uint16_t{0});
    }

    bool Evaluate(const char* row, const char* computed) override {
      if (where && !where->Evaluate(row, computed)) return false;
      const auto hasValue = [&](const ValueLocation& column) { return HasValue(column, row, computed); };
      // Without columns, AllColumns accepts each row and the other choice none; Select gets the
      // same from its initial value of `passes`.
      return wanted == ValuesIn::AllColumns ? std::ranges::all_of(columns, hasValue)
                                            : std::ranges::any_of(columns, hasValue);
    }

    std::span<const std::uint16_t> Select(const RowBatch& batch) override {
      const std::span<const std::uint16_t> rows =
          where ? where->Select(batch) : std::span(all).first(batch.count);
      const bool areAll = wanted == ValuesIn::AllColumns;
      std::fill_n(passes.begin(), rows.size(), areAll);
      for (const ValueLocation& column : columns) {
        const char* const first = (column.isComputed ? batch.computed : batch.first) + column.offset;
        const std::size_t step = column.isComputed ? batch.computedLength : batch.rowLength;
        for (std::size_t i = 0; i < rows.size(); ++i) {
          // `rows` contains positions in the batch, whereas `passes` is indexed by position in
          // `rows`.
          const char* const at = first + rows[i] * step;
          const bool isPresent = column.isText ? HasText(at, column.length) : HasNumber(at);
          passes[i] = areAll ? passes[i] & isPresent : passes[i] | isPresent;
        }
      }
      // Spares the copy if no row failed.
      if (!std::memchr(passes.data(), false, rows.size())) return rows;
      std::size_t count = 0;
      for (std::size_t i = 0; i < rows.size(); ++i) {
        // Writes each row but advances only past those that pass: rows 2, 5, 9 with flags 1, 0, 1
        // leave 2, 9, because 9 overwrites 5.
        places[count] = rows[i];
        count += passes[i];
      }
      return std::span(places).first(count);
    }

   private:
    const std::unique_ptr<WhereProgram> where;
    const std::vector<ValueLocation> columns;
    const ValuesIn wanted;
    std::array<std::uint16_t, kMaxRows> all, places;
    std::array<bool, kMaxRows> passes;
  };

  const std::shared_ptr<const WhereClause> clause;
  const std::vector<ValueLocation> columns;
  const ValuesIn wanted;
};

}  // namespace

bool HasValue(const ValueLocation& column, const char* row, const char* computed) {
  const char* const at = (column.isComputed ? computed : row) + column.offset;
  return column.isText ? HasText(at, column.length) : HasNumber(at);
}

// A null `clause` stands for one that selects every row.
std::shared_ptr<const WhereClause> WithoutMissing(std::shared_ptr<const WhereClause> clause,
                                                  std::vector<ValueLocation> columns, ValuesIn wanted) {
  return std::make_shared<NonMissingFilter>(std::move(clause), std::move(columns), wanted);
}

}  // namespace zolt
