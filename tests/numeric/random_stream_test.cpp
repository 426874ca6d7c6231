#include "numeric/random/stream.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <thread>
#include <vector>

#include "numeric/random/variates.h"

namespace zolt {
namespace {

MRStruct Start(double seed, const char* engine = nullptr) {
  MRStruct random{};
  random.methodName = engine;
  random.seedDouble = seed;
  EXPECT_EQ(zmrsrnd(&random), 0);
  return random;
}

std::vector<double> Take(MRStruct& random, int count) {
  std::vector<double> values;
  for (int i = 0; i < count; ++i) values.push_back(GetOneVariateNORMAL(&random));
  return values;
}

TEST(RandomStreams, IgnoreUnsupportedOptionsWithAWarning) {
  const double infinity = std::numeric_limits<double>::infinity();
  const struct {
    const char* engine;
    double seedDouble, keyDouble;
    std::uint64_t seed, key;
    Status status;
    std::uint64_t seedUsed, keyUsed;  // 0: any seed
  } cases[] = {
      {nullptr, 7, 0, 0, 0, {}, 7, 0},
      {nullptr, 7.5, 0, 0, 0, {}, 3758096382, 0},
      {nullptr, 0, 0, 9, 1024, {}, 9, 1024},
      {nullptr, -5, 0, 0, 0, {}, 0, 0},
      {nullptr, infinity, 0, 0, 0, {}, 0, 0},
      {nullptr, 3, 12, 0, 0, {}, 3, 12},
      {nullptr, 3, 2.5, 0, 0, QJRNG_E_RNG_810, 3, 0},
      {nullptr, 3, -1, 0, 0, QJRNG_E_RNG_810, 3, 0},
      {nullptr, 3, infinity, 0, 0, QJRNG_E_RNG_810, 3, 0},
      {"mt64", 0x1p64, 0x1p64, 0, 0, QJRNG_E_RNG_810, 1, 0},
      {"mt64", 3, 0x1p63, 0, 0, {}, 3, 1ull << 63},
      {"xor64", 3, 0, 0, 4, QJRNG_E_RNG_80F, 3, 4},
      {"subkey32", 3, 0, 0, 2048, QJRNG_E_RNG_810, 3, 2048},
      {"no such engine", 3, 0, 0, 0, QJRNG_E_RNG_80B, 3, 0},
  };
  for (const auto& given : cases) {
    MRStruct random{};
    random.methodName = given.engine;
    random.seedDouble = given.seedDouble;
    random.keyDouble = given.keyDouble;
    random.seed = given.seed;
    random.key = given.key;
    EXPECT_EQ(zmrsrnd(&random), 0);
    const std::ptrdiff_t place = &given - cases;
    EXPECT_TRUE(random.ready) << place;
    EXPECT_EQ(random.status, given.status) << place;
    EXPECT_NE(random.seedUsed, 0u) << place;
    EXPECT_TRUE(given.seedUsed == 0 || random.seedUsed == given.seedUsed) << place;
    EXPECT_EQ(random.key, given.keyUsed) << place;
    EXPECT_GT(GetOneVariateUNIFORM(&random), 0) << place;
  }
  EXPECT_EQ(zmrsrnd(nullptr), 1);
}

TEST(RandomStreams, RepeatFromTheirSeed) {
  MRStruct random = Start(11);
  const std::vector<double> first = Take(random, 5);  // leaves the second number of a pair pending
  zrand_rewind(&random);
  EXPECT_EQ(Take(random, 5), first);
  zrand_seed(11, &random);
  EXPECT_EQ(Take(random, 5), first);
  zmrsReset32(12, &random);
  EXPECT_NE(Take(random, 5), first);
  zmrsReset32(11, &random);
  EXPECT_EQ(Take(random, 5), first);

  // The lower half alone would be an invalid seed.
  zmrsReset32(1ull << 32, &random);
  const std::vector<double> folded = Take(random, 5);
  zmrsReset32(1ull << 32, &random);
  EXPECT_EQ(Take(random, 5), folded);
}

TEST(RandomStreams, CanBeCopied) {
  MRStruct original = Start(11, "fry4x64");
  Take(original, 3);
  MRStruct copy = original;
  const std::vector<double> next = Take(original, 9);
  original = Start(5);
  EXPECT_EQ(Take(copy, 9), next);
  EXPECT_EQ(zrand_rewind(&copy), 0u);
  EXPECT_STREQ(copy.descriptor->name, "FRY4X64");
}

TEST(RandomStreams, CloneToOtherKeys) {
  MRStruct source = Start(11);
  const std::vector<double> first = Take(source, 5);
  MRStruct one{}, two{};
  double buffer[3] = {};
  source.fillBuffer = buffer;
  EXPECT_EQ(zrand_clone(&one, 1, &source), 0u);
  EXPECT_EQ(zrand_clone(&two, 2, &source), 0u);
  EXPECT_EQ(one.fillBuffer, nullptr);
  const std::vector<double> ofOne = Take(one, 5);
  EXPECT_NE(ofOne, first);
  EXPECT_NE(ofOne, Take(two, 5));
  EXPECT_EQ(zrand_clone(&two, 1, &one), 0u);
  EXPECT_EQ(Take(two, 5), ofOne);

  zmrsCloneState32(&source, &two);
  EXPECT_EQ(GetOneVariateEXPONENTIAL(&source), GetOneVariateEXPONENTIAL(&two));
}

TEST(RandomStreams, UseFastDoublesIfAvailable) {
  MRStruct random = Start(5489, "mt32");
  zrand_crude(&random);
  EXPECT_EQ(GetOneVariateUNIFORM(&random), 3499211612 * std::nextafter(0x1p-32, 0));
  zrand_seed(5489, &random);
  EXPECT_EQ(GetOneVariateUNIFORM(&random), 3499211612 * std::nextafter(0x1p-32, 0));
  random = Start(1, "mt64");
  zrand_crude(&random);
  EXPECT_EQ(random.uniform, random.descriptor->double_default);
}

// The output of a stream depends on its seed, key and number, not on other threads.
TEST(RandomStreams, AreIndependentOfTheNumberOfThreads) {
  constexpr int streams = 16;
  const auto drawAll = [](int threads) {
    std::vector<std::vector<double>> values(streams);
    std::vector<std::thread> pool;
    for (int first = 0; first < threads; ++first) {
      pool.emplace_back([&values, first, threads] {
        for (int i = first; i < streams; i += threads) {
          MRStruct random{};
          random.seed = 99;
          random.thread = i;
          zmrsrnd(&random);
          values[i] = Take(random, 1000);
        }
      });
    }
    for (std::thread& first : pool) first.join();
    return values;
  };
  const auto alone = drawAll(1);
  EXPECT_EQ(drawAll(3), alone);
  EXPECT_EQ(drawAll(8), alone);
  EXPECT_NE(alone[0], alone[1]);
}

}  // namespace
}  // namespace zolt
