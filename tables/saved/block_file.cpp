#include "tables/saved/block_file.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace zolt {

Status BlockFile::Open(Descriptor opened) {
  constexpr std::size_t kFixedPart = 44;
  file = std::move(opened);
  std::array<std::byte, kFixedPart> fixed;
  BlockHead block{};
  if (file.ReadAt(0, fixed).Failed()) return ZOLT_E_HDFS_890;
  std::memcpy(&block, fixed.data(), offsetof(BlockHead, blockSize));  // the same in both
  const std::int64_t size = file.Size();
  const bool isEncrypted = block.flags & BlockHead::kEncrypted;
  const std::size_t shortest = kFixedPart + (isEncrypted ? sizeof head.encryption : 0);
  const bool isSound = std::ranges::equal(block.magic, BlockHead::kMagic) && block.rows >= 0 &&
                       block.recordLength > 0 && block.headerLength >= shortest && block.headerLength <= size;
  if (!isSound) return ZOLT_E_HDFS_890;
  head = {block.flags, block.rows, {}};
  recordLength = block.recordLength;
  begin = block.headerLength;
  length = size - begin;
  if (isEncrypted) {
    const std::span record = std::as_writable_bytes(std::span(&head.encryption, 1));
    RETURN_IF_FAILED(file.ReadAt(begin - std::ssize(record), record));
    if (head.encryption.version > 1) return ZOLT_E_HDFS_A14;
    const std::int64_t encrypted = head.encryption.length;
    if (encrypted < 0 || encrypted > length || encrypted % std::int64_t{kCipherUnit} != 0)
      return ZOLT_E_HDFS_890;
    length = encrypted;
  } else if (!Has(BlockHead::kCompressed)) {
    if (head.rows > length / std::int64_t{block.recordLength}) return ZOLT_E_HDFS_890;
    length = head.rows * std::int64_t{block.recordLength};
  }
  return {};
}

Status BlockFile::CheckSecret(const Secret& secret) const {
  if (!Has(BlockHead::kEncrypted)) return {};
  if (secret.IsEmpty()) return ZOLT_E_HDFS_A11;
  return IsSaltOf(secret, head.encryption.salt) ? Status() : ZOLT_E_HDFS_A0F;
}

Status BlockFile::FindPieces(const Secret& secret, Sums sums, const MemoryLimit& limit,
                             std::vector<RowPiece>& pieces) const {
  const auto area = [this](std::size_t place, std::size_t count, const MemoryLimit& ofRows,
                           RowMemory& bytes) {
    return ReadBytes(file, begin + static_cast<std::int64_t>(place), count, ofRows, bytes);
  };
  return zolt::FindPieces(head, area, static_cast<std::size_t>(length), recordLength, secret, sums, limit,
                          pieces);
}

}  // namespace zolt
