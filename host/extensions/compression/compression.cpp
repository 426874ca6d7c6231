#include "host/api/compression.h"

#include <libdeflate.h>

#include <cstring>
#include <memory>
#include <new>

namespace zolt {
namespace {

// On rows a few per cent larger than the usual level 6, and four times as fast.
constexpr int kLevel = 1;
// Looks at each byte of long runs only once: they take half the time.
constexpr int kLevelOfRuns = 2;

template <auto destroy>
struct Destroy {
  void operator()(auto* object) const { destroy(object); }
};

// Large objects that serve one thread at a time.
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

// Whether most of it is long runs of one byte, as where one long text makes all rows long.
bool IsMostlyRuns(std::span<const std::byte> source) {
  constexpr std::size_t kSamples = 64, kLong = 64;
  if (source.size() < kSamples * kLong) return false;
  std::size_t runs = 0;
  for (std::size_t i = 0; i < kSamples; ++i) {
    const std::byte* const sample = &source[i * (source.size() - kLong) / kSamples];
    runs += std::memcmp(sample, sample + 1, kLong - 1) == 0;
  }
  return runs > kSamples / 2;
}

}  // namespace

std::size_t CompressBound(std::size_t bytes) { return libdeflate_zlib_compress_bound(nullptr, bytes); }

std::size_t Compress(std::span<const std::byte> source, std::span<std::byte> target) {
  libdeflate_compressor* const compressor =
      IsMostlyRuns(source) ? Compressor<kLevelOfRuns>() : Compressor<kLevel>();
  return libdeflate_zlib_compress(compressor, source.data(), source.size(), target.data(), target.size());
}

bool Uncompress(std::span<const std::byte> source, std::span<std::byte> target) {
  std::size_t read = 0;
  const libdeflate_result result = libdeflate_zlib_decompress_ex(
      Decompressor(), source.data(), source.size(), target.data(), target.size(), &read, nullptr);
  return result == LIBDEFLATE_SUCCESS && read == source.size();
}

}  // namespace zolt
