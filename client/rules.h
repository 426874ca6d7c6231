// What comes together in the baskets of a table. Failures are thrown, as by a connection.
#pragma once

#include <string>
#include <vector>

#include "client/selection.h"
#include "engines/rules/wire.h"
#include "host/api/missing.h"
#include "host/api/results.h"

namespace zolt {

struct BasketQuestion {
  Text basket, item;
  Text time{}, weight{};         // of sequences and of sets of items
  std::string key{};             // only what has this item
  std::int64_t clientLevel = 9;  // older clients get items that are numbers as such
  // The rest as the record has it; what is named above is filled in.
  ARMParms parameters = UsualParameters();

  static ARMParms UsualParameters();  // without bounds
};

struct BasketAnswer {
  QJTable summary;
  // The names of temporary tables, those of itemsets, rules, sequences and scored transactions in this order.
  // Only those that were made.
  std::vector<std::string> kept;
};

// A request that scores transactions names a table of rules or sequences as well.
BasketAnswer AskRules(const ServerAddress& server, const Selection& rows, const BasketQuestion& question);

}  // namespace zolt
