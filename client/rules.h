// Association rules and sequential patterns. Errors are thrown as by Connection.
#pragma once

#include <string>
#include <vector>

#include "client/selection.h"
#include "engines/rules/wire.h"
#include "host/api/missing.h"
#include "host/api/results.h"

namespace zolt {

// Columns and parameters of a search for item sets, rules or sequences.
struct BasketRequest {
  Text basket, item;
  Text time{}, weight{};         // for sequences, and for weighted item sets
  std::string key{};             // only patterns with this item
  std::int64_t clientLevel = 9;  // clients of lower levels get numeric items as numbers
  // Further parameters. Fields for the members above are filled in.
  ARMParms parameters = UsualParameters();

  static ARMParms UsualParameters();  // without bounds
};

// Summary of the search, and the tables that it created.
struct BasketResult {
  QJTable summary;
  // Names of the temporary tables that were created, in this order: item sets, rules, sequences, scored
  // baskets.
  std::vector<std::string> temporaryTables;
};

// To score baskets, `rows.furtherTables` names a table of rules or sequences.
BasketResult AskRules(const ServerAddress& server, const Selection& rows, const BasketRequest& query);

}  // namespace zolt
