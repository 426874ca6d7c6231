// Converts the texts of a table to another encoding.
#pragma once

#include "request/request.h"

namespace zolt {

// Replaces `visible` with a private copy of its table in the given encoding. Does nothing if the table has
// that encoding already. Fails for texts that can't be converted. Collective.
Status RecodeTable(RequestContext& ccx, const Transcoder& encoding, VisibleTable& visible);

}  // namespace zolt
