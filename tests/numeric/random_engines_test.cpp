/*
 * Checks random number engines through their method tables, from seeding and raw outputs to
 * doubles in given intervals and buffers of variates. Driver joins a table with a state of its
 * own: the seed comes first, then thread and key, and then outputs are drawn. Tests of whole
 * streams and of stuck engines instead let zmrsrnd set up an MRStruct from a method name. Scripted
 * replaces the engine by a fixed list of outputs, so that the conversions to doubles can be
 * compared exactly. The remaining tests cover the choice of engines by name, loading of states,
 * seeds and hashes.
 */
#include "numeric/random/engines.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "numeric/random/engine.h"
#include "numeric/random/hash.h"
#include "numeric/random/seeds.h"
#include "numeric/random/variates.h"

namespace zolt {
namespace {

// The list expands from engines.def, where ENGINE(MT64) becomes &kMT64, so a new engine there
// joins the loops over kEngines by itself.
const ZrngEngine* const kEngines[] = {
#define ENGINE(name) &k##name,
#include "numeric/random/engines.def"
#undef ENGINE
};

// An engine with its own state, called through its method table like by other modules.
class Driver {
 public:
  // Seed 0 means that seed_64 isn't called and the state stays all zero, which the Threefry
  // vectors below depend on.
  explicit Driver(const ZrngMethod& chosen, std::uint64_t seed = 0) : method(chosen) {
    if (seed != 0) method.seed_64(state, seed);
  }

  // Returns one output of the native width.
  std::uint64_t Next() { return method.outputBits == 64 ? method.uint64(state) : method.uint32(state); }
  std::vector<std::uint64_t> Take(std::size_t count) {
    std::vector<std::uint64_t> outputs(count);
    for (std::uint64_t& output : outputs) output = Next();
    return outputs;
  }

  // Only a reference is kept, so the table must outlive the driver.
  const ZrngMethod& method;
  // The buffer is large enough for the state of each engine, and aligned for engines that work on
  // 64-bit words.
  alignas(8) std::byte state[kLargestState] = {};
};

TEST(RandomEngines, MatchPublishedOutputs) {
  // The last two rows can be followed by hand: each output is the one before minus the key,
  // starting at the seed. For SUBKEY64, 2^63 - 2^62 = 2^62, then 0, and then the subtraction wraps
  // around to 3 * 2^62.
  const struct {
    TextView name;
    std::uint64_t seed, thread, key;
    std::vector<std::uint64_t> outputs;
  } cases[] = {
      {U"MTHYBRID", 5489, 0, 0, {876359936, 1965004871}},
      {U"MTHYBRID", 8192, 0, 0, {1156523123}},
      {U"MT1998", 5489, 0, 0, {876359936, 1965004871}},
      {U"MT1998", 4357, 0, 0, {3510405877, 4290933890}},
      {U"MT1998", 8192, 0, 0, {1798163877}},
      {U"MT32", 5489, 0, 0, {3499211612, 581869302}},
      {U"MT32", 5489, 0, 1, {2013684548}},
      {U"MT32", 5489, 1, 0, {435602929}},
      {U"MT64", 5489, 0, 0, {14514284786278117030u, 4620546740167642908, 13109570281517897720u}},
      {U"MT64", 5489, 0, 1, {6936987810591046093, 15960607415961747451u}},
      {U"MT64", 5489, 1, 0, {18124725515950229718u}},
      {U"MT64", 5489, 1, 1, {9795378639996031566u, 5349238360044577471}},
      {U"MH3", 1, 0, 0, {0xB456BCFC34C2CB2C, 0x7D6E4AC38B2B1BE2, 0x5AB63AD545355D6A}},
      {U"XOR64", 1, 0, 0, {5180492295206395165, 12380297144915551517u, 13389498078930870103u}},
      {U"XOR128", 1, 0, 0, {8466297048576200614, 15380422491583571055u, 6705337927681050983}},
      {U"XOR1024", 1, 0, 0, {0x552C55D2F301432E, 0x0A7BE18FF3F85A2D, 0x131E8AC278D06F27}},
      {U"XOR4096", 1, 0, 0, {0x690EA46FFA27E202, 0x6FEEF557EFAA5610, 0x0C5D37CAB64CB18F}},
      {U"XORGENS", 1, 0, 0, {0xB85497A9BA510638, 0x68E100A50B479104, 0xD00B063876877E9D}},
      {U"PCG32I", 1, 0, 0, {0xA3FE8633, 0x0E48FB8F, 0x9345BAE3}},
      {U"PCG32I", 1, 0, 5, {0x1839D98B, 0xA0E77A64}},
      {U"PCG64I", 1, 0, 0, {0xBA08BEAB5FB702DF, 0xB8E10368E238E3E6, 0xD2082AAD8EAE2F46}},
      {U"PCG64I", 1, 0, 5, {0xDB909C1A9619CA6F, 0x4F6A1633823A85E7}},
      {U"FRY2X32", 1, 0, 0, {0x826B67FD, 0x6DCDC2BB}},
      {U"FRY2X64", 1, 0, 0, {0xA6091ABD7B1BB83F, 0x30171C4DEF4B4450}},
      {U"FRY4X64", 1, 0, 0, {0x90CF21ADE14CB4E7, 0x669672777274F82B, 0xD51444F7B3BEDFCA, 0xED482234743379D4}},
      {U"RANUNI", 100, 0, 0, {1065703754, 19051541, 2109753667}},
      {U"SUBKEY32", 100, 0, 1, {99, 98, 97}},
      {U"SUBKEY64", 1ull << 63, 0, 1ull << 62, {1ull << 62, 0, 3ull << 62}},
  };
  for (const auto& expected : cases) {
    const EngineChoice choice = ChooseEngine(expected.name);
    ASSERT_TRUE(choice.status.Ok());
    Driver engine(*choice.engine, expected.seed);
    // Thread and key are set even if they are zero. This must not disturb the seeded stream: MT32
    // with seed 5489 still has to start with 3499211612, like std::mt19937.
    engine.method.thread_64(engine.state, expected.thread);
    engine.method.key_64(engine.state, expected.key);
    EXPECT_EQ(engine.Take(expected.outputs.size()), expected.outputs)
        << engine.method.name << " " << expected.seed << " " << expected.thread << " " << expected.key;
  }
}

// Counter and key are zero, as in the first of Random123's test vectors.
TEST(RandomEngines, ThreefryMatchesPublishedVectors) {
  using Outputs = std::vector<std::uint64_t>;
  // One block is taken from each engine, two words or four.
  EXPECT_EQ(Driver(kFRY2X32).Take(2), (Outputs{0x6B200159, 0x99BA4EFE}));
  EXPECT_EQ(Driver(kFRY2X64).Take(2), (Outputs{0xC2B6E3A8C2C69865, 0x6F81ED42F350084D}));
  EXPECT_EQ(Driver(kFRY4X64).Take(4),
            (Outputs{0x09218EBDE6C85537, 0x55941F5266D86105, 0x4BD25E16282434DC, 0xEE29EC846BD2E40B}));
}

TEST(RandomEngines, MersenneTwistersMatchTheStandardLibrary) {
  std::mt19937 narrow(123);
  std::mt19937_64 wide(123);
  Driver mt32(kMT32, 123);
  Driver mt64(kMT64, 123);
  // The generators renew their states after 624 and 312 outputs, so 5000 outputs cross that border
  // at least 8 and 16 times.
  for (int i = 0; i < 5000; ++i) {
    ASSERT_EQ(mt32.Next(), narrow()) << i;
    ASSERT_EQ(mt64.Next(), wide()) << i;
  }
}

TEST(RandomEngines, DescribeThemselves) {
  const struct {
    const ZrngMethod& method;
    // The blob may hold more than the loadable state: MT32 has 624 words of 4 bytes, which make
    // 2496, and 4 bytes besides. RANUNI has a blob of 8 bytes, but none of them can be loaded.
    std::uint64_t flags, stateBytes;
    int outputBits;
    std::uint64_t maxKey, blobSize;
  } cases[] = {{kSUBKEY32, 0x82F, 4, 32, ~0u, 8},
               {kSUBKEY64, 0x1057, 8, 64, ~0ull, 16},
               {kRANUNI, 0x80A, 0, 31, 0, 8},
               {kRDRAND, 0x3801, 0, 0, 0, 0},
               {kMT1998, 0x28AF, 2496, 32, ~0u, 2500},
               {kMTHYBRID, 0x28AF, 2496, 32, ~0u, 2500},
               {kMT32, 0x28AF, 2496, 32, ~0u, 2500},
               {kMT64, 0x1157, 2496, 64, ~0ull, 2504},
               {kMH3, 0x1017, 8, 64, 0, 8},
               {kXOR64, 0x1017, 8, 64, 0, 8},
               {kXOR128, 0x1017, 16, 64, 0, 16},
               {kXOR1024, 0x1017, 128, 64, 0, 136},
               {kXOR4096, 0x1017, 512, 64, 0, 520},
               {kXORGENS, 0x1013, 512, 64, 0, 528},
               {kFRY2X32, 0xAAF, 8, 32, ~0u, 28},
               {kFRY2X64, 0x1557, 16, 64, ~0ull, 56},
               {kFRY4X64, 0x1557, 32, 64, ~0ull, 104},
               {kPCG32I, 0x82F, 4, 32, ~0u >> 1, 8},
               {kPCG64I, 0x1057, 8, 64, ~0ull >> 1, 16}};
  // An engine added to engines.def needs a row here too. Only the numbers are compared, so a
  // duplicate row could hide a gap.
  static_assert(std::size(cases) == std::size(kEngines));
  for (const auto& expected : cases) {
    const ZrngMethod& method = expected.method;
    EXPECT_EQ(method.flags, expected.flags) << method.name;
    EXPECT_EQ(method.stateBytes, expected.stateBytes) << method.name;
    EXPECT_EQ(method.outputBits, expected.outputBits) << method.name;
    EXPECT_EQ(method.maxKey, expected.maxKey) << method.name;
    EXPECT_EQ(method.blob_size(), expected.blobSize) << method.name;
    // The wide name ends at its first zero. Its characters are narrowed one by one, which works
    // for plain ASCII names.
    EXPECT_EQ(std::string(method.name),
              std::string(std::begin(method.name32), std::ranges::find(method.name32, 0)));
  }
}

// Blanks around a name and its case don't matter, and a blank name selects the default without an
// error. An unknown name yields an error together with the default engine, so the pointer can be
// used in either case.
TEST(RandomEngines, AreChosenByName) {
  const struct {
    TextView name;
    const ZrngMethod* engine;
    Status status;
  } cases[] = {
      {U"", &kMTHYBRID, {}},
      {U"   ", &kMTHYBRID, {}},
      {U"  mt64 ", &kMT64, {}},
      {U"mt", &kMT64, {}},
      {U"Mt2002", &kMT32, {}},
      {U"Pcg", &kPCG64I, {}},
      {U"tf", &kFRY4X64, {}},
      {U"tf2", &kFRY2X64, {}},
      {U"THREEFRY2X32", &kFRY2X32, {}},
      {U"xorgens", &kXORGENS, {}},
      {U"ranuni", &kRANUNI, {}},
      {U"trng", &kMTHYBRID, QJRNG_E_RNG_80C},
      {U"MT6", &kMTHYBRID, QJRNG_E_RNG_80B},
      {U"MTHYBRIDMTHYBRID", &kMTHYBRID, QJRNG_E_RNG_80B},
  };
  for (const auto& expected : cases) {
    const EngineChoice choice = ChooseEngine(expected.name, false);
    EXPECT_EQ(choice.engine, expected.engine) << choice.engine->name;
    EXPECT_EQ(choice.status, expected.status) << choice.engine->name;
  }
  // With true as second argument the hardware engine can be chosen. With false, the name trng
  // above leads to an error of its own.
  EXPECT_EQ(ChooseEngine(U"Hardware", true).engine, &kRDRAND);

  ZrngMethod method;
  // The length 6 ends the name after two blanks and MT64, so the other words aren't seen.
  EXPECT_EQ(zrngmeth("  MT64 and more", 6, &method, 0), 0);
  EXPECT_STREQ(method.name, "MT64");
  // A length of -1 stands for a name that ends with a zero.
  EXPECT_EQ(zrngmeth(U"pcg32i", -1, &method, kWideMethodName), 0);
  EXPECT_STREQ(method.name, "PCG32I");
  // Without a place for the method, the call only tells whether the name is known.
  EXPECT_EQ(zrngmeth("PCG", -1, nullptr, 0), 0);
}

// An engine that returns a given sequence.
struct Scripted : EngineTraits<std::uint64_t> {
  // This must be set before the first output is drawn. The list belongs to the test, and its end
  // isn't checked here.
  const std::uint64_t* next;
  std::uint64_t Next() { return *next++; }
  // Each call uses up a whole entry, even though only its lower half is returned.
  std::uint32_t Next32() { return static_cast<std::uint32_t>(*next++); }
};

TEST(RandomEngines, OutputsBecomeDoublesInTheirIntervals) {
  using Output = EngineOutput<Scripted>;
  constexpr std::uint64_t top32 = 0xFFFFFFFF;
  // Doubles just below 2^64 are 2048 apart, so the last 1024 outputs would round to 2^64 and give
  // 1. The forms that exclude 1 use their low ten bits instead: the output ending in FC05 becomes
  // 5 / 1024, the largest one 1023 / 1024.
  constexpr std::uint64_t top64 = ~0ull;
  // Forms with 53 bits drop the lowest 11, so this is the smallest output that isn't zero for
  // them. One less, 2047, must be rejected where zero is excluded.
  constexpr std::uint64_t unit53 = 1 << 11;
  constexpr double below1 = 1 - 0x1p-53;
  const struct {
    double (*form)(void*);
    // Some forms need several outputs. The infinite one moves on by 64 binary places for each
    // zero: after one zero, 1ull << 63 means 2^-65. After 16 zeros it gives up and returns 0.
    std::vector<std::uint64_t> outputs;
    double value;
  } cases[] = {
      {Output::zrng_double_32_reject_zero, {0, 0, 3}, 3 * 0x1p-32},
      {Output::zrng_double_32_open_open, {0}, 0x1p-33},
      {Output::zrng_double_32_open_open, {top32}, 1 - 0x1p-33},
      {Output::zrng_double_32_open_closed, {0}, 0x1p-32},
      {Output::zrng_double_32_open_closed, {top32}, 1},
      {Output::zrng_double_32_closed_open, {0}, 0},
      {Output::zrng_double_32_closed_open, {top32}, 1 - 0x1p-32},
      {Output::zrng_double_32_closed_closed, {0}, 0},
      {Output::zrng_double_32_closed_closed, {5}, 6 * 0x1p-32},
      {Output::zrng_double_32_closed_closed, {top32}, 1},
      {Output::zrng_double_53_reject_zero, {unit53 - 1, unit53}, 0x1p-53},
      {Output::zrng_double_53_open_open, {0}, 0x1p-53},
      {Output::zrng_double_53_open_open, {top64}, below1},
      {Output::zrng_double_53_open_closed, {0}, 0x1p-53},
      {Output::zrng_double_53_open_closed, {top64}, 1},
      {Output::zrng_double_53_closed_open, {0}, 0},
      {Output::zrng_double_53_closed_closed, {unit53}, 0x1p-52},
      {Output::zrng_double_53_closed_closed, {top64}, 1},
      {Output::zrng_double_64_reject_zero_one, {0, top64, 1}, 0x1p-64},
      {Output::zrng_double_64_open_open, {0}, 0x1p-64},
      {Output::zrng_double_64_open_open, {top64}, 1 - 0x1p-10},
      {Output::zrng_double_64_open_open, {0xFFFFFFFFFFFFFBFF}, below1},
      {Output::zrng_double_64_open_closed, {0}, 0x1p-64},
      {Output::zrng_double_64_open_closed, {top64}, 1},
      {Output::zrng_double_64_closed_open, {0xFFFFFFFFFFFFFC00}, 0},
      {Output::zrng_double_64_closed_open, {0xFFFFFFFFFFFFFC05}, 5 * 0x1p-10},
      {Output::zrng_double_64_closed_open, {0xFFFFFFFFFFFFFBFF}, below1},
      {Output::zrng_double_64_closed_closed, {0}, 0},
      {Output::zrng_double_64_closed_closed, {top64}, 1},
      {Output::zrng_double_infinite, {top64}, 1},
      {Output::zrng_double_infinite, {1, 0}, 0x1p-64},
      {Output::zrng_double_infinite, {0, 1ull << 63}, 0x1p-65},
      {Output::zrng_double_infinite, std::vector<std::uint64_t>(16, 0), 0},
  };
  for (const auto& expected : cases) {
    Scripted engine;
    engine.next = expected.outputs.data();
    // The expected values are exact binary fractions, so they are compared without a tolerance.
    EXPECT_EQ(expected.form(&engine), expected.value) << &expected - cases;
    // The form must have used exactly the listed outputs, which shows that it rejects what it
    // should and draws nothing in vain.
    EXPECT_EQ(engine.next, expected.outputs.data() + expected.outputs.size()) << &expected - cases;
  }
}

// Halfway cases and their neighbours, for which adding rounded halves would be wrong.
TEST(RandomEngines, WideOutputsRoundToTheNearestDouble) {
  std::mt19937_64 random(1);
  for (int i = 0; i < 100'000; ++i) {
    // The shift yields numbers of very different lengths, down to a single bit.
    std::uint64_t u = random() >> (i % 64);
    // If the top bit is set, doubles are 2048 apart. Low bits of 1023, 1024 and 1025 then lie just
    // below, on and just above the middle between two of them.
    if (i % 2 == 0) u = (u & ~0x7FFull) + 0x3FF + i % 3;
    ASSERT_EQ(EngineOutput<Scripted>::Nearest(u), static_cast<double>(u)) << u;
  }
}

TEST(RandomEngines, StatesLoadFromAnyNumberOfBytes) {
  const std::uint64_t given[] = {11, 22, 33, 44};
  // The result tells what became of the bytes: 0 if none were loaded, 1 if the rest was kept, 2 if
  // there were more than enough, 3 if they were repeated, 4 if the rest was mixed from them, and
  // -1 if the engine refuses them.
  const auto load = [&given](const ZrngMethod& method, int length, std::uint64_t mode, int result) {
    Driver engine(method, 7);
    EXPECT_EQ(engine.method.state(engine.state, given, length, mode), result);
    std::array<std::uint64_t, 16> words;
    // The first 128 bytes are copied for each engine, however small its state is. What lies behind
    // a small state comes from the same larger buffer.
    std::memcpy(words.data(), engine.state, sizeof words);
    return words;
  };
  const auto seeded = load(kXOR1024, 0, 0, 0);

  auto words = load(kXOR1024, 16, 0, 4);
  EXPECT_EQ(words[1], 22u);
  // 16 bytes fill two words, and each later word is mixed from the one two places before it.
  for (int i = 2; i < 16; ++i) EXPECT_EQ(words[i], fmix64(words[i - 2])) << i;
  words = load(kXOR1024, 20, kRepeatBytes, 3);
  // The 20 bytes end in the middle of the third word. Repeating them puts the low half of 11 above
  // 33, and the next word gets the zero upper half of 11 followed by 22.
  EXPECT_EQ(words[2], 33 + (11ull << 32));
  EXPECT_EQ(words[3], 22ull << 32);
  words = load(kXOR1024, 3, kKeepRest, 1);
  // The whole first word must be 11, so the five bytes of it that weren't given are zero. Only
  // later words keep their seeded values.
  EXPECT_EQ(words[0], 11u);
  EXPECT_EQ(words[1], seeded[1]);
  // The length exceeds the 32 bytes of the array, so the engine may read no more than the 16 that
  // its state holds.
  EXPECT_EQ(load(kXOR128, 100, 0, 2)[1], 22u);
  EXPECT_EQ(load(kPCG32I, 1, 0, 4)[0] & 0xFFFFFFFF, 11u);
  load(kXORGENS, 8, 0, -1);
  load(kRANUNI, 8, 0, -1);
  load(kRDRAND, 8, 0, 0);
}

TEST(RandomEngines, CountersSetTheStreamPosition) {
  for (const ZrngMethod* method :
       {static_cast<const ZrngMethod*>(&kFRY2X32), static_cast<const ZrngMethod*>(&kFRY2X64),
        static_cast<const ZrngMethod*>(&kFRY4X64)}) {
    const std::uint32_t words = method == &kFRY4X64 ? 4 : 2;
    const std::vector<std::uint64_t> all = Driver(*method, 5).Take(40);
    // Positions count from one block before the first output: for four words, 4 leads to all[0]
    // and 5 to all[1]. Smaller places would make the unsigned index below wrap around. The range
    // includes places inside a block, not only its start.
    for (std::uint32_t place = words; place < 30; ++place) {
      Driver engine(*method, 5);
      // An engine may lack either of the two functions. If it has both, they must lead to the same
      // position.
      if (method->count_32 != nullptr) method->count_32(engine.state, place);
      if (method->count_64 != nullptr) method->count_64(engine.state, place);
      ASSERT_EQ(engine.Next(), all[place - words]) << method->name << " " << place;
    }
  }
}

TEST(RandomEngines, StreamsOfOtherKeysAndThreadsDontOverlap) {
  for (const ZrngEngine* engine : kEngines) {
    if ((engine->flags & (ZRNG_KEY_32 | ZRNG_KEY_64)) == 0) continue;
    std::map<std::pair<std::uint64_t, std::uint64_t>, std::uint64_t> streams;
    for (std::uint64_t stream = 1; stream < 16; ++stream) {
      MRStruct random{};
      random.methodName = engine->name;
      random.seed = 42;
      // The numbers 1 to 15 give each pair of key and thread from 0 to 3, except for both being
      // zero.
      random.key = stream / 4;
      random.thread = stream % 4;
      zmrsrnd(&random);
      EXPECT_TRUE(random.status.Ok());
      std::uint64_t last = engine->uint64(random.state);
      for (int i = 0; i < 3000; ++i) {
        const std::uint64_t next = engine->uint64(random.state);
        // The map remembers which stream first showed a pair of successive outputs. Finding it in
        // another stream means that the two run through the same numbers, while a repetition
        // within one stream is accepted.
        ASSERT_EQ(streams.try_emplace({last, next}, stream).first->second, stream) << engine->name;
        last = next;
      }
    }
  }
}

// All-zero states, zero keys and fixed points must be reported, without returning numbers.
TEST(RandomEngines, StuckEnginesAreReported) {
  for (const ZrngEngine* engine : kEngines) {
    for (const std::uint64_t word : {0ull, 0x8000000080000000ull, ~0ull}) {
      MRStruct random{};
      random.methodName = engine->name;
      zmrsrnd(&random);
      // The state is overwritten only after zmrsrnd, which would otherwise set it up anew.
      std::ranges::fill(random.state, std::byte{0});
      std::memcpy(random.state, &word, sizeof word);
      std::vector<double> values(1000);
      random.fillBuffer = values.data();
      random.fillCount = 1000;
      const double probabilities[] = {0.5, 0.5};
      FillTheBufferUNIFORM(&random);
      // The buffer starts with zeros, so a place that was never written fails. NaN passes, because
      // both comparisons are false for it.
      EXPECT_TRUE(std::ranges::none_of(values, [](double u) { return u <= 0 || u >= 1; })) << engine->name;
      // Nothing is expected of the values from here on. The calls merely have to return, though a
      // loop that waits for an acceptable number may see the same output again and again.
      FillTheBufferNORMAL(&random);
      FillTheBufferCAUCHY(&random);
      FillTheBufferGAMMA(&random, 0.5);
      FillTheBufferGAMMA(&random, 1.5);
      FillTheBufferBETA(&random, 0.5, 0.5);
      FillTheBufferBETA(&random, 0.5, 1.5);
      FillTheBufferBETA(&random, 1.5, 1.5);
      FillTheBufferGEOMETRIC(&random, 0.001);
      FillTheBufferBINOMIAL(&random, 1000, 0.5);
      FillTheBufferPOISSON(&random, 100);
      FillTheBufferTABLE(&random, 2, probabilities);
      // The function is optional. It draws further outputs while they are zero, so it needs a
      // limit to end here.
      if (engine->double_infinite != nullptr) engine->double_infinite(random.state);
    }
  }
}

// Whole numbers within the limit stay as they are. Fractions and larger numbers are mapped to some
// seed in range, such as 2^64 to 1, whereas negative numbers, infinity and NaN give 0.
TEST(RandomEngines, SeedsGivenAsDoublesAreMappedIntoRange) {
  const double infinity = std::numeric_limits<double>::infinity();
  const struct {
    double value;
    std::uint64_t limit;
    double seed;
  } cases[] = {{5, 0xFFFFFFFF, 5},      {7.5, 0xFFFFFFFF, 3758096382},
               {0x1p40, 0xFFFFFFFF, 1}, {0x1p63, ~0ull, 0x1p63},
               {0x1p64, ~0ull, 1},      {0.5, ~0ull, 1},
               {-1, ~0ull, 0},          {infinity, ~0ull, 0},
               {std::nan(""), ~0ull, 0}};
  for (const auto& expected : cases) EXPECT_EQ(zrngd2i(expected.value, expected.limit), expected.seed);
}

TEST(RandomEngines, AutomaticSeedsDifferAndFit) {
  std::set<std::uint64_t> seeds;
  for (int i = 0; i < 50; ++i) {
    const std::int32_t narrow = zrngi31();
    EXPECT_GT(narrow, 0);
    EXPECT_LT(narrow, 0x7FFFFFFF);
    // Below 2^53 a double holds the seed exactly.
    EXPECT_LT(zrngi64(), 1ull << 53);
    seeds.insert({zrngi64(), zrngt64(), static_cast<std::uint32_t>(zrngt32())});
  }
  // Three seeds in each of 50 rounds make 150, so a few of them may coincide.
  EXPECT_GT(seeds.size(), 140u);
}

TEST(RandomHashes, MatchPublishedValues) {
  // The length counts bytes here, but words of 8 bytes in the two wider functions below.
  EXPECT_EQ(zmurmur32("abc", 3, 0), 0xB3DD93FAu);
  EXPECT_EQ(zmurmur32("abc", 3, 1), 0xAA75E9FFu);
  EXPECT_EQ(zmurmur32("", 0, 9), 0xC27C2913u);
  EXPECT_EQ(zmurmur32("The quick brown fox jumps over the lazy dog", 43, 0x9747B28C), 0x2FA826CDu);
  const std::uint64_t words[] = {1, 2, 3};
  std::uint64_t hash[2];
  zmurmur128(words, 2, 7, hash);
  EXPECT_EQ(hash[0], 0xF2067BB5B0C1021A);
  EXPECT_EQ(hash[1], 0xC61B1F9652B58D4A);
  // This is the exclusive or of the two halves above, for the same words and seed: 0xF2 ^ 0xC6 =
  // 0x34 in the first byte.
  EXPECT_EQ(zmurmur64(words, 2, 7), 0x341D6423E2748F50u);
  // MurmurHash3 works on blocks of 16 bytes, so the third word is left over and takes the path for
  // incomplete blocks.
  EXPECT_EQ(zmurmur64(words, 3, 7), 0x08DA7E27CCE5FE0Bu);
  // With no words at all, the hash depends on the seed alone.
  zmurmur128(words, 0, 4, hash);
  EXPECT_EQ(hash[0], 0xCFA0F7DDD84C76BC);
}

}  // namespace
}  // namespace zolt
