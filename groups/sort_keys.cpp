/*
 * Turns the keys of rows into words that sort as plain numbers, and sorted words back into groups.
 * While rows are read, each thread encodes batches into a column-wise buffer and notes the levels
 * and bits it has met. ChooseFormat merges these notes over threads and processes and fixes the
 * ranks and the bit layout, so Pack and List can only run after it. Packed rows hold the levels of
 * all columns first and the values behind them, which lets List tell groups apart by the key words
 * alone.
 */
#include "groups/sort_keys.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace zolt {
namespace {

constexpr std::size_t kBatch = SelectedRows::kMost;

}  // namespace

SortKeys::SortKeys(const GroupBy& itsGroupBy, const std::vector<bool>& haveFewLevels, const ThreadPool& pool)
    : groupBy(itsGroupBy),
      encoders(pool),
      ranked(std::make_shared<std::vector<Levels>>(groupBy.keys.begin(), groupBy.keys.end())) {
  // Offsets count separately for ranks and for words. If the columns take one word, a rank and two
  // words, their offsets are 0, 0 and 1, and valueWords ends at 3.
  for (std::size_t i = 0; i < groupBy.keys.size(); ++i) {
    if (haveFewLevels[i]) {
      columns.push_back({std::nullopt, rankCount++});
      continue;
    }
    const ValueWords words(groupBy.keys[i], groupBy.orders[i]);
    columns.push_back({words, valueWords});
    valueWords += words.OfLevel() + words.OfValue();
  }
}

SortKeys::RowEncoder& SortKeys::EncoderOf(const PoolThread& thread) {
  RowEncoder& encoder = encoders.Of(thread);
  // Filled when the thread first needs it. Columns stored as words get levels too, because
  // WithKeys looks for missing values through them.
  if (encoder.levels.empty()) {
    for (const KeyColumn& key : groupBy.keys) encoder.levels.emplace_back(key);
    encoder.seen.resize(valueWords);
  }
  return encoder;
}

// Values of incomplete rows must not be added to levels, where they could represent the text of a group that
// doesn't contain them.
SelectedRows SortKeys::WithKeys(const PoolThread& thread, const SelectedRows& rows, std::uint16_t* buffer) {
  bool isMissing[kBatch] = {};
  for (ThreadLevels& column : EncoderOf(thread).levels) {
    const KeyColumn& key = column.levels.Key();
    if (!key.keepsMissing || key.IsDivided()) column.levels.FindMissing(rows, isMissing);
  }
  if (!std::memchr(isMissing, true, rows.Size())) return rows;
  std::uint16_t whole[kBatch];
  std::size_t count = 0;
  for (std::uint16_t i = 0; i < rows.Size(); ++i) {
    // Every index is written, but the next one overwrites it unless the row is kept. This retains
    // the order of the rows, and count never exceeds i.
    whole[count] = i;
    count += !isMissing[i];
  }
  return rows.Choose({whole, count}, buffer);
}

SortKeys::EncodedKeys SortKeys::Encode(const PoolThread& thread, const SelectedRows& rows,
                                       std::uint64_t* buffer) {
  RowEncoder& encoder = EncoderOf(thread);
  const std::size_t count = rows.Size();
  // Ranks aren't known yet, so the thread's own 32-bit level numbers are stored behind the words.
  // With 3 rows, two value words and one ranked column, they begin at word 6 and fill one and a
  // half words, which EncodedWords rounds up to 8 in total.
  auto* const levels = reinterpret_cast<std::uint32_t*>(buffer + valueWords * count);
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const Column& column = columns[i];
    column.words ? column.words->Read(rows, buffer + column.offset * count)
                 : encoder.levels[i].levels.Find(rows, levels + column.offset * count);
  }
  for (std::size_t i = 0; i < valueWords; ++i) {
    SeenBits seen = encoder.seen[i];
    for (const std::uint64_t word : std::span(buffer + i * count, count)) seen.Add(word);
    encoder.seen[i] = seen;
  }
  return {&encoder, buffer, count};
}

Status SortKeys::ChooseFormat(RequestContext& ccx) {
  std::vector<RankedKey> keys;
  std::vector<SeenBits> seen;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (columns[i].words) continue;
      keys.push_back({&groupBy.orders[i], {}, &(*ranked)[i]});
      // The ranking gets pointers into the encoders, whose level vectors must therefore stay where
      // they are until it is done.
      encoders.ForEach([&](RowEncoder& encoder) { keys.back().threads.push_back(&encoder.levels[i]); });
    }
    seen.resize(valueWords);
    encoders.ForEach([&](const RowEncoder& encoder) {
      for (std::size_t i = 0; i < valueWords; ++i) seen[i].Merge(encoder.seen[i]);
    });
    return Status();
  }));
  // All processes need the same layout, or their packed keys could not be compared with each
  // other.
  if (!seen.empty()) MergeOverGrid(ccx.Grid(), std::span(seen));
  RETURN_IF_FAILED(RankLevelsGlobally(ccx, keys));
  return Agreed(ccx, [&] { return ChoosePacking(seen), Status(); });
}

// Adds the fields in the order of their significance: the level of each column in key order, then
// all values. A column remembers only the index of its first field, since its others follow
// directly.
void SortKeys::ChoosePacking(std::span<const SeenBits> seen) {
  std::size_t count = 0;
  const auto add = [&](std::span<const SeenBits> values) {
    for (const SeenBits bits : values) packing.Add(bits);
    return std::exchange(count, count + values.size());
  };
  for (std::size_t i = 0; i < columns.size(); ++i) {
    Column& column = columns[i];
    // Ranks are dense, so their number alone determines the bits: 5 levels have ranks 0 to 4,
    // which need three.
    const SeenBits ofRanks = SeenBits::Below((*ranked)[i].Size());
    column.packed =
        add(column.words ? seen.subspan(column.offset, column.words->OfLevel()) : std::span(&ofRanks, 1));
  }
  if (packing.Words() == 0) {  // all rows have the same key; it still needs a word
    const SeenBits any = SeenBits::Below(2);
    (void)add({&any, 1});
  }
  // Must be read before any value is added. List compares whole key words, so bits of a value in
  // the last one would split a group.
  keyWords = packing.Words();
  packing.EndWord();
  for (Column& column : columns) {
    if (!column.words) continue;
    column.packedValue = add(seen.subspan(column.offset + column.words->OfLevel(), column.words->OfValue()));
  }
}

void SortKeys::Pack(const EncodedKeys& encoded, std::size_t first, std::size_t count, std::uint64_t* words,
                    Steps steps) const {
  std::fill_n(words, count * Words(), std::uint64_t{0});
  const auto* const levels =
      reinterpret_cast<const std::uint32_t*>(encoded.words + valueWords * encoded.rows);
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const Column& column = columns[i];
    // The omitted field stays zero from the fill above, and no step is packed as less than that.
    if (steps == Steps::Without && groupBy.keys[i].axis) continue;
    if (!column.words) {
      const std::uint32_t* const levelsOfRows = levels + column.offset * encoded.rows + first;
      // Level numbers are specific to the thread that encoded the rows, so they must be translated
      // with the ranks of the same encoder.
      const std::uint32_t* const ranks = encoded.encoder->levels[i].ranks.data();
      const auto rankOf = [=](std::size_t row) { return ranks[levelsOfRows[row]]; };
      packing.Pack(column.packed, count, rankOf, words);
      continue;
    }
    const std::size_t ofLevel = column.words->OfLevel();
    for (std::size_t k = 0; k < ofLevel + column.words->OfValue(); ++k) {
      const std::uint64_t* const wordsOfRows = encoded.words + (column.offset + k) * encoded.rows + first;
      const auto wordOf = [=](std::size_t row) { return wordsOfRows[row]; };
      // Level and value are apart in the packed key though adjacent in the buffer. With one level
      // word, packed = 0 and packedValue = 3, the words k = 0, 1, 2 go to the fields 0, 3, 4.
      packing.Pack(k < ofLevel ? column.packed + k : column.packedValue + k - ofLevel, count, wordOf, words);
    }
  }
}

// In the first column, the rows of a level are adjacent; in other columns, levels are looked up by their
// words.
Levels SortKeys::ListValues(std::size_t i, const std::uint64_t* rows, std::size_t stride,
                            std::span<std::uint32_t> ofRows) const {
  constexpr std::size_t kValueWords = ValueWords::kLongest / sizeof(std::uint64_t);
  const Column& column = columns[i];
  const std::size_t ofLevel = column.words->OfLevel(), ofValue = column.words->OfValue();
  Levels levels(groupBy.keys[i]);
  if (columns.size() == 1 && !ofRows.empty()) {  // the rows have their groups already, which are the levels
    levels.FreeIndex();
    // Groups are numbered in ascending order, so the last row has the largest number.
    levels.Reserve(ofRows.back() + 1);
  }
  Numbering known(ofLevel * sizeof(std::uint64_t));
  // `last` outlives a batch, so a level that continues in the next batch isn't taken for a new
  // one.
  std::uint64_t words[2 * kValueWords * kBatch], last[2 * kValueWords] = {};
  std::uint32_t level = 0;
  for (std::size_t begin = 0, count; begin < ofRows.size(); begin += count) {
    CheckInterruption();
    count = std::min(kBatch, ofRows.size() - begin);
    for (std::size_t k = 0; k < ofLevel + ofValue; ++k) {
      packing.Unpack(k < ofLevel ? column.packed + k : column.packedValue + k - ofLevel,
                     rows + begin * stride, stride, {words + k * count, count});
    }
    for (std::size_t row = 0; row < count; ++row) {
      // The first row needs this check because its words may all be zero, like the initial `last`.
      bool isNewLevel = levels.Size() == 0;
      for (std::size_t k = 0; k < ofLevel; ++k) {
        // The exchange has to happen for every word, even after a difference was found, or `last`
        // would mix the words of two rows.
        isNewLevel |= std::exchange(last[k], words[k * count + row]) != words[k * count + row];
      }
      bool isNewValue = isNewLevel;  // rows of a level usually have the same value
      for (std::size_t k = ofLevel; k < ofLevel + ofValue; ++k) {
        isNewValue |= std::exchange(last[k], words[k * count + row]) != words[k * count + row];
      }
      if (isNewLevel) {
        // For a later column with the level words A, A, B, A, the rows get the levels 0, 0, 1, 0:
        // the last row differs from its predecessor, but its level is already known.
        level = i == 0 ? static_cast<std::uint32_t>(levels.Size())
                       : known.FindOrAdd(reinterpret_cast<const char*>(last));
      }
      ofRows[begin + row] = level;
      if (!isNewValue) continue;
      char value[ValueWords::kLongest];
      column.words->Restore(words, count, row, value);
      // A number equal to the size belongs to a level not listed so far; otherwise this is a
      // further value of an existing level.
      level == levels.Size() ? levels.List(value) : levels.AddRaw(level, value);
    }
  }
  return levels;
}

// A single column that deviates from its requested order spoils the order of the whole key.
bool SortKeys::AreInOrder() const {
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const LevelOrder& order = groupBy.orders[i];
    const bool isRanked = !order.collator || (*ranked)[i].IsByNumber(order.byValue);
    if (!(columns[i].words ? columns[i].words->IsInOrder() : isRanked)) return false;
  }
  return true;
}

GroupKeys SortKeys::List(const std::uint64_t* rows, std::size_t stride,
                         std::span<std::uint32_t> groups) const {
  std::uint32_t count = 0;
  for (std::size_t row = 0; row < groups.size(); ++row) {
    bool isNew = row == 0;
    for (std::size_t k = 0; row > 0 && k < keyWords; ++k) {
      isNew |= rows[row * stride + k] != rows[(row - 1) * stride + k];
    }
    // Rows with the keys a, a, b get the groups 0, 0, 1. The first row always begins a group, so
    // the subtraction can't wrap around.
    groups[row] = (count += isNew) - 1;
  }
  std::vector<Levels> own(groupBy.keys.begin(), groupBy.keys.end());
  std::vector<std::vector<std::uint32_t>> ownOfRows(columns.size());
  for (std::size_t i = 0; i < columns.size(); ++i) {
    if (!columns[i].words) continue;
    if (columns.size() > 1) ownOfRows[i].resize(groups.size());
    // With a single column, ListValues reads the group numbers from `groups` and writes the same
    // numbers back.
    own[i] = ListValues(i, rows, stride, columns.size() > 1 ? ownOfRows[i] : groups);
  }
  GroupKeys keys(std::move(own), ranked, AreInOrder() ? groupBy.orders : std::vector<LevelOrder>());
  if (columns.size() == 1) return keys;  // its levels are the groups

  keys.List(count, groups, [&](std::size_t i, std::size_t first, std::span<std::uint64_t> levels) {
    // `first` is the index of a row. Packed ranks serve directly as level numbers in `ranked`,
    // whereas other columns use the numbers that ListValues has assigned.
    if (!columns[i].words) return packing.Unpack(columns[i].packed, rows + first * stride, stride, levels);
    std::copy_n(&ownOfRows[i][first], levels.size(), levels.begin());
  });
  return keys;
}

}  // namespace zolt
