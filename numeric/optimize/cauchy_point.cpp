/*
 * Follows the steepest-descent path from x through its breakpoints, in order of time, until the
 * quadratic model stops falling. FindDirection sets the direction and the local breakpoints, and
 * Find passes them one by one, fetching more through BroadcastNext whenever `next` is empty. All
 * processes pass the same breakpoints and update the same slope, second derivative, p and c; only
 * the owner of a variable changes its z, d and isFree.
 */
#include "numeric/optimize/cauchy_point.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "numeric/linear/vectors.h"
#include "numeric/precision.h"

using std::int64_t;

namespace zolt {

CauchyPoint::CauchyPoint(const Variables& itsVariables, int64_t count, int64_t pairs)
    : z(count), isFree(count), c(2 * pairs), variables(itsVariables), d(count), p(2 * pairs), v(2 * pairs) {}

// The steepest-descent direction, without variables that are at their bounds. Returns true if the path ends
// at bounds in all other variables.
bool CauchyPoint::FindDirection(const VariableBounds& box, const double* x, const double* g) {
  breakpoints.clear();
  next.clear();
  isHeap = false;
  bool isBounded = true;
  for (int64_t i = 0; i < std::ssize(z); ++i) {
    const double lower = box.Lower(i), upper = box.Upper(i);
    // A variable with zero slope stays free though it doesn't move here, unless its bounds
    // coincide or it is at one of them.
    isFree[i] = lower < upper && !(x[i] <= lower && g[i] >= 0) && !(x[i] >= upper && g[i] <= 0);
    d[i] = isFree[i] ? -g[i] : 0;
    if (d[i] == 0) continue;
    // With x = 1, lower = 0 and g = 2, d is -2 and the bound is reached at time -1 / -2 = 0.5.
    const double time = (d[i] < 0 ? lower - x[i] : upper - x[i]) / d[i];
    if (!std::isfinite(time)) {
      isBounded = false;
    } else {
      breakpoints.push_back({time, i});
    }
  }
  return isBounded;
}

// IsLater reverses the order, so the "largest" element is the earliest breakpoint. There must be
// at least one.
CauchyPoint::Breakpoint CauchyPoint::TakeFirst() {
  if (isHeap) {
    std::ranges::pop_heap(breakpoints, IsLater());
  } else {
    std::iter_swap(std::ranges::max_element(breakpoints, IsLater()), breakpoints.end() - 1);
  }
  const Breakpoint first = breakpoints.back();
  breakpoints.pop_back();
  return first;
}

// Each process broadcasts its next breakpoints, the more the more have been passed. They are valid as long as
// no process can have earlier ones. Most searches pass at most one, so the heap is only built for the second.
void CauchyPoint::BroadcastNext(const LimitedMemory& memory, const VariableBounds& box, const double* x,
                                int64_t passed) {
  constexpr int64_t kMostAtOnce = 4096;
  const int64_t pairs = memory.Pairs(), width = kRow + 2 * pairs;
  if (passed > 0 && !std::exchange(isHeap, true)) std::ranges::make_heap(breakpoints, IsLater());
  broadcast.clear();
  // Alone, a process sends 1, 1, 2, 4, 8 and so on, up to the limit. Only its last row can have
  // kHasMore set, which means that it holds back later breakpoints.
  for (int64_t left = std::clamp<int64_t>(passed, 1, kMostAtOnce); left-- > 0 && !breakpoints.empty();) {
    const auto [time, b] = TakeFirst();
    const double bound = d[b] > 0 ? box.Upper(b) : box.Lower(b), hasMore = left == 0 && !breakpoints.empty();
    broadcast.insert(broadcast.end(),
                     {time, static_cast<double>(variables.first + b), d[b], bound - x[b], hasMore});
    for (int64_t j = 0; j < pairs; ++j) broadcast.push_back(memory.Y(j)[b]);
    for (int64_t j = 0; j < pairs; ++j) broadcast.push_back(memory.Theta() * memory.S(j)[b]);
  }
  if (variables.gather) variables.gather(broadcast);
  const auto placeOf = [&](const double* its) {
    return Breakpoint{its[kTime], static_cast<int64_t>(its[kNumber]) - variables.first};
  };
  // The pointers lead into `broadcast`, so they are taken after gathering, and the buffer may only
  // be refilled once `next` is empty.
  for (int64_t i = 0; i < std::ssize(broadcast); i += width) next.push_back(&broadcast[i]);
  std::ranges::sort(next, IsLater(), placeOf);
  auto last = next.begin();
  // Finds the earliest row whose sender has more. Anything later might come after a breakpoint not
  // sent yet, so its owner takes it back. If one process sends times 1 and 3 and has more, and
  // another sends 2 and 5 and has none, then 1, 2 and 3 remain and 5 returns.
  for (auto each = last; each != next.end(); ++each) last = (*each)[kHasMore] != 0 ? each : last;
  for (auto each = next.begin(); each != last; ++each) {
    const Breakpoint its = placeOf(*each);
    if (its.variable < 0 || its.variable >= std::ssize(z)) continue;
    breakpoints.push_back(its);
    if (isHeap) std::ranges::push_heap(breakpoints, IsLater());
  }
  next.erase(next.begin(), last);
}

void CauchyPoint::Find(const LimitedMemory& memory, const VariableBounds& box, const double* x,
                       const double* g) {
  const int64_t n = std::ssize(z), pairs = memory.Pairs();
  const double theta = memory.Theta();
  std::copy_n(x, n, z.begin());
  std::fill(c.begin(), c.end(), 0);
  const bool isBounded = variables.AreAll(FindDirection(box, x, g));
  // The total, so that all processes make the same number of passes and broadcast together.
  const auto count = static_cast<int64_t>(variables.Count({static_cast<double>(breakpoints.size())})[0]);

  // The quadratic model along the path: its slope and its second derivative, which must remain positive.
  p = variables.AddUp(2 * pairs + 1, [&](Variables::Chunk chunk, double* its) {
    const auto dot = [&](const double* a) {
      return hzvdot11(a + chunk.begin, d.data() + chunk.begin, chunk.size);
    };
    for (int64_t j = 0; j < pairs; ++j) {
      its[j] = dot(memory.Y(j));
      its[pairs + j] = theta * dot(memory.S(j));
    }
    its[2 * pairs] = dot(d.data());
  });
  double slope = -p.back();
  // Nothing can move: z remains x, and c remains 0.
  if (slope == 0) return;
  double bend = -theta * slope;
  const double leastBend = kRounding * bend;
  memory.MultiplyByInverseM(p.data(), v.data());
  bend -= hzvdot11(v.data(), p.data(), 2 * pairs);

  double time = 0, toMinimum = -slope / bend;
  for (int64_t passed = 0; passed < count; ++passed, next.pop_back()) {
    if (next.empty()) BroadcastNext(memory, box, x, passed);
    const double *const its = next.back(), *const w = its + kRow;
    const double span = its[kTime] - time, step = its[kStep];
    if (toMinimum <= span) break;
    time = its[kTime];
    hzvxay11(span, c.data(), p.data(), 2 * pairs);

    if (const int64_t b = static_cast<int64_t>(its[kNumber]) - variables.first; b >= 0 && b < n) {
      d[b] = 0;
      isFree[b] = false;
      // Assigned rather than added up, so that z is exactly at the bound.
      z[b] = step > 0 ? box.Upper(b) : box.Lower(b);
    }
    // Every moving variable has now been put at its bound, so z and c are complete.
    if (passed + 1 == count && isBounded) return;

    // The order matters: the slope needs the old second derivative, and both need p before the
    // variable is removed from it. Without pairs, with theta 1 and d = (1, 2), slope is -5 and
    // bend 5. If the second variable stops at time 0.25, after a distance of 0.5, slope becomes -5
    // + 1.25 + 4 - 1 = -0.75 and bend 1, so the minimum is 0.75 further.
    slope += span * bend + step * step - theta * step * its[kDistance];
    bend -= theta * step * step;
    memory.MultiplyByInverseM(w, v.data());
    slope += step * hzvdot11(c.data(), v.data(), 2 * pairs);
    bend += 2 * step * hzvdot11(p.data(), v.data(), 2 * pairs);
    bend -= step * step * hzvdot11(w, v.data(), 2 * pairs);
    hzvxay11(-step, p.data(), w, 2 * pairs);
    bend = std::max(bend, leastBend);
    toMinimum = -slope / bend;
  }
  // Negative if the slope is already positive after the last breakpoint; then the minimum is at
  // that breakpoint.
  toMinimum = std::max(toMinimum, 0.0);
  // Takes the whole time, as z still equals x where d isn't 0; stopped variables have d = 0 and
  // keep their bounds. In contrast, c only lacks the last stretch.
  for (const auto& [begin, size] : variables.chunks)
    hzvxay11(time + toMinimum, z.data() + begin, d.data() + begin, size);
  hzvxay11(toMinimum, c.data(), p.data(), 2 * pairs);
}

}  // namespace zolt
