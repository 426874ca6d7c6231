// Score programs of models, compared with the server's own predictions.
#include "numeric/likelihood/family.h"
#include "tests/actions/models_fixture.h"
#include "tests/relay.h"

namespace zolt {
namespace {

class ModelProgramsTest : public ModelsTest {
 protected:
  // Returns the number of rows with a prediction.
  int ExpectPredictions(ModelRequest query, const Selection& rows = {"M"}, std::int32_t flags = 0) {
    query.parameters.fitModelFlags |= QJPLIM_FITMODEL_PARMS::kCopyAllColumns;
    const bool isLinear = query.parameters.distribution == Family::kNone;
    query.parameters.scoreVarFlags = isLinear ? 0x1 : 0x80;
    query.scoreCode.emplace().flags = flags;
    const ModelResult answer = Fit(query, rows);
    const QJTable* const code = answer.Find(U"CodeGen");
    if (!code) return ADD_FAILURE() << "The reply contains no program.", 0;
    std::string program;
    for (std::size_t i = 0; i < code->Rows(); ++i) (program += code->Columns()[0].TextAt(i)) += '\n';
    SCOPED_TRACE(program);
    const QJTable both = Collect(*OpenScores(
        address, {{answer.temporaryTables.at(0)}, FromUtf8(program), {isLinear ? U"_PRED_" : U"_ILINK_"}}));
    if (both.Columns().size() != 2) return ADD_FAILURE() << "The program returns no predictions.", 0;
    int found = 0;
    for (std::size_t i = 0; i < both.Rows(); ++i) {
      const double predicted = both.Columns()[0].Numbers()[i], expected = both.Columns()[1].Numbers()[i];
      EXPECT_EQ(IsMissing(predicted), IsMissing(expected)) << i;
      if (IsMissing(expected)) continue;
      EXPECT_NEAR(predicted, expected, 1e-14 * std::max(std::abs(expected), 1.0)) << i;
      ++found;
    }
    return found;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, ModelProgramsTest, kProcesses);

TEST_P(ModelProgramsTest, MatchThePredictionsOfTheServer) {
  AddMeasures(true);
  const std::vector<std::vector<Text>> effects{
      {U"x"}, {U"size"}, {U"x", U"z"}, {U"z", U"size"}, {U"size", U"type"}};
  const ModelRequest linear{
      .response = U"y", .effects = effects, .classes = {U"size", U"type"}, .offset = U"w"};
  const int complete = ExpectPredictions(linear);
  EXPECT_GT(complete, 30);
  EXPECT_LT(complete, 50);
  EXPECT_EQ(
      ExpectPredictions(linear, {"M"}, QJPLIM_CODEGEN_PARMS::kComments | QJPLIM_CODEGEN_PARMS::kRowPerLine),
      complete);
  EXPECT_EQ(ExpectPredictions(linear, {"M"}, QJPLIM_CODEGEN_PARMS::kKeepBlanks), complete);

  ModelRequest withMissing = linear;
  withMissing.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kUseMissing;
  EXPECT_EQ(ExpectPredictions(withMissing), 50);

  Selection rows{.table = "M"};
  rows.by.columns = {U"type"};
  ModelRequest grouped{.response = U"y", .effects = {{U"x"}, {U"z"}, {U"x", U"size"}}, .classes = {U"size"}};
  EXPECT_GT(ExpectPredictions(grouped, rows), 30);
  grouped.parameters.fitModelFlags = QJPLIM_FITMODEL_PARMS::kSelect;
  EXPECT_GT(ExpectPredictions(grouped, rows), 30);
  grouped.parameters.fitModelFlags |= QJPLIM_FITMODEL_PARMS::kUseMissing;
  rows.by.columns = {U"f", U"type"};
  EXPECT_EQ(ExpectPredictions(grouped, rows), 50);
}

TEST_P(ModelProgramsTest, SupportAllLinks) {
  AddMeasures();
  const std::pair<Family::Kind, std::vector<Link::Kind>> kModels[] = {
      {Family::kGamma, {Link::kLog, Link::kIdentity, Link::kReciprocal, Link::kPowerMinus2, Link::kPower}},
      {Family::kBinary, {Link::kLogit, Link::kProbit, Link::kCLogLog, Link::kLogLog}},
      {Family::kWeibull, {Link::kLog}},
      {Family::kFoldedNormal, {Link::kIdentity}}};
  for (const auto& [family, links] : kModels) {
    ModelRequest query{.response = family == Family::kBinary ? U"type" : U"y",
                       .effects = {{U"x"}, {U"z"}},
                       .linkPower = 0.5};
    query.parameters.distribution = family;
    for (const Link::Kind link : links) {
      SCOPED_TRACE(link);
      query.parameters.linkFunction = link;
      EXPECT_EQ(ExpectPredictions(query), 50);
    }
  }
}

// If the fit has failed, the program returns missing predictions.
TEST_P(ModelProgramsTest, PredictNothingWithoutAModel) {
  AddTable("M", {{U"group", {1, 1, 1, 1, 2, 2, 2, 2, 3, 3}},
                 {U"x", {1, 2, 3, 4, 1, 2, 3, 4, 1, 2}},
                 // X separates the events of the first group.
                 {U"y", {0, 0, 1, 1, 0, 1, 0, 1, kMissing, kMissing}}});
  ModelRequest query{.response = U"y", .effects = {{U"x"}}};
  query.parameters.distribution = Family::kBinary;
  query.scoreCode.emplace();
  Selection rows{.table = "M"};
  rows.by.columns = {U"group"};
  const Text program = FromUtf8(std::string(Fit(query, rows).Find(U"CodeGen")->Columns()[0].Texts()));
  const QJTable predicted = Collect(*OpenScores(address, {{"M"}, program, {U"group"}}));
  for (std::size_t i = 0; i < predicted.Rows(); ++i) {
    const double group = Numbers(predicted, U"group")[i], chance = Numbers(predicted, U"P_y")[i];
    EXPECT_EQ(IsMissing(chance), group == 3) << i;
    EXPECT_TRUE(group != 1 || std::abs(chance - 0.5) > 0.49) << i << ": " << chance;
  }
  EXPECT_EQ(predicted.Rows(), 10u);
}

// Programs predict no rows that the fit would have skipped. For our own client they also predict rows without
// a response.
TEST_P(ModelProgramsTest, RequireOffsetAndResponse) {
  AddTable("M", {{U"x", {1, 2, 3, 4, 5, 6, 7, 8}},
                 {U"away", {0, 0, 1, kMissing, 0, 1, 0, 1}},
                 {U"y", {0, 1, 0, 1, 0, 1, 2, kMissing}}});
  ModelRequest query{.response = U"y", .effects = {{U"x"}}, .offset = U"away"};
  query.parameters.distribution = Family::kBinary;
  query.scoreCode.emplace();
  EXPECT_EQ(ExpectPredictions(query, {"M", U"y < 2"}), 6);
  const Relay others = ForOtherClients(address);
  for (const ServerAddress& server : {address, others.address}) {
    const ModelResult answer = AskFitModel(server, {"M", U"y < 2"}, query);
    const Text program = FromUtf8(std::string(answer.Find(U"CodeGen")->Columns()[0].Texts()));
    const QJTable predicted = Collect(*OpenScores(address, {{"M"}, program, {U"x"}}));
    ASSERT_EQ(predicted.Rows(), 8u);
    for (std::size_t i = 0; i < predicted.Rows(); ++i) {
      const double x = Numbers(predicted, U"x")[i];
      const bool lacksResponse = server.port == others.address.port && x > 6;
      EXPECT_EQ(IsMissing(Numbers(predicted, U"P_y")[i]), x == 4 || lacksResponse) << x;
    }
  }
}

// Statements with which users of a client can request the model again.
TEST_P(ModelProgramsTest, IncludeTheStatementsOfTheirRequest) {
  AddMeasures();
  ModelRequest query{.response = U"type",
                     .effects = {{U"x"}, {U"size"}, {U"x", U"size"}},
                     .classes = {U"size"},
                     .weight = U"w"};
  query.parameters.distribution = Family::kBinary;
  query.parameters.linkFunction = Link::kProbit;
  query.scoreCode.emplace().flags = QJPLIM_CODEGEN_PARMS::kStatements;
  Selection rows{.table = "M"};
  rows.by.columns = {U"f"};
  const ModelResult answer = Fit(query, rows);
  EXPECT_TRUE(answer.Find(U"CodeGen"));
  const QJTable* const statements = answer.Find(U"VorpelCode");
  ASSERT_TRUE(statements);
  std::string text;
  for (std::size_t i = 1; i < statements->Rows(); ++i) {
    const std::string_view line = statements->Columns()[0].TextAt(i);
    (text += line.substr(std::min(line.find_first_not_of(' '), line.size()))) += '\n';
  }
  EXPECT_EQ(text,
            "proc vorpel;\ntable zolt.M;\nlogistic type\n(size)\n= x\nsize\nx*size\n"
            "/ groupby = f chisq noclprint=0 weight=w link=probit ;\nrun;\n");
}

// Names and levels must be quoted, so that they can't change the program.
TEST_P(ModelProgramsTest, QuoteNamesAndLevels) {
  const Text kind = U"kind of 'pipe' */", length = U"net length";
  RowLayout layout;
  layout.AddChrVar(kind, 12);
  layout.AddNumVar(length);
  layout.AddNumVar(U"the price");
  TableUpload upload(address, "M", *layout.Columns(), {.recordLength = std::int32_t(layout.RowLength())});
  const std::string_view kinds[] = {"5\" (wide", "O'Neil", "a  b */ ;", "'';"};
  for (int i = 0; i < 40; ++i) {
    RowWriter writer(layout);
    writer.Add(kinds[i % 4]);
    writer.Add(i * 7 % 11);
    writer.Add(i % 4 * 2.5 + i * 5 % 13);
    upload.Send(writer.Take());
  }
  upload.Finish();
  ModelRequest query{.response = U"the price", .effects = {{length}, {kind}, {length, kind}}};
  query.scoreCode.emplace().flags = QJPLIM_CODEGEN_PARMS::kOnlyStatements;
  const std::string statements(Fit(query).Find(U"VorpelCode")->Columns()[0].Texts());
  EXPECT_NE(statements.find("'net length'n*'kind of ''pipe'' */'n"), statements.npos) << statements;
  EXPECT_EQ(ExpectPredictions(query, {"M"}, QJPLIM_CODEGEN_PARMS::kComments), 40);
  Selection rows{.table = "M"};
  rows.by.columns = {kind};
  EXPECT_EQ(ExpectPredictions({.response = U"the price", .effects = {{length}}}, rows), 40);
}

// Columns may have the names that programs choose for their own variables.
TEST_P(ModelProgramsTest, ChooseUnusedVariableNames) {
  std::vector<Column> columns{{U"i", {}}, {U"_i_", {}}, {U"_linp_", {}}, {U"y", {}}};
  for (int i = 0; i < 30; ++i) {
    const double row[] = {i % 3 + 0., i * 7 % 11 + 0., i * 5 % 13 + 0., i * 29 % 17 + 0.};
    for (std::size_t k = 0; k < columns.size(); ++k) columns[k].values.push_back(row[k]);
  }
  AddTable("M", columns);
  EXPECT_EQ(
      ExpectPredictions(
          {.response = U"y", .effects = {{U"i"}, {U"_i_"}, {U"_linp_", U"_i_"}}, .classes = {U"i", U"_i_"}}),
      30);
}

}  // namespace
}  // namespace zolt
