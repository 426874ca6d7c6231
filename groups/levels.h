// What tells groups apart in one column: its levels. Values with the same formatted text are one level.
// Numbers stand for them from then on, which is dictionary encoding.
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

// Intervals with labels such as "(0, 2.5]", in which each edge has as much room as the longest one needs.
struct LabelledBins : Bins {
  LabelledBins(const Bins& bins);

  std::size_t LabelWidth() const { return 2 * edgeWidth + 4; }
  void Write(double bin, std::span<char> label) const;  // a missing value has a label, too

  std::size_t edgeWidth = 0;
};

// A column by which rows are grouped.
struct KeyColumn {
  ValuePlace place;
  std::shared_ptr<const Format> format{};  // null: numbers have their usual text, texts stay as they are
  std::size_t width = 12;                  // of a formatted value, in bytes
  Digits digits = Digits::AsFit;           // of a number without a format
  bool keepsMissing = false;               // otherwise rows without a value belong to no group
  std::optional<LabelledBins> bins{};      // numbers fall into intervals
  std::shared_ptr<const Axis> axis{};      // numbers fall into its steps, whose labels are formatted
  bool byValue = false;                    // values are told apart as they are, and numbers have no text
  // Numbers beyond these belong to no bin.
  double lowest = -std::numeric_limits<double>::infinity();
  double highest = std::numeric_limits<double>::infinity();

  std::size_t RawLength() const {
    return place.isText ? static_cast<std::size_t>(place.length) : sizeof(double);
  }
  bool IsDivided() const { return bins || axis; }
  // What stands for a bin or step with its number.
  double Label(double number) const {
    if (axis) return axis->Label(number);
    return IsMissing(number) ? number : bins->Anchor(static_cast<std::int64_t>(number));
  }
  // The text of a number, such as the label of a step.
  std::string TextOf(double number) const {
    std::string text(width, ' ');
    format ? format->Write(number, text) : NumberToText(number, text, digits);
    return text;
  }
  // That of a value, as rows keep it.
  void Write(const char* value, std::span<char> text) const;
  // Where texts stand for numbers themselves, the one that the text of a value says.
  double Shown(double value) const { return IsShownWhole(value) ? value : ReadBack(value); }
  bool IsShownWhole(double value) const {
    constexpr double kLarge[] = {0,   1,   1e1,  1e2,  1e3,  1e4,  1e5,  1e6, 1e7,
                                 1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};  // by width
    return std::abs(value) < kLarge[std::min(width, std::size(kLarge) - 1)] &&
           static_cast<double>(static_cast<std::int64_t>(value)) == value;
  }
  double ReadBack(double value) const;
  // So many characters of the text say which number it is.
  int ExactWidth() const { return static_cast<int>(std::min<std::size_t>(width, 32)); }
  // Whether texts stand for numbers themselves, which they show as exactly as there is room.
  bool ShowsNumbers() const { return !place.isText && !format && !byValue && !IsDivided(); }
  // Whether the formatted text begins with the value as rows keep it.
  bool ShowsRaw() const { return byValue || (place.isText && !format && width >= RawLength()); }
  // Whether a text takes as much room as it is long, and not that of its column. Then its level has it
  // without the blanks behind it.
  bool KeepsLengths() const {
    constexpr std::size_t kShort = 64;  // bytes, which are found faster side by side
    return byValue && place.isText && RawLength() > kShort;
  }
  // Whether many values can have one text.
  bool HidesValue() const { return !ShowsRaw() && !IsDivided(); }
  // Compares values as rows keep them.
  bool IsLess(const char* a, const char* b) const;
};

// How the levels of one column follow each other. Missing values come first, bins in their order.
struct LevelOrder {
  bool byValue = false;  // otherwise by their texts
  bool isDescending = false;
  const Collator* collator = nullptr;  // for texts; null: as CompareBytes

  bool operator==(const LevelOrder&) const = default;
};

// The hash of a key from those of its columns, one after the other.
inline std::uint64_t JoinHashes(std::uint64_t before, std::uint64_t ofColumn) {
  constexpr std::uint64_t kFactor = 0x9E3779B97F4A7C15;
  return Numbering::Mix(before ^ ofColumn, kFactor);
}

// Numbers the levels in the order in which they first come. A value is formatted when it is first seen.
class Levels {
 public:
  explicit Levels(const KeyColumn& column);
  const KeyColumn& Key() const { return column; }

  // The levels of some rows: kNone for a value that is missing.
  void Find(const SelectedRows& rows, std::uint32_t* levels);
  // The same for those who number texts themselves: of columns that hide their values behind these, the
  // numbers that `numberOf` has. Always with the same one.
  using NumberOfText = std::function<std::uint32_t(std::string_view text)>;
  void Find(const SelectedRows& rows, const NumberOfText& numberOf, std::uint32_t* numbers) {
    numberOfText = &numberOf;
    Find(rows, numbers);
  }
  // Marks rows that have no level, without learning the values of the others.
  void FindMissing(const SelectedRows& rows, bool* areMissing);
  // Where values tell the levels apart, those of some rows can wait: copied to `target`, one every `stride`
  // bytes. Rows that miss a value are marked.
  void Copy(const SelectedRows& rows, char* target, std::size_t stride, bool* areMissing) const;
  // The same to a place of its own for each.
  void Copy(const SelectedRows& rows, char* const* places) const;
  // Adds them to hashes of the rows. Rows that miss a value are marked.
  void AddToHashes(const SelectedRows& rows, std::uint64_t* hashes, bool* areMissing) const;
  void FindCopied(const char* values, std::size_t stride, std::size_t count, std::uint32_t* levels);

  // The same level here.
  std::uint32_t Take(const Levels& other, std::uint32_t level) {
    if (longTexts) return longTexts->FindOrAdd({other.Raw(level)});
    return Add(IdentityOf(other, level).data(), other.Raw(level).data());
  }
  // What it is known by here: its text, perhaps, where `other` has only its value. Good until the next call.
  std::string_view IdentityOf(const Levels& other, std::uint32_t level) {
    if (column.byValue || !other.column.byValue) return other.Identity(level);
    Write(other.Raw(level).data());
    return text;
  }
  // Takes all levels of another one, which tells them apart by value, before there are any here. False when
  // one of them isn't just the number that its text says: others may share that text.
  bool TakeExact(const Levels& values);
  // Whether each level is known to be just the number that its text says, which no other value can share.
  bool AreExact() const { return areExact || Size() == 0; }
  // Of a level that is here already: another value that may have its text.
  void AddRaw(std::uint32_t level, const char* raw) {
    if (column.ShowsRaw()) return;
    char* const smallest = &raws[level * rawLength];
    areExact = areExact && std::memcmp(raw, smallest, rawLength) == 0;
    if (column.IsLess(raw, smallest)) std::memcpy(smallest, raw, rawLength);
  }
  std::uint32_t Add(const char* identity, const char* raw);
  // The level of a value whose text no other one has, for those who only read them: nobody can find it.
  void List(const char* raw);
  void Reserve(std::size_t count);
  void Expect(std::size_t count);  // the same for levels that are looked for
  // The numbers that all levels of another one have here, or kNone. Values tell them apart.
  void FindAll(const Levels& other, std::uint32_t* levels) const;
  // Or kNone.
  std::uint32_t Find(std::string_view identity) const {
    return longTexts ? longTexts->Find({TrimRight(identity)}) : identities.Find(identity);
  }

  void EndSearch() { longTexts ? longTexts->EndSearch() : identities.EndSearch(); }  // as for Numbering

  // A level on its way to another process. Load takes it off the front: kNone where there is none.
  void Save(std::uint32_t level, std::vector<std::byte>& bytes) const;
  std::uint32_t Load(std::span<const std::byte>& bytes);

  // As for MergeObjects.
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);

  std::size_t Size() const { return longTexts ? longTexts->Size() : identities.Size(); }
  std::size_t Width() const { return textWidth; }  // of the texts
  // Steps of an axis have none here: there may be many, and KeyColumn writes them.
  std::string_view Text(std::uint32_t level) const {
    if (longTexts) return (*longTexts)[level].text;
    return column.bins ? std::string_view(labels).substr(level * textWidth, textWidth) : identities[level];
  }
  // The smallest value that has the text, as rows keep it. Of a bin or step its number, as a double.
  std::string_view Raw(std::uint32_t level) const {
    if (longTexts) return (*longTexts)[level].text;
    if (column.ShowsRaw()) return identities[level].substr(0, rawLength);
    return {&raws[level * rawLength], rawLength};
  }
  double Number(std::uint32_t level) const;
  // Both for those who read many. Not of bins, steps or texts that keep their lengths.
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
  // Whether levels are ordered by their numbers, when their values count or when their texts do.
  bool IsByNumber(bool byValue) const { return column.IsDivided() || (byValue && !column.place.isText); }

  // Whether values tell the levels apart, and not texts.
  bool AreValues() const { return column.ShowsRaw(); }
  // Whether these are worth copying.
  bool CanCopy() const { return AreValues() && !longTexts; }

  // What a level is known by: its text, or the number of its bin or step, which others may share the label
  // of.
  std::string_view Identity(std::uint32_t level) const {
    if (longTexts) return (*longTexts)[level].text;
    return identities[level].substr(0, identities.Length());
  }
  // Adds what a level is known by to a hash. Numbers that are just what their texts say have that of the
  // value.
  std::uint64_t AddToHash(std::string_view identity, std::uint64_t hash) const;
  std::size_t IdentityLength() const { return identities.Length(); }
  std::size_t RawLength() const { return rawLength; }

 private:
  auto ValuesOf(const SelectedRows& rows) const;  // a function of the row
  std::uint32_t Learn(const char* value);
  bool IsMissingValue(const char* value) const;
  void Write(const char* value);
  void FindCodes(const SelectedRows& rows, const ColumnCodes& codes, std::uint32_t* levels);
  void FindNew(const SelectedRows& rows, std::uint32_t* levels);
  void FindHashed(const SelectedRows& rows, std::uint32_t* levels);
  // Of days and other whole numbers, which needn't be hashed. False where there are other values.
  bool FindWhole(const SelectedRows& rows, std::uint32_t* levels);
  void FindBins(const SelectedRows& rows, std::uint32_t* levels);
  void FindLong(const SelectedRows& rows, std::uint32_t* levels);
  // Of columns whose values tell the levels apart.
  void FindTexts(const SelectedRows& rows, std::uint32_t* levels);
  void FindNumbers(const SelectedRows& rows, std::uint32_t* levels);
  // Calls use(valueAt, length, isMissing): where the value of a row is, of how many bytes, and whether such
  // a value is none.
  template <typename Use>
  void WithValues(const SelectedRows& rows, Use use) const;
  template <typename ValueAt>
  void FindValues(std::size_t count, ValueAt valueAt, std::uint32_t* levels);

  KeyColumn column;
  std::size_t rawLength;
  std::size_t textWidth;
  std::string text;  // of the last new value; none at first, since it may be long
  Numbering identities;
  std::optional<TextKeys> longTexts;  // in their place
  AreaVector<char> raws;              // one a level, unless the texts show them
  bool areExact = false;
  std::string labels;  // of the levels when they are bins

  Numbering known;  // values met lately, shown by their levels; forgotten when they take too much memory
  bool hasMissing = false;                     // among them
  const NumberOfText* numberOfText = nullptr;  // where levels are somebody else's

  bool areWhole = true;                // all values of an axis so far, and not too large
  std::vector<std::uint32_t> ofWhole;  // their levels

  struct {
    std::uint64_t column = 0;  // whose codes they are
    std::vector<std::uint32_t> levels{};
  } ofCodes;
};

}  // namespace zolt
