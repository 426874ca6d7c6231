// What commands tell about rows in which values are missing or calculations have no result.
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
        "(?:^|\n)(?:(\\d+) of the selected rows ha(?:s|ve) no value in (.+): missing values are less than "
        "all others|"
        "(.+) (?:has no result|isn't a number) in (\\d+) of the selected rows)\\.");
    const std::string text = Run("zolt " + command + " 2>&1 >/dev/null").text;
    std::string values;
    for (std::sregex_iterator note(text.begin(), text.end(), kNote); note != std::sregex_iterator(); ++note)
      values += (values.empty() ? "" : "; ") + (*note)[1].str() + (*note)[4].str() + ' ' + (*note)[2].str() +
                (*note)[3].str();
    return values;
  }
};

TEST_F(RowNotes, TellMissingValuesThatMeetConditions) {
  const std::pair<const char*, const char*> cases[] = {
      {"price < 3 and id > 2", "1 price"},
      {"3 > price", "1 price"},
      {"region ~= 'East'", "1 region"},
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
  Run("zolt load " + file + " t --replace");
  EXPECT_EQ(
      Run("zolt update t 'if price / units < 1 then id = 9; else id = 8'").text,
      "1 of the selected rows has no value in \"price / units\": missing values are less than all others. "
      "Nothing was changed. To leave such rows out, add to the condition: not missing(price / units)\n");
  EXPECT_THAT(Run("zolt update t 'if units = 0 then id = 7; else if price / units < 1 then id = 9'").text,
              testing::EndsWith("t: 5 rows updated.\n"));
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
      {"n + (price in (1 2))", "1 price"},
      {"other = region ~= 'East'", "1 region"},
      {"other = region ~= 'East' and region ~= ' '", ""},
      {"if units = 1 or not (price > 3) then size = 1", "1 price"},
      {"do i = 1 to 2; if price < 3 then size = i; end; do while (size < units); size = units; end",
       "1 price; 2 size"},
      {"if region = 'East' then size = 1; else size = 2", ""},
      {"if price > 3 then size = 1", ""},
      {"label = put(region, $5.); if label ~= region then size = 1", ""},
      {"if price = . then size = 0; else if price < 3 then size = 1; else size = 2", ""},
      {"if not missing(price) then cheap = price < 3", ""},
      {"weeks = (day - '2024-01-01') / 7; if weeks < 1 then kind = 'new'", "1 weeks"},
      {"last = 2024-01-15; if day < day then x = 1; else if day - units < last then x = 2; else x = 3",
       "1 day; 2 \"day - units\""},
      {"array a{2} price units; do i = 1 to 2; if a{i} < 3 then few = i; end", "2 \"a{i}\""},
      {"if id < 9 then if price < 3 then output; else delete", "1 price"},
      {"if lookup('t', 'price', 'units', id) < 3 then x = 1", "4 \"lookup('t', 'price', 'units', id)\""},
  };
  for (const auto& [program, values] : cases)
    EXPECT_EQ(ValuesIn("derive t \"" + std::string(program) + "\" --lookup t"), values) << program;
}

TEST_F(RowNotes, TellCalculationsWithoutResults) {
  const std::pair<const char*, const char*> cases[] = {
      {"x = log(units)", "1 \"log(units)\""},
      {"x = price / units + 1", "1 \"price / units + 1\""},
      {"x = rank * 2", "2 \"rank * 2\""},
      {"if units > 0 then x = log(units)", ""},
      {"x = log(units); if missing(x) then x = 0", ""},
      {"x = price / 365.25 + mean(price, units) - max(units, 1)", ""},
      {"x = min(price / units, 1)", "1 \"price / units\""},
      {"x = sum(price / units, 0)", ""},
      {"length n 8; n = region; x = upper(n)", "4 region"},
      {"x + (price - units)", "2 \"price - units\""},
      {"gain = price - units; x + gain", "2 \"price - units\""},
      {"p = price; gain = p - units; x + gain", "2 \"p - units\""},
      {"x + units; y = price - units", ""},
      {"x = lookup('t', 'price', 'units', id)", "4 \"lookup('t', 'price', 'units', id)\""},
      {"array a{2} price units; do i = 1 to 2; x = a{i}; y = a{i - 1}; end", "5 \"a{i - 1}\""},
  };
  for (const auto& [program, values] : cases)
    EXPECT_EQ(ValuesIn("derive t \"" + std::string(program) + "\" --lookup t"), values) << program;
  EXPECT_EQ(ValuesIn("columns t 'x = log(units)'"), "1 \"log(units)\"");
  EXPECT_EQ(ValuesIn("transform t price units --function log"), "1 \"log(units)\"");
  EXPECT_EQ(ValuesIn("transform t units --function inverse --where 'id < 5'"), "");
}

TEST_F(RowNotes, TellShortenedValues) {
  Run("printf 'caller,called,body\n4915112345678,4915112345679,late\n1,2,on time\n' > " + file +
      "; zolt load " + file + " calls");
  const auto derive = [&](const std::string& length) {
    return Run("zolt derive calls 'length all $" + length +
               "; all = body || caller; few = 1' --only few --csv")
        .text;
  };
  EXPECT_EQ(derive("17"), "few\n1\n1\n");
  EXPECT_EQ(derive("16"),
            "Values of all are too long for the length that the program declares, in 1 of the selected rows. "
            "Declare a larger one, or shorten them with substr().\n");
  const std::pair<std::string, std::string> texts[] = {
      {"x = caller || ''", "caller"},
      {"x = min(caller, called) || ' '", "min(caller, called)"},
      {"if caller > 3 then x = substr(called, 1, 3)", "called"},
      {"if missing(caller) then x = 'none'; else x = caller", "caller"},
      {"if caller || '' = body then x = 1; else x = 2", "caller"},
      {"array a{2} caller called; x = body || a[2]", "a[2]"},
      {"x = called - caller || ' '", ""},
      {"half = called / 2; x = body || left(put(called, BEST22.15)) || 5", ""},
  };
  for (const auto& [program, value] : texts) {
    const std::string told = Run("zolt columns calls \"" + program + "\" --only x --replace").text;
    const std::string advice = "To keep all digits, write: left(put(" + value + ", BEST22.15))\n";
    EXPECT_EQ(told.find(advice) != told.npos, !value.empty()) << told;
  }
}

TEST_F(RowNotes, LoopsOverLongTextsAreRun) {
  Run("(echo t; head -c 30000 /dev/zero | tr '\\0' '-') > " + file + "; zolt load " + file + " long");
  EXPECT_EQ(
      Run("zolt derive long \"n = 0; do i = 1 to length(t); if substr(t, i, 1) = '-' then n = n + 1; end\" "
          "--only n --csv")
          .text,
      "n\n30000\n");
}

// Columns may have any name, also those of the variables that count rows.
TEST_F(RowNotes, NamesOfColumnsAreKept) {
  for (const std::string name : {"rows", "note", "short", "stop"}) {
    const std::string column = "__" + name + "_0";
    Run("printf '" + column + ",a,b\n7,8,2\n7,5,0\n' > " + file + "; zolt load " + file + " named --replace");
    EXPECT_THAT(Run("zolt purge-rows named --where 'a / b < 5'").text,
                testing::HasSubstr("Nothing was changed"));
    EXPECT_THAT(Run("zolt update named 'a = a / b'").text, testing::HasSubstr("Nothing was changed"));
    Run("zolt update named 'length v $1; v = substr(\"ab\", 1, 1); if v = \"a\" then b = 3'");
    EXPECT_EQ(Run("zolt rows named --csv").text, column + ",a,b\n7,8,3\n7,5,3\n");
  }
}

TEST_F(RowNotes, UpdatesThatWouldLoseValuesAreRefused) {
  const std::string refused =
      "\"log(units)\" has no result in 1 of the selected rows. \"units\" would lose its value ";
  const Answer answer = Run("zolt update t 'units = log(units)' --where 'id > 2'");
  EXPECT_EQ(answer.text,
            refused +
                "there. Nothing was changed. To leave such rows unchanged, add to the condition: "
                "not missing(log(units))\n");
  EXPECT_EQ(answer.exitCode, 1);
  EXPECT_EQ(
      Run("zolt update t 'length n 8; n = region; region = upper(n)'").text,
      "region isn't a number in 4 of the selected rows. \"region\" would lose its value there. Nothing was "
      "changed.\n");
  // A missing operand would clear the value, too.
  const std::string lost = " has no result in 1 of the selected rows. \"id\" would lose its value there. ";
  EXPECT_EQ(Run("zolt update t 'id = id + units'").text,
            "\"id + units\"" + lost +
                "Nothing was changed. To leave such rows unchanged, add to the condition: not missing(id + "
                "units)\n");
  EXPECT_EQ(Run("zolt update t 'sum = id + units; id = sum'").text, "sum" + lost + "Nothing was changed.\n");
  EXPECT_EQ(Run("zolt rows t region units --csv").text, "region,units\nEast,6\n,1\nEast,6\nWest,\nWest,0\n");
  EXPECT_EQ(Run("zolt update t 'units = log(units)' --where 'id > 2 and not missing(log(units))'").text,
            "t: 1 row updated.\n");
  EXPECT_THAT(Run("zolt update t \"half = rank / 2; if half < 1 then region = 'top'; else day = .\"").text,
              testing::HasSubstr("t: 5 rows updated.\n"));
  EXPECT_EQ(Run("zolt update t \"units = 8 / units\" --where 'missing(units)'").text, "t: 1 row updated.\n");
}

TEST_F(RowNotes, UpdatesOnlyClearValuesOnPurpose) {
  const std::pair<const char*, bool> cases[] = {
      {"select; when (id > 1) units = 8 / units; otherwise; end", false},
      {"if id > 3 then; else price = units / (id - 1)", false},
      {"if id < 3 then x = 5; units = x", false},
      {"if id = 1 then x = 'A'; region = x", false},
      {"region = substr(region, index(region, '-') + 5)", false},
      {"units = put(8 / units, 8.2)", false},
      {"array a{2} price units; do i = 1 to 2; a{i} = a{i} / (id - 1); end", false},
      {"array a{2} price units; do i = 1 to 2; a{i} = a{i + 1}; end", false},
      {"units = 8 / units; if missing(units) then units = 0", true},
      {"array a{2} price units; do i = 1 to 2; if a{i} = 4 then a{i} = .; end", true},
      {"old = units; units = price; price = old", true},
      {"x = .; if id > 3 then x = 2; price = x", true},
      {"if id > 3 then x = region; else x = ''; region = x", true},
  };
  for (const auto& [program, isDone] : cases) {
    const std::string told = Run("zolt update t \"" + std::string(program) + '"').text;
    EXPECT_EQ(told == "t: 5 rows updated.\n", isDone) << program << told;
    EXPECT_EQ(told.find("would lose its value there. Nothing was changed.") == told.npos, isDone) << program;
  }
}

// `update` may only lose values in the branch that a row takes.
TEST_F(RowNotes, UpdatesMayClearValuesInOtherBranches) {
  // Without a condition for the rows to leave out, which would also leave out those of the other branch.
  EXPECT_THAT(Run("zolt update t 'part = id / units; if units = 1 then id = .; else id = part'").text,
              testing::EndsWith("\"id\" would lose its value there. Nothing was changed.\n"));
  EXPECT_EQ(Run("zolt update t 'part = id / units; if units in (0 .) then id = .; else id = part'").text,
            "\"id / units\" has no result in 1 of the selected rows.\nt: 5 rows updated.\n");
}

TEST_F(RowNotes, RowsAreOnlyChangedIfACalculationHasAResult) {
  const std::string clause = "--where 'rank + 0 <= 2'";
  for (const std::string command : {"purge-rows t ", "update t 'id = 9' "}) {
    const Answer answer = Run("zolt " + command + clause);
    EXPECT_EQ(
        answer.text,
        "2 of the selected rows have no value in \"rank + 0\": missing values are less than all others.\n"
        "Nothing was changed. To keep such rows, write: --where '(rank + 0 <= 2) and not missing(rank + "
        "0)'\nTo select only them, write: --where '(rank + 0 <= 2) and (missing(rank + 0))'\n")
        << command;
    EXPECT_EQ(answer.exitCode, 1);
  }
  EXPECT_EQ(Run("zolt delete-rows t --where '(rank + 0 <= 2) and not missing(rank + 0)'").text,
            "t: 2 rows deleted.\n");
  const std::string certain = "((price < 3 and not missing(price)) or (region = 'West'))";
  EXPECT_THAT(Run("zolt purge-rows t --where \"price < 3 or region = 'West'\"").text,
              testing::HasSubstr("To keep such rows, write: --where \"" + certain + "\"\n"));
  EXPECT_EQ(Run("zolt delete-rows t --where 'abs(price - 5) < 4'").text,  // which can be restored
            "1 of the selected rows has no value in \"abs(price - 5)\": missing values are less than all "
            "others.\nt: 3 rows deleted.\n");
}

// Rows are only changed if a comparison of texts selects what it says.
TEST_F(RowNotes, TextsAreComparedAsTheyAreInTheTable) {
  Run("printf 'class,room,pay,due,icd,nuts,account,zip,start,stop,read,day,version,art\\n"
      "5a,R-98,Out,2024-05-20,E11.9,DE1,445100,01067,8:05,9:30,2024-06-01 07:15,Mon 8:30,1.2.0,1204\\n"
      "9b,R-99,In,unknown,E11.65,DE11,451000,10115,9:30,10:15,2024-06-01 20:00,Mon 9:30,1.9.1,1210a\\n"
      "10a,R-100,In,2024-07-01,I10,DE21,500100,99084,10:00,9:45,k.A.,Mon 10:00,1.10.0,1315a\\n' > " +
      file + "; zolt load " + file + " s --text account");
  const std::string byCharacters = "Texts are compared by their characters",
                    isNever = " is never 'out', so this leaves out no row. To ignore capitals, write: ";
  const std::pair<std::string, std::string> kCases[] = {
      {"class >= '10a'", byCharacters},
      {"room < 'R-100'", byCharacters},
      {"class < '10a' and room = 'R-98'", byCharacters},
      {"'10a' <= class <= '10b'", "s: 1 row deleted."},
      {"length(class) = 3 and class >= '10a'", "s: 1 row deleted."},
      {"class < '9b' or room < 'R-99'", byCharacters},
      {"day < 'Mon 9:00'", byCharacters},
      {"version < '1.9'", byCharacters},
      {"start > stop",
       "Texts are compared by their characters, so 10:00 is less than 9:05. Write: "
       "(substr('0', index(start, ':') - 1) || start) > (substr('0', index(stop, ':') - 1) || stop)\n"},
      {"start < '9:00'", "Texts are compared by their characters, so 10:00 is less than 9:05. Write: "},
      {"due > '2024-06-16' or zip = ''",
       "Words are greater than '2024-06-16'. To leave them out, write: (due > '2024-06-16' and due < ':') or "
       "zip "
       "= ''\ns: 2 rows deleted."},
      {"due > '2024-06-16' and due < ':'", "s: 1 row deleted."},
      {"pay <> 'out'", "pay" + isNever + "lower(pay) <> 'out'\ns: 3 rows deleted."},
      {"not (upper(pay) in ('out'))", "upper(pay) is never 'out', so this leaves out no row."},
      {"pay <> 'Out'", "s: 2 rows deleted."},
      {"pay <> 'O'", "pay is never 'O', so this leaves out no row.\ns: 3 rows deleted."},
      {"pay not in ('Out' 'in')",
       "pay is never 'in'. To ignore capitals, write: "
       "lower(pay) not in ('out' 'in')\ns: 2 rows deleted."},
      {"pay <> 'lost' and class = '5a'",
       "pay is never 'lost', so this leaves out no row.\ns: 1 row deleted."},
      {"pay not in ('Out' 'out' 'Outside')", "s: 2 rows deleted."},
      {"pay <> 'lost'", "pay is never 'lost', so this leaves out no row.\ns: 3 rows deleted."},
      {"room >= 'R-98' and room < 'R-99'", "s: 1 row deleted."},
      {"read <= '2024-06-01'",
       "Some texts begin with '2024-06-01', but aren't equal to it. For all of them, write: "
       "substr(read, 1, 10) <= '2024-06-01'\ns: 0 rows deleted."},
      // codes
      {"icd >= 'E11.9'", "s: 2 rows deleted."},
      {"'DE1' <= nuts < 'DE2'", "s: 2 rows deleted."},
      {"account >= '45'", "s: 2 rows deleted."},
      {"zip < '1'", "s: 1 row deleted."},
      {"'12' <= art < '13'", "s: 2 rows deleted."},
  };
  for (const auto& [clause, result] : kCases) {
    EXPECT_THAT(Run("zolt delete-rows s --where \"" + clause + '"').text, testing::StartsWith(result))
        << clause;
    Run("zolt restore-rows s");
  }
  EXPECT_THAT(Run("zolt update s \"if class >= '10a' then room = 'x'\"").text,
              testing::HasSubstr("Nothing was changed. If this is intended, compute the condition"));
  EXPECT_THAT(Run("zolt update s \"if due > '2024-06-16' then room = 'x'\"").text,
              testing::StartsWith("Words are greater"));
  EXPECT_EQ(
      Run("zolt update s \"if due = 'unknown' then room = 'y'; else if due > '2024-06-16' then room = 'x'\"")
          .text,
      "s: 3 rows updated.\n");
  EXPECT_THAT(Run("zolt purge-rows s --where \"read > '2024-06-01'\"").text,
              testing::EndsWith("write: --where 'chosen = 1'\n"));
  EXPECT_THAT(Run("zolt count s --where \"start < '9:00'\"").text, testing::StartsWith("Texts are compared"));
  EXPECT_EQ(Run("zolt count s --where \"pay = 'out'\"").text,
            "pay is never 'out'. To ignore capitals, write: lower(pay) = 'out'\n0\n");
  EXPECT_EQ(Run("zolt derive s \"early = start < '9:00'\" --where 'length(start) = 4' --csv").text,
            "early\n1\n0\n");
  EXPECT_EQ(Run("zolt load " + file + " loaded --where \"start < '9:00'\"").exitCode, 0);
  EXPECT_EQ(Run("zolt update s \"if length(class) = 3 and class >= '10a' then room = 'x'\"").text,
            "s: 3 rows updated.\n");
}

// What the values tell about operators: || may join texts or mean `or`, and texts may be numbers, codes or
// versions.
TEST_F(RowNotes, OperatorsAreJudgedByTheValues) {
  Run("printf 'id,city,late,code,old,new\\n1,Rome,1,n9,1.9.0,1.10.0\\n2,Oslo,0,n10,2.0.1,2.0.1\\n"
      "3,Bern,1,n1,1.10.2,1.9.9\\n' > " +
      file + "; zolt load " + file + " o; zolt columns o 'next = code'");
  const std::string isOr = "\"||\" concatenates texts. Use \"or\": ";
  const std::pair<std::string, std::string> kCases[] = {
      {"late || city <> 'Rome'", isOr + "late or city <> 'Rome'"},
      {"city = 'Rome' || late", isOr + "city = 'Rome' or late"},
      {"city = 'Rome' || id not in (1 3)", isOr + "city = 'Rome' or id not in (1 3)"},
      {"city || late = 'Rome1'", "o: 1 row deleted."},
      {"id = 1 or city", "city isn't a condition."},
      {"old < new", "Texts are compared by their characters, not by numbers in them"},
      {"code < next", "o: 0 rows deleted."},
      {"code like '_1%'", "To search for parts of a text"},
      {"city = 'late'", "o: 0 rows deleted."},
  };
  for (const auto& [clause, result] : kCases) {
    EXPECT_THAT(Run("zolt delete-rows o --where \"" + clause + '"').text, testing::StartsWith(result))
        << clause;
    Run("zolt restore-rows o");
  }
  EXPECT_EQ(Run("zolt derive o 'select (1); when (id > 2) x = 5; otherwise x = 0; end' --csv").text,
            "x\n0\n0\n5\n");
  EXPECT_EQ(Run("zolt derive o 'array m{2,2} a b c d; m{1,2} = id; x = b' --only x --csv").text,
            "x\n1\n2\n3\n");
}

// Computed columns have rounding errors like the calculations that they stand for.
TEST_F(RowNotes, ComputedColumnsAreNotExact) {
  Run("printf 'price,qty,paid\\n1.1,3,3.3\\n2,2,4\\n4.35,100,435\\n' > " + file + "; zolt load " + file +
      " c; zolt columns c 'total = price * qty'");
  const std::string note = "Some values differ only by rounding errors. To treat them as equal, write: ";
  EXPECT_EQ(Run("zolt count c --where 'total >= 435'").text, note + "round(total, 1e-9) >= 435\n0\n");
  EXPECT_THAT(Run("zolt update c 'qty = 1' --where 'total <> paid'").text,
              testing::StartsWith(note + "round(total, 1e-9) <> round(paid, 1e-9)\nNothing was changed."));
  for (const std::string clause : {"round(total, 1e-9) <> round(paid, 1e-9)", "total <> paid and qty = 2"})
    EXPECT_EQ(Run("zolt delete-rows c --where '" + clause + "'").text, "c: 0 rows deleted.\n");
}

// Accounts with more digits than numbers are texts, which calculations and --number round.
TEST_F(RowNotes, LongNumbersKeepTheirDigits) {
  Run("printf 'account,units\\n12,1\\n' > " + file + "; zolt load " + file +
      " short; printf "
      "'account,units\\n7212111053530116917,1\\n7212111053530116918,2\\n' > " +
      file + "; zolt load " + file + " a");
  const std::string lost = "Calculations lose the last digits of long numbers in \"account\".\n";
  const std::pair<std::string, std::string> kCases[] = {
      {"count a --where 'mod(account, 2) = 0'", lost + "2\n"},
      {"purge-rows a --where 'mod(account, 2) = 0'", lost + "Nothing was changed."},
      {"update a 'units = account'", lost + "Nothing was changed."},
      {"count a --where 'account = \"7212111053530116918\"'", "1\n"},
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

// Ranges, lists, decimals and times are read as people write them.
TEST_F(RowNotes, ConstantsAreJudgedByTheValues) {
  Run("printf 'id,temp,rate,day,run,swim,account,late,paid,month,until\\n"
      "1,-5,1.7,2024-06-01,45:10,1:59.75,1.200,0,1,9/87,2017-12-31\\n"
      "2,3,1,2024-06-02,1:02:33,1:58.02,4400,1,1,10/87,2018-12-31\\n"
      "3,7,7,,1:10:00,2:03.10,x,1,0,1/88,k.A.\\n' > " +
      file + "; zolt load " + file + " v");
  const std::pair<std::string, std::string> kCases[] = {
      {"temp = 0-5", "To select a range, write: 0 <= temp <= 5"},
      {"temp in (7, 0-5)", "A list can't contain a calculation such as 0-5."},
      {"temp = 0 - 5", "v: 1 row deleted."},
      {"rate in (3, 1,7)", "1,7 may be one value or two."},
      {"rate in (1,7,3, 4)", "v: 2 rows deleted."},
      {"substr(account,1,100) = 'x'", "v: 1 row deleted."},
      {"max(temp, 1,000) = 7", "Write numbers without separators: max(temp, 1000) = 7"},
      {"account = '1.200'", "v: 1 row deleted."},
      {"day in ('2024-06-01' .)", "v: 2 rows deleted."},
      {"run > '1:02:33'", "Some times in run are written in another way"},
      {"swim <= '1:59'", "v: 1 row deleted."},
      {"account <> 4400",
       "\"account\" contains texts such as \"x\", but is compared with a number. Put text in"},
      {"late = ~paid", "v: 2 rows deleted."},
      {"'10/87' <= month < '11/90'", "Texts are compared by their characters, not by numbers in them"},
      {"year(until) < 2018", "\"until\" contains texts that aren't numbers. To use dates, load the table"},
  };
  for (const auto& [clause, result] : kCases) {
    EXPECT_THAT(Run("zolt delete-rows v --where \"" + clause + '"').text, testing::StartsWith(result))
        << clause;
    Run("zolt restore-rows v");
  }
  Run("zolt columns v 'if missing(day) then delete; f = id * 2' --only f");
  EXPECT_EQ(Run("zolt rows v f --csv").text, "f\n2\n4\n\"\"\n");
}

// Times are in seconds, but columns of days are not.
TEST_F(RowNotes, DaysAreNotMixedWithSeconds) {
  Run("printf 'pickup,due,days,seen\\n2024-07-08 05:45,2024-07-10 05:45,2,2024-07-08 06:15\\n"
      "2024-07-02 14:15,2024-07-09 14:15,7,2024-07-02 14:15\\n' > " +
      file + "; zolt load " + file + " d");
  const std::string difference =
                        "Differences of times are in seconds. For days, write: (due - pickup) / 86400\n",
                    sum = "Numbers that are added to times are seconds. For days, write: ";
  const std::pair<std::string, std::string> kCases[] = {
      {"count d --where 'due - pickup > days'", difference + "2\n"},
      {"count d --where 'due - pickup in (2 7)'", difference + "0\n"},
      {"count d --where 'seen - pickup > 30'", "1\n"},
      {"count d --where 'seen > pickup + 30'", "1\n"},
      {"count d --where 'due > pickup + 30'", sum + "due > pickup + 30 * 86400\n2\n"},
      {"count d --where \"due < '2024-07-08 10:00' + 7\"", sum + "due < '2024-07-08 10:00' + 7 * 86400\n0\n"},
      {"derive d 'seconds = due - pickup' --csv", "seconds\n172800\n604800\n"},
      {"columns d 'late_days = due - pickup'", difference},
      {"update d 'due = pickup + days' --where 'days = 2'", sum + "due = pickup + days * 86400\n"},
      {"update d 'days = due - pickup'", difference},
  };
  for (const auto& [command, result] : kCases)
    EXPECT_THAT(Run("zolt " + command).text, testing::StartsWith(result)) << command;
}

TEST_F(RowNotes, AreCountedByOneRequest) {
  std::atomic<int> requests;
  const Relay counting(geteuid(), address, [&requests] { ++requests; });
  const std::pair<std::string, int> cases[] = {
      {"count t --where 'units > 3'", 2},
      {"count t --where 'price < 3 or units < id + 1 or units * 0.1 <> price * 0.3' | grep -x 5", 2},
      {"count t --where 'price < 3' --by region", 3},
      {"count t --where \"region <> 'East' and region > 'Ea'\"", 2},
      {"update t 'price = price / 2'", 2},
      {"update t 'price = log(price) / units' --where 'units > 1'", 2},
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
