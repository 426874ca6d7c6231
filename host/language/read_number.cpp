/*
 * Turns text into a double, or into an empty optional if it isn't a number as a whole. A TextView
 * is first narrowed to ASCII and then takes the same path as bytes: blanks are trimmed, the
 * notations of missing values are tried, one sign is removed, and std::from_chars must use up all
 * the rest.
 */
#include <locale.h>
#include <stdlib.h>

#include <charconv>
#include <cmath>

#include "host/api/formats.h"
#include "host/api/missing.h"
#include "host/language/number_text.h"

namespace zolt {
namespace {

std::string_view WithoutBlanks(std::string_view text) {
  const auto first = text.find_first_not_of(' ');
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(' ') - first + 1);
}

std::optional<double> ReadMissing(std::string_view text) {
  if (text == ".") return kMissing;
  if (text.size() != 2 || text[0] != '.' || text[1] == '.') return {};
  // The position in kMissingKinds is the rank, so the order of that string decides which missing
  // value results.
  const auto rank = std::string_view(kMissingKinds).find(text[1]);
  if (rank == std::string_view::npos) return {};
  return MissingOfRank(static_cast<int>(rank));
}

// Returns infinity or nearly 0, which std::from_chars doesn't distinguish.
double ReadOutOfRange(std::string_view text) {
  // Created once and kept. It makes the decimal separator a point, whatever locale the process has
  // set.
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  return strtod_l(std::string(text).c_str(), nullptr, plain);
}

}  // namespace

std::optional<double> TextToNumber(std::string_view text) {
  text = WithoutBlanks(text);
  if (const auto missing = ReadMissing(text)) return missing;
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  // The first character must be a digit or a point, since std::from_chars would also accept another sign,
  // "inf" and "nan".
  if (text.empty() || !(text[0] == '.' || (text[0] >= '0' && text[0] <= '9'))) return {};

  double value = 0;
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, value);
  if (rest != end || error == std::errc::invalid_argument) return {};
  // For example, 1e999 becomes infinity and is rejected below, while 1e-999 becomes 0 and is
  // accepted.
  if (error == std::errc::result_out_of_range) value = ReadOutOfRange(text);
  if (std::isinf(value)) return {};
  return negative ? -value : value;
}

std::optional<double> TextToNumber(TextView text) {
  std::string ascii;
  for (const QJChar character : text) {
    // Without this test, the cast could turn other characters into digits: 0x0131 would become
    // '1'.
    if (character >= 0x80) return {};
    ascii.push_back(static_cast<char>(character));
  }
  return TextToNumber(std::string_view(ascii));
}

}  // namespace zolt
