/*
 * Numbers the keys of rows through a shared table, or reads the numbers from a cached array with
 * one entry per row. The constructor looks for that array; failing that, it makes a table and, if
 * the name was asked for before and memory allows, an array to fill. Finders fill it as they go
 * and merge their marks in Finish. Store must come after that, as it hands on the array as it
 * stands.
 */
#include "groups/cached_key_numbers.h"

#include <cstring>

namespace zolt {
namespace {

// The name under which the numbers are cached; empty if they don't apply to all rows in their stored form.
std::string NameOfNumbers(const RowSource& rows, const GroupKeys& keys) {
  // A filter leaves rows out, whose entries in the array would never be filled.
  if (rows.where) return {};
  std::string name = std::to_string(rows.file->LocalRows());
  for (std::size_t i = 0; i < keys.ColumnCount(); ++i) {
    const KeyColumn& key = keys.Column(i).Key();
    if (key.place.isComputed) return {};
    // The signs also keep the numbers apart: 1000 rows with a numeric column of length 4 at offset
    // 8 give "1000-8.4", or "1000+8.4" if missing keys are kept.
    name += (key.keepsMissing ? '+' : '-') + std::to_string(key.place.offset);
    name += (key.place.isText ? '$' : '.') + std::to_string(key.place.length);
  }
  return name;
}

}  // namespace

// The numbers as they are cached beside the table file.
struct CachedKeyNumbers::CachedNumbers final : CachedData {
  explicit CachedNumbers(const CachedKeyNumbers& all)
      : CachedData(all.numbers->Bytes() + all.used->size() + all.ofRows.size()),
        likely(all.likely),
        numbers(all.numbers),
        used(all.used),
        ofRows(all.ofRows) {}

  const std::size_t likely;
  const std::shared_ptr<SharedKeyTable> numbers;  // no longer changes
  const std::shared_ptr<std::vector<char>> used;
  const RowMemory ofRows;
};

CachedKeyNumbers::CachedKeyNumbers(const RowSource& rows, const GroupKeys& sample, std::size_t itsLikely,
                                   std::size_t finders)
    : file(*rows.file), likely(itsLikely), name(NameOfNumbers(rows, sample)) {
  bool wasAsked = false;
  const auto cached = name.empty() ? nullptr : file.columns.FindCached(name, wasAsked);
  if (const auto* const stored = static_cast<const CachedNumbers*>(cached.get())) {
    numbers = stored->numbers;
    used = stored->used;
    ofRows = stored->ofRows;
    areKnown = true;
    return;
  }
  numbers = std::make_shared<SharedKeyTable>(sample, 2 * likely, finders);
  const std::size_t bytes = static_cast<std::size_t>(file.LocalRows()) * sizeof(std::uint32_t);
  // Without the array, Find still works through the table, and Store does nothing.
  if (!wasAsked || !file.Limit().HasSpare(static_cast<double>(bytes))) return;
  try {
    ofRows = RowMemory(bytes, RowMemory::Pages::Lasting);
  } catch (const std::bad_alloc&) {  // the numbers only save time
  }
}

std::size_t CachedKeyNumbers::CachedEstimate(const RowSource& rows, const GroupKeys& keys) {
  const auto cached = rows.file->columns.GetCached(NameOfNumbers(rows, keys));
  return cached ? static_cast<const CachedNumbers&>(*cached).likely : 0;
}

void CachedKeyNumbers::Store() {
  if (ofRows && !areKnown) file.columns.Keep(name, std::make_shared<CachedNumbers>(*this));
}

const std::uint32_t* CachedKeyNumbers::Finder::Find(const SelectedRows& rows) {
  auto* const stored = reinterpret_cast<std::uint32_t*>(all.ofRows.data());
  if (!all.areKnown) {
    finder.Find(rows, found);
    // Number n has its mark at n + 1, so End() + 1 places suffice for numbers below End(). The
    // largest 32-bit number wraps around to place 0, which Finish skips.
    if (all.numbers->End() >= occurred.size()) occurred.resize(all.numbers->End() + 1);
    char* const marks = occurred.data();
    for (const std::uint32_t number : std::span(found, rows.Size())) marks[number + 1] = true;
    for (std::size_t i = 0; stored && i < rows.Size(); ++i) stored[rows.Number(i)] = found[i];
    return found;
  }
  constexpr std::size_t kInLine = 16, kAhead = 2 * SelectedRows::kMost;  // numbers
  const auto first = static_cast<std::size_t>(rows.Number(0)), end = all.ofRows.size() / sizeof *stored;
  for (std::size_t i = first + kAhead; i < std::min(first + kAhead + rows.count, end); i += kInLine) {
    __builtin_prefetch(stored + i);
  }
  // If no row of the batch is left out, their numbers lie side by side and need no copy.
  if (rows.Size() == rows.count) return stored + first;
  for (std::size_t i = 0; i < rows.Size(); ++i) found[i] = stored[rows.Number(i)];
  return found;
}

void CachedKeyNumbers::Finder::Finish() {
  // Known numbers leave this empty, so the marks shared with the cache entry aren't written again.
  if (occurred.empty()) return;
  const std::lock_guard guard(all.lock);
  std::vector<char>& ofAll = *all.used;
  ofAll.resize(std::max(ofAll.size(), occurred.size() - 1));
  std::transform(occurred.begin() + 1, occurred.end(), ofAll.begin(), ofAll.begin(), std::bit_or<char>());
}

}  // namespace zolt
