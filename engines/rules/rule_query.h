// Parameters of a request for itemsets, rules or sequences.
#pragma once

#include <optional>
#include <string>

#include "engines/rules/rule_finder.h"
#include "engines/rules/sequences.h"
#include "engines/rules/wire.h"
#include "request/parameters.h"

namespace zolt {

// A column that identifies items or transactions, by its values or by their formatted texts.
struct KeyedColumn {
  const qjVar* column = nullptr;
  KeyColumn key{};
  bool isTrimmed = false;  // writes numbers as texts without leading blanks

  bool IsFormatted() const { return !key.byValue; }
  bool IsNumber() const { return key.byValue && !key.place.isText; }
  std::size_t Width() const { return IsNumber() ? 12 : key.width; }  // of its texts
};

struct RuleQuery : ARMParms {
  int clientLevel = 0;
  std::string key;  // of an item that all results must contain; a blank key can mean a missing value

  KeyedColumn item{}, transaction{};
  BasketColumns columns{};

  bool Has(std::uint32_t flag) const { return flags & flag; }
  bool HasKey() const { return itemKeyLen > 0; }
  bool IsToScore() const { return Has(kScoreItemsets | kScoreRules | kScoreSequences); }
  void Describe(ParameterList& list);

  SequenceRules RulesOfSequences() const;

  // Finds the columns, and corrects invalid bounds.
  Status Normalize(RequestContext& ccx, const VisibleTable& visible);

 private:
  Status FindKeys(RequestContext& ccx, const VisibleTable& visible);
  Status FindWeights(RequestContext& ccx, const VisibleTable& visible, WeightSet set, TextView frequency,
                     TextView weight, std::int32_t& ofItems, std::int32_t& ofBaskets);
  Status FindTime(RequestContext& ccx, const VisibleTable& visible);
  void NormalizeBounds();
  Status NormalizeTimes();
};

}  // namespace zolt
