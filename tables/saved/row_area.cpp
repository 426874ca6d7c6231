/*
 * Compresses rows to pieces, and adds the area of a block to a table file. AddArea decrypts the
 * area as a whole before it looks for pieces or plain rows, then compares the number of rows in
 * the target with that in the head. AddPieces walks through what WritePiece has written, piece by
 * piece.
 */
#include "tables/saved/row_area.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "host/api/compression.h"

namespace zolt {
namespace {

Status AddPieces(const RowMemory& area, TableFile& target) {
  constexpr std::uint64_t kMostShrunk = 1032;  // how much shorter a stream can be than its data
  for (std::size_t begin = 0;;) {
    const std::span rest = std::span(area.data(), area.size()).subspan(begin);
    PieceHead head{};
    // Fewer bytes than a PieceHead may be left, as the end mark has only eight. The missing ones
    // stay 0.
    std::ranges::copy(rest.first(std::min(rest.size(), sizeof head)),
                      std::as_writable_bytes(std::span(&head, 1)).begin());
    if (rest.size() >= kPieceEnd && head.bytes == 0) return {};
    // The size is tested first, so the subtraction can't wrap around. A stream of 10 bytes may
    // claim up to 11351 bytes of rows, because 11352 / 1032 is 11.
    const bool isSound = rest.size() >= sizeof head && head.bytes <= rest.size() - sizeof head &&
                         head.plainBytes / kMostShrunk <= head.bytes;
    if (!isSound) return ZOLT_E_HDFS_890;
    const Status status = target.AddCompressedBufToFile(area.Part(begin + sizeof head, head.bytes),
                                                        static_cast<std::size_t>(head.plainBytes));
    if (status.Failed()) return status == ZOLT_E_INVALID_OPTION ? ZOLT_E_HDFS_890 : status;
    begin += sizeof head + head.bytes;
  }
}

}  // namespace

std::uint32_t checkSumV1(std::span<const std::byte> rows, const Salt& salt) {
  const auto add = [](std::uint32_t sum, std::byte byte) {
    return sum + std::to_integer<std::uint32_t>(byte);
  };
  // Begins with the bytes of the salt and wraps around at 32 bits.
  return std::accumulate(rows.begin(), rows.end(), std::accumulate(salt.begin(), salt.end(), 0u, add), add);
}

std::size_t PieceBound(std::size_t bytes) { return sizeof(PieceHead) + CompressBound(bytes); }

std::span<const std::byte> WritePiece(std::span<const std::byte> rows, std::span<std::byte> target) {
  // The stream is written before its head, which needs its length. The target must have at least
  // PieceBound bytes for these rows.
  const PieceHead head{Compress(rows, target.subspan(sizeof head)), rows.size()};
  std::memcpy(target.data(), &head, sizeof head);
  return target.first(sizeof head + head.bytes);
}

Status ReadBytes(const Descriptor& file, std::int64_t begin, std::size_t length, const MemoryLimit& limit,
                 RowMemory& bytes) {
  RETURN_IF_FAILED(limit.Take(length, bytes));
  return file.ReadAt(begin, {bytes.data(), length}).Ok() ? Status() : ZOLT_E_HDFS_890;
}

Status AddArea(RowMemory area, const AreaHead& head, const Secret& secret, Sums sums, TableFile& target) {
  const bool isEncrypted = head.flags & BlockHead::kEncrypted;
  if (isEncrypted) {
    const std::span bytes(area.data(), area.size());
    const EncryptionRecord& record = head.encryption;
    RETURN_IF_FAILED(Decrypt(secret, record.salt, bytes));
    if (sums == Sums::Check && checkSumV1(bytes, record.salt) != record.checkValue) return ZOLT_E_HDFS_A13;
  }
  if (head.flags & BlockHead::kCompressed) {
    RETURN_IF_FAILED(AddPieces(area, target));
  } else if (head.rows > 0) {
    // Dividing avoids an overflow in the product below, which a damaged number of rows could
    // cause.
    if (std::cmp_greater(head.rows, area.size() / target.RowLength())) return ZOLT_E_HDFS_890;
    const std::size_t used = static_cast<std::size_t>(head.rows) * target.RowLength();
    // Only a decrypted area may be longer than its rows.
    if (!isEncrypted && used != area.size()) return ZOLT_E_HDFS_890;
    RETURN_IF_FAILED(target.AddBlockToFile(std::move(area), used));
  }
  // Also rejects a negative number of rows, for which nothing was added.
  return target.LocalRows() == head.rows ? Status() : ZOLT_E_HDFS_890;
}

}  // namespace zolt
