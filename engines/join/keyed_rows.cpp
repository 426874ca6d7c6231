/*
 * Finds table rows by key across all processes and keeps copies in the last rank, where the caller
 * may modify them. Index must run first: it scans the local rows and records the first row number
 * for each key. Fetch then broadcasts the wanted keys, has each process look up its own rows, and
 * sends the results to the last rank, where Store selects one row per key. Find returns pointers
 * into these copies and evaluates the computed columns again once a row differs from the one they
 * were evaluated for.
 */
#include "engines/join/keyed_rows.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <numeric>
#include <utility>
#include <vector>

#include "request/columns.h"
#include "request/tables.h"
#include "runtime/process/agree.h"
#include "scan/row_lookup.h"
#include "scan/scan.h"
#include "scan/visible_rows.h"

namespace zolt {

void KeyedRows::FirstRows::Add(const SelectedRows& some) {
  for (std::size_t i = 0; i < some.Size(); ++i) Take(some.Row(i) + offset, some.Number(i));
}

// A key that both sides know keeps the number from this side, so `later` must cover rows that
// follow those already added.
void KeyedRows::FirstRows::Merge(const FirstRows& later) {
  for (std::uint32_t i = 0; i < later.numbers.size(); ++i) Take(later.keys[i].data(), later.numbers[i]);
}

void KeyedRows::FirstRows::Take(const char* keyValue, std::int64_t number) {
  // A new key gets the next free number, which equals the size of `numbers`. After A and B, the
  // key C gets 2 and its row is recorded; another A gets 0 and is skipped.
  if (keys.FindOrAdd(keyValue) == numbers.size()) numbers.push_back(number);
}

Status KeyedRows::Index(bool withComputed) {
  const ComputedColumns* const own = visible.computed.get();
  // The order matters: the request's columns follow the table's in the same computed row, so
  // ComputedLength takes the total from the last entry and Find evaluates the table's columns
  // first.
  for (const ComputedColumns* const columns :
       {own ? own->ofTable.get() : visible.table->computed.get(), own}) {
    if (withComputed && columns) formulas.push_back({columns, columns->program->CreateProgram()});
  }
  RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, source));
  return ScanRows(ccx.Threads(), source, here);
}

Status KeyedRows::LookUp(std::string_view keys, std::string& found) const {
  if (here.numbers.empty()) return {};
  // Row numbers, sorted, and positions of their keys.
  std::vector<std::pair<std::int64_t, std::size_t>> wanted;
  for (std::size_t at = 0; at < keys.size(); at += KeyLength()) {
    const std::uint32_t known = here.keys.Find(keys.substr(at, KeyLength()));
    if (known != Numbering::kNone) wanted.emplace_back(here.numbers[known], at);
  }
  // Rows are looked up in table order rather than in the order of the keys, which `at` preserves.
  std::ranges::sort(wanted);
  RowLookup lookup(source);
  for (const auto& [number, at] : wanted) {
    const char *row, *computed;
    RETURN_IF_FAILED(lookup.Find(number, row, computed));
    // Local numbers of different processes can't be compared, but Store has to decide which row is
    // the first of the whole table.
    const std::int64_t amongAll = source.file->GlobalRowNumber(number);
    found.append(reinterpret_cast<const char*>(&at), sizeof at);
    found.append(reinterpret_cast<const char*>(&amongAll), sizeof amongAll)
        .append(row, source.file->RowLength());
    found.append(computed, ComputedLength());
  }
  return {};
}

void KeyedRows::Store(std::string_view keys, std::string_view found) {
  const std::size_t rowLength = visible.file->RowLength();
  const bool hidesColumns = visible.grant && !visible.grant->columns.empty();
  // The lowest row number so far for each position in `keys`. With keys of 8 bytes, position 16 is
  // entry 2; if one process reports row 70 for it and another row 12, row 12 is stored whichever
  // arrives first.
  std::vector<std::int64_t> firsts(keys.size() / KeyLength(), std::numeric_limits<std::int64_t>::max());
  for (; !found.empty(); found.remove_prefix(rowLength + ComputedLength())) {
    std::size_t at;
    std::int64_t number;
    std::memcpy(&at, found.data(), sizeof at);
    std::memcpy(&number, found.data() + sizeof at, sizeof number);
    found.remove_prefix(sizeof at + sizeof number);
    std::int64_t& first = firsts[at / KeyLength()];
    // The loop still removes the row and its computed columns from `found`.
    if (number >= first) continue;
    first = number;
    const std::string_view row = found.substr(0, rowLength);
    // If the key was fetched before, this replaces its row together with any modifications, and
    // pointers that Find returned for it must not be used any more.
    Row& stored = rows[std::string(keys.substr(at, KeyLength()))];
    stored = {std::string(row), std::string(found.substr(rowLength, ComputedLength())), {}, hidesColumns};
    // Marks the computed columns as up to date, so that Find evaluates them only after a change.
    if (!formulas.empty()) stored.source = stored.bytes;
  }
  for (std::size_t at = 0; at < keys.size(); at += KeyLength()) {
    const std::string_view value = keys.substr(at, KeyLength());
    if (!Knows(value)) rows.emplace(value, NewRow(value));
  }
}

// Texts are blank and other bytes zero. The key is copied last, since its own column may just have
// been filled with blanks. `source` stays empty, so the first Find evaluates the formulas, if
// there are any.
KeyedRows::Row KeyedRows::NewRow(std::string_view value) const {
  std::string row(visible.file->RowLength(), '\0');
  for (const qjVar& column : *visible.table->columns) {
    const bool isText = column.offset >= 0 && column.type != qjVar::kNumeric;
    if (isText) std::fill_n(row.begin() + column.offset, column.length, ' ');
  }
  std::ranges::copy(value, row.begin() + key.offset);
  return {std::move(row), std::string(ComputedLength(), '\0'), {}};
}

// The key must be known, as the result of the lookup isn't checked. A change made through `row`
// affects the computed columns only at the next Find for this key.
Status KeyedRows::Find(std::string_view keyValue, char*& row, char*& computed) {
  Row& found = rows.find(keyValue)->second;
  row = found.bytes.data();
  computed = found.computed.data();
  if (formulas.empty() || found.isFixed || found.source == found.bytes) return {};
  for (const auto& [columns, program] : formulas) {
    // Resets only the part that these formulas own. If the table's columns take 24 of 40 bytes,
    // the request's formulas reset bytes 24 to 39 and keep the values just computed before them.
    const std::size_t begin = columns->ofTable ? columns->ofTable->RowLength() : 0;
    (void)columns->start.copy(computed + begin, std::string::npos, begin);
    program->StartPass();
    char* const areas[] = {row, computed};
    if (program->Run(areas) == RowProgram::Result::Error) return ZOLT_E_PROGRAM_FAILED;
  }
  // Set only after all programs have succeeded, so after an error the next Find tries again.
  found.source = found.bytes;
  return {};
}

Status KeyedRows::Fetch(std::string keys) {
  constexpr int kTag = 0;
  Communicator& grid = ccx.Grid();
  const int general = grid.Size() - 1;
  std::string mine, all;
  BroadcastWhole(grid, general, keys);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return LookUp(keys, mine); }));
  const std::vector<std::int64_t> lengths = GatherOverGrid(grid, std::int64_t{std::ssize(mine)});
  const bool collects = grid.Rank() == general;
  // Only the coordinator checks and allocates memory, but all processes await the outcome, so none
  // sends rows that it won't receive.
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!collects) return Status();
    const auto total = std::accumulate(lengths.begin(), lengths.end(), std::int64_t{0});
    // With rows of 100 bytes and 20 computed bytes, a key counts for 220 bytes, in addition to the
    // received data.
    const std::size_t rowLength = 2 * visible.file->RowLength() + ComputedLength();  // including `source`
    const std::size_t stored = keys.size() / KeyLength() * rowLength;                // one row for each key
    const Status status =
        TablesOf(ccx).Limit().CheckTemporaryMemory(static_cast<double>(total) + static_cast<double>(stored));
    if (status.Ok()) all.resize(static_cast<std::size_t>(total));
    return status;
  }));
  if (!collects) return grid.Send(std::as_bytes(std::span(mine)), general, kTag), Status();

  std::span<std::byte> room = std::as_writable_bytes(std::span(all));
  for (int rank = 0; rank < general; ++rank) {
    const auto part = static_cast<std::size_t>(lengths[static_cast<std::size_t>(rank)]);
    grid.Receive(room.first(part), rank, kTag);
    room = room.subspan(part);
  }
  // The coordinator has the highest rank, so the room left after the other parts is exactly its
  // own.
  std::memcpy(room.data(), mine.data(), mine.size());
  // The other processes have already returned, so an error here is reported by the coordinator
  // alone and can't be agreed on.
  return Attempt([&] { return Store(keys, all), Status(); });
}

}  // namespace zolt
