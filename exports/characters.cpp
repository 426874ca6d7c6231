/*
 * Answers questions about character classes by passing each character to IsInClass or IsSpace and
 * converting the result to an integer; only hexadecimal digits are put together here.
 */
#include "exports/characters.h"

#include "host/api/language.h"
#include "runtime/text/strings.h"

using zolt::IsInClass;
namespace character = zolt::character;

std::int32_t qjnlsisdigit(zolt::QJChar c) { return IsInClass(c, character::digit); }
std::int32_t qjnlsislower(zolt::QJChar c) { return IsInClass(c, character::lower); }
std::int32_t qjnlsisupper(zolt::QJChar c) { return IsInClass(c, character::upper); }
std::int32_t qjnlsisalpha(zolt::QJChar c) { return IsInClass(c, character::alpha); }
std::int32_t qjnlsisalnum(zolt::QJChar c) { return IsInClass(c, character::alnum); }
std::int32_t qjnlsisprint(zolt::QJChar c) { return IsInClass(c, character::print); }
std::int32_t qjnlsispunct(zolt::QJChar c) { return IsInClass(c, character::punct); }
std::int32_t qjnlsisgraph(zolt::QJChar c) { return IsInClass(c, character::graph); }
std::int32_t qjnlsiscntrl(zolt::QJChar c) { return IsInClass(c, character::cntrl); }
std::int32_t qjnlsisspace(zolt::QJChar c) { return zolt::IsSpace(c); }

std::int32_t qjnlsisxdigit(zolt::QJChar c) {
  // Each letter starts a run of six, in ASCII and in fullwidth forms: F (0x46) is below 0x41 + 6,
  // G (0x47) isn't. Other characters are left to the digit class.
  for (const zolt::QJChar first : zolt::TextView(U"Aa\uFF21\uFF41")) {
    if (c >= first && c < first + 6) return 1;
  }
  return qjnlsisdigit(c);
}
