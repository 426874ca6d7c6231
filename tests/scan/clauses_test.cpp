// Clauses must select the same rows whether they are evaluated on rows, cached columns or value ranks.
#include <array>
#include <bit>
#include <cfloat>
#include <limits>
#include <random>
#include <string>

#include "tests/marked_file.h"
#include "tests/scan/scan_fixture.h"

namespace zolt {
namespace {

// A row is one byte, three numbers of 8 bytes and texts of 3, 8 and 16 bytes: 1 + 24 + 27 = 52.
// The leading byte leaves all numbers unaligned. MakeRows must write the columns in the order of
// these offsets.
constexpr std::size_t kLength = 52;
constexpr ValueLocation kFew{.isText = false, .offset = 1};
constexpr ValueLocation kMany{.isText = false, .offset = 9};
constexpr ValueLocation kOdd{.isText = false, .offset = 17};  // contains every kind of value
constexpr ValueLocation kWord{.isText = true, .offset = 25, .length = 3};
constexpr ValueLocation kCode{.isText = true, .offset = 28, .length = 8};
constexpr ValueLocation kLong{.isText = true, .offset = 36, .length = 16};

const TextView kNames[] = {U"few", U"many", U"odd", U"word", U"code", U"long"};
// Parallel to kNames: an index into one is used for the other, both when names are resolved and
// when constants are chosen to suit a column.
constexpr ValueLocation kPlaces[] = {kFew, kMany, kOdd, kWord, kCode, kLong};

std::optional<ValueLocation> Resolve(TextView name) {
  for (std::size_t i = 0; i < std::size(kNames); ++i) {
    if (name == kNames[i]) return kPlaces[i];
  }
  return {};
}

// Mixes the values whose order is easiest to get wrong: missing values, other NaNs, both zeros,
// infinities, subnormal numbers and small quarters.
double OddNumber(std::mt19937_64& random) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  static const double kOddOnes[] = {0., -0., kInfinity, -kInfinity, DBL_MIN / 4, -DBL_MIN / 4, DBL_MAX, 1, 2};
  switch (random() % 4) {
    case 0: return MissingOfRank(static_cast<int>(random() % 28));
    // Shifts bind more tightly than ^, so this flips the sign at random and changes the low bits,
    // which yields NaNs of both signs with various payloads.
    case 1: return std::bit_cast<double>(0xFFF8000000000000 ^ random() % 2 << 63 ^ random() % 1000);
    case 2: return kOddOnes[random() % std::size(kOddOnes)];
    // Quarters from 0 / 4 - 5 = -5 to 40 / 4 - 5 = 5, so that constants such as 2.25 and -5 meet
    // equal values.
    default: return static_cast<double>(random() % 41) / 4 - 5;
  }
}

std::string TextOf(std::mt19937_64& random, std::size_t length) {
  static constexpr std::string_view kBytes = "ab  \t\x01z\xC3\xA9";
  std::string text(length, ' ');
  // Fills a random part from the start and leaves the rest blank. The last two bytes of kBytes
  // form one UTF-8 character only when they happen to be neighbors, so rows also contain broken
  // sequences.
  for (std::size_t i = 0, end = random() % (length + 1); i < end; ++i) text[i] = kBytes[random() % 9];
  return text;
}

std::vector<std::byte> MakeRows(std::mt19937_64& random, std::size_t count) {
  std::string rows;
  const auto add = [&](double value) { rows.append(reinterpret_cast<const char*>(&value), sizeof value); };
  for (std::size_t row = 0; row < count; ++row) {
    rows += '-';
    add(static_cast<double>(random() % 5));
    // Gives up to 100,000 different values from -49 to nearly 21,977, crowded at the low end,
    // while the column before has only five values.
    add(std::exp(static_cast<double>(random() % 100'000) / 1e4) - 50);
    add(OddNumber(random));
    rows += TextOf(random, 3) + TextOf(random, 8) + TextOf(random, 16);
  }
  const std::span bytes = std::as_bytes(std::span(rows));
  return {bytes.begin(), bytes.end()};
}

// Generates a condition on one column, or several combined ones.
class RandomClauses {
 public:
  explicit RandomClauses(std::mt19937_64& itsRandom) : random(itsRandom) {}

  // Nesting ends at depth 3, so a clause has at most 2^3 = 8 simple conditions. There, kinds 0 to
  // 5 pass the first three tests and end up as "not in" lists, because they are below 9 and not 7.
  std::string Next(int depth = 0) {
    const std::size_t kind = random() % 12;
    if (depth < 3 && kind < 4) return "(" + Next(depth + 1) + " and " + Next(depth + 1) + ")";
    if (depth < 3 && kind == 4) return "(" + Next(depth + 1) + " or " + Next(depth + 1) + ")";
    if (depth < 3 && kind == 5) return "not (" + Next(depth + 1) + ")";
    const std::size_t column = random() % std::size(kNames);
    const std::string name(kNames[column].begin(), kNames[column].end());
    if (kind == 6) return "missing(" + name + ")";
    if (kind < 9) {
      std::string list;
      for (std::size_t i = 0, end = random() % 6 + 1; i < end; ++i) list += Constant(column) + ' ';
      return name + (kind == 7 ? " in (" : " not in (") + list + ")";
    }
    static constexpr const char* kComparisons[] = {" = ", " ~= ", " < ", " <= ", " > ", " >= "};
    return name + kComparisons[random() % 6] + Constant(column);
  }

 private:
  std::string Constant(std::size_t column) {
    if (kPlaces[column].isText) {
      // Three characters fit every text column; ten are longer than `word` and `code` but shorter
      // than `long`.
      std::string text = TextOf(random, random() % 2 == 0 ? 3 : 10);
      // The clause is widened to Text byte by byte, which would turn these bytes into wrong
      // characters, so constants are kept in ASCII.
      std::ranges::replace(text, '\xC3', 'b');
      std::ranges::replace(text, '\xA9', 'a');
      return "'" + text + "'";
    }
    static constexpr const char* kNumbers[] = {".", "._", ".A",   ".Z", "0",     "-0",
                                               "1", "2",  "2.25", "-5", "1e300", "-1e300"};
    // Constants from -60 to 19,940 cover most of the column's range and a little below it, so
    // comparisons also select all rows or none.
    if (column == 1) return std::to_string(static_cast<double>(random() % 1'000'000) / 50 - 60);
    return kNumbers[random() % std::size(kNumbers)];
  }

  // Shared with the generator of the rows, so clauses continue its sequence; a fixed seed makes a
  // run repeatable.
  std::mt19937_64& random;
};

// Collects the numbers of the selected rows.
struct SelectedNumbers {
  std::vector<std::int64_t> rows;
  void Add(const SelectedRows& some) {
    for (std::size_t i = 0; i < some.Size(); ++i) rows.push_back(some.Number(i));
  }
  // Appends without sorting, so the final comparison also fails if parts are merged out of order.
  void Merge(const SelectedNumbers& other) { rows.insert(rows.end(), other.rows.begin(), other.rows.end()); }
};

using ClausesTest = ScanTest;

TEST_F(ClausesTest, SelectTheSameRowsByRanksAsByValues) {
  std::mt19937_64 random(1);
  TableFile plain(kLength, {0, 0});
  for (const std::size_t rows : {9'001u, 17u, 4'096u, 5'000u}) {
    ASSERT_TRUE(plain.AddBufToFile(MakeRows(random, rows)).Ok());
  }
  // Deletes rows 5, 16, 27 and so on, so blocks have both marks; without marks, a block counts as
  // live throughout.
  const auto file =
      MarkRows(plain, [](std::size_t row) { return row % 11 == 5 ? RowMark::Deleted : RowMark::Live; });
  RandomClauses clauses(random);
  for (int i = 0; i < 600; ++i) {
    const std::string text = clauses.Next();
    std::shared_ptr<const WhereClause> clause;
    ASSERT_TRUE(CompileWhere({{Text(text.begin(), text.end()), Resolve}},
                             {.encoding = CreateTranscoder(kUtf8)}, clause)
                    .Ok())
        << text;
    SelectedNumbers expected;
    // The reference result: the program evaluates the stored bytes of each live row, with no scan,
    // cached column or rank involved.
    const std::unique_ptr<WhereProgram> program = clause->CreateProgram();
    for (const TableFile::Place& place : file->Blocks()) {
      const auto* row = reinterpret_cast<const char*>(place.block->stored.data());
      for (std::int64_t j = 0; j < place.block->rows; ++j, row += kLength) {
        const bool isLive = !place.marks || place.marks->marks[static_cast<std::size_t>(j)] == RowMark::Live;
        if (isLive && program->Evaluate(row)) expected.rows.push_back(place.firstRow + j);
      }
    }
    // Repeats the scan, as ranks aren't there at the first visit of a block, and results must not
    // change once they are.
    for (int again = 0; again < 3; ++again) {
      SelectedNumbers found;
      ASSERT_TRUE(RowScan(pool, RowSource{file.get(), clause.get()}, ChunkSizes{1, 7}).Run(found).Ok());
      // Compares inside the macro, so that a failure prints the clause instead of thousands of row
      // numbers.
      ASSERT_TRUE(found.rows == expected.rows) << text;
    }
  }
}

// If frequent values shared their ranks, nearly all rows would have to be compared by their values.
TEST_F(ClausesTest, GiveFrequentValuesSeparateRanks) {
  constexpr std::size_t kRows = 8'192;
  std::mt19937_64 random(2);
  TableFile file(kLength, {0, 0});
  ASSERT_TRUE(file.AddBufToFile(MakeRows(random, kRows)).Ok());
  const FileBlock& block = *file.Blocks()[0].block;
  const auto* const rows = reinterpret_cast<const char*>(block.stored.data());
  // `long` is left out, since its 16 bytes don't fit into a 64-bit order word.
  for (const ValueLocation& place : {kFew, kMany, kOdd, kWord, kCode}) {
    BatchColumns columns({0, 0});
    ValueRanks ranks;
    for (int again = 0; again < 3; ++again) {
      columns.Open(block, {rows, kRows, kLength}, 0);
      columns.NextBatch(kRows);
      ranks = columns.FindRanks(place);
      // The first visit gives no ranks; from the second one on they must exist.
      EXPECT_EQ(ranks.first != nullptr, again > 0);
    }
    ASSERT_NE(ranks.first, nullptr);
    std::array<std::size_t, 256> counts{};
    for (std::size_t row = 0; row < kRows; ++row) {
      const std::size_t rank = ranks.first[row];
      const std::uint64_t word = OrderWordAt(rows + row * kLength + place.offset, place.isText,
                                             static_cast<std::size_t>(place.length));
      // A rank covers the words from its own begin up to the next one's. Rank 255 is the last and
      // has no upper limit, which is why the check below leaves it out too.
      ASSERT_GE(word, (*ranks.begins)[rank]);
      ASSERT_TRUE(rank == 255 || word < (*ranks.begins)[rank + 1]);
      ++counts[rank];
    }
    for (std::size_t rank = 0; rank < 255; ++rank) {
      // A rank for a single word may have any number of rows; one for several words must stay
      // below 8192 / 64 = 128. Each of the five values of `few` has about 1,600 rows and so needs
      // a rank of its own.
      const bool isAlone = (*ranks.begins)[rank + 1] - (*ranks.begins)[rank] == 1;
      EXPECT_TRUE(isAlone || counts[rank] < kRows / 64) << place.offset << ' ' << rank;
    }
  }
}

}  // namespace
}  // namespace zolt
