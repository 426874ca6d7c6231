/*
 * Computes products, traces, quadratic forms and congruence transformations directly on packed or
 * row-major storage. Most functions describe one element of the result as a dot product and leave
 * the traversal to `UpdatePacked` or `StoreRows`, which write the elements in storage order.
 * Functions that replace a matrix either finish an intermediate product in the work area first, or
 * visit the elements in an order that reads each one before it is overwritten. Symmetry is used
 * throughout: row i of a packed matrix continues down column i.
 */
#include "numeric/linear/matrices.h"

#include <algorithm>

#include "numeric/linear/sums.h"
#include "numeric/linear/vectors.h"

using std::int32_t;
using std::int64_t;
using zolt::DotLine;
using zolt::PackedLine;
using zolt::PackedRow;
using zolt::SumOver;

namespace {

// Row i of a packed matrix begins at PackedRow(i) and has i + 1 elements, the diagonal last.
PackedLine LineOf(const double* packed, int64_t i) { return {packed + PackedRow(i), i}; }

// With f = 0 the old value isn't read, so the target may be uninitialized or missing.
void Update(double& target, double value, int32_t f) { target = f == 0 ? value : target + f * value; }

template <typename Element>
void UpdatePacked(double* packed, int64_t n, int32_t f, Element element) {
  // Each element is written as soon as it is computed. An `element` that reads from the same
  // matrix may therefore use just the current place and later ones.
  for (int64_t i = 0; i < n; ++i) {
    for (int64_t j = 0; j <= i; ++j) Update(*packed++, element(i, j), f);
  }
}

template <typename Element>
void StoreRows(double* matrix, int64_t m, int64_t n, Element element) {
  for (int64_t i = 0; i < m; ++i) {
    for (int64_t j = 0; j < n; ++j) *matrix++ = element(i, j);
  }
}

// S = L S L' where row i of L begins at column first(i).
template <typename First>
void TransformByLower(const double* l, double* s, int64_t n, double* work, First first) {
  // First LS, for columns up to the diagonal only: the second step reads element t of row i for t
  // <= j <= i. S must stay intact until this is complete.
  for (int64_t i = 0; i < n; ++i) {
    const double* row = l + PackedRow(i);
    for (int64_t c = 0; c <= i; ++c) {
      work[i * n + c] = DotLine(LineOf(s, c), first(i), i + 1, [=](int64_t t) { return row[t]; });
    }
  }
  UpdatePacked(s, n, 0, [=](int64_t i, int64_t j) {
    const double *row = l + PackedRow(j), *product = work + i * n;
    return SumOver(first(j), j + 1, [=](int64_t t) { return row[t] * product[t]; });
  });
}

// S = L'S L where column i of L ends before row end(i).
template <typename End>
void TransformByUpper(const double* l, double* s, int64_t n, double* work, End end) {
  // L'S is needed in full here, since the second step runs down column j of L and so reads
  // elements beyond the diagonal.
  StoreRows(work, n, n, [=](int64_t i, int64_t c) {
    const PackedLine column = LineOf(l, i);
    return DotLine(LineOf(s, c), i, end(i), [=](int64_t t) { return column.Down(t); });
  });
  UpdatePacked(s, n, 0,
               [=](int64_t i, int64_t j) { return zvdott1(l + PackedRow(j) + j, j, work + i * n, end(j)); });
}

}  // namespace

double zmxtr(const double* s, int32_t n) {
  return SumOver(0, n, [=](int64_t i) { return s[PackedRow(i) + i]; });
}

double zmxins(const double* a, const double* b, int32_t n) {
  // An element off the diagonal stands for two equal products. For the packed matrices (1, 2, 3)
  // and (4, 5, 6) the trace is 4 + 2 * 10 + 18 = 42.
  return SumOver(0, n, [=](int64_t i) {
    const double *rowA = a + PackedRow(i), *rowB = b + PackedRow(i);
    return 2 * hzvdot11(rowA, rowB, i) + rowA[i] * rowB[i];
  });
}

double zmxin1(const double* a, const double* b, int32_t n, int32_t stride) {
  return zmxin2(a, b, n, stride, stride);
}

double zmxin2(const double* a, const double* b, int32_t n, int32_t strideA, int32_t strideB) {
  return SumOver(0, n, [=](int64_t t) { return a[t * strideA] * b[t * strideB]; });
}

double zmxq1(const double* x, const double* s, int32_t n, int32_t stride) {
  double form = 0;
  for (int64_t i = 0; i < n; ++i) {
    const double* row = s + PackedRow(i);
    const double left = SumOver(0, i, [=](int64_t j) { return row[j] * x[j * stride]; });
    // `left` counts twice, for the elements on both sides of the diagonal. With x = (1, 2) and
    // packed S = (3, 1, 4), the rows add 3 and 2 * (1 + 1 + 8) = 20, together 23.
    form += x[i * stride] * (left + left + row[i] * x[i * stride]);
  }
  return form;
}

double zmxq2(const double* x, const double* r, int32_t n, int32_t stride) {
  return SumOver(0, n, [=](int64_t i) { return zvdotj1(x, stride, r + i * n, n) * x[i * stride]; });
}

double zmxtq(const double* r, const double* s, int32_t n, int32_t m) {
  // The trace is the sum of the quadratic forms of the columns of R, so R'SR itself isn't formed.
  return SumOver(0, m, [=](int64_t column) { return zmxq1(r + column, s, n, m); });
}

double zmxbi(const double* x, const double* y, const double* s, int32_t n) {
  // Skips the product with y where x is 0, which saves time for sparse x and also keeps missing
  // values in that product out of the sum.
  return SumOver(0, n, [=](int64_t i) { return x[i] == 0 ? 0 : x[i] * zvdots1(s + PackedRow(i), i, y, n); });
}

void zmxrr(const double* a, const double* b, double* c, int32_t m, int32_t k, int32_t n) {
  StoreRows(c, m, n, [=](int64_t i, int64_t j) { return zvdotj1(b + j, n, a + i * k, k); });
}

void zmxrl(const double* r, const double* l, double* c, int32_t m, int32_t n) {
  // Column j of L is 0 above its diagonal, so the product starts there.
  StoreRows(c, m, n, [=](int64_t i, int64_t j) { return zvdott1(l + PackedRow(j) + j, j, r + i * n, n); });
}

void zmxlr(const double* l, const double* r, double* c, int32_t m, int32_t n) {
  StoreRows(c, m, n, [=](int64_t i, int64_t j) { return zvdotj1(r + j, n, l + PackedRow(i), i + 1); });
}

void zmxsl(const double* s, const double* l, double* c, int32_t n) {
  StoreRows(c, n, n, [=](int64_t i, int64_t j) {
    const PackedLine column = LineOf(l, j);
    return DotLine(LineOf(s, i), j, n, [=](int64_t t) { return column.Down(t); });
  });
}

void zmxss(const double* a, const double* b, double* c, int32_t n) {
  StoreRows(c, n, n,
            [=](int64_t i, int64_t j) { return zvdotss(a + PackedRow(i), i, b + PackedRow(j), j, n); });
}

void zmxvs(const double* v, const double* s, double* out, int32_t stride, int32_t n) {
  for (int64_t i = 0; i < n; ++i) out[i] = zvdotsj(s + PackedRow(i), i, v, stride, n);
}

void zmxs2(const double* s, double* c, int32_t n) {
  UpdatePacked(c, n, 0,
               [=](int64_t i, int64_t j) { return zvdotss(s + PackedRow(i), i, s + PackedRow(j), j, n); });
}

void zmxss1(const double* a, const double* b, double* c, int32_t n) {
  // AB alone isn't symmetric, but its element (j, i) equals element (i, j) of BA. The sum is
  // symmetric and can be packed.
  UpdatePacked(c, n, 0, [=](int64_t i, int64_t j) {
    return zvdotss(a + PackedRow(i), i, b + PackedRow(j), j, n) +
           zvdotss(a + PackedRow(j), j, b + PackedRow(i), i, n);
  });
}

void zmpscr(double* c, const double* a, const double* b, int64_t p, int64_t n) {
  std::fill_n(c, PackedRow(p), 0.0);
  for (int64_t row = 0; row < n; ++row, a += p, b += p) {
    for (int64_t i = 0; i < p; ++i) {
      double* sums = c + PackedRow(i);
      // Zeros in `a` aren't skipped, unlike in `zmxscp`: 0 times a missing value must stay
      // missing.
      hzvaxpy(a[i], sums, sums, b, static_cast<int32_t>(i + 1));
    }
  }
}

void zmxrrt(const double* r, int32_t m, int32_t k, double* s) {
  UpdatePacked(s, m, 1, [=](int64_t i, int64_t j) { return hzinner(r + i * k, r + j * k, k); });
}

void zmxrtr(const double* r, int32_t k, int32_t m, double* s) {
  UpdatePacked(s, m, 1, [=](int64_t i, int64_t j) { return zmxin1(r + i, r + j, k, m); });
}

int32_t zmxscp(const double* x, int32_t n, double* c, double w) {
  // A weight of 0 leaves C unchanged even if x has missing values.
  if (w == 0) return 0;
  for (int32_t i = 0; i < n; ++i) {
    double* row = c + PackedRow(i);
    // Adds up to the diagonal only. With x = (1, 3) and w = 2, the packed C grows by 2, 6 and 18.
    if (x[i] != 0) hzvaxpy(x[i] * w, row, row, x, i + 1);
  }
  return 1;
}

int32_t zmxsc1(const double* x, int32_t n, double* c) { return zmxscp(x, n, c, 1); }

void zmxout(const double* x, const double* y, double* c, int32_t m, int32_t n) {
  for (int64_t i = 0; i < m; ++i) {
    double* row = c + i * n;
    if (x[i] != 0) hzvaxpy(x[i], row, row, y, n);
  }
}

void zmxrsr(const double* r, const double* s, double* c, int32_t m, int32_t n, int32_t f) {
  // Needs no work area, but evaluates a bilinear form with S for each element.
  UpdatePacked(c, m, f, [=](int64_t i, int64_t j) { return zmxbi(r + i * n, r + j * n, s, n); });
}

void zmxrts(const double* r, const double* s, double* c, int32_t n, int32_t m, double* work, int32_t f) {
  for (int64_t j = 0; j < m; ++j) {
    // One product with S per column of R serves the whole packed row j, which makes this cheaper
    // than a bilinear form per element.
    zmxvs(r + j, s, work, m, n);
    for (int64_t i = 0; i <= j; ++i) Update(*c++, zvdotj1(r + i, m, work, n), f);
  }
}

void zqform(const double* s, int32_t n, const double* x, int32_t k, double* q, double* work, int32_t f) {
  // Reduces the flag to 0 or 1, since `Update` would multiply by it.
  const int32_t once = f == 0 ? 0 : 1;
  if (k == 1) return Update(*q, zmxq1(x, s, n, 1), once);
  for (int64_t i = 0; i < k; ++i) {
    zmxvs(x + i * n, s, work, 1, n);
    for (int64_t j = 0; j <= i; ++j) Update(*q++, hzinner(work, x + j * n, n), once);
  }
}

void zmxllt(double* l, int32_t n) {
  // Backwards, so that every element is read before it is overwritten.
  for (int64_t i = n - 1; i >= 0; --i) {
    for (int64_t j = i; j >= 0; --j) {
      l[PackedRow(i) + j] = hzvdot11(l + PackedRow(i), l + PackedRow(j), j + 1);
    }
  }
}

void zmxltl(double* l, int32_t n) {
  // Going forwards works here: element (i, j) depends on rows from i on, and in row i on columns i
  // and j, which are still unchanged. The packed (1, 2, 3) becomes 1 + 4 = 5, then 3 * 2 = 6, then
  // 9.
  UpdatePacked(l, n, 0, [=](int64_t i, int64_t j) {
    return SumOver(i, n, [=](int64_t t) { return l[PackedRow(t) + i] * l[PackedRow(t) + j]; });
  });
}

void zmxsss(const double* a, double* s, int32_t n, double* work) {
  // AS must be complete before S is overwritten. Row i of AS times row j of A then gives element
  // (i, j), as A is symmetric.
  zmxss(a, s, work, n);
  UpdatePacked(s, n, 0, [=](int64_t i, int64_t j) { return zvdots1(a + PackedRow(j), j, work + i * n, n); });
}

void zmxlsu(const double* l, double* s, int32_t n, double* work) {
  TransformByLower(l, s, n, work, [](int64_t) { return int64_t{0}; });
}

void zmxls1(const double* l, double* s, int32_t n, double* work, const int32_t* profile) {
  // Row 4 with a profile of 2 has its elements in columns 3 and 4, so it begins at 4 - 2 + 1 = 3.
  TransformByLower(l, s, n, work, [=](int64_t i) { return i - profile[i] + 1; });
}

void zmxusl(const double* l, double* s, int32_t n, double* work) {
  TransformByUpper(l, s, n, work, [=](int64_t) { return int64_t{n}; });
}

void zmxus1(const double* l, double* s, int32_t n, double* work, const int32_t* profile) {
  TransformByUpper(l, s, n, work, [=](int64_t i) {
    // Finds the first row below i that begins after column i. As the beginnings don't decrease,
    // later rows have no element in column i either. With the profile (1, 2, 1, 2) the rows begin
    // at 0, 0, 2 and 2, so column 0 ends before row 2.
    int64_t row = i + 1;
    while (row < n && row - profile[row] + 1 <= i) ++row;
    return row;
  });
}
