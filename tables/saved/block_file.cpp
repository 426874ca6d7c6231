/*
 * Reads the header of a block that is a file of its own and works out which bytes after it are
 * rows. Open checks the header before it derives anything from it; the other constructor gets the
 * same state from given runs instead. CheckSecret and FindChunks rely on that state, and
 * FindChunks hands it to the shared function that splits the rows into chunks.
 */
#include "tables/saved/block_file.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <utility>

namespace zolt {

// If the magic number is damaged the number of columns identifies the header. In a row these bytes would be
// part of an extremely small number.
bool HasHeader(const Descriptor& file, std::size_t columnCount) {
  BlockHead head{};
  const std::int64_t size = std::clamp<std::int64_t>(file.Size(), 0, offsetof(BlockHead, rows));
  const std::span bytes = std::as_writable_bytes(std::span(&head, 1)).first(static_cast<std::size_t>(size));
  const bool isRead = size > 0 && file.ReadAt(0, bytes).Ok();
  // A file that is empty or can't be read counts as having a header, so that its content isn't
  // taken for plain rows.
  return !isRead || std::ranges::equal(head.magic, BlockHead::kMagic) || head.columnCount == columnCount;
}

BlockFile::BlockFile(AreaReader rows, std::vector<StoredRun> runs, std::size_t itsRecordLength)
    : area(std::move(rows)), recordLength(itsRecordLength) {
  for (const StoredRun& run : runs) head.rows += run.rows;
  head.runs = std::move(runs);
  length = head.rows * static_cast<std::int64_t>(recordLength);
}

Status BlockFile::Open(Descriptor opened) {
  constexpr std::size_t kFixedPart = 44;
  const auto file = std::make_shared<const Descriptor>(std::move(opened));
  std::array<std::byte, kFixedPart> fixed;
  BlockHead block{};
  if (file->ReadAt(0, fixed).Failed()) return ZOLT_E_FILE_DAMAGED;
  std::memcpy(&block, fixed.data(), offsetof(BlockHead, blockSize));  // this part is the same in both formats
  const std::int64_t size = file->Size();
  const bool isEncrypted = block.flags & BlockHead::kEncrypted;
  // An encrypted block has its encryption record in the header too, so the header must have room
  // for both parts.
  const std::size_t shortest = kFixedPart + (isEncrypted ? sizeof head.encryption : 0);
  const bool isSound = std::ranges::equal(block.magic, BlockHead::kMagic) && block.rows >= 0 &&
                       block.recordLength > 0 && block.headerLength >= shortest && block.headerLength <= size;
  if (!isSound) return ZOLT_E_FILE_DAMAGED;
  // The runs stay empty until NumberRows sets them, because the header doesn't tell the block's
  // position in the table.
  head = {block.flags, block.rows, {}};
  recordLength = block.recordLength;
  const std::int64_t begin = block.headerLength;
  area = AreaOf(file, begin);
  length = size - begin;
  if (isEncrypted) {
    const std::span record = std::as_writable_bytes(std::span(&head.encryption, 1));
    // The record is at the end of the header and is located from there, which also works if the
    // header is longer than the minimum.
    RETURN_IF_FAILED(file->ReadAt(begin - std::ssize(record), record));
    if (head.encryption.version > 1) return ZOLT_E_CRYPT_VERSION;
    const std::int64_t encrypted = head.encryption.length;
    if (encrypted < 0 || encrypted > length || encrypted % std::int64_t{kCipherUnit} != 0)
      return ZOLT_E_FILE_DAMAGED;
    // From here on, anything after the encrypted bytes is ignored.
    length = encrypted;
  } else if (!Has(BlockHead::kCompressed)) {
    // Dividing avoids an overflow of the product for a damaged row count. With 100 bytes and
    // records of 8, up to 12 rows pass. Compressed rows skip this, as their count doesn't tell
    // their stored size.
    if (head.rows > length / std::int64_t{block.recordLength}) return ZOLT_E_FILE_DAMAGED;
    length = head.rows * std::int64_t{block.recordLength};
  }
  return {};
}

Status BlockFile::CheckSecret(const Secret& secret) const {
  if (!Has(BlockHead::kEncrypted)) return {};
  if (secret.IsEmpty()) return ZOLT_E_CRYPT_KEY_MISSING;
  return IsSaltOf(secret, head.encryption.salt) ? Status() : ZOLT_E_CRYPT_WRONG_KEY;
}

Status BlockFile::FindChunks(const Secret& secret, Sums sums, const MemoryLimit& limit,
                             std::vector<StoredChunk>& chunks) const {
  // The qualifier is needed because the method hides the free function of the same name.
  return zolt::FindChunks(head, area, static_cast<std::size_t>(length), recordLength, secret, sums, limit,
                          chunks);
}

}  // namespace zolt
