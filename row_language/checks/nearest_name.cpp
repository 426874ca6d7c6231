#include "row_language/checks/nearest_name.h"

#include <algorithm>
#include <numeric>
#include <utility>
#include <vector>

#include "host/api/language.h"

namespace zolt {
namespace {

Text Folded(TextView name) {
  Text folded(name);
  for (QJChar& each : folded) each = FoldCase(each);
  return folded;
}

// Damerau-Levenshtein distance: letters to replace, insert, delete or transpose.
std::size_t Distance(const Text& a, const Text& b) {
  std::vector<std::size_t> beforeLast, last(b.size() + 1), row(b.size() + 1);
  std::iota(last.begin(), last.end(), std::size_t{0});
  for (std::size_t i = 1; i <= a.size(); ++i) {
    row[0] = i;
    for (std::size_t j = 1; j <= b.size(); ++j) {
      const bool isSame = a[i - 1] == b[j - 1];
      row[j] = std::min({last[j] + 1, row[j - 1] + 1, last[j - 1] + !isSame});
      const bool areTurned = i > 1 && j > 1 && a[i - 1] == b[j - 2] && a[i - 2] == b[j - 1];
      if (areTurned) row[j] = std::min(row[j], beforeLast[j - 2] + 1);
    }
    beforeLast = std::exchange(last, row);
  }
  return last.back();
}

}  // namespace

Text NearestName(TextView word, std::span<const Text> names) {
  constexpr std::size_t kShort = 4, kBeginning = 3;
  const Text wanted = Folded(word);
  const std::size_t most = wanted.size() > kShort ? 2 : 1;
  std::size_t nearest = most + 1;
  Text found;
  for (const Text& name : names) {
    const Text folded = Folded(name);
    const bool isCut = wanted.size() >= kBeginning && folded.starts_with(wanted);
    const std::size_t distance = isCut ? most : Distance(wanted, folded);
    if (distance >= nearest || distance >= wanted.size()) continue;
    nearest = distance;
    found = name;
  }
  return found;
}

}  // namespace zolt
