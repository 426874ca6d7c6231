// What the command line shows of models besides their numbers, and how it selects their inputs.
#include <cmath>
#include <cstring>
#include <iomanip>
#include <random>
#include <sstream>

#include "client/columns.h"
#include "client/models.h"
#include "tests/server/client_program.h"

namespace zolt {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class ModelCommands : public ClientProgram {
 protected:
  void Load(const std::string& lines, const std::string& table = "t") const {
    std::ofstream(file) << lines;
    ASSERT_EQ(Run("zolt load " + file + ' ' + table).exitCode, 0);
  }
  std::string TextOf(const std::string& command) const { return Run(command).text; }
  // Returns how many rows of the table "new" the saved model m predicts correctly.
  int CountRight() const {
    const std::string text =
        TextOf("zolt predict new m --into p --replace; zolt count p --where 'y = y_predicted'");
    return std::stoi(text.substr(text.rfind('\n', text.size() - 2) + 1));
  }
};

TEST_F(ModelCommands, ShowTheBranchOfMissingValues) {
  std::string lines = "y,x,kind\n";
  for (int i = 0; i < 60; ++i) {
    const std::string x = i % 6 == 0 ? "" : std::to_string(i);
    lines += (i % 6 == 0 || i < 20 ? "a,"
              : i < 40             ? "b,"
                                   : "c,") +
             x +
             (i % 5 == 0 ? ",\n"
              : i < 30   ? ",n\n"
                         : ",m\n");
  }
  Load(lines);
  // The ranges are those of the node, and missing values follow the branch of the lowest ones.
  EXPECT_EQ(TextOf("zolt tree t y = x"),
            "all: 60 rows, a 43.3%\n"
            "  x 19.5 to 59: 34 rows, b 50.0%\n"
            "    x 39.5 to 59: 17 rows, c 100.0%\n"
            "    x 19.5 to 39.5: 17 rows, b 100.0%\n"
            "  x 1 to 19.5 or missing: 26 rows, a 100.0%\n");
  EXPECT_THAT(TextOf("zolt tree t kind = x --where 'x > 0'"), Not(HasSubstr("missing")));
  EXPECT_THAT(TextOf("zolt tree t x = kind"), AllOf(HasSubstr(" or missing: "), Not(HasSubstr("()"))));
}

TEST_F(ModelCommands, SeparateMissingValuesFromTheLowest) {
  std::string lines = "y,spent,paid\n";
  for (int i = 0; i < 60; ++i) {
    lines += i % 3 == 0 ? "churned,,\n" : "active," + std::to_string(i % 3) + ",1\n";
  }
  Load(lines);
  EXPECT_EQ(TextOf("zolt tree t y = spent"),
            "all: 60 rows, active 66.7%\n"
            "  spent 1 to 2: 40 rows, active 100.0%\n"
            "  spent missing: 20 rows, churned 100.0%\n");
  EXPECT_THAT(TextOf("zolt tree t y = paid"), HasSubstr("  paid 1: 40 rows, "));
  // Numbers below all known ones aren't missing.
  Load("y,spent,paid\nactive,0.5,0.5\nchurned,,\n", "new");
  for (const std::string command : {"tree", "forest"}) {
    Run("zolt " + command + " t y --model m --replace");
    EXPECT_EQ(CountRight(), 2) << command;
  }
}

TEST_F(ModelCommands, KeepSplitsThatChangeTheSharesOfClasses) {
  std::string lines = "bad,late,damaged,noise\n";
  for (int i = 0; i < 2000; ++i) {
    const bool isLate = i % 2 == 1, isDamaged = i / 2 % 2 == 1;
    const int bad = 10 + 100 * isLate + 90 * isDamaged;  // of 500 rows
    lines += std::string(i / 4 < bad ? "yes," : "no,") + (isLate ? "yes," : "no,") +
             (isDamaged ? "yes," : "no,") + std::to_string(i * 37 % 101) + '\n';
  }
  Load(lines);
  EXPECT_EQ(TextOf("zolt tree t bad"),
            "all: 2000 rows, no 79.0%\n"
            "  late in (yes): 1000 rows, no 69.0%\n"
            "    damaged in (yes): 500 rows, no 60.0%\n"
            "    damaged in (no): 500 rows, no 78.0%\n"
            "  late in (no): 1000 rows, no 89.0%\n"
            "    damaged in (yes): 500 rows, no 80.0%\n"
            "    damaged in (no): 500 rows, no 98.0%\n");
  std::minstd_rand random(1);
  const auto any = [&](unsigned count) { return std::to_string(random() / 1000 % count); };
  lines = "y,a,b\n";
  for (int i = 0; i < 1000; ++i) lines += 'y' + any(2) + ',' + any(500) + ',' + any(500) + '\n';
  Load(lines, "noise");
  EXPECT_EQ(TextOf("zolt tree noise y | wc -l"), "3\n");
  // Small groups aren't chance if the column determines the class.
  lines = "kind,x\n";
  for (int i = 0; i < 24; ++i) lines += "k" + std::to_string(i / 3) + ',' + std::to_string(i / 3) + '\n';
  Load(lines, "clear");
  EXPECT_EQ(TextOf("zolt tree clear kind = x | grep -c ' 100.0%'"), "8\n");
  lines = "kind,x\n";
  for (int i = 0; i < 240; ++i) lines += (i / 30 % 2 == 0 ? "a," : "b,") + std::to_string(i) + '\n';
  Load(lines, "stripes");
  EXPECT_EQ(TextOf("zolt tree stripes kind = x | grep -c ' 100.0%'"), "8\n");
  lines = "bought,customer,seen\n";
  for (int i = 0; i < 400; ++i) {
    const int bought[] = {17, 20, 42, 65};  // of 100 rows
    lines += (i / 4 < bought[i % 4] ? "yes," : "no,") + std::string(i % 4 < 2 ? "old," : "new,") +
             (i % 2 == 0 ? "in shop\n" : "online\n");
  }
  Load(lines, "offers");
  EXPECT_THAT(TextOf("zolt tree offers bought"), HasSubstr("    seen in (online): 100 rows, yes 65.0%\n"));
}

TEST_F(ModelCommands, DistinguishClassesOfLongNumbers) {
  std::string lines = "at,place,y,is\n";
  for (int i = 0; i < 30; ++i) {
    const std::string level = std::to_string(i % 3);
    lines += "170000000" + level + "000,-122.4194155" + level + ',' + level + ',' +
             (i % 3 == 0 ? "1700000000000" : "1700000001000") + '\n';
  }
  Load(lines);
  for (const std::string column : {"at", "place"}) {
    const std::string fit = "zolt fit t y = " + column + " --class " + column;
    Run(fit + " --into p --replace; " + fit + " --code > " + file + "; zolt derive t --read " + file +
        " --keep y --only P_y --into q --replace");
    EXPECT_EQ(TextOf("zolt rows p --where 'abs(y - y_predicted) < 1e-9' --csv | wc -l"), "31\n") << column;
    EXPECT_EQ(TextOf("zolt rows q --where 'abs(y - P_y) < 1e-9' --csv | wc -l"), "31\n") << column;
  }
  // The same holds for the two levels of a response.
  Run("zolt fit t is = y --distribution binary --into p --replace");
  EXPECT_THAT(TextOf("zolt count p --by is_predicted --csv"), HasSubstr("1700000001000,20"));
}

TEST_F(ModelCommands, KeepTheDigitsOfTinyEstimates) {
  std::string lines = "x,y\n";  // the intercept and the slope nearly cancel each other
  for (int i = 1; i <= 30; ++i) lines += std::to_string(1'000'000 + i) + ",-" + std::to_string(i) + "e-11\n";
  Load(lines);
  Run("zolt derive t 'z = y/3' --keep x --into thirds; zolt fit thirds z = x --into p --replace");
  EXPECT_EQ(TextOf("zolt count p --where 'abs(z_predicted/z - 1) < 1e-9'"), "30\n");
}

TEST_F(ModelCommands, OmitNamesAndNumbersOfRows) {
  std::string lines = ",y,x,name\n";  // other programs number the rows in a first column without a name
  for (int i = 0; i < 300; ++i) {
    lines += std::to_string(i + 1) + ',' + std::string(i % 7 < 3 ? "no" : "yes") + ',' +
             std::to_string(i % 7) + ",name " + std::to_string(i) + '\n';
  }
  Load(lines);
  const std::string note = "Not used as inputs, because they name or number the rows: column1, name.";
  for (const std::string command : {"tree", "forest", "network"}) {
    EXPECT_THAT(TextOf("zolt " + command + " t y --model m --replace"), HasSubstr(note)) << command;
    EXPECT_LT(AskColumnInfo(address, "M").size(), 50) << command;
    EXPECT_THAT(
        TextOf("zolt predict t m --keep y --into p --replace; zolt count p --where 'y = y_predicted'"),
        testing::EndsWith("300\n"));
    EXPECT_THAT(TextOf("zolt " + command + " t y = x"), Not(HasSubstr("Not used")));
  }
}

// R writes row numbers into a first column without a name.
TEST_F(ModelCommands, OmitRowNumbers) {
  std::string lines = ",y,x\n";
  for (int i = 0; i < 60; ++i)
    lines += std::to_string(i) + (i < 30 ? ",no," : ",yes,") + std::to_string(i * 7 % 10) + '\n';
  Load(lines);
  for (const std::string command : {"tree", "forest", "network"}) {
    EXPECT_THAT(TextOf("zolt " + command + " t y"), HasSubstr("name or number the rows: column1."));
  }
  EXPECT_THAT(TextOf("zolt tree t y = column1"), HasSubstr("yes 100.0%"));
}

TEST_F(ModelCommands, TellIfTreesDontKnowACategory) {
  const auto load = [&](const std::string& last, const std::string& table) {
    std::string lines = "y,x,sort\n";
    for (int i = 0; i < 90; ++i) {
      const int sort = i % 3;
      lines += std::to_string(sort + i % 2 * 0.1) + ',' + std::to_string(i % 2) + ',' +
               (sort == 0   ? "a"
                : sort == 1 ? "b"
                            : last) +
               '\n';
    }
    Load(lines, table);
  };
  load("c", "t");
  load("C", "new");
  for (const std::string command : {"tree", "forest"}) {
    const std::string train = "zolt " + command + " t y = x sort --number --model m --replace";
    EXPECT_THAT(TextOf(train + " --into p"), Not(HasSubstr("know"))) << command;
    EXPECT_THAT(TextOf("zolt predict new m"),
                HasSubstr("30 of 90 rows have a category that the model doesn't "))
        << command;
    EXPECT_THAT(TextOf("zolt predict t m"), Not(HasSubstr("know"))) << command;
  }
}

// Only classes in the model must have values.
TEST_F(ModelCommands, IgnoreClassesThatAreNotInTheModel) {
  std::string lines = "y,x,ward\n";
  for (int i = 0; i < 20; ++i)
    lines += std::to_string(i * 7 % 9) + ',' + std::to_string(i) + ',' + (i % 2 ? "" : "3") + '\n';
  Load(lines);
  const std::string fit = "zolt fit t y = x --csv --show description";
  EXPECT_EQ(TextOf(fit + " --class ward"), TextOf(fit));
  EXPECT_NE(Run(fit + " --class wart").exitCode, 0);
}

TEST_F(ModelCommands, ExplainHowNumbersWithFewValuesAreUsed) {
  std::string lines = "y,x,z\n";
  for (int i = 0; i < 80; ++i)
    lines += std::to_string(i % 8 / 4) + ',' + std::to_string(i % 8) + ',' + std::to_string(i) + '\n';
  Load(lines);
  EXPECT_THAT(TextOf("zolt tree t y = x"),
              HasSubstr("The values of y are treated as classes. Use --number "));
  EXPECT_THAT(TextOf("zolt forest t y = x"), HasSubstr("The values of y are treated as classes."));
  EXPECT_THAT(TextOf("zolt network t y = x"),
              HasSubstr("The values of y are treated as numbers. Use --class y "));
  for (const char* const command : {"tree t y = x --number", "tree t y = x --class y", "tree t z = x",
                                    "network t y = x --class y", "network t z = x"}) {
    EXPECT_THAT(TextOf(std::string("zolt ") + command), Not(HasSubstr("treated"))) << command;
  }
  EXPECT_EQ(TextOf("zolt fit t y = z --class y"), TextOf("zolt fit t y = z --distribution binary"));
  Load("y,x\na,1\nb,2\nc,3\n", "texts");
  for (const char* const command :
       {"fit t x = z --class x", "fit t x = z --distribution binary", "tree texts y = x --number"}) {
    EXPECT_THAT(
        TextOf(std::string("zolt ") + command),
        HasSubstr("use 'zolt tree' without --number. To fit numbers, use neither --class nor "
                  "--distribution binary for them. If they are among texts, load them with --number."));
  }
  Load("y,x\n1.5,1\n2.25,2\n3.5,3\n4.75,4\n5.5,5\n", "few");  // each value occurs once
  EXPECT_THAT(TextOf("zolt tree few y = x"), HasSubstr("all: 5 rows, mean 3.5"));
}

TEST_F(ModelCommands, ReportRowsWithoutPredictions) {
  std::string lines = "y,x,kind\n";
  for (int i = 0; i < 40; ++i) {
    lines += std::string(i % 8 < 4 ? "no," : "yes,") + (i % 10 == 0 ? "" : std::to_string(i % 8)) +
             (i % 2 == 0 ? ",a\n" : ",b\n");
  }
  Load(lines);
  Load("x,kind,value\n1,a,\n,b,\n2,c,\n,c,\n3,b,\n", "new");  // programs have "value" in their comments
  const std::string inputs = "4 of 40 rows have no prediction: an input is missing.";
  EXPECT_THAT(TextOf("zolt network t y --model m"), AllOf(HasSubstr(inputs), HasSubstr("--impute mean")));
  EXPECT_THAT(TextOf("zolt predict t m --into p"), HasSubstr(inputs));
  EXPECT_THAT(TextOf("zolt fit t y = x kind --model f; zolt predict t f --csv"), HasSubstr(inputs));
  for (const std::string model : {"m", "f"}) {
    EXPECT_THAT(
        TextOf("zolt predict new " + model),
        HasSubstr("3 of 5 rows have no prediction: in 2 an input is missing, in 1 it has a value that "
                  "the model doesn't know."));
    EXPECT_THAT(TextOf("zolt copy new --keep x --into few --replace; zolt predict few " + model),
                HasSubstr("There is no column kind.\n"));
  }
  const std::string judged = TextOf("zolt assess p y = chance_of_yes --event yes");
  EXPECT_THAT(judged, HasSubstr("4 of 40 rows have no prediction and are left out."));
  EXPECT_THAT(judged, Not(HasSubstr("values above 1")));
  EXPECT_THAT(TextOf("zolt assess p y = x --event yes"), HasSubstr("x has values above 1"));
  const Answer none = Run("zolt assess p y = chance_of_yes --event yes --where 'missing(x)'");
  EXPECT_EQ(none.exitCode, 1);
  EXPECT_THAT(none.text, StartsWith("No row has a value in \"chance_of_yes\"."));
  // Missing values are replaced by the mean, also when the saved model predicts.
  EXPECT_THAT(TextOf("zolt network t y --impute mean --model filled"), Not(HasSubstr("no prediction")));
  EXPECT_THAT(TextOf("zolt predict t filled"), Not(HasSubstr("no prediction")));
  const std::string unknown =
      "1 of 4 rows has no prediction: an input has a value that the model doesn't know.";
  Run("zolt fit t y = x kind --with-missing --model used");
  for (const std::string model : {"filled", "used"}) {
    EXPECT_THAT(TextOf("zolt predict new " + model + " --where 'x ~= 2'"), HasSubstr(unknown)) << model;
    EXPECT_THAT(TextOf("zolt predict new " + model + " --where \"kind ~= 'c' or x = 2\" --keep x"),
                HasSubstr(unknown))
        << model;
  }
  // A computed column may have a value although one of its own inputs is missing.
  EXPECT_THAT(TextOf("zolt columns t 'known = sum(x, 1)'; zolt fit t y = known kind --model c; "
                     "zolt predict new c --where \"kind ~= 'c' or missing(x)\""),
              HasSubstr("1 of 4 rows has no prediction: an input is missing or has a value"));
  EXPECT_THAT(TextOf("zolt tree t y --model tree; zolt predict new tree"), Not(HasSubstr("no prediction")));
}

// Score code and saved models use the same names for variables.
TEST_F(ModelCommands, PredictBesideResultsOfScoreCode) {
  Load("y,x,kind,_temp_\n3,1,P_y,1\n5,2,b,1\n7,3,P_y,1\n9,4,b,1\n");
  const auto score = [&](const std::string& model, const std::string& table, const std::string& options) {
    return TextOf("zolt " + model + " --code > " + file + "; zolt derive " + table + " --read " + file + ' ' +
                  options);
  };
  Run("zolt fit t y = x kind --model m; zolt fit t y = x --by kind --model groups");
  score("fit t y = x kind", "t", "--keep x,kind,_temp_ --into scored");
  for (const std::string model : {"m", "groups"}) {
    EXPECT_THAT(TextOf("zolt predict scored " + model + " --csv | cut -d, -f 2-"),
                "x,kind,_temp_,y_predicted\n1,P_y,1,3\n2,b,1,5\n3,P_y,1,7\n4,b,1,9\n");
  }
  score("cluster t x --clusters 2", "t", "--keep x --into groups --replace");
  EXPECT_THAT(score("cluster t x --clusters 2", "groups", "--csv"), HasSubstr("dist_2,ClusterID_2\n0.5,"));
  Load("y,NN_y\n3,1\n5,2\n7,3\n9,4\n", "w");
  score("network w y = NN_y --hidden 1", "w", "--into networks");
  EXPECT_EQ(TextOf("zolt count networks --where 'missing(NN_y_2)'"), "0\n");
}

// In large leaves, a rare class never has the majority.
TEST_F(ModelCommands, PredictTheChancesOfRareClassesWithForests) {
  std::string lines = "y,x\n";
  for (int i = 0; i < 400; ++i)
    lines += std::string(i % 10 == 0 ? "yes," : "no,") + std::to_string(i % 2) + '\n';
  Load(lines);
  EXPECT_THAT(TextOf("zolt forest t y = x --leaf 50 --into p --csv > /dev/null; "
                     "zolt count p --where 'x = 0 and round(chance_of_yes, 0.1) = 0.2'"),
              HasSubstr("\n200\n"));
}

TEST_F(ModelCommands, WeighTheErrorsOfNetworks) {
  Load("y,x,w\na,1,1\na,2,1\na,1,1\na,2,1\nb,1,10\nb,2,10\n");
  // The network predicts b for all rows, as these have the largest weight.
  EXPECT_THAT(TextOf("zolt network t y = x --weight w"),
              AllOf(HasSubstr("percent: 16.6666"), HasSubstr(" (training rows)")));
}

// Only the ratios of the weights matter. Rows without a positive weight are left out, and the column of
// weights isn't an input.
TEST_F(ModelCommands, TrainNetworksWithSmallWeights) {
  std::string lines = "y,x,w\n";
  for (int i = 0; i < 300; ++i) {
    const double x = i / 150.0 - 1;
    const std::string input = std::to_string(x) + ',';
    lines += (std::abs(x) < 0.5 ? "in," : "out,") + input + "0.001\n" + "wrong," + input + "-1\nwrong," +
             input + '\n';
  }
  Load(lines);
  (void)TextOf(
      "zolt network t y --weight w --model m; zolt derive t 'v = x' --where 'w > 0' --keep y,x --into new");
  EXPECT_GT(CountRight(), 285);
}

// The first step of the training has hardly any effect.
TEST_F(ModelCommands, TrainNetworksWithManyInputs) {
  std::minstd_rand random(1);
  std::string lines = "y,year";
  for (int i = 0; i < 80; ++i) lines += ",x" + std::to_string(i);
  for (int row = 0; row < 1000; ++row) {
    std::string inputs;
    double first = 0;
    for (int i = 0; i < 80; ++i) {
      const double x = static_cast<double>(random() % 2000) / 1000 - 1;
      if (i == 0) first = std::abs(x);
      inputs += ',' + std::to_string(x);
    }
    lines += (first < 0.33 ? "\na,2026" : first < 0.67 ? "\nb,2026" : "\nc,2026") + inputs;
  }
  Load(lines);
  Load(lines, "new");
  (void)TextOf("zolt network t y --model m");
  EXPECT_GT(CountRight(), 950);
}

// Only two of nine inputs matter: the classes are the inside and the outside of a circle.
TEST_F(ModelCommands, PredictNewRowsWithDefaultOptions) {
  std::minstd_rand random(1);
  for (const char* const table : {"t", "new"}) {
    std::string lines = "y,a,b,c,d,e,f,g,h,i\n";
    for (int row = 0; row < 300; ++row) {
      double squares = 0;
      std::string inputs;
      for (int i = 0; i < 9; ++i) {
        const double x = static_cast<double>(random() % 2000) / 1000 - 1;
        if (i < 2) squares += x * x;
        inputs += ',' + std::to_string(x);
      }
      lines += (squares < 0.64 ? "in" : "out") + inputs + '\n';
    }
    Load(lines, table);
  }
  for (const char* const command : {"network", "forest"}) {
    const std::string shown = TextOf(std::string("zolt ") + command + " t y --model m --replace");
    if (command == std::string("forest")) {
      EXPECT_THAT(shown, testing::ContainsRegex("Candidate variables per split +3\n"));
    }
    EXPECT_GT(CountRight(), 270) << command;
  }
  // The mean of the trees is more accurate if each node has the best split of all columns.
  EXPECT_THAT(TextOf("zolt forest t a = b c d e f g"),
              testing::ContainsRegex("Candidate variables per split +6\n"));
}

// Neither input is related to the target by itself, so a network with few units learns nothing at first.
TEST_F(ModelCommands, TrainSmallNetworksUntilTheyLearn) {
  std::minstd_rand random(1);
  for (const char* const table : {"t", "new"}) {
    std::string lines = "y,a,b,c,d,e,f\n";
    for (int row = 0; row < 1000; ++row) {
      std::string inputs;
      double product = 1;
      for (int i = 0; i < 6; ++i) {
        const double x = static_cast<double>(random() % 2000) / 1000 - 0.9995;
        if (i < 2) product *= x;
        inputs += ',' + std::to_string(x);
      }
      lines += (product < 0 ? "differ" : "agree") + inputs + '\n';
    }
    Load(lines, table);
  }
  for (const std::string hidden : {"5", "5,5"}) {
    (void)TextOf("zolt network t y --model m --replace --hidden " + hidden);
    EXPECT_GT(CountRight(), 900) << hidden;
  }
}

// The inputs tell nothing about the class, so a network that predicts most rows has learnt them by heart.
TEST_F(ModelCommands, TrainNetworksThatIgnoreNoise) {
  std::minstd_rand random(1);
  const auto any = [&](unsigned count) { return std::to_string(random() / 1000 % count); };
  std::string lines = "y,a,b,c,d\n";
  for (int row = 0; row < 500; ++row) {
    lines += 'y' + any(2);
    for (int i = 0; i < 4; ++i) lines += ",k" + any(6);
    lines += '\n';
  }
  Load(lines);
  (void)TextOf("zolt network t y --model m; zolt copy t --into new");
  EXPECT_LT(CountRight(), 425);
}

// The slope depends on the level of a class input with few rows for each.
TEST_F(ModelCommands, TrainNetworksWithManyLevels) {
  std::minstd_rand random(1);
  for (const char* const table : {"t", "new"}) {
    std::string lines = "y,kind,x\n";
    for (int row = 0; row < 1500; ++row) {
      const int kind = static_cast<int>(random() % 200);
      const double x = static_cast<double>(random() % 2000) / 1000 - 1;
      lines +=
          std::to_string((kind % 7 - 3) * x) + ",k" + std::to_string(kind) + ',' + std::to_string(x) + '\n';
    }
    Load(lines, table);
  }
  const std::string correlation = TextOf(
      "zolt network t y --model m; zolt predict new m --into p; zolt correlation p y y_predicted --csv");
  const std::size_t last = correlation.rfind("y_predicted,");
  ASSERT_NE(last, correlation.npos);
  EXPECT_GT(std::stod(correlation.substr(last + std::strlen("y_predicted,"))), 0.95);
}

// A few large values take up most of the range, as in a column of incomes.
TEST_F(ModelCommands, TrainNetworksWithSkewedInputs) {
  std::string lines = "y,income\n";
  for (int i = 1; i < 1000; ++i) {
    const double income = std::exp(4 * std::log(i / (1000.0 - i)) / 3);
    lines += (i < 500 ? "low," : "high,") + std::to_string(income) + '\n';
  }
  Load(lines);
  Load(lines, "new");
  (void)TextOf("zolt network t y --model m");
  EXPECT_GT(CountRight(), 800);
  Load("y,kind\nno,a\nyes,b\nno,a\nyes,b\n", "texts");
  EXPECT_THAT(TextOf("zolt network texts y"), HasSubstr("percent: 0"));
}

// The year is constant in the rows without missing values, and would saturate the hidden units.
TEST_F(ModelCommands, LeaveConstantInputsOutOfNetworks) {
  std::string lines = "y,year,x\n";
  for (int i = 0; i < 300; ++i) {
    const double x = i / 150.0 - 1;
    lines += (std::abs(x) < 0.5 ? "in,2026," : "out,2026,") + std::to_string(x) + "\nin,2025,\n";
  }
  Load(lines);
  EXPECT_THAT(
      TextOf("zolt network t y --model m; zolt derive t 'v = x' --where 'year = 2026' --keep y,x --into new"),
      HasSubstr("Not used as inputs, because they have a single value in the training rows: year."));
  EXPECT_GT(CountRight(), 285);
  EXPECT_THAT(TextOf("zolt network t y = x year --start m"), HasSubstr("year is ignored"));
  // With missing values it stays an input, but without an effect.
  Load(lines + "in,,0.1\n", "u");
  EXPECT_THAT(
      TextOf("zolt network u y --model m --replace; zolt copy t --where 'year = 2026' --into new --replace"),
      Not(HasSubstr("Not used")));
  EXPECT_GT(CountRight(), 285);
  Load("y,w\n1,1\n2,1\n", "s");
  EXPECT_THAT(Run("zolt network s y --weight w").text, HasSubstr("There are no usable inputs in s."));
}

// The coupons exist only in one of the years, which differ in y.
TEST_F(ModelCommands, TrainNetworksWithAllYearsInSpiteOfConstantInputs) {
  std::string lines = "y,x,year,coupon,code\n";
  for (int i = 0; i < 400; ++i) {
    const int year = 2023 + i % 2;
    const double x = i / 200.0 - 1;
    lines += std::to_string(x * x + 8 * (year - 2023)) + ',' + std::to_string(x) + ',' +
             std::to_string(year) + (year == 2024 ? ",5,SAVE\n" : ",,\n");
  }
  Load(lines);
  EXPECT_THAT(TextOf("zolt network t y --model m"),
              AllOf(HasSubstr("training rows: coupon, code."), Not(HasSubstr("no prediction"))));
  EXPECT_THAT(TextOf("zolt predict t m --into p; zolt count p --where 'abs(y - y_predicted) < 0.3'"),
              testing::EndsWith("400\n"));
}

TEST_F(ModelCommands, ContinueNetworksWithTheirImputation) {
  std::string lines = "y,x\n";
  for (int i = 0; i < 100; ++i) {
    lines += std::to_string(i % 10) + ',' + (i % 5 == 0 ? "" : std::to_string(i % 10)) + '\n';
  }
  Load(lines);
  (void)TextOf("zolt network t y = x --impute mean --iterations 3 --model m");
  EXPECT_THAT(TextOf("zolt network t y = x --start m --model n"), Not(HasSubstr("no prediction")));
  EXPECT_THAT(TextOf("zolt predict t n"), Not(HasSubstr("no prediction")));
}

TEST_F(ModelCommands, TrainNetworksWithConstantTargets) {
  Load("y,x\n1000000,1\n1000000,2\n1000000,4\n");
  (void)TextOf("zolt network t y --model m");
  EXPECT_THAT(TextOf("zolt predict t m --csv"), HasSubstr("\n1000000"));
}

TEST_F(ModelCommands, WarnAboutSeparatedDataOnStandardError) {
  Load("y,x,g,w\nno,1,a,1e-12\nno,2,a,1e-12\nno,3,b,1e-12\nyes,4,a,1e-12\nyes,5,b,1e-12\nyes,6,b,1e-12\n");
  const std::string reason = "The data are separated";
  EXPECT_THAT(TextOf("zolt fit t y = x --csv"), HasSubstr(reason));
  EXPECT_THAT(TextOf("zolt fit t y = x --csv 2> /dev/null"), Not(HasSubstr(reason)));
  EXPECT_THAT(TextOf("zolt fit t y = x --by g --csv"), HasSubstr("(2 groups)."));
  EXPECT_THAT(TextOf("zolt fit t x = y --csv"), Not(HasSubstr(reason)));
  EXPECT_THAT(TextOf("zolt fit t y = g --weight w --csv"), Not(HasSubstr(reason)));
}

// No code has an effect, but y never occurs with some of them. Nor does it on the island, which isn't by
// chance. Only without the codes, x is significant.
TEST_F(ModelCommands, SelectInputsWithLevelsWithoutEvents) {
  std::string lines = "y,x,code,region\n";
  for (int i = 0; i < 600; ++i) {
    const bool isIsland = i % 4 == 0;
    const int x = i * 37 % 23, chance = i * 7919 % 601;
    lines += (!isIsland && chance < 10 + 2 * x ? "yes," : "no,") + std::to_string(x) + ",c" +
             std::to_string(i % 97 < 3 ? i % 97 : 3 + i % 29) +
             (isIsland     ? ",Island\n"
              : i % 4 == 1 ? ",East\n"
                           : ",West\n");
  }
  Load(lines);
  EXPECT_THAT(TextOf("zolt fit t y = x code region --select 0.05 --show effects --csv 2> /dev/null"),
              AllOf(HasSubstr("\nx,1,"), HasSubstr("\nregion,2,"), Not(HasSubstr("code"))));
}

// Kind a has events only in the east, and kind b only in the west. So the interaction matters, and its parts
// stay, too, although the interaction would also describe their differences.
TEST_F(ModelCommands, KeepTheInputsOfInteractionsWithoutEvents) {
  std::string lines = "y,kind,region\n";
  for (int i = 0; i < 600; ++i) {
    const bool isEast = i % 2 == 0, isKindA = i % 3 == 0, isThird = i % 3 == 2;
    lines += ((isThird || isEast == isKindA) && i * 7919 % 601 < 300 ? "yes," : "no,") +
             std::string(isKindA   ? "a,"
                         : isThird ? "c,"
                                   : "b,") +
             (isEast ? "East\n" : "West\n");
  }
  Load(lines);
  EXPECT_THAT(TextOf("zolt fit t y = kind*region --select 0.05 --show effects --csv 2> /dev/null"),
              AllOf(HasSubstr("\nkind,"), HasSubstr("\nregion,"), HasSubstr("\nkind*region,2,")));
}

// Together, neither input is significant, but without the other one, b is.
TEST_F(ModelCommands, RefitLogisticModelsAfterRemovingEachInput) {
  Load("a,b,y\n7,9,y\n1,4,n\n6,4,n\n9,9,y\n7,8,y\n2,1,n\n2,0,n\n0,1,n\n0,2,y\n4,1,n\n6,7,y\n9,8,y\n");
  EXPECT_THAT(TextOf("zolt fit t y = a b --select 0.05 --csv"), HasSubstr("\nb,b,"));
}

// The likelihood has no maximum, but the last response is clearly an error.
TEST_F(ModelCommands, PredictResponsesThatAreMostlyExact) {
  Load("y,x\n3,1\n5,2\n7,3\n9,4\n11,5\n99,6\n");
  EXPECT_THAT(TextOf("zolt fit t y = x --distribution t --model m"),
              HasSubstr("predicts most responses exactly"));
  EXPECT_THAT(TextOf("zolt predict t m"), HasSubstr("\n99  6           13\n"));
}

// The counts exceed 1, which this link function doesn't allow.
TEST_F(ModelCommands, ReportRowsWhoseModelWasNotFound) {
  Load("g,x,y\na,1,3\na,2,4\na,3,9\nb,1,0\nb,2,1\nb,3,0\n");
  const std::string all = "6 of 6 rows have no prediction: no estimates were found for their model.";
  EXPECT_THAT(TextOf("zolt fit t y = x --distribution poisson --link logit --model m --into p"),
              HasSubstr(all));
  EXPECT_THAT(TextOf("zolt predict t m"), HasSubstr(all));
  EXPECT_THAT(TextOf("zolt fit t y = x --distribution poisson --link logit --by g --into o"),
              HasSubstr("3 of 6 rows have no prediction: no estimates were found for their model."));
}

TEST_F(ModelCommands, ExplainOffsetsThatAreExposuresInsteadOfLogarithms) {
  std::string lines = "claims,kind,cars,share\n";
  for (const int cars : {197, 264, 246, 1680, 284, 536, 696, 3582, 133, 286, 355, 1640}) {
    lines += std::to_string(cars / (cars % 3 + 5)) + (cars % 2 ? ",a," : ",b,") + std::to_string(cars) + ',' +
             std::to_string(-0.1 * cars) + '\n';
  }
  Load(lines);
  const std::string fit = "zolt fit t claims = kind --csv 2>&1 --distribution ";
  for (const std::string distribution : {"poisson", "negative-binomial", "poisson --by kind"}) {
    const Answer refused = Run(fit + distribution + " --offset cars");
    EXPECT_EQ(refused.exitCode, 1) << distribution;
    EXPECT_THAT(refused.text, HasSubstr("zolt columns t 'offset = log(cars)'\nThen use --offset offset\n"));
  }
  Run("zolt columns t 'offset = log(cars)'");
  EXPECT_THAT(TextOf(fit + "poisson --offset offset"), HasSubstr("\nIntercept,Intercept,-1.69"));
  // These aren't exposures, whether there is a maximum or not.
  EXPECT_EQ(Run(fit + "gamma --link log --offset cars").exitCode, 0);
  EXPECT_EQ(Run(fit + "poisson --offset share").exitCode, 0);
}

TEST_F(ModelCommands, ExplainHowToWeighRowsByAPredictor) {
  Load("y,size,same\n2,1,1\n3,2,2\n7,3,3\n5,4,4\n9,5,5\n");
  EXPECT_THAT(TextOf("zolt fit t y = size --weight size"),
              HasSubstr("copy it: zolt columns t 'weight = size'\nThen use --weight weight\n"));
  Run("zolt columns t 'weight = size'");
  const std::string fit = "zolt fit t y = size --csv --weight ";
  EXPECT_THAT(TextOf(fit + "weight"), HasSubstr("\nsize,size,"));
  EXPECT_EQ(TextOf(fit + "weight"), TextOf(fit + "same"));
}

TEST_F(ModelCommands, LeaveOutMissingClassesAlsoWithMissingInputs) {
  Load("y,x,g\nno,1,a\nyes,2,b\n,3,a\nyes,4,a\nno,5,b\nyes,,a\nno,,a\nno,7,\nyes,8,\n,,\n");
  for (const std::string options : {"", " --by g"}) {
    const std::string fit = "zolt fit t y = x --with-missing --csv" + options,
                      right = TextOf(fit + " --where 'not missing(y)'");
    EXPECT_THAT(right, HasSubstr("x_miss,")) << options;
    EXPECT_EQ(TextOf(fit), right) << options;
  }
}

TEST_F(ModelCommands, ReportThatNoRowsAreLeftToEstimateAnError) {
  Load("y,a,b\n1,2,3\n4,1,5\n2,2,8\n9,7,1\n");
  const std::string note = "no rows are left to estimate an error";
  EXPECT_THAT(TextOf("zolt fit t y = a b a*b"), HasSubstr(note));
  EXPECT_THAT(TextOf("zolt fit t y = a b a*b --show fit --csv"), HasSubstr(",,,\nError,0,,"));
  EXPECT_THAT(TextOf("zolt fit t y = a b"), Not(HasSubstr(note)));
}

TEST_F(ModelCommands, SmoothWithCubicSplines) {
  std::string lines = "x,y\n";
  for (int i = 0; i < 200; ++i)
    lines += std::to_string(i) + ',' + std::to_string(std::sin(i / 20.0) + i * 7919 % 100 / 100.0) + '\n';
  Load(lines);
  SmoothingRequest query{.columns = {U"y", U"x"}, .onlyFirst = true};
  query.parameters.points = 3;
  query.parameters.order = 3;
  query.parameters.diffOrder = 2;
  std::string expected = "x,y\n";
  const SmoothedPair pair = AskSmoothCurves(address, {"t"}, query).at(0);
  const std::string shown = TextOf("zolt smooth t y = x --points 3 --csv");
  for (const double value : pair.y) {
    std::ostringstream text;
    text << std::setprecision(10) << value;
    EXPECT_THAT(shown, HasSubstr(text.str().substr(0, 10)));
  }
}

// The last rows have one class, but bins for them alone would say little about the target.
TEST_F(ModelCommands, CutTreeBinsWhereTheTargetChangesMost) {
  std::string lines = "x,c\n";
  for (int i = 0; i < 200; ++i) {
    const bool isLarge = i >= 100, isException = i % 3 == 0 && i < 198;
    lines += std::to_string(i) + (isLarge != isException ? ",yes\n" : ",no\n");
  }
  Load(lines);
  EXPECT_THAT(TextOf("zolt transform t x --bins 2 --cut tree --target c --details --csv --show bins"),
              AllOf(HasSubstr(",99\n"), HasSubstr(",101\n")));
}

// Neighbouring numbers differ by about as much as rounding errors do.
TEST_F(ModelCommands, SplitLargeNumbersWithSmallDifferences) {
  std::string lines = "x,y\n";
  for (int i = 0; i < 1000; ++i) {
    lines += std::to_string(10'000'000'000'000 + i) + (i >= 300 && i < 700 ? ",in\n" : ",out\n");
  }
  Load(lines);
  Load(lines, "new");
  (void)TextOf("zolt tree t y = x --model m");
  EXPECT_GT(CountRight(), 990);
}

// In a text file, columns are only as wide as their values.
TEST_F(ModelCommands, PredictWithTreesFromTextFiles) {
  std::string lines = "y,x,town\n";
  for (int i = 0; i < 120; ++i) {
    lines += (i % 3 == 0   ? "no,"
              : i % 5 == 0 ? "perhaps,"
                           : "yes,") +
             std::to_string(i % 15) + (i % 2 == 0 ? ",Rome\n" : ",Amsterdam\n");
  }
  Load(lines);
  for (const std::string command : {"tree", "forest"}) {
    const auto predict = [&](const std::string& model) {
      return TextOf("zolt predict t " + model + " --csv");
    };
    (void)TextOf("zolt " + command + " t y --model m --replace; zolt save m " + file +
                 " --replace; zolt load " + file + " loaded --replace");
    EXPECT_THAT(predict("m"), HasSubstr("chance_of_perhaps"));
    EXPECT_EQ(predict("loaded"), predict("m")) << command;
  }
}

// Such as the inputs and the target of a single customer.
TEST_F(ModelCommands, PredictWithColumnsThatHaveNoValues) {
  Load("id,y,the x,z\n1,1,1,2\n2,2,2,1\n3,3,3,2\n4,4,4,1\n5,14,,1\n6,15,,2\n7,16,,1\n");
  Load("the x,z,y\n,2,\n", "customer");
  for (const std::string model : {"tree t y = 'the x' z --number", "forest t y = 'the x' z --number",
                                  "network t y = 'the x' z --impute mean"}) {
    Run("zolt " + model + " --model m --replace");
    const std::string right = TextOf("zolt predict t m --keep z --csv --where 'id = 6'");
    EXPECT_THAT(right, StartsWith("z,y_predicted\n2,")) << model;
    EXPECT_EQ(TextOf("zolt predict customer m --keep z --csv"), right) << model;
  }
}

TEST_F(ModelCommands, ReportSavedTreesWithoutARoot) {
  Load("y,x\na,1\na,2\nb,3\nb,4\n");
  for (const std::string command : {"tree", "forest"}) {
    Run("zolt " + command + " t y --model m --replace; zolt delete-rows m --where '_NodeID_ = 0'");
    EXPECT_EQ(TextOf("zolt predict t m"), "The saved tree is damaged: it has no root.\n") << command;
  }
}

// Levels of numbers look like numbers in the file, and some columns of a network are empty.
TEST_F(ModelCommands, PredictWithClassesOfNumbersFromTextFiles) {
  std::string lines = "a,b,y,z\n";
  for (int i = 0; i < 60; ++i) {
    lines += (i % 5 == 0 ? "" : std::to_string(i % 5)) + ',' + std::to_string(i % 7) + ',' +
             std::to_string(i % 5 % 2) + (i % 7 < 3 ? ",u\n" : ",v\n");
  }
  Load(lines);
  for (const std::string model :
       {"tree t z = a b --class a,b", "tree t y = a --class a", "forest t y = a b --trees 5",
        "network t z = b --class b --hidden 3", "network t y = b --class y --hidden 3"}) {
    const std::string back =
        " --model m --replace; zolt save m " + file + " --replace; zolt load " + file + " n --replace";
    EXPECT_EQ(Run("zolt " + model + back).exitCode, 0);
    const std::string predictions = TextOf("zolt predict t m --csv");
    EXPECT_THAT(predictions, HasSubstr("_predicted")) << model;
    EXPECT_EQ(TextOf("zolt predict t n --csv"), predictions) << model;
  }
}

TEST_F(ModelCommands, ReportThatATableHasNoInputs) {
  Load("y\n1\n2\n");
  for (const std::string model : {"forest t y", "forest t y = y", "network t y", "network t y = y"}) {
    EXPECT_THAT(Run("zolt " + model).text, HasSubstr("There are no usable inputs in t.")) << model;
  }
  EXPECT_THAT(Run("zolt forest t z").text, HasSubstr("There is no column z."));
}

TEST_F(ModelCommands, AcceptNamesWithSpacesAndPowers) {
  Load("weather type,temp\nrain,5\nrain,6\nsun,20\nsun,21\n");
  EXPECT_THAT(TextOf("zolt tree t 'weather type'"), StartsWith("all: 4 rows, "));
  EXPECT_THAT(TextOf("zolt tree t 'temp = weather type'"), HasSubstr("Did you mean 'weather type'?"));
  EXPECT_THAT(TextOf("zolt tree t \"temp = 'weather type'\""), HasSubstr("all: 4 rows, "));
  EXPECT_THAT(TextOf("zolt optimize t '_objfnc_ = -(temp - a - b)**2 - b**2;' --start a=1,b=0.5"),
              AllOf(HasSubstr("a "), HasSubstr("13")));
  const Answer wrong = Run("zolt optimize t '_objfnc_ = -(temp - a)**2;' --start a:1");
  EXPECT_EQ(wrong.exitCode, 2);
  EXPECT_THAT(wrong.text, HasSubstr("--start a=1.5,b=2"));
  EXPECT_THAT(TextOf("zolt optimize t '_objfnc_ = -(temp - a - b)**2 - b**2;' --start a=1"),
              HasSubstr("--start requires all parameters"));
}

// exp(1 + 60) is so far from the counts that a search from there ends at once.
TEST_F(ModelCommands, FindBetterStartingValues) {
  Load("x,n\n20,3\n30,5\n40,7\n50,12\n60,20\n");
  const std::string answer = TextOf("zolt optimize t 'm = exp(a + b*x); _objfnc_ = n*log(m) - m' --csv 2>&1");
  EXPECT_THAT(answer, AllOf(HasSubstr("\nb,0.04778"), Not(HasSubstr("--start"))));

  // From 1, these searches end at other maxima, or where the objective is flat.
  struct Curve {
    const char* formula;
    double (*at)(double x);
    std::string parameter;
    double estimate;
  } const curves[] = {
      {"k/(1 + b*exp(-r*x))", [](double x) { return 1000 / (1 + 400 * std::exp(-0.3 * x)); }, "\nk,", 1000},
      {"v*40*x/(c + 40*x)", [](double x) { return 800 * x / (500 + 40 * x); }, "\nv,", 20},
      {"h*exp(-((x - m)/w)**2)", [](double x) { return 30 * std::exp(-std::pow((x - 25) / 5, 2)); }, "\nm,",
       25},
  };
  for (const auto& [formula, at, parameter, estimate] : curves) {
    std::string rows = "x,y\n";
    for (int x = 0; x < 50; ++x)
      rows += std::to_string(x) + ',' + std::to_string(at(x) + (x % 2 == 0 ? 0.01 : -0.01)) + '\n';
    const std::string table(1, parameter[1]);
    Load(rows, table);
    const std::string found =
        TextOf("zolt optimize " + table + " '_objfnc_ = -(y - " + formula + ")**2' --csv");
    const std::size_t place = found.find(parameter);
    ASSERT_NE(place, found.npos) << found;
    EXPECT_NEAR(std::stod(found.substr(place + parameter.size())), estimate, 0.001 * estimate) << formula;
  }
}

TEST_F(ModelCommands, ShowTheStartingValuesOfAnOptimization) {
  Load("x\n1\n3\n");
  const std::string ask = "zolt optimize t '_objfnc_ = -(x - m)**2;' --start m=2,5";
  EXPECT_THAT(TextOf(ask), Not(HasSubstr("Objective")));
  EXPECT_THAT(TextOf(ask + " --details"), HasSubstr("m  Objective\n2          1\n5         10\n"));
}

}  // namespace
}  // namespace zolt
