/*
 * Fills the key columns at the front of result rows whose other columns are written elsewhere. The
 * constructor decides by column whether the arrays of the levels can be copied as they are; Write
 * then picks that fast copy or the path that works out each row, and adjusts the stored fields
 * afterwards. StoreFor, where it is used, has to come before Write, which reads its settings. The
 * writer keeps spans, so the keys, partitions and smaller levels must outlive it.
 */
#include "results/groups/key_writer.h"

#include <algorithm>
#include <cstring>

#include "runtime/util/short_copy.h"

namespace zolt {
namespace {

void FillWithText(std::string_view text, char* field, std::size_t length) {
  // Longer text is cut to the field; shorter text is followed by blanks, so no old bytes remain.
  std::fill(std::ranges::copy(text.substr(0, length), field).out, field + length, ' ');
}

// 0 and -0 are equal, so a level has the sign of the first one that occurred. Results use 0.
void DropSignsOfZeros(std::byte* field, std::size_t rowLength, std::size_t rows) {
  constexpr double kNegative = -0.0;
  for (; rows > 0; --rows, field += rowLength) {
    // The bytes are compared because 0 == -0 holds for doubles, and a field within a row need not
    // be aligned.
    if (std::memcmp(field, &kNegative, sizeof kNegative) == 0) std::memset(field, 0, sizeof kNegative);
  }
}

// Otherwise a condition such as rating_f = '5' would find nothing.
void AlignLeft(std::byte* field, std::size_t width, std::size_t rowLength, std::size_t rows) {
  constexpr std::byte kBlank{' '};
  for (; rows > 0; --rows, field += rowLength) {
    std::byte* const end = field + width;
    std::byte* const text = std::find_if(field, end, [](std::byte each) { return each != kBlank; });
    // Moves the text to the front and blanks the rest: "  5" becomes "5  ". In a blank field
    // `text` is `end`, and the fill writes the same blanks again.
    if (text != field) std::fill(std::move(text, end, field), end, kBlank);
  }
}

}  // namespace

std::vector<KeyFields> FieldsOfKeys(const RowLayout& layout, std::size_t keyCount) {
  std::vector<KeyFields> fields;
  const qjVarList& columns = *layout.Columns();
  for (std::size_t i = 0; i < keyCount; ++i) {
    // Key 1 has columns 2 and 3, so the layout must begin with these pairs in the order of the
    // keys.
    const qjVar &value = columns[2 * i], &text = columns[2 * i + 1];
    fields.push_back({static_cast<std::size_t>(value.offset), static_cast<std::size_t>(text.offset),
                      static_cast<std::size_t>(text.length)});
  }
  return fields;
}

GroupKeyWriter::GroupKeyWriter(std::span<const KeyColumn> itsKeys,
                               std::span<const GroupKeys* const> itsPartitions,
                               std::span<const std::optional<Levels>> itsSmaller, const RowLayout& layout)
    : keys(itsKeys),
      partitions(itsPartitions),
      smaller(itsSmaller),
      rowLength(layout.RowLength()),
      fields(FieldsOfKeys(layout, keys.size())),
      arrays(keys.size()),
      starts(keys.size()) {
  for (std::size_t i = 0; i < keys.size(); ++i) {
    // A direct copy needs bytes that are already final: no label to compute, no smaller value to
    // look up, and texts exactly as wide as the field.
    if (keys[i].IsDivided() || keys[i].KeepsLengths() || smaller[i] || keys[i].width != fields[i].width)
      continue;
    for (const GroupKeys* const its : partitions) {
      // An empty partition gets a blank entry, so that the list can still be indexed by partition
      // number.
      arrays[i].push_back(its->Size() > 0 ? its->Column(i).AsArrays() : Levels::Arrays());
    }
  }
}

void GroupKeyWriter::StoreFor(const RequestContext& ccx, const GroupBy& groupBy) {
  if (!IsOurClient(ccx)) return;
  arePlain = HasPlainKeys(ccx);
  for (std::size_t i = 0; i < keys.size(); ++i) {
    starts[i] = PeriodStart(keys[i], groupBy.columns[i], arePlain);
  }
}

void GroupKeyWriter::Write(std::span<const RowOfGroup> groups, std::byte* rows) const {
  for (std::size_t i = 0; i < keys.size() && !groups.empty(); ++i) {
    // The first row decides for the whole call, so the rows of a call must either all bring their
    // own values or all leave them null.
    const bool areAsKnown = !arrays[i].empty() && !(groups[0].values && keys[i].HidesValue());
    (this->*(areAsKnown ? &GroupKeyWriter::CopyLevels : &GroupKeyWriter::WriteEach))(
        i, groups, reinterpret_cast<char*>(rows));
    if (!keys[i].place.isText && keys[i].HidesValue())
      DropSignsOfZeros(rows + fields[i].value, rowLength, groups.size());
    starts[i].Replace(rows + fields[i].value, rowLength, groups.size());
    if (arePlain && !keys[i].place.isText)
      AlignLeft(rows + fields[i].text, fields[i].width, rowLength, groups.size());
  }
}

void GroupKeyWriter::CopyLevels(std::size_t column, std::span<const RowOfGroup> groups, char* row) const {
  constexpr std::size_t kAtOnce = 128;
  const auto [value, text, width] = fields[column];
  const std::size_t rawLength = keys[column].RawLength(), stride = rowLength;
  const char *values[kAtOnce], *texts[kAtOnce];
  for (std::size_t count; !groups.empty(); groups = groups.subspan(count)) {
    count = std::min(groups.size(), kAtOnce);
    // This loop finds the addresses and prefetches them; the next one copies. Neighbours from the
    // same partition share one lookup of its arrays.
    for (std::size_t i = 0; i < count;) {
      const std::uint32_t partition = groups[i].group.partition;
      const Levels::Arrays levels = arrays[column][partition];
      const GroupKeys::LevelsOfGroups levelOf = partitions[partition]->LevelsIn(column);
      for (; i < count && groups[i].group.partition == partition; ++i) {
        const std::size_t level = levelOf(groups[i].group.number);
        __builtin_prefetch(values[i] = levels.values + level * levels.valueStride);
        __builtin_prefetch(texts[i] = levels.texts + level * levels.textStride);
      }
    }
    for (std::size_t i = 0; i < count; ++i, row += stride) {
      CopyShort(row + value, values[i], rawLength);
      CopyShort(row + text, texts[i], width);
    }
  }
}

void GroupKeyWriter::WriteEach(std::size_t column, std::span<const RowOfGroup> groups, char* row) const {
  const KeyColumn& key = keys[column];
  const KeyFields field = fields[column];
  std::size_t before = 0;  // offset of the column in the values of a group
  // With raw lengths of 8 and 3 before it, the third key starts at 11.
  for (const KeyColumn& other : keys.first(column)) before += other.RawLength();
  for (const auto& [group, place, values] : groups) {
    const Levels& levels = partitions[group.partition]->Column(column);
    const std::uint32_t level = partitions[group.partition]->Level(group.number, column);
    if (key.IsDivided()) {
      const double number = key.axis && !IsMissing(place) ? place : key.Label(levels.Number(level));
      std::memcpy(row + field.value, &number, sizeof number);
      // The text is made from the number in the row, so the value has to be stored first.
      if (key.axis) key.Write(row + field.value, {row + field.text, field.width});
    } else {
      const std::optional<Levels>& all = smaller[column];
      // A smallest value collected for the text comes first, then the row's own value if the text
      // hides it, then that of the level.
      FillWithText(all                          ? all->Raw(all->Find(levels.Identity(level)))
                   : values && key.HidesValue() ? std::string_view(values + before, key.RawLength())
                                                : levels.Raw(level),
                   row + field.value, key.RawLength());
    }
    if (!key.axis) FillWithText(levels.Text(level), row + field.text, field.width);
    row += rowLength;
  }
}

}  // namespace zolt
