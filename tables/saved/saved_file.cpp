/*
 * Opens a table file, checks the headers of its blocks and finds their rows. Open must succeed
 * first, since the other methods use its size, block count and first header. ReadHead compares
 * each block that it reads with this header, and FindChunks passes the place of the rows on to
 * zolt::FindChunks. Bytes after opening come through Find, either from the file or from the blocks
 * that Hold has mapped.
 */
#include "tables/saved/saved_file.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "tables/saved/block_rows.h"

namespace zolt {
namespace {

constexpr Status kDamaged = ZOLT_E_FILE_DAMAGED;

// The description of the table without the fields that differ between blocks.
std::vector<std::byte> CommonPart(std::span<const std::byte> description) {
  // The description must have at least the 96 bytes of the head. With the varying fields set to 0,
  // headers of the same file can be compared byte by byte.
  std::vector<std::byte> common(description.begin(), description.end());
  BlockHead head;
  std::memcpy(&head, common.data(), sizeof head);
  head.rows = head.usedBytes = head.allRows = 0;
  head.allBlocks = head.sumOfRows = head.sumOfHeader = 0;
  std::memcpy(common.data(), &head, sizeof head);
  return common;
}

}  // namespace

Status SavedFile::Open(Descriptor opened) {
  constexpr std::uint32_t kLongestHeader = 256u << 20;
  constexpr std::uint32_t kKnownFlags =
      BlockHead::kReplaced | BlockHead::kPartitioned | BlockHead::kCompressed | BlockHead::kEncrypted;
  file = std::move(opened);
  size = file.Size();
  BlockHead& head = first;
  if (file.ReadAt(0, std::as_writable_bytes(std::span(&head, 1))).Failed()) return kDamaged;
  // Unknown flags could change how the rows are stored, so they are refused. As the header has at
  // least 96 bytes and fits into a block, the block size is positive and can be a divisor below.
  const bool isSound = std::ranges::equal(head.magic, BlockHead::kMagic) && !(head.flags & ~kKnownFlags) &&
                       head.headerLength >= sizeof head && head.headerLength <= kLongestHeader &&
                       head.headerLength <= head.blockSize && head.headerLength <= size;
  if (!isSound) return kDamaged;
  header.resize(head.headerLength);
  RETURN_IF_FAILED(file.ReadAt(0, header));
  // Rounds up: 2500 bytes in blocks of 1000 are 2499 / 1000 + 1 = 3 blocks.
  blockCount = static_cast<std::size_t>((size - 1) / head.blockSize + 1);
  hasSums = head.HasSums();
  // The number of blocks reveals a file that lost whole blocks at its end. Without sums, allBlocks
  // is 0 and can't be compared.
  if (hasSums && (head.sumOfHeader != HeaderChecksum(header, 0) || head.allBlocks != blockCount))
    return kDamaged;
  sharedBytes = ReadFileHeader(header, table);
  return sharedBytes > 0 ? Status() : kDamaged;
}

std::int64_t SavedFile::PlaceOf(std::size_t block) const {
  // The last block may be shorter. With 2500 bytes in blocks of 1000, block 3 begins at 2500,
  // which is also where block 2 ends.
  return std::min(static_cast<std::int64_t>(block * table.blockSize), size);
}

Status SavedFile::Find(std::int64_t begin, std::size_t length, const MemoryLimit& limit,
                       RowMemory& bytes) const {
  // Compares correctly even if begin lies behind the end of the file and the difference is
  // negative.
  if (std::cmp_greater(length, size - begin)) return kDamaged;
  if (!mapped) return ReadBytes(file, begin, length, limit, bytes);
  // Once blocks are mapped, only places within them may be requested.
  bytes = mapped.Part(static_cast<std::size_t>(begin - mappedFrom), length);
  return FileMemory::Fetch({bytes.data(), length}) ? Status() : kDamaged;
}

Status SavedFile::ReadHead(std::size_t block, BlockHead& head, BlockRowsHead& rows) const {
  const std::int64_t begin = PlaceOf(block);
  RowMemory bytes;
  RETURN_IF_FAILED(Find(begin, header.size(), {.percent = 0}, bytes));
  const std::span own(bytes.data(), bytes.size());
  // Ignores the padding of the header, in which other writers leave arbitrary data.
  if (CommonPart(own.first(sharedBytes)) != CommonPart(std::span(header).first(sharedBytes))) return kDamaged;
  std::memcpy(&head, own.data(), sizeof head);
  rows = {table.flags, head.rows, {}};
  if (hasSums) {
    // Includes the number of the block, so blocks that have changed places are detected.
    if (head.sumOfHeader != HeaderChecksum(own, block)) return kDamaged;
    rows.sum = head.sumOfRows;
    rows.runs = ReadRuns(own, sharedBytes);
  }
  // Limits the value before it is used in sums, so these can't overflow.
  if (head.usedBytes < 0 || head.usedBytes > size) return kDamaged;
  const auto fixed = static_cast<std::int64_t>(header.size());
  // The used bytes include the header unless the rows are encrypted. With a header of 1104 bytes,
  // 4000 bytes of rows are stored as 5104 if plain or compressed and as 4000 if encrypted.
  std::int64_t length = head.usedBytes - fixed;
  if (table.Has(BlockHead::kEncrypted)) {
    EncryptionRecord& encryption = rows.encryption;
    std::memcpy(&encryption, own.data() + own.size() - sizeof encryption, sizeof encryption);
    if (encryption.version > 1) return ZOLT_E_CRYPT_VERSION;
    if (encryption.length != head.usedBytes) return kDamaged;
    length = head.usedBytes;
  }
  // All blocks have the same size, except that the last one ends with its rows if these are compressed or
  // encrypted.
  const std::int64_t end = begin + fixed + length;
  const bool isLast = block + 1 == blockCount;
  const bool isPlain = !(table.flags & (BlockHead::kCompressed | BlockHead::kEncrypted));
  const std::int64_t room = static_cast<std::int64_t>(table.blockSize) - fixed;
  // If the last block begins at 2000 and blocks have 1000 bytes, a plain file must have 3000
  // bytes. A compressed one whose rows end at 2500 must have exactly 2500.
  const bool isWhole = !isLast || (isPlain ? size - begin == head.blockSize : size == end);
  return isWhole && length >= 0 && length <= room && head.rows >= 0 ? Status() : kDamaged;
}

Status SavedFile::CheckSecret(const Secret& secret) const {
  if (!table.Has(BlockHead::kEncrypted)) return {};
  if (secret.IsEmpty()) return ZOLT_E_CRYPT_KEY_MISSING;
  BlockHead head;
  BlockRowsHead rows;
  // Only the first block is read, so a wrong key is reported before any rows are decrypted.
  RETURN_IF_FAILED(ReadHead(0, head, rows));
  return IsSaltOf(secret, rows.encryption.salt) ? Status() : ZOLT_E_CRYPT_WRONG_KEY;
}

void SavedFile::Hold(std::size_t firstBlock, std::size_t endBlock, const MemoryLimit& limit) {
  // Nothing is mapped in these cases, and Find continues to read from the file.
  if (table.Has(BlockHead::kEncrypted) || firstBlock == endBlock) return;
  mappedFrom = PlaceOf(firstBlock);
  mapped = limit.Map(file, mappedFrom, static_cast<std::size_t>(PlaceOf(endBlock) - mappedFrom));
}

Status SavedFile::CheckGap(std::int64_t begin, std::int64_t end, const MemoryLimit& limit) const {
  if (begin == end) return {};
  const auto length = static_cast<std::size_t>(end - begin);
  RowMemory bytes;
  RETURN_IF_FAILED(Find(begin, length, limit, bytes));
  const std::byte* const all = bytes.data();
  // Comparing the bytes with themselves shifted by one shows that each equals the next, so all are
  // 0 if the first is. The gap has at least one byte here.
  const bool isEmpty = all[0] == std::byte{} && std::memcmp(all, all + 1, length - 1) == 0;
  return isEmpty ? Status() : kDamaged;
}

Status SavedFile::FindChunks(std::size_t block, const Secret& secret, Sums sums, const MemoryLimit& limit,
                             std::vector<StoredChunk>& chunks) {
  BlockHead head;
  BlockRowsHead rows;
  RETURN_IF_FAILED(ReadHead(block, head, rows));
  // Keeps a pointer to this object, which must therefore stay in place as long as the function is
  // used. Places count from the end of the header.
  const auto area = [this, begin = PlaceOf(block) + std::ssize(header)](
                        std::size_t place, std::size_t length, const MemoryLimit& ofRows, RowMemory& bytes) {
    return Find(begin + static_cast<std::int64_t>(place), length, ofRows, bytes);
  };
  const std::size_t headerBytes = table.Has(BlockHead::kEncrypted) ? 0 : header.size();
  const std::size_t length = static_cast<std::size_t>(head.usedBytes) - headerBytes;
  if (hasSums) {
    const std::int64_t end = PlaceOf(block) + static_cast<std::int64_t>(header.size() + length);
    // The sum of the rows doesn't cover the space up to the next block, so it is checked
    // separately to be zeros.
    RETURN_IF_FAILED(CheckGap(end, PlaceOf(block + 1), limit));
  }
  // Adds up over calls, so a block that is found twice counts twice.
  foundRows += head.rows;
  return zolt::FindChunks(rows, area, length, table.recordLength, secret, sums, limit, chunks);
}

}  // namespace zolt
