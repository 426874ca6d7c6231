// A table whose texts have another encoding, for those who compare them with their own.
#pragma once

#include "request/request.h"

namespace zolt {

// From now on `work` has its rows in the given encoding, as a table of its own that nobody else sees. Nothing
// happens where they have it already. Fails for texts that the encoding lacks. Collective.
Status RecodeTable(RequestContext& ccx, const Transcoder& encoding, Work& work);

}  // namespace zolt
