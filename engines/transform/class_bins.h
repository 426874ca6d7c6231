// Bins that tell most about a class, made of many small ones whose counts of classes are known.
#pragma once

#include <cstddef>
#include <limits>
#include <span>
#include <vector>

namespace zolt {

struct ClassBinning {
  enum Method { Mdlp, ChiSplit, Tree, ChiMerge };

  Method method;
  double significance = 0.05;                                             // of ChiSplit and ChiMerge
  std::size_t least = 1, most = std::numeric_limits<std::size_t>::max();  // bins, but for trees
  std::size_t mostOfTree = 0;  // below 2: as many as there are classes
  bool byRatio = true;         // trees compare gains by how much the bins themselves tell
  bool keepsEmpty = false;     // bins without rows, where cuts are made only to have the least number
};

// Where bins begin among the small ones: 0 first. `counts` has a row of so many classes for each small bin.
// Small bins without rows go to a neighbour, unless they are kept.
std::vector<std::size_t> BinByClass(std::span<const double> counts, std::size_t classes,
                                    const ClassBinning& rules);

}  // namespace zolt
