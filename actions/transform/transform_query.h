#pragma once

#include <string>
#include <vector>

#include "actions/transform/wire.h"
#include "engines/transform/plan.h"
#include "request/parameters.h"
#include "score_code/program_text.h"

namespace zolt {

struct TransformQuery : TransRequestParms {
  std::vector<TransSpecRequest> specs;
  Text texts;
  std::string bytes;

  std::vector<const qjVar*> carried{};  // copied into the new table

  void Describe(ParameterList& list);
  // Finds the columns, and rejects invalid parameters.
  Status FillIn(RequestContext& ccx, TransformPlan& plan);

  CodeGenOptions CodeOptions() const;
};

}  // namespace zolt
