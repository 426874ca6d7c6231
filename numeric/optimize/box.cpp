#include "numeric/optimize/box.h"

#include "numeric/linear/vectors.h"

namespace zolt {

double VariableList::Dot(const double* a, const double* b) const {
  if (IsPlain()) return hzvdot11(a, b, Size());
  return zvdotpp(a, indices.data(), b, indices.data(), Size());
}

double VariableList::DotSelected(const double* a, const double* selected) const {
  if (IsPlain()) return hzvdot11(a, selected, Size());
  return zvdotp1(a, indices.data(), selected, Size());
}

void VariableList::AddToSelected(double factor, double* selected, const double* a) const {
  if (IsPlain()) return hzvxay11(factor, selected, a, Size());
  zvxay1p(factor, selected, a, indices.data(), Size());
}

void VariableList::AddSelected(double factor, double* a, const double* selected) const {
  if (IsPlain()) return hzvxay11(factor, a, selected, Size());
  zvxayp1(factor, a, indices.data(), selected, Size());
}

void FreeSet::Update(const std::vector<char>& isFree) {
  entered.Clear();
  left.Clear();
  if (isFree == previous) return;
  free.Clear();
  bound.Clear();
  previous.resize(isFree.size());
  for (std::size_t i = 0; i < isFree.size(); ++i) {
    const auto variable = static_cast<std::int64_t>(i);
    (isFree[i] ? free : bound).Append(variable);
    if (isFree[i] != previous[i]) (isFree[i] ? entered : left).Append(variable);
  }
  previous = isFree;
}

}  // namespace zolt
