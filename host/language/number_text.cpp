#include "host/language/number_text.h"

#include <array>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>

#include "host/api/formats.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// Fast case: most numbers in tables are short integers.
bool AddWhole(NumberText& text, double value, int width) {
  constexpr double kLimit = 1e15;
  if (!(std::abs(value) < kLimit)) return false;
  const auto whole = static_cast<long long>(value);
  if (static_cast<double>(whole) != value) return false;
  text.AddInteger(whole);
  if (static_cast<int>(text.Size()) <= width) return true;
  text.Clear();
  return false;
}

constexpr std::array<std::uint64_t, 18> kPowers = [] {
  std::array<std::uint64_t, 18> powers{1};
  for (std::size_t i = 1; i < powers.size(); ++i) powers[i] = 10 * powers[i - 1];
  return powers;
}();
// The same as doubles, because conversions take longer than loading them.
constexpr std::array<double, kPowers.size()> kScales = [] {
  std::array<double, kPowers.size()> scales{};
  for (std::size_t i = 0; i < scales.size(); ++i) scales[i] = static_cast<double>(kPowers[i]);
  return scales;
}();

// A number between 0.001 and 1e15 as digits / 10^decimals. Both parts are exact as doubles, so their quotient
// is the double nearest to the decimal number.
struct ScaledInteger {
  std::uint64_t digits;
  int decimals;

  double Value() const { return static_cast<double>(digits) / kScales[static_cast<std::size_t>(decimals)]; }
  // Omits trailing zeros.
  void AddTo(NumberText& text) const {
    std::uint64_t rest = digits;
    int left = decimals;
    for (; left >= 4 && rest % 10000 == 0; left -= 4) rest /= 10000;
    for (; left > 0 && rest % 10 == 0; --left) rest /= 10;
    const std::uint64_t power = kPowers[static_cast<std::size_t>(left)];
    text.AddInteger(static_cast<std::int64_t>(rest / power));
    if (left == 0) return;
    text.Add('.');
    text.AddDigits(rest % power, left);
  }
};

// Rounds ordinary numbers to some decimals with a single multiplication. Returns nothing if the remainder is
// so close to a half that the error of the product, or the difference between the double and its shortest
// decimal representation, could matter.
std::optional<ScaledInteger> Round(double magnitude, int decimals, double doubt) {
  const double scaled = magnitude * kScales[static_cast<std::size_t>(decimals)];
  const auto cut = static_cast<std::uint64_t>(scaled);
  const double rest = scaled - static_cast<double>(cut);
  if (std::abs(rest - 0.5) < doubt) return {};
  return ScaledInteger{cut + (rest > 0.5), decimals};
}

int WholePlaces(double magnitude) {
  int whole = 1;
  while (magnitude >= kScales[static_cast<std::size_t>(whole)]) ++whole;
  return whole;
}

// Rounds to as many decimals as fit. Returns nothing for numbers that need the general algorithm.
std::optional<ScaledInteger> FitDecimals(double value, int width) {
  constexpr int kMostDigits = 12;
  constexpr double kDoubt = 0.001;

  const double magnitude = std::abs(value);
  const int room = width - (value < 0);
  if (!(magnitude >= 0.001 && magnitude < 1e10) || room < 5 || room > kMostDigits + 1) return {};
  const int decimals = room - WholePlaces(magnitude) - 1;
  if (decimals < 1) return {};
  const std::optional<ScaledInteger> scaled = Round(magnitude, decimals, kDoubt);
  return scaled && scaled->digits > 0 ? scaled : std::nullopt;
}

std::optional<ScaledInteger> ToDecimals(double value) {
  constexpr double kDoubt = 0.2;  // the product has an error of 1/16

  const double magnitude = std::abs(value);
  if (!(magnitude >= 0.001 && magnitude < 1e15)) return {};
  const int zeros = (magnitude < 0.1) + (magnitude < 0.01);  // after the decimal point
  return Round(magnitude, magnitude < 1 ? kDecimalDigits + zeros : kDecimalDigits - WholePlaces(magnitude),
               kDoubt);
}

bool IsWhole(double value) {
  constexpr double kLimit = 0x1p63;
  return std::abs(value) < kLimit && static_cast<double>(static_cast<std::int64_t>(value)) == value;
}

void AddRounded(NumberText& text, double value, Decimal& decimal, int room) {
  if (std::min(decimal.PlainLength(), decimal.ScientificLength()) > room) return;
  if (value < 0 && !decimal.IsZero()) text.Add('-');
  decimal.PlainLength() <= room ? decimal.AddPlain(text) : decimal.AddScientific(text);
}

// For fields of sufficient width. Numbers beyond 64 bits are integers and show as many digits as fit.
bool AddDecimal(NumberText& text, double value) {
  if (IsWhole(value)) {
    text.AddInteger(static_cast<std::int64_t>(value));
    return true;
  }
  if (!(std::abs(value) < 0x1p63)) return false;
  if (const auto scaled = ToDecimals(value)) {
    if (value < 0) text.Add('-');
    scaled->AddTo(text);
    return true;
  }
  // The shortest digits of the number itself could be a half that has been rounded up.
  char digits[32];
  const char* const end = std::to_chars(digits, std::end(digits), std::abs(value),
                                        std::chars_format::scientific, kDecimalDigits - 1)
                              .ptr;
  double rounded = 0;
  std::from_chars(digits, end, rounded);
  Decimal decimal(rounded);
  AddRounded(text, value, decimal, kDecimalWidth - (value < 0));
  return true;
}

}  // namespace

void AddMissing(NumberText& text, double missing, int width) {
  text.Add('.');
  const char kind = kMissingKinds[MissingRank(missing)];
  if (width > 1 && kind != '.') text.Add(kind);
}

void AddInfinite(NumberText& text, double value, int width) {
  const std::string_view name = value < 0 ? "-inf" : "inf";
  if (static_cast<int>(name.size()) > width) return;
  for (const char character : name) text.Add(character);
}

void AddBest(NumberText& text, double value, int width, Digits digits) {
  if (width <= 0) return;
  if (IsMissing(value)) return AddMissing(text, value, width);
  if (digits == Digits::Decimal && width >= kDecimalWidth && AddDecimal(text, value)) return;
  if (AddWhole(text, value, width)) return;
  if (const auto scaled = FitDecimals(value, width)) {
    if (value < 0) text.Add('-');
    return scaled->AddTo(text);
  }
  if (std::isinf(value)) return AddInfinite(text, value, width);

  // Number of digits that the plain and the exponential notation can show. The notation that shows more is
  // used.
  Decimal decimal(std::abs(value));
  const int room = width - (value < 0);
  const int whole = decimal.WholePlaces();
  const int plain = whole > room ? 0 : decimal.Exponent() + 1 + std::max(room - whole - 1, 0);
  int scientific = room - 1 - ExponentLength(decimal.Exponent());
  if (scientific > 1) --scientific;
  if (scientific <= 0 && whole > room) return;
  decimal.Round(scientific > 0 ? std::max(plain, scientific) : plain);

  AddRounded(text, value, decimal, room);
}

void Place(const NumberText& text, std::span<char> field) {
  if (text.Size() == 0) {
    std::fill(field.begin(), field.end(), '*');
    return;
  }
  std::fill(field.begin(), field.end() - static_cast<std::ptrdiff_t>(text.Size()), ' ');
  std::copy_n(text.View().begin(), text.Size(), field.end() - static_cast<std::ptrdiff_t>(text.Size()));
}

std::string NumberToText(double value, int width) {
  NumberText text;
  AddBest(text, value, width);
  if (text.Size() == 0) return std::string(static_cast<std::size_t>(std::max(width, 0)), '*');
  return std::string(text.View());
}

void NumberToText(double value, std::span<char> field, Digits digits) {
  NumberText text;
  AddBest(text, value, static_cast<int>(field.size()), digits);
  Place(text, field);
}

double NumberInText(double value, int width, Digits digits) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  if (IsMissing(value)) return width > 1 ? value : kMissing;
  if (std::isinf(value)) return width > 3 ? value : kInfinity;
  const bool isDecimal = digits == Digits::Decimal && width >= kDecimalWidth;
  if (isDecimal && IsWhole(value)) return value + 0.0;
  if (const auto scaled = isDecimal ? ToDecimals(value) : FitDecimals(value, width)) {
    return std::copysign(scaled->Value(), value);
  }
  NumberText text;
  AddBest(text, value, width, digits);
  return TextToNumber(text.View()).value_or(kInfinity) + 0.0;
}

std::string FormatNumber(double value, int width) {
  return std::isfinite(value) ? NumberToText(value, width) : ".";
}

}  // namespace zolt
