// Supervised discretization: merges or splits small bins by the counts of their classes.
#pragma once

#include <cstddef>
#include <limits>
#include <span>
#include <vector>

namespace zolt {

// The method and its parameters.
struct ClassBinning {
  enum Method {
    Mdlp,
    ChiSplit,
    Tree,
    ChiMerge,  // merges the neighbours with the smallest chi-square
    EChi2,     // extended chi-square: normalized by the critical value and the degrees of freedom
    Khiops,    // merges by the loss in chi-square of the whole table
    Monotone   // the share of one class rises or falls from bin to bin
  };

  Method method;
  double significance = 0.05;                                             // not for Mdlp and Tree
  std::size_t least = 1, most = std::numeric_limits<std::size_t>::max();  // number of bins; not for trees
  std::size_t mostOfTree = 0;                                             // below 2: number of classes
  bool byRatio = true;                                                    // trees use the gain ratio
  bool keepsEmpty = false;  // keep bins without rows, at which cuts are made only to reach `least`
  std::size_t event = 0;    // the class with a monotone share
};

// Returns the first small bin of each bin, beginning with 0. `counts` has a row with the counts of all
// classes for each small bin. Small bins without rows are merged into a neighbour unless they are kept.
std::vector<std::size_t> BinByClass(std::span<const double> counts, std::size_t classes,
                                    const ClassBinning& rules);

}  // namespace zolt
