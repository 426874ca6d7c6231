#include "engines/models/row_values.h"

#include <algorithm>

#include "host/api/missing.h"
#include "numeric/random/hash.h"
#include "request/columns.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

const char* BytesOf(const SelectedRows& rows, std::size_t i, const WhereColumn& column) {
  return (column.isComputed ? rows.Computed(i) : rows.Row(i)) + column.offset;
}

// T and V, or 1 and 2, for training and validation.
std::uint8_t RoleOf(double role) {
  return role == 1 ? 0 : role == 2 ? row_flag::validation : row_flag::noWeight;
}
std::uint8_t RoleOf(std::string_view role) {
  const std::size_t first = role.find_first_not_of(' ');
  const char letter = first == role.npos ? ' ' : role[first];
  if (letter == 'T' || letter == 't') return 0;
  return letter == 'V' || letter == 'v' ? row_flag::validation : row_flag::noWeight;
}

}  // namespace

RowValues::RowValues(const ModelDesign& itsDesign, int process)
    : design(itsDesign),
      seed(fmix64(design.validation.seed) + static_cast<std::uint64_t>(process)),
      places(PlacesOf(design.effects.ContVars())),
      classes(PlacesOf(design.effects.ClassVars())),
      continuous(places.size()) {}

void RowValues::Read(const SelectedRows& rows) {
  size = rows.Size();
  flags.fill(0);
  for (std::size_t var = 0; var < places.size(); ++var) {
    double* const values = continuous[var].data();
    rows.Gather(places[var], values);
    if (design.usesMissing) continue;
    for (std::size_t i = 0; i < size; ++i) flags[i] |= IsMissing(values[i]) ? row_flag::noValue : 0;
  }
  ReadWeights(rows);
  if (design.validation.IsOn()) Split(rows);
  if (!design.usesMissing) CheckClasses(rows);
}

void RowValues::ReadWeights(const SelectedRows& rows) {
  const auto read = [&](const qjVar* var, Column& values, double absent) {
    if (var) {
      rows.Gather(PlaceOf(*var), values.data());
    } else {
      values.fill(absent);
    }
  };
  read(design.weight, weight, 1);
  read(design.frequency, frequency, 1);
  read(design.trials, trials, 1);
  read(design.offset, offset, 0);
  read(design.response->type == qjVar::kNumeric ? design.response : nullptr, response, 0);
  for (std::size_t i = 0; i < size; ++i) {
    const bool isWeighted = weight[i] > 0 && frequency[i] > 0 && !IsMissing(offset[i]);
    const bool isPossible = !design.trials || (trials[i] > 0 && !(response[i] > trials[i]));
    if (!isWeighted || !isPossible) flags[i] |= row_flag::noWeight;
    if (IsMissing(response[i])) flags[i] |= row_flag::noResponse;
  }
}

void RowValues::CheckClasses(const SelectedRows& rows) {
  for (const WhereColumn& column : classes) {
    for (std::size_t i = 0; i < size; ++i) {
      const char* const bytes = BytesOf(rows, i, column);
      bool isMissing;
      if (column.isText) {
        isMissing = std::all_of(bytes, bytes + column.length, [](char each) { return each == ' '; });
      } else {
        double value;
        std::memcpy(&value, bytes, sizeof value);
        isMissing = IsMissing(value);
      }
      if (isMissing) flags[i] |= row_flag::noLevel;
    }
  }
}

void RowValues::Split(const SelectedRows& rows) {
  const ValidationSplit& split = design.validation;
  if (!split.role) {
    for (std::size_t i = 0; i < size; ++i) {
      const std::uint64_t random = fmix64(seed ^ fmix64(static_cast<std::uint64_t>(rows.Number(i)) + 1));
      if (static_cast<double>(random >> 11) * 0x1p-53 < split.fraction) flags[i] |= row_flag::validation;
    }
    return;
  }
  const WhereColumn column = PlaceOf(*split.role);
  Column roles;
  if (!column.isText) rows.Gather(column, roles.data());
  for (std::size_t i = 0; i < size; ++i) {
    flags[i] |= column.isText ? RoleOf({BytesOf(rows, i, column), static_cast<std::size_t>(column.length)})
                              : RoleOf(roles[i]);
  }
}

}  // namespace zolt
