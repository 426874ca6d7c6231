// The session encoding, in which the process exchanges bytes with its environment: options, variables, logs.
// It is set during initialization and only read afterwards.
#pragma once

#include "host/api/language.h"

namespace zolt {

// Sets the session encoding and updates the named value "QJNLS.RUX_SESSION_CEI".
Status zsknls(EncodingId encoding);
EncodingId zSessCei();
const Transcoder& SessionTranscoder();
const Locale& zLocaleh();

}  // namespace zolt
