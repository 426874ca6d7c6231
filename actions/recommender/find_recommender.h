// Access to the recommender of a request.
#pragma once

#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "actions/recommender/stored_recommender.h"
#include "host/api/results.h"
#include "request/temporary.h"

namespace zolt {

inline StoredRecommenders& RecommendersOf(RequestContext& ccx) {
  return ccx.instance.Data<StoredRecommenders>();
}

// Runs a step in the process that talks to the client. All processes get its status.
template <typename Step>
Status AtClient(RequestContext& ccx, Step step) {
  return Agreed(ccx, [&]() -> Status {
    if (!ccx.instance.TalksToClients()) return {};
    const ClientLink::LocalReads alone(ccx.client);
    return step();
  });
}

// A recommender, and what it knew when the request found it.
struct RecommenderHandle {
  SharedRecommender recommender;
  StoredRecommender::SharedKnowledge known;

  TextView Name() const { return recommender->identity.wideName; }
};

// Finds the recommender that the header names, after checking the client's permission for this request:
// everyone can list recommenders, other requests need a key. All processes get the same one. Signals the
// client to continue; errors are left to the caller. Collective.
Status FindRecommender(RequestContext& ccx, RecommenderHandle& found);
// Finds a recommender to which a table shall be added. Requires the permission to change it if the table
// changes its results.
Status FindRecommender(RequestContext& ccx, std::string_view name, SourceTable::Content content,
                       RecommenderHandle& found);

// Changes the knowledge of a recommender in all processes, unless `change` fails. Returns an error if the
// recommender has been dropped meanwhile, which requests that only read can ignore. Collective.
Status UpdateRecommender(RequestContext& ccx, const RecommenderHandle& found,
                         const std::function<Status(StoredRecommender::Knowledge& known)>& change);

// Clients expect a request for their permissions to the source tables. The recommender doesn't need any, so
// this sends an empty request. Not collective.
Status SendEmptyKeyRequest(RequestContext& ccx);
// Requests the permission to change the recommender instead. If this is required, the caller reports
// ZOLT_E_NOT_AUTHORIZED. Not collective.
Status RequestChangeKey(RequestContext& ccx, const RecommenderHandle& found);
// Finds out whether the client may change the recommender, for requests that don't require this. Fails if the
// client doesn't answer. Collective.
Status AskIfChanger(RequestContext& ccx, const RecommenderHandle& found, bool& isOfChanger);

// Replies with the status and, on success, with tables. Collective.
Status SendTables(RequestContext& ccx, Status status, std::span<const QJTable> tables = {},
                  bool rowsSeparately = false, std::span<TemporaryTable> stored = {});

}  // namespace zolt
