#include "tables/saved/block_writer.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "host/api/check_sum.h"
#include "tables/saved/block_rows.h"

namespace zolt {
namespace {

std::size_t MostWaiting(const StoredTable& table) {
  constexpr std::size_t kUsual = std::size_t{1} << 20, kMost = 32 * kUsual;
  return kMost / std::max(table.recordLength, kUsual);
}

void AddRun(std::vector<StoredRun>& runs, std::int64_t number, std::int64_t rows) {
  if (runs.empty() || runs.back().number + runs.back().rows != number) runs.push_back({number, 0});
  runs.back().rows += rows;
}

}  // namespace

BlockWriter::BlockWriter(const StoredTable& itsTable, Callbacks itsCallbacks)
    : table(itsTable),
      callbacks(std::move(itsCallbacks)),
      capacity(table.blockSize - callbacks.headerLength -
               (table.Has(BlockHead::kCompressed) ? kChunkEnd : 0)),
      mostWaiting(MostWaiting(table)),
      isInMemory(!callbacks.write || table.Has(BlockHead::kEncrypted)),
      turns([this](Rows& rows) { return Arrange(rows); }, static_cast<std::int64_t>(mostWaiting)) {}

BlockWriter::SharedBlock BlockWriter::NewBlock() {
  auto block = std::make_shared<Block>();
  if (isInMemory) {
    const std::lock_guard guard(lock);
    if (!spare.empty()) {
      block->bytes = std::move(spare.back());
      spare.pop_back();
    }
  }
  if (isInMemory && !block->bytes) block->bytes = RowMemory(table.blockSize);
  block->place = callbacks.nextPlace();
  if (table.Has(BlockHead::kEncrypted)) block->salt = callbacks.newSalt();
  return block;
}

// Determines the positions of the rows. Rows that don't fit into the current block begin the next one.
// Uncompressed rows can be split between blocks.
Status BlockWriter::Arrange(Rows& rows) {
  std::vector<Copy> copies;
  const auto needRoom = [&](std::size_t bytes) {
    if (current && capacity - current->used >= bytes) return;
    if (current) copies.push_back({std::exchange(current, nullptr), 0, {}});
    current = NewBlock();
  };
  if (current && current->rows > 0) needRoom(std::min(rows.together, capacity));
  for (const auto& [bytes, count] : rows.chunks) {
    const std::size_t unit = table.Has(BlockHead::kCompressed) ? bytes.size() : table.recordLength;
    if (unit > capacity) return ZOLT_E_PIECE_TOO_LARGE;
    for (std::span rest = bytes; !rest.empty();) {
      needRoom(unit);
      const std::size_t room = (capacity - current->used) / unit * unit;
      const std::span taken = rest.first(std::min(rest.size(), room));
      rest = rest.subspan(taken.size());
      Copy* const last = copies.empty() ? nullptr : &copies.back();
      if (last && last->block == current && last->bytes.data() + last->bytes.size() == taken.data()) {
        last->bytes = {last->bytes.data(), last->bytes.size() + taken.size()};
      } else {
        copies.push_back({current, current->used, taken});
        ++current->users;
      }
      current->used += taken.size();
      const std::int64_t added =
          table.Has(BlockHead::kCompressed) ? count : static_cast<std::int64_t>(taken.size() / unit);
      current->rows += added;
      if (rows.number >= 0) AddRun(current->runs, std::exchange(rows.number, rows.number + added), added);
    }
  }
  const std::lock_guard guard(lock);
  arranged.push_back({std::move(rows.memory), std::move(copies)});
  return {};
}

std::optional<BlockWriter::Arranged> BlockWriter::TakeArranged() {
  const std::lock_guard guard(lock);
  if (arranged.empty()) return {};
  Arranged first = std::move(arranged.front());
  arranged.pop_front();
  return first;
}

// Writes the rows that are ready, including those of other threads. The system lets only one thread at a time
// write to a file, so the other threads leave their rows to it and continue, unless too many are waiting.
Status BlockWriter::PlaceArranged() {
  std::unique_lock turn(writing, std::defer_lock);
  if (!isInMemory && !turn.try_lock()) {
    {
      const std::lock_guard guard(lock);
      if (arranged.size() < mostWaiting) return {};
    }
    turn.lock();
  }
  while (const std::optional<Arranged> rows = TakeArranged()) RETURN_IF_FAILED(Place(*rows));
  return {};
}

Status BlockWriter::Place(const Arranged& rows) {
  for (const auto& [block, offset, bytes] : rows.copies) {
    if (isInMemory && !bytes.empty()) std::memcpy(block->bytes.data() + offset, bytes.data(), bytes.size());
    if (!isInMemory && !bytes.empty()) RETURN_IF_FAILED(WriteThrough(*block, offset, bytes));
    RETURN_IF_FAILED(Release(block));
  }
  return {};
}

Status BlockWriter::WriteThrough(Block& block, std::size_t offset, std::span<const std::byte> bytes) const {
  block.sum = CheckSum(bytes, block.sum);
  return callbacks.write(block.place, offset, bytes);
}

Status BlockWriter::Add(std::size_t turn, Rows rows) {
  RETURN_IF_FAILED(turns.Add(static_cast<std::int64_t>(turn), std::move(rows)));
  return PlaceArranged();
}

Status BlockWriter::Finish() {
  RETURN_IF_FAILED(PlaceArranged());
  return current ? Release(std::exchange(current, nullptr)) : Status();
}

Status BlockWriter::AddEmptyBlock() { return Release(NewBlock()); }

Status BlockWriter::Release(const SharedBlock& block) {
  if (--block->users > 0) return {};
  RETURN_IF_FAILED(Write(*block));
  const std::lock_guard guard(lock);
  if (block->bytes) spare.push_back(std::move(block->bytes));
  return {};
}

Status BlockWriter::Write(Block& block) {
  if (table.Has(BlockHead::kCompressed)) {
    constexpr std::array<std::byte, kChunkEnd> kEnd{};
    if (isInMemory) {
      std::ranges::copy(kEnd, block.bytes.data() + block.used);
    } else {
      RETURN_IF_FAILED(WriteThrough(block, block.used, kEnd));
    }
    block.used += kChunkEnd;
  }
  Finished finished{block.bytes, block.used, block.rows, block.place, block.sum, {}, block.runs};
  if (table.Has(BlockHead::kEncrypted)) {
    const std::size_t padded = (block.used + kCipherUnit - 1) / kCipherUnit * kCipherUnit;
    std::memset(block.bytes.data() + block.used, 0, padded - block.used);
    const std::span rows(block.bytes.data(), padded);
    finished.encryption = {1, checkSumV1(rows, block.salt), static_cast<std::int64_t>(padded), block.salt};
    finished.used = padded;
    RETURN_IF_FAILED(Encrypt(callbacks.secret, block.salt, rows));
  }
  return callbacks.put(finished);
}

Status BlockFileWriter::Write(std::int64_t place, std::size_t offset, std::span<const std::byte> rows) const {
  const std::int64_t begin = place + static_cast<std::int64_t>(header.size() + offset);
  RETURN_IF_FAILED(file.WriteAt(begin, rows));
  file.BeginFlush(begin, rows.size());
  return {};
}

Status BlockFileWriter::Put(const BlockWriter::Finished& block) {
  const std::span<const std::byte> whole(block.bytes.data(), block.bytes ? block.used : 0);
  if (block.bytes) RETURN_IF_FAILED(Write(block.place, 0, whole));
  BlockHead head;
  std::vector<std::byte> bytes = header;
  std::memcpy(&head, bytes.data(), sizeof head);
  head.rows = block.rows;
  head.sumOfRows = block.bytes ? CheckSum(whole) : block.sum;
  head.usedBytes = static_cast<std::int64_t>(header.size() + block.used);
  if (table.Has(BlockHead::kEncrypted)) {
    head.usedBytes = block.encryption.length;
    std::memcpy(bytes.data() + bytes.size() - sizeof block.encryption, &block.encryption,
                sizeof block.encryption);
  }
  if (table.mostRuns > 0) WriteRuns(table, block.runs, bytes);
  ++count;
  std::memcpy(bytes.data(), &head, sizeof head);
  if (block.place == 0) {
    first = std::move(bytes);
  } else {
    RETURN_IF_FAILED(WriteHeader(block.place, bytes));
  }
  // Uncompressed blocks have their full size. The system reads the unwritten part as zeros.
  const bool isPlain = !(table.flags & (BlockHead::kCompressed | BlockHead::kEncrypted));
  if (!isPlain || header.size() + block.used == table.blockSize) return {};
  constexpr std::byte kLast{};
  const std::int64_t end = block.place + static_cast<std::int64_t>(table.blockSize);
  return file.WriteAt(end - 1, {&kLast, 1});
}

Status BlockFileWriter::Finish(std::int64_t allRows, std::int64_t allBlocks) {
  if (first.empty()) return {};
  BlockHead head;
  std::memcpy(&head, first.data(), sizeof head);
  head.allRows = allRows;
  head.allBlocks = static_cast<std::uint32_t>(allBlocks);
  std::memcpy(first.data(), &head, sizeof head);
  return WriteHeader(0, first);
}

Status BlockFileWriter::WriteHeader(std::int64_t place, std::span<std::byte> bytes) const {
  const std::size_t block = static_cast<std::size_t>(place) / table.blockSize;
  const std::uint32_t sum = HeaderChecksum(bytes, block);
  std::memcpy(bytes.data() + offsetof(BlockHead, sumOfHeader), &sum, sizeof sum);
  return file.WriteAt(place, bytes);
}

}  // namespace zolt
