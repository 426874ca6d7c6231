// Character classes for other modules. Code inside the module calls IsInClass. All functions return 1 or 0.
#pragma once

#include <cstdint>

#include "host/api/export.h"
#include "host/api/text.h"

ZOLT_EXPORT std::int32_t qjnlsisdigit(zolt::QJChar character);
ZOLT_EXPORT std::int32_t qjnlsislower(zolt::QJChar character);
ZOLT_EXPORT std::int32_t qjnlsisupper(zolt::QJChar character);
ZOLT_EXPORT std::int32_t qjnlsisalpha(zolt::QJChar character);
ZOLT_EXPORT std::int32_t qjnlsisalnum(zolt::QJChar character);
ZOLT_EXPORT std::int32_t qjnlsisprint(zolt::QJChar character);
ZOLT_EXPORT std::int32_t qjnlsisxdigit(zolt::QJChar character);
ZOLT_EXPORT std::int32_t qjnlsispunct(zolt::QJChar character);  // excludes symbols such as "+" and "$"
ZOLT_EXPORT std::int32_t qjnlsisgraph(zolt::QJChar character);
ZOLT_EXPORT std::int32_t qjnlsiscntrl(zolt::QJChar character);
ZOLT_EXPORT std::int32_t qjnlsisspace(zolt::QJChar character);
