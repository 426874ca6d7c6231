/*
 * Splits the variables into free and bound ones and computes with vectors over such a selection.
 * FreeSet rebuilds its lists from flags, and VariableList::In cuts a list into parts by chunk,
 * whose products then use either contiguous or indexed loops.
 */
#include "numeric/optimize/box.h"

#include "numeric/linear/vectors.h"

namespace zolt {

VariableList::Part VariableList::In(Variables::Chunk chunk) const {
  const std::int64_t begin = std::ranges::lower_bound(indices, chunk.begin) - indices.begin();
  const std::int64_t size =
      std::ranges::lower_bound(indices, chunk.begin + chunk.size) - indices.begin() - begin;
  // As indices ascend without duplicates, the last one fits only if none is skipped from the start
  // of the chunk. For indices 2, 5, 6, 7 and a chunk of 3 from 5, begin is 1, size is 3 and 7 == 5
  // + 2, so the part is plain.
  return {indices.data() + begin, begin, size,
          size > 0 && indices[begin + size - 1] == chunk.begin + size - 1};
}

double VariableList::Part::Dot(const double* a, const double* b) const {
  return isPlain ? hzvdot11(a + *indices, b + *indices, size) : zvdotpp(a, indices, b, indices, size);
}

double VariableList::Part::DotSelected(const double* a, const double* selected) const {
  selected += position;
  return isPlain ? hzvdot11(a + *indices, selected, size) : zvdotp1(a, indices, selected, size);
}

void VariableList::Part::AddToSelected(double factor, double* selected, const double* a) const {
  selected += position;
  isPlain ? hzvxay11(factor, selected, a + *indices, size) : zvxay1p(factor, selected, a, indices, size);
}

void VariableList::Part::AddSelected(double factor, double* a, const double* selected) const {
  selected += position;
  isPlain ? hzvxay11(factor, a + *indices, selected, size) : zvxayp1(factor, a, indices, selected, size);
}

void FreeSet::Update(const Variables& variables, const std::vector<char>& isFree) {
  Update(isFree);
  const std::vector<double> counts =
      variables.Count({static_cast<double>(free.Size()), static_cast<double>(bound.Size()),
                       static_cast<double>(entered.Size() + left.Size())});
  // These are totals, so hasChanged may be true although the lists of this process are the same.
  freeCount = static_cast<std::int64_t>(counts[0]);
  boundCount = static_cast<std::int64_t>(counts[1]);
  hasChanged = counts[2] > 0;
}

void FreeSet::Update(const std::vector<char>& isFree) {
  entered.Clear();
  left.Clear();
  if (isFree == previous) return;
  free.Clear();
  bound.Clear();
  // New elements are 0, so in the first update all free variables count as entered, and no bound
  // one as left.
  previous.resize(isFree.size());
  for (std::size_t i = 0; i < isFree.size(); ++i) {
    const auto variable = static_cast<std::int64_t>(i);
    (isFree[i] ? free : bound).Append(variable);
    if (isFree[i] != previous[i]) (isFree[i] ? entered : left).Append(variable);
  }
  previous = isFree;
}

}  // namespace zolt
