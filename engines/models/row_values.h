// Reads the variables of a model, column by column.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "engines/models/design.h"
#include "numeric/likelihood/family.h"
#include "scan/row_reader.h"

namespace zolt {

// Flags that tell why a row isn't in the fit.
namespace row_flag {
inline constexpr std::uint8_t noLevel = 0x8;
inline constexpr std::uint8_t noValue = 0x10;
inline constexpr std::uint8_t noWeight = 0x20;  // or a missing frequency, offset, number of trials or role
inline constexpr std::uint8_t noResponse = 0x40;
inline constexpr std::uint8_t validation = 0x80;
}  // namespace row_flag

// The variables of a batch of rows. Not thread-safe.
class RowValues {
 public:
  using Numbers = std::array<double, SelectedRows::kMost>;

  explicit RowValues(const ModelDesign& itsDesign);

  Observation Observed(std::size_t row) const {
    return {response[row], trials[row], weight[row], offset[row]};
  }

  void Read(const SelectedRows& rows);
  // Flags rows with missing class variables. Callers that look up class columns find these rows anyway.
  void CheckClasses(const SelectedRows& rows);

  std::size_t Size() const { return size; }
  const Numbers& Continuous(std::size_t var) const { return continuous[var]; }  // of effects.ContVars()

  // The product of an effect's continuous variables, about the centres of the design. Stored in `room`,
  // unless there is a single variable without a centre.
  const Numbers& Product(std::size_t effect, Numbers& room) const;

  // Variables that the model doesn't have are 1, the offset 0.
  Numbers response, weight, frequency, trials, offset;
  std::array<std::uint8_t, SelectedRows::kMost> flags;

 private:
  void ReadResponse(const SelectedRows& rows);
  void ReadWeights(const SelectedRows& rows);
  void CheckClass(const SelectedRows& rows, const ValueLocation& column);
  void Split(const SelectedRows& rows);
  void FindCentres(const SelectedRows& rows);
  void MultiplyAboutCentres(std::size_t effect, Numbers& product) const;

  const ModelDesign& design;
  std::vector<ValueLocation> places;  // of continuous variables
  std::vector<ValueLocation> classes, unusedClasses;
  std::size_t size = 0;
  std::vector<Numbers> continuous;
  std::optional<GroupKeys> levels;   // of the response
  std::optional<GroupKeys> centred;  // groups that have centres
  std::vector<Numbers> centres;      // of the continuous variables
};

}  // namespace zolt
