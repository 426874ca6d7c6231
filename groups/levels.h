// Dictionary encoding of a key column: numbers its levels. Values with the same formatted text form one
// level.
#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "groups/axis.h"
#include "groups/text_keys.h"
#include "host/api/formats.h"
#include "numeric/statistics/binning.h"
#include "runtime/util/numbering.h"
#include "scan/row_reader.h"

namespace zolt {

// Bins with labels such as "(0, 2.5]", in which all edges have the width of the longest one.
struct LabelledBins : Bins {
  LabelledBins(const Bins& bins);

  std::size_t LabelWidth() const { return 2 * edgeWidth + 4; }
  void Write(double bin, std::span<char> label) const;  // missing values have a label, too

  std::size_t edgeWidth = 0;
};

// A key column of a grouping.
struct KeyColumn {
  ValueLocation place;
  std::shared_ptr<const Format> format{};  // null: default text for numbers, unchanged texts
  std::size_t width = 12;                  // of the formatted value, in bytes
  Digits digits = Digits::AsFit;           // for unformatted numbers
  bool keepsMissing = false;               // else rows with a missing value belong to no group
  std::optional<LabelledBins> bins{};      // groups numbers by bins
  std::shared_ptr<const Axis> axis{};      // groups numbers by steps, whose labels are formatted
  bool byValue = false;                    // distinguishes levels by value; numbers have no text
  // Numbers outside this range belong to no bin.
  double lowest = -std::numeric_limits<double>::infinity();
  double highest = std::numeric_limits<double>::infinity();

  std::size_t RawLength() const {
    return place.isText ? static_cast<std::size_t>(place.length) : sizeof(double);
  }
  bool IsDivided() const { return bins || axis; }
  // The value that represents a bin or step, given its number.
  double Label(double number) const {
    if (axis) return axis->Label(number);
    return IsMissing(number) ? number : bins->Anchor(static_cast<std::int64_t>(number));
  }
  // The formatted text of a number, such as the label of a step.
  std::string TextOf(double number) const {
    std::string text(width, ' ');
    format ? format->Write(number, text) : NumberToText(number, text, digits);
    return text;
  }
  // Formats a value in its stored form.
  void Write(const char* value, std::span<char> text) const;
  // The number that the text of a value represents, for columns whose texts stand for the numbers themselves.
  double Shown(double value) const { return IsShownWhole(value) ? value : ReadBack(value); }
  bool IsShownWhole(double value) const {
    constexpr double kLarge[] = {0,   1,   1e1,  1e2,  1e3,  1e4,  1e5,  1e6, 1e7,
                                 1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};  // indexed by width
    return std::abs(value) < kLarge[std::min(width, std::size(kLarge) - 1)] &&
           static_cast<double>(static_cast<std::int64_t>(value)) == value;
  }
  // The number that the formatted text contains.
  double ReadBack(double value) const;
  // The number of characters of the text that determine the number.
  int ExactWidth() const { return static_cast<int>(std::min<std::size_t>(width, 32)); }
  // Whether texts represent the numbers themselves, as precisely as their width allows.
  bool ShowsNumbers() const { return !place.isText && !format && !byValue && !IsDivided(); }
  // Whether the formatted text begins with the stored value.
  bool ShowsRaw() const { return byValue || (place.isText && !format && width >= RawLength()); }
  // Whether level texts are stored in their actual length, without trailing blanks, instead of the column
  // width.
  bool KeepsLengths() const {
    constexpr std::size_t kShort = 64;  // in bytes; fixed-width values are found faster
    return byValue && place.isText && RawLength() > kShort;
  }
  // Whether several values may have the same text.
  bool HidesValue() const { return !ShowsRaw() && !IsDivided(); }
  // Compares values in their stored form.
  bool IsLess(const char* a, const char* b) const;
};

// Sort order of the levels of a column. Missing values come first; bins are sorted by their number.
struct LevelOrder {
  bool byValue = false;  // else by text
  bool isDescending = false;
  const Collator* collator = nullptr;  // for texts; null compares bytes

  bool operator==(const LevelOrder&) const = default;
};

// Combines the hashes of the key columns, in their order.
inline std::uint64_t JoinHashes(std::uint64_t before, std::uint64_t ofColumn) {
  constexpr std::uint64_t kFactor = 0x9E3779B97F4A7C15;
  return Numbering::Mix(before ^ ofColumn, kFactor);
}

// Numbers the levels in the order of their first occurrence. A value is formatted only when it first occurs.
class Levels {
 public:
  explicit Levels(const KeyColumn& column);
  const KeyColumn& Key() const { return column; }

  // Finds or adds the levels of some rows: kNone for a missing value.
  void Find(const SelectedRows& rows, std::uint32_t* levels);
  // The same with level numbers assigned by the caller: if texts represent the values, `numberOf` returns the
  // number of a text. Must always be called with the same function.
  using NumberOfText = std::function<std::uint32_t(std::string_view text)>;
  void Find(const SelectedRows& rows, const NumberOfText& numberOf, std::uint32_t* numbers) {
    numberOfText = &numberOf;
    Find(rows, numbers);
  }
  // Marks rows without a level. Doesn't add the values of the other rows.
  void FindMissing(const SelectedRows& rows, bool* areMissing);
  // For levels distinguished by value: copies the values to a buffer, one every `stride` bytes, for a later
  // FindCopied. Marks rows with a missing value.
  void Copy(const SelectedRows& rows, char* target, std::size_t stride, bool* areMissing) const;
  // The same with a destination for each value.
  void Copy(const SelectedRows& rows, char* const* places) const;
  // Adds the values to the hashes of the rows. Marks rows with a missing value.
  void AddToHashes(const SelectedRows& rows, std::uint64_t* hashes, bool* areMissing) const;
  // Finds or adds the levels of values that Copy has written.
  void FindCopied(const char* values, std::size_t stride, std::size_t count, std::uint32_t* levels);

  // Finds or adds the same level here.
  std::uint32_t Take(const Levels& other, std::uint32_t level) {
    if (longTexts) return longTexts->FindOrAdd({other.Raw(level)});
    return Add(IdentityOf(other, level).data(), other.Raw(level).data());
  }
  // The identity of a level of `other` in this object, such as its text if `other` stores only values. Valid
  // until the next call.
  std::string_view IdentityOf(const Levels& other, std::uint32_t level) {
    if (column.byValue || !other.column.byValue) return other.Identity(level);
    Write(other.Raw(level).data());
    return text;
  }
  // Copies all levels of `values`, which are distinguished by value, into an empty object. Returns false if a
  // level isn't exactly the number that its text represents, so that other levels may have the same text.
  bool TakeExact(const Levels& values);
  // Whether each level is exactly the number that its text represents, so that no other value has the same
  // text.
  bool AreExact() const { return areExact || Size() == 0; }
  // Updates the smallest value of an existing level with another value that may have the same text.
  void AddRaw(std::uint32_t level, const char* raw) {
    if (column.ShowsRaw()) return;
    char* const smallest = &raws[level * rawLength];
    areExact = areExact && std::memcmp(raw, smallest, rawLength) == 0;
    if (column.IsLess(raw, smallest)) std::memcpy(smallest, raw, rawLength);
  }
  std::uint32_t Add(const char* identity, const char* raw);
  // Appends the level of a value with a unique text for reading only; it can't be looked up.
  void List(const char* raw);
  void Reserve(std::size_t count);
  void Expect(std::size_t count);  // the same for levels that will be looked up
  // Looks up all levels of another object: kNone for unknown ones. Both must distinguish them by value.
  void FindAll(const Levels& other, std::uint32_t* levels) const;
  // Returns kNone if there is none.
  std::uint32_t Find(std::string_view identity) const {
    return longTexts ? longTexts->Find({TrimRight(identity)}) : identities.Find(identity);
  }

  void FreeIndex() { longTexts ? longTexts->FreeIndex() : identities.FreeIndex(); }  // see Numbering

  // Serialization for other processes. Load removes the level from the front of `bytes`; it returns kNone if
  // there is none.
  void Save(std::uint32_t level, std::vector<std::byte>& bytes) const;
  std::uint32_t Load(std::span<const std::byte>& bytes);

  // For MergeObjects.
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);

  std::size_t Size() const { return longTexts ? longTexts->Size() : identities.Size(); }
  std::size_t Width() const { return textWidth; }  // of the texts
  // Steps of an axis have no text here, as there may be many; KeyColumn formats them.
  std::string_view Text(std::uint32_t level) const {
    if (longTexts) return (*longTexts)[level].text;
    return column.bins ? std::string_view(labels).substr(level * textWidth, textWidth) : identities[level];
  }
  // The smallest value with this text in its stored form; the number of a bin or step, as a double.
  std::string_view Raw(std::uint32_t level) const {
    if (longTexts) return (*longTexts)[level].text;
    if (column.ShowsRaw()) return identities[level].substr(0, rawLength);
    return {&raws[level * rawLength], rawLength};
  }
  double Number(std::uint32_t level) const;
  // Direct access to the values and texts of many levels. Not for bins, steps or texts of variable length.
  struct Arrays {
    const char *values = nullptr, *texts = nullptr;
    std::size_t valueStride = 0, textStride = 0;
  };
  Arrays AsArrays() const {
    const std::size_t stride = identities[0].size();
    return {Raw(0).data(), Text(0).data(), column.ShowsRaw() ? stride : rawLength, stride};
  }
  bool IsMissingLevel(std::uint32_t level) const {
    return longTexts ? Raw(level).empty() : IsMissingValue(Raw(level).data());
  }
  // Whether levels are sorted numerically; `byValue` requests an order by value instead of by text.
  bool IsByNumber(bool byValue) const { return column.IsDivided() || (byValue && !column.place.isText); }

  // Whether levels are distinguished by value instead of by text.
  bool AreValues() const { return column.ShowsRaw(); }
  // Whether Copy is supported.
  bool CanCopy() const { return AreValues() && !longTexts; }

  // The bytes that identify a level: its text, or the number of its bin or step, as several of these may have
  // the same label.
  std::string_view Identity(std::uint32_t level) const {
    if (longTexts) return (*longTexts)[level].text;
    return identities[level].substr(0, identities.Length());
  }
  // Adds the identity of a level to a hash. A number that its text represents exactly has the hash of the
  // value.
  std::uint64_t AddToHash(std::string_view identity, std::uint64_t hash) const;
  std::size_t IdentityLength() const { return identities.Length(); }
  std::size_t RawLength() const { return rawLength; }

 private:
  auto ValuesOf(const SelectedRows& rows) const;  // a function of the row index
  std::uint32_t AddValue(const char* value);
  bool IsMissingValue(const char* value) const;
  void Write(const char* value);
  void FindCodes(const SelectedRows& rows, const ColumnCodes& codes, std::uint32_t* levels);
  void FindNew(const SelectedRows& rows, std::uint32_t* levels);
  void FindHashed(const SelectedRows& rows, std::uint32_t* levels);
  // A lookup table for days and other integers avoids hashing. Returns false if there are other values.
  bool FindIntegers(const SelectedRows& rows, std::uint32_t* levels);
  void FindBins(const SelectedRows& rows, std::uint32_t* levels);
  void FindLong(const SelectedRows& rows, std::uint32_t* levels);
  // For levels distinguished by value.
  void FindTexts(const SelectedRows& rows, std::uint32_t* levels);
  void FindNumbers(const SelectedRows& rows, std::uint32_t* levels);
  // Calls use(valueAt, length, isMissing): functions that return the address of a row's value and whether a
  // value is missing, and the length of the values.
  template <typename Use>
  void WithValues(const SelectedRows& rows, Use use) const;
  template <typename ValueAt>
  void FindValues(std::size_t count, ValueAt valueAt, std::uint32_t* levels);

  KeyColumn column;
  std::size_t rawLength;
  std::size_t textWidth;
  std::string text;  // of the last new value; allocated when needed
  Numbering identities;
  std::optional<TextKeys> longTexts;  // replaces `identities`
  AreaVector<char> raws;              // one per level, unless texts begin with the values
  bool areExact = false;
  std::string labels;  // of bins, concatenated

  Numbering known;          // recent values with their levels; cleared when it becomes too large
  bool hasMissing = false;  // in `known`
  const NumberOfText* numberOfText = nullptr;  // set if the caller assigns level numbers

  bool areIntegers = true;                // whether all values of an axis have been small integers so far
  std::vector<std::uint32_t> ofIntegers;  // levels by integer value

  struct {
    std::uint64_t column = 0;  // whose codes these levels belong to
    std::vector<std::uint32_t> levels{};
  } ofCodes;
};

}  // namespace zolt
