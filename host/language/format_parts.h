// What the families of display formats share.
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
  // Writes a finite number in at most `width` characters; the text stays empty when it has no such form.
  virtual void Add(NumberText& text, double value, int width) const = 0;
};

// Null when the family has no format of that name, which is in upper case.
std::shared_ptr<const Format> MakeNumberFormat(TextView name, int decimals);
std::shared_ptr<const Format> MakeDateFormat(TextView name, int decimals);

// How texts are written: at the left, cut at the end of a character.
struct TextForm {
  const Transcoder& encoding;
  std::size_t characters;  // at most

  void Write(std::string_view text, std::span<char> field) const;
};

// Names are compared without regard to case and trailing blanks.
Text NormalFormatName(TextView name);

}  // namespace zolt
