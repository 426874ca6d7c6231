// The way from a request to its recommender.
#pragma once

#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "actions/recommender/kept.h"
#include "host/api/results.h"
#include "request/temporary.h"

namespace zolt {

inline KeptRecommenders& RecommendersOf(RequestContext& ccx) { return ccx.instance.Kept<KeptRecommenders>(); }

// What the others needn't do. All processes get its outcome.
template <typename Step>
Status AtClient(RequestContext& ccx, Step step) {
  return Agreed(ccx, [&]() -> Status {
    if (!ccx.instance.TalksToClients()) return {};
    const ClientLink::Alone alone(ccx.client);
    return step();
  });
}

struct FoundRecommender {
  SharedRecommender recommender;
  KeptRecommender::SharedKnowledge known;  // when it was found

  TextView Name() const { return recommender->identity.wideName; }
};

// The one that the header names, when the client has proved the right that the request takes: everybody may
// look, and others need a key. The same in all processes. Tells the client that it may go on; a failure is
// left to the caller. Collective.
Status FindRecommender(RequestContext& ccx, FoundRecommender& found);
// The same for another one, which is to learn from a further table. A table that changes what it tells takes
// the right to change it.
Status FindRecommender(RequestContext& ccx, std::string_view name, KeptTable::Content content,
                       FoundRecommender& found);

// Changes what a recommender knows, in all processes, unless the change fails. It does when somebody has
// dropped the recommender meanwhile: whoever only reads may go on. Collective.
Status UpdateRecommender(RequestContext& ccx, const FoundRecommender& found,
                         const std::function<Status(KeptRecommender::Knowledge& known)>& change);

// Clients expect to be asked for their rights to the tables that a recommender has read. It needs none of
// them any more. Not collective.
Status AskForNothing(RequestContext& ccx);
// Asks for the right to change the recommender instead. The caller reports ZOLT_E_NOT_AUTHORIZED if it takes
// that right. Not collective.
Status AskToChange(RequestContext& ccx, const FoundRecommender& found);

// Answers with the status and, after a success, with tables. Collective.
Status SendTables(RequestContext& ccx, Status status, std::span<const QJTable> tables = {},
                  bool rowsSeparately = false, std::span<TemporaryTable> kept = {});

}  // namespace zolt
