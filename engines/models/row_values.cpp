#include "engines/models/row_values.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "host/api/clones.h"
#include "host/api/missing.h"
#include "numeric/random/hash.h"
#include "request/columns.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Most rows have no missing values, so this is checked first, with integers, which can be vectorized.
ZOLT_CLONES bool HasMissing(const double* values, std::size_t count) {
  constexpr auto kInfinite = std::bit_cast<std::int64_t>(std::numeric_limits<double>::infinity());
  constexpr std::int64_t kWithoutSign = std::numeric_limits<std::int64_t>::max();
  std::int64_t signs = 0;
  for (std::size_t i = 0; i < count; ++i) {
    signs |= kInfinite - (std::bit_cast<std::int64_t>(values[i]) & kWithoutSign);
  }
  return signs < 0;
}

// Flags rows with missing values.
void Flag(const RowValues::Numbers& values, std::size_t count, std::uint8_t flag, std::uint8_t* flags) {
  if (!HasMissing(values.data(), count)) return;
  for (std::size_t i = 0; i < count; ++i) flags[i] |= IsMissing(values[i]) ? flag : 0;
}

const char* BytesOf(const SelectedRows& rows, std::size_t i, const ValueLocation& column) {
  return (column.isComputed ? rows.Computed(i) : rows.Row(i)) + column.offset;
}

// Training and validation rows have the roles T and V, or 1 and 2.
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

RowValues::RowValues(const ModelDesign& itsDesign)
    : design(itsDesign),
      places(PlacesOf(design.effects.ContVars())),
      classes(PlacesOf(design.effects.ClassVars())),
      unusedClasses(PlacesOf(design.unusedClasses)),
      continuous(places.size()) {
  response.fill(0);
  weight.fill(1);
  frequency.fill(1);
  trials.fill(1);
  offset.fill(0);
  if (design.levels) levels = design.levels->keys;
  if (design.centres) {
    centred = design.centres->Groups();
    centres.resize(places.size());
  }
}

void RowValues::Read(const SelectedRows& rows) {
  size = rows.Size();
  flags.fill(0);
  for (std::size_t var = 0; var < places.size(); ++var) {
    rows.Gather(places[var], continuous[var].data());
    if (!design.usesMissing) Flag(continuous[var], size, row_flag::noValue, flags.data());
  }
  for (const ValueLocation& column : unusedClasses) CheckClass(rows, column);
  ReadResponse(rows);
  ReadWeights(rows);
  if (design.validation.IsOn()) Split(rows);
  if (centred) FindCentres(rows);
}

void RowValues::FindCentres(const SelectedRows& rows) {
  std::array<std::uint32_t, SelectedRows::kMost> groups;
  centred->Find(rows, groups.data());
  const std::size_t known = design.centres->GroupCount();
  for (std::size_t i = 0; i < size; ++i) {
    const double* const its = groups[i] < known ? design.centres->OfGroup(groups[i]).data() : nullptr;
    for (std::size_t var = 0; var < centres.size(); ++var) centres[var][i] = its ? its[var] : 0;
  }
}

const RowValues::Numbers& RowValues::Product(std::size_t effect, Numbers& room) const {
  const std::vector<std::int32_t>& factors = design.effects.Effects()[effect]->contIndex;
  if (design.centres && !design.centres->Of(effect).bases.empty()) {
    MultiplyAboutCentres(effect, room);
    return room;
  }
  if (factors.size() == 1) return continuous[static_cast<std::size_t>(factors[0])];
  std::fill_n(room.begin(), size, 1);
  for (const std::int32_t factor : factors) {
    const Numbers& its = continuous[static_cast<std::size_t>(factor)];
    for (std::size_t i = 0; i < size; ++i) room[i] *= its[i];
  }
  return room;
}

void RowValues::MultiplyAboutCentres(std::size_t effect, Numbers& product) const {
  const FactorCentres::Product& how = design.centres->Of(effect);
  const std::vector<std::int32_t>& factors = design.effects.Effects()[effect]->contIndex;
  std::fill_n(product.begin(), size, how.isWhole ? 0 : 1);
  Numbers ofCentres;
  std::fill_n(ofCentres.begin(), size, 1);
  for (std::size_t k = 0; k < factors.size(); ++k) {
    const auto variable = static_cast<std::size_t>(factors[k]);
    const Numbers &its = continuous[variable], &centre = centres[variable];
    if (how.isWhole) {
      // Computes the difference between the product and that of the centres without cancellation.
      for (std::size_t i = 0; i < size; ++i) {
        product[i] = product[i] * its[i] + ofCentres[i] * (its[i] - centre[i]);
        ofCentres[i] *= centre[i];
      }
    } else if (how.isCentred[k]) {
      for (std::size_t i = 0; i < size; ++i) product[i] *= its[i] - centre[i];
    } else {
      for (std::size_t i = 0; i < size; ++i) product[i] *= its[i];
    }
  }
}

void RowValues::ReadResponse(const SelectedRows& rows) {
  if (levels) {
    std::array<std::uint32_t, SelectedRows::kMost> found;
    levels->Find(rows, found.data());
    const std::vector<double>& valueOf = design.levels->values;
    for (std::size_t i = 0; i < size; ++i) {
      response[i] = found[i] < valueOf.size() ? valueOf[found[i]] : kMissing;
    }
  } else if (design.response->type == qjVar::kNumeric) {
    rows.Gather(PlaceOf(*design.response), response.data());
  }
  Flag(response, size, row_flag::noResponse, flags.data());
}

void RowValues::ReadWeights(const SelectedRows& rows) {
  const auto read = [&](const qjVar* var, Numbers& values) {
    if (var) rows.Gather(PlaceOf(*var), values.data());
  };
  read(design.weight, weight);
  read(design.frequency, frequency);
  read(design.trials, trials);
  read(design.offset, offset);
  if (!design.weight && !design.frequency && !design.trials && !design.offset) return;
  for (std::size_t i = 0; i < size; ++i) {
    const bool isWeighted = weight[i] > 0 && frequency[i] > 0 && !IsMissing(offset[i]);
    const bool isPossible =
        !design.trials || (trials[i] > 0 && !(response[i] < 0 || response[i] > trials[i]));
    if (!isWeighted || !isPossible) flags[i] |= row_flag::noWeight;
  }
}

void RowValues::CheckClasses(const SelectedRows& rows) {
  for (std::size_t var = 0; var < classes.size(); ++var) {
    if (!design.classes.keys[var].keepsMissing) CheckClass(rows, classes[var]);
  }
}

void RowValues::CheckClass(const SelectedRows& rows, const ValueLocation& column) {
  if (!column.isText) {
    Numbers numbers;
    rows.Gather(column, numbers.data());
    return Flag(numbers, size, row_flag::noLevel, flags.data());
  }
  for (std::size_t i = 0; i < size; ++i) {
    const char* const bytes = BytesOf(rows, i, column);
    const bool isBlank = std::all_of(bytes, bytes + column.length, [](char each) { return each == ' '; });
    if (isBlank) flags[i] |= row_flag::noLevel;
  }
}

void RowValues::Split(const SelectedRows& rows) {
  const ValidationSplit& split = design.validation;
  if (!split.role) {
    for (std::size_t i = 0; i < size; ++i) {
      const std::uint64_t random =
          fmix64(split.key ^ fmix64(static_cast<std::uint64_t>(rows.GlobalRowNumber(i)) + 1));
      if (static_cast<double>(random >> 11) * 0x1p-53 < split.fraction) flags[i] |= row_flag::validation;
    }
    return;
  }
  const ValueLocation column = PlaceOf(*split.role);
  Numbers roles;
  if (!column.isText) rows.Gather(column, roles.data());
  for (std::size_t i = 0; i < size; ++i) {
    flags[i] |= column.isText ? RoleOf({BytesOf(rows, i, column), static_cast<std::size_t>(column.length)})
                              : RoleOf(roles[i]);
  }
}

}  // namespace zolt
