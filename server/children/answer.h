// Questions that a child answers in the place of the grid.
#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "request/request.h"

namespace zolt {

// The one by which a client has come. A child may speak over it, too.
struct OwnConnection {
  const QJSocket& socket;
  bool isOver = false;  // the child has ended it, and the client has nothing more to say
};

// The client has said what it wants, by this header, and proved its right to the table. Nothing is returned
// when the grid has to answer: the question is none for a child, or no child that answers has the table. A
// child that has ended may have read the question: `readAhead` is what the client said there.
std::optional<Status> AnswerByChild(RequestContext& ccx, const QJPLIM_ACTION& header,
                                    OwnConnection& connection, std::vector<std::byte>& readAhead);

}  // namespace zolt
