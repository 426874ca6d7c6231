// Common parts of the display formats.
#pragma once

#include <memory>

#include "host/api/formats.h"
#include "host/language/number_text.h"

namespace zolt {

class NumericFormat : public Format {
 public:
  bool IsNumeric() const final { return true; }
  using Format::Write;
  void Write(double value, std::span<char> field) const final;

 protected:
  // Writes a finite number with at most `width` characters. The text remains empty if that isn't possible.
  virtual void Add(NumberText& text, double value, int width) const = 0;
};

// Return null if there is no such format. `name` must be in upper case.
std::shared_ptr<const Format> MakeNumberFormat(TextView name, int decimals);
std::shared_ptr<const Format> MakeDateFormat(TextView name, int decimals);

// Writes texts left-aligned and truncates them after a complete character.
struct TextForm {
  const Transcoder& encoding;
  std::size_t characters;  // maximum number of characters

  void Write(std::string_view text, std::span<char> field) const;
};

// Removes trailing blanks and converts the name to upper case, since case is ignored.
Text NormalFormatName(TextView name);

}  // namespace zolt
