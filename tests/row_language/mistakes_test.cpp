// Mistakes that the command line explains before it sends a request.
#include "row_language/mistakes.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <random>
#include <tuple>

#include "row_language/row_programs.h"
#include "row_language/where.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

bool IsDate(TextView text) { return (text.size() == 10 || text.size() == 19) && text[4] == U'-'; }

const std::vector<KnownColumn> kColumns{{U"region", true, 5},         {U"product", true, 5},
                                        {U"Units", false, 8},         {U"price", false, 8},
                                        {U"US Gross", false, 8},      {U"old kind", true, 5},
                                        {U"when", false, 8, &IsDate}, {U"at", false, 8, &IsDate, true}};

SourceText Written(TextView text, Purpose purpose) {
  return {Text(text), purpose, kColumns, *CreateTranscoder(kUtf8)};
}
Text Mistake(TextView text, Purpose purpose = Purpose::Clause) {
  return ParsedText(Written(text, purpose)).FindMistake().value_or(Text());
}

TEST(Mistakes, InClausesAreExplainedWithACorrection) {
  constexpr std::pair<TextView, TextView> kCases[] = {
      {U"region == 'East' || price>3&&price != 4",
       U"Use \"=\" for equality: region = 'East' or price>3 and price ~= 4"},
      {U"price != 3", U"Use \"~=\" or \"<>\" for inequality: price ~= 3"},
      {U"region == 'a;b' and price > 3", U"Use \"=\" for equality: region = 'a;b' and price > 3"},
      {U"units > 3 && price < 5", U"Use \"and\": units > 3 and price < 5"},
      {U"price < 3 || price > 9", U"\"||\" concatenates texts. Use \"or\": price < 3 or price > 9"},
      {U"region = 'East'||missing(price)",
       U"\"||\" concatenates texts. Use \"or\": region = 'East' or missing(price)"},
      {U"price > 3 || region in ('East')",
       U"\"||\" concatenates texts. Use \"or\": price > 3 or region in ('East')"},
      {U"region = 'East' or 'West'", U"'West' isn't a condition. Write: region = 'East' or region = 'West'"},
      {U"units = 3 or 4 or price = 2", U"4 isn't a condition. Write: units = 3 or units = 4 or price = 2"},
      {U"region = 'East' or 'West' or 'North'",
       U"'West' isn't a condition. Write: region = 'East' or region = 'West' or region = 'North'"},
      {U"region = 'East' || 'West'", U"'West' isn't a condition. Write: region = 'East' or region = 'West'"},
      {U"region = 'East' || 'West' or product = 'Tea' || 'Milk'",
       U"'West' isn't a condition. Write: region = 'East' or region = 'West' or product = 'Tea' or "
       U"product = 'Milk'"},
      {U"units = 0 and 1", U"units = 0 and units = 1 is true for no row. Write: units = 0 or units = 1"},
      {U"mod(units, 2) = 0 and 1", U""},
      {U"region <> 'East' and 10115", U"10115 isn't a condition."},
      {U"units in (1..5)", U"A list can't contain a range. Write: 1 <= units <= 5"},
      {U"when in (2005)", U"\"2005\" isn't a date. Write dates as '2005-01-31'."},
      {U"when in (2005-01-31, 7) and units in (.5 2.5)", U""},
      {U"units in (1 - 5)", U"A list can't contain a range. Write: 1 <= units <= 5"},
      {U"when > 2005", U"\"2005\" isn't a date. Write dates as '2005-01-31'."},
      {U"when > 1/31/05", U"\"1/31/05\" isn't a date. Write dates as '2005-01-31'."},
      {U"at <> '2005-05-29T02:41:00' or '2005-05-01T07:30:00'",
       U"at <> '2005-05-29T02:41:00' or at <> '2005-05-01T07:30:00' is true for all rows. Write: at <> "
       U"'2005-05-29T02:41:00' and at <> '2005-05-01T07:30:00'"},
      {U"at >= '2005-05-29 02:41:00' and at < '2005-05-01 07:30:00'",
       U"at >= '2005-05-29 02:41:00' and at < '2005-05-01 07:30:00' is true for no row."},
      {U"when >= '27.06.2005' && when <= '16.05.2006'",
       U"\"27.06.2005\" isn't a date. Write dates as '2005-01-31'."},
      {U"31-1-2005 + 7 < when", U"\"31-1-2005\" isn't a date. Write dates as '2005-01-31'."},
      {U"price > 1/31/2005 and when + 1/24/60 > at / 86400 - 5/24/3600 and when > 23387-2000", U""},
      {U"when < 1/24/60 + when", U""},
      {U"year(when) > '2005-01-31'", U"\"2005-01-31\" isn't a number."},
      {U"missing('units')", U"Write column names without quotes: missing(units)"},
      {U"not units in (1-5)", U"A list can't contain a range. Write: not 1 <= units <= 5"},
      {U"when >= '2005'", U"\"2005\" isn't a date. Write dates as '2005-01-31'."},
      {U"when not in ('2005-01-31' '2005-02')", U"\"2005-02\" isn't a date. Write dates as '2005-01-31'."},
      {U"'US Gross' > 3", U"Write this name as 'US Gross'n."},
      {U"us gross > 3", U"Write this name as 'US Gross'n."},
      {U"'price' > 3", U"Write column names without quotes: price > 3"},
      {U"upper(\"region\") = 'EAST'", U"Write column names without quotes: upper(region) = 'EAST'"},
      {U"'pryce' > 3", U"There is no column pryce."},
      {U"region = East and price > 1",
       U"There is no column East. Put text in quotes: region = \"East\" and price > 1"},
      {U"!is.na(price)", U"To test for missing values, write: not missing(price)"},
      {U"region = North East and price > 1", U"Put text in quotes: region = \"North East\" and price > 1"},
      {U"region = “North East” and price > 1", U"Put text in quotes: region = \"North East\" and price > 1"},
      {U"region == North East or price > 1", U"Put text in quotes: region = \"North East\" or price > 1"},
      {U"sold > 3", U"There is no column sold."},
      {U"'the shop'n = 'East'", U"There is no column 'the shop'n."},
      {U"'gross'n > 3 and 9 > gross", U"There is no column 'gross'n. Did you mean 'US Gross'n?"},
      {U"shop = 'East'", U"There is no column shop."},
      {U"price > 5% and units = 1", U"Write 5% as 0.05, and the remainder of a division as mod(a, b)."},
      {U"region = 5", U"\"region\" contains text, but is compared with a number. Put text in quotes."},
      {U"price > 5 and region ~= .", U"For a missing text, write: price > 5 and region ~= ''"},
      {U"units = 1 and region > 5", U""},
      {U"when not like '2024%'",
       U"Dates can't be used as text. To convert them to texts such as 2005-01-31, write: put(when, "
       U"E8601DA10.)"},
      {U"price in (3 'x')", U"\"price\" contains numbers, but \"x\" isn't a number."},
      {U"prcie > 3", U"There is no column prcie. Did you mean price?"},
      {U"region = unit", U"There is no column unit. Put text in quotes: region = \"unit\""},
      {U"produc = region", U"There is no column produc. Did you mean product?"},
      {U"region = ´East´", U"There is no column ´East´. Put text in quotes: region = \"East\""},
      {U"region = “O’Neill”", U"There is no column “O’Neill”. Put text in quotes: region = \"O’Neill\""},
      {U"[region = 'East']", U""},
      {U"region = TRUE", U"There is no column TRUE. Put text in quotes: region = \"TRUE\""},
      {U"units => 3 and price =< 5", U"Use \">=\": units >= 3 and price <= 5"},
      {U"region = 'East' and units between -3 and 5",
       U"To select a range, write: region = 'East' and -3 <= units <= 5"},
      {U"units not in (1:5)", U"To select a range, write: not (1 <= units <= 5)"},
      {U"units = 1 or price * units between 3 and 5",
       U"To select a range, write: units = 1 or 3 <= price * units <= 5"},
      {U"not (units + (price - 2)) in (1:5)",
       U"To select a range, write: not 1 <= (units + (price - 2)) <= 5"},
      {U"year(when) between 2005 and 2007", U"To select a range, write: 2005 <= year(when) <= 2007"},
      {U"abs(price) > 3 and upper(trim(region)) like 'E%'",
       U"To search in a text, write: abs(price) > 3 and index(upper(trim(region)), 'E') = 1"},
      {U"(price / 2 is not null)", U"To test for missing values, write: (not missing(price / 2))"},
      {U"region like 'E%'", U"To search in a text, write: index(region, 'E') = 1"},
      {U"region not like '%as%'", U"To search in a text, write: index(region, 'as') = 0"},
      {U"'US Gross'n is not null", U"To test for missing values, write: not missing('US Gross'n)"},
      {U"price != null", U"Use \".\" instead of null: price ~= ."},
      {U"price^2 > 4 or !missing(units)", U"Use \"**\" for powers: price**2 > 4 or not missing(units)"},
      {U"region = NA", U"Use \"''\" instead of NA: region = ''"},
      {U"region in {'East', 'West'}", U"Use parentheses for lists: region in ('East', 'West')"},
      {U"region in {East, Los Angeles}", U"Use parentheses for lists: region in ('East', 'Los Angeles')"},
      {U"region in {Los Angeles}",
       U"Write lists in parentheses, texts in quotes, and numbers such as 0.02 instead of 2/100."},
      {U"region %in% c(East, \"West\") or units > units",
       U"Use parentheses for lists: region in ('East', \"West\") or units > units"},
      {U"units %in% c(2/100, 3)",
       U"Write lists in parentheses, texts in quotes, and numbers such as 0.02 instead of 2/100."},
      {U"region in {“East”, “Los Angeles”}", U"Use parentheses for lists: region in ('East', 'Los Angeles')"},
      {U"when %in% c('31/01/2005')", U"\"31/01/2005\" isn't a date. Write dates as '2005-01-31'."},
      {U"region %in% c('East', 'West') and units > 3",
       U"Use parentheses for lists: region in ('East', 'West') and units > 3"},
      {U"region not like 'E%t'",
       U"To search for parts of a text, write for example: index(city, 'New') = 1 and index(city, 'York') > "
       U"0"},
      {U"region like 'E_st'",
       U"To search for parts of a text, write for example: index(city, 'New') = 1 and index(city, 'York') > "
       U"0"},
      {U"not ('units' in region)", U"To search in a text, write: not (index(region, 'units') > 0)"},
      {U"region like 'unit_%'", U"To search in a text, write: index(region, 'unit_') = 1"},
      {U"!missing(price)", U"Use \"not\": not missing(price)"},
      {U"len(region) > 3", U"There is no function len. Did you mean length?"},
      {U"sqr(units) > 3", U"There is no function sqr. Did you mean sqrt?"},
      {U"ltrim(region) = 'East'", U"To remove spaces, write: left(region) = 'East'"},
      {U"not strip(region) = 'East'", U"To remove spaces, write: not left(trim(region)) = 'East'"},
      {U"strip(upper(region)) = 'EAST'", U"To remove spaces, write: left(trim(upper(region))) = 'EAST'"},
      {U"strip(region, 2) = 'EA'", U"There is no function strip."},
      {U"units between (price + 1) * -2 and max(price, 7) and region = 'East'",
       U"To select a range, write: (price + 1) * -2 <= units <= max(price, 7) and region = 'East'"},
      {U"find( '50%', 'US Gross'n ) > 0", U"To search in a text, write: index('US Gross'n, '50%') > 0"},
      {U"find(region, 'st') > 0", U"There is no function find. Did you mean index(text, part)?"},
      {U"units > 3 and substr(region, 0, 3) = 'Eas'",
       U"Positions begin at 1. Write: units > 3 and substr(region, 1, 3) = 'Eas'"},
      {U"substr(upper(region), -3) = 'AST'",
       U"Positions begin at 1. Write: substr(upper(region), max(length(upper(region)) - 2, 1)) = 'AST'"},
      {U"substr(region, 1, 3) = 'Eas' or substr(region, length(region) - 2) = 'ast'", U""},
      {U"rand(1) < 0.7",
       U"There is no function rand. Did you mean mod(price * 100, 10) < 7, which selects rows by the last "
       U"digit of a number?"},
      {U"region + 'x' = 'Eastx'", U"\"x\" isn't a number. To concatenate texts, use \"||\"."},
      {U"price > mean(price)",
       U"mean(price) only sees one row. Instead, write the result of 'zolt aggregate TABLE COLUMN:mean'."},
      {U"max(units * price) = 3",
       U"max(units * price) only sees one row. Instead, write the result of 'zolt aggregate TABLE "
       U"COLUMN:max'."},
      {U"region = max(region)",
       U"max(region) only sees one row. Instead, write the result of 'zolt aggregate TABLE COLUMN:max'."},
      {U"sum(units, .) > mean(price, units) and round(price, 5) = round(units)", U""},
      {U"'US Gross' between 2 and 3", U"Write this name as 'US Gross'n."},
      {U"'region' like 'E%'", U"Write column names without quotes: region like 'E%'"},
      {U"price > 3 and [units] > [price]",
       U"Write column names without brackets: price > 3 and 'units'n > 'price'n"},
      {U"price > 3 and [units] > [old price]", U"There is no column 'old price'n."},
      {U"region ~= '5...' and region ~= '...'", U""},
      {U"region", U""},
      {U"1", U""},
      {U"1 and region = 'East'", U""},
      {U"0 or units > 3", U""},
      {U"when > 2005-01-31 and when + 30 > '2005-01-31' and year(when) = '2005'", U""},
      {U"1 <= units <= 5 and not (region in ('East' 'West') or missing(price))", U""},
      {U"region || 'x' = 'Eastx' and trim(region) || units ~= 'a'", U""},
      {U"units in (1 -5, 3) and price = '3' and price ~= '' and 'US Gross'n > .", U""},
      {U"when > '2005-01-31' and at < '2005-01-31' and when > 5", U""},
      {U"price >", U""},  // reported by the compiler
      {U"region = 'East", U""},
  };
  for (const auto& [clause, sentence] : kCases) EXPECT_EQ(Mistake(clause), sentence) << ToUtf8(clause);
}

TEST(Mistakes, InProgramsAreShownWithTheWholeProgram) {
  constexpr std::pair<TextView, TextView> kCases[] = {
      {U"half = price / 2; if half == 3 then big = 1; else big = 0;",
       U"Use \"=\" for equality: half = price / 2; if half = 3 then big = 1; else big = 0;"},
      {U"half = cost / 2", U"There is no column cost."},
      {U"if region = last then same = 1; last = region",
       U"There is no column last. To use the value that it gets in the previous row, begin with: retain "
       U"last;"},
      {U"if price > 3 then half = 1; units = 2; else half = 0",
       U"\"else\" must follow the statement behind \"then\". For several statements, write: do; ... end;"},
      {U"if price > 3 then half = 1; elif price > 2 then half = 2",
       U"Write \"else if\": if price > 3 then half = 1; else if price > 2 then half = 2"},
      {U"set price = price * 2", U"Write the assignment as: price = price * 2"},
      {U"set price = 2 where region = 'East'",
       U"Write the condition behind --where, and the assignment as: price = 2"},
      {U"total = total + price; if total > 9 then total = 0",
       U"There is no column total. To use the value that it gets in the previous row, begin with: retain "
       U"total 0;"},
      {U"half = price / 2; price = round(half, 2)",
       U"Write the unit, such as 0.01 or 2.0, instead of the number of decimals: half = price / 2; price = "
       U"round(half, 0.01)"},
      {U"price = round( price , 0 )",
       U"Write the unit, such as 0.01 or 2.0, instead of the number of decimals: price = round( price , 1.0 "
       U")"},
      {U"price = round(price, -3)",
       U"Write the unit, such as 0.01 or 2.0, instead of the number of decimals: price = round(price, 1000)"},
      {U"price = round(max(price, 1)) + round(units, 2.0)", U""},
      {U"/*- Permanent Computed column r -*/ r = round(price, 2); p = substr(region, 0); "
       U"/*-------------------------------------------*/",
       U""},
      {U"when = '2005'", U"\"2005\" isn't a date. Write dates as '2005-01-31'."},
      {U"when = 2005", U"\"2005\" isn't a date. Write dates as '2005-01-31'."},
      {U"when = 1/31/05", U"\"1/31/05\" isn't a date. Write dates as '2005-01-31'."},
      {U"price = 'x'", U"\"price\" contains numbers, but \"x\" isn't a number."},
      {U"half = price / 2; half += units * 2;",
       U"Write the assignment as: half = price / 2; half = half + units * 2;"},
      {U"select (units); when (1) price += 2; end",
       U"Write the assignment as: select (units); when (1) price = price + 2; end"},
      {U"array a{2} price units; a{2} *= 2",
       U"Write the assignment as: array a{2} price units; a{2} = a{2} * (2)"},
      {U"if price > 3 { half = 1 }", U"Enclose a block of statements in \"do;\" and \"end;\"."},
      {U"half = price / 2; more = haf + 1", U"There is no column haf. Did you mean half?"},
      {U"half = half / 2", U"There is no column half."},
      {U"if price > 3 then half = 1; else half = half / 2", U"There is no column half."},
      {U"length best 8; best = max(best, price); do i = 1 to 2; last = max(last, units); end", U""},
      {U"best = max(best, price)", U"There is no column best."},
      {U"if price > 3 then best = max(best, price); if missing(best) then best = units", U""},
      {U"do i = 1 to 3; if missing(best) or price / i > best then best = price / i; end", U""},
      {U"array sums{2} one two; sums{1} = = 1", U""},
      {U"half = price; if half > 1 then lead time = units - 1", U"Write this name as 'lead time'n."},
      {U"lead-time = units - 1", U"Write this name as 'lead-time'n."},
      {U"units * 2; half = 1", U""},
      {U"region = 'Northern'", U""},
      {U"half = price / 2; if half > 3 or half < 1 then half = 'none';", U""},
      {U"if price > 3 then size = 1; else size = region;", U""},
      {U"array a{2} units price; if a{1} < 2 || units <= 3 then z = 5;",
       U"\"||\" concatenates texts. Use \"or\": array a{2} units price; if a{1} < 2 or units <= 3 then z = "
       U"5;"},
      {U"array a{2} units price; z = a{1} = null",
       U"Use \".\" instead of null: array a{2} units price; z = a{1} = ."},
      {U"array a{2} units price; i = 2; z = a[i] > 'x'", U"\"x\" isn't a number."},
      {U"array a{2} _temporary_; if a{1} < 2 || units <= 3 then z = 5;",
       U"\"||\" concatenates texts. Use \"or\": array a{2} _temporary_; if a{1} < 2 or units <= 3 then z = "
       U"5;"},
      {U"select (region); when (.) half = 1; end",
       U"For a missing text, write: select (region); when ('') half = 1; end"},
      {U"label = region + ' (' + product", U"\" (\" isn't a number. To concatenate texts, use \"||\"."},
      {U"if price > 3 then tax = '5%'; else tax = '5%'; total = units * tax",
       U"\"5%\" isn't a number. To concatenate texts, use \"||\"."},
      {U"tax = ''; tax = '5%'; total = units * tax",
       U"\"5%\" isn't a number. To concatenate texts, use \"||\"."},
      {U"tax = '5%'; if price > 3 then tax = '5'; total = units * tax", U""},
      {U"tax = '5%'; do i = 1 to 2; total = units * tax; tax = '5'; end", U""},
      {U"tax = '5%'; array taxes{2} tax rate; taxes{units} = '5'; total = units * tax", U""},
      {U"days = when - '2005-01-31' + '1' + '' - '.'", U""},
      {U"due = '2005-01-31' + 30",
       U"\"2005-01-31\" isn't a number. Dates can only be compared with date columns and subtracted from "
       U"them."},
  };
  for (const auto& [program, sentence] : kCases) {
    EXPECT_EQ(Mistake(program, Purpose::Program), sentence) << ToUtf8(program);
  }
  EXPECT_EQ(Mistake(U"half = price", Purpose::Program), U"");
  EXPECT_EQ(Mistake(U"half = price", Purpose::Update), U"There is no column half.");
  EXPECT_EQ(Mistake(U"best = max(best, price); best = max(best, units)", Purpose::Update),
            U"There is no column best.");
  // The column would lose its values.
  EXPECT_EQ(Mistake(U"other = price; price = half; half = other", Purpose::Update),
            U"There is no column half.");
  EXPECT_EQ(Mistake(U"half = price; price = units; units = half", Purpose::Update), U"");
  EXPECT_EQ(Mistake(U"do i = 1 to 3; if i > 1 then price = half; half = i; end", Purpose::Update), U"");
  EXPECT_EQ(Mistake(U"_objfnc_ = sum(-(price - m)**2)", Purpose::Objective), U"");
}

// People write constants that the parser reads as calculations, or as texts that no row has. `price` has
// other numbers than 0 and 1, `Units` doesn't, and the texts are times such as 09:00.
TEST(Mistakes, InConstantsAreExplainedByTheirUse) {
  const std::pair<TextView, std::string> kCases[] = {
      // dates
      {U"when >= 2024-03", "\"2024-03\" isn't a date. Write: when >= '2024-03-01'"},
      {U"03/2024 >= when", "Write: '2024-03-31' >= when"},
      {U"'2024-03' <= when < '2024-05-01'", "Write: '2024-03-01' <= when < '2024-05-01'"},
      {U"units = 1 or when <> '2024-02'", "write: units = 1 or not ('2024-02-01' <= when <= '2024-02-29')"},
      {U"when = 2023-1-5 or 2023-02-06", "Write: when = '2023-01-05' or when = '2023-02-06'"},
      {U"when = 2023-01-05 - 2023-02-06", "To select a range, write: '2023-01-05' <= when <= '2023-02-06'"},
      {U"at = 2023-01-05 - 2023-02-06", "write: '2023-01-05' <= at < '2023-02-07'"},
      {U"when in (5.1.2023, 6.2.2023)", "\"5.1.2023\" isn't a date. Write dates as '2005-01-31'."},
      {U"max(when, 2024-03) > 7", "\"2024-03\" isn't a date. Write dates as '2005-01-31'."},
      {U"2025 - when > 7", "\"2025\" isn't a date. Write dates as '2005-01-31'."},
      {U"at < 12", "\"12\" isn't a date. Write dates as '2005-01-31'."},
      {U"when = 45000", "\"45000\" isn't a date. Write dates as '2005-01-31'."},
      {U"max(when, 7) > when - when", "\"7\" isn't a date. Write dates as '2005-01-31'."},
      {U"when > when - at", "when - at is a difference of dates, not a date."},
      {U"when < 12/24", "\"12/24\" isn't a date. Write dates as '2005-01-31'."},
      {U"'20240501' - when > 7", "\"20240501\" isn't a date. Write dates as '2005-01-31'."},
      {U"max(when, '1980') > 7", "\"1980\" isn't a date. Write dates as '2005-01-31'."},
      {U"year('2024-05-01' - when) > 7", "'2024-05-01' - when is a difference of dates, not a date."},
      {U"when > 2024-03-01 - 1 and at > 2024-03-05 and year(when) >= 2024-1", ""},
      // ranges
      {U"units = 18-64", "To select a range, write: 18 <= units <= 64"},
      {U"price = 5-2000", "To select a range, write: 5 <= price <= 2000"},
      {U"price <> -9 - 5", "To select a range, write: not (-9 <= price <= 5)"},
      {U"year(when) = 2023-2024 or units = 1", "write: 2023 <= year(when) <= 2024 or units = 1"},
      {U"units = 1 or month(when) not in (1-3)", "Write: units = 1 or not (1 <= month(when) <= 3)"},
      {U"month(when) = 2025-01",
       "2025-01 may be a date, a range or a calculation. Write dates as '2005-01-31', and calculations with "
       "blanks around their signs."},
      {U"month(when) in ('Jan' 'Feb')", "\"Jan\" isn't a number."},
      {U"units = 0 - 5", "To select a range, write: 0 <= units <= 5"},
      {U"year(when) in (2010-12)", "Write: 2010 <= year(when) <= 2012"},
      {U"units >= 2010-12",
       "2010-12 may be a date, a range or a calculation. Write dates as '2005-01-31', and calculations with "
       "blanks around their signs."},
      {U"units = 7/8",
       "7/8 may be a date, a range or a calculation. Write decimals with a point, dates as '2005-01-31', and "
       "calculations with blanks around their signs."},
      {U"month(when) = 12-2",
       "12-2 may be a date, a range or a calculation. Write dates as '2005-01-31', and calculations with "
       "blanks around their signs."},
      {U"price in (1,000)", "Write numbers without separators: price in (1000)"},
      {U"price in (1_250)", "Write numbers without separators: price in (1250)"},
      {U"price = 1,250.00 or price = 2,500", "without separators: price = 1250.00 or price = 2500"},
      {U"price = 1,250 or 2,500", "2500 isn't a condition. Write: price = 1250 or price = 2500"},
      {U"price in (1,7, 2,3)",
       "1,7 may be one value or two. Write decimals with a point, and blanks between values."},
      {U"price >= 18 <= 64", "18 is compared with 64. To select a range, write for example: 18 <= age <= 64"},
      {U"price in (999.5 1,250)", "Write numbers without separators: price in (999.5 1250)"},
      {U"units in (5-2000, 7)", "A list can't contain a calculation such as 5-2000."},
      {U"price = 10-3 or price = 0 - 5 or price in (1,250) or price in (100,200, 300) or price in (- 9 - 8) "
       U"or price > 7/100",
       ""},
      // truth values
      {U"units = -8 or -9", "-9 isn't a condition. Write: units = -8 or units = -9"},
      {U"region <> 'a' or 'b'",
       "region <> 'a' or region <> 'b' is true for all rows. Write: region <> 'a' and region <> 'b'"},
      {U"region <> 'a' or (region <> 'b') or not region = 'c' or units = 1",
       "Write: region <> 'a' and (region <> 'b') and not region = 'c' or units = 1"},
      {U"region <> 'a' or product <> 'b' or region = 'c' or region <> 'd'", ""},
      {U"price > 18 or price < 65", "is true for all rows. Write: price > 18 and price < 65"},
      {U"price <> 2/100 or price <> 5/100", "Write: price <> 2/100 and price <> 5/100"},
      {U"price <= -5 and not 18 > price", "price <= -5 and not 18 > price is true for no row."},
      {U"5 <= price <= 18 and price > 65", "is true for no row."},
      {U"(units = 1 and region = 'a') and region = 'b'", "is true for no row."},
      {U"(units = 1 or region <> 'a') or region <> 'b'", "is true for all rows."},
      {U"units = 1 and region = 'a' and region = 'b' and region = 'c'",
       "Write: units = 1 and (region = 'a' or region = 'b' or region = 'c')"},
      {U"when > '2024-01-01' or when < '2024-01-31'", "Write: when > '2024-01-01' and when < '2024-01-31'"},
      {U"price > 18 and price < 65 or price < 5 or price > 90 or price = . or price <> 7 and price < 9", ""},
      {U"price > 5 or price <= 5 or units < 5 or product < 'a' or product > 'b'", ""},
      {U"units = 1 or 9 <= price <= 3", "9 <= price <= 3 is true for no row."},
      {U"price = (15 or 30) and units = 1", "Write: (price = 15 or price = 30) and units = 1"},
      {U"price <> (15 or 30)", "Write: price <> 15 and price <> 30"},
      {U"(price and 'US Gross'n) > 3", "Write: price > 3 and 'US Gross'n > 3"},
      {U"price = not 5", "Write: price <> 5"},
      {U"units = 1 or price or 'US Gross'n > 3", "Write: units = 1 or price > 3 or 'US Gross'n > 3"},
      {U"price || 'US Gross'n > 3", "price isn't a condition. Write: price > 3 or 'US Gross'n > 3"},
      {U"units or price > 3 and (units and units) = 1 and (price > 3 or units) = 1", ""},
      {U"price and not 'US Gross'n", ""},
      {U"5 < price or 'US Gross'n", "Write: 5 < price or 5 < 'US Gross'n"},
      {U"price or 'US Gross'n is null", "Write: missing(price) or missing('US Gross'n)"},
      {U"price and ('US Gross'n > 5) and units = 1",
       "Write: (price > 5) and ('US Gross'n > 5) and units = 1"},
      {U"price or (units = 1 and region = 'a')", "price isn't a condition."},
      {U"not price = 7 or 19", "Write: not price = 7 and not price = 19"},
      {U"not (region = 'a') and 'b'", "Write: not (region = 'a') and not (region = 'b')"},
      {U"region <> 'a' and not 'b'", "Write: region <> 'a' and region <> 'b'"},
      {U"price > 2 and region = 'a' or 'b'", "Write: price > 2 and (region = 'a' or region = 'b')"},
      {U"region = 'a' or 'b' and price > 2", "Write: (region = 'a' or region = 'b') and price > 2"},
      {U"region = 'a' and units = 1 or 'b'", "Write: region = 'a' and units = 1 or region = 'b'"},
      {U"(price = 1-2) + (units = 1) = 2", "write: (1 <= price <= 2) + (units = 1) = 2"},
      // texts
      {U"1 < region < 5", ""},
      // dates that remained texts
      {U"product < '2024-07-01'", "which have another order. To compare dates, load the table."},
      {U"product < '01.07.2024'", "which have another order. To compare dates, load the table."},
      {U"product >= '2024-07'", "which have another order. To compare dates, load the table."},
      {U"product > '2024'", "which have another order. To compare dates, load the table."},
      {U"region < '2024-07-01' or product = '01/07/2024' or product = '2024' or product > 'k.A.'", ""},
      {U"region =~ '^Ea'", "Write: index(region, 'Ea') = 1"},
      {U"price = (units > 3)", "units > 3 is true or false, but price has other numbers than 0 and 1."},
  };
  for (const auto& [clause, explanation] : kCases) {
    SourceText written = Written(clause, Purpose::Clause);
    written.hasRows = [](const Text& rows) {
      return rows.find(U"'price'n") != Text::npos || rows.find(U"'US Gross'n") != Text::npos ||
             (rows.starts_with(U"not missing(") && rows.find(U" and ") == Text::npos) ||
             rows == U"(product) = '01/07/2024'" || rows == U"(price) = 1.7" ||
             (rows.find(U" ~= floor(") != Text::npos && rows.find(U"units") == Text::npos);
    };
    written.describe = [](const KnownColumn& column) {
      return column.name == U"product" ? TextValues{.areWords = true, .dates = U"load the table."}
                                       : TextValues();
    };
    const std::string sentence = ToUtf8(ParsedText(written).FindMistake().value_or(Text()));
    EXPECT_EQ(sentence.empty(), explanation.empty()) << ToUtf8(clause) << ": " << sentence;
    EXPECT_THAT(sentence, testing::EndsWith(explanation)) << ToUtf8(clause);
  }
  constexpr std::pair<TextView, TextView> kPrograms[] = {
      {U"found = index(region, 004)",
       U"004 is read as a number. Put text in quotes: found = index(region, '004')"},
      {U"code = 04 || 10", U"04 is read as a number. Put text in quotes: code = '04' || 10"},
      {U"digits = 2; x = round(price, digits)",
       U"Write the unit, such as 0.01 or 2.0, instead of the number of decimals: digits = 2; x = "
       U"round(price, 0.01)"},
      {U"if missing(when) then first = 1981; else first = when",
       U"\"1981\" isn't a date. Write dates as '2005-01-31'."},
      {U"code = 0104", U"0104 is read as a number. Put text in quotes: code = '0104'"},
      {U"region = 5-12", U"5-12 is read as a number. Put text in quotes: region = '5-12'"},
      {U"first = 2024-3; ok = when > first",
       U"\"2024-3\" isn't a date. Write: first = 2024-3; ok = when > '2024-03-31'"},
      {U"next = when - 1826; rest = 1800-50; none = 0 - 1; half = 5/10; minute = 1/24/60; last = 2024-1; "
       U"since = 2024-03-05; ok = when > since",
       U""},
      {U"d = when; if missing(d) then d = 2021-03-04", U""},
      {U"length n 20; n = region",
       U"Write the length of a text with a dollar sign: length n $20; n = region"},
      {U"length n 20; n = units", U""},
      {U"price = price * 1,022", U"1,022 may mean 1.022 or 1022. Write one of these."},
      {U"price = price * 0,98", U"Write decimals with a point: price = price * 0.98"},
      {U"price = 12,50", U"Write decimals with a point: price = 12.50"},
      {U"select (price); when (18-40) x = 1; end",
       U"To select a range, write: select; when (18 <= price <= 40)"},
  };
  for (const auto& [program, sentence] : kPrograms) {
    EXPECT_EQ(Mistake(program, Purpose::Program), sentence) << ToUtf8(program);
  }
}

// `founded` has years, and the other numbers haven't.
TEST(Mistakes, OfOtherLanguagesAreFoundByTheirColumns) {
  const std::tuple<TextView, Purpose, TextView> kCases[] = {
      {U"when = founded", Purpose::Clause, U"founded contains years, not dates. Write: year(when) = founded"},
      {U"founded + 1 <= at", Purpose::Clause,
       U"founded + 1 contains years, not dates. Write: founded + 1 <= year(at)"},
      {U"when > units and year(when) = founded", Purpose::Clause, U""},
      {U"units = 1 or year(founded) = 2024", Purpose::Clause,
       U"founded contains years, not dates. Write: units = 1 or founded = 2024"},
      {U"m = month(founded)", Purpose::Program, U"founded contains years, not dates."},
      {U"11 <= month(when) <= 2", Purpose::Clause,
       U"11 <= month(when) <= 2 is true for no row. Write: 11 <= month(when) or month(when) <= 2"},
      {U"not 11 <= month(when) <= 2", Purpose::Clause,
       U"11 <= month(when) <= 2 is true for no row. Write: not (11 <= month(when) or month(when) <= 2)"},
      {U"year(units) = 1960", Purpose::Clause, U""},
      {U"when = founded", Purpose::Update, U"founded contains years, not dates."},
      {U"x = max(pay2021 - pay2019)", Purpose::Program,
       U"max(pay2021 - pay2019) only sees one row. Instead, write the result of 'zolt aggregate TABLE "
       U"COLUMN:max'."},
      {U"x = sum(pay2019, pay2020 - pay2021)", Purpose::Program, U""},
      {U"price = units; units = price", Purpose::Update,
       U"price already has its new value there. Write: old = price; price = units; units = old"},
      {U"price = min(price, units); units = max(price, units)", Purpose::Update,
       U"price already has its new value there. Write: old = price; price = min(price, units); units = "
       U"max(old, units)"},
      {U"old = price; price = units; units = old", Purpose::Update, U""},
      {U"if price > 3 then price = units; units = price", Purpose::Update, U""},
      {U"price = units; units = price + 1; price = units", Purpose::Update, U""},
  };
  for (const auto& [text, purpose, explanation] : kCases) {
    SourceText written = Written(text, purpose);
    for (const TextView name : {U"founded", U"pay2019", U"pay2020", U"pay2021", U"1979"})
      written.columns.push_back({Text(name), false, 8});
    written.hasRows = [](const Text& rows) {
      const bool isOther = rows.find(U"not (") != Text::npos || rows.starts_with(U"1970 <= year");
      return rows.find(U"founded") != Text::npos && !isOther;
    };
    EXPECT_EQ(ParsedText(written).FindMistake().value_or(Text()), explanation) << ToUtf8(text);
  }
}

// `price` has other numbers than 0 and 1, `Units` doesn't.
TEST(Mistakes, TruthValuesDoNotReplaceOtherNumbers) {
  constexpr std::pair<TextView, TextView> kCases[] = {
      {U"price = 5 and units = 1", U"To change several columns, write: price = 5; units = 1"},
      {U"units = 1 and price = 5 & region = 'East'",
       U"To change several columns, write: units = 1; price = 5; region = 'East'"},
      {U"region = 'East' and price = 5", U"To change several columns, write: region = 'East'; price = 5"},
      {U"price = price * 1.1 and units = 1",
       U"To change several columns, write: price = price * 1.1; units = 1"},
      {U"if units then price = (5 and units = 1); else price = 3",
       U"To change several columns, write: if units then do; price = 5; units = 1; end; else price = 3"},
      {U"price = units = 0", U"To change several columns, write: price = 0; units = 0"},
      {U"price = region = 'East' or units",
       U"\"price\" has other numbers than 0 and 1. To replace them by these, write: price = (region = 'East' "
       U"or units) + 0"},
      {U"price = (region = 'East' or units) + 0", U""},
      {U"other = sum(price or 0, units); units = other",
       U"price isn't a condition. To replace missing values, write for example: if missing(price) then ..."},
      {U"price = price || 0",
       U"price isn't a condition. To replace missing values, write for example: if missing(price) then ..."},
      {U"if price || 0 then units = 1", U""},
      {U"select (price); when (price > 3) units = 1; end",
       U"price > 3 is true or false. Write values such as when (18, 35), or begin with \"select;\" to write "
       U"conditions."},
      {U"price = (units = 1)",
       U"\"price\" has other numbers than 0 and 1. To replace them by these, write: price = ((units = 1) + "
       U"0)"},
      {U"price = price > 3; units = price = 5; units = price > 3 and region = 'East'; units = units and "
       U"region = 'East'",
       U""},
  };
  for (const auto& [program, sentence] : kCases) {
    SourceText written = Written(program, Purpose::Update);
    written.hasRows = [](const Text& rows) { return rows.starts_with(U"not missing('price'n) and not"); };
    EXPECT_EQ(ParsedText(written).FindMistake().value_or(Text()), sentence) << ToUtf8(program);
  }
}

// Whether a clause selects any of these texts of region.
bool SelectsAny(const Text& clause, const std::vector<std::string>& texts) {
  constexpr std::size_t kLength = 24;
  const auto resolve = [](TextView) {
    return std::optional<ValueLocation>({.isText = true, .offset = 0, .length = kLength});
  };
  std::shared_ptr<const WhereClause> compiled;
  EXPECT_TRUE(CompileWhere({{clause, resolve}}, {.encoding = CreateTranscoder(kUtf8)}, compiled).Ok())
      << ToUtf8(clause);
  return std::ranges::any_of(texts, [&](std::string text) {
    text.resize(kLength, ' ');
    return compiled && compiled->CreateProgram()->Evaluate(text.data(), nullptr);
  });
}

TEST(Mistakes, TextsThatAreComparedInAnotherFormAreNoted) {
  const std::vector<std::string> full{"07:30:00", "09:00:00", "24:10:00"}, minutes{"07:30", "09:00", "17:45"},
      spreadsheet{"7:30", "9:00", "17:45"}, mornings{"7:30:00", "9:00:00"}, others{"A:1", "12", "9"},
      calls{"01:39", "00:45", "02:10", "k.A."}, hours{"162:30", "38:15", "8:45"},
      balances{"-12:30", "4:15", "-0:45"}, halves{"8:15 AM", "11:30 AM", "1:45 PM", "12:05 AM"},
      runs{"59:40", "1:02:33", "9:05"}, digits{"0800", "1430"}, laps{"1:00.32", "1:01.10"},
      grades{"Bern", "A*"};
  const struct {
    const std::vector<std::string>& texts;
    TextView clause;
    bool isNoted;
  } kCases[] = {
      {full, U"region < '9:00:00'", true},
      {full, U"region > '9'", true},
      {full, U"'07:00' <= region <= '09:00'", true},
      {full, U"'09:00' < region", true},
      {full, U"region in ('7:30 am' '10:00')", true},
      {full, U"region < '09:00' or region >= '09:00' or '09:00' > region or '24:00:00' < region", false},
      {full, U"region ~= '09:00:00' or region = '9'", false},
      {minutes, U"region >= '9:00'", true},
      {minutes, U"'5:30 pm' > region", true},
      {minutes, U"region >= '9.30'", true},
      {minutes, U"region < '09:00:00'", true},
      {minutes, U"region >= '09:00' and region <= '17:30' or region = '17:45'", false},
      {spreadsheet, U"region >= '09:00'", true},
      {spreadsheet, U"substr('0' || region, length(region) - 3) >= '9:00'", true},
      {spreadsheet, U"region = '09:00'", true},
      {spreadsheet, U"region = '9:00' or region in ('17:45')", false},
      {mornings, U"region < '12:00'", true},
      {mornings, U"region < '8:00:00'", false},
      {others, U"region > '9:00'", true},
      {others, U"region = '12' or region = '10:00'", false},
      // none is between these times
      {minutes, U"region < '9:00' and region > '8:00'", false},
      {minutes, U"region > '8:00' and region < '16:00'", true},
      {minutes, U"region > '16:00' or region < '8:00'", true},
      {spreadsheet, U"'8:00' < region <= '10:00'", true},
      {digits, U"region < '9:00' or region = '14:30'", true},
      // minutes and seconds
      {calls, U"region > '00:01:30'", true},
      {calls, U"region > '01:30'", true},
      {calls, U"region <= '01:30'", false},
      {runs, U"region < '1:10:00'", true},
      {laps, U"region < '1:00.50' and region > '1:00' and region > '59.40'", false},
      {laps, U"region < '2:00.00' and region > '1:00.99'", false},
      // hundreds of hours, negative ones, AM and PM
      {hours, U"region > '40:00'", true},
      {hours, U"substr('00' || region, length(region) - 3) > '040:00'", false},
      {balances, U"region > '-1:00'", true},
      {balances, U"region > '0:00'", false},
      {halves, U"region >= '9:00 AM'", true},
      {halves, U"region in ('13:45' '8:15 AM')", true},
      {halves, U"region = '0:05'", true},
      {halves, U"region = '8:15 am'", true},
      {halves, U"region = '20:15' or region = '9:00'", false},
      // patterns
      {grades, U"region = 'Be%' or region not in ('*rn')", true},
      {grades, U"region = 'B*' or region = 'X%' or region = '**'", false},
  };
  for (const auto& each : kCases) {
    SourceText written = Written(each.clause, Purpose::Clause);
    written.hasRows = [&](const Text& rows) { return SelectsAny(rows, each.texts); };
    const ParsedText parsed(written);
    EXPECT_EQ(parsed.FindMistake().value_or(Text()), U"") << ToUtf8(each.clause);
    const std::vector<Note> notes = parsed.FindNotes();
    const auto isIt = [&](const Note& note) {
      const auto has = [&](const Text& rows) { return !rows.empty() && SelectsAny(rows, each.texts); };
      return has(note.rows) != note.isAbsent && (note.others.empty() || has(note.others)) &&
             !has(note.without);
    };
    const auto found = std::ranges::find_if(notes, isIt);
    EXPECT_EQ(found != notes.end(), each.isNoted)
        << ToUtf8(each.clause) << (found == notes.end() ? "" : ": " + ToUtf8(found->sentence));
  }
}

TEST(Mistakes, TimesOfTheDayAreFoundInDates) {
  EXPECT_EQ(Mistake(U"'08:00' <= at < '9:30' and units = 1"),
            U"To compare times of the day, write: 28800 <= mod(at, 86400) < 34200 and units = 1");
  EXPECT_EQ(Mistake(U"'22:00' <= at < '6:00' and units = 1"),
            U"79200 <= mod(at, 86400) < 21600 is true for no row. Write: (79200 <= mod(at, 86400) or mod(at, "
            U"86400) < 21600) and units = 1");
  EXPECT_EQ(Mistake(U"late = '10 pm'; night = at > late", Purpose::Program),
            U"To compare times of the day, write: late = 79200; night = mod(at, 86400) > late");
  EXPECT_EQ(Mistake(U"when > '08:00'"), U"\"08:00\" isn't a date. Write dates as '2005-01-31'.");
}

// Texts such as `-` may be the reason why a column isn't numeric.
TEST(Mistakes, ColumnsOfNumbersAreNotComparedAsTexts) {
  const std::pair<TextView, std::string> kCases[] = {
      {U"region > product and units = 1", "write: region + 0 > product + 0 and units = 1"},
      {U"region = product or region > 'a'", ""},
      {U"region + 0 > product + 0", ""},
  };
  for (const auto& [clause, explanation] : kCases) {
    SourceText written = Written(clause, Purpose::Clause);
    written.hasRows = [](const Text& rows) {
      return rows ==
             U"not missing((region) + 0) and not missing((product) + 0) and ((region) < (product)) ~= "
             U"((region) + 0 < (product) + 0)";
    };
    const std::string sentence = ToUtf8(ParsedText(written).FindMistake().value_or(Text()));
    EXPECT_EQ(sentence.empty(), explanation.empty()) << ToUtf8(clause) << ": " << sentence;
    EXPECT_THAT(sentence, testing::EndsWith(explanation)) << ToUtf8(clause);
  }
}

// Only the texts in the table tell what is wrong with a constant.
TEST(Mistakes, ConstantsAreJudgedByTheTexts) {
  const std::vector<std::string> cities{"Berlin", ""}, codes{"0104", "1104", ""}, mixed{"0104", "7"},
      ends{"20.02.2024 14:30", "k.A."}, days{"Di 05.03.2024", "Mo 20.11.2023", "k.A."},
      stamps{"03/20/2024, 08:15", "11/02/2023, 17:40"}, months{"Mar-24", "Jul-24"},
      dates{"2024-02-20", "k.A."};
  const struct {
    const std::vector<std::string>& texts;
    Purpose purpose;
    TextView text;
    std::string explanation;
  } kCases[] = {
      {ends, Purpose::Clause, U"region >= '2024-03-01'", "compared with '2024-03-01' as dates."},
      {days, Purpose::Clause, U"region >= '2024-03'",
       "region contains texts that can't be compared with '2024-03' as dates."},
      {stamps, Purpose::Clause, U"region > '2024'", "compared with '2024' as dates."},
      {months, Purpose::Clause, U"region > '1850-01-01'", "compared with '1850-01-01' as dates."},
      {months, Purpose::Clause, U"region = '2024-03-01'", "compared with '2024-03-01' as dates."},
      {dates, Purpose::Clause, U"region > '2024-01-01' or region > '2024' or region > '2024-03'", ""},
      {codes, Purpose::Update, U"region = region + 1",
       "Write for example: region = substr(put(100000 + (region + 1), 6.), 2)"},
      {codes, Purpose::Update, U"region = 104", "Write for example: region = '0104'"},
      {codes, Purpose::Update, U"c = '20'; region = c", "Write for example: c = '20'; region = '0020'"},
      {codes, Purpose::Update, U"array c{2} region product; do i = 1 to 2; c{i} = c{i} + 1; end",
       "c{i} = substr(put(100000 + (c{i} + 1), 6.), 2); end"},
      {codes, Purpose::Update, U"region = 1105", ""},
      {codes, Purpose::Update, U"if units = 1 then region = 'K9'; else region = ''", ""},
      {mixed, Purpose::Update, U"region = '12'", ""},
      {mixed, Purpose::Update, U"region = 8", ""},
      {cities, Purpose::Update, U"region = units + 1", ""},
      {codes, Purpose::Clause, U"region = 104 and units > 1", "Write '0104' instead of 104."},
      {codes, Purpose::Clause, U"region <> '104'", "Write '0104' instead of 104."},
      {codes, Purpose::Clause, U"region in ('1104', '104')", "Write '0104' instead of 104."},
      {codes, Purpose::Clause, U"region in ('1104', '105') or region = '1104' or region = '105'", ""},
      {codes, Purpose::Clause, U"region = 1104", "Put text in quotes."},
      {mixed, Purpose::Clause, U"region = '7'", ""},
      {cities, Purpose::Clause, U"region = '7'", ""},
  };
  for (const auto& each : kCases) {
    SourceText written = Written(each.text, each.purpose);
    written.hasRows = [&](const Text& rows) { return SelectsAny(rows, each.texts); };
    const std::string sentence = ToUtf8(ParsedText(written).FindMistake().value_or(Text()));
    EXPECT_EQ(sentence.empty(), each.explanation.empty()) << ToUtf8(each.text) << ": " << sentence;
    EXPECT_THAT(sentence, testing::EndsWith(each.explanation)) << ToUtf8(each.text);
  }
  const std::vector<std::string> decimals{"12,5", "<0,1"}, small{"2,5", "7,25"};
  for (const auto* const texts : {&decimals, &small}) {
    SourceText written = Written(U"region > '5'", Purpose::Clause);
    written.hasRows = [&](const Text& rows) { return SelectsAny(rows, *texts); };
    written.describe = [](const KnownColumn&) { return TextValues{.areWords = true, .mustBeLoaded = true}; };
    EXPECT_EQ(ToUtf8(ParsedText(written).FindMistake().value_or(Text())),
              texts == &small
                  ? ""
                  : "Texts are compared by their characters. To read numbers, load the table with "
                    "--number region.");
  }
}

TEST(Mistakes, PercentagesAreComparedWithShares) {
  // Without rows with larger values, and with some.
  constexpr std::tuple<TextView, TextView, bool> kCases[] = {
      {U"share < 5", U"share < 0.05", false},
      {U"share > '20' or units > 3", U"share > 0.2 or units > 3", false},
      {U"0.5 <= share < 1.1", U"0.005 <= share < 0.011", false},
      {U"share not in (0 1 7)", U"share not in (0 0.01 0.07)", true},
      {U"-2.5 > share", U"-0.025 > share", true},
      {U"share <= 1 and share > 0.5 and share < 1.01", U"", false},
      {U"share in (0 1)", U"", false},
      {U"share * 100 > 20 and units < 5", U"", false},
      {U"share > 2", U"", true},
  };
  for (const auto& [clause, advice, hasTwo] : kCases) {
    SourceText source = Written(clause, Purpose::Clause);
    source.columns.push_back({.name = U"share", .isText = false, .length = 8, .isPercentage = true});
    source.hasRows = [hasTwo](const Text& rows) { return hasTwo && rows.ends_with(U" > 1"); };
    EXPECT_EQ(ParsedText(std::move(source)).FindMistake().value_or(Text()),
              advice.empty() ? Text()
                             : U"\"share\" contains percentages, where 5% is 0.05. Write: " + Text(advice));
  }
}

TEST(Mistakes, TextsAreConvertedAsTheyAreWritten) {
  const TextValues words{.areWords = true, .other = U"Rome"}, amounts{.areWords = true, .mustBeLoaded = true},
      times{.areWords = true, .other = U"1h 5m"}, waves{.areWords = true, .prefix = U"W"},
      ways{.areWords = true, .unit = U" "}, misread{.mustBeLoaded = true, .areMisread = true, .other = U"-"};
  const struct {
    const TextValues& texts;
    TextView program;
    std::string explanation;
  } kCases[] = {
      {words, U"ok = region > 5",
       "\"region\" contains texts such as \"Rome\", but is compared with a number."},
      {words, U"ok = region = 5", "but is compared with a number. Put text in quotes."},
      {amounts, U"ok = region > 5", "To read numbers, load the table with --number region."},
      {amounts, U"ok = region > '5'", "To read numbers, load the table with --number region."},
      {amounts, U"half = region / 2", "To read numbers, load the table with --number region."},
      {amounts, U"half = region / 2; if missing(half) then half = 0", ""},
      {misread, U"half = region / 2; if missing(half) then half = 0", "load the table with --number region."},
      {misread, U"price = region", "load the table with --number region."},
      {misread, U"ok = missing(region + 0)", ""},
      {times, U"ok = region = 25-34", "but is compared with a number. Put text in quotes."},
      {times, U"ok = region > 5", "texts such as \"1h 5m\", but is compared with a number."},
      {waves, U"ok = region > 5", "write: ok = substr(region, 2) + 0 > 5"},
      {ways, U"ok = 5 > region", "write: ok = 5 > substr(region, 1, index(region || ' ', ' ') - 1) + 0"},
      {ways, U"half = region / 2", "write: half = substr(region, 1, index(region || ' ', ' ') - 1) / 2"},
      {ways, U"ok = region = '5 km' or region > 'x'", ""},
  };
  for (const auto& each : kCases) {
    SourceText written = Written(each.program, Purpose::Program);
    written.describe = [&](const KnownColumn&) { return each.texts; };
    // '10' and 10 have another order.
    written.hasRows = [](const Text& rows) { return rows.starts_with(U"(region) ~= ''"); };
    const std::string sentence = ToUtf8(ParsedText(written).FindMistake().value_or(Text()));
    EXPECT_EQ(sentence.empty(), each.explanation.empty()) << ToUtf8(each.program) << ": " << sentence;
    EXPECT_THAT(sentence, testing::EndsWith(each.explanation)) << ToUtf8(each.program);
  }
}

TEST(Mistakes, NumbersMayBeNamesOfColumns) {
  const std::pair<TextView, std::string> kCases[] = {
      {U"growth = 100 * (2022 - 2015) / 2015", "write: growth = 100 * ('2022'n - '2015'n) / '2015'n"},
      {U"ok = 2022 > 400",
       "2022 is a number, but also a column. For the number, write 2022.0. For the "
       "column, write: ok = '2022'n > 400"},
      {U"more = price * 2022", "write: more = price * '2022'n"},
      {U"ok = missing(2015) or 2015 in (1 2)", "write: ok = missing('2015'n) or '2015'n in (1 2)"},
      {U"most = mean(2015, 2022)", "write: most = mean('2015'n, '2022'n)"},
      {U"ok = 2015-16 > 2022", "write: ok = '2015-16'n > '2022'n"},
      {U"ok = when > 1/31/2015", "\"1/31/2015\" isn't a date. Write dates as '2005-01-31'."},
      {U"ok = units = 2022 and units - 2015 > 2022.0 / 2015.0 and -2022 < units; price = 2022", ""},
      {U"ok = when > 2022-01-31 or 2022.5 / 20 > 20220 / 7 or 1e3 < 3", ""},
      {U"at = at + 7 * 86400; price = price * (1 - 0.2); n + 1", ""},
      {U"ok = 1 = 1 and price > 3", ""},
  };
  for (const auto& [program, correction] : kCases) {
    SourceText written = Written(program, Purpose::Program);
    for (const TextView name : {U"2015-16", U"2015", U"2022", U"1", U"7"})
      written.columns.push_back({Text(name), false, 8});
    const std::string sentence = ToUtf8(ParsedText(written).FindMistake().value_or(Text()));
    EXPECT_EQ(sentence.empty(), correction.empty()) << ToUtf8(program);
    EXPECT_THAT(sentence, testing::EndsWith(correction)) << ToUtf8(program);
  }
}

TEST(Mistakes, NumbersMayLookLikeDates) {
  for (const double date : {1583., 1850., 2024., 2100., 202412., 20240112., 19991231.})
    EXPECT_TRUE(LooksLikeDate(date)) << date;
  for (const double number :
       {0., 20., 1582., 2101., 23387., 202413., 20241301., 20240100., 20240112.5, -2024., 2020730400.})
    EXPECT_FALSE(LooksLikeDate(number)) << number;
  EXPECT_FALSE(LooksLikeDate(std::nan("")));
}

TEST(Mistakes, ClausesMayBeSingleValues) {
  constexpr std::pair<TextView, bool> kCases[] = {
      {U"units", true},      {U" 30 ", true},     {U"'US Gross'n", true}, {U"units > 30", false},
      {U"not units", false}, {U"'a'", false},     {U"'a", false},         {U"", false},
      {U"units*2", true},    {U"-5", true},       {U"old + new", false},  {U"units=3", false},
      {U"~units", false},    {U"old&new", false}, {U"old/*new", false},
  };
  for (const auto& [clause, isSingle] : kCases) EXPECT_EQ(IsSingleValue(clause), isSingle) << ToUtf8(clause);
}

TEST(Mistakes, ClausesMayBeTheSameForAllRows) {
  const std::pair<TextView, std::optional<bool>> kCases[] = {
      {U"1", true},
      {U"0", false},
      {U"1 + 1", true},
      {U"2 < 1", false},
      {U"not (1 = 2)", true},
      {U"1 in (1 2) and 'a' = 'a'", true},
      {U"price > 3 or 1 = 1", true},
      {U"price > 3 and 1 = 1", {}},
      {U"0 and price > 3", false},
      {U"price = (PRICE)", true},
      {U"price * 2 <> price*2", {}},
      {U"price + 1 > price + 1 or region <> region", false},
      {U"price - price = 0", {}},
      {U"1 <= price <= 1", {}},
      {U"price", {}},
      {U"price in (1 2) or region not in ('East') and when not in ('2005-01-31')", {}},
      {U"3 in (1 2) or 'a' not in ('b')", true},
  };
  for (const auto& [clause, truth] : kCases)
    EXPECT_EQ(ParsedText(Written(clause, Purpose::Clause)).FindFixedTruth(), truth) << ToUtf8(clause);
}

TEST(Mistakes, VariablesMayBeUnassigned) {
  constexpr std::pair<TextView, bool> kCases[] = {
      {U"if price > 3 then size = 1;", true},
      {U"select (region); when ('East') size = 1; end;", true},
      {U"size = price; if price > 3 then size = 1;", false},
      {U"n = 2; size = price * n;", false},
      {U"if price > 3 then size = 'a';", false},             // otherwise blank
      {U"retain size; if price > 3 then size = 1;", false},  // keeps its last value
      {U"if price > 3 then size + 1;", false},
  };
  for (const auto& [program, maySkip] : kCases) {
    EXPECT_EQ(MayLeaveUnset(Written(program, Purpose::Program), U"SIZE"), maySkip) << ToUtf8(program);
  }
}

TEST(Mistakes, FormulasMayUseOtherRows) {
  constexpr std::pair<TextView, bool> kCases[] = {
      {U"r + price", true},
      {U"retain last; r = price - last; last = price", true},
      {U"retain r; if price > 0 then r = price", true},
      {U"retain r; if price > 0 then r = price; else r = 0", false},
      {U"r = __first_in_partition", true},
      {U"retain rate 5; r = price * rate", false},
      {U"n = 0; do i = 1 to 3; n + i; end; r = price * n", false},
      {U"if price = . then goto on; n = 0; n + price; on: if price = . then r = 0; else r = 1", false},
  };
  for (const auto& [program, uses] : kCases) {
    EXPECT_EQ(UsesOtherRows(Written(program, Purpose::Program), U"r"), uses) << ToUtf8(program);
  }
}

TEST(Mistakes, FormulasMayUseTheOldValuesOfTheirColumn) {
  using enum OldValues;
  const struct {
    TextView formula;
    OldValues ofNumbers, ofTexts;
  } cases[] = {
      {U"f = f * 2", Used, Converted},
      {U"f = upper(F)", Converted, Used},
      {U"f = left(region) || 'f' /* f */", Unused, Unused},
      {U"if units > 9 then f = region; else f = product", Unused, Unused},
      {U"if units > 9 then f = .; else f = 'f'n", Used, Used},
      {U"if f > 9 then f = 1", Used, Converted},
      {U"f = price; f = f * 2", Unused, Unused},
      {U"if units > 9 then f = price; f = f * 2", Used, Converted},
      {U"if units > 9 then f = price; else f = 0; f = f * 2", Unused, Unused},
      {U"do i = 1 to 3; if i > 1 then f = f * 2; else f = 1; end", Used, Converted},
      {U"do until (f > 9); f = price; end", Unused, Unused},
      {U"do while (f > 9); f = price; end", Used, Converted},
      {U"array a{2} f price; i = 2; f = a{i}", Used, Used},
      {U"array a{9} _temporary_; a{f} = 1; f = a{2}", Used, Converted},
      {U"select (region); when ('East') f = 1; otherwise f = f + 1; end", Used, Converted},
      {U"f + units", Unused, Unused},  // a running total
      {U"f = f * * 2", Unknown, Unknown},
  };
  for (const auto& [formula, ofNumbers, ofTexts] : cases) {
    const SourceText written = Written(formula, Purpose::Program);
    EXPECT_EQ(FindUseOfOldValues(written, {U"f", false, 8}), ofNumbers) << ToUtf8(formula);
    EXPECT_EQ(FindUseOfOldValues(written, {U"f", true, 5}), ofTexts) << ToUtf8(formula);
  }
}

TEST(Mistakes, FormulasMayFollowOthers) {
  constexpr std::tuple<TextView, TextView, bool> kCases[] = {
      {U"f = units; if f > 3 then f = 3", U"f = f * 2", true},
      {U"if units > 3 then do; f = 3; return; end; f = units", U"f = f * 2", false},
      {U"t = price; f = t", U"f = f * 2", true},
      {U"t = price; f = t", U"if units > 3 then T = 2; f = f * t", false},
      {U"f + units", U"f = f * 2", false},
  };
  for (const auto& [old, formula, can] : kCases) {
    EXPECT_EQ(CanFollow(Written(formula, Purpose::Program), Written(old, Purpose::Program), U"F"), can)
        << ToUtf8(old);
  }
}

TEST(Mistakes, WithDatesAreFoundInAllValues) {
  constexpr TextView kSeconds =
                         U"To use dates together with dates and times, convert them to seconds: when * 86400",
                     kNoDate = U"\"2005\" isn't a date. Write dates as '2005-01-31'.";
  constexpr std::pair<TextView, TextView> kCases[] = {
      {U"ok = when + 1 > 2005", kNoDate},
      {U"due = when + 3; if due in (7, 2005) then ok = 1", kNoDate},
      {U"first = '2005'; ok = when > first", kNoDate},
      {U"days = 2; ok = days > '2005-01-31'", U"\"2005-01-31\" isn't a number."},
      {U"when = at",
       U"\"when\" contains dates without times. To leave out the times, write: floor(at / 86400)"},
      {U"when = at + 3600",
       U"\"when\" contains dates without times. To leave out the times, write: floor((at + 3600) / 86400)"},
      {U"region = when",
       U"Dates can't be used as text. To convert them to texts such as 2005-01-31, write: put(when, "
       U"E8601DA10.)"},
      {U"if price > 1 then t = 'a'; else t = at",
       U"Dates can't be used as text. To convert them to texts such as 2005-01-31T09:30:00, write: put(at, "
       U"E8601DT19.)"},
      {U"ok = index(at, '2005')",
       U"Dates can't be used as text. To convert them to texts such as 2005-01-31T09:30:00, write: put(at, "
       U"E8601DT19.)"},
      {U"ok = upper(region) = when",
       U"Dates can't be used as text. To convert them to texts such as 2005-01-31, write: put(when, "
       U"E8601DA10.)"},
      {U"if price > 1 then d = '2005-01-31'; else d = '2006-01-31'; ok = when > d",
       U"Dates can't be used as text. To convert them to texts such as 2005-01-31, write: put(when, "
       U"E8601DA10.)"},
      {U"days = when - '31.01.2005'", U"\"31.01.2005\" isn't a date. Write dates as '2005-01-31'."},
      {U"last = max(when, '2005-01-31', 'x')", U"\"x\" isn't a date. Write dates as '2005-01-31'."},
      {U"ok = price < when < at", kSeconds},
      {U"array d{2} when at; do i = 1 to 2; ok = year(d{i}); end",
       U"To use dates together with dates and times, convert them to seconds: day * 86400"},
      {U"d = when; if missing(d) then d = 0; ok = d > 2005", kNoDate},
      {U"retain n 0; if when > n then n = when; ok = n > 2005", kNoDate},
      {U"if price > 1 then d = '2005-01-31'; else d = '2006-01-31'; days = max(when, d)",
       U"\"d\" contains text. To make it a date, begin with: d = when;"},
      {U"if missing(at) then d = '2005-01-31'; else d = at; days = (d - at) / 86400",
       U"\"d\" contains text. To make it a date, begin with: d = at;"},
      {U"do day = '2005-01-31' to '2005-02-03'; output; end",
       U"\"day\" contains text. To make it a date, begin with: day = when;"},
      {U"first = '2005-01-31 08:00:00'; do day = first to at by 86400; output; end",
       U"\"day\" contains text. To make it a date, begin with: day = at; To count days, add: by 86400"},
      {U"if price > 1 then d = '2005-01-31'; else d = '2006-01-31'; do day = when to d; n = day; end",
       U"\"d\" contains text. To make it a date, begin with: d = when;"},
      {U"d = when; if price > 1 then d = '2005-01-31'; do d = '2005-01-31' to '2005-02-03'; output; end",
       U""},
      {U"do day = when to at; output; end", kSeconds},
      {U"ok = when > +2005 and when in (+2005) and when > +23406-7-3 and when > . and when ~= ''", U""},
      {U"d = 2; if price > 1 then d = when; ok = d > 2005", U""},
      {U"do i = 1 to 3; d = when; ok = year(d); d = at; ok = year(d); end", U""},
      {U"retain d 0 sum 0; gap = when - d; sum = sum + gap; d = when; ok = sum > 2005", U""},
      {U"if price > 1 then do; d = at; ok = year(d); end; else do; d = when; ok = year(d); end", U""},
      {U"d = price; ok = d > 2005; d = when", U""},
      {U"ok = at - 24 * 3600 * when < 2005 and at - floor(at / 3600) * 3600 < 2005", U""},
      {U"if price > 1 then k = '5'; else k = '7'; days = when - k", U""},
      {U"array a{2} price units; ok = when + a{units} < at", U""},
      {U"t = at; h = t - 3600; t = when; d = t + 1", U""},
      {U"key = region || when; put when; ok = missing(when); price = when", U""},
      {U"array a{2} price units; ok = a{units} > '5' and a{1} > 2005", U""},
      {U"ok = floor(at / 86400) = when and when > at / 86400 - 1 and mod(when, 7) = 0", U""},
  };
  for (const auto& [program, sentence] : kCases) {
    EXPECT_EQ(Mistake(program, Purpose::Program), sentence) << ToUtf8(program);
  }
}

// `region` has the texts True and False, `paid` yes and no, `product` has a single name, `full` and `name`
// have several, `kind` has numbers, `frost` FALSCH and WAHR, and `empty` no values.
TEST(Mistakes, InTheUseOfTextsDependOnTheirValues) {
  const std::pair<TextView, std::string> kCases[] = {
      {U"ok = not region", "ok = not region = 'True'"},
      {U"ok = price > 3 and region", "ok = price > 3 and region = 'True'"},
      {U"if region then ok = 1; else ok = 2", "if region = 'True' then ok = 1; else ok = 2"},
      {U"if(region)then ok = 1", "if(region = 'True')then ok = 1"},
      {U"do while (region); region = ''; end", "do while (region = 'True'); region = ''; end"},
      {U"select; when (region) ok = 1; end", "select; when (region = 'True') ok = 1; end"},
      {U"it = region; if it then ok = 1", "if it = 'True' then ok = 1"},
      {U"ok = region = 1", "ok = region = 'True'"},
      {U"ok = 0 ~= region", "ok = 'False' ~= region"},
      {U"ok = region > 0", "ok = (region = 'True') > 0"},
      {U"ok = region = TRUE", "ok = region = 'True'"},
      {U"ok = region == false", "ok = region = 'False'"},
      {U"region = TRUE", "region = 'True'"},
      {U"region = 'true'; product = 1", ""},
      {U"ok = region not in (1) or price = 3", "ok = region not in ('True') or price = 3"},
      {U"ok = region in ('True' '') or product in ('Tea')", ""},
      {U"n + region", "n + (region = 'True')"},
      {U"ok = region = 'True' or region ~= 'False' or missing(region) or region = 'x'", ""},
      {U"label = region || ' ' || upper(region)", ""},
      {U"label = product + region", "label = trim(product) || region"},
      {U"label = paid + '/' + region", "label = trim(paid) || '/' || region"},
      {U"n = paid + region", "n = (paid = 'yes') + region"},
      {U"label = product + ' ' + kind+price", "label = trim(product) || ' ' || trim(kind)||price"},
      {U"half = kind / 2 + price", ""},
      {U"if price > 3 then label = full&name", "if price > 3 then label = trim(full)||name"},
      {U"label = full & ' & ' & name", "label = trim(full) || ' & ' || name"},
      {U"label = product & full & upper(kind)&name",
       "label = trim(product) || trim(full) || upper(kind)||name"},
      {U"/*- Permanent Computed column n -*/ n = full & name; "
       U"/*-------------------------------------------*/",
       ""},
      {U"ok = product & product; ok = 'a' = kind & full; if full & name then ok = price & full", ""},
      {U"ok = product = 'Tea' & price > 3; ok = full & name and product; ok = full and name", ""},
      {U"price = full & name; ok = 'R&D'n and full", ""},
      {U"half = product + 2", "\"product\" contains texts that aren't numbers."},
      {U"half = product / 2", "\"product\" contains texts that aren't numbers."},
      {U"ok = product = 5", "Put text in quotes."},
      {U"ok = kind > 5", ""},
      {U"total = sum(price, product)", "\"product\" contains texts that aren't numbers."},
      {U"ok = mean(product, price)", "\"product\" contains texts that aren't numbers."},
      {U"most = max(price, full)", "\"full\" contains texts that aren't numbers."},
      {U"total = sum(price, kind); most = max(kind, price)", ""},
      {U"label = frost & name", "label = trim(frost) || name"},
      {U"label = name & region", "label = trim(name) || region"},
      {U"ok = region & paid", "ok = region = 'True' & paid"},
      {U"ok = not frost", "Write for example: ok = not frost = 'WAHR'"},
      {U"if frost and price > 3 then ok = 1", "if frost = 'WAHR' and price > 3 then ok = 1"},
      {U"ok = frost = 'FALSCH' or frost > 'A'; /*- Permanent Computed column n -*/ n = not frost; "
       U"/*-------------------------------------------*/",
       ""},
      {U"ok = missing(product + 0)", ""},
      {U"ok = product + 0 = .", ""},
      {U"if price = . then half = .; else half = product / 2",
       "\"product\" contains texts that aren't numbers."},
      {U"half = product / 2; if half = . then half = 0", ""},
      {U"ok = missing(region + 0) or region * 1 = . or . = region + 1", ""},
      {U"half = region / 2; if half = . then half = 0",
       "half = (region = 'True') / 2; if half = . then half = 0"},
      {U"do i = 1 to product; ok = i; end", ""},
      {U"if product then ok = 1; ok = not kind", ""},
      {U"if not paid then ok = 1", "if not paid = 'yes' then ok = 1"},
      {U"/*- Permanent Computed column n -*/ n = not paid; /*-------------------------------------------*/",
       ""},
      {U"ok = empty = 0 or when > empty or empty in (0 1) or empty < 'a'; half = empty / 2", ""},
  };
  std::vector<KnownColumn> columns = kColumns;
  columns.push_back({U"kind", true, 5});
  columns.push_back({U"empty", true, 1});
  columns.push_back({U"full", true, 5});
  columns.push_back({U"name", true, 5});
  columns.push_back({U"R&D", true, 5});
  columns.push_back({U"paid", true, 3});
  columns.push_back({U"frost", true, 6});
  for (const auto& [program, correction] : kCases) {
    SourceText written = Written(program, Purpose::Program);
    written.columns = columns;
    written.describe = [](const KnownColumn& column) -> TextValues {
      if (column.name == U"kind") return {};
      if (column.name == U"empty") return {.areMissing = true};
      if (column.name == U"region") return {true, U"True", U"False"};
      if (column.name == U"paid") return {true, U"yes", U"no"};
      if (column.name == U"frost") return {.areWords = true, .both = {U"FALSCH", U"WAHR"}};
      return {.areWords = true, .areMarks = column.name == U"product"};
    };
    const std::string sentence = ToUtf8(ParsedText(written).FindMistake().value_or(Text()));
    EXPECT_EQ(sentence.empty(), correction.empty()) << ToUtf8(program);
    EXPECT_THAT(sentence, testing::EndsWith(correction)) << ToUtf8(program);
  }
}

// Tables store formulas whose missing numbers become the text ".".
TEST(Mistakes, MissingTextsOfFormulasAreWrittenInQuotes) {
  constexpr std::pair<TextView, TextView> kCases[] = {
      {U"size = 'big'; if price < 3 then size = .;",
       U"For a missing text, write: size = 'big'; if price < 3 then size = '';"},
      {U"length size $5; size = .A", U"For a missing text, write: length size $5; size = ''"},
      {U"size = price; if price < 3 then size = .", U""},
  };
  for (const auto& [program, sentence] : kCases) {
    SourceText written = Written(program, Purpose::Program);
    EXPECT_FALSE(ParsedText(written).FindMistake()) << ToUtf8(program);
    written.isStored = true;
    EXPECT_EQ(ParsedText(written).FindMistake().value_or(Text()), sentence) << ToUtf8(program);
  }
}

// Other clients may have meant a subtraction in a formula that the server has copied.
TEST(Mistakes, DatesAreOnlyPutInQuotesInNewTexts) {
  const Text program =
      U"/*- Permanent Computed column r -*/ r = 2024-03-05; /*-------------------------------------------*/";
  EXPECT_EQ(ParsedText(Written(program, Purpose::Program)).Source().text, program);
  EXPECT_EQ(ParsedText(Written(U"r = 2024-03-05", Purpose::Program)).Source().text, U"r = '2024-03-05'");
}

TEST(Mistakes, UsesThatMayBeIntendedAreOnlyNoted) {
  const Text seconds = U"Differences of times are in seconds. For days, write: ";
  const Text rounding = U"Some values differ only by rounding errors. To treat them as equal, write: ";
  const Text added = U"Numbers that are added to times are seconds. For days, write: ";
  const Text digits = U"Calculations lose the last digits of long numbers in \"region\".";
  const std::pair<TextView, Text> kCases[] = {
      {U"late = at - floor(when) > 5", seconds + U"(at - floor(when)) / 86400"},
      {U"if units = 1 and '2005-01-31' - at <= 366 then late = 1", seconds + U"('2005-01-31' - at) / 86400"},
      {U"late = 5 < at - when", seconds + U"(at - when) / 86400"},
      {U"d = at - when; late = d > 5 or d < 400", seconds + U"(at - when) / 86400"},
      {U"late = ceil(at - when) >= 2", seconds + U"(at - when) / 86400"},
      {U"late = abs(at - when) >= 2", seconds + U"(at - when) / 86400"},
      {U"late = when - at < -2", seconds + U"(when - at) / 86400"},
      {U"d = at - when; late = d > 0 or abs(d) > 3600 or d < -600", U""},
      {U"hours = (at - when) * 24", seconds + U"(at - when) / 86400"},
      {U"minutes = 24 * (at - when) * 60", seconds + U"(at - when) / 86400"},
      {U"hours = (at - when) * 24 / 86400; costs = (at - when) * price; days = (when - when) * 24", U""},
      {U"d = 7; at = at + d", added + U"d = 7; at = at + d * 86400"},
      {U"at = at + 8/24", added + U"at = at + 8/24 * 86400"},
      {U"late = at > at + price / 1440 or at > at + price / 60",
       added + U"late = at > at + price / 1440 * 86400 or at > at + price / 60"},
      {U"next = when + 7; days = at / 86400; five = when - 1826; late = when + price / 2 > when; days = "
       U"(when - when) / 2",
       U""},
      {U"late = at - at > 367 or at - at > 0 or (at - at) / 86400 > 5 or at - 86400 * when > 5", U""},
      {U"late = when - when > 5 or when - '2005-01-31' > 5 or when + 5 > '2005-01-31' or price - 1 > 5", U""},
      {U"age = int((at - when) / 365.25)", seconds + U"(at - when) / 86400"},
      {U"old = at - when >= 65 * 365.25", seconds + U"(at - when) / 86400"},
      {U"hours = (at - when) / 60; weeks = (at - when) / 86400 / 7; old = at - when > 7 * 24 * 3600; years = "
       U"(when - '2005-01-31') / 365.25",
       U""},
      {U"old = at - 65 * 365.25 > when", added + U"old = at - 65 * 365.25 * 86400 > when"},
      {U"half = price / 2; late = at - 7 > at + 30",
       added + U"half = price / 2; late = at - 7 * 86400 > at + 30 * 86400"},
      {U"at = 7 + '2005-01-31 10:00'", added + U"at = 7 * 86400 + '2005-01-31 10:00'"},
      {U"late = at - 3600 >= '2005-01-31' or at - 2005-01-31 > 367 or at > when + 7", U""},
      {U"late = at - at > 5 or region = 'East", U""},
      {U"v = 1 - price; even = v ~= 0.5 and price > 0.5 or price = 2",
       rounding + U"v = 1 - price; even = round(v, 1e-9) ~= 0.5 and price > 0.5 or price = 2"},
      {U"same = units < price * 3", rounding + U"same = round(units, 1e-9) < round(price * 3, 1e-9)"},
      {U"same = price - units in (0.3 0.5)", rounding + U"same = round(price - units, 1e-9) in (0.3 0.5)"},
      {U"same = price + units - 3 = 0", rounding + U"same = round(price + units - 3, 1e-9) = 0"},
      {U"same = price = units or price > 0.3 or units = 3 or when + 3 = day", U""},
      {U"more = region + 0 < 2 or region + 0 ~= 3 or price + 0 > 2; half = region / 2", digits},
      {U"more = region + 0 > 2 or missing(region + 0)", digits},
      {U"price = region", digits},
      {U"more = missing(region + 0) or region = '2'", U""},
      {U"other = region ~= 'Old Kind'",
       U"'Old Kind' was read as a text. For the column, write: other = region ~= 'old kind'n"},
      {U"kind = region; other = kind ~= 'old kind'",
       U"'old kind' was read as a text. For the column, write: kind = region; other = kind ~= 'old kind'n"},
      {U"other = region ~= 'us gross' or 'old kind'n = 'old kind'", U""},
      {U"other = region ~= 'units' or region || 'US Gross' = 'East'", U""},
      {U"label = region || \"product\"",
       U"\"product\" was read as a text. For the column, write: label = region || 'product'n"},
      {U"label = 'Day ' || when",
       U"\"||\" writes dates as numbers. To convert them, write: put(when, E8601DA10.)"},
      {U"label = region || (when + 7) * 1 || '.'", U""},
      {U"label = region || max((when + 7), (when - 2)) || '.'",
       U"\"||\" writes dates as numbers. To convert them, write: put(max((when + 7), (when - 2)), "
       U"E8601DA10.)"},
      {U"label = region || ((when - 1) + (price + 2)) || '.'",
       U"\"||\" writes dates as numbers. To convert them, write: put((when - 1) + (price + 2), E8601DA10.)"},
      {U"label = region || at || '.'",
       U"\"||\" writes dates as numbers. To convert them, write: put(at, E8601DT19.)"},
      {U"label = region || units || put(when, E8601DA10.) || when - '2005-01-31' || year(when)", U""},
  };
  for (const auto& [program, sentence] : kCases) {
    std::vector<Note> found = ParsedText(Written(program, Purpose::Program)).FindNotes();
    std::erase_if(found, [](const Note& note) { return !note.others.empty(); });  // which rows decide
    EXPECT_EQ(found.empty() ? Text() : found.front().sentence, sentence) << ToUtf8(program);
  }
}

// The rows are those of 31 December that aren't at midnight.
TEST(Mistakes, DatesThatMeanMidnightAreNoted) {
  const std::pair<TextView, TextView> kCases[] = {
      {U"at <= '2024-12-31' and units = 1", U"at < '2025-01-01' and units = 1"},
      {U"'2024-12-31' < at", U"'2025-01-01' <= at"},
      {U"not (at) gt 2024-12-31", U"not (at) >= '2025-01-01'"},
      {U"'2024-12-01' <= at <= '2024-12-31'", U"'2024-12-01' <= at < '2025-01-01'"},
      {U"at = '2024-12-31'", U"floor(at / 86400) = '2024-12-31'"},
      {U"at <= '2024-12-24' + 7", U"at < '2025-01-01'"},
      {U"at not in ('2024-12-31')", U"floor(at / 86400) not in ('2024-12-31')"},
      {U"'2024-12-01' <= at < '2025-01-01' or at > '2024-12-31 12:00' or when <= '2024-12-31'", U""},
      {U"floor(at / 86400) = '2024-12-31' or mod(at, 86400) < 3600", U""},
  };
  for (const auto& [clause, corrected] : kCases) {
    const std::vector<Note> found = ParsedText(Written(clause, Purpose::Clause)).FindNotes();
    ASSERT_EQ(found.size(), corrected.empty() ? 0 : 1) << ToUtf8(clause);
    if (found.empty()) continue;
    EXPECT_EQ(found[0].sentence,
              U"A date without a time means midnight. For whole days, write: " + Text(corrected));
    EXPECT_THAT(ToUtf8(found[0].rows),
                testing::MatchesRegex("floor\\(.*at.* / 86400\\) = 23741 and mod\\(.*at.*, 86400\\) > 0"));
  }
  EXPECT_EQ(Mistake(U"units = 1 and at between '2024-12-01' and '2024-12-31'"),
            U"To select a range, write: units = 1 and '2024-12-01' <= at < '2025-01-01'");
  EXPECT_EQ(Mistake(U"at <= 2024-12"), U"\"2024-12\" isn't a date. Write: at < '2025-01-01'");
}

// Marks the dates that are found with braces, and inserts conversions.
Text WithDates(TextView text, Purpose purpose) {
  const ParsedText parsed(Written(text, purpose));
  Text found = parsed.Source().text;  // which has quotes around 2005-01-31
  std::vector<DatePosition> places = parsed.FindDates();
  for (; !places.empty(); places.pop_back()) {
    const DatePosition& place = places.back();
    found.insert(place.end, place.inserted.empty() ? U"}" : Text(place.inserted));
    if (place.inserted.empty()) found.insert(place.begin, U"{");
  }
  return found;
}

TEST(Mistakes, DatesAreFoundByTheirColumns) {
  constexpr std::pair<TextView, TextView> kCases[] = {
      {U"when not in ('2005-01-31', 7) and price = '2005'",
       U"when not in ({'2005-01-31'}, {7}) and price = '2005'"},
      {U"'a' < region and \"2005-01-31\" < when", U"'a' < region and {\"2005-01-31\"} < when"},
      {U"max(when + 1, '2005-01-31') > 2005-02-01", U"max(when + {1}, {'2005-01-31'}) > {'2005-02-01'}"},
      {U"put(when, E8601DA10.) = '2005-01-31'", U"put(when, E8601DA10.) = '2005-01-31'"},
      {U"put(at, E8601DA10.) = '' or put(at + 60, monyy7.) = ''",
       U"put(floor(at / 86400), E8601DA10.) = '' or put(floor((at + {60}) / 86400), monyy7.) = ''"},
      {U"put(when, E8601DT19.) = put(at, E8601DT10.)",
       U"put(when * 86400, E8601DT19.) = put(at, E8601DT10.)"},
      {U"put(at / 86400, DATE9.) = put(at, 12.)", U"put(at / 86400, DATE9.) = put(at, 12.)"},
      {U"year(at) = 2005 and year(when) = 2005", U"year(floor(at / 86400)) = 2005 and year(when) = 2005"},
      {U"day(at + 60) = day(max(at, '2005-01-31'))",
       U"day(floor((at + {60}) / 86400)) = day(floor((max(at, {'2005-01-31'})) / 86400))"},
      {U"year('2005-01-31') = 2005", U"year({'2005-01-31'}) = 2005"},
      {U"at > when and when = when", U"at > when * 86400 and when = when"},
      {U"when <= at < (when + 1)", U"when * 86400 <= at < (when * 86400 + {1} * 86400)"},
      {U"'2005-01-31' < when < at", U"{'2005-01-31'} < when * 86400 < at"},
      {U"at - when > when - at", U"at * 1 - when * 86400 > when * 86400 - at"},
      {U"at < when + (when - at) / 86400",
       U"at < when * 86400 + (when * 86400 * 86400 - at * 86400) / 86400"},
      {U"max(when, 7, at) > '2005-01-31'", U"max(when * 86400, {7} * 86400, at) > {'2005-01-31'}"},
      {U"0 < when < at", U"{0} < when * 86400 < at"},
      {U"when > 2005/01/31 - 3 and when = 2005/01/31",
       U"when > {'2005-01-31'} - 3 and when = {'2005-01-31'}"},
      {U"when > 2005-01-31-30", U"when > {'2005-01-31'}-30"},
      {U"when > 2005-01-31 + 3 and at < '2005-01-31' + units",
       U"when > {'2005-01-31'} + 3 and at < {'2005-01-31'} + units"},
      {U"when > 7 + 2005-01-31 and at >= 2005/01/31 - 14",
       U"when > 7 + {'2005-01-31'} and at >= {'2005-01-31'} * 86400 - 14 * 86400"},
      {U"when <= '2005-01-31' + 7 <= at", U"when * 86400 <= {'2005-01-31'} * 86400 + 7 * 86400 <= at"},
      {U"at > '2005-01-31' + 24 * 60 * 60 and at <= '2005-01-31' + 86399 and at > '2005-01-31 10:00' + 7",
       U"at > {'2005-01-31'} + 24 * 60 * 60 and at <= {'2005-01-31'} + 86399 and at > {'2005-01-31 10:00'} + "
       U"7"},
      {U"at - 86400 * when < 7 and when = floor(at / 86400)",
       U"at - 86400 * when < 7 and when = floor(at / 86400)"},
  };
  for (const auto& [clause, marked] : kCases)
    EXPECT_EQ(WithDates(clause, Purpose::Clause), marked) << ToUtf8(clause);
}

TEST(Mistakes, VariablesWithDatesAndTimesAreInSeconds) {
  constexpr std::pair<TextView, TextView> kCases[] = {
      {U"d = when; if d < at then d = at", U"d = when * 86400; if d < at then d = at"},
      {U"d = at; if d < when then d = when", U"d = at; if d < when * 86400 then d = when * 86400"},
      {U"d = when; if missing(d) then d = at; ok = month(d) = 1 and d > '2005-01-31'",
       U"d = when * 86400; if missing((d / 86400)) then d = at; ok = month(floor(d / 86400)) = 1 and d > "
       U"{'2005-01-31'}"},
      {U"if price > 1 then goto times; d = when; goto all; times: d = at; all: ok = d < when",
       U"if price > 1 then goto times; d = when * 86400; goto all; times: d = at; all: ok = d < when * "
       U"86400"},
      {U"retain d; ok = year(d); d = when; if price > 1 then d = at",
       U"retain d; ok = year(floor(d / 86400)); d = when * 86400; if price > 1 then d = at"},
      {U"d = when; days = d - when; if price > 1 then d = at",
       U"d = when * 86400; days = (d / 86400) - when; if price > 1 then d = at"},
      {U"d = when; next = d + 7; if price > 1 then d = at",
       U"d = when; next = d + {7}; if price > 1 then d = at"},
      {U"d = when; next = d; if price > 1 then d = at", U"d = when; next = d; if price > 1 then d = at"},
      {U"d = when; ok = year(d); d = at", U"d = when; ok = year(d); d = at"},
  };
  for (const auto& [program, marked] : kCases) {
    EXPECT_EQ(Mistake(program, Purpose::Program), U"") << ToUtf8(program);
    EXPECT_EQ(ToUtf8(WithDates(program, Purpose::Program)), ToUtf8(marked));
  }
}

// Each variable gets the value that the next one had in the previous row.
TEST(Mistakes, DatesAreFoundInLongChainsOfVariables) {
  constexpr int kVariables = 3000;
  const auto name = [](int number) { return U'v' + FromAscii(std::to_string(number)); };
  Text program = U"retain v0-v" + FromAscii(std::to_string(kVariables)) + U';';
  for (int i = kVariables; i > 0; --i) program += name(i) + U" = " + name(i - 1) + U';';
  program += U"v0 = when; late = at > " + name(kVariables);
  const std::vector<DatePosition> places = ParsedText(Written(program, Purpose::Program)).FindDates();
  ASSERT_EQ(places.size(), 1u);
  EXPECT_EQ(places[0].inserted, U" * 86400");
}

// Draws programs with all kinds of statements, also without blanks, semicolons or anything to do.
class DrawnProgram {
 public:
  explicit DrawnProgram(std::uint32_t seed) : random(seed) {
    text = U"array a{2} price units; array t{0:1} _temporary_; ";
    for (int i = 0; i < 3; ++i) Statement(3);
  }

  Text text;

 private:
  void Statement(int depth) {
    const auto condition = [&] {
      return Any({U"price < 3", U"not units", U"region ~= 'East' or price > units", U"a{i} < t{0}"});
    };
    const auto block = [&](const Text& begin) {
      text += begin;
      for (int i = 0; i < 2; ++i) Statement(depth - 1);
      text += U"end" + Any({U";", U"\n", U" ;"});
    };
    switch (random() % (depth > 0 ? 12 : 6)) {
      case 0: text += U";"; break;
      case 1: text += Any({U"return;", U"output;", U"delete;", U"total + price;", U"put 'x' price;"}); break;
      case 2: text += U"/* ; */"; [[fallthrough]];
      case 3:
      case 4:
      case 5:
        text += Any({U"price", U"x", U"a{i}", U"t{i - 1}", U"'US Gross'n"}) + U"=" +
                Any({U".", U"x", U"units", U"a{i + 1}", U"price / units", U"(price < 3) + 1"}) +
                Any({U";", U"\n"});
        break;
      case 6: block(U"do;"); break;
      case 7: block(U"do i = 1 to 2;"); break;
      case 8: block(U"do while (x < 3); x = 3;"); break;
      case 9:
        text += U"select;";
        for (int i = 0; i < 2; ++i) {
          text += U"when(" + condition() + U")";
          Statement(depth - 1);
        }
        text += U"otherwise" + Any({U" ", U""});
        Statement(depth - 1);
        text += U"end;";
        break;
      default:
        text += U"if " + condition() + U" then" + Any({U" ", U""});
        Statement(depth - 1);
        if (random() % 2 == 0) return;
        text += U"else" + Any({U" ", U""});
        Statement(depth - 1);
    }
  }
  Text Any(std::initializer_list<TextView> all) { return Text(all.begin()[random() % all.size()]); }

  std::mt19937 random;
};

bool CompilesWithColumns(const Text& program) {
  const auto compiler = CreateCompiler({CreateTranscoder(kUtf8)});
  const std::size_t area = compiler->DeclareArray();
  for (const KnownColumn& column : kColumns) {
    column.isText ? compiler->BindString(area, column.name, 0, column.length)
                  : compiler->BindNumeric(area, column.name, 0);
  }
  compiler->AddSource(program);
  return compiler->ParseProgram().Ok();
}

// Notes would be lost if the program that counts their rows were invalid.
TEST(Mistakes, ProgramsThatCountRowsAreValid) {
  int count = 0;
  for (std::uint32_t seed = 0; seed < 2000; ++seed) {
    const Text program = DrawnProgram(seed).text;
    if (!CompilesWithColumns(program)) continue;
    ++count;
    for (const Purpose purpose : {Purpose::Program, Purpose::Update}) {
      const ParsedText parsed(Written(program, purpose));
      for (const Text& made : {parsed.FindRowNotes().program, parsed.FailWhereNoted()})
        EXPECT_TRUE(!made.empty() && CompilesWithColumns(made)) << ToUtf8(program) << "\n" << ToUtf8(made);
    }
  }
  EXPECT_GT(count, 500);
}

}  // namespace
}  // namespace zolt
