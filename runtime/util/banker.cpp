#include "runtime/util/banker.h"

#include <numeric>

namespace zolt {
namespace {

constexpr std::uint8_t Bit(std::size_t member) { return static_cast<std::uint8_t>(0x80 >> member % 8); }

bool Has(std::span<const std::uint8_t> mask, std::size_t member) { return mask[member / 8] & Bit(member); }

void Set(SubsetMask mask, std::size_t member, bool isMember) {
  std::uint8_t& byte = mask[member / 8];
  byte = static_cast<std::uint8_t>(isMember ? byte | Bit(member) : byte & ~Bit(member));
}

}  // namespace

void NextBanker(SubsetMask mask, std::size_t n) {
  // A block of members at the end can't move. The last member before it moves by one, and the block follows
  // directly behind it.
  std::size_t atEnd = 0;
  while (atEnd < n && Has(mask, n - 1 - atEnd)) ++atEnd;
  std::size_t moving = n - atEnd;
  while (moving > 0 && !Has(mask, moving - 1)) --moving;

  if (moving == 0 && atEnd == n) return;
  // Position of the moved member, or 0 for the first subset of the next size.
  const std::size_t first = moving;
  if (moving > 0) Set(mask, moving - 1, false);
  for (std::size_t member = first; member < n; ++member) Set(mask, member, member <= first + atEnd);
}

void NextBankerIdx(std::span<std::int64_t> members, std::int64_t n) {
  const auto count = static_cast<std::int64_t>(members.size());
  for (std::int64_t i = count - 1; i >= 0; --i) {
    if (members[i] >= n - count + i) continue;
    std::iota(members.begin() + i, members.end(), members[i] + 1);
    return;
  }
}

BankerDifference CompareBanker(std::span<const std::uint8_t> a, std::span<const std::uint8_t> b,
                               std::size_t n) {
  BankerDifference difference{0, 0};
  for (; difference.first < n && Has(a, difference.first) == Has(b, difference.first); ++difference.first) {
    difference.before += Has(a, difference.first);
  }
  return difference;
}

}  // namespace zolt
