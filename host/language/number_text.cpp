#include "host/language/number_text.h"

#include <locale.h>
#include <stdlib.h>

#include <charconv>
#include <cmath>

#include "host/api/formats.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

constexpr char kMissingLetters[] = "_.ABCDEFGHIJKLMNOPQRSTUVWXYZ";
constexpr int kPlainMissing = 1;  // the rank of "."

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

// Ordinary measures show their value rounded to the decimals that fit. One multiplication finds it, unless
// the next digits are so close to a half that its error or the shorter decimal text of the number could
// decide.
bool AddMeasure(NumberText& text, double value, int width) {
  constexpr std::uint64_t kPowers[] = {1,       10,       100,       1000,       10000,       100000,
                                       1000000, 10000000, 100000000, 1000000000, 10000000000, 100000000000};
  constexpr int kMostDigits = 12;
  constexpr double kDoubt = 0.001;

  const double magnitude = std::abs(value);
  const int room = width - (value < 0);
  if (!(magnitude >= 0.001 && magnitude < 1e10) || room < 5 || room > kMostDigits + 1) return false;
  int whole = 1;
  while (magnitude >= static_cast<double>(kPowers[whole])) ++whole;
  int decimals = room - whole - 1;
  if (decimals < 1) return false;

  const double scaled = magnitude * static_cast<double>(kPowers[decimals]);
  auto digits = static_cast<std::uint64_t>(scaled);
  const double rest = scaled - static_cast<double>(digits);
  if (std::abs(rest - 0.5) < kDoubt) return false;
  digits += rest > 0.5;
  if (digits == 0) return false;

  for (; decimals >= 4 && digits % 10000 == 0; decimals -= 4) digits /= 10000;
  for (; decimals > 0 && digits % 10 == 0; --decimals) digits /= 10;
  if (value < 0) text.Add('-');
  text.AddInteger(static_cast<std::int64_t>(digits / kPowers[decimals]));
  if (decimals == 0) return true;
  text.Add('.');
  text.AddDigits(digits % kPowers[decimals], decimals);
  return true;
}

std::string_view WithoutBlanks(std::string_view text) {
  const auto first = text.find_first_not_of(' ');
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(' ') - first + 1);
}

std::optional<double> ReadMissing(std::string_view text) {
  if (text == ".") return kMissing;
  if (text.size() != 2 || text[0] != '.' || text[1] == '.') return {};
  const auto rank = std::string_view(kMissingLetters).find(text[1]);
  if (rank == std::string_view::npos) return {};
  return MissingOfRank(static_cast<int>(rank));
}

// Infinity or nearly 0: std::from_chars doesn't tell which.
double ReadOutOfRange(std::string_view text) {
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  return strtod_l(std::string(text).c_str(), nullptr, plain);
}

}  // namespace

void AddMissing(NumberText& text, double missing, int width) {
  text.Add('.');
  const int rank = MissingRank(missing);
  if (width > 1 && rank != kPlainMissing) text.Add(kMissingLetters[rank]);
}

void AddBest(NumberText& text, double value, int width) {
  if (width <= 0) return;
  if (IsMissing(value)) return AddMissing(text, value, width);
  if (AddWhole(text, value, width) || AddMeasure(text, value, width)) return;
  if (std::isinf(value)) return;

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

std::optional<double> TextToNumber(std::string_view text) {
  text = WithoutBlanks(text);
  if (const auto missing = ReadMissing(text)) return missing;
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  // A digit or a point first: the library would also take another sign, "inf" and "nan".
  if (text.empty() || !(text[0] == '.' || (text[0] >= '0' && text[0] <= '9'))) return {};

  double value = 0;
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, value);
  if (rest != end || error == std::errc::invalid_argument) return {};
  if (error == std::errc::result_out_of_range) value = ReadOutOfRange(text);
  if (std::isinf(value)) return {};
  return negative ? -value : value;
}

std::optional<double> TextToNumber(TextView text) {
  std::string ascii;
  for (const QJChar character : text) {
    if (character >= 0x80) return {};
    ascii.push_back(static_cast<char>(character));
  }
  return TextToNumber(std::string_view(ascii));
}

}  // namespace zolt
