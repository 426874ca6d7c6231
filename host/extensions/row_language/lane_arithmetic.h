// Arithmetic with the numbers of all lanes, several at a time. Loops spend their time here.
#pragma once

#include <cstddef>

#include "host/extensions/row_language/operations.h"

namespace zolt::programs {

// Registers have room for whole groups of so many lanes, and all of a group are worked out.
inline constexpr std::size_t kLaneGroup = 8;
struct alignas(kLaneGroup * sizeof(double)) LaneGroup {
  double numbers[kLaneGroup];
};

// `result` may be one of the operands. They leave it to MakeFinite to do as operations::Finite: sums,
// differences and products with numbers that aren't finite are no finite numbers either, so that a chain of
// them needs it once, at its end. Only what DivideLanes divides by must have it behind it.
using LaneOperation = void (*)(const double* x, const double* y, std::size_t count, double* result);
void AddLanes(const double* x, const double* y, std::size_t count, double* result);
void SubtractLanes(const double* x, const double* y, std::size_t count, double* result);
void MultiplyLanes(const double* x, const double* y, std::size_t count, double* result);
void DivideLanes(const double* x, const double* y, std::size_t count, double* result);

void MakeFinite(double* numbers, std::size_t count);

// Does the same in each lane; null for most operations.
template <auto Operation>
inline constexpr std::nullptr_t kOfAllLanes = nullptr;
template <>
inline constexpr LaneOperation kOfAllLanes<&operations::Add> = AddLanes;
template <>
inline constexpr LaneOperation kOfAllLanes<&operations::Subtract> = SubtractLanes;
template <>
inline constexpr LaneOperation kOfAllLanes<&operations::Multiply> = MultiplyLanes;
template <>
inline constexpr LaneOperation kOfAllLanes<&operations::Divide> = DivideLanes;

// Whether operations::IsPast is true in any lane.
bool IsAnyPast(const double* counters, const double* last, const double* steps, std::size_t count);

}  // namespace zolt::programs
