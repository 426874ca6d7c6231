#include "engines/values/level_map.h"

#include "host/api/formats.h"
#include "host/api/missing.h"
#include "numeric/precision.h"

namespace zolt {
namespace {

// Orders missing values before all others.
double OrderOf(double number) { return IsMissing(number) ? -kLargest : number; }

}  // namespace

void LevelMap::Add(std::string_view text, std::int32_t itsNumber) {
  texts.emplace(KeyOf(text), itsNumber);
  if (const std::optional<double> number = TextToNumber(text)) numbers.emplace(OrderOf(*number), itsNumber);
}

std::int32_t LevelMap::Find(std::string_view text, std::optional<double> number,
                            std::int32_t otherwise) const {
  const auto known = texts.find(KeyOf(text));
  if (known != texts.end()) return known->second;
  if (!number) return otherwise;
  const double key = OrderOf(*number);
  const auto nearest = numbers.lower_bound(key - kRounding);
  return nearest != numbers.end() && nearest->first - key < kRounding ? nearest->second : otherwise;
}

}  // namespace zolt
