// Text mining: terms, term weights and topics.
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <random>

#include "client/results.h"
#include "client/rows.h"
#include "client/texts.h"
#include "tests/relay.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"
#include "tests/test_rows.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Uploads small sets of texts, has the server extract terms, weights and topics, and compares the
// resulting tables with values that can be worked out by hand. Asking builds a request from flags
// for the wanted tables and for parsing, AskTexts runs it, and the reply maps each table's flag to
// its name on the server. Rows fetches such a table, Lines turns its rows into short texts for
// matchers, and Number reads single values that need a tolerance. Tests that rely on row positions
// must ask Rows for an order.
class TextsTest : public ServiceTest {
 protected:
  // Documents are numbered from 100, so that a document number cannot be mistaken for a row index.
  void AddTexts(const std::vector<std::string>& texts) const {
    std::vector<double> numbers(texts.size());
    for (std::size_t i = 0; i < texts.size(); ++i) numbers[i] = static_cast<double>(100 + i);
    AddTable("TEXTS", {{U"body", {}, texts}, {U"number", numbers}});
  }

  static TextsRequest Asking(std::uint32_t tables, std::uint32_t flags = 0) {
    TextsRequest query{.texts = U"body", .documents = U"number"};
    query.parameters.tempTableFlags = tables;
    query.parameters.parseFlags = flags;
    query.parameters.reduceFreq = 1;
    return query;
  }
  // Throws if the reply has no table for this flag. Without an order, callers should not depend on
  // the sequence of the rows.
  QJTable Rows(const TextsReply& reply, std::uint32_t table, const std::vector<Text>& order = {}) const {
    RowRequest request{.rows = {reply.tables.at(table)}};
    for (const Text& column : order) request.order.push_back({column});
    return AskRows(address, request);
  }

  static double Number(const QJTable& table, std::size_t row, TextView name) {
    for (const QJTabColumn& column : table.Columns()) {
      if (column.Name() == name) return column.Numbers()[row];
    }
    // The test is marked as failed but goes on with a missing value. The row is not checked, so
    // callers must stay below Rows().
    ADD_FAILURE() << "There is no such column.";
    return kMissing;
  }
  // Returns rows such as "cat 3 2": a term with its numbers.
  static std::vector<std::string> Lines(const QJTable& table, const std::vector<TextView>& names) {
    std::vector<std::string> lines;
    for (std::size_t row = 0; row < table.Rows(); ++row) {
      std::string line;
      for (const TextView name : names) {
        for (const QJTabColumn& column : table.Columns()) {
          // The outer loop fixes the sequence of the values by `names`, not by the table. A name
          // without a column adds nothing, so the line just gets shorter.
          if (column.Name() != name) continue;
          // An empty text after other values still adds its blank, which is why expected lines
          // such as "bird Alpha 3 3 Y 1 " end with one.
          if (!line.empty()) line += ' ';
          // Numbers lose their fraction here, which suits counts and keys but not weights.
          line += column.IsNumeric() ? std::to_string(static_cast<std::int64_t>(column.Numbers()[row]))
                                     : std::string(column.TextAt(row));
        }
      }
      lines.push_back(line);
    }
    return lines;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, TextsTest, kProcesses);

const std::vector<std::string> kAnimals{"dog; dog; bird", "dog; bird", "fish", "bird; fish; fish; fish"};

TEST_P(TextsTest, WeightsTermsByDistribution) {
  AddTexts(kAnimals);
  const QJTable terms =
      Rows(AskTexts(address, {"TEXTS"}, Asking(TxtParseParms::kTerms)), TxtParseParms::kTerms, {U"Term"});
  EXPECT_THAT(Lines(terms, {U"Term", U"Attribute", U"Freq", U"NumDocs", U"_keep", U"Key", U"_ispar"}),
              ElementsAre("bird Alpha 3 3 Y 1 ", "dog Alpha 3 2 Y 2 ", "fish Alpha 4 2 Y 3 "));
  // The weight is 1 minus the entropy of a term's distribution over the texts, divided by log2 of
  // the number of texts. "bird" occurs once in three of four texts: 1 - log2(3) / 2 = 0.207519.
  // "dog" is split 2 to 1, with entropy 0.918296, which gives 0.540852, and "fish" 1 to 3, which
  // gives 0.594361.
  EXPECT_NEAR(Number(terms, 0, U"Weight"), 0.207519, 1e-6);
  EXPECT_NEAR(Number(terms, 1, U"Weight"), 0.540852, 1e-6);
  EXPECT_NEAR(Number(terms, 2, U"Weight"), 0.594361, 1e-6);
}

TEST_P(TextsTest, IgnoresTermsDistributedEvenly) {
  AddTexts(std::vector<std::string>(50, "long; long; long; long; long; text; text; text"));
  const QJTable terms =
      Rows(AskTexts(address, {"TEXTS"}, Asking(TxtParseParms::kTerms)), TxtParseParms::kTerms);
  // Fifty equal shares have the greatest possible entropy, so the weight is 1 - 1 = 0. The
  // comparison is exact: rounding must not leave a tiny weight.
  for (const std::size_t row : {0, 1}) EXPECT_EQ(Number(terms, row, U"Weight"), 0) << row;
}

TEST_P(TextsTest, WeightsTermsByATarget) {
  AddTable("TEXTS",
           {{U"body", {}, kAnimals}, {U"number", {1, 2, 3, 4}}, {U"side", {}, {"a", "a", "b", "b"}}});
  TextsRequest query = Asking(TxtParseParms::kTerms);
  query.target = U"side";
  query.parameters.termWeight = 3;
  const QJTable terms = Rows(AskTexts(address, {"TEXTS"}, query), TxtParseParms::kTerms, {U"Term"});
  // The weight is the logarithm to base 10 of how much more often a term occurs with a side than
  // by chance, for the side where this is largest. "bird" is in 3 of 4 texts and in both texts of
  // side "a": (2/4) / (3/4 * 2/4) = 4/3, and log10(4/3) = 0.124939. "dog" and "fish" occur on one
  // side only, which gives log10(2) = 0.301030.
  EXPECT_NEAR(Number(terms, 0, U"Weight"), 0.124939, 1e-6);
  EXPECT_NEAR(Number(terms, 1, U"Weight"), 0.301030, 1e-6);
  EXPECT_NEAR(Number(terms, 2, U"Weight"), 0.301030, 1e-6);
}

TEST_P(TextsTest, CountsFormsAsTheirBase) {
  AddTexts({"She walks.", "He walked.", "They are walking."});
  TextsReply reply = AskTexts(address, {"TEXTS"}, Asking(TxtParseParms::kTerms, TxtParseParms::kBaseForms));
  const QJTable terms = Rows(reply, TxtParseParms::kTerms, {U"Term"});
  const std::vector<std::string> lines = Lines(terms, {U"Term", U"Freq", U"NumDocs", U"_ispar"});
  // Other words of the sentences are terms too, so only a subset is compared. "+" marks a base
  // form with the sum of its forms, "." a form counted under it.
  EXPECT_THAT(lines, testing::IsSupersetOf({"walk 3 3 +", "walked 1 1 .", "walking 1 1 .", "walks 1 1 ."}));
  const auto walk = static_cast<std::size_t>(std::ranges::find(lines, "walk 3 3 +") - lines.begin());
  // In the order of terms "walked" directly follows "walk", so the next row must refer to the key
  // of this one.
  EXPECT_EQ(Number(terms, walk + 1, U"Parent"), Number(terms, walk, U"Key"));
}

TEST_P(TextsTest, CreatesBagsOfWords) {
  AddTexts(kAnimals);
  const TextsReply reply = AskTexts(address, {"TEXTS"}, Asking(TxtParseParms::kBagOfWords));
  EXPECT_EQ(reply.tables.size(), 1u);
  const QJTable cells = Rows(reply, TxtParseParms::kBagOfWords, {U"_document_", U"_termnum_"});
  EXPECT_THAT(Lines(cells, {U"_document_", U"_termnum_"}),
              ElementsAre("100 1", "100 2", "101 1", "101 2", "102 3", "103 1", "103 3"));
  // A cell is log2(count + 1) times the weight of the term: log2(3) * 0.540852 = 0.857230. For a
  // single "bird" the factor is log2(2) = 1, so the weight itself remains.
  EXPECT_NEAR(Number(cells, 1, U"_count_"), 0.857230, 1e-6);  // dog, twice
  EXPECT_NEAR(Number(cells, 2, U"_count_"), 0.207519, 1e-6);
}

// Three subjects without common words.
std::vector<std::string> Subjects() {
  const std::string words[] = {"apple pear plum cherry peach melon lemon orange banana grape fig date",
                               "hammer saw drill nail screw pliers wrench chisel file clamp",
                               "violin flute drum trumpet harp cello oboe piano"};
  // Each subject has as many texts as it has words: 12, 10 and 8. This makes 30 texts and 30
  // terms, and the matrix of terms and texts consists of three square blocks with equal cells.
  const std::size_t counts[] = {12, 10, 8};
  std::vector<std::string> texts;
  for (std::size_t i = 0; i < 3; ++i) texts.insert(texts.end(), counts[i], words[i]);
  return texts;
}

TEST_P(TextsTest, FindsSubjectsWithoutCommonWords) {
  AddTexts(Subjects());
  TextsRequest query =
      Asking(TxtParseParms::kTermsOfSvd | TxtParseParms::kTextsOfSvd | TxtParseParms::kTopics,
             TxtParseParms::kDontRotate);
  query.parameters.termWeight = query.parameters.cellWeight = 1;
  query.parameters.svdDimension = 3;
  TextsReply reply = AskTexts(address, {"TEXTS"}, query);
  const QJTable terms = Rows(reply, TxtParseParms::kTermsOfSvd, {U"_ID_"});
  ASSERT_EQ(terms.Rows(), 30u);
  std::map<std::int64_t, int> found;
  for (std::size_t row = 0; row < terms.Rows(); ++row) {
    for (const TextView column : {U"Col1", U"Col2", U"Col3"}) {
      // Values are counted after rounding to six decimals, which also joins zeros with small
      // rounding errors.
      ++found[std::lround(1e6 * Number(terms, row, column))];
    }
  }
  // A block of n equal rows has a singular vector with n values of 1 / sqrt(n): 0.288675 for 12,
  // 0.316228 for 10 and 0.353553 for 8. Every term has zeros in the two columns of the other
  // subjects, hence 30 * 2 = 60. Singular vectors are determined except for their sign, so the
  // minus of the second one is part of what this test fixes. The pairs are in ascending order, as
  // in the map.
  EXPECT_THAT(found, ElementsAre(testing::Pair(-316228, 10), testing::Pair(0, 60), testing::Pair(288675, 12),
                                 testing::Pair(353553, 8)));
  const QJTable texts = Rows(reply, TxtParseParms::kTextsOfSvd, {U"number"});
  ASSERT_EQ(texts.Rows(), 30u);
  EXPECT_NEAR(Number(texts, 0, U"Col1"), 1 / std::sqrt(12), 1e-6);
  // Texts have the order of the subjects, so the second subject starts at row 12 and the third at
  // row 22.
  EXPECT_NEAR(Number(texts, 12, U"Col2"), -1 / std::sqrt(10), 1e-6);
  EXPECT_NEAR(Number(texts, 29, U"Col3"), 1 / std::sqrt(8), 1e-6);
  const QJTable topics = Rows(reply, TxtParseParms::kTopics, {U"_topicid"});
  // The cutoffs lie below the nonzero values of their topics, about 0.289, 0.316 and 0.354, so the
  // words of a subject pass and the zeros do not.
  EXPECT_NEAR(Number(topics, 0, U"_termCutoff"), 0.26, 1e-9);
  EXPECT_NEAR(Number(topics, 1, U"_termCutoff"), 0.257, 1e-9);
  EXPECT_NEAR(Number(topics, 2, U"_termCutoff"), 0.254, 1e-9);

  // Clearing the flags also removes kDontRotate, so these topics are rotated. Their sequence is
  // not fixed, hence the comparison of names in any order.
  query.parameters.parseFlags = 0;
  query.parameters.tempTableFlags =
      TxtParseParms::kTopics | TxtParseParms::kProjections | TxtParseParms::kTermTopics;
  query.parameters.topicLabelCount = 2;
  reply = AskTexts(address, {"TEXTS"}, query);
  EXPECT_THAT(Lines(Rows(reply, TxtParseParms::kTopics, {U"_topicid"}), {U"_name"}),
              testing::UnorderedElementsAre("orange, cherry", "wrench, pliers", "trumpet, violin"));
  EXPECT_EQ(Rows(reply, TxtParseParms::kTermTopics).Rows(), 30u);
  const QJTable shares = Rows(reply, TxtParseParms::kProjections, {U"number"});
  ASSERT_EQ(shares.Rows(), 30u);
  for (std::size_t row = 0; row < 30; ++row) {
    double sum = 0;
    for (const TextView column : {U"Col1", U"Col2", U"Col3"}) sum += Number(shares, row, column);
    EXPECT_NEAR(sum, 1, 1e-9);  // a single topic
  }
  const Relay others = ForOtherClients(address);
  const TextsReply plain = AskTexts(others.address, {"TEXTS"}, query);
  // The one extra table is kMainTopics, which was not requested by a flag. Other clients do not
  // get it.
  EXPECT_EQ(plain.tables.size() + 1, reply.tables.size());
  EXPECT_FALSE(plain.tables.contains(TxtParseParms::kMainTopics));
  std::map<double, int> textsOf;
  const QJTable mainTopics = Rows(reply, TxtParseParms::kMainTopics);
  for (std::size_t row = 0; row < mainTopics.Rows(); ++row) ++textsOf[Number(mainTopics, row, U"_topicid")];
  for (std::size_t topic = 0; topic < 3; ++topic) {
    const std::string column = "Col" + std::to_string(topic + 1);
    int count = 0;
    // Topic ids start at 1, so topic 1 belongs to Col1. A text whose share in a column exceeds one
    // half must have that topic as its main topic.
    for (std::size_t row = 0; row < 30; ++row) count += Number(shares, row, FromAscii(column)) > 0.5;
    EXPECT_EQ(textsOf[static_cast<double>(topic) + 1], count);
  }
}

TEST_P(TextsTest, AppliesTermLists) {
  AddTexts({"Cats and cars.", "A cat, an automobile.", "The car is red."});
  AddTable("STOP", {{U"Term", {}, {"and", "a", "an", "The", "be", "is"}},
                    {U"Role", {}, {"", "", "", "", "", "Verb"}}});
  AddTable("SYNONYMS", {{U"Term", {}, {"car", "auto"}}, {U"Parent", {}, {"automobile", "automobile"}}});
  TextsRequest query = Asking(TxtParseParms::kTerms, TxtParseParms::kBaseForms | TxtParseParms::kOneRow);
  query.stopList = "STOP";
  query.synonyms = "SYNONYMS";
  const auto terms = [&] {
    const TextsReply reply = AskTexts(address, {"TEXTS"}, query);
    // Forms counted under another term are left out, so each line is a term with its complete
    // count.
    return Lines(AskRows(address, {.rows = {reply.tables.at(TxtParseParms::kTerms), U"_ispar ne '.'"},
                                   .order = {{U"Term"}}}),
                 {U"Term", U"Freq", U"NumDocs"});
  };
  // "cars", "automobile" and "car" count together as "automobile", although the list has just the
  // base form "car". The entry "The" also matches in another case.
  EXPECT_THAT(terms(), ElementsAre("automobile 3 3", "cat 2 2", "red 1 1"));
  query.stopList = "";
  query.startList = "STOP";
  // As a start list the same table has the opposite effect: its terms are the ones that remain.
  // "A" and "an" count as "a", twice in one text, and "is" appears as "be".
  EXPECT_THAT(terms(), ElementsAre("a 2 1", "and 1 1", "be 1 1", "the 1 1"));
}

// Of several synonyms the first one counts. The rows are long, so a grid distributes them in turns.
TEST_P(TextsTest, ReadsListsInTheirOrder) {
  AddTexts({"The car is red."});
  constexpr std::size_t kRows = 140;
  std::vector<std::string> terms(kRows, "none"), parents(kRows, "nothing");
  // The two entries are far apart, so different processes may read them. Taking them in any other
  // order than that of the table could make "second" the parent.
  terms[40] = terms[130] = "car";
  parents[40] = "first";
  parents[130] = "second";
  AddTable("SYNONYMS", {{U"Term", {}, terms},
                        {U"Parent", {}, parents},
                        {U"Note", {}, std::vector(kRows, std::string(30'000, 'x'))}});
  TextsRequest query = Asking(TxtParseParms::kTerms, TxtParseParms::kOneRow);
  query.synonyms = "SYNONYMS";
  const QJTable found = Rows(AskTexts(address, {"TEXTS"}, query), TxtParseParms::kTerms, {U"Term"});
  EXPECT_THAT(Lines(found, {U"Term"}), ElementsAre("car", "first", "is", "red", "the"));
}

// Synonym lists have roles in "TermRole", other lists in "Role".
TEST_P(TextsTest, ReadsTheColumnsOfEachKindOfList) {
  AddTexts({"The car, the cat."});
  AddTable("LIST", {{U"Term", {}, {"car", "cat"}},
                    {U"Parent", {}, {"truck", "truck"}},
                    {U"Role", {}, {"Verb", "Noun"}},
                    {U"TermRole", {}, {"Noun", "Verb"}}});
  TextsRequest query = Asking(TxtParseParms::kTerms, TxtParseParms::kRoles);
  const auto terms = [&] {
    return Lines(Rows(AskTexts(address, {"TEXTS"}, query), TxtParseParms::kTerms, {U"Term"}),
                 {U"Term", U"Role"});
  };
  query.synonyms = "LIST";
  // In TermRole "car" is a noun, as in the text, so it gets its parent, while "cat" is listed as a
  // verb and stays alone.
  EXPECT_THAT(terms(), ElementsAre("car Noun", "cat Noun", "the Det", "truck Noun"));
  query.synonyms = "";
  query.stopList = "LIST";
  // In Role it is the other way round: "cat" is listed as a noun and disappears, but the verb
  // "car" does not match the noun in the text.
  EXPECT_THAT(terms(), ElementsAre("car Noun", "the Det"));
}

TEST_P(TextsTest, ReplacesNumbersBySynonyms) {
  AddTexts({"Call 911 & wait 30 minutes.", "An emergency!"});
  AddTable("SYNONYMS", {{U"Term", {}, {"911", "&"}}, {U"Parent", {}, {"emergency", "and"}}});
  TextsRequest query = Asking(TxtParseParms::kTerms, TxtParseParms::kOneRow);
  query.synonyms = "SYNONYMS";
  const QJTable terms = Rows(AskTexts(address, {"TEXTS"}, query), TxtParseParms::kTerms, {U"Term"});
  // "emergency" counts twice, once for "911" and once for the word itself. The number 30 has no
  // synonym and is not a term.
  EXPECT_THAT(Lines(terms, {U"Term", U"Freq", U"_ispar"}),
              ElementsAre("& 1 .", "911 1 .", "an 1 ", "and 1 +", "call 1 ", "emergency 2 +", "minutes 1 ",
                          "wait 1 "));
}

TEST_P(TextsTest, DistinguishesRoles) {
  AddTexts({"They saw a saw.", "We walk a long walk."});
  const TextsReply reply = AskTexts(address, {"TEXTS"}, Asking(TxtParseParms::kTerms, TxtParseParms::kRoles));
  const std::vector<std::string> lines =
      Lines(Rows(reply, TxtParseParms::kTerms), {U"Term", U"Role", U"Freq"});
  EXPECT_THAT(lines, testing::IsSupersetOf({"saw Verb 1", "saw Noun 1", "walk Verb 1", "walk Noun 1"}));
}

// "bit" is a form of "bite", but hardly ever here. Other clients get the shortest base form.
TEST_P(TextsTest, CountsFormsOfSeveralWordsAsThemselves) {
  AddTexts({"The dog bit me.", "It is a bit slow.", "It is a bit loud.", "A bit more.",
            "They closed the door.", "A closed door."});
  const TextsRequest query = Asking(TxtParseParms::kTerms, TxtParseParms::kBaseForms);
  const auto terms = [&](const ServerAddress& server) {
    return Lines(Rows(AskTexts(server, {"TEXTS"}, query), TxtParseParms::kTerms),
                 {U"Term", U"Freq", U"_ispar"});
  };
  // "bit" occurs four times and stays a term without a parent, whereas "closed" is counted under
  // "close".
  EXPECT_THAT(terms(address), testing::IsSupersetOf({"bit 4 ", "close 2 +", "closed 2 ."}));
  const Relay others = ForOtherClients(address);
  EXPECT_THAT(terms(others.address), testing::IsSupersetOf({"bite 4 +"}));
}

TEST_P(TextsTest, HandlesUnusualTexts) {
  AddTexts({"", "", ""});
  EXPECT_EQ(Rows(AskTexts(address, {"TEXTS"}, Asking(TxtParseParms::kTerms | TxtParseParms::kBagOfWords)),
                 TxtParseParms::kTerms)
                .Rows(),
            0u);
  // Without any term the tables above are merely empty, but topics cannot be computed, so that
  // request fails.
  EXPECT_EQ(StatusOfRequest([&] { AskTexts(address, {"TEXTS"}, Asking(TxtParseParms::kTopics)); }),
            ZOLT_E_TEXTPARSE_TOO_FEW);
  TextsRequest query = Asking(TxtParseParms::kTerms);
  query.texts = U"number";
  EXPECT_TRUE(StatusOfRequest([&] { AskTexts(address, {"TEXTS"}, query); }).Failed());
  query.texts = U"nothing";
  EXPECT_EQ(StatusOfRequest([&] { AskTexts(address, {"TEXTS"}, query); }), ZOLT_E_VAR_NOT_FOUND);

  // Many texts that are all equal.
  AskDrop(address, "TEXTS");
  // Rows 0, 12 and 22 are the first of each subject, so every text has all 30 words.
  AddTexts(std::vector<std::string>(40, Subjects()[0] + ' ' + Subjects()[12] + ' ' + Subjects()[22]));
  query = Asking(TxtParseParms::kTopics | TxtParseParms::kProjections);
  query.parameters.termWeight = 1;
  query.parameters.svdDimension = 5;
  const TextsReply reply = AskTexts(address, {"TEXTS"}, query);
  // Equal texts vary in one direction only, yet the five requested topics are all returned.
  EXPECT_EQ(Rows(reply, TxtParseParms::kTopics).Rows(), 5u);
  EXPECT_EQ(Rows(reply, TxtParseParms::kProjections).Rows(), 40u);

  // More words per label than possible.
  query.parameters.topicLabelCount = std::numeric_limits<std::int32_t>::max();
  // A label cannot have more words than there are terms, so the huge count must not determine any
  // size.
  EXPECT_EQ(Rows(AskTexts(address, {"TEXTS"}, query), TxtParseParms::kTopics).Rows(), 5u);
}

TEST_P(TextsTest, AcceptsInvalidEncodings) {
  // The fixed seed gives the same texts in every run.
  std::mt19937 random(3);
  std::vector<std::string> texts(200);
  for (std::string& text : texts) {
    // Two of three bytes are arbitrary, including nulls. The others come from a short list with
    // separators and the first two bytes of a longer UTF-8 character, so that words and incomplete
    // characters are frequent.
    while (text.size() < 150)
      text += static_cast<char>(random() % 3 ? random() % 256 : " .\xE2\x80'A"[random() % 6]);
  }
  AddTexts(texts);
  for (const char* const language : {"english", "french", "japanese", "turkish"}) {
    // The request is built anew for each language, because copy_n writes no terminator: "french"
    // written over "english" would leave "frenchh".
    TextsRequest query =
        Asking(TxtParseParms::kTopics | TxtParseParms::kBagOfWords,
               TxtParseParms::kBaseForms | TxtParseParms::kRoles | TxtParseParms::kNounGroups);
    query.parameters.entity = 2;
    std::copy_n(language, std::strlen(language), query.parameters.language);
    EXPECT_EQ(Rows(AskTexts(address, {"TEXTS"}, query), TxtParseParms::kTopics).Rows(), 10u) << language;
  }
}

TEST_P(TextsTest, RenamesClashingTopicColumns) {
  const std::vector<std::string> texts = Subjects();
  AddTable("TEXTS", {{U"body", {}, texts}, {U"col1", std::vector<double>(texts.size(), 7)}});
  TextsRequest query = Asking(TxtParseParms::kProjections);
  query.documents = U"col1";
  query.parameters.svdDimension = 2;
  const QJTable rows = Rows(AskTexts(address, {"TEXTS"}, query), TxtParseParms::kProjections);
  std::vector<Text> names;
  for (const QJTabColumn& column : rows.Columns()) names.emplace_back(column.Name());
  // Names clash regardless of case, so "Col1" cannot stand beside "col1". The column of the
  // documents keeps its name and the topic gets a suffix; "Col2" has no clash and stays.
  EXPECT_THAT(names, ElementsAre(U"col1", U"Col1_2", U"Col2"));
  EXPECT_EQ(rows.Columns()[0].Numbers()[0], 7);
}

TEST_P(TextsTest, AddsSentimentToProjections) {
  std::vector<std::string> texts = Subjects();
  texts[0] += " wonderful", texts[1] += " awful", texts[2] = "";
  AddTexts(texts);
  TextsRequest query = Asking(TxtParseParms::kProjections, TxtParseParms::kSentiment);
  // There is no column `unknown`, and the request succeeds nevertheless. `body` follows the
  // document number in the result.
  query.carried = {U"body", U"unknown"};
  query.parameters.svdDimension = 2;
  const QJTable rows = Rows(AskTexts(address, {"TEXTS"}, query), TxtParseParms::kProjections, {U"number"});
  ASSERT_EQ(rows.Rows(), 30u);
  EXPECT_EQ(rows.Columns()[1].TextAt(1), texts[1]);
  EXPECT_GT(Number(rows, 0, U"SentimentProb"), 0.5);
  EXPECT_LT(Number(rows, 1, U"SentimentProb"), 0.5);
  // An empty text is neutral, with a probability of exactly one half, and keeps its row with zeros
  // for topics.
  EXPECT_EQ(Number(rows, 2, U"SentimentProb"), 0.5);
  EXPECT_EQ(Number(rows, 2, U"Col1"), 0);
}

TEST_P(TextsTest, CompressesItsTables) {
  std::vector<std::string> texts;
  const auto word = [](char i) { return std::string("kro") + static_cast<char>('a' + i % 26) + "bik"; };
  for (char i = 0; i < 30; ++i) texts.push_back(word(i) + "; " + word(i + 1) + "; " + word(i * 7));
  AddTexts(texts);
  constexpr std::uint32_t kTables = TxtParseParms::kTerms | TxtParseParms::kBagOfWords |
                                    TxtParseParms::kTopics | TxtParseParms::kProjections;
  TextsRequest query = Asking(kTables);
  query.parameters.svdDimension = 2;
  const TextsReply plain = AskTexts(address, {"TEXTS"}, query);
  query.isCompressed = true;
  // The reply is a temporary, but it lives as long as the loop because `tables` is its data
  // member.
  for (const auto& [flag, table] : AskTexts(address, {"TEXTS"}, query).tables) {
    const bool staysPlain = flag == TxtParseParms::kProjections || flag == TxtParseParms::kMainTopics;
    // Asking for compression creates a copy if a table is not yet compressed, so an empty name
    // shows that it already was. The two tables of texts stay uncompressed.
    EXPECT_EQ(AskCompression(address, {table}, CompressionMode::Compress).copy.empty(), !staysPlain) << flag;
    // Compression must change neither the values nor the sequence of the rows.
    EXPECT_EQ(RowLines(AskRows(address, {.rows = {table}})),
              RowLines(AskRows(address, {.rows = {plain.tables.at(flag)}})));
  }
}

}  // namespace
}  // namespace zolt
