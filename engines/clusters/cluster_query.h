// The parameters of a clustering request.
#pragma once

#include <string>
#include <vector>

#include "engines/clusters/wire.h"
#include "numeric/statistics/distances.h"
#include "request/parameters.h"

namespace zolt {

struct ClusterQuery : ClusterParms {
  std::vector<FormattedColumn> columns;           // to cluster by
  std::vector<Text> displayed, counted, carried;  // names of further columns
  ClusterTerms documents{};
  std::vector<std::string> terms, delimiters;
  bool standardizesColumns = false;                                    // not sent
  const VisibleTable *termTable = nullptr, *delimiterTable = nullptr;  // their texts are added to the lists

  bool Has(Flag flag) const { return clusterFlag & flag; }
  bool Has(ClusterTerms::Flag flag) const { return documents.flags & flag; }
  Distance Kind() const { return static_cast<Distance>(distance); }

  void Describe(ParameterList& list);
  // For a table that isn't open yet: names of columns and formats, each terminated by a NUL.
  void Describe(ParameterList& list, Text& names, Text& formats);
  // Replaces omitted parameters of the method with their defaults. Fails if the others are invalid.
  Status Complete();

 private:
  void DescribeRest(ParameterList& list);
};

}  // namespace zolt
