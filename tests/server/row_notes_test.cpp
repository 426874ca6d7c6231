// What commands tell about the rows that a condition or program is for, and which changes they refuse.
#include <gmock/gmock.h>

#include <atomic>
#include <regex>

#include "tests/relay.h"
#include "tests/server/client_program.h"

namespace zolt {
namespace {

class RowNotes : public ClientProgram {
 protected:
  RowNotes() {
    Run("printf "
        "'id,region,price,units,rank,day\n1,East,2,6,1,2024-01-01\n2,,4,1,DNF,2024-01-03\n3,East,,6,3,\n"
        "4,West,2,,2,2024-02-01\n5,West,4,0,DNF,2024-01-02\n' > " +
        file + "; zolt load " + file + " t");
  }

  // The values that the notes of a command are about, each with the number of rows.
  std::string ValuesIn(const std::string& command) {
    static const std::regex kNote(
        "(?:^|\n)(\\d+ )of the selected rows ha(?:s|ve) no value in (.+): missing values are less than all "
        "others\\.");
    const std::string text = Run("zolt " + command + " 2>&1 >/dev/null").text;
    std::string values;
    for (std::sregex_iterator note(text.begin(), text.end(), kNote); note != std::sregex_iterator(); ++note)
      values += (values.empty() ? "" : "; ") + (*note)[1].str() + (*note)[2].str();
    return values;
  }
};

TEST_F(RowNotes, TellMissingValuesThatMeetConditions) {
  const std::pair<const char*, const char*> cases[] = {
      {"price < 3 and id > 2", "1 price"},
      {"3 > price", "1 price"},
      {"region ~= 'East'", "1 region"},
      {"region ~= 'East;West'", "1 region"},
      {"substr(lower(region), 1, 1) ~= 'e'", "1 \"substr(lower(region), 1, 1)\""},
      {"lower(region) ~= 'east' and trim(region) ~= ''", ""},
      {"not (price > 3 or units in (1 2))", "1 price; 1 units"},
      {"price < 3 and not missing(price)", ""},
      {"price < 3 and price ~= .", ""},
      {"price > 3 or region = 'East'", ""},
      {"price < 3 or region = 'East'", ""},
      {"price < units or region = 'East'", ""},
      {"abs(price - 5) < 4", "1 \"abs(price - 5)\""},
      {"-price < 0", "1 \"-price\""},
      {"5 > price / units", "3 \"price / units\""},
      {"rank + 0 <= 2", "2 \"rank + 0\""},
      {"max(price, 3) < 5 or price / units > 5", ""},
      {"day - '2024-01-01' < 2", "1 \"day - '2024-01-01'\""},
      {"0 < price < 5 and units >= 1", ""},
      {"not units", "1 units"},
      {"not units and not missing(units)", ""},
      {"units and not id", ""},
      {"(price < 3) + (units < 3) = 2", "1 units"},
      {"mean(price, units) < 3 and id = 3 or mean(price, price) < 1", "1 \"mean(price, price)\""},
  };
  for (const auto& [clause, values] : cases)
    EXPECT_EQ(ValuesIn("count t --where \"" + std::string(clause) + '"'), values) << clause;
}

TEST_F(RowNotes, TellMissingValuesThatDecideInPrograms) {
  const std::pair<const char*, const char*> cases[] = {
      {"if price < 3 then region = 'East'", "1 price"},
      {"cheap = price < 3; gain = price - units", "1 price"},
      {"if price > 3 then size = 1; else if 5 < units then size = 2", "1 price"},
      {"if price > 3 and units > 5 then size = 1; else size = 2", "1 price"},
      {"if price > 3 then return; size = 1", "1 price"},
      {"if price < 3 then; else size = 1", "1 price"},
      {"select; when (id > 9); when (price < 3) size = 1; otherwise; end", "1 price"},
      {"if units = 0 and region = 'East' then r = 0; else r = price", ""},
      {"select (units); when (1) size = 2; otherwise if price in (1 2) then size = 3; else size = 4; end",
       ""},
      {"select; when (price > 3) size = 1; when (id > 1) size = 2; otherwise size = 3; end", "1 price"},
      {"other = region ~= 'East'", "1 region"},
      {"other = region ~= 'East' and region ~= ' '", ""},
      {"if units = 1 or not (price > 3) then size = 1", "1 price"},
      {"do i = 1 to 2; if price < 3 then size = i; end", "1 price"},
      {"if region = 'East' then size = 1; else size = 2", ""},
      {"if price > 3 then size = 1", ""},
      {"label = put(region, \\$5.); if label ~= region then size = 1", ""},
      {"if price = . then size = 0; else if price < 3 then size = 1; else size = 2", ""},
      {"if not missing(price) then cheap = price < 3", ""},
      {"weeks = (day - '2024-01-01') / 7; if weeks < 1 then kind = 'new'", "1 weeks"},
      {"last = 2024-01-15; if day < day then x = 1; else if day - units < last then x = 2; else x = 3",
       "1 day; 2 \"day - units\""},
      {"if id < 9 then if price < 3 then output; else delete", "1 price"},
      {"if lookup('t', 'price', 'units', id) < 3 then x = 1", "4 \"lookup('t', 'price', 'units', id)\""},
      {"x = price; if id > 1 then x = x + 1; if x < 9 then delete; x = 1", "1 x"},
      {"n = (price < 3) + (units < 3)", "1 price; 1 units"},
      {"if region not in ('East' 'West') then size = 1", "1 region"},
      {"array a{2} price units; do i = 1 to 2; if a{i} < 3 then n = 1; end", "2 \"a{i}\""},
      {"retain last; if price > last then rose = 1; last = price", "1 last"},  // not in the first row
      {"retain last; if region ~= last then n = 0; last = region", ""},
  };
  for (const auto& [program, values] : cases)
    EXPECT_EQ(ValuesIn("derive t \"" + std::string(program) + "\" --lookup t"), values) << program;
}

TEST_F(RowNotes, TellTextsThatAreTooLong) {
  const auto derive = [&](const std::string& length) {
    return Run("zolt derive t 'length all $" + length + "; all = region || id; few = 1' --only few --csv")
        .text;
  };
  EXPECT_EQ(derive("5"), "few\n1\n1\n1\n1\n1\n");
  EXPECT_EQ(derive("4"),
            "Some texts are too long for \"all\". Declare a larger length.\nfew\n1\n1\n1\n1\n1\n");
  EXPECT_EQ(
      Run("zolt update t 'length all $12; retain all; all = trim(all) || region; region = all'").text,
      "Some texts are too long for \"all\". Declare a larger length.\nNothing was changed. To change the "
      "rows anyway, add --force.\n");
}

TEST_F(RowNotes, LoopsOverLongTextsAreRun) {
  Run("(echo t; head -c 30000 /dev/zero | tr '\\0' '-') > " + file + "; zolt load " + file + " long");
  EXPECT_EQ(
      Run("zolt derive long \"n = 0; do i = 1 to length(t); if substr(t, i, 1) = '-' then n = n + 1; end\" "
          "--only n --csv")
          .text,
      "n\n30000\n");
}

// An update may only clear values on purpose, and only in the branch that a row takes.
TEST_F(RowNotes, UpdatesThatWouldLoseValuesAreRefused) {
  const std::pair<std::string, bool> cases[] = {
      {"'units = log(units)' --where 'id > 2'", false},
      {"'length n 8; n = region; region = upper(n)'", false},
      {"'id = id + units'", false},
      {"'sum = id + units; id = sum'", false},
      {"'id = units / unknown'", false},
      {"'other = price; price = half; half = other'", false},
      {"'select; when (id > 1) units = 8 / units; otherwise; end'", false},
      {"'if id > 3 then; else price = units / (id - 1)'", false},
      {"'if id < 3 then x = 5; units = x'", false},
      {"\"if id = 1 then x = 'A'; region = x\"", false},
      {"\"region = substr(region, index(region, '-') + 5)\"", false},
      {"\"region = substr(region, 1, index(region, '-'))\"", false},
      {"'units = put(8 / units, 8.2)'", false},
      {"'array a{2} price units; do i = 1 to 2; a{i} = a{i} / (id - 1); end'", false},
      {"'array a{2} price units; do i = 1 to 2; a{i} = a{i + 1}; end'", false},
      {"'part = id / units; if units = 1 then id = .; else id = part'", false},
      {"'if price / units < 1 then id = 9; else id = 8'", false},
      {"'if price / units >= 1 then id = 9; else id = 8'", false},
      {"'if price >= 3 then id = 9; else id = 3'", true},  // as before in the row without a price
      {"'if price >= 3 then id = 9; else if price >= 2 then id = 8; else id = 7'", false},
      {"'if price > 3 then return; id = 9'", false},
      {"'id = price > 3'", false},
      {"\"if region = 'East' then region = 'E'; else region = 'W'\"", false},
      {"\"if region = 'East' then region = 'E'; else if region = 'West' then region = 'W'\"", true},
      {"\"if region = 'East' then id = 9; else id = 8\" --where 'not missing(region)'", true},
      {"\"if missing(region) then id = 7; else if region = 'East' then id = 9; else id = 8\"", true},
      {"\"select (region); when ('East') id = 9; otherwise id = 8; end\"", false},
      {"\"select (region); when ('East') id = 9; when ('') id = 7; otherwise id = 8; end\"", true},
      {"'if price < 3 then id = 9; else id = 8' --force", true},
      {"'part = id / units; if units in (0 .) then id = .; else id = part'", true},
      {"'units = log(units)' --where 'id > 2 and not missing(log(units))'", true},
      {"'units = 8 / units' --where 'missing(units)'", true},
      {"'units = 8 / units; if missing(units) then units = 0'", true},
      {"'if units = 0 then id = 7; else if price / units < 1 then id = 9'", false},
      {"'if missing(price / units) then; else if price / units < 1 then id = 9'", true},
      {"'select; when (missing(price)) id = 8; when (price < 3) id = 9; otherwise; end'", true},
      {"'select (id); when (1) if price < 3 then id = 9; otherwise; end'", true},
      {"'if price < 3 then id = 9; if missing(price) then id = 8'", true},
      {"\"if region = 'east' then region = 'East'\"", true},
      {"\"if region = 'east' then id = 8; else id = 9\"", false},
      {"\"if region <> 'east' then id = 8\"", false},
      {"'if price < 3 then price = .5'", false},
      {"'if id < 4 then id = 9; else id = units; if id < 5 then id = 5'", false},
      {"'if id < 4 then id = 9; else id = units; if not missing(id) and id < 5 then id = 5'", true},
      {"'if price < 3 then id = 8; if id = 9 then price = .'", false},
      {"'array a{2} price units; do i = 1 to 2; if a{i} = 4 then a{i} = .; end'", true},
      {"'old = units; units = price; price = old'", true},
      {"'x = .; if id > 3 then x = 2; price = x'", true},
      {"\"if id > 3 then x = region; else x = ''; region = x\"", true},
      {"\"half = rank / 2; if half < 1 then region = 'top'; else day = .\"", false},
  };
  Run("zolt copy t --into before");
  const std::string before = Run("zolt rows before --csv").text;
  for (const auto& [change, isDone] : cases) {
    const Answer told = Run("zolt copy before --into t --replace 2>/dev/null; zolt update t " + change);
    EXPECT_EQ(told.exitCode, isDone ? 0 : 1) << change << told.text;
    EXPECT_TRUE(isDone || Run("zolt rows t --csv").text == before) << change;
  }
}

TEST_F(RowNotes, RowsAreOnlyChangedIfACalculationHasAResult) {
  const std::string clause = "--where 'rank + 0 <= 2'";
  for (const std::string command : {"purge-rows t ", "update t 'id = 9' "}) {
    const Answer answer = Run("zolt " + command + clause);
    EXPECT_EQ(
        answer.text,
        "2 of the selected rows have no value in \"rank + 0\": missing values are less than all others.\n"
        "Nothing was changed. To leave such rows out, write: --where 'rank + 0 <= 2 and not missing(rank + "
        "0)'\nTo change them, too, write: --where 'rank + 0 <= 2 or missing(rank + 0)'\n" +
            std::string(command.front() == 'u'
                            ? "To change the rows anyway, add --force.\n"
                            : "To remove the rows anyway, delete them with delete-rows first.\n"))
        << command;
    EXPECT_EQ(answer.exitCode, 1);
  }
  EXPECT_EQ(Run("zolt delete-rows t --where 'rank + 0 <= 2 and not missing(rank + 0)'").text,
            "t: 2 rows deleted.\n");
  EXPECT_THAT(
      Run("zolt purge-rows t --where \"price < 3 or region = 'West'\"").text,
      testing::HasSubstr("write: --where \"(price < 3 and not missing(price)) or region = 'West'\"\n"));
  // The same characters can be part of other conditions, and the same condition in several places.
  EXPECT_THAT(
      Run("zolt purge-rows t --where 'price < 30 and (id > 9 or price < 3)'").text,
      testing::HasSubstr("write: --where '(price < 30 and not missing(price)) and (id > 9 or (price < 3 "
                         "and not missing(price)))'\n"));
  EXPECT_THAT(Run("zolt purge-rows t --where 'id = 9 and price < 3 or id < 9 and price < 3'").text,
              testing::HasSubstr("Nothing was changed."));
  // Texts that include missing values would also select rows whose units aren't below 99.
  EXPECT_EQ(Run("zolt purge-rows t --where 'price < units + 9 < 99'").text,
            "1 of the selected rows has no value in price: missing values are less than all others.\n"
            "Nothing was changed. To remove the rows anyway, delete them with delete-rows first.\n");
  EXPECT_EQ(Run("zolt delete-rows t --where 'abs(price - 5) < 4'").text,  // which can be restored
            "1 of the selected rows has no value in \"abs(price - 5)\": missing values are less than all "
            "others.\nt: 3 rows deleted.\n");
}

// The advice leaves the rows as they are. With --force, they are changed like others.
TEST_F(RowNotes, RowsWithoutAValueAreOnlyChangedLikeOthersByForce) {
  const std::string set = "zolt copy t --into u --replace 2>/dev/null; zolt update u ",
                    show = "; zolt rows u id --csv | tail -n +2 | tr '\\n' ' '";
  const struct {
    std::string program, replaced, advice, left, forced;
  } kCases[] = {
      {"if price >= 3 then id = 9; else id = 8", "else", "else if missing(price) then; else", "8 9 3 8 9 ",
       "8 9 8 8 9 "},
      {"if price > 3 then id = 9; else if price > 2 then id = 8; else id = 7", "else",
       "else if missing(price) then; else", "7 9 3 7 9 ", "7 9 7 7 9 "},
      {"if price > 3 and id > 1 then id = 9; else id = 8", "else",
       "else if (price > 3 or missing(price)) and (id > 1 or missing(id)) then; else", "8 9 3 8 9 ",
       "8 9 8 8 9 "},
      {"select; when (price >= 3) id = 9; otherwise id = 8; end", "otherwise",
       "when (missing(price)); otherwise", "8 9 3 8 9 ", "8 9 8 8 9 "},
      {"select (price); when (2) id = 9; otherwise id = 8; end", "select",
       "if missing(price) then; else select", "9 8 3 9 8 ", "9 8 8 9 8 "},
      {"if price < 3 then id = 9", "price < 3", "price < 3 and not missing(price)", "9 2 3 9 5 ",
       "9 2 9 9 5 "},
  };
  for (const auto& [program, replaced, advice, left, forced] : kCases) {
    EXPECT_THAT(Run(set + "'" + program + "'").text,
                testing::EndsWith("\nNothing was changed. To leave such rows out, write: " + advice +
                                  "\nTo change the rows anyway, add --force.\n"));
    std::string better = program;
    better.replace(program.find(replaced), replaced.size(), advice);
    EXPECT_EQ(Run(set + "'" + better + "'" + show).text, "u: 5 rows updated.\n" + left) << better;
    EXPECT_THAT(Run(set + "--force '" + program + "'" + show).text,
                testing::EndsWith("\nu: 5 rows updated.\n" + forced));
  }
  EXPECT_THAT(Run("zolt update t --force 'id = 9' --where 'price < 3'").text,
              testing::EndsWith(" less than all others.\nt: 3 rows updated.\n"));
  EXPECT_EQ(Run("zolt update t --force 'id = 9' --where 'pric < 3'").text,
            "There is no column pric. Did you mean price?\n");
}

// What may not be meant is only told, but rows aren't lost for it.
TEST_F(RowNotes, HarmfulOnesPreventChanges) {
  Run("printf 'id,pay,start,read,account,late,gross,paid,day,fee\\n"
      "1,Out,8:05,2024-06-01 07:15,7212111053530116917,0,1250,1.1,2024-06-01 00:00,\"1,5\"\\n"
      "2,In,9:30,2024-06-01 20:00,7212111053530116918,7,9.5,2.2,2024-06-01 09:30,-\\n"
      "3,In,10:00,k.A.,12,1,20,3.3,2024-06-02 10:00,3\\n' > " +
      file + "; zolt load " + file + " s; zolt columns s 'total = id * 1.1'; zolt copy s --into rows");
  const std::string pays = "No row has pay = 'out'. Did you mean Out?",
                    fees =
                        "fee has texts such as 1,5, which aren't numbers here. To read them, load the table "
                        "with --number fee.";
  const struct {
    std::string clause, note;
    bool isHarmful;
  } kCases[] = {
      {"pay <> 'out'", pays, true},
      {"not (pay in ('out' 'in'))", pays, true},
      {"pay <> 'o ut'", "No row has pay = 'o ut'. Did you mean Out?", true},
      {"pay <> 'Outt'", "No row has pay = 'Outt'. Did you mean Out?", true},
      {"pay <> 'lost'", "No row has pay = 'lost'. It has texts such as In, Out.", true},
      {"pay not in ('Out' 'out' 'Outside')", "", false},
      {"pay <> 'Out' and pay <> 'out'", "", false},
      {"start > '9:30 AM'", "start has texts, so 10:00 comes before 9:30 AM.", false},  // selects no row
      {"start < '9:00'", "start has texts, so 10:00 comes before 9:00.", true},
      {"read > '2024-06-01' and id < 3", "", false},
      {"mod(account, 2) = 0", "Calculations lose the last digits of long numbers in account.", true},
      {"mod(account, 2) = 0 or id = 9", "Calculations lose the last digits of long numbers in account.",
       true},
      {"account = '7212111053530116918'", "", false},
      {"late and id > 1", "late has other values than 0 and 1. It counts as true unless it is 0.", true},
      {"gross > 1.200", "1.200 is 1.2. Write thousands without a point.", true},
      {"day <= '2024-06-01'",
       "A date without a time means midnight. Write day < '2024-06-02' instead of day <= '2024-06-01'.",
       false},
      {"total <> paid",
       "Some values differ only by rounding errors. To treat them as equal, round both sides: round(total, "
       "0.01)",
       true},
      {"day > '2024-06-01T09:30+02:00'", "Time zones are ignored, so write times without +02:00.", true},
      {"day > '2024-06-01T09:30Z'", "", false},
      {"0 <> total - paid",
       "Some values differ only by rounding errors. To treat them as equal, round both sides: round(total - "
       "paid, 0.01)",
       true},
      {"total - paid > 0",
       "Some values differ only by rounding errors. To treat them as equal, round both sides: round(total - "
       "paid, 0.01)",
       true},
      {"abs(total - paid) > 0.001 or id = 1", "", false},
      {"day - '2024-05-25' > 5", "Beside times, numbers are seconds. For days, write: 5 * 86400", true},
      {"day - '2024-06-01' > 5 and id = 2", "Beside times, numbers are seconds. For days, write: 5 * 86400",
       true},
      {"day + 7 > '2024-06-05'", "Beside times, numbers are seconds. For days, write: 7 * 86400",
       false},  // selects no row
      {"day + 60 > '2024-06-01 09:00' and id = 2", "", false},
      {"fee > 1", fees, true},
      {"gross < fee", fees, false},             // the same
      {"fee * 2 > 3 and id > 1", "", false},    // - stands for a missing value
      {"total <> paid and id = 1", "", false},  // these are equal
      {"round(total, 0.01) <> round(paid, 0.01) or id = 1", "", false},
  };
  for (const auto& [clause, note, isHarmful] : kCases) {
    Run("zolt copy rows --into s --replace");
    const std::string where = " --where \"" + clause + '"', told = note.empty() ? "" : note + '\n';
    const std::string counted = Run("zolt count s" + where).text;
    EXPECT_THAT(counted, testing::StartsWith(told)) << clause;
    EXPECT_EQ(std::ranges::count(counted, '\n'), note.empty() ? 1 : 2) << clause << counted;
    const Answer purged = Run("zolt purge-rows s" + where);
    EXPECT_THAT(purged.text, testing::StartsWith(told)) << clause;
    EXPECT_EQ(purged.text.find("\nNothing was changed.") != std::string::npos, isHarmful) << clause;
  }
  EXPECT_EQ(
      Run("zolt update rows 'day = day + 14'").text,
      "Beside times, numbers are seconds. For days, write: 14 * 86400\nNothing was changed. To change the "
      "rows anyway, add --force.\n");
  EXPECT_EQ(Run("zolt update rows 'day = day + 60'").text, "rows: 3 rows updated.\n");  // a minute
}

TEST_F(RowNotes, TellThatTextsHaveAnotherOrder) {
  const std::string columns =
      "opens,start,ends,sent,logged,month,day,item,units,weight,disk,bp,account,quarter,zip,version,"
      "key,chapter,code";
  std::ofstream(file) << columns
                      << "\n"
                         "9:30,09:30,8:15 AM,05/03/24,Fri 05.01.2024,11/2022,2024-03-05,12-034,7,5 kg,1 "
                         "GB,95/60,4400,2024 Q4,1011 AB,22.04.1,A-9,1.9,E11.9\n"
                         "10:00,10:00,1:45 PM,20/11/23,Thu 02.05.2024,01/2024,2024-03-06,12-040,12,10 kg,500 "
                         "MB,140/80,4451,2025 Q1,9711 ZZ,9.10.1,A-300,1.10,E11.65\n"
                         "10:15,10:15,1:45 PM,20/11/23,Thu 02.05.2024,01/2024,unknown,12-040,ask,10 kg,2 "
                         "TB,140/80,4451,2025 Q1,9711 ZZ,9.10.1,A-300,1.10,E11.65\n";
  Run("zolt load " + file + " t --replace --text " + columns);
  const std::pair<std::string, std::string> kCases[] = {
      {"opens < '9:00'", "opens has texts, so 10:00 comes before 9:00."},
      {"start >= '9:00'", "start has texts, so 09:30 comes before 9:00."},
      {"start >= '9am'", "start has texts, so 09:30 comes before 9am."},
      {"start >= '09:30:00'", "start has texts, so 09:30 comes before 09:30:00."},
      {"start < '09:30:00'", "start has texts, so 09:30 comes before 09:30:00."},
      {"start > '09:30:00'", ""},
      {"'09:00' <= start <= '17:30'", ""},
      {"ends >= '9:00 AM'", "ends has texts, so 1:45 PM comes before 9:00 AM."},
      {"ends < opens", "ends has texts, so 10:00 comes before 9:05."},
      {"sent < '2024-01-01'", "sent has texts, so 05/03/24 comes before 2024-01-01. To sort dates, load"},
      {"logged < '2024-07-01'", "logged has texts, so 2024-07-01 comes before Fri 05.01.2024."},
      {"month < '2024-02'", "month has texts, so 01/2024 comes before 2024-02."},
      {"day < '2024-07-01' or day > '2024-08-01' and day < 'a'", ""},
      {"day > '2023-01-01' and day < 'a'", ""},
      {"day > '2023-01-01'", "day has texts, so 2023-01-01 comes before unknown."},
      {"item >= '12-040'", ""},
      {"units < '9'", "units has texts, so 12 comes before 9."},
      {"units < '70'", ""},
      {"units > '4'", "units has texts, so 4 comes before ask."},
      {"weight < '7 kg'", "weight has texts, so 10 kg comes before 7 kg."},
      {"disk > '1 GB'", "disk has texts, so 1 GB comes before 500 MB."},
      {"bp > '140/90'", "bp has texts, so 140/90 comes before 95/60."},
      {"'44' <= account < '45'", ""},
      {"'2024 Q1' <= quarter <= '2024 Q4'", ""},
      {"zip < '2'", ""},
      {"start < '24:00'", ""},
      {"version >= '22.04.1'", "version has texts, so 22.04.1 comes before 9.10.1."},
      {"key > 'A-20'", "key has texts, so A-20 comes before A-9."},
      {"chapter < '1.9'", "chapter has texts, so 1.10 comes before 1.9."},
      {"'E11.6' <= code < 'E11.7'", ""},
  };
  for (const auto& [clause, note] : kCases) {
    const std::string told = Run("zolt count t --where \"" + clause + '"').text;
    EXPECT_EQ(told.substr(0, note.size()), note) << clause;
    EXPECT_EQ(std::ranges::count(told, '\n'), note.empty() ? 1 : 2) << clause << told;
  }
  EXPECT_EQ(Run("zolt update t \"if key >= 'A-20' then zip = 'new'; else zip = 'old'\"").text,
            "key has texts, so A-20 comes before A-9.\nNothing was changed. To change the rows anyway, add "
            "--force.\n");
  // Only the last row differs.
  Run("(echo opens; yes 10:15 | head -1500; echo 9:05) > " + file + "; zolt load " + file + " t --replace");
  EXPECT_EQ(Run("zolt purge-rows t --where \"opens > '12:00'\"").text,
            "opens has texts, so 12:00 comes before 9:05.\nNothing was changed. To remove the rows anyway, "
            "delete them with delete-rows first.\n");
}

// Nobody purges or changes rows by numbers that are far from all values.
TEST_F(RowNotes, TellThatNumbersHaveAnotherUnit) {
  Run("printf 'id,begins,ends,born,due,rate,fat,protein,total,grams,user,code\\n"
      "1,2024-06-01 08:00,2024-06-01 11:00,1990-02-01,2024-07-01,5%%,3.5%%,3.3%%,1360.53,600,Weber,FR-12\\n"
      "2,2024-06-02 09:30,2024-06-02 10:15,1951-05-09,2024-07-03,10%%,1.5%%,3.4%%,20.5,250,Kim,MT-7\\n"
      "3,2024-06-03 10:00,2024-06-03 18:00,2003-11-30,2024-08-01,,0.1%%,3.4%%,99,900,Weber,MT-12\\n' > " +
      file + "; zolt load " + file + " rows");
  const std::string times = "Beside times, numbers are seconds. For days, write: ",
                    shares = " contains percentages, where 5% is 0.05.",
                    far = "Nearly all values of grams are much larger or smaller than 0.6.";
  const std::pair<std::string, std::string> kPurges[] = {
      {"ends - begins > 2 and id < 3", times + "2 * 86400"},
      {"ends > begins + 2 and id < 3", times + "2 * 86400"},
      {"mod(begins, 86400) > 9 and id < 3", times + "9 * 86400"},
      {"ends - begins > 2700 and id < 3", ""},
      {"'2024-06-01' - born > 60 and id < 3",
       "Beside dates, numbers are days. For years, write: 60 * 365.25"},
      {"due - '2024-07-01' > 1 and id < 3", ""},
      {"rate < 5 and not missing(rate)", "rate" + shares + " Write 0.05 instead of 5."},
      {"fat - protein < 0.4 and id < 3", "fat - protein" + shares + " Write 0.004 instead of 0.4."},
      {"total * (1 - rate / 100) > 20", "rate" + shares + " Write rate instead of rate / 100."},
      {"total - rate > 20", "rate" + shares + " Write total * (1 - rate) instead of total - rate."},
      {"total * (1 - rate) > 20 and id < 2", ""},
      {"total > 1.000 and id < 3", "1.000 is 1. Write thousands without a point."},
      {"grams > 0.6 and id < 3", far},
      {"grams > 200 and id < 3", ""},
      {"grams < 200000 and id < 3", "Nearly all values of grams are much larger or smaller than 200000."},
      {"grams > 20000 and id < 3", ""},
      {"grams = 0.6 or id = 3", ""},
      {"id < 0.1 or grams > 100", "The condition is true for all rows."},
      {"user <> 'Karl' and id = 3", "No row has user = 'Karl'."},
      {"user <> 'Karl' and id = 4", "No row has user = 'Karl'."},  // selects no row
      {"index(lower(user), 'Weber') = 0 and id < 3", "No row has index(lower(user), 'Weber') > 0."},
      {"index(user, 'Web') = 0 and id < 3", ""},
      {"substr(code, 1, 3) <> 'MT' and id < 3", "No row has substr(code, 1, 3) in ('MT')."},
      {"substr(code, 1, 2) <> 'MT' and id < 3", ""},
      {"user = 'Weber' or user = 'Kim' and id < 3",
       "\"and\" comes before \"or\". Put the conditions that belong together in parentheses, if these are "
       "meant: "
       "(user = 'Kim' and id < 3)"},
      {"user = 'Kim' or (user = 'Weber' and id < 2)", ""},
  };
  for (const auto& [clause, note] : kPurges) {
    Run("zolt copy rows --into t --replace");
    const std::string text = Run("zolt purge-rows t --where \"" + clause + '"').text;
    EXPECT_EQ(text.substr(0, text.find('\n')).starts_with(note.empty() ? "t: " : note), true)
        << clause << text;
    EXPECT_EQ(Run("zolt delete-rows t --where \"" + clause + '"').exitCode, 0) << clause;
  }
  const std::pair<std::string, std::string> kUpdates[] = {
      {"rate = rate + 5", "rate" + shares + " Write 0.05 instead of 5."},
      {"rate = rate + 0.05", ""},
      {"rate = total / 10", "rate" + shares},
      {"grams = 1.299", "1.299 has decimals. Write thousands without a point."},
      {"due = due + 7 * 86400", "due contains dates without times, to which days are added."},
      {"due = due + 7", ""},
      {"if id > 1 then total = 5; grams = 3",
       "grams = 3 changes all rows. To change only some, write: then do; ...; grams = 3; end"},
      {"grams = 3; if id > 1 then total = 5", ""},
      {"if id = 1 then total = 5; if id = 2 then total = 6; else total = 7",
       "total = 5 has no effect, because the next \"if\" changes all rows. Write \"else if\" there."},
      {"if id = 1 then total = 5; else if id = 2 then total = 6; else total = 7", ""},
  };
  for (const auto& [program, note] : kUpdates) {
    const std::string text = Run("zolt update rows '" + program + "' --where 'id = 1'").text;
    EXPECT_EQ(text.substr(0, text.find('\n')), note.empty() ? "rows: 1 row updated." : note) << program;
  }
}

// Rows aren't purged if texts sort otherwise than what they mean. But a constant may be their beginning.
TEST_F(RowNotes, CompareTextsByWhatTheyMean) {
  Run("printf "
      "'frame,zip,trade,account,article,shelf,bike,firmware,leaflet,icd,size,hall,opens,driver,litres\n"
      "0000160,01067,01,0800,0815,A-01,EB-5,1.2,1.5,E11.65,S,S,9:05,v1.9,\"0,75\"\n"
      "0004235,01067,0111,4400,1292,A-02,EB-30,1.9,1.5,E11.65,M,M,9:05,v1.9,\"0,75\"\n"
      "0004235,10115,10,4451,1292,A-12,EB-41,1.10,1.10,E11.2,L,L,10:00,v1.10,\"0,375\"\n"
      "0101017,80331,1011,5100,W-9,A-12,RO-9,2.0,2.0.1,E11.9,XL,T,17:30,v2.0,\"1,5\"\n"
      "0101017,80331,47,5100,W-12,B-07,RO-9,2.0,2.0.1,I10,XL,T,17:30,v2.0,\"1,5\"\n' > " +
      file + "; zolt load " + file + " rows --text frame,firmware,opens,litres");
  const std::tuple<std::string, std::string, std::string> kCases[] = {
      {"frame < '1000'", "0004235 comes before 1000. To compare numbers, write 1000 without quotes.", ""},
      {"frame < '0001000'", "", "1"},
      {"frame < 1000", "", "1"},
      {"zip < '6000'", "10115 comes before 6000. To compare numbers, write 6000 without quotes.", ""},
      {"zip < '2'", "", "3"},
      {"'10' <= zip < '20'", "", "1"},
      {"'10' <= trade < '11'", "", "2"},
      {"account >= '44' and account < '45'", "", "2"},
      {"article < 'W-10'", "0815 comes before W-10.", ""},
      {"article >= '1200'", "1200 comes before W-12.", ""},
      {"article < '0900'", "", "1"},
      {"shelf < 'A-3'", "A-12 comes before A-3.", ""},
      {"shelf <= 'A-02'", "", "2"},
      {"firmware < '1.2'", "1.10 comes before 1.2.", ""},
      {"firmware < '2'", "", "3"},
      {"leaflet < '1.5'", "1.10 comes before 1.5.", ""},
      {"driver < 'v1.2'", "v1.10 comes before v1.2.", ""},
      {"litres <= '0,75'", "", "3"},
      {"'E11.6' <= icd < 'E11.7'", "", "2"},
      {"size > 'L'", "L comes before M.", ""},
      {"size >= 'XL'", "", "2"},
      {"hall > 'L'", "", "4"},
      {"substr(bike, 4) > '30'", "30 comes before 5. To compare numbers, write 30 without quotes.", ""},
      {"substr(bike, 4) > 30", "", "1"},
      {"upper(bike) >= 'RO-9'", "", "2"},
      {"substr(opens, 1, 2) >= '17'", "17 comes before 9:.", ""},
      {"substr(opens, 1, 2) >= '17' and length(opens) = 5", "", "2"},
  };
  for (const auto& [clause, order, purged] : kCases) {
    const std::string result =
        Run("zolt copy rows --into t --replace 2>/dev/null; zolt purge-rows t --where \"" + clause + '"')
            .text;
    if (order.empty())
      EXPECT_THAT(result, testing::StartsWith("t: " + purged + " row")) << clause;
    else
      EXPECT_THAT(
          result,
          testing::EndsWith(
              " has texts, so " + order +
              "\nNothing was changed. To remove the rows anyway, delete them with delete-rows first.\n"))
          << clause;
  }
}

// Rows aren't changed because a text that means the same is written in another way.
TEST_F(RowNotes, KnowTextsThatMeanTheSame) {
  const std::tuple<std::string, std::string, bool> kCases[] = {{"12:15", "12:15:00", true},
                                                               {"161:32:00", "161:32", true},
                                                               {"9:15 AM", "09:15", true},
                                                               {"14:15:00", "2:15 PM", true},
                                                               {"9am", "09:00", true},
                                                               {"12:15 AM", "12:15", false},
                                                               {"5", "5 kg", true},
                                                               {"5", "5.5", false},
                                                               {"5", "15 kg", false},
                                                               {"12", "12A", false},
                                                               {"1.1", "1.10", false},
                                                               {"Bon", "Bonn", true},
                                                               {"green tee", "green tea", true},
                                                               {"2024-03-01", "Fri 01.03.2024", true},
                                                               {"2024-03-01", "Fri 1.3.2024", true},
                                                               {"2024-03-01", "3/1/24", true},
                                                               {"2024-03-01", "Mon 01.04.2024", false},
                                                               {"paid", "not paid", false},
                                                               {"A+", "A", false}};
  for (const auto& [typed, text, isSame] : kCases) {
    Run("printf 'x\n" + text + "\n' > " + file + "; zolt load " + file + " t --replace --text x");
    const std::string updated = Run("zolt update t \"x = 'z'\" --where \"x <> '" + typed + "'\"").text;
    EXPECT_EQ(updated.find("Did you mean " + text + "?\nNothing was changed.") != updated.npos, isSame)
        << updated;
    EXPECT_EQ(Run("zolt count t --where \"x = 'z'\"").text.ends_with("1\n"), !isSame) << typed << ' ' << text;
  }
}

TEST_F(RowNotes, KnowOtherCapitals) {
  Run("printf 'id,state\n1,open\n2,Open\n3,paid\n' > " + file + "; zolt load " + file + " t --replace");
  const std::string refusal =
      "state is written with other capitals, too. It has texts such as Open.\nNothing was changed. To remove "
      "the rows anyway, delete them with delete-rows first.\n";
  const std::pair<std::string, std::string> kCases[] = {
      {"purge-rows t --where \"state <> 'open'\"", refusal},
      {"purge-rows t --where \"state <> 'open' and id = 3\"", "t: 1 row purged.\n"},
      {"update t \"if state = 'open' then id = 5\"", "t: 2 rows updated.\n"},
      {"update t 'id = 4' --where \"state not in ('open' 'Open')\"", "t: 0 rows updated.\n"},
      {"count t --where \"state <> 'open'\"", "1\n"},
      {"purge-rows t --where \"state <> 'open' and state <> 'paid' or state = 'Open'\"",
       "t: 1 row purged.\n"},
  };
  for (const auto& [command, result] : kCases) EXPECT_EQ(Run("zolt " + command).text, result) << command;
}

// The table is sorted by code.
TEST_F(RowNotes, FindTextsThatMeanTheSameInLaterRows) {
  Run("(echo code; yes B-20 | head -1500; echo 0107; echo B12; echo b-12; echo B-5) > " + file +
      "; zolt load " + file + " t --text code --replace");
  const std::pair<std::string, std::string> kCases[] = {{"b 5", "Did you mean B-5?"},
                                                        {"107", "Did you mean 0107?"},
                                                        {"b 12", "It has texts such as B12, b-12."}};
  for (const auto& [constant, advice] : kCases)
    EXPECT_EQ(Run("zolt purge-rows t --where \"code <> '" + constant + "'\"").text,
              "No row has code = '" + constant + "'. " + advice +
                  "\nNothing was changed. To remove the rows anyway, delete them with delete-rows first.\n");
}

TEST_F(RowNotes, AreNotPrintedForCorrectPrograms) {
  EXPECT_EQ(Run("zolt derive t 'select (1); when (id > 4) x = 5; otherwise x = 0; end' --csv").text,
            "x\n0\n0\n0\n0\n5\n");
  EXPECT_EQ(Run("zolt derive t 'array m{2,2} a b c d; m{1,2} = id; x = b' --only x --csv").text,
            "x\n1\n2\n3\n4\n5\n");
}

// Accounts with more digits than numbers are texts, which --number rounds.
TEST_F(RowNotes, LongNumbersKeepTheirDigits) {
  Run("printf 'account,units\\n12,1\\n' > " + file + "; zolt load " + file +
      " short; printf 'account,units\\n7212111053530116917,1\\n7212111053530116918,2\\n' > " + file +
      "; zolt load " + file + " a");
  const std::pair<std::string, std::string> kCases[] = {
      {"count a --where 'missing(account + 0)'", "0\n"},
      {"count a --where 'substr(account, 19) + units = 10'", "1\n"},
      {"append short " + file,
       "Column \"account\" of the file contains numbers with more than 15 digits, but that of the table "
       "shorter ones. To keep all digits, load the table with --text account.\n"},
      {"append short --number account " + file,
       "short: 2 rows added.\nLong numbers lost their last digits in account.\n"},
  };
  for (const auto& [command, result] : kCases)
    EXPECT_THAT(Run("zolt " + command).text, testing::StartsWith(result)) << command;
}

TEST_F(RowNotes, FormulasMayDeleteRows) {
  Run("zolt columns t 'if missing(day) then delete; f = id * 2' --only f");
  EXPECT_EQ(Run("zolt rows t f --csv").text, "f\n2\n4\n\"\"\n8\n10\n");
}

// Previous servers don't check updates. For other clients, this server doesn't either.
TEST_F(RowNotes, UpdatesKeepValuesOnPreviousServers) {
  const Relay previous = ForOtherClients(address);
  const std::string zolt = "ZOLT_PORT=" + std::to_string(previous.address.port) + " zolt ";
  Run("zolt columns t 'inverse = 1 / (price - 3)'");
  const std::pair<std::string, std::string> cases[] = {
      {"'price = price / units'", "\"price\" would lose its value in 2 rows, "},
      {"'region = substr(region, id)' --where 'id > 2'", "\"region\" would lose its value in 1 row, "},
      {"'price = price / units' --where 'units > 0'", "t: 3 rows updated."},
      {"'price = 3' --where 'id = 1 or id = 3'", "t: 2 rows updated."},  // has no inverse
      {"'price = .; region = \"\"' --where 'inverse > 0'", "t: 2 rows updated."},
      {"'if price > 3 then units = 1; else units = 2' --force",
       "2 of the selected rows have no value in price"},
  };
  for (const auto& [change, result] : cases) {
    const std::string before = Run("zolt rows t --csv").text;
    EXPECT_THAT(Run(zolt + "update t " + change).text, testing::StartsWith(result)) << change;
    EXPECT_EQ(Run("zolt rows t --csv").text == before, result.front() == '"') << change;
  }
  EXPECT_EQ(Run("zolt rows t region price --csv").text, "region,price\nEast,3\n,\nEast,3\nWest,2\n,\n");
}

// Each request scans the table.
TEST_F(RowNotes, AreOnlyCountedWhereTheyMayApply) {
  std::atomic<int> requests;
  const Relay counting(geteuid(), address, [&requests] { ++requests; });
  const std::pair<std::string, int> cases[] = {
      {"count t --where 'units > 3'", 2},
      {"count t --where 'units > 3 and id = 2 or missing(price)'", 2},
      {"count t --where 'price < 3' --by region", 3},
      {"update t 'price = 2' --where 'units > 1'", 2},
  };
  for (const auto& [command, most] : cases) {
    requests = 0;
    const std::string port = "ZOLT_PORT=" + std::to_string(counting.address.port);
    EXPECT_EQ(Run(port + " zolt " + command).exitCode, 0) << command;
    EXPECT_EQ(requests, most) << command;
  }
}

}  // namespace
}  // namespace zolt
