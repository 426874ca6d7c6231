// The values of a column as accumulators see them: numbers unchanged, texts as codes of a dictionary.
#pragma once

#include "engines/aggregates/aggregates.h"
#include "groups/serialization.h"
#include "host/api/language.h"
#include "runtime/util/number_order.h"
#include "scan/missing_value_filter.h"

namespace zolt {

class ValueCodes {
 public:
  explicit ValueCodes(std::shared_ptr<const AggregatedColumn> itsColumn) : column(std::move(itsColumn)) {
    if (column->isText) texts.emplace(column->column);
  }
  ValueCodes Fresh() const { return ValueCodes(column); }
  const AggregatedColumn& Column() const { return *column; }

  // The values of a batch of rows.
  struct Batch {
    double values[SelectedRows::kMost];
    bool isMissing[SelectedRows::kMost];
    bool isInRange[SelectedRows::kMost];
  };
  void Read(const SelectedRows& rows, Batch& batch) {
    texts ? ReadTexts(rows, batch.values) : rows.Gather(column->column.place, batch.values);
    const bool hasBounds = column->HasBounds();
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      batch.isMissing[i] =
          texts ? !HasValue(column->column.place, rows.Row(i), rows.Computed(i)) : IsMissing(batch.values[i]);
      batch.isInRange[i] = !hasBounds || IsInRange(batch.values[i]);
    }
  }

  bool IsInRange(double value) const {
    const AggregatedColumn& its = *column;
    const bool hasLowest = its.isText ? !its.lowestText.empty() : !IsMissing(its.lowest);
    const bool hasHighest = its.isText ? !its.highestText.empty() : !IsMissing(its.highest);
    if (!its.isText && (hasLowest || hasHighest) && IsMissing(value)) return false;
    return (!hasLowest || Compare(value, its.lowest, its.lowestText) >= 0) &&
           (!hasHighest || Compare(value, its.highest, its.highestText) <= 0);
  }

  int Compare(double a, double b) const {
    if (!texts || IsMissing(a) || IsMissing(b)) return CompareDoubleFuzzy(a, b);
    return CompareBytes(TextOf(a), TextOf(b));
  }
  // Compares only as many bytes as `text` has.
  int Compare(double value, double number, std::string_view text) const {
    return texts ? CompareBytes(TextOf(value).substr(0, text.size()), text.substr(0, column->column.width))
                 : CompareDoubleFuzzy(value, number);
  }
  bool IsBlank(double value) const { return texts && TrimRight(TextOf(value)).empty(); }

  std::string_view TextOf(double value) const {
    return !texts || IsMissing(value) ? std::string_view() : texts->Text(static_cast<std::uint32_t>(value));
  }

  // Whether both have the same codes.
  bool HasSame(const ValueCodes& other) const { return !texts || &other == this; }
  // Converts a value of `other` to the code that it has here.
  double Take(const ValueCodes& other, double value) {
    if (HasSame(other) || IsMissing(value)) return value;
    return texts->Take(*other.texts, static_cast<std::uint32_t>(value));
  }
  void Save(double value, std::vector<std::byte>& bytes) const {
    Append(bytes, value);
    if (!texts || IsMissing(value)) return;
    texts->Save(static_cast<std::uint32_t>(value), bytes);
  }
  void Save(std::span<const double> values, std::vector<std::byte>& bytes) const {
    if (!texts) {
      const auto all = std::as_bytes(values);
      return void(bytes.insert(bytes.end(), all.begin(), all.end()));
    }
    for (const double value : values) Save(value, bytes);
  }
  bool Load(std::span<const std::byte>& bytes, double& value) {
    if (!TakeValue(bytes, value)) return false;
    if (!texts || IsMissing(value)) return true;
    const std::uint32_t level = texts->Load(bytes);
    value = level;
    return level != Numbering::kNone;
  }

 private:
  void ReadTexts(const SelectedRows& rows, double* values) {
    std::uint32_t levels[SelectedRows::kMost];
    texts->Find(rows, levels);
    std::copy_n(levels, rows.Size(), values);
  }

  std::shared_ptr<const AggregatedColumn> column;
  std::optional<Levels> texts;
};

}  // namespace zolt
