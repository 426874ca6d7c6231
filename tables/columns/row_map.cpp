/*
 * Converts rows according to a list of moves. The constructor splits the moves into plain ones,
 * which it joins where possible, and texts to be recoded. SetValues carries out both groups;
 * MakeRow first lays down a blank row if the moves leave gaps. Threads can share a map because
 * converting changes nothing in it but the record of the first unfit text, which has a lock.
 */
#include "tables/columns/row_map.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

#include "host/api/missing.h"

namespace zolt {
namespace {

using Moves = std::vector<RowMap::Move>;

// Combines moves of adjacent values.
Moves Join(const Moves& moves) {
  Moves joined;
  for (const RowMap::Move& move : moves) {
    // Recoded texts can change their length, so SetValues handles them one by one in a second
    // loop.
    if (move.recoding.from) continue;
    if (!joined.empty()) {
      RowMap::Move& last = joined.back();
      const auto length = static_cast<std::int64_t>(last.length);
      // Moves of 8 bytes from 0 to 8 and from 8 to 16 become one of 16 bytes from 0 to 8. Only
      // neighbours in the list are joined.
      const bool isNext = move.from == last.from + length && move.to == last.to + length;
      // SetValues reverses all bytes of a swapped move, so joining two would also exchange their
      // values.
      if (isNext && move.isComputed == last.isComputed && !move.swapsBytes && !last.swapsBytes) {
        last.length += move.length;
        continue;
      }
    }
    joined.push_back(move);
  }
  return joined;
}

}  // namespace

// The first text that the target encoding couldn't represent, found by any thread.
struct RowMap::FirstUnfit {
  std::mutex lock;
  std::optional<UnencodableText> first;
};

RowMap::RowMap(const qjVarList& columns, std::size_t rowLength, std::vector<Move> itsMoves)
    : blankRow(rowLength, '\0'), moves(Join(itsMoves)) {
  std::ranges::copy_if(itsMoves, std::back_inserter(recoded),
                       [](const Move& move) { return move.recoding.from != nullptr; });
  // Copies of the map share this record.
  if (!recoded.empty()) unfit = std::make_shared<FirstUnfit>();
  std::size_t bytes = 0;
  std::vector<bool> isMoved(rowLength);
  for (const qjVar& column : columns) {
    if (column.offset < 0) continue;
    const auto length = static_cast<std::size_t>(column.length);
    char* const place = blankRow.data() + column.offset;
    std::fill_n(place, length, ' ');
    if (column.type == qjVar::kNumeric) std::memcpy(place, &kMissing, sizeof kMissing);
    bytes += length;
  }
  for (const Move& move : itsMoves) std::fill_n(isMoved.begin() + move.to, move.length, true);
  const auto moved = std::ranges::count(isMoved, true);
  // A text of 10 bytes in a space of 16 leaves 6 bytes unset, so such rows need the blank row
  // first.
  coversRow = std::cmp_equal(moved, rowLength);
  // Padding doesn't count here, since it may be copied along with the whole row.
  isIdentity = std::cmp_equal(moved, bytes) && std::ranges::all_of(itsMoves, [](const Move& move) {
                 return move.from == move.to && !move.isComputed && !move.swapsBytes && !move.recoding.from;
               });
}

void RowMap::SetValues(const char* row, const char* computed, char* target) const {
  for (const auto& [isComputed, from, to, length, swapsBytes, recoding] : moves) {
    const char* const value = (isComputed ? computed : row) + from;
    if (length == sizeof(double)) {
      std::memcpy(target + to, value, sizeof(double));  // avoids a function call
    } else {
      std::memcpy(target + to, value, length);
    }
    if (swapsBytes) std::reverse(target + to, target + to + length);
  }
  for (const Move& move : recoded) {
    const char* const value = (move.isComputed ? computed : row) + move.from;
    // `recoding.length` is the width of the source column, `move.length` that of the target.
    Recode(move, TrimRight(std::string_view(value, move.recoding.length)), target + move.to);
  }
}

void RowMap::Recode(const Move& move, std::string_view text, char* target) const {
  const Recoding& recoding = move.recoding;
  std::string bytes;
  bool isRepresentable = true;
  if (!IsAscii(text)) {
    const Text characters = recoding.from->Decode(text);
    isRepresentable = recoding.to->Has(characters);
    bytes = recoding.to->Encode(characters);
  }
  // ASCII texts weren't converted, so `bytes` is empty and the text itself is used.
  const std::string_view converted = bytes.empty() ? text : bytes;
  if (isRepresentable && converted.size() <= move.length) {
    std::fill(std::ranges::copy(converted, target).out, target + move.length, ' ');
    return;
  }
  // Also for texts that are too long: the whole field is marked instead of keeping a part.
  std::fill_n(target, move.length, kSubstitute);
  if (recoding.unencodable == Unencodable::Substitute) return;
  const std::lock_guard guard(unfit->lock);
  if (!unfit->first) unfit->first = {recoding.from->Decode(text), recoding.to->Name()};
}

std::optional<RowMap::UnencodableText> RowMap::FindUnencodable() const {
  if (!unfit) return {};
  const std::lock_guard guard(unfit->lock);
  return unfit->first;
}

RowMap::Recoding RecodingOf(const qjVar& column, const Transcoder& from, const Transcoder& to) {
  // An empty recoding makes the move a plain copy.
  if (&from == &to || column.type == qjVar::kNumeric) return {};
  return {&from, &to, static_cast<std::size_t>(column.length)};
}

qjVar RecodedColumn(qjVar column, const Transcoder& from, const Transcoder& to) {
  if (&from == &to || column.type == qjVar::kNumeric) return column;
  // A negative width would become huge as an unsigned number, so it counts as 0.
  for (std::int64_t* const bytes : {&column.length, &column.formatWidth}) {
    *bytes = static_cast<std::int64_t>(
        to.RoomFor(static_cast<std::size_t>(std::max<std::int64_t>(*bytes, 0)), from));
  }
  return column;
}

}  // namespace zolt
