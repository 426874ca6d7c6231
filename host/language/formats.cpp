#include "host/api/formats.h"

#include <algorithm>
#include <cmath>

#include "host/api/missing.h"
#include "host/language/number_text.h"

namespace zolt {
namespace {

// Writes a number that is neither missing nor infinite. The text stays empty when the form doesn't fit.
using AddNumber = void (*)(NumberText& text, double value, int width, int decimals);

void AddBestNumber(NumberText& text, double value, int width, int) { AddBest(text, value, width); }

void AddF(NumberText& text, double value, int width, int decimals) {
  const Decimal exact(std::abs(value));
  const int room = width - (value < 0);
  for (int kept = std::min(decimals, std::max(room - exact.WholePlaces() - 1, 0)); kept >= 0; --kept) {
    Decimal rounded = exact;
    rounded.RoundToDecimals(kept);
    if (rounded.WholePlaces() + (kept > 0) + kept > room) continue;
    if (value < 0 && !rounded.IsZero()) text.Add('-');
    return rounded.AddFixed(text, kept, false);
  }
}

struct NumberForm {
  std::string_view name;
  AddNumber add;
};

constexpr NumberForm kNumberForms[] = {
    {"BEST", AddBestNumber},
    {"D", AddBestNumber},
    {"NLBEST", AddBestNumber},
    {"F", AddF},
};

class NumberFormat : public Format {
 public:
  NumberFormat(AddNumber formOfNumber, int decimalPlaces)
      : add(formOfNumber), decimals(std::clamp(decimalPlaces, 0, kMostDecimals)) {}

  bool IsNumeric() const override { return true; }

  void Write(double value, std::span<char> field) const override {
    NumberText text;
    const int width = static_cast<int>(field.size());
    if (std::isfinite(value)) add(text, value, width, decimals);
    if (text.Size() == 0) AddBest(text, value, width);
    Place(text, field);
  }

 private:
  AddNumber add;
  int decimals;
};

class TextFormat : public Format {
 public:
  explicit TextFormat(const Transcoder& tableEncoding) : encoding(tableEncoding) {}
  bool IsNumeric() const override { return false; }

  void Write(std::string_view value, std::span<char> field) const override {
    const std::string_view shown = encoding.Cut(value, field.size());
    std::fill(std::copy(shown.begin(), shown.end(), field.begin()), field.end(), ' ');
  }

 private:
  const Transcoder& encoding;
};

// Names of formats are compared without regard to case and trailing blanks.
Text NormalName(TextView name) {
  name = name.substr(0, name.find_last_not_of(U' ') + 1);
  Text normal;
  for (const QJChar character : name) normal.push_back(UpperCase(character));
  return normal;
}

bool IsDigit(QJChar character) { return character >= '0' && character <= '9'; }
bool IsLetter(QJChar character) {
  return (character >= 'A' && character <= 'Z') || (character >= 'a' && character <= 'z');
}

}  // namespace

void Format::Write(double, std::span<char> field) const { std::fill(field.begin(), field.end(), '*'); }
void Format::Write(std::string_view, std::span<char> field) const {
  std::fill(field.begin(), field.end(), '*');
}

std::shared_ptr<const Format> Formatter::GetFormat(TextView name, int decimals) const {
  Text wanted = NormalName(name);
  if (wanted.empty()) wanted = U"F";
  if (wanted == U"$") return std::make_shared<TextFormat>(encoding);
  for (const NumberForm& form : kNumberForms) {
    if (wanted == FromAscii(form.name)) return std::make_shared<NumberFormat>(form.add, decimals);
  }
  return nullptr;
}

std::optional<FormatText> StripFormat(TextView text, bool numeric) {
  text = text.substr(0, text.find(U'\0'));
  if (text.empty()) return {};

  FormatText format;
  auto next = text.begin();
  if (IsDigit(*next)) {
    format.name = numeric ? U"F" : U"$";
  } else {
    // The name ends at the first point or before the last digits. Digits that a letter follows belong to it.
    const auto afterLetters =
        text.begin() + (text.rend() - std::find_if(text.rbegin(), text.rend(), IsLetter));
    const auto point = std::find(text.begin(), text.end(), U'.');
    next = std::find_if(std::min(afterLetters, point), point, IsDigit);
    if (next == text.end()) return FormatText{Text(text)};
    format.name = NormalName(TextView(text.begin(), next));
  }
  int* number = &format.width;
  for (const QJChar character : TextView(next, text.end())) {
    if (character == '.' && number == &format.width) {
      number = &format.decimals;
    } else if (IsDigit(character)) {
      *number = std::min(*number * 10 + static_cast<int>(character - '0'), FormatText::kLargestWidth);
    } else {
      return {};
    }
  }
  return format;
}

}  // namespace zolt
