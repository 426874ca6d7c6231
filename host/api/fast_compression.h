// Fast compression of rows whose columns are mostly empty, such as those of saved forests.
#pragma once

#include <cstddef>
#include <span>

namespace zolt {

// Takes a third of the time of Compress, but the streams are larger, for serial numbers or codes up to twice
// as large. Uncompress reads them. Returns 0 if the target might be too small or the rows aren't mostly
// empty.
std::size_t CompressEmptyColumns(std::span<const std::byte> source, std::span<std::byte> target);

}  // namespace zolt
