// CRC-32 checksums, as used by gzip.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace zolt {

// Detects all changes of up to four consecutive bytes. `before` is the checksum of the preceding data.
std::uint32_t CheckSum(std::span<const std::byte> bytes, std::uint32_t before = 0);

// Checksum of a part within the whole data, where `following` bytes come after it. The XOR of all parts, in
// any order, is the checksum of the whole.
std::uint32_t ChecksumInWhole(std::uint32_t ofPart, std::size_t following);

}  // namespace zolt
