#include "host/api/compression.h"

#include <libdeflate.h>

#include <memory>
#include <new>

namespace zolt {
namespace {

// On rows a few per cent larger than the usual level 6, and four times as fast.
constexpr int kLevel = 1;

template <auto destroy>
struct Destroy {
  void operator()(auto* object) const { destroy(object); }
};

// Large objects that serve one thread at a time.
libdeflate_compressor* Compressor() {
  thread_local const std::unique_ptr<libdeflate_compressor, Destroy<libdeflate_free_compressor>> own(
      libdeflate_alloc_compressor(kLevel));
  if (!own) throw std::bad_alloc();
  return own.get();
}

libdeflate_decompressor* Decompressor() {
  thread_local const std::unique_ptr<libdeflate_decompressor, Destroy<libdeflate_free_decompressor>> own(
      libdeflate_alloc_decompressor());
  if (!own) throw std::bad_alloc();
  return own.get();
}

}  // namespace

std::size_t CompressBound(std::size_t bytes) { return libdeflate_zlib_compress_bound(nullptr, bytes); }

std::size_t Compress(std::span<const std::byte> source, std::span<std::byte> target) {
  return libdeflate_zlib_compress(Compressor(), source.data(), source.size(), target.data(), target.size());
}

bool Uncompress(std::span<const std::byte> source, std::span<std::byte> target) {
  std::size_t read = 0;
  const libdeflate_result result = libdeflate_zlib_decompress_ex(
      Decompressor(), source.data(), source.size(), target.data(), target.size(), &read, nullptr);
  return result == LIBDEFLATE_SUCCESS && read == source.size();
}

}  // namespace zolt
