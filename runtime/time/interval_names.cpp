#include <algorithm>
#include <optional>
#include <string>

#include "host/api/language.h"
#include "runtime/time/custom_intervals.h"
#include "runtime/time/interval_formats.h"
#include "runtime/time/interval_types.h"
#include "runtime/time/intervals.h"

namespace zolt {
namespace {

using WeekendDays = std::array<std::uint8_t, 7>;
constexpr WeekendDays kUsualWeekend{1, 0, 0, 0, 0, 0, 1};

bool IsLetter(QJChar character) { return IsInClass(character, character::alpha); }
bool IsDigit(QJChar character) { return IsInClass(character, character::digit); }

TextView WithoutLastDigits(TextView text) {
  while (!text.empty() && IsDigit(text.back())) text.remove_suffix(1);
  return text;
}

// Upper case for comparison with ASCII keywords: other characters are replaced by one that no keyword
// contains.
std::string Capitals(TextView name) {
  std::string capitals;
  for (const QJChar character : name) {
    const QJChar upper = UpperCase(character);
    capitals += upper < 0x80 ? static_cast<char>(upper) : '?';
  }
  return capitals;
}

// The parts of an interval name, as views into it.
struct NameParts {
  TextView base;                    // a keyword or the name of a custom interval
  std::optional<TextView> weekend;  // digits of the weekend days before a "W"
  TextView count;                   // multiplier and shift, such as "2.3"
  bool isPlain = true;              // whether the base consists only of letters
};

// The position of digits that belong to a keyword such as R445MON.
std::size_t RetailDigits(std::string_view capitals) {
  const auto startsWithAny = [](std::string_view text, std::initializer_list<std::string_view> beginnings) {
    return std::ranges::any_of(beginnings, [&](auto beginning) { return text.starts_with(beginning); });
  };
  for (auto place = capitals.find('R'); place != capitals.npos; place = capitals.find('R', place + 1)) {
    const std::string_view rest = capitals.substr(place + 1);
    if (startsWithAny(rest, {"445", "454", "544"}) && startsWithAny(rest.substr(3), {"YR", "QTR", "MON"})) {
      return place + 1;
    }
  }
  return capitals.npos;
}

TextView KeywordOf(TextView name) {
  const std::size_t retail = RetailDigits(Capitals(name));
  std::size_t length = 0;
  while (length < name.size() && (length == retail || IsLetter(name[length]))) {
    length += length == retail ? 3 : 1;
  }
  return name.substr(0, length);
}

// Names given by users may contain any characters; the multiplier and shift are then the trailing digits.
IntervalStatus SplitFreeName(TextView name, NameParts& parts) {
  const std::size_t dot = name.rfind(U'.');
  if (dot != name.npos && !WithoutLastDigits(name.substr(dot + 1)).empty()) return kBadNameCharacter;
  parts.base = WithoutLastDigits(name.substr(0, dot));
  parts.weekend.reset();
  parts.count = name.substr(parts.base.size());
  parts.isPlain = false;
  return kIntervalParsed;
}

IntervalStatus SplitName(TextView name, NameParts& parts) {
  parts.base = KeywordOf(name);
  parts.count = name.substr(parts.base.size());
  bool afterDot = false;
  for (std::size_t place = 0; place < parts.count.size(); ++place) {
    const QJChar character = parts.count[place];
    if (character == U'.') {
      if (afterDot) return kBadNameCharacter;
      afterDot = true;
    } else if (UpperCase(character) == U'W' && !parts.weekend && !afterDot) {
      parts.weekend = parts.count.substr(0, place);
    } else if (!IsDigit(character)) {
      return SplitFreeName(name, parts);
    }
  }
  if (parts.weekend) parts.count.remove_prefix(parts.weekend->size() + 1);
  return kIntervalParsed;
}

// Keeps the value if there are no digits.
IntervalStatus ReadCount(TextView digits, IntervalStatus outOfRange, std::int32_t& value) {
  if (digits.empty()) return kIntervalParsed;
  std::int64_t read = 0;
  for (const QJChar digit : digits) {
    if (digit < U'0' || digit > U'9') return kBadNameCharacter;
    read = std::min<std::int64_t>(read * 10 + (digit - U'0'), std::int64_t{INT32_MAX} + 1);
  }
  if (read == 0 || read > INT32_MAX) return outOfRange;
  value = static_cast<std::int32_t>(read);
  return kIntervalParsed;
}

IntervalStatus ReadMultiplierAndShift(TextView count, std::int32_t shiftUnits, QJIntervalDesc& interval) {
  const std::size_t dot = std::min(count.find(U'.'), count.size());
  auto status = ReadCount(count.substr(0, dot), kBadMultiplier, interval.multiplier);
  if (status != kIntervalParsed || dot + 1 >= count.size()) return status;
  std::int32_t shift = 1;
  status = ReadCount(count.substr(dot + 1), kBadShift, shift);
  if (status != kIntervalParsed) return status;
  if (shift > std::int64_t{interval.multiplier} * shiftUnits) return kBadShift;
  interval.shiftIndex = shift - 1;
  return kIntervalParsed;
}

IntervalStatus ReadWeekend(TextView digits, WeekendDays& weekend) {
  if (digits.empty() || digits.size() > 6) return kBadNameCharacter;
  for (const QJChar digit : digits) {
    if (digit < U'1' || digit > U'7') return kBadNameCharacter;
    weekend[digit - U'1'] = 1;
  }
  return kIntervalParsed;
}

void SetWeekend(const WeekendDays& weekend, QJIntervalDesc& interval) {
  interval.weekendDays = weekend;
  interval.workdayCount = static_cast<std::uint8_t>(std::count(weekend.begin(), weekend.end(), 0));
}

std::int32_t UsualKind(std::uint8_t code) {
  if (code == kNone) return 'u';
  if (code == kObservations) return 'o';
  return code < kDay ? 's' : 'd';
}

// The prefix T or DT denotes intervals of datetimes, as in THOUR and DTDAY, but not in TENDAY.
const IntervalType* FindKeyword(TextView keyword, bool& ofDatetimes) {
  const std::string capitals = Capitals(keyword);
  std::string_view name = capitals;
  ofDatetimes = name.starts_with("DT") || (name.starts_with("T") && !name.starts_with("TE"));
  if (ofDatetimes) name.remove_prefix(name[0] == 'D' ? 2 : 1);
  return FindIntervalType(name);
}

IntervalStatus ParseStandard(const IntervalType& type, const NameParts& parts, QJIntervalDesc& interval) {
  interval.code = type.code;
  if (interval.kind == 0) interval.kind = UsualKind(type.code);
  if (parts.weekend) {
    if (type.code != kWeekday) return kBadNameCharacter;
    WeekendDays weekend{};
    const auto status = ReadWeekend(*parts.weekend, weekend);
    if (status != kIntervalParsed) return status;
    SetWeekend(weekend, interval);
  } else if (type.code == kWeekday) {
    SetWeekend(kUsualWeekend, interval);
  }
  if (type.code == kNone && !parts.count.empty()) return kUnknownInterval;
  return ReadMultiplierAndShift(parts.count, type.shiftUnits, interval);
}

// A number alone denotes that many observations, which can't be shifted.
IntervalStatus ParseNumber(const NameParts& parts, QJIntervalDesc& interval) {
  if (parts.weekend) return kBadNameCharacter;
  interval.code = kObservations;
  interval.kind = 'o';
  return ReadMultiplierAndShift(parts.count, 0, interval);
}

IntervalStatus ParseCustom(TextView name, NameParts parts, const CustomIntervalSets& sets,
                           QJIntervalDesc& interval) {
  const auto find = [&](TextView part) {
    const auto* const set = std::find_if(sets.begin(), sets.end(), [&](const QJCustomIntervalSet* candidate) {
      return candidate && candidate->HasInterval(part);
    });
    return set == sets.end() ? nullptr : *set;
  };
  interval.customSet = find(parts.base);
  if (!interval.customSet) {
    interval.customSet = find(name);
    parts = {name, {}, {}, false};
  }
  if (!interval.customSet) return kUnknownInterval;
  if (parts.weekend) return kBadNameCharacter;
  const auto status = ReadMultiplierAndShift(parts.count, 1, interval);
  if (status != kIntervalParsed) return status;

  interval.code = kCustomInterval;
  if (interval.customSet->LoadDefinitions(parts.base, interval.customDefs).Failed() || !interval.customDefs) {
    return kUnknownInterval;
  }
  const TextView usedFormat = FormatOf(&interval).name;
  interval.kind = usedFormat.starts_with(U"DATETIME") ? 's' : usedFormat.starts_with(U"DATE") ? 'd' : 'o';
  const Text& format = interval.customDefs->FormatName();
  if (format.empty()) return kIntervalParsed;
  interval.customFormatLength = static_cast<std::int16_t>(
      format.copy(interval.customFormatName.data(), interval.customFormatName.size()));
  interval.customFormatWidth =
      static_cast<std::int16_t>(std::clamp<std::int32_t>(interval.customDefs->FormatWidth(), 0, INT16_MAX));
  return kIntervalParsed;
}

IntervalStatus Parse(TextView name, const CustomIntervalSets& sets, QJIntervalDesc& interval) {
  if (name.empty() || name.size() > interval.name.size()) return kBadNameLength;
  interval.nameLength = static_cast<std::int16_t>(name.copy(interval.name.data(), name.size()));
  interval.multiplier = 1;
  NameParts parts;
  const auto status = SplitName(name, parts);
  if (status != kIntervalParsed) return status;
  if (!parts.isPlain) return ParseCustom(name, parts, sets, interval);
  if (parts.base.empty()) return ParseNumber(parts, interval);
  bool ofDatetimes = false;
  const IntervalType* const type = FindKeyword(parts.base, ofDatetimes);
  if (!type) return ParseCustom(name, parts, sets, interval);
  if (ofDatetimes) interval.kind = 's';
  return ParseStandard(*type, parts, interval);
}

void AppendName(std::string_view ascii, QJIntervalDesc& interval) {
  for (const char character : ascii) {
    interval.name[static_cast<std::size_t>(interval.nameLength++)] = static_cast<QJChar>(character);
  }
}

// The descriptor of an interval without multiplier and shift.
QJIntervalDesc MakeInterval(const IntervalType& type, bool ofDatetimes, const WeekendDays& weekend) {
  QJIntervalDesc interval{};
  interval.kind = ofDatetimes ? 's' : UsualKind(type.code);
  interval.code = type.code;
  interval.multiplier = 1;
  if (ofDatetimes) AppendName("DT", interval);
  AppendName(type.Name(), interval);
  if (type.code != kWeekday) return interval;
  SetWeekend(weekend, interval);
  if (weekend == kUsualWeekend) return interval;
  for (std::size_t day = 0; day < weekend.size(); ++day) {
    if (weekend[day]) AppendName({&"1234567"[day], 1}, interval);
  }
  AppendName("W", interval);
  return interval;
}

// The same custom interval without multiplier and shift.
QJIntervalDesc MakeUnit(QJIntervalDesc interval) {
  const TextView name = CustomNameOf(interval);
  if (!name.empty()) interval.nameLength = static_cast<std::int16_t>(name.size());
  std::fill(interval.name.begin() + interval.nameLength, interval.name.end(), QJChar{});
  interval.multiplier = 1;
  interval.shiftIndex = 0;
  return interval;
}

}  // namespace

IntervalStatus ParseInterval(TextView name, const CustomIntervalSets& sets, QJIntervalDesc& interval) {
  QJIntervalDesc parsed{};
  const IntervalStatus status = Parse(name, sets, parsed);
  if (status == kIntervalParsed) interval = parsed;
  return status;
}

QJIntervalDesc ShiftIntervalOf(const QJIntervalDesc& interval) {
  if (interval.code == kCustomInterval) return MakeUnit(interval);
  const IntervalType* const type = FindIntervalType(interval.code);
  if (!type) return {};
  const bool ofDatetimes = interval.kind == 's' && type->code > kObservations;
  return MakeInterval(*FindIntervalType(type->shiftCode), ofDatetimes, interval.weekendDays);
}

}  // namespace zolt
