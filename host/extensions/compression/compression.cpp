#include "host/api/compression.h"

#include <libdeflate.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "host/api/fast_compression.h"
#include "host/extensions/compression/bit_writer.h"
#include "host/extensions/compression/word_packer.h"

namespace zolt {
namespace {

// Compressed rows are a few per cent larger than with the default level 6, but compression is four times as
// fast.
constexpr int kLevel = 1;
// This level reads each byte of long runs only once, which halves the time.
constexpr int kLevelOfRuns = 2;

template <auto destroy>
struct Destroy {
  void operator()(auto* object) const { destroy(object); }
};

// Large objects that can't be shared between threads.
template <int level>
libdeflate_compressor* Compressor() {
  thread_local const std::unique_ptr<libdeflate_compressor, Destroy<libdeflate_free_compressor>> own(
      libdeflate_alloc_compressor(level));
  if (!own) throw std::bad_alloc();
  return own.get();
}

libdeflate_decompressor* Decompressor() {
  thread_local const std::unique_ptr<libdeflate_decompressor, Destroy<libdeflate_free_decompressor>> own(
      libdeflate_alloc_decompressor());
  if (!own) throw std::bad_alloc();
  return own.get();
}

// Whether the data consists mostly of the same bytes again and again, of `length` bytes each. Single ones are
// typical of tables where a few long texts make all rows long, words of eight bytes of those with many
// columns that most rows leave empty.
bool IsMostlyRuns(std::span<const std::byte> source, std::size_t length) {
  constexpr std::size_t kSamples = 64, kLong = 64;
  if (source.size() < kSamples * kLong) return false;
  std::size_t runs = 0;
  for (std::size_t i = 0; i < kSamples; ++i) {
    const std::byte* const sample = &source[i * (source.size() - kLong) / kSamples];
    runs += std::memcmp(sample, sample + length, kLong - length) == 0;
  }
  return runs > kSamples / 2;
}

std::size_t PackWords(std::span<const std::byte> source, std::span<std::byte> target) {
  const WordPacker packer(source);
  return packer.Bound() <= target.size() ? packer.Write(target.data()) : 0;
}

// Streams with long runs consist of stored blocks and, for each run, a block with its own Huffman code: 0 is
// a match of the maximum length, 10 the byte and 11 the end. The only distance is 1 with the code 0, so all
// matches together are zero bits. The following constants have the first bit as the lowest.
constexpr std::uint64_t kRunsHeader = 0x0178, kRunBlock = 0b100;
constexpr std::uint64_t kCounts = 29 | 0 << 5 | 14 << 10;  // numbers of codes whose lengths follow
// Code lengths are encoded in two bits: 0, 1, 2, and 18 for repeated zeros.
constexpr std::uint64_t kLengthsOfLengths = 2ull << 6 | 2ull << 9 | 2ull << 45 | 2ull << 51;
constexpr int kBitsOfLengths = 18 * 3;
constexpr std::uint64_t kOfLength1 = 0b10, kOfLength2 = 0b01, kOfManyZeros = 0b11;
constexpr std::size_t kFewestZeros = 11, kOtherMatches = 28;
constexpr std::uint64_t kOfByte = 0b01, kOfEnd = 0b11;
// Most symbols are repeated codes of two bits, which are written and read together.
constexpr std::uint64_t kRepeated = 0x55'5555'5555'5555;
constexpr std::size_t kMostRepeated = 28;
constexpr std::size_t kMatch = 258, kMostPlain = 0xFFFF;
// Bytes outside of runs aren't compressed, so fewer of them make smaller streams.
constexpr std::size_t kSmall = 64, kFast = 16;

// Adds a run to the Adler-32 checksum: its lower half is the sum of all bytes, the upper half the sum of
// these sums.
std::uint32_t AddToSum(std::uint32_t sum, std::uint64_t byte, std::uint64_t length) {
  constexpr std::uint64_t kPrime = 65521;
  const std::uint64_t count = length % kPrime, low = sum & 0xFFFF;
  const std::uint64_t high = (sum >> 16) + count * low + byte * (count * (count + 1) / 2);
  return static_cast<std::uint32_t>(high % kPrime << 16 | (low + count * byte) % kPrime);
}

// Compresses data that consists almost only of long runs, at the speed of memory.
class RunPacker {
 public:
  explicit RunPacker(std::span<const std::byte> itsSource) : source(itsSource) {
    for (std::size_t at = 0; at + kLong <= source.size();) {
      if (!IsRun(at, kLong)) {
        at += kLong;
        continue;
      }
      const std::size_t before = runs.empty() ? 0 : runs.back().end;
      std::size_t begin = at, end = at + kLong;
      for (const std::size_t step : {kLong, std::size_t{64}, std::size_t{1}}) {
        while (begin >= before + step && IsRun(begin - step, step + 1)) begin -= step;
        while (end + step <= source.size() && IsRun(end - 1, step + 1)) end += step;
      }
      runs.push_back({begin, end});
      others -= end - begin;
      at = end;
    }
  }

  // Maximum size of the stream. Bytes outside of runs aren't compressed.
  std::size_t Bound() const {
    std::size_t bound = 64 + others + others / kMostPlain * 8;
    for (const Run& run : runs) bound += 128 + (run.end - run.begin) / kMatch / 4;
    return bound;
  }
  // `share`: how many times as much as other bytes.
  bool AreMost(std::size_t share) const { return others < source.size() / share; }

  std::size_t Write(std::byte* target) const {
    BitWriter writer(target);
    writer.Put(kRunsHeader, 16);
    std::size_t done = 0;
    std::uint32_t sum = 1;
    const auto writePlain = [&](std::size_t end) {
      const std::span<const std::byte> bytes = source.subspan(done, end - done);
      sum = libdeflate_adler32(sum, bytes.data(), bytes.size());
      WritePlain(writer, bytes);
    };
    for (const Run& run : runs) {
      writePlain(run.begin);
      WriteRun(writer, run);
      sum = AddToSum(sum, std::to_integer<std::uint64_t>(source[run.begin]), run.end - run.begin);
      done = run.end;
    }
    writePlain(source.size());
    WriteBlock(writer, true, {});
    for (int shift = 24; shift >= 0; shift -= 8) writer.Put(sum >> shift & 0xFF, 8);
    return writer.Size();
  }

 private:
  static constexpr std::size_t kLong = 1024;
  struct Run {  // of one byte
    std::size_t begin, end;
  };

  bool IsRun(std::size_t begin, std::size_t length) const {
    return std::memcmp(&source[begin], &source[begin + 1], length - 1) == 0;
  }

  static void WriteBlock(BitWriter& writer, bool isLast, std::span<const std::byte> bytes) {
    const std::uint64_t size = bytes.size();
    writer.Put(isLast, 3);
    writer.PutBytes({});
    writer.Put(size | (size ^ kMostPlain) << 16, 32);
    writer.PutBytes(bytes);
  }
  static void WritePlain(BitWriter& writer, std::span<const std::byte> bytes) {
    for (; !bytes.empty(); bytes = bytes.subspan(std::min(bytes.size(), kMostPlain))) {
      WriteBlock(writer, false, bytes.first(std::min(bytes.size(), kMostPlain)));
    }
  }

  void WriteRun(BitWriter& writer, const Run& run) const {
    const auto byte = std::to_integer<std::size_t>(source[run.begin]);
    writer.Put(kRunBlock, 3);
    writer.Put(kCounts, 14);
    writer.Put(kLengthsOfLengths, kBitsOfLengths);
    WriteUnused(writer, byte);
    writer.Put(kOfLength2, 2);
    WriteUnused(writer, 255 - byte);
    writer.Put(kOfLength2, 2);
    WriteUnused(writer, kOtherMatches);
    writer.Put(kOfLength1, 2);
    writer.Put(kOfLength1, 2);  // the distance

    const std::size_t further = run.end - run.begin - 1;
    for (std::size_t left = further % kMatch + 1, some; left > 0; left -= some) {
      some = std::min(left, kMostRepeated);
      writer.Put(kOfByte * kRepeated & ((std::uint64_t{1} << 2 * some) - 1), static_cast<int>(2 * some));
    }
    writer.PutZeros(2 * (further / kMatch));
    writer.Put(kOfEnd, 2);
  }
  static void WriteUnused(BitWriter& writer, std::size_t codes) {
    constexpr std::size_t kMost = 138;
    while (codes >= kFewestZeros) {
      const std::size_t some = std::min(codes, kMost);
      writer.Put(kOfManyZeros | (some - kFewestZeros) << 2, 9);
      codes -= some;
    }
    writer.PutZeros(2 * codes);
  }

  const std::span<const std::byte> source;
  std::vector<Run> runs;
  std::size_t others = source.size();  // bytes outside of runs
};

// Returns 0 unless long runs are so many times as much as other bytes.
std::size_t PackRuns(std::span<const std::byte> source, std::span<std::byte> target, std::size_t share) {
  const RunPacker packer(source);
  return packer.AreMost(share) && packer.Bound() <= target.size() ? packer.Write(target.data()) : 0;
}

// Reads bits of a deflate stream. After the end it returns ones.
class BitReader {
 public:
  explicit BitReader(std::span<const std::byte> itsSource) : source(itsSource) {}

  std::uint64_t Peek(std::size_t count) const {  // at most 57
    std::uint64_t bits = ~std::uint64_t{0};
    if (at / 8 + sizeof bits <= source.size()) {
      std::memcpy(&bits, &source[at / 8], sizeof bits);
    } else if (at / 8 < source.size()) {
      std::memcpy(&bits, &source[at / 8], source.size() - at / 8);
    }
    return bits >> at % 8 & ((std::uint64_t{1} << count) - 1);
  }
  std::uint64_t Take(std::size_t count) {
    const std::uint64_t bits = Peek(count);
    return at += count, bits;
  }
  bool TakeIf(std::uint64_t bits, std::size_t count) { return Peek(count) == bits && (at += count, true); }
  // Takes a code of two bits as often as it is repeated.
  std::size_t TakeRepeated(std::uint64_t code) {
    for (std::size_t count = 0;;) {
      const std::uint64_t others = Peek(2 * kMostRepeated) ^ code * kRepeated;
      const std::size_t some =
          std::min(static_cast<std::size_t>(std::countr_zero(others)) / 2, kMostRepeated);
      at += 2 * some;
      count += some;
      if (some < kMostRepeated) return count;
    }
  }
  // Starts at the next whole byte; returns fewer bytes at the end of the source.
  std::span<const std::byte> TakeBytes(std::size_t count) {
    const std::span<const std::byte> rest = source.subspan(std::min((at + 7) / 8, source.size()));
    at = ((at + 7) / 8 + count) * 8;
    return rest.first(std::min(count, rest.size()));
  }
  bool IsAtEnd() const { return at == 8 * source.size(); }
  bool IsBeyond() const { return at > 8 * source.size(); }

 private:
  const std::span<const std::byte> source;
  std::size_t at = 0;
};

// Decompresses streams of RunPacker and fails for all others.
class RunUnpacker {
 public:
  using Run = Uncompressor::Run;

  // `itsKnown` are runs that the target contains already.
  RunUnpacker(std::span<const std::byte> source, std::span<std::byte> itsTarget,
              std::span<const Run> itsKnown)
      : reader(source), target(itsTarget), known(itsKnown) {}

  bool Read(std::vector<Run>& runs) {
    if (!reader.TakeIf(kRunsHeader, 16)) return false;
    for (bool isLast = false; !isLast;) {
      const std::uint64_t kind = reader.Take(3);
      isLast = kind == 1;
      if (!(kind <= 1 ? ReadPlain() : kind == kRunBlock && ReadRun(runs)) || reader.IsBeyond()) return false;
    }
    const bool isSum = std::ranges::all_of(std::array{24, 16, 8, 0},
                                           [&](int shift) { return reader.TakeIf(sum >> shift & 0xFF, 8); });
    return isSum && reader.IsAtEnd() && done == target.size();
  }

 private:
  bool ReadPlain() {
    (void)reader.TakeBytes(0);
    const std::size_t size = reader.Take(16);
    if (!reader.TakeIf(size ^ kMostPlain, 16) || size > target.size() - done) return false;
    const std::span<const std::byte> bytes = reader.TakeBytes(size);
    if (!bytes.empty()) std::memcpy(&target[done], bytes.data(), bytes.size());
    sum = libdeflate_adler32(sum, bytes.data(), bytes.size());
    done += size;
    return true;
  }

  bool ReadRun(std::vector<Run>& runs) {
    if (!reader.TakeIf(kCounts, 14) || !reader.TakeIf(kLengthsOfLengths, kBitsOfLengths)) return false;
    const std::size_t byte = ReadUnused();
    const bool isOfRun = reader.TakeIf(kOfLength2, 2) && byte + ReadUnused() == 255 &&
                         reader.TakeIf(kOfLength2, 2) && ReadUnused() == kOtherMatches &&
                         reader.TakeIf(kOfLength1, 2) && reader.TakeIf(kOfLength1, 2);
    const std::size_t bytes = isOfRun ? reader.TakeRepeated(kOfByte) : 0;
    if (bytes == 0) return false;
    const std::size_t length = bytes + reader.TakeRepeated(0) * kMatch;
    if (!reader.TakeIf(kOfEnd, 2) || length > target.size() - done) return false;
    Fill(runs.emplace_back(Run{done, done + length, static_cast<std::byte>(byte)}));
    sum = AddToSum(sum, byte, length);
    return true;
  }
  std::size_t ReadUnused() {
    std::size_t codes = 0;
    while (!reader.IsBeyond() && reader.TakeIf(kOfManyZeros, 2)) codes += kFewestZeros + reader.Take(7);
    return codes + reader.TakeRepeated(0);
  }

  void Fill(const Run& run) {
    const auto fillUpTo = [&](std::size_t end) {
      if (end > done) std::memset(&target[done], std::to_integer<int>(run.byte), end - done);
      done = std::max(done, end);
    };
    for (; !known.empty() && known.front().begin < run.end; known = known.subspan(1)) {
      const Run& before = known.front();
      if (before.byte == run.byte) fillUpTo(before.begin), done = std::clamp(before.end, done, run.end);
      if (before.end > run.end) break;
    }
    fillUpTo(run.end);
  }

  BitReader reader;
  const std::span<std::byte> target;
  std::span<const Run> known;  // those that haven't been passed yet
  std::size_t done = 0;        // in bytes
  std::uint32_t sum = 1;
};

}  // namespace

std::size_t CompressBound(std::size_t bytes) { return libdeflate_zlib_compress_bound(nullptr, bytes); }

std::size_t Compress(std::span<const std::byte> source, std::span<std::byte> target) {
  const bool hasRuns = IsMostlyRuns(source, 1);
  if (const std::size_t length = hasRuns ? PackRuns(source, target, kSmall) : 0) return length;
  libdeflate_compressor* const compressor = hasRuns ? Compressor<kLevelOfRuns>() : Compressor<kLevel>();
  return libdeflate_zlib_compress(compressor, source.data(), source.size(), target.data(), target.size());
}

std::size_t CompressPadding(std::span<const std::byte> source, std::span<std::byte> target) {
  if (!IsMostlyRuns(source, 1)) return 0;
  const std::size_t length = PackRuns(source, target, kFast);
  return length > 0 ? length : PackWords(source, target);
}

std::size_t CompressEmptyColumns(std::span<const std::byte> source, std::span<std::byte> target) {
  if (IsMostlyRuns(source, 1) || !IsMostlyRuns(source, sizeof(std::uint64_t))) return 0;
  return PackWords(source, target);
}

bool IsFast(std::span<const std::byte> stream) {
  constexpr std::array kBegin{std::byte{0x78}, std::byte{0x01},
                              std::byte{0}};  // a block that isn't compressed
  return stream.size() > kBegin.size() && std::ranges::equal(stream.first(kBegin.size()), kBegin);
}

bool Uncompress(std::span<const std::byte> source, std::span<std::byte> target) {
  std::size_t read = 0;
  const libdeflate_result result = libdeflate_zlib_decompress_ex(
      Decompressor(), source.data(), source.size(), target.data(), target.size(), &read, nullptr);
  return result == LIBDEFLATE_SUCCESS && read == source.size();
}

bool Uncompressor::Uncompress(std::span<const std::byte> source, std::span<std::byte> target) {
  const std::vector<Run> before = std::exchange(runs, {});
  std::vector<Run> found;
  found.reserve(before.size());  // usually about as many
  if (!RunUnpacker(source, target, before).Read(found)) return zolt::Uncompress(source, target);
  runs = std::move(found);
  return true;
}

}  // namespace zolt
