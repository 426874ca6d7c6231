// Where a row has the numbers that a fit needs of it.
#pragma once

#include <cstddef>
#include <cstring>

#include "engines/models/design.h"
#include "numeric/likelihood/family.h"

namespace zolt {

// Column by column where passes come back to many rows. Side by side, then with all that follows `end`, where
// a row waits for those who have its group.
struct ObservationLayout {
  static constexpr std::size_t kNone = 0;  // what a design hasn't

  std::size_t response, weight, frequency, trials, offset;
  std::size_t plain, plainCount;  // effects without class variables
  std::size_t classes, classCount;
  std::size_t end;

  std::size_t flags;        // why the row has no part in the fit
  std::size_t classPlaces;  // the columns of the effects with class variables
  std::size_t width;

  ObservationLayout(const ModelDesign& design, std::size_t classEffects);
};

// A row that has waited.
class KeptObservation {
 public:
  KeptObservation(const ObservationLayout& itsLayout, const void* row)
      : layout(itsLayout), bytes(static_cast<const char*>(row)) {}

  double operator[](std::size_t place) const {
    double value;
    std::memcpy(&value, bytes + place * sizeof value, sizeof value);
    return value;
  }
  std::uint8_t Flags() const { return static_cast<std::uint8_t>((*this)[layout.flags]); }
  double Frequency() const { return Or(layout.frequency, 1); }
  Observation Observed() const {
    return {(*this)[layout.response], Or(layout.trials, 1), Or(layout.weight, 1), Or(layout.offset, 0)};
  }

 private:
  double Or(std::size_t place, double usual) const {
    return place == ObservationLayout::kNone ? usual : (*this)[place];
  }

  const ObservationLayout& layout;
  const char* const bytes;
};

}  // namespace zolt
