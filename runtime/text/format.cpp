/*
 * Expands a pattern with typed arguments, and words byte counts for people. qjzFormat copies
 * ordinary characters and has Parser read a Directive after a percent sign; std::visit then picks
 * the ToText overload by the argument's type, and Append pads the result. Parser advances through
 * pattern and arguments together, so the directive must be read before its argument is fetched: an
 * asterisk takes an earlier one.
 */
#include "runtime/text/format.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdint>
#include <optional>
#include <string>

#include "host/api/formats.h"
#include "host/api/language.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// A conversion specification of a pattern, such as %-8.2f.
struct Directive {
  bool isLeft = false;
  bool hasZeros = false;
  bool hasPoint = false;
  int width = 0;
  // Empty both for "%g" and for "%.g"; hasPoint tells them apart.
  std::optional<int> precision;
  // NUL if the letter isn't supported. It then stays in the pattern and is printed as text after
  // the argument.
  char conversion = 0;
};

class Parser {
 public:
  Parser(std::string_view thePattern, MessageArguments arguments)
      : pattern(thePattern), next(arguments.begin()), end(arguments.end()) {}

  bool IsAtEnd() const { return pattern.empty(); }

  // Removes the first character of the pattern if it is one of `characters`.
  char Skip(std::string_view characters) {
    return !pattern.empty() && characters.find(pattern[0]) != std::string_view::npos ? Take() : '\0';
  }
  char Take() {
    // The pattern must not be empty here; Skip and the loop in qjzFormat check that first.
    const char taken = pattern[0];
    pattern.remove_prefix(1);
    return taken;
  }

  const MessageArgument* NextArgument() { return next != end ? next++ : nullptr; }

  Directive ReadDirective() {
    Directive directive;
    while (const char flag = Skip("-0")) (flag == '-' ? directive.isLeft : directive.hasZeros) = true;
    directive.width = ReadCount().value_or(0);
    directive.hasPoint = Skip(".");
    if (directive.hasPoint) directive.precision = ReadCount();
    while (Skip("hl")) {
    }
    directive.conversion = Skip("sSdiuxXgfe");
    return directive;
  }

 private:
  static constexpr int kLargestCount = 1000;

  // Reads digits, or the integer argument for an asterisk.
  std::optional<int> ReadCount() {
    std::optional<int> count;
    if (Skip("*")) {
      // Leaves an argument of another type for the directive itself, so "%.*s" followed by just a
      // text shows all of it.
      if (next == end || !std::holds_alternative<std::int64_t>(*next)) return count;
      return static_cast<int>(std::clamp<std::int64_t>(std::get<std::int64_t>(*next++), 0, kLargestCount));
    }
    while (const char digit = Skip("0123456789")) {
      // Limiting the count after every digit prevents overflow: 99999 becomes 9, 99, 999, 1000,
      // 1000.
      count = std::min(10 * count.value_or(0) + (digit - '0'), kLargestCount);
    }
    return count;
  }

  std::string_view pattern;
  MessageArguments::const_iterator next;
  MessageArguments::const_iterator end;
};

// Converts an argument to the text for a directive, before padding.
struct ToText {
  const Directive& directive;

  Text operator()(TextView text) const {
    return Text(directive.precision ? text.substr(0, static_cast<std::size_t>(*directive.precision)) : text);
  }
  // Decodes first, so that a precision counts characters and not bytes.
  Text operator()(std::string_view text) const { return (*this)(FromUtf8(text)); }

  Text operator()(std::int64_t value) const {
    const bool isUpper = directive.conversion == 'X';
    if (!isUpper && directive.conversion != 'x') return FromAscii(std::to_string(value));
    // 64 bits make at most 16 hexadecimal digits, so the conversion can't fail. A negative value
    // appears in two's complement: -1 as 16 times f.
    std::array<char, 16> digits;
    const auto [last, error] =
        std::to_chars(digits.begin(), digits.end(), static_cast<std::uint64_t>(value), 16);
    Text text(digits.begin(), last);
    if (isUpper) std::ranges::transform(text, text.begin(), UpperCase);
    return text;
  }

  Text operator()(double value) const {
    constexpr int kExactWidth = 24;
    constexpr int kUsualPrecision = 6;
    constexpr int kLargestPrecision = 100;
    const bool showsAll = directive.hasPoint && !directive.precision;
    if (showsAll || IsMissing(value)) return FromAscii(NumberToText(value, kExactWidth));

    const auto form = directive.conversion == 'f'   ? std::chars_format::fixed
                      : directive.conversion == 'e' ? std::chars_format::scientific
                                                    : std::chars_format::general;
    std::array<char, 512> digits;  // the largest number has 309 digits before the point
    // The limit keeps the longest result, a sign, 309 digits, a point and 100 decimals, at 411
    // characters, so the buffer suffices.
    const int precision = std::min(directive.precision.value_or(kUsualPrecision), kLargestPrecision);
    const auto [last, error] = std::to_chars(digits.begin(), digits.end(), value, form, precision);
    return Text(digits.begin(), last);
  }
};

void Append(Text& result, const Directive& directive, Text text) {
  // Taking the maximum first keeps the unsigned difference from wrapping: width 3 and 5 characters
  // give 0.
  const std::size_t fill = std::max<std::size_t>(directive.width, text.size()) - text.size();
  if (directive.isLeft) {
    text.append(fill, U' ');
  } else if (directive.hasZeros) {
    // Zeros go behind the sign: -42 with "%06d" becomes -00042.
    text.insert(text.starts_with(U'-') ? 1 : 0, fill, U'0');
  } else {
    result.append(fill, U' ');
  }
  result += text;
}

}  // namespace

Text qjzFormat(std::string_view pattern, MessageArguments arguments) {
  Parser parser(pattern, arguments);
  Text result;
  while (!parser.IsAtEnd()) {
    if (!parser.Skip("%")) {
      result += static_cast<QJChar>(parser.Take());
    } else if (parser.Skip("%")) {
      result += U'%';
    } else {
      const Directive directive = parser.ReadDirective();
      const MessageArgument* const argument = parser.NextArgument();
      Append(result, directive, argument ? std::visit(ToText{directive}, *argument) : Text());
    }
  }
  return result;
}

std::string BytesText(double bytes) {
  constexpr const char* kUnits[] = {"bytes", "KB", "MB", "GB", "TB"};
  constexpr double kStep = 1024;
  std::size_t unit = 0;
  // Stops at the last unit, however large the number remains. 7549747 is divided twice and becomes
  // 7.2 MB.
  for (; bytes >= kStep && unit + 1 < std::size(kUnits); ++unit) bytes /= kStep;
  char text[32];
  std::snprintf(text, sizeof text, "%.*f", bytes < 100 && unit > 0 ? 1 : 0, bytes);
  return std::string(text) + ' ' + kUnits[unit];
}

}  // namespace zolt
