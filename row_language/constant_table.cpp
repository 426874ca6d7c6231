#include "row_language/constant_table.h"

#include <algorithm>
#include <cmath>

#include "row_language/operations.h"

namespace zolt::programs {

std::uint64_t KeyOf(double number) {
  if (IsMissing(number)) number = MissingOfRank(MissingRank(number));
  return std::bit_cast<std::uint64_t>(number == 0 ? 0.0 : number);
}

void NumberTable::Add(double constant, int value) { others.emplace(KeyOf(constant), value); }

int NumberTable::FindOther(double number) const {
  const auto found = others.find(KeyOf(number));
  return found == others.end() ? kAbsent : found->second;
}

// Integers that are close together, such as numbers of nodes and levels, are found by index instead of
// hashing.
void NumberTable::Finish() {
  constexpr double kLargest = 1e9;
  double least = kLargest, most = -kLargest;
  std::size_t count = 0;
  for (const auto& [key, value] : others) {
    const auto number = std::bit_cast<double>(key);
    if (std::abs(number) >= kLargest || number != std::floor(number)) continue;
    least = std::min(least, number);
    most = std::max(most, number);
    ++count;
  }
  if (count == 0 || most - least >= 8 * static_cast<double>(count) + 64) return;
  first = least;
  directCount = most - least + 1;
  direct.assign(static_cast<std::size_t>(directCount), kAbsent);
  for (std::size_t i = 0; i < direct.size(); ++i) {
    const auto found = others.extract(KeyOf(first + static_cast<double>(i)));
    if (!found.empty()) direct[i] = found.mapped();
  }
}

std::vector<double> NumberTable::Constants() const {
  std::vector<double> constants;
  for (std::size_t i = 0; i < direct.size(); ++i) {
    if (direct[i] != kAbsent) constants.push_back(first + static_cast<double>(i));
  }
  for (const auto& [key, value] : others) constants.push_back(std::bit_cast<double>(key));
  return constants;
}

void TextTable::Add(std::string_view constant, int value) {
  const std::string_view trimmed = TrimRight(constant);
  if (!values.contains(trimmed)) values.emplace(constants.emplace_back(trimmed), value);
}

std::vector<std::string_view> TextTable::ConstantsUpTo(std::size_t length) const {
  std::vector<std::string_view> found(constants.begin(), constants.end());
  std::erase_if(found, [length](std::string_view constant) { return constant.size() > length; });
  return found;
}

int TextTable::Find(std::string_view text) const {
  const auto found = values.find(TrimRight(text));
  return found == values.end() ? NumberTable::kAbsent : found->second;
}

}  // namespace zolt::programs
