#include "numeric/random/variates.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <limits>
#include <utility>
#include <vector>

#include "host/api/missing.h"
#include "numeric/random/engines.h"

namespace zolt {
namespace {

using Draw = std::function<double(MRStruct*)>;

MRStruct Start(const char* engine, double seed) {
  MRStruct random{};
  random.methodName = engine;
  random.seedDouble = seed;
  EXPECT_EQ(zmrsrnd(&random), 0);
  return random;
}

// A distribution with its parameters, as text and as a function that draws a value.
struct Variate {
  const char* text;
  Draw draw;
};
Variate Named(const char* text, Draw draw) { return {text, std::move(draw)}; }
// A distribution with its parameters, as in VARIATE(GAMMA, 2.5).
#define VARIATE(name, ...)      \
  Named(#name " " #__VA_ARGS__, \
        [=](MRStruct* random) { return GetOneVariate##name(random __VA_OPT__(, ) __VA_ARGS__); })

constexpr int kSample = 100'000;

// Returns the chi-square statistic of a sample, using bins between the cuts. Cuts and probabilities are from
// R.
double ChiSquare(const Draw& draw, const std::vector<double>& cuts, const std::vector<double>& upTo) {
  MRStruct random = Start("MTHYBRID", 20260);
  std::vector<int> counts(cuts.size() + 1);
  for (int i = 0; i < kSample; ++i) {
    const double x = draw(&random);
    EXPECT_FALSE(IsMissing(x));
    ++counts[std::ranges::lower_bound(cuts, x) - cuts.begin()];
  }
  double chiSquare = 0;
  for (std::size_t i = 0; i < counts.size(); ++i) {
    const double p = (i < upTo.size() ? upTo[i] : 1) - (i > 0 ? upTo[i - 1] : 0);
    const double difference = counts[i] - kSample * p;
    chiSquare += difference * difference / (kSample * p);
  }
  return chiSquare;
}

// Exceeded with probability 1/10,000 with nine degrees of freedom, and less often with fewer.
constexpr double kLimit = 33.7;

TEST(Variates, ContinuousOnesFallEvenlyBetweenTheDeciles) {
  const struct {
    Variate variate;
    std::vector<double> deciles;
  } cases[] = {
      {VARIATE(NORMAL),
       {-1.28155, -0.841621, -0.524401, -0.253347, 0, 0.253347, 0.524401, 0.841621, 1.28155}},
      {VARIATE(LOGNORMAL), {0.277606, 0.431011, 0.59191, 0.776198, 1, 1.28833, 1.68945, 2.32013, 3.60222}},
      {VARIATE(CAUCHY), {-3.07768, -1.37638, -0.726543, -0.32492, 0, 0.32492, 0.726543, 1.37638, 3.07768}},
      {VARIATE(EXPONENTIAL),
       {0.105361, 0.223144, 0.356675, 0.510826, 0.693147, 0.916291, 1.20397, 1.60944, 2.30259}},
      {VARIATE(UNIFORM), {0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9}},
      {VARIATE(WEIBULL, 0.7, 2),
       {0.0803259, 0.234658, 0.458585, 0.766084, 1.18478, 1.76519, 2.60733, 3.94711, 6.58387}},
      {VARIATE(WEIBULL, 3, 1),
       {0.472309, 0.606543, 0.709182, 0.799388, 0.884997, 0.97128, 1.06383, 1.1719, 1.3205}},
      {VARIATE(TRIANGLE, 0),
       {0.0513167, 0.105573, 0.16334, 0.225403, 0.292893, 0.367544, 0.452277, 0.552786, 0.683772}},
      {VARIATE(TRIANGLE, 0.3),
       {0.173205, 0.244949, 0.3, 0.351926, 0.408392, 0.47085, 0.541742, 0.625834, 0.735425}},
      {VARIATE(TRIANGLE, 1),
       {0.316228, 0.447214, 0.547723, 0.632456, 0.707107, 0.774597, 0.83666, 0.894427, 0.948683}},
      {VARIATE(GAMMA, 0.05),
       {5.84463e-21, 6.12854e-15, 2.0379e-11, 6.42624e-09, 5.57388e-07, 2.13693e-05, 0.000466564, 0.006782,
        0.0763171}},
      {VARIATE(GAMMA, 0.5),
       {0.00789539, 0.0320924, 0.0742359, 0.137498, 0.227468, 0.354163, 0.537097, 0.821187, 1.35277}},
      {VARIATE(GAMMA, 1),
       {0.105361, 0.223144, 0.356675, 0.510826, 0.693147, 0.916291, 1.20397, 1.60944, 2.30259}},
      {VARIATE(GAMMA, 1.01),
       {0.108378, 0.228108, 0.363307, 0.519003, 0.702831, 0.927511, 1.21684, 1.62421, 2.31991}},
      {VARIATE(GAMMA, 2.5),
       {0.805154, 1.17127, 1.49995, 1.82775, 2.17573, 2.56593, 3.03221, 3.64464, 4.61818}},
      {VARIATE(GAMMA, 1e+06),
       {998718.66, 999158.28, 999475.36, 999746.34, 999999.67, 1000253, 1000524.2, 1000841.5, 1001281.8}},
      {VARIATE(ERLANG, 3), {1.10207, 1.53504, 1.91378, 2.28508, 2.67406, 3.10538, 3.61557, 4.27903, 5.32232}},
      {VARIATE(CHISQUARE, 0.3),
       {2.71457e-07, 2.75787e-05, 0.000411706, 0.0028052, 0.0124696, 0.0425976, 0.123216, 0.326574,
        0.889597}},
      {VARIATE(CHISQUARE, 2),
       {0.210721, 0.446287, 0.71335, 1.02165, 1.38629, 1.83258, 2.40795, 3.21888, 4.60517}},
      {VARIATE(CHISQUARE, 7),
       {2.83311, 3.82232, 4.67133, 5.49323, 6.34581, 7.28321, 8.38343, 9.80325, 12.017}},
      {VARIATE(T, 0.1), {-1604425.7, -1566.82, -27.1701, -1.51298, 0, 1.51298, 27.1701, 1566.82, 1604425.7}},
      {VARIATE(T, 5), {-1.47588, -0.919544, -0.55943, -0.267181, 0, 0.267181, 0.55943, 0.919544, 1.47588}},
      {VARIATE(BETA, 0.5, 0.5),
       {0.0244717, 0.0954915, 0.206107, 0.345492, 0.5, 0.654508, 0.793893, 0.904508, 0.975528}},
      {VARIATE(BETA, 0.2, 0.9),
       {1.16692e-05, 0.000373405, 0.00283496, 0.0119374, 0.0363549, 0.0900433, 0.192807, 0.369284, 0.643197}},
      {VARIATE(BETA, 2, 1),
       {0.316228, 0.447214, 0.547723, 0.632456, 0.707107, 0.774597, 0.83666, 0.894427, 0.948683}},
      {VARIATE(BETA, 1, 0.3),
       {0.296158, 0.524701, 0.695449, 0.817819, 0.900787, 0.952844, 0.981925, 0.995322, 0.999536}},
      {VARIATE(BETA, 2, 3),
       {0.142559, 0.212317, 0.272384, 0.329167, 0.385728, 0.4445, 0.508405, 0.582454, 0.679539}},
      {VARIATE(BETA, 30, 4),
       {0.80864, 0.839194, 0.859531, 0.875726, 0.889851, 0.902982, 0.915923, 0.929618, 0.946072}},
      {VARIATE(BETA, 0.5, 3),
       {0.0028553, 0.0115545, 0.0265223, 0.04856, 0.0790328, 0.120273, 0.176538, 0.256772, 0.386249}},
      {VARIATE(BETA, 3, 0.5),
       {0.613751, 0.743228, 0.823462, 0.879727, 0.920967, 0.95144, 0.973478, 0.988446, 0.997145}},
      {VARIATE(BETA, 0.025, 1.5),
       {5.4608e-41, 6.00421e-29, 6.63906e-22, 6.6017e-17, 4.96657e-13, 7.29972e-10, 3.47679e-07, 7.2589e-05,
        0.00810355}},
      {VARIATE(BETA, 0.01, 8),
       {7.53706e-102, 9.55436e-72, 3.88443e-54, 1.21116e-41, 5.94569e-32, 4.9241e-24, 2.43785e-17,
        1.53533e-11, 2.00198e-06}},
      {VARIATE(F, 5, 0.05),
       {2.37519, 266.838, 55714.1, 2.65361e+07, 3.9002e+10, 2.93418e+14, 2.91768e+19, 3.22617e+26,
        3.54721e+38}},
      {VARIATE(F, 0.3, 7),
       {1.02557e-06, 0.000104193, 0.00155548, 0.0106004, 0.0471569, 0.161478, 0.470079, 1.26622, 3.6087}},
      {VARIATE(F, 2, 2), {0.111111, 0.25, 0.428571, 0.666667, 1, 1.5, 2.33333, 4, 9}},
      {VARIATE(F, 4, 9),
       {0.254086, 0.406125, 0.556429, 0.71905, 0.905804, 1.13317, 1.43122, 1.86995, 2.69268}},
  };
  for (const auto& [variate, deciles] : cases) {
    const double chiSquare = ChiSquare(variate.draw, deciles, {0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9});
    EXPECT_LT(chiSquare, kLimit) << variate.text;
  }
}

TEST(Variates, DiscreteOnesHaveTheirProbabilities) {
  const struct {
    Variate variate;
    std::vector<std::pair<double, double>> distribution;  // cumulative probabilities of counts
  } cases[] = {
      {VARIATE(BERNOULLI, 0.3), {{0, 0.7}}},
      {VARIATE(BINOMIAL, 10, 0.3),
       {{1, 0.149308346}, {2, 0.382782786}, {3, 0.649610718}, {4, 0.849731667}, {5, 0.952651013}}},
      {VARIATE(BINOMIAL, 10, 0.8), {{6, 0.120873882}, {7, 0.322200474}, {8, 0.624190362}, {9, 0.892625818}}},
      {VARIATE(BINOMIAL, 300, 0.5),
       {{139, 0.112642784},
        {143, 0.226487857},
        {145, 0.301702859},
        {148, 0.431263546},
        {150, 0.523013757},
        {152, 0.613556728},
        {155, 0.737279002},
        {157, 0.806745086},
        {161, 0.907941714}}},
      {VARIATE(BINOMIAL, 1000, 0.004),
       {{2, 0.237516226},
        {3, 0.433078538},
        {4, 0.628837197},
        {5, 0.785444124},
        {6, 0.889743918},
        {7, 0.949224122}}},
      {VARIATE(BINOMIAL, 1000, 0.996),
       {{993, 0.110256082},
        {994, 0.214555876},
        {995, 0.371162803},
        {996, 0.566921462},
        {997, 0.762483774},
        {998, 0.908861576}}},
      {VARIATE(BINOMIAL, 301, 0.5),
       {{139, 0.102388455},
        {143, 0.209848629},
        {146, 0.322359007},
        {148, 0.408829812},
        {150, 0.5},
        {153, 0.635266358},
        {155, 0.71782434},
        {158, 0.821794301},
        {162, 0.916719221}}},
      {VARIATE(BINOMIAL, 100000, 0.2),
       {{19838, 0.1008418},
        {19894, 0.202126198},
        {19934, 0.302290896},
        {19968, 0.401669033},
        {20000, 0.501576954},
        {20032, 0.601385548},
        {20066, 0.700461626},
        {20106, 0.800093828},
        {20162, 0.900547113}}},
      {VARIATE(POISSON, 85),
       {{73, 0.106134571},
        {77, 0.207968813},
        {80, 0.312741797},
        {83, 0.435378173},
        {85, 0.521625082},
        {87, 0.606867193},
        {90, 0.724598994},
        {93, 0.821723831},
        {97, 0.912421039}}},
      {VARIATE(POISSON, 1e+06),
       {{998718, 0.10000905},
        {999158, 0.200033943},
        {999476, 0.300313176},
        {999747, 0.400327307},
        {1000000, 0.500199471},
        {1000253, 0.600059069},
        {1000524, 0.70003459},
        {1000842, 0.80024593},
        {1001282, 0.900166348}}},
      {VARIATE(HYPERGEOMETRIC, 10000000000, 4000000000, 3000000000),
       {{1.19997123e+09, 0.10000986},
        {1.19998111e+09, 0.200060485},
        {1.19998823e+09, 0.300050527},
        {1.19999431e+09, 0.399967791},
        {1.2e+09, 0.500008885},
        {1.20000569e+09, 0.600049417},
        {1.20001177e+09, 0.699964962},
        {1.20001889e+09, 0.799951987},
        {1.20002877e+09, 0.899997957}}},
      {VARIATE(GEOMETRIC, 0.5), {{1, 0.5}, {2, 0.75}, {3, 0.875}, {4, 0.9375}}},
      {VARIATE(GEOMETRIC, 0.02),
       {{6, 0.114157619},
        {12, 0.215283276},
        {18, 0.304864669},
        {26, 0.408604565},
        {35, 0.506925379},
        {46, 0.605179693},
        {60, 0.702446857},
        {80, 0.80135115},
        {114, 0.90005234}}},
      {VARIATE(GEOMETRIC, 0.0005),
       {{211, 0.100149269},
        {447, 0.200329806},
        {714, 0.300289975},
        {1022, 0.400181274},
        {1386, 0.500013063},
        {1833, 0.600175349},
        {2408, 0.700098473},
        {3219, 0.800092898},
        {4605, 0.90004906}}},
      {VARIATE(HYPERGEOMETRIC, 50, 20, 10),
       {{2, 0.139038657}, {3, 0.364968287}, {4, 0.64502689}, {5, 0.860111897}, {6, 0.963518151}}},
      {VARIATE(HYPERGEOMETRIC, 50, 45, 30), {{26, 0.325948196}, {27, 0.690029074}, {28, 0.924081066}}},
      {VARIATE(HYPERGEOMETRIC, 1000000000, 3, 500000000), {{0, 0.125}, {1, 0.5}, {2, 0.875}}},
      {VARIATE(HYPERGEOMETRIC, 1000000000, 999999996, 900000000), {{899999996, 0.6561}, {899999997, 0.9477}}},
      {VARIATE(HYPERGEOMETRIC, 10000000000000, 2000000, 15000000),
       {{1, 0.199148273}, {2, 0.423190081}, {3, 0.647231889}, {4, 0.815263245}, {5, 0.916082058}}},
      {VARIATE(POISSON, 0.25), {{0, 0.778800783}, {1, 0.973500979}}},
      {VARIATE(POISSON, 3),
       {{1, 0.199148273}, {2, 0.423190081}, {3, 0.647231889}, {4, 0.815263245}, {5, 0.916082058}}},
      {VARIATE(POISSON, 3.5),
       {{1, 0.135888225},
        {2, 0.320847199},
        {3, 0.536632668},
        {4, 0.725444953},
        {5, 0.857613553},
        {6, 0.934711903}}},
      {VARIATE(POISSON, 10.25),
       {{6, 0.115149146},
        {8, 0.305384383},
        {9, 0.427068337},
        {10, 0.551794391},
        {11, 0.668016396},
        {12, 0.767289358},
        {13, 0.84556227},
        {14, 0.902869224}}},
      {VARIATE(POISSON, 84.9),
       {{73, 0.106007107},
        {77, 0.212772681},
        {80, 0.321513981},
        {82, 0.403804753},
        {85, 0.533127069},
        {87, 0.617444064},
        {90, 0.732100083},
        {93, 0.825373901},
        {97, 0.912014609}}},
      {VARIATE(NEGBINOMIAL, 0.3, 2.5),
       {{1, 0.135561333},
        {2, 0.241237554},
        {3, 0.352197586},
        {4, 0.458996617},
        {5, 0.556183735},
        {6, 0.641222463},
        {7, 0.713505382},
        {9, 0.822660119},
        {12, 0.918326595}}},
      {VARIATE(NEGBINOMIAL, 0.9, 0.2), {{0, 0.979148362}}},
      {VARIATE(NEGBINOMIAL, 0.1, 30),
       {{206, 0.102943482},
        {226, 0.205443993},
        {241, 0.306270808},
        {254, 0.404148651},
        {267, 0.50509996},
        {280, 0.602739076},
        {295, 0.704484455},
        {313, 0.804594458},
        {338, 0.90060557}}},
  };
  for (const auto& [variate, distribution] : cases) {
    std::vector<double> cuts;
    std::vector<double> upTo;
    for (const auto& [count, probability] : distribution) {
      cuts.push_back(count);
      upTo.push_back(probability);
    }
    EXPECT_LT(ChiSquare(variate.draw, cuts, upTo), kLimit) << variate.text;
  }
}

TEST(Variates, HandleExtremeParameters) {
  const double nan = std::nan("");
  const double infinity = std::numeric_limits<double>::infinity();
  const double largest = std::numeric_limits<double>::max();
  const std::int64_t most = std::numeric_limits<std::int64_t>::max();
  const double none[] = {0, 0, nan};
  const struct {
    Variate variate;
    double least, greatest;  // both NaN: missing
  } cases[] = {
      {VARIATE(BERNOULLI, 0), 0, 0},
      {VARIATE(BERNOULLI, 1), 1, 1},
      {VARIATE(BERNOULLI, 1.5), nan, nan},
      {VARIATE(BETA, 0, 1), nan, nan},
      {VARIATE(BETA, -1, 2), nan, nan},
      {VARIATE(BETA, nan, 2), nan, nan},
      {VARIATE(BETA, 1e-30, 0.5), 0, 1e-9},
      {VARIATE(BETA, 0.5, 1e-30), 1, 1},
      {VARIATE(BETA, 1e-30, 5), 0, 1e-9},
      {VARIATE(BETA, 1e12, 1e12), 0.499, 0.501},
      {VARIATE(BINOMIAL, 0, 0), 0, 0},
      {VARIATE(BINOMIAL, 10, 0), 0, 0},
      {VARIATE(BINOMIAL, 10, 1), 10, 10},
      {VARIATE(BINOMIAL, -1, 0.5), nan, nan},
      {VARIATE(BINOMIAL, 10, nan), nan, nan},
      {VARIATE(BINOMIAL, most, 0.5), 4.6e18, 4.7e18},
      {VARIATE(BINOMIAL, most, 1e-300), 0, 0},
      {VARIATE(CHISQUARE, 0), nan, nan},
      {VARIATE(CHISQUARE, nan), nan, nan},
      {VARIATE(ERLANG, 0), 0, 0},
      {VARIATE(ERLANG, -3), 0, 0},
      {VARIATE(F, 1, 0), nan, nan},
      {VARIATE(F, 1, 1e-9), 1, largest},
      {VARIATE(GAMMA, -0.5), nan, nan},
      {VARIATE(GAMMA, 1e-300), 0, 1e-9},
      {VARIATE(GAMMA, 1e300), 0.9e300, 1.1e300},
      {VARIATE(GEOMETRIC, 1), 1, 1},
      {VARIATE(GEOMETRIC, 0), nan, nan},
      {VARIATE(GEOMETRIC, 1e-300), 1e290, infinity},
      {VARIATE(HYPERGEOMETRIC, 0, 0, 0), nan, nan},
      {VARIATE(HYPERGEOMETRIC, 10, 5, 11), nan, nan},
      {VARIATE(HYPERGEOMETRIC, 10, 10, 7), 7, 7},
      {VARIATE(HYPERGEOMETRIC, 10, 0, 7), 0, 0},
      {VARIATE(HYPERGEOMETRIC, 10, 5, -1), 0, 0},
      {VARIATE(HYPERGEOMETRIC, most, most, most), 9.2e18, 9.3e18},
      {VARIATE(HYPERGEOMETRIC, most, most / 2, most / 2), 2.3e18, 2.4e18},
      {VARIATE(NEGBINOMIAL, 1, 5), 0, 0},
      {VARIATE(NEGBINOMIAL, 0, 5), nan, nan},
      {VARIATE(POISSON, 0), 0, 0},
      {VARIATE(POISSON, -1), nan, nan},
      {VARIATE(POISSON, nan), nan, nan},
      {VARIATE(POISSON, 1e300), 0.9e300, 1.1e300},
      {VARIATE(TABLE, 0, nullptr), 1, 1},
      {VARIATE(TABLE, 3, none), 4, 4},
      {VARIATE(T, 0.05), nan, nan},
      {VARIATE(TRIANGLE, -0.1), nan, nan},
      {VARIATE(WEIBULL, 0, 1), nan, nan},
      {VARIATE(WEIBULL, infinity, 3), 3, 3},
  };
  MRStruct random = Start("MT64", 3);
  for (const auto& [variate, least, greatest] : cases) {
    for (int i = 0; i < 100; ++i) {
      const double x = variate.draw(&random);
      if (IsMissing(least)) {
        ASSERT_EQ(std::bit_cast<std::uint64_t>(x), kMissingBits) << variate.text;
      } else {
        ASSERT_TRUE(x >= least && x <= greatest) << variate.text << ": " << x;
      }
    }
  }
}

// Texts and keys derived from counts would distinguish a negative zero.
TEST(Variates, CountsHaveNoNegativeZero) {
  MRStruct random = Start("MTHYBRID", 1);
  int zeros = 0;
  for (int i = 0; i < 10'000; ++i) {
    const double count = GetOneVariateBINOMIAL(&random, 1000, 0.0051);
    ASSERT_FALSE(std::signbit(count));
    zeros += count == 0;
  }
  EXPECT_GT(zeros, 0);
}

// Buffers must contain the same numbers as single calls would return, and nothing is drawn without a buffer.
TEST(Variates, FillBuffersAsSingleCallsWould) {
  for (const char* engine : {"MTHYBRID", "RANUNI", "XOR128"}) {
    MRStruct single = Start(engine, 8);
    MRStruct filled = single;
    std::vector<double> buffer(5);
    const auto expect = [&](auto draw, auto fill) {
      for (const std::int64_t count : {0, 5}) {
        filled.fillBuffer = buffer.data();
        filled.fillCount = count;
        ASSERT_EQ(fill(&filled), count == 0);
      }
      for (const double value : buffer) ASSERT_EQ(value, draw(&single));
      filled.fillBuffer = nullptr;
      ASSERT_EQ(fill(&filled), 1);
    };
    expect(GetOneVariateUNIFORM, FillTheBufferUNIFORM);
    expect(GetOneVariateNORMAL, FillTheBufferNORMAL);
    expect(single.getOneVariate->LOGNORMAL, single.fillTheBuffer->LOGNORMAL);
    expect([=](MRStruct* random) { return GetOneVariatePOISSON(random, 10.25); },
           [](MRStruct* random) { return FillTheBufferPOISSON(random, 10.25); });
  }
}

TEST(Variates, KeepTheirSlotNumbers) {
  const auto* slots = reinterpret_cast<double (*const*)(ZrandStream*)>(&kGetOneVariate);
  EXPECT_EQ(sizeof kGetOneVariate, 20 * sizeof *slots);
  EXPECT_EQ(slots[3], &GetOneVariateCAUCHY);
  EXPECT_EQ(slots[13], &GetOneVariateNORMAL);
  EXPECT_EQ(slots[18], &GetOneVariateUNIFORM);
}

}  // namespace
}  // namespace zolt
