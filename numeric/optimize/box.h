// The bounds of a minimisation, and which variables are free of them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <vector>

#include "numeric/optimize/variables.h"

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

  // Those of one piece. Vectors are still those of the whole list, and of all variables.
  struct Part {
    const std::int64_t* indices;
    std::int64_t position, size;  // in the list
    bool isPlain;  // all from the piece's first one on, as without bounds: nothing has to be looked up

    double Dot(const double* a, const double* b) const;
    double DotSelected(const double* a, const double* selected) const;
    void AddToSelected(double factor, double* selected, const double* a) const;  // selected += factor a
    void AddSelected(double factor, double* a, const double* selected) const;    // a += factor selected
  };
  Part In(Variables::Piece piece) const;

 private:
  std::vector<std::int64_t> indices;
};

// The variables in two lists, and what has changed since the lists were made before.
struct FreeSet {
  VariableList free, bound;
  VariableList entered, left;

  // Of all processes.
  std::int64_t freeCount = 0, boundCount = 0;
  bool hasChanged = false;

  void Update(const Variables& variables, const std::vector<char>& isFree);

 private:
  void Update(const std::vector<char>& isFree);

  std::vector<char> previous;
};

}  // namespace zolt
