#include "numeric/trees/splits.h"

#include <gmock/gmock.h>

namespace zolt {
namespace {

using testing::ElementsAreArray;

// Intervals with as many rows as others. Which of them begin the clusters depends on how a heap leaves them.
// The expected branches are those of a slow search, written for them alone.
TEST(ClassSplits, BeginWithTheLastOfEqualLevelsInAHeap) {
  struct Case {
    std::vector<double> rows;  // by three classes
    std::vector<std::int32_t> branchOf;
  };
  for (const auto& [rows, branchOf] :
       {Case{{11, 0, 1, 0, 0, 0, 0, 4, 6, 9, 3, 0, 6, 5, 1, 2, 5, 5, 0, 0, 0}, {0, -1, 1, 0, 1, 1, -1}},
        Case{{3, 4, 5, 12, 0, 0, 8, 3, 1, 8, 2, 0, 9, 1, 2, 10, 0, 0, 9, 0, 1}, {0, 1, 1, 1, 1, 1, 1}},
        Case{{4, 4, 4, 0, 0, 0, 8, 2, 2, 0, 0, 0, 2, 5, 3, 1, 1, 10, 5, 5, 0}, {0, -1, 1, -1, 0, 0, 1}}}) {
    const Branching found = FindClassSplit({.rows = {3, rows}, .isOrdered = true}, {});
    EXPECT_EQ(found.branches, 2);
    EXPECT_THAT(found.branchOf, ElementsAreArray(branchOf));
  }
}

}  // namespace
}  // namespace zolt
