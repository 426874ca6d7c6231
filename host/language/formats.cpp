/*
 * Finds the format for a name and writes values to fields of fixed size. StripFormat splits a text
 * such as "F8.2" into name, width and decimals, and GetFormat turns a name into a Format object. A
 * numeric format collects its text in a NumberText first and then places it right-aligned, while
 * texts start at the left edge of the field.
 */
#include "host/api/formats.h"

#include <algorithm>

#include "host/api/missing.h"
#include "host/language/format_catalog.h"
#include "host/language/format_parts.h"

namespace zolt {
namespace {

class TextFormat : public Format {
 public:
  explicit TextFormat(const TextForm& itsForm) : form(itsForm) {}
  bool IsNumeric() const override { return false; }
  int UsualWidth() const override { return 0; }
  using Format::Write;
  void Write(std::string_view value, std::span<char> field) const override { form.Write(value, field); }

 private:
  const TextForm form;
};

}  // namespace

// A format that doesn't override the overload for a type shows values of that type as asterisks.
void Format::Write(double, std::span<char> field) const { std::fill(field.begin(), field.end(), '*'); }
void Format::Write(std::string_view, std::span<char> field) const {
  std::fill(field.begin(), field.end(), '*');
}

void NumericFormat::Write(double value, std::span<char> field) const {
  NumberText text;
  const int width = static_cast<int>(field.size());
  if (width == 0) return;
  if (IsMissing(value)) {
    AddMissing(text, value, width);
  } else if (std::isinf(value)) {
    AddInfinite(text, value, width);
  } else {
    Add(text, value, width);
  }
  Place(text, field);
}

void TextForm::Write(std::string_view text, std::span<char> field) const {
  text = encoding.Cut(text, field.size());
  // A character takes at least one byte, so only a text with more bytes than the limit needs
  // counting. Skip moves `rest` past the permitted characters, and what remains is cut off.
  if (text.size() > characters) {
    std::string_view rest = text;
    encoding.Skip(rest, characters);
    text.remove_suffix(rest.size());
  }
  std::fill(std::copy(text.begin(), text.end(), field.begin()), field.end(), ' ');
}

Text NormalFormatName(TextView name) {
  Text normal(TrimRight(name));
  std::transform(normal.begin(), normal.end(), normal.begin(), UpperCase);
  return normal;
}

void Formatter::AddFormatCatalog(TextView catalog) { catalogs.push_back(FormatCatalog::Load(catalog)); }

std::shared_ptr<const Format> Formatter::GetFormat(TextView name, int decimals, int characters) const {
  const Text wanted = NormalFormatName(name);
  const TextForm form{encoding, characters > 0 ? static_cast<std::size_t>(characters) : Text::npos};
  if (wanted == U"$") return std::make_shared<TextFormat>(form);
  if (auto format = MakeNumberFormat(wanted.empty() ? U"F" : wanted, decimals)) return format;
  if (auto format = MakeDateFormat(wanted, decimals)) return format;
  // Built-in names come first, so a catalog can't replace them; among catalogs the one added first
  // wins.
  for (const auto& catalog : catalogs) {
    if (auto format = catalog->Find(wanted, form)) return format;
  }
  return nullptr;
}

std::optional<FormatText> StripFormat(TextView text, bool numeric) {
  text = text.substr(0, text.find(U'\0'));
  if (text.empty()) return {};

  FormatText format;
  auto next = text.begin();
  if (IsAsciiDigit(*next)) {
    format.name = numeric ? U"F" : U"$";
  } else {
    // The name ends at the first point or before the final digits. Digits that are followed by a letter
    // belong to it.
    const auto afterLetters =
        text.begin() + (text.rend() - std::find_if(text.rbegin(), text.rend(), IsAsciiLetter));
    const auto point = std::find(text.begin(), text.end(), U'.');
    // In "COMMA12.2" the first digit after the last letter ends the name, which gives COMMA, width
    // 12 and 2 decimals. "F.2" has no digit before the point, so `next` is the point itself.
    next = std::find_if(std::min(afterLetters, point), point, IsAsciiDigit);
    if (next == text.end()) return FormatText{Text(text)};
    format.name = NormalFormatName(TextView(text.begin(), next));
  }
  int* number = &format.width;
  // The first point switches from width to decimals; a second one, or any other character, makes
  // the text invalid.
  for (const QJChar character : TextView(next, text.end())) {
    if (character == '.' && number == &format.width) {
      number = &format.decimals;
    } else if (IsAsciiDigit(character)) {
      *number = std::min(*number * 10 + static_cast<int>(character - '0'), FormatText::kLargestWidth);
    } else {
      return {};
    }
  }
  return format;
}

}  // namespace zolt
