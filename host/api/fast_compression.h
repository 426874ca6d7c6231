// Fast compression of rows that are mostly empty. Uncompress reads the streams.
#pragma once

#include <cstddef>
#include <span>

namespace zolt {

// For rows that a few long texts make long: takes a fifth of the time of Compress, but the streams are up to
// twice as large. Returns 0 if the target might be too small or the rows aren't mostly padding.
std::size_t CompressPadding(std::span<const std::byte> source, std::span<std::byte> target);

// Whether the stream can be read several times as fast as others of the same rows.
bool IsFast(std::span<const std::byte> stream);

// The same for rows whose columns are mostly empty, such as those of saved forests: takes a third of the
// time.
std::size_t CompressEmptyColumns(std::span<const std::byte> source, std::span<std::byte> target);

}  // namespace zolt
