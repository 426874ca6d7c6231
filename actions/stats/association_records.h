// Measures of association and tests of independence, in the wire format.
#pragma once

#include <vector>

#include "actions/stats/frequency_wire.h"
#include "numeric/statistics/association.h"

namespace zolt {

std::vector<AssociationRecord> AssociationsOf(const CountTable& table, bool withMeasures, bool withTests);

}  // namespace zolt
