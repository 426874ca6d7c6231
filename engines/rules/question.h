// What a client wants to know of its baskets.
#pragma once

#include <optional>
#include <string>

#include "engines/rules/rule_finder.h"
#include "engines/rules/sequences.h"
#include "engines/rules/wire.h"
#include "request/parameters.h"

namespace zolt {

// What tells items or transactions apart: a column, or the texts that a format gives its values.
struct KeyedColumn {
  const qjVar* column = nullptr;
  KeyColumn key{};

  bool IsFormatted() const { return !key.byValue; }
  bool IsNumber() const { return key.byValue && !key.place.isText; }
  std::size_t Width() const { return IsNumber() ? 12 : key.width; }  // of its texts
};

struct ArmQuestion : ARMParms {
  int clientLevel = 0;
  std::string key;  // of an item that all results must have; a blank one can be missing

  KeyedColumn item{}, transaction{};
  BasketColumns columns{};

  bool Has(std::uint32_t flag) const { return flags & flag; }
  bool HasKey() const { return itemKeyLen > 0; }
  bool IsToScore() const { return Has(kScoreItemsets | kScoreRules | kScoreSequences); }
  void Describe(ParameterList& list);

  SequenceRules RulesOfSequences() const;

  // Finds the columns, and puts what can't be meant into order.
  Status Settle(RequestContext& ccx, const Work& work);

 private:
  Status FindKeys(RequestContext& ccx, const Work& work);
  Status FindWeights(RequestContext& ccx, const Work& work, WeightSet set, TextView frequency,
                     TextView weight, std::int32_t& ofItems, std::int32_t& ofBaskets);
  Status FindTime(RequestContext& ccx, const Work& work);
  void SettleBounds();
  Status SettleTimes();
};

}  // namespace zolt
