// Where a row has the numbers that a fit needs of it.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "engines/models/class_columns.h"
#include "engines/models/design.h"
#include "numeric/likelihood/family.h"

namespace zolt {

// Column by column where passes come back to many rows.
struct ObservationLayout {
  static constexpr std::size_t kNone = 0;  // what a design hasn't

  std::size_t response, weight, frequency, trials, offset;
  std::size_t plain, plainCount;  // effects without class variables
  std::size_t classes, classCount;
  std::size_t end;

  // Side by side where a row waits for those who have its group, and perhaps travels: without the intercept
  // where that is 1, and with the columns of the effects with class variables behind the numbers.
  bool hasOnes;
  std::size_t classPlaces;
  std::size_t width;

  ObservationLayout(const ModelDesign& design, const ClassColumns& columns);

  bool IsOne(std::size_t place) const { return hasOnes && place == plain; }
  std::size_t KeptPlace(std::size_t place) const { return place - (hasOnes && place > plain); }
};

// A row that has waited.
class KeptObservation {
 public:
  KeptObservation(const ObservationLayout& itsLayout, const void* row)
      : layout(itsLayout), bytes(static_cast<const char*>(row)) {}

  // Nobody needs that of a row that has no part in the fit: there stands a NaN that tells why.
  static double ResponseOf(double response, std::uint8_t flags) {
    return flags == 0 ? response : std::bit_cast<double>(kFlagged | flags);
  }

  double operator[](std::size_t place) const { return layout.IsOne(place) ? 1 : At(layout.KeptPlace(place)); }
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
  double Or(std::size_t place, double usual) const {
    return place == ObservationLayout::kNone ? usual : At(place);
  }

  const ObservationLayout& layout;
  const char* const bytes;
};

}  // namespace zolt
