#include "numeric/random/variates.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <limits>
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

struct Variate {
  const char* text;
  Draw draw;
};
// A distribution with its parameters, as in VARIATE(GAMMA, 2.5).
#define VARIATE(name, ...)                                                                        \
  Variate {                                                                                       \
#name " " #__VA_ARGS__,                                                                       \
        [=](MRStruct * random) { return GetOneVariate##name(random __VA_OPT__(, ) __VA_ARGS__); } \
  }

constexpr int kSample = 100'000;

// How far the sample is from the distribution: chi-square over the bins between the cuts. Cuts and
// probabilities come from R.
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

// Exceeded once in 10,000 times with nine degrees of freedom, more rarely with fewer.
constexpr double kLimit = 33.7;

TEST(Variates, ContinuousOnesFallEvenlyBetweenTheDeciles) {
  const struct {
    Variate variate;
    std::vector<double> deciles;
  } cases[] = {
      {VARIATE(NORMAL),
       {-1.28155157, -0.841621234, -0.524400513, -0.253347103, 0, 0.253347103, 0.524400513, 0.841621234,
        1.28155157}},
      {VARIATE(LOGNORMAL),
       {0.277606242, 0.431011187, 0.591910101, 0.776198414, 1, 1.28833038, 1.68944574, 2.32012539,
        3.60222448}},
      {VARIATE(CAUCHY),
       {-3.07768354, -1.37638192, -0.726542528, -0.324919696, 0, 0.324919696, 0.726542528, 1.37638192,
        3.07768354}},
      {VARIATE(EXPONENTIAL),
       {0.105360516, 0.223143551, 0.356674944, 0.510825624, 0.693147181, 0.916290732, 1.2039728, 1.60943791,
        2.30258509}},
      {VARIATE(UNIFORM), {0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9}},
      {VARIATE(WEIBULL, 0.7, 2),
       {0.0803258906, 0.234658449, 0.458584558, 0.766084495, 1.18478023, 1.76519157, 2.60733406, 3.94710693,
        6.58386594}},
      {VARIATE(WEIBULL, 3, 1),
       {0.472308719, 0.606542793, 0.709181722, 0.799387877, 0.884997045, 0.971279967, 1.06382998, 1.17190231,
        1.32050048}},
      {VARIATE(TRIANGLE, 0),
       {0.0513167019, 0.105572809, 0.163339973, 0.225403331, 0.292893219, 0.367544468, 0.452277442,
        0.552786405, 0.683772234}},
      {VARIATE(TRIANGLE, 0.3),
       {0.173205081, 0.244948974, 0.3, 0.35192593, 0.408392022, 0.470849738, 0.541742431, 0.625834261,
        0.735424869}},
      {VARIATE(TRIANGLE, 1),
       {0.316227766, 0.447213595, 0.547722558, 0.632455532, 0.707106781, 0.774596669, 0.836660027,
        0.894427191, 0.948683298}},
      {VARIATE(GAMMA, 0.05),
       {5.84463206e-21, 6.1285409e-15, 2.03789719e-11, 6.42624095e-09, 5.57387844e-07, 2.13693357e-05,
        0.000466563685, 0.00678199758, 0.0763171139}},
      {VARIATE(GAMMA, 0.5),
       {0.00789538705, 0.0320923773, 0.0742359309, 0.137497949, 0.227468212, 0.35416315, 0.537097085,
        0.821187208, 1.35277173}},
      {VARIATE(GAMMA, 1),
       {0.105360516, 0.223143551, 0.356674944, 0.510825624, 0.693147181, 0.916290732, 1.2039728, 1.60943791,
        2.30258509}},
      {VARIATE(GAMMA, 1.01),
       {0.108377686, 0.228107673, 0.363306867, 0.519003047, 0.702831172, 0.927510741, 1.21684099, 1.62421124,
        2.31991399}},
      {VARIATE(GAMMA, 2.5),
       {0.805153993, 1.17126715, 1.49995407, 1.82774981, 2.1757301, 2.56593354, 3.03221499, 3.64463806,
        4.61817845}},
      {VARIATE(GAMMA, 1e+06),
       {998718.663, 999158.282, 999475.358, 999746.341, 999999.667, 1000253.04, 1000524.16, 1000841.52,
        1001281.77}},
      {VARIATE(ERLANG, 3),
       {1.10206533, 1.5350442, 1.91377579, 2.2850769, 2.67406031, 3.1053786, 3.61556767, 4.27902986,
        5.32232034}},
      {VARIATE(CHISQUARE, 0.3),
       {2.71457193e-07, 2.75786592e-05, 0.000411706197, 0.00280520185, 0.0124696115, 0.0425976081,
        0.123216043, 0.326573586, 0.889597063}},
      {VARIATE(CHISQUARE, 2),
       {0.210721031, 0.446287103, 0.713349888, 1.02165125, 1.38629436, 1.83258146, 2.40794561, 3.21887582,
        4.60517019}},
      {VARIATE(CHISQUARE, 7),
       {2.83310692, 3.82232191, 4.67133045, 5.49323486, 6.3458112, 7.28320763, 8.38343083, 9.8032499,
        12.0170366}},
      {VARIATE(T, 0.1),
       {-1604425.71, -1566.82196, -27.1701263, -1.51297617, 0, 1.51297617, 27.1701263, 1566.82196,
        1604425.71}},
      {VARIATE(T, 5),
       {-1.47588405, -0.91954378, -0.559429644, -0.267180866, 0, 0.267180866, 0.559429644, 0.91954378,
        1.47588405}},
      {VARIATE(BETA, 0.5, 0.5),
       {0.0244717419, 0.0954915028, 0.206107374, 0.345491503, 0.5, 0.654508497, 0.793892626, 0.904508497,
        0.975528258}},
      {VARIATE(BETA, 0.2, 0.9),
       {1.16692488e-05, 0.000373404705, 0.00283495984, 0.0119373997, 0.0363549386, 0.0900432833, 0.192806784,
        0.369284387, 0.643196908}},
      {VARIATE(BETA, 2, 1),
       {0.316227766, 0.447213595, 0.547722558, 0.632455532, 0.707106781, 0.774596669, 0.836660027,
        0.894427191, 0.948683298}},
      {VARIATE(BETA, 1, 0.3),
       {0.296158239, 0.524701303, 0.695448927, 0.817818544, 0.900787434, 0.952844397, 0.98192531, 0.995321572,
        0.999535841}},
      {VARIATE(BETA, 2, 3),
       {0.142559317, 0.212317128, 0.272383942, 0.329166503, 0.385727568, 0.444500002, 0.508404755,
        0.582453575, 0.679539416}},
      {VARIATE(BETA, 30, 4),
       {0.808640256, 0.839194123, 0.859531182, 0.875726433, 0.889851264, 0.902982232, 0.915923147, 0.92961849,
        0.946071957}},
      {VARIATE(BETA, 0.5, 3),
       {0.00285529508, 0.0115544881, 0.0265222858, 0.0485599835, 0.0790327671, 0.120273101, 0.176538138,
        0.256772347, 0.386248882}},
      {VARIATE(BETA, 3, 0.5),
       {0.613751118, 0.743227653, 0.823461862, 0.879726899, 0.920967233, 0.951440016, 0.973477714,
        0.988445512, 0.997144705}},
      {VARIATE(BETA, 0.025, 1.5),
       {5.46079973e-41, 6.0042128e-29, 6.63905762e-22, 6.60170179e-17, 4.96656842e-13, 7.29972106e-10,
        3.47678571e-07, 7.25890491e-05, 0.00810354824}},
      {VARIATE(BETA, 0.01, 8),
       {7.53706254e-102, 9.55436186e-72, 3.88443261e-54, 1.21115925e-41, 5.94569398e-32, 4.92410333e-24,
        2.43784518e-17, 1.53532676e-11, 2.00197702e-06}},
      {VARIATE(F, 5, 0.05),
       {2.37519226, 266.837931, 55714.1287, 26536101.5, 3.90020076e+10, 2.93418493e+14, 2.91767522e+19,
        3.22617045e+26, 3.54721193e+38}},
      {VARIATE(F, 0.3, 7),
       {1.02556908e-06, 0.000104192786, 0.00155548242, 0.0106004443, 0.0471568755, 0.161477959, 0.470079179,
        1.2662233, 3.60870231}},
      {VARIATE(F, 2, 2), {0.111111111, 0.25, 0.428571429, 0.666666667, 1, 1.5, 2.33333333, 4, 9}},
      {VARIATE(F, 4, 9),
       {0.254086291, 0.406124667, 0.556428719, 0.719049538, 0.905803854, 1.13317204, 1.4312181, 1.86995115,
        2.69268006}},
  };
  for (const auto& [variate, deciles] : cases) {
    const double chiSquare = ChiSquare(variate.draw, deciles, {0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9});
    EXPECT_LT(chiSquare, kLimit) << variate.text;
  }
}

TEST(Variates, DiscreteOnesHaveTheirProbabilities) {
  const struct {
    Variate variate;
    std::vector<std::pair<double, double>> distribution;  // the probability of at most that count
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

TEST(Variates, HoldAtTheEdgesOfTheirParameters) {
  const double nan = std::nan("");
  const double infinity = std::numeric_limits<double>::infinity();
  const double largest = std::numeric_limits<double>::max();
  const std::int64_t most = std::numeric_limits<std::int64_t>::max();
  const double none[] = {0, 0, nan};
  const struct {
    Variate variate;
    double least, greatest;  // both NaN: "."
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

// A buffer holds what single calls would have given, and nothing is drawn without one.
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

TEST(Variates, KeepTheirPlacesInTheSlots) {
  const auto* slots = reinterpret_cast<double (*const*)(ZrandStream*)>(&kGetOneVariate);
  EXPECT_EQ(sizeof kGetOneVariate, 20 * sizeof *slots);
  EXPECT_EQ(slots[3], &GetOneVariateCAUCHY);
  EXPECT_EQ(slots[13], &GetOneVariateNORMAL);
  EXPECT_EQ(slots[18], &GetOneVariateUNIFORM);
}

}  // namespace
}  // namespace zolt
