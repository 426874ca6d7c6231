// The tables that tell of texts, as they stay with the server.
#pragma once

#include "actions/texts/text_question.h"
#include "request/temporary.h"

namespace zolt {

// Each is collective.
Status MakeTermsTable(RequestContext& ccx, const TextQuestion& question, const Terms& terms,
                      TemporaryTable& made);

}  // namespace zolt
