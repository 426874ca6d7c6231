// Bins that tell most about a class, made of many small ones whose counts of classes are known. This is
// supervised discretization.
#pragma once

#include <cstddef>
#include <limits>
#include <span>
#include <vector>

namespace zolt {

struct ClassBinning {
  enum Method {
    Mdlp,
    ChiSplit,
    Tree,
    ChiMerge,  // joins neighbours by their chi-square
    EChi2,     // by how far that is below what as many classes as they have reach by chance
    Khiops,    // by what the chi-square of all bins loses
    Monotone   // so that the share of one class rises or falls from bin to bin
  };

  Method method;
  double significance = 0.05;                                             // but of Mdlp and Tree
  std::size_t least = 1, most = std::numeric_limits<std::size_t>::max();  // bins, but for trees
  std::size_t mostOfTree = 0;  // below 2: as many as there are classes
  bool byRatio = true;         // trees compare gains by how much the bins themselves tell
  bool keepsEmpty = false;     // bins without rows, where cuts are made only to have the least number
  std::size_t event = 0;       // the class whose share is monotone
};

// Where bins begin among the small ones: 0 first. `counts` has a row of so many classes for each small bin.
// Small bins without rows go to a neighbour, unless they are kept.
std::vector<std::size_t> BinByClass(std::span<const double> counts, std::size_t classes,
                                    const ClassBinning& rules);

}  // namespace zolt
