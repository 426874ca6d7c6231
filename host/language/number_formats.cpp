/*
 * Writes numbers in the built-in formats. MakeNumberFormat looks up the name in a table, and the
 * resulting object calls the table's function, if there is one, to write the number. Such a
 * function leaves the text empty if the number doesn't fit, in which case AddBest takes over.
 */
#include <cmath>

#include "host/language/format_parts.h"

namespace zolt {
namespace {

// A built-in number format, and the function that writes numbers in it.
struct NumberForm {
  std::string_view name;
  void (*add)(NumberText& text, double value, int width, int decimals);
};

bool AddFixed(NumberText& text, const Decimal& exact, bool negative, int width, int decimals, bool commas) {
  Decimal rounded = exact;
  rounded.RoundToDecimals(decimals);
  // Decided after rounding, so -0.001 with two decimals becomes 0.00 without a minus sign.
  const bool sign = negative && !rounded.IsZero();
  const int whole = rounded.WholePlaces();
  if (sign + whole + (commas ? (whole - 1) / 3 : 0) + (decimals > 0) + decimals > width) return false;
  if (sign) text.Add('-');
  rounded.AddFixed(text, decimals, commas);
  return true;
}

// Reduces the decimals until the text fits.
void AddRounded(NumberText& text, const Decimal& exact, bool negative, int width, int decimals) {
  // The sign and a carry aren't counted here, so the loop may have to drop further decimals: 99.96
  // in width 4 starts with one, but 100.0 is too long and 100 fits.
  const int room = std::max(width - exact.WholePlaces() - 1, 0);
  for (int kept = std::min(decimals, room); kept >= 0; --kept) {
    if (AddFixed(text, exact, negative, width, kept, false)) return;
  }
}

void AddF(NumberText& text, double value, int width, int decimals) {
  AddRounded(text, Decimal(std::abs(value)), value < 0, width, decimals);
}

void AddComma(NumberText& text, double value, int width, int decimals) {
  // Gives up the commas before any decimals: 1234567.89 needs 12 characters with them, but only 10
  // without.
  if (AddFixed(text, Decimal(std::abs(value)), value < 0, width, decimals, true)) return;
  AddF(text, value, width, decimals);
}

void AddPercent(NumberText& text, double value, int width, int decimals) {
  Decimal hundredfold(std::abs(value));
  // Moves the decimal point, which is exact, unlike a multiplication. Zero has no digits and must
  // keep exponent 0, or it would count as three whole places.
  if (value != 0) hundredfold.ShiftLeft(2);
  AddRounded(text, hundredfold, value < 0, width - 1, decimals);
  if (text.Size() > 0) text.Add('%');
}

void AddE(NumberText& text, double value, int width, int) {
  Decimal decimal(std::abs(value));
  const int room = width - (value < 0);
  const int digits = room - 1 - ExponentLength(decimal.Exponent());
  // 12345 in width 8 leaves 8 - 1 - 1 = 6 characters for the digits; the point takes one, so five
  // digits remain: 1.2345E4.
  decimal.Round(std::max(digits > 1 ? digits - 1 : digits, 1));
  if (decimal.ScientificLength() > room) return;
  if (value < 0) text.Add('-');
  decimal.AddScientific(text);
}

constexpr NumberForm kForms[] = {
    {"F", AddF},
    {"COMMA", AddComma},
    {"PERCENT", AddPercent},
    {"E", AddE},
    // These formats use AddBest, like all numbers whose format doesn't fit.
    {"BEST", nullptr},
    {"D", nullptr},
    {"NLBEST", nullptr},
};

class NumberFormat : public NumericFormat {
 public:
  NumberFormat(const NumberForm& numberForm, int decimalPlaces)
      : form(numberForm),
        decimals(std::clamp(decimalPlaces, 0, kMostDecimals)),
        digits(form.name == "BEST" ? DigitsOf(decimals) : Digits::AsFit) {}

  int UsualWidth() const override {
    constexpr int kNumber = 12;
    return std::max(kNumber, decimals + 3);
  }

 private:
  void Add(NumberText& text, double value, int width) const override {
    if (form.add) form.add(text, value, width, decimals);
    if (text.Size() == 0) AddBest(text, value, width, digits);
  }

  const NumberForm& form;
  int decimals;
  Digits digits;
};

}  // namespace

std::shared_ptr<const Format> MakeNumberFormat(TextView name, int decimals) {
  for (const NumberForm& form : kForms) {
    if (name == FromAscii(form.name)) return std::make_shared<NumberFormat>(form, decimals);
  }
  return nullptr;
}

}  // namespace zolt
