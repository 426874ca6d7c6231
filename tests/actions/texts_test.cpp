// What texts are about: terms, how much they tell, and how they go together.
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

#include "client/rows.h"
#include "client/texts.h"
#include "tests/service_fixture.h"
#include "tests/test_rows.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Parms = TxtParseParms;

class TextsTest : public ServiceTest {
 protected:
  void AddRows(const std::string& name, const std::vector<TestColumn>& columns) const {
    const TestRows rows(columns);
    const auto length = static_cast<std::int32_t>(rows.Layout().RowLength());
    TableUpload upload(address, name, *rows.Layout().Columns(), {.recordLength = length});
    const std::size_t step = rows.Count() / 8 + 1;
    for (std::size_t begin = 0; begin < rows.Count(); begin += step)
      upload.Send(rows.Bytes(begin, begin + step));
    upload.Finish();
  }
  void AddTexts(const std::vector<std::string>& texts) const {
    std::vector<double> numbers(texts.size());
    for (std::size_t i = 0; i < texts.size(); ++i) numbers[i] = static_cast<double>(100 + i);
    AddRows("TEXTS", {{U"body", {}, texts}, {U"number", numbers}});
  }

  static TextsQuestion Asking(std::uint32_t tables, std::uint32_t flags = 0) {
    TextsQuestion question{.texts = U"body", .documents = U"number"};
    question.parameters.tempTableFlags = tables;
    question.parameters.parseFlags = flags;
    question.parameters.reduceFreq = 1;
    return question;
  }
  QJTable Rows(const TextsReply& reply, std::uint32_t table, const std::vector<Text>& order = {}) const {
    return AskRows(address, {.rows = {reply.tables.at(table)}, .order = order});
  }

  static double Number(const QJTable& table, std::size_t row, TextView name) {
    for (const QJTabColumn& column : table.Columns()) {
      if (column.Name() == name) return column.Numbers()[row];
    }
    ADD_FAILURE() << "There is no such column.";
    return kMissing;
  }
  // Such as "cat 3 2": a term with its numbers.
  static std::vector<std::string> Lines(const QJTable& table, const std::vector<TextView>& names) {
    std::vector<std::string> lines;
    for (std::size_t row = 0; row < table.Rows(); ++row) {
      std::string line;
      for (const TextView name : names) {
        for (const QJTabColumn& column : table.Columns()) {
          if (column.Name() != name) continue;
          if (!line.empty()) line += ' ';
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

TEST_P(TextsTest, WeighsTermsByTheirSpread) {
  AddTexts(kAnimals);
  const QJTable terms = Rows(AskTexts(address, {"TEXTS"}, Asking(Parms::kTerms)), Parms::kTerms, {U"Term"});
  EXPECT_THAT(Lines(terms, {U"Term", U"Attribute", U"Freq", U"NumDocs", U"_keep", U"Key", U"_ispar"}),
              ElementsAre("bird Alpha 3 3 Y 1 ", "dog Alpha 3 2 Y 2 ", "fish Alpha 4 2 Y 3 "));
  EXPECT_NEAR(Number(terms, 0, U"Weight"), 0.207519, 1e-6);
  EXPECT_NEAR(Number(terms, 1, U"Weight"), 0.540852, 1e-6);
  EXPECT_NEAR(Number(terms, 2, U"Weight"), 0.594361, 1e-6);
}

TEST_P(TextsTest, CountsFormsAsTheirBase) {
  AddTexts({"She walks.", "He walked.", "They are walking."});
  TextsReply reply = AskTexts(address, {"TEXTS"}, Asking(Parms::kTerms, Parms::kBaseForms));
  const QJTable terms = Rows(reply, Parms::kTerms, {U"Term"});
  const std::vector<std::string> lines = Lines(terms, {U"Term", U"Freq", U"NumDocs", U"_ispar"});
  EXPECT_THAT(lines, testing::IsSupersetOf({"walk 3 3 +", "walked 1 1 .", "walking 1 1 .", "walks 1 1 ."}));
  const auto walk = static_cast<std::size_t>(std::ranges::find(lines, "walk 3 3 +") - lines.begin());
  EXPECT_EQ(Number(terms, walk + 1, U"Parent"), Number(terms, walk, U"Key"));
}

}  // namespace
}  // namespace zolt
