// The rows of a line of time without other keys come to the parts into which it is cut. These are about as
// much work each, and a process has some that follow each other.
#pragma once

#include <deque>
#include <vector>

#include "engines/aggregates/line_part.h"

namespace zolt {

struct LineQuestion {
  const GroupBy& groupBy;  // whose only key has the axis
  const Aggregates& fresh;
  WindowRule window;
  Gaps gaps;
  bool ofEachRow;

  const KeyColumn& Time() const { return groupBy.keys.front(); }
};

struct LineParts {
  std::size_t Count() const { return edges.size() - 1; }
  std::size_t FirstOf(std::size_t owner) const { return std::min(owner * each, Count()); }
  bool IsMine(std::size_t part) const { return part / each == rank; }

  // The first step of each part, then the end of the axis. Steps beyond it are in the first or the last part.
  std::vector<double> edges;
  std::size_t owners = 1, each = 1;  // processes, and the parts of one
  std::size_t rank = 0;
  std::deque<LinePart> parts;  // those of others are empty
};

// The parts of this process are finished then. Collective.
Status ScanLine(RequestContext& ccx, const LineQuestion& question, LineParts& line);

}  // namespace zolt
