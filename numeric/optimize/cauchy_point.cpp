#include "numeric/optimize/cauchy_point.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "numeric/linear/vectors.h"
#include "numeric/precision.h"

using std::int64_t;

namespace zolt {

CauchyPoint::CauchyPoint(int64_t variables, int64_t pairs)
    : z(variables), isFree(variables), c(2 * pairs), d(variables), p(2 * pairs), w(2 * pairs), v(2 * pairs) {}

// The steepest descent, without the variables that can't follow it. True when it ends at bounds in all
// others.
bool CauchyPoint::FindDirection(const VariableBounds& box, const double* x, const double* g) {
  ahead.clear();
  bool isBounded = true;
  for (int64_t i = 0; i < std::ssize(z); ++i) {
    const double lower = box.Lower(i), upper = box.Upper(i);
    isFree[i] = lower < upper && !(x[i] <= lower && g[i] >= 0) && !(x[i] >= upper && g[i] <= 0);
    d[i] = isFree[i] ? -g[i] : 0;
    if (d[i] == 0) continue;
    const double time = (d[i] < 0 ? lower - x[i] : upper - x[i]) / d[i];
    if (std::isinf(time)) {
      isBounded = false;
    } else {
      ahead.push_back({time, i});
    }
  }
  return isBounded;
}

// Most searches pass one breakpoint at most, so the heap is built for the second.
CauchyPoint::Breakpoint CauchyPoint::NextBreakpoint(int64_t passed) {
  const auto isLater = [](const Breakpoint& a, const Breakpoint& b) { return a.time > b.time; };
  if (passed == 0) {
    std::iter_swap(std::max_element(ahead.begin(), ahead.end(), isLater), ahead.end() - 1);
  } else {
    if (passed == 1) std::make_heap(ahead.begin(), ahead.end(), isLater);
    std::pop_heap(ahead.begin(), ahead.end(), isLater);
  }
  const Breakpoint next = ahead.back();
  ahead.pop_back();
  return next;
}

void CauchyPoint::Find(const LimitedMemory& memory, const VariableBounds& box, const double* x,
                       const double* g) {
  const int64_t n = std::ssize(z), pairs = memory.Pairs();
  const double theta = memory.Theta();
  std::copy_n(x, n, z.begin());
  std::fill(c.begin(), c.end(), 0);
  const bool isBounded = FindDirection(box, x, g);

  // The model along the path: its slope and its second derivative, which must stay positive.
  double slope = -hzvdot11(d.data(), d.data(), n);
  if (slope == 0) return;
  double bend = -theta * slope;
  const double leastBend = kRounding * bend;
  for (int64_t j = 0; j < pairs; ++j) {
    p[j] = hzvdot11(memory.Y(j), d.data(), n);
    p[pairs + j] = theta * hzvdot11(memory.S(j), d.data(), n);
  }
  memory.MultiplyByInverseM(p.data(), v.data());
  bend -= hzvdot11(v.data(), p.data(), 2 * pairs);

  double time = 0, toMinimum = -slope / bend;
  for (int64_t passed = 0; !ahead.empty(); ++passed) {
    const Breakpoint next = NextBreakpoint(passed);
    const double span = next.time - time;
    if (toMinimum <= span) break;
    time = next.time;
    hzvxay11(span, c.data(), p.data(), 2 * pairs);

    const int64_t b = next.variable;
    const double step = std::exchange(d[b], 0);
    isFree[b] = false;
    z[b] = step > 0 ? box.Upper(b) : box.Lower(b);
    if (ahead.empty() && isBounded) return;

    slope += span * bend + step * step - theta * step * (z[b] - x[b]);
    bend -= theta * step * step;
    for (int64_t j = 0; j < pairs; ++j) {
      w[j] = memory.Y(j)[b];
      w[pairs + j] = theta * memory.S(j)[b];
    }
    memory.MultiplyByInverseM(w.data(), v.data());
    slope += step * hzvdot11(c.data(), v.data(), 2 * pairs);
    bend += 2 * step * hzvdot11(p.data(), v.data(), 2 * pairs);
    bend -= step * step * hzvdot11(w.data(), v.data(), 2 * pairs);
    hzvxay11(-step, p.data(), w.data(), 2 * pairs);
    bend = std::max(bend, leastBend);
    toMinimum = -slope / bend;
  }
  toMinimum = std::max(toMinimum, 0.0);
  hzvxay11(time + toMinimum, z.data(), d.data(), n);
  hzvxay11(toMinimum, c.data(), p.data(), 2 * pairs);
}

}  // namespace zolt
