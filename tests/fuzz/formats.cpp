// Uses arbitrary bytes as a format catalogue, a format text, a number, and a text in each encoding. The first
// byte selects one of these, so that no corpus dominates the others.
#include "host/api/formats.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "host/api/missing.h"

namespace {

using namespace zolt;

// Aborting makes the fuzzer keep the input, and unlike assert it also works in builds with NDEBUG.
void Check(bool holds) {
  if (!holds) std::abort();
}

// Writes a range of numbers and one text with the named format. A name without a format is fine
// and ends the trial. Widths are reduced modulo 64 to keep the field small, so 70 becomes 6.
void TryFormat(const Formatter& formatter, TextView name, int width, int decimals, std::string_view text) {
  const auto format = formatter.GetFormat(name, decimals);
  if (!format) return;
  // A separate buffer, so that sanitizers find writes beyond it.
  std::vector<char> field(static_cast<std::size_t>(width % 64));
  double own = 0;
  // The last eight bytes of the input serve as a number with any bit pattern, including infinities
  // and NaNs. They are copied because they may be unaligned; a shorter input leaves 0.
  if (text.size() >= sizeof own) std::memcpy(&own, text.data() + text.size() - sizeof own, sizeof own);
  for (const double value : {0.0, -1.0, 18.0, 1e300, -1e-300, 1234567.891, kMissing, HUGE_VAL, own}) {
    // A NUL that survives the call marks a position the format didn't write, so each format has to
    // fill the whole field, blanks included.
    std::fill(field.begin(), field.end(), '\0');
    format->Write(value, field);
    Check(std::find(field.begin(), field.end(), '\0') == field.end());
  }
  format->Write(text, field);
}

void TryCatalog(std::string_view text) {
  const Transcoder& utf8 = *CreateTranscoder(kUtf8);
  // A new formatter for each input, so that formats from an earlier catalogue can't affect the
  // outcome.
  Formatter formatter(utf8);
  formatter.AddFormatCatalog(utf8.Decode(text));
  for (const TextView name : {U"A", U"$A", U"AGEGRP", U"$SEX"}) TryFormat(formatter, name, 8, 0, "M");
}

// The input is a format text, a NUL and the value to format.
void TryFormatText(std::string_view text) {
  const Transcoder& utf8 = *CreateTranscoder(kUtf8);
  for (const bool numeric : {false, true}) {
    // Without a NUL, the whole input is the format text.
    const auto parts = StripFormat(utf8.Decode(text.substr(0, text.find('\0'))), numeric);
    if (parts) TryFormat(Formatter(utf8), parts->name, parts->width, parts->decimals, text);
  }
}

// A number that could be read must keep its value when it is written with up to 24 characters and
// read again.
void TryNumber(std::string_view text) {
  const auto number = TextToNumber(text);
  if (!number) return;
  const auto back = TextToNumber(NumberToText(*number, 24));
  Check(back && CompareNumbers(*back, *number) == 0);
}

// The bytes may be invalid in the encoding, so the decoded text is the reference and not the
// input: encoding and decoding it once more must change nothing.
void TryEncodings(std::string_view bytes) {
  for (const EncodingId id : {kUtf8, kLatin1, kWindows1252}) {
    const Transcoder& transcoder = *CreateTranscoder(id);
    const Text text = transcoder.Decode(bytes);
    const std::string again = transcoder.Encode(text);
    Check(transcoder.Decode(again) == text);
    std::string upper(bytes);
    UpperCaseText(upper, id);
    // Upper case may change characters but not their number.
    Check(transcoder.Decode(upper).size() == text.size());
    // Half the length can fall inside a character of several bytes. The cut must still decode to a
    // beginning of the text.
    const auto cut = transcoder.Cut(again, again.size() / 2);
    Check(text.starts_with(transcoder.Decode(cut)));
  }
}

void TryOrder(std::string_view bytes) {
  static const auto collator = CreateCollator(*CreateLocale(U"en_US"), kUtf8, Collation::UCA);
  const auto a = bytes.substr(0, bytes.size() / 2), b = bytes.substr(bytes.size() / 2);
  // Swapping the texts must give the exact negative, so the size of the result counts and not just
  // its sign.
  Check(collator->Compare(a, b) == -collator->Compare(b, a));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  constexpr void (*kTrials[])(std::string_view) = {TryCatalog, TryFormatText, TryNumber, TryEncodings,
                                                   TryOrder};
  // The first byte modulo 5 selects the trial: 7 gives index 2, TryNumber. Reordering the list
  // changes what existing corpus files exercise.
  kTrials[data[0] % std::size(kTrials)]({reinterpret_cast<const char*>(data + 1), size - 1});
  return 0;
}
