#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <string>
#include <thread>
#include <vector>

#include "engines/aggregates/aggregators.h"
#include "exports/aggregators.h"
#include "exports/atomics.h"
#include "exports/characters.h"
#include "exports/clusters.h"
#include "exports/named_values.h"
#include "exports/parallel_coordinates.h"
#include "exports/sorting.h"
#include "exports/strings.h"

namespace zolt {
namespace {

TEST(ExportedStrings, JoinTexts) {
  const auto join = [](std::int64_t capacity, std::int32_t separator) {
    Text target(12, U'#');
    const std::int64_t length =
        ::qjzscat(target.data(), capacity, separator, 2, U"abc", std::int64_t{3}, U"defg", std::int64_t{4});
    return std::pair(length, target);
  };
  EXPECT_EQ(join(-6, 65535), std::pair(std::int64_t{5}, Text(U"abcde\0######", 12)));
  EXPECT_EQ(join(8, ','), std::pair(std::int64_t{8}, Text(U"abc,defg####")));
  EXPECT_EQ(join(10, ','), std::pair(std::int64_t{8}, Text(U"abc,defg  ##")));
  EXPECT_EQ(join(4, ','), std::pair(std::int64_t{4}, Text(U"abc,########")));
}

TEST(ExportedDistances, AreSelectedByNumber) {
  const double x[] = {1, 2}, y[] = {4, 6};
  EXPECT_EQ(::ComputeDistForCluster(2, x, y, 2), 7);
  EXPECT_EQ(::ComputeDistForCluster(2, x, y, 7), 0);
  EXPECT_EQ(::ComputeDistForCluster(-1, x, y, 0), 0);
  EXPECT_EQ(::ComputeSimForCluster(2, x, y, 0).similarity, 0.2);
  EXPECT_EQ(::ComputeSimForCluster(2, x, y, 0).distance, 5);
}

TEST(ExportedAggregators, AreMarkedIfTheyNeedAllValues) {
  EXPECT_EQ(::nonSummaryAggs, 0x1FFC1C04U);
  for (const std::uint32_t sum : SumsInOrder()) EXPECT_EQ(::nonSummaryAggs & sum, 0U);
}

TEST(ExportedStrings, JustifyInAField) {
  const struct {
    QJChar mode;
    const char32_t* result;
    int start;
  } cases[] = {{'C', U"  ab  ", 2}, {'l', U"ab    ", 0}, {'R', U"    ab", 4}, {'x', U"  ab  ", 2}};
  for (const auto& [mode, result, start] : cases) {
    Text field = U"  ab  ";
    std::int32_t length = 0, begin = -1;
    ::qjzsjls(field.data(), 6, mode, &length, &begin);
    EXPECT_EQ(field, result);
    EXPECT_EQ(length, 2);
    EXPECT_EQ(begin, start);
  }
  Text blank(5, U' ');
  std::int32_t length = -1, begin = -1;
  ::qjzsjls(blank.data(), 5, 'R', &length, &begin);
  EXPECT_EQ(length, 0);
  EXPECT_EQ(begin, 0);
  Text odd = U"abc   ";
  ::qjzsjls(odd.data(), 6, 'C', nullptr, nullptr);
  EXPECT_EQ(odd, U" abc  ");

  std::string bytes = "  ab c";
  EXPECT_EQ(::Stringjl(bytes.data(), 5), 2);
  EXPECT_EQ(bytes, "ab   c");
  EXPECT_EQ(::Stringjl(bytes.data() + 2, 3), 3);
  EXPECT_EQ(::Stringjl(bytes.data(), -1), 0);
  EXPECT_EQ(bytes, "ab   c");
}

TEST(ExportedStrings, SearchAndCompare) {
  EXPECT_EQ(::qjzsndx(U"abcabc", 6, U"ca", 2), 2);
  EXPECT_EQ(::qjzsndx(U"abc", 3, U"", 0), 0);
  EXPECT_EQ(::qjzsndx(U"", 0, U"", 0), -1);
  EXPECT_EQ(::qjzspos(nullptr, 5, 'a'), -1);
  EXPECT_EQ(::qjzsStripBlanks(U"a\t\u3000 ", 4, 0), 3);
  EXPECT_EQ(::qjzsStripBlanks(U"a\t\u3000 ", 4, 2), 2);
  EXPECT_EQ(::qjzsStripBlanks(U"a\t\u3000 ", 4, 1), 1);
  EXPECT_EQ(::qjzsCompare(U"abc", 3, U"abc ", 4), 0);
  EXPECT_EQ(::qjzsncmp(U"abc", 3, U"abc ", 4), 0);
  EXPECT_EQ(::qjzseqn(U"aB", 2, U"Ab", 2), 1);
  EXPECT_EQ(::skMemNot(5, "", 0), 1);
  EXPECT_EQ(::skMemScan("abc", 3, 'c'), 2);
  EXPECT_EQ(::skMemNScan("aab", 3, 'a'), 2);
  EXPECT_EQ(::skMemCmp("a\xFF", "aa", 2), 1);
}

TEST(ExportedStrings, FoldCases) {
  Text smallest = U"Ii\u0130\u0131kK\u212A\u03BC\u00B5-\u10D0";
  Text largest = smallest;
  ::qjzstmin(smallest.data(), static_cast<std::int64_t>(smallest.size()));
  ::qjzstmax(largest.data(), static_cast<std::int64_t>(largest.size()));
  EXPECT_EQ(smallest, U"IIIIKKK\u00B5\u00B5-\u10D0");
  EXPECT_EQ(largest.substr(0, 10), U"\u0131\u0131\u0131\u0131\u212A\u212A\u212A\u03BC\u03BC-");
}

TEST(ExportedStrings, CombineBytes) {
  using Bytes = std::array<std::uint8_t, 2>;
  const Bytes a{0b1100, 0xFF}, b{0b1010, 0x0F};
  Bytes result;
  ::ANDBytes(a.data(), b.data(), result.data(), 2);
  EXPECT_EQ(result, (Bytes{0b1000, 0x0F}));
  ::ORBytes(a.data(), b.data(), result.data(), 2);
  EXPECT_EQ(result, (Bytes{0b1110, 0xFF}));
  ::XORBytes(a.data(), b.data(), result.data(), 1);
  EXPECT_EQ(result, (Bytes{0b0110, 0xFF}));
  ::NOTBytes(result.data(), result.data(), 2);
  EXPECT_EQ(result, (Bytes{0xF9, 0}));
}

TEST(ExportedAtomics, ChangeAWord) {
  std::int64_t word = 9;
  EXPECT_EQ(::qjAtomicInit(&word, 1), 0);
  EXPECT_EQ(::qjAtomicAdd(&word, -1), 0);
  EXPECT_EQ(::qjAtomicSet(&word, 1, 5), 0);
  EXPECT_EQ(::qjAtomicSet(&word, 0, 6), 1);
  EXPECT_EQ(::qjAtomicOr(&word, 9), 15);
  EXPECT_EQ(::qjAtomicAnd(&word, 3), 3);
  EXPECT_EQ(word, 3);
}

// Each node is always either on the stack or owned by one thread.
TEST(ExportedAtomics, LoseNoNodeOfAStack) {
  constexpr int kThreads = 8, kRounds = 20'000;
  struct Node {
    std::int64_t uses;
    void* next;
  };
  constexpr std::int64_t kLink = offsetof(Node, next);
  std::array<Node, 5> nodes{};
  std::uintptr_t head = 0;
  EXPECT_EQ(::qjAStackPop(&head, kLink), nullptr);
  void* before = nullptr;
  for (Node& node : nodes) EXPECT_EQ(::qjAStackPush(&head, &node, kLink), std::exchange(before, &node));
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&] {
        for (int uses = 0; uses < kRounds;) {
          Node* const node = static_cast<Node*>(::qjAStackPop(&head, kLink));
          if (!node) continue;
          ++node->uses;
          ++uses;
          ::qjAStackPush(&head, node, kLink);
        }
      });
    }
  }
  std::int64_t uses = 0;
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    Node* const node = static_cast<Node*>(::qjAStackPop(&head, kLink));
    ASSERT_NE(node, nullptr);
    uses += std::exchange(node->uses, 0);
  }
  EXPECT_EQ(uses, kThreads * kRounds);
  EXPECT_EQ(head, 0u);
}

TEST(ExportedCharacters, HaveClasses) {
  EXPECT_TRUE(::qjnlsisdigit(0x660) && !::qjnlsisdigit(0xFF21) && ::qjnlsisxdigit(0xFF21));
  EXPECT_TRUE(::qjnlsisxdigit('f') && !::qjnlsisxdigit('g') && ::qjnlsisxdigit('0'));
  EXPECT_TRUE(::qjnlsisprint('$') && ::qjnlsisgraph('$') && !::qjnlsispunct('$') && ::qjnlsispunct('_'));
  EXPECT_TRUE(::qjnlsiscntrl('\t') && ::qjnlsisspace('\t') && ::qjnlsiscntrl(0xAD));
  EXPECT_TRUE(::qjnlsisspace(0x85) && ::qjnlsisspace(0x3000) && !::qjnlsisspace(0x3001) &&
              !::qjnlsisspace(0x200B));
}

TEST(ExportedNamedValues, TerminateTheirTexts) {
  const auto host = CreateHostHandle();
  Exported_QJHandle = host.get();
  EXPECT_EQ(::qjnrtset(U"name", 0, U"value", 0), 0u);
  QJChar buffer[4];
  EXPECT_EQ(::qjnrtget(U"name?", 4, buffer, 4), 3);
  EXPECT_EQ(TextView(buffer), U"val");
  char bytes[8];
  EXPECT_EQ(::qjnrcget(U"name", 0, bytes, 8), 5);
  EXPECT_STREQ(bytes, "value");
  EXPECT_EQ(::qjnrlook(U"name", 0, 1, U"OTHER", 2, U"VALUE", 3, nullptr), 3);
  EXPECT_EQ(::qjnrlset(nullptr, 0, 5), 0u);
  EXPECT_EQ(::qjnrlget(nullptr, 0, 6), 6);
  Exported_QJHandle = nullptr;
}

TEST(ExportedSort, MovesWholeElements) {
  struct Element {
    std::int32_t key;
    char rest[9];  // not a multiple of the word size
  };
  const auto compare = [](const void* a, const void* b, void* calls) {
    ++*static_cast<int*>(calls);
    const std::int32_t left = static_cast<const Element*>(a)->key,
                       right = static_cast<const Element*>(b)->key;
    return left < right ? -1 : left > right;
  };
  int calls = 0;
  std::vector<Element> elements;
  for (int i = 0; i < 1000; ++i) {
    elements.push_back({i * 7919 % 1000, {}});
    std::snprintf(elements.back().rest, sizeof Element::rest, "%d", elements.back().key);
  }
  EXPECT_EQ(::zarsort(elements.data(), 1000, sizeof(Element), compare, &calls), 0);
  for (int i = 0; i < 1000; ++i) {
    EXPECT_EQ(elements[static_cast<std::size_t>(i)].key, i);
    EXPECT_EQ(elements[static_cast<std::size_t>(i)].rest, std::to_string(i));
  }
  EXPECT_LT(calls, 2 * 1000 * 10);

  calls = 0;
  for (const std::int64_t few : {-1, 0, 1}) ::zarsort(elements.data(), few, sizeof(Element), compare, &calls);
  EXPECT_EQ(calls, 0);
  ::zarsort(elements.data(), 2, sizeof(Element), compare, &calls);
  EXPECT_EQ(calls, 1);
  std::string same = "abc";
  ::zarsort(
      same.data(), 3, 1, [](const void*, const void*, void*) { return 0; }, nullptr);
  EXPECT_EQ(same, "bca");
}

TEST(ExportedParallelCoordinates, CopyTheirArrays) {
  const auto host = CreateHostHandle();
  const auto pool = host->CreatePool("copies");
  std::array places{0, 0, 1, 2, 0, 1};
  std::array ends{1.0, 2.0};
  std::array<std::int64_t, 3> rows{7, 8, 9};
  std::array<std::int64_t, 6> levelRows{1, 2, 3, 4, 5, 6};
  std::array widths{3, 0}, types{0, 1}, counts{2, 0};
  char names[] = "newold";
  std::array<char*, 2> levels{names, nullptr};
  QJPLIM_PARALLELCOORDINATES_map answer{.columns = 2,
                                        .bins = 4,
                                        .lines = 3,
                                        .places = places.data(),
                                        .minima = ends.data(),
                                        .maxima = ends.data(),
                                        .hasLineRows = 1,
                                        .lineRows = rows.data(),
                                        .reserved = {},
                                        .leastRows = 6,  // two levels and four bins
                                        .mostRows = 0,
                                        .hasLevelRows = 1,
                                        .levelRows = levelRows.data(),
                                        .smallestLevelRows = rows.data(),
                                        .largestLevelRows = rows.data(),
                                        .mostLines = 0,
                                        .widths = widths.data(),
                                        .types = types.data(),
                                        .levelCounts = counts.data(),
                                        .levels = levels.data()};
  QJPLIM_PARALLELCOORDINATES_map* copy = nullptr;
  for (int again = 0; again < 2; ++again) {
    ASSERT_EQ(::CopyParallelCoordinates(pool.get(), &answer, &copy), 0u);
    ASSERT_NE(copy, nullptr);
    EXPECT_NE(copy->places, answer.places);
    EXPECT_TRUE(std::equal(places.begin(), places.end(), copy->places));
    EXPECT_TRUE(std::equal(levelRows.begin(), levelRows.end(), copy->levelRows));
    EXPECT_EQ(std::string_view(copy->levels[0], 6), "newold");
    EXPECT_NE(copy->levels[0], answer.levels[0]);
    EXPECT_EQ(copy->levels[1], nullptr);
  }
  answer.lines = 0;
  EXPECT_EQ(::CopyParallelCoordinates(pool.get(), &answer, &copy), 0u);
  EXPECT_EQ(copy, nullptr);
  EXPECT_EQ(pool->BytesInUse(), 0u);
  EXPECT_EQ(::FreeParallelCoordinates(nullptr, &copy), 0x84BFC869u);
}

}  // namespace
}  // namespace zolt
