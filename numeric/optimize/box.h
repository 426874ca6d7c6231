// Bounds of a minimization, and the set of free variables.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <vector>

#include "numeric/optimize/variables.h"

namespace zolt {

// The bounds of the variables.
struct VariableBounds {
  const double* lower;
  const double* upper;
  const std::int32_t* kind;  // bit 0: lower bound, bit 1: upper bound; only existing bounds are read

  double Lower(std::int64_t i) const { return kind[i] & 1 ? lower[i] : -kInfinity; }
  double Upper(std::int64_t i) const { return kind[i] & 2 ? upper[i] : kInfinity; }
  double Clamp(std::int64_t i, double value) const { return std::min(std::max(value, Lower(i)), Upper(i)); }

  static constexpr double kInfinity = std::numeric_limits<double>::infinity();
};

// A selection of the variables, in ascending order. Vectors over the selection have one element for each of
// its variables; other vectors have one for each variable.
class VariableList {
 public:
  std::int64_t Size() const { return static_cast<std::int64_t>(indices.size()); }
  std::int64_t operator[](std::int64_t position) const { return indices[position]; }
  void Clear() { indices.clear(); }
  void Append(std::int64_t variable) { indices.push_back(variable); }

  // The part of the selection in a chunk of variables. Vectors still refer to the whole selection and to all
  // variables.
  struct Part {
    const std::int64_t* indices;
    std::int64_t position, size;  // in the selection
    // Whether it contains all variables of the chunk, as without bounds; then no indices are needed.
    bool isPlain;

    double Dot(const double* a, const double* b) const;
    double DotSelected(const double* a, const double* selected) const;
    void AddToSelected(double factor, double* selected, const double* a) const;  // selected += factor a
    void AddSelected(double factor, double* a, const double* selected) const;    // a += factor selected
  };
  Part In(Variables::Chunk chunk) const;

 private:
  std::vector<std::int64_t> indices;
};

// Partition into free and bound variables, and its changes since the last update.
struct FreeSet {
  VariableList free, bound;
  VariableList entered, left;

  // Total over all processes.
  std::int64_t freeCount = 0, boundCount = 0;
  bool hasChanged = false;

  void Update(const Variables& variables, const std::vector<char>& isFree);

 private:
  void Update(const std::vector<char>& isFree);

  std::vector<char> previous;
};

}  // namespace zolt
