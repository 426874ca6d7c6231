// Sums that tell whether bytes are still as they were: CRC-32, as other programs know it from gzip.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace zolt {

// Whatever changes up to four bytes side by side changes the sum, too. `before` is that of what stands in
// front.
std::uint32_t CheckSum(std::span<const std::byte> bytes, std::uint32_t before = 0);

// The sum of a whole is that of its parts, each followed by so many bytes, joined by XOR in any order.
std::uint32_t SumInWhole(std::uint32_t ofPart, std::size_t following);

}  // namespace zolt
