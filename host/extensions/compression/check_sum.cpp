#include "host/api/check_sum.h"

#include <libdeflate.h>

namespace zolt {
namespace {

// CRCs are polynomials over GF(2), with the highest power in the lowest bit, modulo this polynomial.
constexpr std::uint32_t kDivisor = 0xEDB88320;
constexpr std::uint32_t kOne = 0x80000000, kByte = kOne >> 8;

constexpr std::uint32_t Multiply(std::uint32_t a, std::uint32_t b) {
  std::uint32_t product = 0;
  for (; a != 0; a <<= 1) {
    if (a & kOne) product ^= b;
    b = b & 1 ? b >> 1 ^ kDivisor : b >> 1;
  }
  return product;
}

}  // namespace

std::uint32_t CheckSum(std::span<const std::byte> bytes, std::uint32_t before) {
  return libdeflate_crc32(before, bytes.data(), bytes.size());
}

std::uint32_t ChecksumInWhole(std::uint32_t ofPart, std::size_t following) {
  for (std::uint32_t power = kByte; following != 0; following >>= 1) {
    if (following & 1) ofPart = Multiply(power, ofPart);
    power = Multiply(power, power);
  }
  return ofPart;
}

}  // namespace zolt
