// Commands tell dates, dates with times, numbers and texts apart, and recognize conditions that the shell has
// divided.
#include "tests/server/client_program.h"

namespace zolt {
namespace {

// Runs all commands on a single process and on a grid.
class InputKinds : public ClientProgram {
 protected:
  InputKinds() {
    std::ofstream(file) << "day,at,n,side,late\n2024-01-11,2024-01-11 09:00:00,1,a,0\n"
                           "2024-01-12,2024-01-12 21:00:00,2,b,1\n2024-01-13,2024-01-13 12:30:00,3,b,\n";
    Show("zolt load " + file + " t");
  }
  ~InputKinds() override {
    for (const TableDescription& table : AskTables(Grid().Address())) AskDrop(Grid().Address(), table.name);
  }

  std::string Show(const std::string& commands) const {
    const std::string text = Run(commands).text;
    EXPECT_EQ(Run("export ZOLT_PORT=" + std::to_string(Grid().Address().port) + "; " + commands).text, text)
        << commands;
    return text;
  }

 private:
  static const ServerProgram& Grid() {
    static const ServerProgram grid(3);
    return grid;
  }
};

TEST_F(InputKinds, YearsArentAppendedToDates) {
  Show("zolt copy t --keep n --into numbers; zolt copy t --keep day --where 0 --into empty");
  const std::string days = "day = 2024 * (n = 1) + 23387 * (n > 1)";  // one of them could be a year
  const struct {
    std::string program, append, result;
  } kCases[] = {
      {"day = 2021 + n", "dates",
       "\"day\" contains dates in dates, but numbers such as 2024 in added. Nothing"},
      {"day = 20240110 + n", "dates", "\"day\" contains dates in dates, but numbers such as 20240113 in"},
      {"at = 2021 + n", "dates", "\"at\" contains dates in dates, but numbers such as 2024 in added."},
      {days, "dates", "\n1965-07-17\n2024-01-12\n2024-01-12\n"},
      {days, "dates --where \"day < '1987-05-18'\"",
       "\"day\" contains dates in dates, but numbers such as 2024 in"},
      {days, "dates --where \"day > '1987-05-18'\"", "\n2024-01-13\n2024-01-12\n2024-01-12\n"},
      {"day = n / 0", "dates", "\n\"\"\n\"\"\n\"\"\n"},
      {"day = 2021 + n", "empty", "day\n2022\n2023\n2024\n"},  // takes the type of the numbers
  };
  for (const auto& [program, append, result] : kCases) {
    Show("zolt copy t --keep day,at --into dates --replace; zolt derive numbers '" + program +
         "' --into added --replace");
    const std::string table = append.substr(0, append.find(' '));
    EXPECT_THAT(Show("zolt append " + append + " --from added; zolt rows " + table + " day --csv"),
                testing::HasSubstr(result))
        << program;
  }
}

// Conditions on appended rows may be about columns that only the target has.
TEST_F(InputKinds, ConditionsOfAppendedRowsAreAboutTheTarget) {
  Show(
      "zolt copy t --keep day,n --into target; zolt columns target 'last = n = 3'; zolt columns target 'm = "
      "n'");
  Show(
      "zolt copy t --keep n --into numbers; zolt derive numbers 'day = 23387' --keep n --into days; "
      "zolt derive numbers 'day = 2024' --keep n --into years");
  const std::pair<std::string, std::string> kCases[] = {
      {"days --where last", "target: 4 rows, 4 columns.\n"},
      {"days --where 'last = 1'", "target: 5 rows, 4 columns.\n"},
      {"years --where last", "\"day\" contains dates in target, but numbers such as 2024 in years."},
  };
  for (const auto& [sources, result] : kCases)
    EXPECT_THAT(Show("zolt append target --from " + sources), testing::StartsWith(result)) << sources;
}

// Numbers beside units or other texts. The advice leads to the right answer.
TEST_F(InputKinds, TextsMayContainNumbers) {
  std::ofstream(file) << "id;code;weight;way;euro\n1;05;12.5;85 km;12.700 €\n2;11;1.25;100 km;1.300 €\n"
                         "3;04;k.A.;8 km;980 €\n4;12;2;unknown;-\n";
  Show("zolt load " + file + " t --replace --text code,weight");
  const std::pair<std::string, std::string> kCases[] = {
      {"count t --where 'code = 5'", "code is a text. Put texts in quotes.\n"},
      {"count t --where \"code = '5'\"", "No row has code = '5'. Did you mean 05?\n0\n"},
      {"count t --where \"code = '05'\"", "1\n"},
      {"count t --where 'code > 5'", "2\n"},
      {"count t --where 'weight = 1.25'", "weight is a text. Put texts in quotes.\n"},
      {"count t --where 'weight + 0 > 1.5'", "2\n"},
      {"count t --where \"substr(way, 1, index(way, ' ') - 1) + 0 > 20\"", "2\n"},
      {"count t --where \"way = '8 km'\"", "1\n"},
  };
  for (const auto& [command, result] : kCases) EXPECT_EQ(Run("zolt " + command).text, result) << command;
  Show("zolt load " + file + " t --replace --decimal , --number euro");
  EXPECT_EQ(Show("zolt count t --where 'euro > 2000'"), "1\n");
}

// A model of days must not take seconds for days. The input has the name of a keyword.
TEST_F(InputKinds, ModelsKnowWhetherTheirInputsHaveTimes) {
  Show("(for i in $(seq 10 40); do echo $((i / 25)),$i; done) | sed '1i late,n' > " + file + "; zolt load " +
       file + " rows");
  const auto derive = [&](const std::string& value, const std::string& table) {
    Show("zolt derive rows \"end = " + value + "\" --lookup t --keep late,n --into " + table);
  };
  const std::string day = "lookup('T', 'day', 'n', 1) + n", at = "lookup('T', 'at', 'n', 1) + n * 86400";
  derive(day, "days");
  derive(at, "times");
  derive(at + " - 9 * 3600", "midnights");
  derive("(" + day + ") / 1", "numbers");
  derive("20240112", "unread");
  derive("2024", "years");
  const auto isRefused = testing::HasSubstr("To read them as dates, load it with --date end.");
  const auto predict = [&](const std::string& table) {
    return Show("zolt predict " + table + " m --keep n --csv");
  };
  EXPECT_THAT(Show("zolt fit days 'n = late' --code | grep -v ' Date '"),
              testing::Not(testing::HasSubstr("_inputs_")));
  Show("zolt fit days 'n = late' --model m");
  EXPECT_THAT(predict("unread"), testing::StartsWith("n,"));  // not an input, but a word of the program
  Show("zolt fit days 'n = end' --model m --replace");
  const std::string right = predict("days");
  EXPECT_THAT(right, testing::HasSubstr("\n12,12"));
  EXPECT_EQ(predict("times"), right);
  EXPECT_EQ(predict("numbers"), right);
  EXPECT_THAT(predict("unread"), isRefused);
  EXPECT_THAT(predict("years"), testing::EndsWith("such as 2024, but the model was trained with dates.\n"));
  Show("zolt copy m --keep _Number_,_Program_,_Result_ --into m --replace");  // as older versions saved it
  EXPECT_EQ(predict("days"), right);
  EXPECT_NE(predict("times"), right);
  Show("zolt fit times 'n = end' --model m --replace");
  EXPECT_EQ(predict("days"), predict("midnights"));
  // Programs also read inputs by variables and arrays.
  for (const std::string model :
       {"fit @ 'n = end' --by late", "fit @ 'n = end' --with-missing", "fit @ 'n = end*late' --class late",
        "network @ 'n = end' --hidden 0", "cluster @ end", "transform @ end --bins 3"}) {
    for (const auto& [table, other] : {std::pair("days", "times"), std::pair("midnights", "days")}) {
      std::string train = "zolt " + model;
      train.replace(train.find('@'), 1, table);
      Show(train + " --code > " + file);
      const auto run = [&](const std::string& rows) {
        return Show("zolt derive " + rows + " --read " + file + " --keep n --csv");
      };
      EXPECT_THAT(run(table), testing::HasSubstr(",12\n")) << train;
      EXPECT_EQ(run(other), run(table)) << train;
      const std::string typed = " \"$(cat " + file + ")\"";
      EXPECT_EQ(Show("zolt derive " + std::string(other) + typed + " --keep n --csv"), run(table)) << train;
      if (!model.starts_with("fit")) continue;
      Show(train + " --model m --replace");
      EXPECT_THAT(predict(table), testing::HasSubstr("\n12,1")) << train;
      EXPECT_EQ(predict(other), predict(table)) << train;
    }
  }

  Show("zolt fit days 'n = end' --code > " + file);
  for (int i = 0; i < 2; ++i) {  // the second one replaces the column
    Show("zolt columns times \"$(cat " + file + ")\" --only P_n --replace");
    EXPECT_THAT(Show("zolt rows times n P_n --csv"), testing::HasSubstr("\n12,12"));
  }

  for (const std::string model :
       {"tree @ late end", "forest @ late end --trees 3", "network @ 'late = end' --hidden 0"}) {
    for (const auto& [table, other] : {std::pair("days", "times"), std::pair("times", "days")}) {
      std::string train = model;
      train.replace(train.find('@'), 1, table);
      Show("zolt " + train + " --model m --replace");
      EXPECT_THAT(predict(table), testing::HasSubstr("\n40,1")) << train;
      EXPECT_THAT(predict(other), testing::HasSubstr("but m was trained with dates")) << train;
    }
    EXPECT_THAT(predict("numbers"), testing::StartsWith("n,")) << model;
    EXPECT_THAT(predict("unread"), isRefused) << model;
  }
}

// The predicted column may have dates of another kind in the rows, or none.
TEST_F(InputKinds, PredictedDatesAreOfTheKindThatTheModelKnows) {
  Show("zolt derive t 'end = day' --keep n --into days; zolt derive t 'end = at' --keep n --into times");
  for (const std::string model : {"fit days 'end = n'", "tree days end n --number"}) {
    Show("zolt " + model + " --model m --replace");
    EXPECT_THAT(Show("zolt predict times m --keep n --csv"), testing::HasSubstr("\n2,2024-01-12\n")) << model;
  }
  EXPECT_THAT(Show("zolt predict times m --into both; zolt assess both end = end_predicted"),
              testing::HasSubstr("zolt columns both 'only_day = floor(end / 86400)'"));
}

TEST_F(InputKinds, ObjectivesMayContainDates) {
  EXPECT_THAT(Show("zolt optimize t \"_objfnc_ = -((day > '2024-01-12') - m)**2\" --csv | cut -d, -f 1-2"),
              testing::MatchesRegex("Parameter,Estimate\nm,0.333333333[0-9]*\n"));
  EXPECT_EQ(Show("zolt optimize t \"_objfnc_ = -(day > 'soon') * m**2\""),
            "'soon' isn't a date. Write dates as '2005-01-31'.\n");
}

TEST_F(InputKinds, DatesWithoutQuotesArentDivisions) {
  const std::string clause = "zolt count t --where 'day > ";
  EXPECT_EQ(Show(clause + "2024/01/12'"), Show(clause + "\"2024-01-12\"'"));
  for (const std::string date : {"1/12/2024", "2024-02-30"})
    EXPECT_EQ(Show(clause + date + '\''), date + " isn't a date. Write dates as '2005-01-31'.\n");
}

TEST_F(InputKinds, TimesAreInSeconds) {
  const std::pair<std::string, std::string> kCases[] = {
      {"count t --where 'at - day > 5'",
       "All values of at - day are much larger than 5. Write 8 hours as 8 * 3600 seconds.\n3\n"},
      {"count t --where '(at - day) / 86400 > 0.5'", "2\n"},
      {"derive t 'label = \"Day \" || put(day, E8601DA10.)' --where 'n = 1' --csv",
       "label\nDay 2024-01-11\n"},
      {"count t --where \"at >= '2024-01-14' - 2\"", "2\n"},
      {"count t --where '2024/01/10 + 2 <= at < 1 + 2024-01-12'", "1\n"},
      {"update t \"at = '2024-01-10' + 3\" --where \"at > '2024-01-13' - 1 * 3600\"", "t: 1 row updated.\n"},
      {"rows t at --where 'n = 3' --csv", "at\n2024-01-13T00:00:00\n"},
      {"derive t \"hours = (at - ('2024-01-10' + 2)) / 3600\" --where 'n > 1' --csv", "hours\n21\n24\n"},
  };
  for (const auto& [words, result] : kCases) EXPECT_EQ(Show("zolt " + words), result) << words;
}

TEST_F(InputKinds, ColumnsAloneAreConditionsIfTheyMarkRows) {
  Show("zolt columns t 'first = n = 1'");
  const struct {
    std::string words, result;
  } kCases[] = {
      {"count t --where late", "1\n"},
      {"count t --where first", "1\n"},
      {"count t --where 1", "3\n"},
      {"count t --where ''", "3\n"},
      {"count t --where n > /dev/stdout",
       "The condition is only \"n\", without a comparison. Put all of it in"},
      {"update t 'n = 1' --where n > /dev/null", "The condition is only \"n\", without a comparison."},
      {"copy t --where n*late > /dev/stdout --into big", "The condition is only \"n*late\", without a"},
      {"count t --where late*2 > /dev/stdout", "The condition is only \"late*2\", without a comparison."},
      {"count t --where late*/*", "unterminated comment"},
      {"rows t --where side", "side is a text, not a condition. Write for example: side = 'yes'"},
      {"append t --from t --where n", "The condition is only \"n\", without a comparison."},
      {"rows t --where side = b", "quotes, and texts in single quotes: --where \"side = 'b'\"\n"},
      {"rows t --where=side = b", "quotes, and texts in single quotes: --where \"side = 'b'\"\n"},
      {"count t --where side == b", "quotes, and texts in single quotes: --where \"side = 'b'\"\n"},
      {"rows t n --where late = 1", "quotes, and texts in single quotes: --where \"late = 1\"\n"},
      {"count t --where side = b", "quotes, and texts in single quotes: --where \"side = 'b'\"\n"},
      {"derive t 'm = n' --where n = 2", "quotes, and texts in single quotes: --where \"n = 2\"\n"},
  };
  for (const auto& [words, result] : kCases) {
    EXPECT_THAT(Show("zolt " + words), testing::HasSubstr(result)) << words;
  }
  EXPECT_EQ(Show("zolt tables --csv | cut -d, -f 1"), "Table\nT\n");
}

}  // namespace
}  // namespace zolt
