#include "tables/saved/block_rows.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <numeric>
#include <utility>

#include "host/api/check_sum.h"
#include "host/api/compression.h"

namespace zolt {
namespace {

// Assigns numbers to consecutive rows by the runs of their block.
class RowNumbers {
 public:
  explicit RowNumbers(std::span<const StoredRun> itsRuns) : runs(itsRuns) {}

  bool BeginsRun() const { return !runs.empty() && taken == 0; }
  // How many of the next rows have consecutive numbers.
  std::int64_t Left(std::int64_t wanted) const {
    return runs.empty() ? wanted : std::min(wanted, runs.front().rows - taken);
  }
  std::int64_t Take(std::int64_t rows) {
    if (runs.empty()) return -1;
    const std::int64_t number = runs.front().number + std::exchange(taken, taken + rows);
    if (taken == runs.front().rows) runs = runs.subspan(1), taken = 0;
    return number;
  }

 private:
  std::span<const StoredRun> runs;
  std::int64_t taken = 0;
};

Status FindStreams(const AreaReader& area, const SharedSum& sum, std::size_t length, std::size_t rowLength,
                   RowNumbers numbers, std::int64_t& rows, std::vector<StoredChunk>& chunks) {
  constexpr std::uint64_t kMostCompression = 1032;  // maximum compression ratio of zlib
  const std::size_t before = chunks.size();
  for (std::size_t begin = 0;;) {
    const std::size_t rest = length - begin;
    if (rest < kChunkEnd) return ZOLT_E_FILE_DAMAGED;
    RowMemory bytes;
    RETURN_IF_FAILED(area(begin, std::min(rest, sizeof(ChunkHead)), {.percent = 0}, bytes));
    ChunkHead head{};
    std::memcpy(&head, bytes.data(), bytes.size());
    if (head.bytes == 0) {
      const bool isEnd = !sum || (rest == kChunkEnd && sum->Add(begin, {bytes.data(), rest}));
      return isEnd ? Status() : ZOLT_E_FILE_DAMAGED;
    }
    const bool isSound = rest >= sizeof head && head.bytes <= rest - sizeof head &&
                         head.plainBytes / kMostCompression <= head.bytes && head.plainBytes > 0 &&
                         head.plainBytes % rowLength == 0;
    if (!isSound) return ZOLT_E_FILE_DAMAGED;
    const std::size_t whole = sizeof head + head.bytes;
    const auto rowCount = static_cast<std::int64_t>(head.plainBytes / rowLength);
    if (numbers.Left(rowCount) != rowCount) return ZOLT_E_FILE_DAMAGED;
    const bool isNewRun = numbers.BeginsRun();
    const std::int64_t number = numbers.Take(rowCount);
    if (chunks.size() == before || isNewRun || !chunks.back().Join(begin, whole, head.plainBytes)) {
      chunks.emplace_back(area, sum, begin, whole, head.plainBytes).number = number;
    }
    begin += whole;
    rows += rowCount;
  }
}

// Repeats the checks of FindStreams, since the file may have been changed in the meantime.
Status ReadStreams(const RowMemory& area, std::size_t plainBytes, TableFile& target) {
  RowMemory rows;
  if (!target.IsCompressed()) RETURN_IF_FAILED(target.Limit().Take(plainBytes, rows));
  std::size_t done = 0;
  for (std::size_t at = 0; at < area.size();) {
    ChunkHead head;
    if (area.size() - at < sizeof head) return ZOLT_E_FILE_DAMAGED;
    std::memcpy(&head, area.data() + at, sizeof head);
    at += sizeof head;
    if (head.bytes > area.size() - at || head.plainBytes > plainBytes - done) return ZOLT_E_FILE_DAMAGED;
    if (target.IsCompressed()) {
      const Status status = target.AddCompressedBufToFile(area.Part(at, head.bytes), head.plainBytes);
      if (status.Failed()) return status == ZOLT_E_INVALID_OPTION ? ZOLT_E_FILE_DAMAGED : status;
    } else if (!Uncompress({area.data() + at, head.bytes}, {rows.data() + done, head.plainBytes})) {
      return ZOLT_E_FILE_DAMAGED;
    }
    at += head.bytes;
    done += head.plainBytes;
  }
  if (done != plainBytes) return ZOLT_E_FILE_DAMAGED;
  return rows ? target.AddBlockToFile(std::move(rows), plainBytes) : Status();
}

}  // namespace

std::uint32_t checkSumV1(std::span<const std::byte> rows, const Salt& salt) {
  const auto add = [](std::uint32_t sum, std::byte byte) {
    return sum + std::to_integer<std::uint32_t>(byte);
  };
  return std::accumulate(rows.begin(), rows.end(), std::accumulate(salt.begin(), salt.end(), 0u, add), add);
}

std::size_t ChunkBound(std::size_t bytes) { return sizeof(ChunkHead) + CompressBound(bytes); }

std::span<const std::byte> WriteChunk(std::span<const std::byte> rows, std::span<std::byte> target) {
  const ChunkHead head{Compress(rows, target.subspan(sizeof head)), rows.size()};
  std::memcpy(target.data(), &head, sizeof head);
  return target.first(sizeof head + head.bytes);
}

Status ReadBytes(const Descriptor& file, std::int64_t begin, std::size_t length, const MemoryLimit& limit,
                 RowMemory& bytes) {
  RETURN_IF_FAILED(limit.Take(length, bytes));
  return file.ReadAt(begin, {bytes.data(), length}).Ok() ? Status() : ZOLT_E_FILE_DAMAGED;
}

AreaReader AreaOf(std::shared_ptr<const Descriptor> file, std::int64_t begin) {
  return [file = std::move(file), begin](std::size_t place, std::size_t length, const MemoryLimit& limit,
                                         RowMemory& bytes) {
    return ReadBytes(*file, begin + static_cast<std::int64_t>(place), length, limit, bytes);
  };
}

AreaReader AreaOf(RowMemory rows) {
  return
      [rows = std::move(rows)](std::size_t begin, std::size_t length, const MemoryLimit&, RowMemory& bytes) {
        bytes = rows.Part(begin, length);
        return Status();
      };
}

bool RowsChecksum::Add(std::size_t begin, std::span<const std::byte> bytes) {
  difference ^= ChecksumInWhole(CheckSum(bytes), length - begin - bytes.size());
  return (missing -= bytes.size()) > 0 || difference == 0;
}

bool StoredChunk::Join(std::size_t next, std::size_t bytes, std::size_t plain) {
  constexpr std::size_t kMost = std::size_t{1} << 20;
  if (next != begin + length || plainBytes + plain > kMost) return false;
  length += bytes;
  plainBytes += plain;
  return true;
}

Status StoredChunk::Read(TableFile& target) const {
  RowMemory bytes;
  RETURN_IF_FAILED(area(begin, length, target.Limit(), bytes));
  if (sum && !sum->Add(begin, {bytes.data(), length})) return ZOLT_E_FILE_DAMAGED;
  return plainBytes > 0 ? ReadStreams(bytes, plainBytes, target)
                        : target.AddBlockToFile(std::move(bytes), length);
}

Status FindChunks(const BlockRowsHead& head, AreaReader area, std::size_t length, std::size_t rowLength,
                  const Secret& secret, Sums sums, const MemoryLimit& limit,
                  std::vector<StoredChunk>& chunks) {
  const bool isEncrypted = head.flags & BlockHead::kEncrypted;
  SharedSum sum = head.sum ? std::make_shared<RowsChecksum>(*head.sum, length) : nullptr;
  if (isEncrypted) {
    RowMemory plain;
    RETURN_IF_FAILED(area(0, length, limit, plain));
    const std::span bytes(plain.data(), length);
    if (sum && !std::exchange(sum, nullptr)->Add(0, bytes)) return ZOLT_E_FILE_DAMAGED;
    const EncryptionRecord& record = head.encryption;
    RETURN_IF_FAILED(Decrypt(secret, record.salt, bytes));
    if (sums == Sums::Check && checkSumV1(bytes, record.salt) != record.checkValue)
      return ZOLT_E_CRYPT_CHECK_VALUE;
    area = AreaOf(std::move(plain));
  }
  std::int64_t rows = 0, inRuns = 0;
  for (const StoredRun& run : head.runs) {
    const bool isSound = run.rows > 0 && run.rows <= head.rows - inRuns && run.number >= 0 &&
                         run.number <= std::numeric_limits<std::int64_t>::max() - run.rows;
    if (!isSound) return ZOLT_E_FILE_DAMAGED;
    inRuns += run.rows;
  }
  if (!head.runs.empty() && inRuns != head.rows) return ZOLT_E_FILE_DAMAGED;
  RowNumbers numbers(head.runs);
  if (head.flags & BlockHead::kCompressed) {
    RETURN_IF_FAILED(FindStreams(area, sum, length, rowLength, numbers, rows, chunks));
  } else if (head.rows > 0 && std::cmp_less_equal(head.rows, length / rowLength)) {
    if (!isEncrypted && static_cast<std::size_t>(head.rows) * rowLength != length) return ZOLT_E_FILE_DAMAGED;
    while (rows < head.rows) {
      const std::int64_t rowCount = numbers.Left(head.rows - rows);
      chunks
          .emplace_back(area, sum, static_cast<std::size_t>(rows) * rowLength,
                        static_cast<std::size_t>(rowCount) * rowLength, 0)
          .number = numbers.Take(rowCount);
      rows += rowCount;
    }
  }
  return rows == head.rows ? Status() : ZOLT_E_FILE_DAMAGED;
}

Status ReadChunks(const std::vector<StoredChunk>& chunks, TableFile& target) {
  for (const StoredChunk& chunk : chunks) RETURN_IF_FAILED(chunk.Read(target));
  return {};
}

}  // namespace zolt
