/*
 * Adapts the interval functions of the runtime to plain pointers, lengths and status codes. It
 * keeps no state: an interval lives in the caller's descriptor, which qjzintstr or qjzintic fills
 * and the counting, stepping and format functions then read. The format functions differ in how
 * they choose a format, and Store writes the chosen one to the outputs.
 */
#include "exports/intervals.h"

#include "runtime/time/custom_intervals.h"
#include "runtime/time/interval_formats.h"
#include "runtime/time/interval_types.h"

using namespace zolt;

namespace {

void Store(const IntervalFormat& format, QJChar* name, std::int16_t* nameLength, std::int16_t* width,
           std::int16_t* shortWidth) {
  // The copy stops after 32 characters, so the caller's buffer needs that much room, and the
  // returned length marks the end of the name.
  constexpr std::size_t kRoom = 32;
  *nameLength = static_cast<std::int16_t>(format.name.copy(name, kRoom));
  *width = format.width;
  *shortWidth = format.shortWidth;
}

}  // namespace

std::int32_t qjzintstr(const QJChar* name, std::int32_t length, QJIntervalDesc* interval) {
  if (!name || !interval) return kNoIntervalName;
  CustomIntervalSets sets{};
  // The descriptor is input as well as output: its code is read before parsing, so it must be
  // initialized even for standard intervals.
  if (interval->code == kCustomInterval) {
    sets = {interval->customDefs ? &interval->customDefs->Set() : nullptr, interval->customSet};
  }
  // A length of 0 means an empty name here, not one that ends with NUL.
  const TextView text = length < 0 ? TextView(name) : TextView(name, static_cast<std::size_t>(length));
  return ParseInterval(text, sets, *interval);
}

std::int32_t qjzintshft(const QJIntervalDesc* interval, QJIntervalDesc* shift) {
  *shift = ShiftIntervalOf(*interval);
  // The shift is written in both cases, so the caller must check the status before using it.
  return shift->multiplier > 0 ? 0 : 2;
}

std::int32_t qjzintic(std::int32_t code, QJIntervalDesc* interval) {
  *interval = {};
  const IntervalType* const type = FindIntervalType(code);
  // Codes 61 to 63 are refused with 1 even if a type is found. For other known codes the type's
  // own name is parsed without custom sets, so the descriptor is filled as by qjzintstr.
  const bool isRetailYear = code >= 61 && code <= 63;
  return type && !isRetailYear ? ParseInterval(FromAscii(type->Name()), {}, *interval) : 1;
}

double qjzintck2(double from, double to, const QJIntervalDesc* interval) {
  return CountIntervals(from, to, *interval);
}

double qjzintnx2(double start, double n, const QJIntervalDesc* interval) {
  return StepIntervals(start, n, *interval);
}

double qjzintnx3(double start, double n, const QJIntervalDesc* interval, const QJChar* alignment,
                 QJIntervalDesc* shift) {
  if (*alignment != U'S') return StepIntervals(start, n, *interval, static_cast<Alignment>(*alignment));
  QJIntervalDesc own{};
  QJIntervalDesc& unit = shift ? *shift : own;
  // A derived unit is stored in the caller's `shift` and used again by later calls. Set its code
  // to 0 before passing another interval, or positions are still counted in the old unit.
  if (unit.code == kNone) unit = ShiftIntervalOf(*interval);
  return StepToSamePosition(start, n, *interval, unit);
}

void qjzintfmt(const QJIntervalDesc* interval, QJChar* name, std::int16_t* nameLength, std::int16_t* width,
               std::int16_t* shortWidth) {
  Store(FormatOf(interval), name, nameLength, width, shortWidth);
}

void qjzintfmm(const QJIntervalDesc* interval, QJChar* name, std::int16_t* nameLength, std::int16_t* width,
               std::int16_t* shortWidth, double value) {
  Store(FormatOfValue(interval, value), name, nameLength, width, shortWidth);
}

void qjzintfmp(const QJIntervalDesc* interval, QJChar* name, std::int16_t* nameLength, std::int16_t* width,
               std::int16_t* shortWidth, double first, double second) {
  Store(FormatOfSpan(interval, first, second), name, nameLength, width, shortWidth);
}

void qjzintfmd(const QJIntervalDesc* interval, QJChar* name, std::int16_t* nameLength, std::int16_t* width,
               std::int16_t* shortWidth) {
  Store(FormatOfLength(interval), name, nameLength, width, shortWidth);
}

std::int32_t qjcustomINTFMT(const QJIntervalDesc* interval, QJChar* name, std::int16_t* nameLength,
                            std::int16_t* width, std::int16_t* shortWidth) {
  const auto format = FormatOfCustom(*interval);
  // The outputs are also set when there is no format, then from a default one, so only the return
  // value tells the cases apart.
  Store(format.value_or(IntervalFormat{}), name, nameLength, width, shortWidth);
  return format ? 0 : -1;
}
