#include "runtime/process/session.h"

#include <atomic>

#include "host/api/kernel.h"

namespace zolt {
namespace {

std::atomic<const Transcoder*> session = CreateTranscoder(kWindows1252);

}  // namespace

Status zsknls(EncodingId encoding) {
  if (encoding == zSessCei()) return {};
  const Transcoder* const transcoder = CreateTranscoder(encoding);
  if (!transcoder) return QJ_E_SERVICE_MISSING;
  session = transcoder;
  if (!Exported_QJHandle) return {};
  return Exported_QJHandle->SetNamedValue(U"QJNLS.RUX_SESSION_CEI", std::int64_t{encoding});
}

EncodingId zSessCei() { return SessionTranscoder().Id(); }

const Transcoder& SessionTranscoder() { return *session; }

const Locale& zLocaleh() {
  static const Locale locale = *CreateLocale(U"en_US");
  return locale;
}

}  // namespace zolt
