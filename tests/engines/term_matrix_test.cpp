// Products with the term matrix of texts, and access to its rows.
#include "engines/texts/term_matrix.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>

#include "host/api/kernel.h"

namespace zolt {
namespace {

// Fill builds the matrix and, next to it, a plain list of the entries it should hold. The test
// compares products and rows with that list.
class TermMatrixTest : public testing::Test {
 protected:
  // Fills the matrix with `amounts` distinct values. `share` is the probability that a text contains a term.
  void Fill(std::uint32_t texts, std::uint32_t terms, std::uint32_t amounts, double share) {
    std::vector<double> values(amounts), weights(terms);
    // Amounts and weights are whole numbers, which keeps the products free of rounding.
    for (std::uint32_t i = 0; i < amounts; ++i) values[i] = i + 1;
    for (std::uint32_t i = 0; i < terms; ++i) weights[i] = i % 5 + 1;
    matrix.Prepare(texts, values, weights);
    // The default seed makes the entries the same in each run.
    std::mt19937 random;
    for (std::size_t block = 0; block < matrix.Blocks(); ++block) {
      std::vector<TermMatrix::Entry> entries;
      const auto [begin, end] = matrix.TextsOf(block);
      for (std::uint32_t text = begin; text < end; ++text) {
        for (std::uint32_t term = 0; term < terms; ++term) {
          // The generator returns 32-bit numbers, so the share is scaled by 2^32. A share of 1
          // can't be reached by any of them and keeps every term, except in texts 3, 10, 17 and so
          // on, which stay empty.
          if (text % 7 == 3 || random() >= share * 4294967296.0) continue;  // some texts have no terms
          // An entry holds the index of its amount, not the amount. Index 2 stands for 3, and with
          // the weight 2 of term 6 the expected value is 6.
          entries.push_back({text, term, static_cast<std::uint32_t>(random() % amounts)});
          expected.push_back({text, term, (entries.back().amount + 1) * weights[term]});
        }
      }
      matrix.SetBlock(block, entries);
    }
  }

  // An expected entry of the matrix.
  struct Place {
    std::uint32_t text, term;
    double value;
  };
  // Host, cache and pool are each built from the one before, so their order must be kept.
  std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache cache{*host};
  ThreadPool pool{cache, 3};
  TermMatrix matrix;
  std::vector<Place> expected;  // by text
};

TEST_F(TermMatrixTest, HasExactProductsAndRows) {
  struct Case {
    std::uint32_t texts, terms, amounts;
    double share;
  };
  for (const auto& [texts, terms, amounts, share] :
       {Case{1, 1, 1, 1}, Case{0, 5, 1, 1}, Case{3, 700, 5, 0.5}, Case{700, 3, 300, 0.5},
        Case{140'000, 40, 3, 0.1}, Case{50, 140'000, 60'000, 0.01}}) {
    SCOPED_TRACE(texts);
    // The fixture is shared by all cases of this test, so the entries of the previous case must
    // go.
    expected.clear();
    Fill(texts, terms, amounts, share);
    for (const std::size_t width : {1, 8, 11}) {
      // The result starts as 5 instead of 0, so that a product which adds to old contents, or
      // skips terms without texts, is noticed. Both x and y hold `width` numbers per term.
      std::vector<double> x(terms * width), y(x.size(), 5), ofTexts(texts * width), product(x.size());
      for (std::size_t i = 0; i < x.size(); ++i) x[i] = static_cast<double>(i % 7);
      // First the matrix times x, giving `width` numbers per text. The next loop multiplies this
      // by the transposed matrix, which returns to one row per term.
      for (const auto& [text, term, value] : expected) {
        for (std::size_t k = 0; k < width; ++k) ofTexts[text * width + k] += value * x[term * width + k];
      }
      for (const auto& [text, term, value] : expected) {
        for (std::size_t k = 0; k < width; ++k)
          product[term * width + k] += value * ofTexts[text * width + k];
      }
      ASSERT_TRUE(matrix.Multiply(pool, x.data(), width, y.data()).Ok());
      EXPECT_EQ(y, product);  // integers, so the result is exact
    }
    TermMatrix::Reader reader(matrix);
    // `next` walks through the expected entries, which Fill listed by text and then by term. The
    // reader must return them in just this order.
    std::size_t next = 0, withTerms = 0;
    for (std::uint32_t text = 0; text < texts; ++text) {
      withTerms += !reader[text].empty();
      for (const auto& [term, value] : reader[text]) {
        // Stops before reading past the list if the reader returns too many entries. Too few are
        // found by the comparison after the loop.
        ASSERT_LT(next, expected.size());
        const Place& place = expected[next++];
        ASSERT_TRUE(place.text == text && place.term == term && place.value == value) << text << ' ' << term;
      }
    }
    EXPECT_EQ(next, expected.size());
    EXPECT_EQ(matrix.TextsWithTerms(), withTerms);
  }
}

}  // namespace
}  // namespace zolt
