/*
 * Keeps whole rows of a source table by the value of a key column, for a grid of processes. Index
 * scans the source and notes a row number for each key; Fetch then takes a batch of keys, has the
 * processes look up their own matches, and collects these on the last rank. Index has to come
 * before Fetch, as Look finds nothing while there are no row numbers.
 */
#include "engines/keyed_rows.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <vector>

#include "request/columns.h"
#include "request/tables.h"
#include "runtime/process/agree.h"
#include "scan/computed.h"
#include "scan/row_lookup.h"
#include "scan/scan.h"

namespace zolt {

struct KeyedRows::Numbers {
  const WhereColumn* key;
  ByKey<std::int64_t> rows{};

  void Add(const SelectedRows& some) {
    for (std::size_t i = 0; i < some.Size(); ++i) {
      const std::string_view value(some.Row(i) + key->offset, static_cast<std::size_t>(key->length));
      if (!rows.contains(value)) rows.emplace(value, some.Number(i));
    }
  }
  // insert skips keys that are already present, so for a duplicate key the row number held here
  // stays and the one from later is dropped. Add keeps the first as well.
  void Merge(const Numbers& later) { rows.insert(later.rows.begin(), later.rows.end()); }
};

Status KeyedRows::Index() {
  RETURN_IF_FAILED(FindRows(ccx, work, source));
  Numbers found{&key};
  RETURN_IF_FAILED(ScanRows(ccx.Workers(), source, found));
  numbers = std::move(found.rows);
  return {};
}

// For each key that is known here its place in the list, and the row.
Status KeyedRows::Look(std::string_view keys, std::string& found) const {
  if (numbers.empty()) return {};
  RowLookup lookup(source);
  // The keys are joined without separators, KeyLength() bytes each. The place is a byte offset,
  // not a count: with 8-byte keys, the third key has 16. Keep reads it back in this sense.
  for (std::size_t at = 0; at < keys.size(); at += KeyLength()) {
    const auto known = numbers.find(keys.substr(at, KeyLength()));
    if (known == numbers.end()) continue;
    const char *row, *computed;
    RETURN_IF_FAILED(lookup.Find(known->second, row, computed));
    found.append(reinterpret_cast<const char*>(&at), sizeof at).append(row, source.file->RowLength());
  }
  return {};
}

void KeyedRows::Keep(std::string_view keys, std::string_view found) {
  const std::size_t rowLength = work.file->RowLength();
  while (!found.empty()) {
    std::size_t at;
    std::memcpy(&at, found.data(), sizeof at);
    rows.emplace(keys.substr(at, KeyLength()), found.substr(sizeof at, rowLength));
    found.remove_prefix(sizeof at + rowLength);
  }
  // Has to follow the loop above: emplace would not replace a blank row that was put in first.
  for (std::size_t at = 0; at < keys.size(); at += KeyLength()) {
    const std::string_view value = keys.substr(at, KeyLength());
    if (!Knows(value)) rows.emplace(value, NewRow(value));
  }
}

std::string KeyedRows::NewRow(std::string_view value) const {
  std::string row(work.file->RowLength(), '\0');
  for (const qjVar& column : *work.table->columns) {
    const bool isText = column.offset >= 0 && column.type != qjVar::kNumeric;
    if (isText) std::fill_n(row.begin() + column.offset, column.length, ' ');
  }
  // The key goes in last, or the blanks of a text key column would overwrite it.
  std::ranges::copy(value, row.begin() + key.offset);
  return row;
}

Status KeyedRows::Fetch(std::string keys) {
  constexpr int kTag = 0;
  Communicator& grid = ccx.Grid();
  const int general = grid.Size() - 1;
  std::string mine, all;
  BroadcastWhole(grid, general, keys);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Look(keys, mine); }));
  const std::vector<std::int64_t> lengths = GatherOverGrid(grid, std::int64_t{std::ssize(mine)});
  const bool collects = grid.Rank() == general;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!collects) return Status();
    const auto total = std::accumulate(lengths.begin(), lengths.end(), std::int64_t{0});
    const std::size_t kept = keys.size() / KeyLength() * work.file->RowLength();  // a row for each key
    const Status status =
        TablesOf(ccx).Limit().CheckMemLimit(static_cast<double>(total) + static_cast<double>(kept));
    if (status.Ok()) all.resize(static_cast<std::size_t>(total));
    return status;
  }));
  if (!collects) return grid.Send(std::as_bytes(std::span(mine)), general, kTag), Status();

  std::span<std::byte> room = std::as_writable_bytes(std::span(all));
  // Receives in rank order and puts the own part last, which fills the buffer exactly, as this is
  // the last rank. With lengths 108, 0 and 216, rank 0 fills bytes 0 to 107 and the own part
  // starts at 108. Empty parts are sent and received too.
  for (int rank = 0; rank < general; ++rank) {
    const auto part = static_cast<std::size_t>(lengths[static_cast<std::size_t>(rank)]);
    grid.Receive(room.first(part), rank, kTag);
    room = room.subspan(part);
  }
  std::ranges::copy(std::as_bytes(std::span(mine)), room.begin());
  return Attempt([&] { return Keep(keys, all), Status(); });
}

}  // namespace zolt
