// The bounds of a minimisation, and which variables are free of them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <vector>

namespace zolt {

struct VariableBounds {
  const double* lower;
  const double* upper;
  const std::int32_t* kind;  // a bit for a lower bound, one for an upper bound; only those are read

  double Lower(std::int64_t i) const { return kind[i] & 1 ? lower[i] : -kInfinity; }
  double Upper(std::int64_t i) const { return kind[i] & 2 ? upper[i] : kInfinity; }
  double Clamp(std::int64_t i, double value) const { return std::min(std::max(value, Lower(i)), Upper(i)); }

  static constexpr double kInfinity = std::numeric_limits<double>::infinity();
};

// Some of the variables, in ascending order. A vector over the selection has a value for each of them; the
// other vectors have one for each variable.
class VariableList {
 public:
  std::int64_t Size() const { return static_cast<std::int64_t>(indices.size()); }
  std::int64_t operator[](std::int64_t position) const { return indices[position]; }
  void Clear() { indices.clear(); }
  void Append(std::int64_t variable) { indices.push_back(variable); }

  double Dot(const double* a, const double* b) const;
  double DotSelected(const double* a, const double* selected) const;
  void AddToSelected(double factor, double* selected, const double* a) const;  // selected += factor a
  void AddSelected(double factor, double* a, const double* selected) const;    // a += factor selected

 private:
  // All variables from the first on, as in a problem without bounds: nothing has to be looked up.
  bool IsPlain() const { return !indices.empty() && indices.back() == Size() - 1; }

  std::vector<std::int64_t> indices;
};

// The variables in two lists, and what has changed since the lists were made before.
struct FreeSet {
  VariableList free, bound;
  VariableList entered, left;

  void Update(const std::vector<char>& isFree);
  bool HasChanged() const { return entered.Size() + left.Size() > 0; }

 private:
  std::vector<char> previous;
};

}  // namespace zolt
