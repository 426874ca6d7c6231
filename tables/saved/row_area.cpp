#include "tables/saved/row_area.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "host/api/compression.h"

namespace zolt {
namespace {

Status ReadPieces(std::span<const std::byte> area, TableFile& target) {
  constexpr std::uint64_t kMostShrunk = 1032;  // how much shorter a stream can be than its data
  for (;;) {
    PieceHead head{};
    std::ranges::copy(area.first(std::min(area.size(), sizeof head)),
                      std::as_writable_bytes(std::span(&head, 1)).begin());
    if (area.size() >= kPieceEnd && head.bytes == 0) return {};
    if (area.size() < sizeof head) return ZOLT_E_HDFS_890;
    area = area.subspan(sizeof head);
    if (head.bytes > area.size() || head.plainBytes / kMostShrunk > head.bytes) return ZOLT_E_HDFS_890;
    const Status status =
        target.AddCompressedBufToFile(area.first(head.bytes), static_cast<std::size_t>(head.plainBytes));
    if (status.Failed()) return status == ZOLT_E_INVALID_OPTION ? ZOLT_E_HDFS_890 : status;
    area = area.subspan(head.bytes);
  }
}

}  // namespace

std::uint32_t checkSumV1(std::span<const std::byte> rows, const Salt& salt) {
  const auto add = [](std::uint32_t sum, std::byte byte) {
    return sum + std::to_integer<std::uint32_t>(byte);
  };
  return std::accumulate(rows.begin(), rows.end(), std::accumulate(salt.begin(), salt.end(), 0u, add), add);
}

void AppendPiece(std::span<const std::byte> rows, std::vector<std::byte>& pieces) {
  const std::size_t begin = pieces.size() + sizeof(PieceHead);
  pieces.resize(begin + CompressBound(rows.size()));
  const std::size_t bytes = Compress(rows, std::span(pieces).subspan(begin));
  const PieceHead head{bytes, rows.size()};
  std::memcpy(pieces.data() + begin - sizeof head, &head, sizeof head);
  pieces.resize(begin + bytes);
}

Status ReadArea(const Descriptor& file, std::int64_t place, std::size_t length, const AreaHead& head,
                const Secret& secret, Sums sums, TableFile& target) {
  const bool isEncrypted = head.flags & BlockHead::kEncrypted,
             isCompressed = head.flags & BlockHead::kCompressed;
  const std::size_t room = length / target.RowLength();
  if (head.rows < 0 || (!isCompressed && std::cmp_greater(head.rows, room))) return ZOLT_E_HDFS_890;
  RowMemory area;
  RETURN_IF_FAILED(target.Limit().Take(length, area));
  const std::span bytes(area.data(), length);
  if (file.ReadAt(place, bytes).Failed()) return ZOLT_E_HDFS_890;
  if (isEncrypted) {
    const EncryptionRecord& record = head.encryption;
    RETURN_IF_FAILED(Decrypt(secret, record.salt, bytes));
    if (sums == Sums::Check && checkSumV1(bytes, record.salt) != record.checkValue) return ZOLT_E_HDFS_A13;
  }
  if (isCompressed) {
    RETURN_IF_FAILED(ReadPieces(bytes, target));
  } else if (head.rows > 0) {
    const std::size_t used = static_cast<std::size_t>(head.rows) * target.RowLength();
    if (!isEncrypted && used != length) return ZOLT_E_HDFS_890;
    RETURN_IF_FAILED(target.AddBlockToFile(std::move(area), used));
  }
  return target.LocalRows() == head.rows ? Status() : ZOLT_E_HDFS_890;
}

}  // namespace zolt
