#include "tables/saved/block_writer.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "tables/saved/row_area.h"

namespace zolt {
namespace {

// How many turns may wait for a thread that is late, without taking much memory.
std::int64_t MostWaiting(const StoredTable& table) {
  constexpr std::size_t kUsual = std::size_t{1} << 20, kMost = 32 * kUsual;
  return static_cast<std::int64_t>(kMost / std::max(table.recordLength, kUsual));
}

}  // namespace

BlockWriter::BlockWriter(const StoredTable& itsTable, Surroundings itsSurroundings)
    : table(itsTable),
      surroundings(std::move(itsSurroundings)),
      capacity(table.blockSize - surroundings.headerLength -
               (table.Has(BlockHead::kCompressed) ? kPieceEnd : 0)),
      turns([this](Rows& rows) { return Arrange(rows); }, MostWaiting(table)) {}

BlockWriter::SharedBlock BlockWriter::NewBlock() {
  auto block = std::make_shared<Block>();
  {
    const std::lock_guard guard(lock);
    if (!spare.empty()) {
      block->bytes = std::move(spare.back());
      spare.pop_back();
    }
  }
  if (!block->bytes) block->bytes = RowMemory(table.blockSize);
  block->used = surroundings.headerLength;
  block->place = surroundings.nextPlace();
  if (table.Has(BlockHead::kEncrypted)) block->salt = surroundings.newSalt();
  return block;
}

// Finds room for the pieces: what doesn't fit into the current block begins the next one. Rows that aren't
// compressed may be taken apart.
Status BlockWriter::Arrange(Rows& rows) {
  const std::size_t end = surroundings.headerLength + capacity;
  std::vector<Copy> copies;
  const auto needRoom = [&](std::size_t bytes) {
    if (current && end - current->used >= bytes) return;
    if (current) copies.push_back({std::exchange(current, nullptr), 0, {}});
    current = NewBlock();
  };
  if (current && current->rows > 0) needRoom(std::min(rows.together, capacity));
  for (const auto& [bytes, count] : rows.pieces) {
    const std::size_t unit = table.Has(BlockHead::kCompressed) ? bytes.size() : table.recordLength;
    if (unit > capacity) return ZOLT_E_HDFS_9E2;
    for (std::span rest = bytes; !rest.empty();) {
      needRoom(unit);
      const std::size_t room = (end - current->used) / unit * unit;
      const std::span taken = rest.first(std::min(rest.size(), room));
      rest = rest.subspan(taken.size());
      copies.push_back({current, current->used, taken});
      ++current->users;
      current->used += taken.size();
      current->rows +=
          table.Has(BlockHead::kCompressed) ? count : static_cast<std::int64_t>(taken.size() / unit);
    }
  }
  const std::lock_guard guard(lock);
  arranged.push_back({std::move(rows.memory), std::move(copies)});
  return {};
}

// Those who are waited for have others' rows to copy, too.
Status BlockWriter::CopyArranged() {
  std::vector<Arranged> mine;
  {
    const std::lock_guard guard(lock);
    mine.swap(arranged);
  }
  for (const Arranged& rows : mine) {
    for (const auto& [block, offset, bytes] : rows.copies) {
      if (!bytes.empty()) std::memcpy(block->bytes.data() + offset, bytes.data(), bytes.size());
      RETURN_IF_FAILED(LetGo(block));
    }
  }
  return {};
}

Status BlockWriter::Add(std::size_t turn, Rows rows) {
  RETURN_IF_FAILED(turns.Add(static_cast<std::int64_t>(turn), std::move(rows)));
  return CopyArranged();
}

Status BlockWriter::Finish() { return current ? LetGo(std::exchange(current, nullptr)) : Status(); }

Status BlockWriter::AddEmptyBlock() { return LetGo(NewBlock()); }

Status BlockWriter::LetGo(const SharedBlock& block) {
  if (--block->users > 0) return {};
  RETURN_IF_FAILED(Write(*block));
  const std::lock_guard guard(lock);
  if (block->bytes) spare.push_back(std::move(block->bytes));
  return {};
}

Status BlockWriter::Write(Block& block) {
  if (table.Has(BlockHead::kCompressed)) {
    std::memset(block.bytes.data() + block.used, 0, kPieceEnd);
    block.used += kPieceEnd;
  }
  Finished finished{block.bytes, block.used, block.rows, block.place, {}};
  if (table.Has(BlockHead::kEncrypted)) {
    const std::size_t length = block.used - surroundings.headerLength;
    const std::size_t padded = (length + kCipherUnit - 1) / kCipherUnit * kCipherUnit;
    std::memset(block.bytes.data() + block.used, 0, padded - length);
    const std::span rows(block.bytes.data() + surroundings.headerLength, padded);
    finished.encryption = {1, checkSumV1(rows, block.salt), static_cast<std::int64_t>(padded), block.salt};
    finished.used = surroundings.headerLength + padded;
    RETURN_IF_FAILED(Encrypt(surroundings.secret, block.salt, rows));
  }
  return surroundings.put(finished);
}

Status FileOfBlocks::Put(const BlockWriter::Finished& block) const {
  std::byte* const bytes = block.bytes.data();
  BlockHead head;
  std::ranges::copy(header, bytes);
  std::memcpy(&head, bytes, sizeof head);
  head.rows = block.rows;
  head.usedBytes = static_cast<std::int64_t>(block.used);
  if (table.Has(BlockHead::kEncrypted)) {
    head.usedBytes = block.encryption.length;
    std::memcpy(bytes + header.size() - sizeof block.encryption, &block.encryption, sizeof block.encryption);
  }
  std::memcpy(bytes, &head, sizeof head);
  // Plain blocks are written whole. Nothing of what the memory held before leaves it.
  const bool isWhole = !(table.flags & (BlockHead::kCompressed | BlockHead::kEncrypted));
  std::memset(bytes + block.used, 0, isWhole ? table.blockSize - block.used : 0);
  const std::size_t written = isWhole ? table.blockSize : block.used;
  if (file.WriteAt(block.place, {bytes, written}).Failed()) return ZOLT_E_CLIENT_IO;
  file.BeginFlush(block.place, written);
  return {};
}

}  // namespace zolt
