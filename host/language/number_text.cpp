#include "host/language/number_text.h"

#include <cmath>

#include "host/api/formats.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// Most numbers of tables are whole and short, and then their digits are all there is to show.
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

constexpr std::uint64_t kPowers[] = {1,       10,       100,       1000,       10000,       100000,
                                     1000000, 10000000, 100000000, 1000000000, 10000000000, 100000000000};

// digits / 10^decimals, without zeros at the end.
void AddScaled(NumberText& text, std::uint64_t digits, int decimals) {
  for (; decimals >= 4 && digits % 10000 == 0; decimals -= 4) digits /= 10000;
  for (; decimals > 0 && digits % 10 == 0; --decimals) digits /= 10;
  text.AddInteger(static_cast<std::int64_t>(digits / kPowers[decimals]));
  if (decimals == 0) return;
  text.Add('.');
  text.AddDigits(digits % kPowers[decimals], decimals);
}

// Ordinary measures show their value rounded to the decimals that fit. One multiplication finds it, unless
// the rest is so close to a half that its error could decide, or the step from the value to its shortest
// decimals.
bool AddMeasure(NumberText& text, double value, int width) {
  constexpr int kMostDigits = 12;
  constexpr double kDoubt = 0.001;

  const double magnitude = std::abs(value);
  const int room = width - (value < 0);
  if (!(magnitude >= 0.001 && magnitude < 1e10) || room < 5 || room > kMostDigits + 1) return false;
  int whole = 1;
  while (magnitude >= static_cast<double>(kPowers[whole])) ++whole;
  const int decimals = room - whole - 1;
  if (decimals < 1) return false;

  const double scaled = magnitude * static_cast<double>(kPowers[decimals]);
  const auto cut = static_cast<std::uint64_t>(scaled);
  const double rest = scaled - static_cast<double>(cut);
  const std::uint64_t digits = cut + (rest > 0.5);
  if (std::abs(rest - 0.5) < kDoubt || digits == 0) return false;
  if (value < 0) text.Add('-');
  AddScaled(text, digits, decimals);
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

void AddBest(NumberText& text, double value, int width) {
  if (width <= 0) return;
  if (IsMissing(value)) return AddMissing(text, value, width);
  if (AddWhole(text, value, width) || AddMeasure(text, value, width)) return;
  if (std::isinf(value)) return AddInfinite(text, value, width);

  // How many digits the number can show in plain and in exponent form; the form that shows more decides.
  Decimal decimal(std::abs(value));
  const int room = width - (value < 0);
  const int whole = decimal.WholePlaces();
  const int plain = whole > room ? 0 : decimal.Exponent() + 1 + std::max(room - whole - 1, 0);
  int scientific = room - 1 - ExponentLength(decimal.Exponent());
  if (scientific > 1) --scientific;
  if (scientific <= 0 && whole > room) return;
  decimal.Round(scientific > 0 ? std::max(plain, scientific) : plain);

  if (std::min(decimal.PlainLength(), decimal.ScientificLength()) > room) return;
  if (value < 0 && !decimal.IsZero()) text.Add('-');
  if (decimal.PlainLength() <= room) return decimal.AddPlain(text);
  decimal.AddScientific(text);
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

void NumberToText(double value, std::span<char> field) {
  NumberText text;
  AddBest(text, value, static_cast<int>(field.size()));
  Place(text, field);
}

std::string FormatNumber(double value, int width) {
  return std::isfinite(value) ? NumberToText(value, width) : ".";
}

}  // namespace zolt
