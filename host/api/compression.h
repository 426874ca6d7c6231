// Blocks of rows and files in the zlib format.
#pragma once

#include <cstddef>
#include <span>

namespace zolt {

// The room that data of so many bytes may need, whatever they are.
std::size_t CompressBound(std::size_t bytes);

// The bytes written, or 0 when the target was too small.
std::size_t Compress(std::span<const std::byte> source, std::span<std::byte> target);

// Whether the source was whole and sound and gave exactly as many bytes as the target has.
bool Uncompress(std::span<const std::byte> source, std::span<std::byte> target);

}  // namespace zolt
