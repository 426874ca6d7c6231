// What clusters a client wants, and what he wants to know of them.
#pragma once

#include <string>
#include <vector>

#include "engines/clusters/wire.h"
#include "numeric/statistics/distances.h"
#include "request/parameters.h"

namespace zolt {

struct ClusterQuestion : ClusterParms {
  std::vector<FormattedColumn> columns;           // that tell which rows belong together
  std::vector<Text> displayed, counted, carried;  // names of further ones
  ClusterTerms documents{};
  std::vector<std::string> terms, delimiters;
  const Work *termTable = nullptr, *delimiterTable = nullptr;  // whose texts are such, too

  bool Has(Flag flag) const { return clusterFlag & flag; }
  bool Has(ClusterTerms::Flag flag) const { return documents.flags & flag; }
  Distance Kind() const { return static_cast<Distance>(distance); }

  void Describe(ParameterList& list);
  // Where the table isn't known yet: names of columns and formats, each ended by a NUL.
  void Describe(ParameterList& list, Text& names, Text& formats);
  // Gives what the client has left out its usual value. Refuses what can't be.
  Status Complete();

 private:
  void DescribeRest(ParameterList& list);
};

}  // namespace zolt
