// The encoding in which the process exchanges bytes with its surroundings: options, environment, logs. It is
// chosen while the instance is set up and read by everybody after.
#pragma once

#include "host/api/language.h"

namespace zolt {

// Switches the session's encoding and tells it to those who read the named value "QJNLS.RUX_SESSION_CEI".
Status zsknls(EncodingId encoding);
EncodingId zSessCei();
const Transcoder& SessionTranscoder();
const Locale& zLocaleh();

}  // namespace zolt
