// Reference data sets for linear regression of the National Institute of Standards and Technology
// (Statistical Reference Datasets), with their certified estimates.
#include <gtest/gtest.h>

#include <cmath>

#include "numeric/linear/cross_products.h"
#include "numeric/linear/sweep.h"
#include "tests/numeric/dense.h"

namespace zolt {
namespace {

struct DataSet {
  const char* name;
  std::vector<std::vector<double>> rows;  // regressors without the intercept, then the response
  std::vector<double> estimates;
  double residualDeviation;
  int digits;  // that the condition of the cross-products allows
};

const std::vector<std::vector<double>> kNorris = {
    {0.2, 0.1},     {337.4, 338.8}, {118.2, 118.1}, {884.6, 888.0}, {10.1, 9.2},    {226.5, 228.1},
    {666.3, 668.5}, {996.3, 998.5}, {448.6, 449.1}, {777.0, 778.9}, {558.2, 559.2}, {0.4, 0.3},
    {0.6, 0.1},     {775.5, 778.1}, {666.9, 668.8}, {338.0, 339.3}, {447.5, 448.9}, {11.6, 10.8},
    {556.0, 557.7}, {228.1, 228.3}, {995.8, 998.0}, {887.6, 888.8}, {120.2, 119.6}, {0.3, 0.3},
    {0.3, 0.6},     {556.8, 557.6}, {339.1, 339.3}, {887.2, 888.0}, {999.0, 998.5}, {779.0, 778.9},
    {11.1, 10.2},   {118.3, 117.6}, {229.2, 228.9}, {669.1, 668.4}, {448.9, 449.2}, {0.5, 0.2}};

const std::vector<std::vector<double>> kLongley = {
    {83.0, 234289, 2356, 1590, 107608, 1947, 60323},  {88.5, 259426, 2325, 1456, 108632, 1948, 61122},
    {88.2, 258054, 3682, 1616, 109773, 1949, 60171},  {89.5, 284599, 3351, 1650, 110929, 1950, 61187},
    {96.2, 328975, 2099, 3099, 112075, 1951, 63221},  {98.1, 346999, 1932, 3594, 113270, 1952, 63639},
    {99.0, 365385, 1870, 3547, 115094, 1953, 64989},  {100.0, 363112, 3578, 3350, 116219, 1954, 63761},
    {101.2, 397469, 2904, 3048, 117388, 1955, 66019}, {104.6, 419180, 2822, 2857, 118734, 1956, 67857},
    {108.4, 442769, 2936, 2798, 120445, 1957, 68169}, {110.8, 444546, 4681, 2637, 121950, 1958, 66513},
    {112.6, 482704, 3813, 2552, 123366, 1959, 68655}, {114.2, 502601, 3931, 2514, 125368, 1960, 69564},
    {115.7, 518173, 4806, 2572, 127852, 1961, 69331}, {116.9, 554894, 4007, 2827, 130081, 1962, 70551}};

// Polynomials of degree 5 at 0, 1, ..., 20 whose coefficients are the powers of `ratio`. The disturbances are
// orthogonal to them.
DataSet Wampler(const char* name, double ratio, double disturbance, double residualDeviation, int digits) {
  constexpr double kPeaks[] = {759, 2523, 1838, 1838, 2523, 759};
  DataSet data{name, {}, {}, residualDeviation, digits};
  for (int x = 0; x <= 20; ++x) {
    std::vector<double> row;
    double response = disturbance * (x % 4 == 0 ? kPeaks[x / 4] : x % 2 == 0 ? 2048 : -2048);
    for (int power = 0; power <= 5; ++power) {
      if (power > 0) row.push_back(std::pow(x, power));
      response += std::pow(ratio * x, power);
    }
    row.push_back(response);
    data.rows.push_back(row);
  }
  for (int power = 0; power <= 5; ++power) data.estimates.push_back(std::pow(ratio, power));
  return data;
}

const std::vector<DataSet> kDataSets = {
    {"Norris", kNorris, {-0.262323073774029, 1.00211681802045}, 0.884796396144373, 11},
    {"Longley",
     kLongley,
     {-3482258.63459582, 15.0618722713733, -0.0358191792925910, -2.02022980381683, -1.03322686717359,
      -0.0511041056535807, 1829.15146461355},
     304.854073561965,
     8},
    Wampler("Wampler1", 1, 0, 0, 8),
    Wampler("Wampler2", 0.1, 0, 0, 8),
    Wampler("Wampler3", 1, 1, 2360.14502379268, 8),
    Wampler("Wampler4", 1, 100, 236014.502379268, 8),
    Wampler("Wampler5", 1, 10000, 23601450.2379268, 8)};

TEST(Regression, CertifiedEstimates) {
  for (const DataSet& data : kDataSets) {
    SCOPED_TRACE(data.name);
    const int parameters = static_cast<int>(data.estimates.size()), n = parameters + 1;
    std::vector<double> matrix(PackedRow(n));
    CrossProducts products(n, matrix.data());
    for (std::vector<double> row : data.rows) {
      row.insert(row.begin(), 1);
      EXPECT_TRUE(products.Add(row.data()));
    }
    products.Finish();
    const double total = matrix.back();
    SweepParms parms;
    parms.n = n;
    parms.matrix = matrix.data();
    SweepObject object(parms);
    object.Sweep(0, parameters);

    EXPECT_EQ(std::string(object.Flags(), parameters), std::string(parameters, '1'));
    const double* response = matrix.data() + PackedRow(parameters);
    for (int i = 0; i < parameters; ++i) {
      const double digits = -std::log10(std::abs(response[i] / data.estimates[i] - 1));
      EXPECT_GE(digits, data.digits) << "estimate " << i << ": " << response[i];
    }
    const double freedom = static_cast<double>(data.rows.size() - parameters);
    const double residuals = freedom * data.residualDeviation * data.residualDeviation;
    EXPECT_NEAR(response[parameters], residuals, 1e-7 * residuals + 1e-14 * total);
  }
}

}  // namespace
}  // namespace zolt
