#include "host/language/format_parts.h"

namespace zolt {

std::shared_ptr<const Format> MakeDateFormat(TextView) { return nullptr; }

}  // namespace zolt
