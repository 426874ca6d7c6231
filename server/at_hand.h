// What the General of a grid answers about small tables alone, as a server of one process would: it has
// copies of them, or gets one when somebody asks about a table again, or for a model of it. The tables that
// models make stay with it for a while: see request/lone_tables.h.
#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "engines/new_tables/tables_at_hand.h"
#include "request/request.h"

namespace zolt {

// The table for a request that has said what it wants and proved its right, if this process can answer alone.
// As above.
SharedTable FindAtHand(RequestContext& ccx, bool& isWanted);

// Answers without the other processes. Nothing is returned when they have to answer: the client's own columns
// depend on them, or what he wants. Then `readAhead` is what he has said of his question so far.
std::optional<Status> AnswerAlone(RequestContext& ccx, const SharedTable& table,
                                  std::vector<std::byte>& readAhead);

// Makes the copy that is wanted. Without one all processes answer.
SharedTable BringToHand(RequestContext& ccx);

}  // namespace zolt
