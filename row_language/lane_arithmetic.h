// SIMD arithmetic over all lanes, where loops spend most of their time.
#pragma once

#include <cstddef>

#include "row_language/operations.h"

namespace zolt::programs {

// Registers have space for whole groups of lanes, which are always computed completely.
inline constexpr std::size_t kLaneGroup = 8;
struct alignas(kLaneGroup * sizeof(double)) LaneGroup {
  double numbers[kLaneGroup];
};

// `result` may be one of the operands. These functions don't replace infinity and NaNs by missing values as
// operations::Finite does. Sums, differences and products of such numbers aren't finite either, so one call
// of MakeFinite at the end of a chain suffices. Only the divisor of DivideLanes must be finite or missing.
using LaneOperation = void (*)(const double* x, const double* y, std::size_t count, double* result);
void AddLanes(const double* x, const double* y, std::size_t count, double* result);
void SubtractLanes(const double* x, const double* y, std::size_t count, double* result);
void MultiplyLanes(const double* x, const double* y, std::size_t count, double* result);
void DivideLanes(const double* x, const double* y, std::size_t count, double* result);

void MakeFinite(double* numbers, std::size_t count);

// The vectorized form of an operation; null for most of them.
template <auto Operation>
inline constexpr std::nullptr_t kVectorized = nullptr;
template <>
inline constexpr LaneOperation kVectorized<&operations::Add> = AddLanes;
template <>
inline constexpr LaneOperation kVectorized<&operations::Subtract> = SubtractLanes;
template <>
inline constexpr LaneOperation kVectorized<&operations::Multiply> = MultiplyLanes;
template <>
inline constexpr LaneOperation kVectorized<&operations::Divide> = DivideLanes;

// Whether operations::IsPast is true in any lane.
bool IsAnyPast(const double* counters, const double* last, const double* steps, std::size_t count);

}  // namespace zolt::programs
