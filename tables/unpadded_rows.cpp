/*
 * Stores rows without their long runs of blanks. Pack turns a row into a chain of parts, each a
 * header with two lengths followed by the values; Add keeps these chains and writes a pointer to
 * each as its reference. Restore and Fill follow the references and put the blanks back. Unpad
 * converts a whole file: threads replace its blocks by blocks of references, which then go into a
 * new file.
 */
#include "tables/unpadded_rows.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <string>

#include "host/api/text.h"

namespace zolt {
namespace {

// A row consists of parts: values and the blanks that follow them.
struct Part {
  std::uint32_t values, blanks;  // bytes
};

void Pack(std::span<const std::byte> row, std::vector<std::byte>& packed) {
  constexpr std::size_t kFewest = 64, kAtOnce = 4096;  // blanks
  static const std::string blanks(kAtOnce, ' ');
  const char* const end = reinterpret_cast<const char*>(row.data()) + row.size();
  for (const char* begin = end - row.size(); begin < end;) {
    const auto left = static_cast<std::size_t>(end - begin);
    // Shorter runs stay among the values. A row of 10 letters, 100 blanks and 5 letters gives the
    // parts {10, 100} and {5, 0}: 31 bytes instead of 115, with 8 for each header.
    const void* const found = memmem(begin, left, blanks.data(), kFewest);
    const char* const first = found ? static_cast<const char*>(found) : end;
    const char* last = first;
    // Crosses those 100 blanks with one step of 64 and 36 single ones.
    for (const std::size_t step : {kAtOnce, kFewest, std::size_t{1}}) {
      while (static_cast<std::size_t>(end - last) >= step && std::memcmp(last, blanks.data(), step) == 0) {
        last += step;
      }
    }
    const Part part{static_cast<std::uint32_t>(first - begin), static_cast<std::uint32_t>(last - first)};
    const std::span head = std::as_bytes(std::span(&part, 1)),
                    values = std::as_bytes(std::span(begin, first));
    packed.insert(packed.end(), head.begin(), head.end());
    packed.insert(packed.end(), values.begin(), values.end());
    begin = last;
  }
}

}  // namespace

std::string_view TrimLong(std::string_view text) {
  static const std::string blanks(4096, ' ');
  // Large steps first, which leave fewer than 256 blanks to TrimRight.
  for (const std::size_t step : {blanks.size(), std::size_t{256}}) {
    while (text.ends_with(std::string_view(blanks).substr(0, step))) text.remove_suffix(step);
  }
  return TrimRight(text);
}

Status UnpaddedRows::Add(std::span<const std::byte> rows, const MemoryLimit& limit, std::byte* references) {
  std::vector<std::byte> packed;
  // Offsets, because `packed` may move while it grows. Pointers are made once the bytes are in
  // `copy`.
  std::vector<std::size_t> begins;
  // The length of `rows` must be a multiple of rowLength.
  for (; !rows.empty(); rows = rows.subspan(rowLength)) {
    begins.push_back(packed.size());
    Pack(rows.first(rowLength), packed);
  }
  RowMemory copy;
  RETURN_IF_FAILED(limit.Take(packed.size(), copy));
  std::ranges::copy(packed, copy.data());
  for (const std::size_t begin : begins) {
    const std::byte* const row = copy.data() + begin;
    std::memcpy(references, &row, sizeof row);
    references += sizeof row;
  }
  // Locked only for the list, so threads can pack their rows at the same time.
  const std::lock_guard guard(adding);
  copies.push_back(std::move(copy));
  return {};
}

const std::byte* UnpaddedRows::CopyOf(const std::byte* reference) {
  const std::byte* copy;
  std::memcpy(&copy, reference, sizeof copy);
  return copy;
}

void UnpaddedRows::Restore(const std::byte* copy, std::size_t begin, std::byte* target) const {
  // Writes the row from `begin` on. For the row in Pack, 20 skips 10 values and 10 blanks of the
  // first part, then writes 90 blanks and the 5 values of the second.
  for (std::size_t left = rowLength - begin; left > 0;) {
    Part part;
    // Parts follow values of any length, so they may be unaligned and are copied out.
    std::memcpy(&part, copy, sizeof part);
    copy += sizeof part;
    const std::size_t skipped = std::min<std::size_t>(begin, part.values),
                      skippedBlanks = std::min<std::size_t>(begin - skipped, part.blanks);
    begin -= skipped + skippedBlanks;
    target = std::copy_n(copy + skipped, part.values - skipped, target);
    target = std::fill_n(target, part.blanks - skippedBlanks, std::byte{' '});
    left -= part.values - skipped + part.blanks - skippedBlanks;
    copy += part.values;
  }
}

void UnpaddedRows::Fill(const FileBlock& block, std::byte* rows) const {
  const std::byte* reference = block.stored.data();
  for (std::int64_t i = 0; i < block.rows; ++i, reference += kReferenceLength, rows += rowLength) {
    Restore(CopyOf(reference), 0, rows);
  }
}

Status Unpad(ThreadPool& threads, std::shared_ptr<TableFile>& rows) {
  const auto view = std::make_shared<UnpaddedRows>(rows->RowLength());
  const MemoryLimit limit = rows->Limit();
  // Holds the old blocks, as `rows` is about to point to a new, empty file.
  std::vector<TableFile::Place> places(rows->Blocks().begin(), rows->Blocks().end());
  rows = std::make_shared<TableFile>(rows->RowLength(), limit);
  std::atomic<std::size_t> next = 0;
  const auto task = [&](PoolThread& thread) -> Status {
    BlockReader reader;
    // The counter gives each index to one thread, so `places` needs no lock.
    for (std::size_t i; (i = next++) < places.size() && !thread.MustStop();) {
      const FileBlock& block = *places[i].block;
      const std::byte* const plain = reader.ResolveView(block, limit);
      RowMemory references;
      if (!plain) return ZOLT_E_NO_MEMORY;
      RETURN_IF_FAILED(
          limit.Take(static_cast<std::size_t>(block.rows) * UnpaddedRows::kReferenceLength, references));
      RETURN_IF_FAILED(view->Add({plain, block.bytes}, limit, references.data()));
      // Each block gets `view`, which owns the packed rows that its references point to.
      places[i].block = std::make_shared<const FileBlock>(
          FileBlock{std::move(references), block.rows, block.bytes, true, view});
    }
    return {};
  };
  RETURN_IF_FAILED(threads.Run(std::clamp(places.size(), std::size_t{1}, threads.Size()), task));
  // Done after all threads, which finish in any order, so that the blocks keep their old order and
  // numbers.
  for (TableFile::Place& place : places) rows->ShareBlock(std::move(place.block), nullptr, place.numbers);
  return {};
}

}  // namespace zolt
