// Positions of the numbers that a fit needs of each row.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "engines/models/class_columns.h"
#include "engines/models/design.h"
#include "numeric/likelihood/family.h"

namespace zolt {

// For column storage, if passes revisit many rows.
struct ObservationLayout {
  static constexpr std::size_t kNone = 0;  // for variables that the design doesn't have

  std::size_t response, weight, frequency, trials, offset;
  std::size_t plain, plainCount;  // effects without class variables
  std::size_t classes, classCount;
  std::size_t end;

  // For row storage, if rows are buffered for the owner of their group: omits the intercept if it is always
  // 1, and appends the columns of the class effects.
  bool hasOnes;
  std::size_t classPlaces;
  std::size_t width;

  ObservationLayout(const ModelDesign& design, const ClassColumns& columns);

  bool IsOne(std::size_t place) const { return hasOnes && place == plain; }
  std::size_t BufferedPlace(std::size_t place) const { return place - (hasOnes && place > plain); }
};

// A buffered row.
class BufferedObservation {
 public:
  BufferedObservation(const ObservationLayout& itsLayout, const void* row)
      : layout(itsLayout), bytes(static_cast<const char*>(row)) {}

  // For rows that aren't in the fit, the response is replaced with a NaN that contains their flags.
  static double ResponseOf(double response, std::uint8_t flags) {
    return flags == 0 ? response : std::bit_cast<double>(kFlagged | flags);
  }

  double operator[](std::size_t place) const {
    return layout.IsOne(place) ? 1 : At(layout.BufferedPlace(place));
  }
  std::uint32_t ClassPlace(std::size_t effect) const {
    return static_cast<std::uint32_t>(At(layout.classPlaces + effect));
  }
  std::uint8_t Flags() const {
    const std::uint64_t flags = std::bit_cast<std::uint64_t>(At(layout.response)) ^ kFlagged;
    return flags <= 0xFF ? static_cast<std::uint8_t>(flags) : 0;
  }
  double Frequency() const { return Or(layout.frequency, 1); }
  Observation Observed() const {
    return {At(layout.response), Or(layout.trials, 1), Or(layout.weight, 1), Or(layout.offset, 0)};
  }

 private:
  static constexpr std::uint64_t kFlagged = 0x7FFC'0000'0000'0000;

  double At(std::size_t place) const {
    double value;
    std::memcpy(&value, bytes + place * sizeof value, sizeof value);
    return value;
  }
  double Or(std::size_t place, double defaultValue) const {
    return place == ObservationLayout::kNone ? defaultValue : At(place);
  }

  const ObservationLayout& layout;
  const char* const bytes;
};

}  // namespace zolt
