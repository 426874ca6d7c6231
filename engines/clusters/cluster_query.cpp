#include "engines/clusters/cluster_query.h"

#include <utility>

namespace zolt {

void ClusterQuery::Describe(ParameterList& list) {
  list.Record<ClusterParms>(*this);
  list.Check(varNamesLength >= 0 && displayVarCount >= 0 && freqVarCount >= 0 && tempTableVarCount >= 0);
  if (varNamesLength > 0) list.FormattedColumns(columns, varNamesLength, 0, formatNamesLength, true);
  DescribeRest(list);
}

void ClusterQuery::Describe(ParameterList& list, Text& names, Text& formats) {
  list.Record<ClusterParms>(*this);
  list.Check(displayVarCount >= 0 && freqVarCount >= 0 && tempTableVarCount >= 0);
  list.Elements("VarNames=", names, varNamesLength);
  list.Elements("Formatnames=", formats, formatNamesLength);
  DescribeRest(list);
}

void ClusterQuery::DescribeRest(ParameterList& list) {
  list.Names("DisplayVarNames=", displayed, displayVarNamesLength, displayVarCount);
  list.Names("FreqVarNames=", counted, freqVarNamesLength, freqVarCount);
  list.ItemOrZero("Method=", method);
  list.ItemOrZero("Distance=", distance);
  list.ItemOrZero("InitType=", initType);
  list.ItemOrZero("clusterFlag=", static_cast<std::int32_t>(clusterFlag));
  const auto number = [&](const char* key, double value) {
    list.Item(key, std::vector{value});
  };  // or "." if missing
  number("Convergence=", convergence);
  list.ItemOrZero("MaxIterations=", maxIterations);
  list.ItemOrZero("numClusters=", numClusters);
  list.ItemOrZero("numSamples=", numSamples);
  list.ItemOrZero("groupRepresentatives=", groupRepresentatives);
  list.ItemOrZero("groupMinPoints=", groupMinPoints);
  list.ItemOrZero("groupMaxPoints=", groupMaxPoints);
  number("groupResolutionLevel=", groupResolutionLevel);
  number("groupMaxDistance=", groupMaxDistance);
  number("groupAlpha=", groupAlpha);
  list.ItemOrZero("clusterMinPoints=", clusterMinPoints);
  number("clusterEps=", clusterEps);
  list.Names("tempTableVarNames=", carried, tempTableVarNamesLength, tempTableVarCount);
  if (!Has(kDocuments)) return;
  list.Record(documents);
  list.Names(terms, documents.termsLength);
  list.Names(delimiters, documents.delimitersLength);
  std::erase(terms, "");
  list.Check(std::cmp_less_equal(documents.termCount, terms.size()) &&
             std::cmp_less_equal(documents.delimiterCount, delimiters.size()));
  LogFields parts;
  parts.Add("flags=", static_cast<std::int32_t>(documents.flags));
  parts.Add("nTerms=", documents.termCount);
  parts.Add("nTokens=", documents.delimiterCount);
  const auto add = [&](std::string_view key, const std::vector<std::string>& texts) {
    std::string all;
    for (const std::string& text : texts) (all += text) += ',';
    parts.Add(key, std::string_view(all));
  };
  add("terms=", terms);
  add("tokens=", delimiters);
  list.Item("clusterterms=", parts);
}

Status ClusterQuery::Complete() {
  const auto atLeast = [](auto& value, auto least, auto defaultValue) {
    if (!(value >= least)) value = defaultValue;
  };
  atLeast(numSamples, 1, 0);
  atLeast(distance, 0, 0);
  if (method == kMeans) {
    atLeast(maxIterations, 2, 10);
    atLeast(numClusters, 2, 2);
    atLeast(initType, 0, 0);
    if (!(convergence > 0)) convergence = 1e-5;
  } else {
    atLeast(groupRepresentatives, 1, 1);
    atLeast(groupMinPoints, 1, 1);
    atLeast(groupMaxPoints, 2, 0);
    atLeast(groupMaxDistance, 0.0, 0.0);
  }
  if (method == kDensity) {
    atLeast(clusterMinPoints, 1, 1);
    atLeast(clusterEps, 0.0, 0.0);
  }
  if (method < kMeans || method > kDensity) return ZOLT_E_INVALID_OPTION;
  const bool isDistance = distance <= static_cast<std::int32_t>(Distance::Mismatches);
  if (method == kDensity && !(isDistance && clusterEps > 0)) return ZOLT_E_INVALID_ARGUMENT;
  // A count of 0 means none, even if there are names.
  if (freqVarCount == 0) counted.clear();
  return {};
}

}  // namespace zolt
