// Loading of CSV files.
#include <gmock/gmock.h>

#include <array>
#include <cstring>
#include <fstream>
#include <random>

#include "client/csv.h"
#include "client/frequencies.h"
#include "client/load.h"
#include "client/rows.h"
#include "host/api/missing.h"
#include "request/tables.h"
#include "tests/server/server_fixture.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

class LoadTest : public ServerTest {
 protected:
  LoadTest() { Start(); }
  ~LoadTest() override { std::filesystem::remove(path); }

  SharedTable Load(const std::string& text, const LoadOptions& options = {}) {
    std::ofstream(path) << text;
    const std::string name = "T" + std::to_string(++tables);
    LoadCsv(address, path, name, {}, options);
    return Find(name);
  }
  // Appends a file. Returns the changed table, or null if the file is refused, and the assumed decimal marks.
  SharedTable Append(const ServerTable& table, const std::string& text, std::string* marks = nullptr) {
    std::ofstream(path) << text;
    try {
      const LoadedFile appended = AppendCsv(address, path, table.name);
      for (const auto& [mark, columns] : appended.unclearMarks) {
        if (marks) *marks += mark;
      }
    } catch (const std::runtime_error&) {
      return nullptr;
    }
    return Find(table.name);
  }
  SharedTable Find(const std::string& name) {
    SharedTable table;
    EXPECT_TRUE(server->Instance().Data<LoadedTables>().list.Find(name, table).Ok());
    return table;
  }

  const std::string path =
      std::filesystem::temp_directory_path() / ("load_" + std::to_string(getpid()) + ".csv");
  int tables = 0;
};

// All rows as texts, with "|" between the values.
std::vector<std::string> RowTexts(const ServerTable& table) {
  std::vector<std::string> rows;
  for (const TableFile::Place& place : table.file->Blocks()) {
    for (std::int64_t row = 0; row < place.block->rows; ++row) {
      const std::byte* const at =
          place.block->stored.data() + static_cast<std::size_t>(row) * table.file->RowLength();
      std::string& text = rows.emplace_back();
      for (const qjVar& column : *table.columns) {
        double number;
        std::memcpy(&number, at + column.offset, sizeof number);
        text += column.type == qjVar::kNumeric
                    ? NumberToText(number, 24)
                    : std::string(reinterpret_cast<const char*>(at) + column.offset,
                                  static_cast<std::size_t>(column.length));
        text += '|';
      }
    }
  }
  return rows;
}

std::vector<std::string> Names(const ServerTable& table) {
  std::vector<std::string> names;
  for (const qjVar& column : *table.columns) names.push_back(ToUtf8(column.name));
  return names;
}

using testing::ElementsAre;

TEST_F(LoadTest, DetectsTypesAndKeepsValues) {
  const SharedTable table = Load(
      "\xEF\xBB\xBFid,name,\"big, round\",name,\r\n"
      "1,Ann,12345678901234567890,a,\r\n"
      "-2.5,\"Bo \"\"the\"\" Bear\",2,,\r\n"
      "\r\n"
      "1e3,\"two\nlines\"\r\n"
      ",x,1,\"\",7");
  EXPECT_THAT(Names(*table), ElementsAre("id", "name", "big, round", "name_2", "column5"));
  EXPECT_THAT(RowTexts(*table), ElementsAre("1|Ann          |12345678901234567890|a|.|",  //
                                            "-2.5|Bo \"the\" Bear|2                   | |.|",
                                            "1000|two\nlines    |                    | |.|",
                                            ".|x            |1                   | |7|"));
}

TEST_F(LoadTest, ReadsFilesOfOtherPrograms) {
  const std::string rows = "zip;gap;word;size\n01234;NA;NA;1\n99999;2;b;-inf\n20000; nan;;Null\n";
  for (const char separator : {',', ';', '\t', '|'}) {
    std::string text = rows;
    std::ranges::replace(text, ';', separator);
    // The file writes NA for missing values, also for missing texts.
    EXPECT_THAT(RowTexts(*Load(text)), ElementsAre("01234|.|  |1|", "99999|2|b |.|", "20000|.|  |.|"))
        << separator;
  }
  // Other separators than the one between the names are parts of the fields.
  EXPECT_THAT(RowTexts(*Load("a,\"b;c;d\"\n1;2,3|4\n0,0.5\n")), ElementsAre("1;2|3|4|", "0  |0.5|"));
  const SharedTable spaced =
      Load("\"Month\", \"1958\", size\n\"JAN, 1\",  340, \"a 5\"\"\"\n\"FEB\",  318, b c\n");
  EXPECT_THAT(Names(*spaced), ElementsAre("Month", "1958", "size"));
  EXPECT_THAT(RowTexts(*spaced), ElementsAre("JAN, 1|340|a 5\"|", "FEB   |318|b c |"));
  EXPECT_THAT(RowTexts(*Load("a, b,c\n1, 2, 3\n4,x,y\n")), ElementsAre("1| 2| 3|", "4|x |y |"));
  EXPECT_THAT(RowTexts(*Load("sep=;\r\na, b;c\r\n1,5;x\r\n")), ElementsAre("1.5|x|"));
}

TEST_F(LoadTest, DistinguishesCommentsFromNames) {
  EXPECT_THAT(Names(*Load("# From here, there, and others\n# Made today\na,b\n1,2\n")),
              ElementsAre("a", "b"));
  EXPECT_THAT(Names(*Load("#;Name\n1;x\n")), ElementsAre("#", "Name"));
  EXPECT_THAT(Names(*Load("# Measured\n#x;y\n1;2\n")), ElementsAre("#x", "y"));
  EXPECT_THAT(Names(*Load("#x\n1\n")), ElementsAre("#x"));
}

// The names are in the first line with as many fields as the rows have.
TEST_F(LoadTest, FindsTheNames) {
  const struct {
    const char *text, *names;
    const char* title = "";
  } cases[] = {
      {"Report 2024\n\nname,size\nLee,5\nAnn,6\n", "name|size|", "Report 2024"},
      {"Report 2024;;\n;;\nname;2023;2024\nLee;5;6\nAnn;6;7\n", "name|2023|2024|", "Report 2024"},
      {"Thousands;;\nname;1816;1831\nLee;5;6\nAnn;6;7\n", "name|1816|1831|", "Thousands"},
      {"# Source: office\n# May 2024, final\nname,size\nLee,5\nAnn,6\n", "name|size|", "# Source: office"},
      {"# Weights\nsize\n5\n6\n", "size|", "# Weights"},
      {",\nname,size\nLee,5\n", "name|size|"},
      {"Name, Vorname;Ort\nLee, Ann;Bonn\nHo, Bob;Ulm\n", "Name, Vorname|Ort|"},
      {"id\tUmsatz, netto\n1\t5,5\n2\t6,4\n", "id|Umsatz, netto|"},
      {"\"a; b\",c\nd; e,5\nf; g,6\n", "a; b|c|"},
      {"\"a; b\",\"c; d\"\ne; f,5\ng; h,6\n", "a; b|c; d|"},
      {"\"full\nname\",\u00A0size \nLee,5\n", "full name|size|"},
      {"name,,\nLee,5,6\nAnn,n/a,7\n", "name|column2|column3|"},
      {"Name, Vorname;Umsatz;Ort\nLee;5,5;Ulm\nHo;4,5;Ulm\nLi;3,5\n", "Name, Vorname|Umsatz|Ort|"},
      {"Name, Vorname;Umsatz\nLee;5,5;\nHo;4,5;\n", "Name, Vorname|Umsatz|column3|"},
      {"#name,born\nLee,1990\nAnn,1985\n", "#name|born|"},
      {"#station,temp\nA,-\nB,12.5\nC,13.5\n", "#station|temp|"},
      {"Staff 2024\nname,city,team\nLee,Bonn,a\nAnn,Ulm,b\n", "name|city|team|", "Staff 2024"},
      {"id,text\n1,\"a;b\nc;d\"\n2,\"e;f\ng;h\"\n", "id|text|"},
      {"id;name;note\n1;Lee, Ann\n2;Ho, Bob\n3;Li, Eve\n4;Li, Ed;old\n", "id|name|note|"},
      // More columns have numbers with semicolons, although blanks follow them and most rows have commas.
      {"Name; Preis, EUR; Menge\nAnn; 3,5; 4\nBob; 12; 5\nCid; 12,5; 6\n", "Name|Preis, EUR|Menge|"},
      {"Name\t Preis, EUR\t Menge\nAnn\t 3,5\t 4\nBob\t 12\t 5\nCid\t 12,5\t 6\n", "Name|Preis, EUR|Menge|"},
      {"Name;Preis, EUR;Menge\nAnn;   3,50;   4\nBob;  12,00;   5\n", "Name|Preis, EUR|Menge|"},
      {"Ort;Umsatz (EUR,netto);Jahr\nUlm;3,5;2023\nBonn;4,5;2024\nSumme;8,0\n",
       "Ort|Umsatz (EUR,netto)|Jahr|"},
      {"id,name,location (lat;lon),n\n1,Ann,48.1;11.5,3\n2,Bob,50.7;7.1,4\n",
       "id|name|location (lat;lon)|n|"},
      // A field of several numbers isn't divided.
      {"city;state;lat,lon\nUlm;BW;48.4,10.0\nBonn;NW;50.7,7.1\n", "city|state|lat,lon|"},
      {"city;location (lat,lon)\nUlm;48.4,10.0\nBonn;50.7,7.1\n", "city|location (lat,lon)|"},
      {"city,pop,lat;lon\nUlm,126,48.4;10.0\nBonn,330,50.7;7.1\n", "city|pop|lat;lon|"},
      {"day,team,score (us;them)\n2024-01-01,a,3;1\n2024-01-02,b,0;2\n", "day|team|score (us;them)|"},
      {"Datum;IBAN;Betrag\n03.12.2024;;-240,00\n04.12.2024;;-59,00\n05.12.2024;DE02;-7,50\n",
       "Datum|IBAN|Betrag|"},
      {"Datum;IBAN;Betrag\n03.12.2024;;240,00 €\n04.12.2024;;59,00 €\n05.12.2024;DE02;7,50 €\n",
       "Datum|IBAN|Betrag|"},
      {"ort,code;km\nDresden,01067;12\nUlm,01011;3\n", "ort,code|km|"},
      // Names without commas show that those of the rows are in texts and numbers.
      {"Tag;Umsatz\nMo, 01.01.2024;4512,00\nDi, 02.01.2024;5120,50\n", "Tag|Umsatz|"},
      {"Artikel\tPreis\nCola 0,5\t4,00\nBier 0,3\t4,20\n", "Artikel|Preis|"},
      {"Artikel;Umsatz, netto\nCola 0,5;13,66 €\nBier 0,3;19,38 €\n", "Artikel|Umsatz, netto|"},
      {"Stand: Mo, 01.01.2024\nArtikel;Menge\nCola 0,5;590\nBier 0,3;2824\n", "Artikel|Menge|",
       "Stand: Mo, 01.01.2024"},
      // Titles may have values of their own, and spreadsheets pad them.
      {"Method;ICP;;\nDate;05.01.2024;;\n;;;\nid;Conc;Unit;Time\nx;1,5;mg/L;08:00\ny;2,5;mg/L;\n",
       "id|Conc|Unit|Time|", "Method ICP"},
      {"Method,ICP\nDate,2024-01-05\nid,Conc,Time\nx,1.5,08:00\ny,2.5,09:00\n", "id|Conc|Time|",
       "Method ICP"},
      {"Method;ICP;\nDate;2024-01-05;\n;;\nname;2024-01-01;2024-02-01\nLee;5.1;2006-12-07\nEve;6;2005-07-"
       "08\n",
       "name|2024-01-01|2024-02-01|", "Method ICP"},
      {"Method|ICP|\n||\nname||day\nLee|5.1|2006-12-07\nEve|6|2005-07-08\n", "name|column2|day|",
       "Method ICP"},
      {"name;size;\n;;\nLee;5.1;2006-12-07\nEve;6;2005-07-08\n", "name|size|column3|"},
      {"Report\nby AB\n\nid;RSD;Abs\na;1,5;2,5\n", "id|RSD|Abs|", "Report"},
      {"# -\n# Traffic\n# Shop\n# 2024\nChannel,Users,New\nDirect,800,950\nPaid,310,400\n",
       "Channel|Users|New|", "# -"},
      {"Rates, by age\n\n  Year  Age\n  2018    0\n  2018    1\n", "Year|Age|", "Rates, by age"},
      {"Rates\n\"Year\" \"Age\"\n2018 0\n", "Year|Age|", "Rates"},
      {"\"name\" \"n\"\n\"Lee\" 5\nNA 7\nNA 8\n", "name|n|"},
      {"t x\n0 NaN\n1 2.5\n2 3.5\n3 4.5\n", "t|x|"},
      {"Logger X7\nt a b\n1 2 3\n4 5 6\n", "t|a|b|", "Logger X7"},
      {"My data\nx y\n1 2\n3\n5 6\n7 8\n", "x|y|", "My data"},
      {"# by tool\nplz n\n01587 36\n06155 59\n", "plz|n|", "# by tool"},
      {"item\nSalt\nold house\n1 0\nGreen tea\n", "item|"},
      {"answer\nyes\nno\nno\nnot sure\n5 6\n", "answer|"},
      {"Ages\n  Age   id\n0   1  120\n1  22   15\n", "row|Age|id|", "Ages"},
      {"  n   x\n1 5 0.5\n", "row|n|x|"},
      {" n x\n0 5 6\n1 7 8\n", "column1|n|x|"},
      {"Grades\n\"class\", \"pupils\"\n\"A\", 13\n\"B\", 14\n", "class|pupils|", "Grades"},
      {"t   x\ns   m\n0   1\n1   2\n2   3\n3   4\n", "t   x|"},
      {"phone\nnone given\n030 1234567\n0171 555 444\n030 7654321\n", "phone|"},
      {"phone\n030 1234567\nno entry\n030 7654321\n", "phone|"},
      {"Towns\n\"plz\" \"n\"\n\"01587\" 36\n\"06155\" 59\n", "plz|n|", "Towns"},
      {"phone\nno entry\n030 1234567\n030 7654321\n", "phone|"},
      {"030 1234567\nno entry\n030 7654321\n", "030 1234567|"},
      {"phone\n(278) 361-3414\n(349) 913-5470\n030 7654321\n", "phone|"},
      {"2 3\nid a b\n0 5 6\n1 7 8\n", "id|a|b|", "2 3"},
      {"item\nMilk\nPack size\n6 12\nButter\nHoney\n", "item|"},
      {"id,text\n1,\"Width Height\n120 80\noak\"\n2,old\n3,new\n", "id|text|"},
      // Remarks without a name, and a column of texts with commas.
      {"id;value;\nA;5;\nB;6;\nC;n.d.;check\nD;7;\n", "id|value|column3|"},
      {"note\nfine\ngood\nold, but clean, quiet\n", ""},
      {"address\n17 Main St, Ulm, DE\n5 High St, Hof, DE\n", ""},
  };
  for (const auto& [text, names, title] : cases) {
    std::string found;
    if (!*names) {
      EXPECT_THROW(Load(text), std::runtime_error) << text;
      continue;
    }
    for (const std::string& name : Names(*Load(text))) found += name + '|';
    EXPECT_EQ(found, names) << text;
    const LoadedFile loaded = LoadCsv(address, path, "t", {}, {.mayReplace = true});
    EXPECT_EQ(loaded.title, title) << text;
    EXPECT_EQ(loaded.skippedLines > 0, *title != 0) << text;
  }
}

// Values such as 1,200 shift the names, unless they are quoted. R writes names of rows in this way, too.
TEST_F(LoadTest, ReportsExtraFields) {
  const std::pair<const char*, bool> cases[] = {
      {"item,price\ndesk,1,200\nlamp,2,300\n", true},
      {"\"id\",\"price\"\n1,1,5\n2,2,5\n", true},
      {"item,price,\ndesk,1,200,\nlamp,2,300,\n", true},
      {"\"mpg\",\"cyl\"\n\"Mazda\",21,6\n\"Datsun\",22.8,4\n", false},
      {"mpg;cyl\nMazda;21;6\nDatsun;22,8;4\n", false},
      {"item,price\ndesk,1,\nlamp,2,\n", false},
      {"item,price,\ndesk,1,,\nlamp,2,,\n", false},
      {"item,price\ndesk,\"1,200\"\nlamp,\"2,300\"\n", false},
  };
  for (const auto& [text, areReported] : cases) {
    Load(text);
    EXPECT_EQ(LoadCsv(address, path, "t", {}, {.mayReplace = true}).hasExtraFields, areReported) << text;
  }
}

TEST_F(LoadTest, ReadsLineBreaksOfOtherPrograms) {
  for (const char* text : {"a,b\r\n1,x\r\n2,y\r\n", "a,b\r\r\n1,x\r\r\n2,y\r\r\n",
                           "Report\rX\na,b\n1,x\n2,y\n", "\"a\r\",b\n1,x\n2,y"}) {
    const SharedTable table = Load(text);
    EXPECT_THAT(Names(*table), ElementsAre("a", "b")) << text;
    EXPECT_THAT(RowTexts(*table), ElementsAre("1|x|", "2|y|")) << text;
  }
}

TEST_F(LoadTest, ReportsValuesInTheFirstLine) {
  const std::pair<const char*, bool> cases[] = {{"5.1,3.5,setosa\n4.9,3.0,setosa\n", true},
                                                {"2024-01-01,5\n2024-01-02,6\n", true},
                                                {"Lee,5\nAnn,6\n", true},
                                                {"1,Lee,22\n2,Ann,25\n", true},
                                                {"1 118 NA\n2 484 58\n", true},
                                                {"country,2022,2023\nA,5,6\n", false},
                                                {"region,1,2,3\nA,5,6,7\n", false},
                                                {"name,2024-01-01,2024-02-01\nA,5,6\n", false}};
  for (const auto& [text, areValues] : cases) {
    std::ofstream(path) << text;
    EXPECT_EQ(LoadCsv(address, path, "t", {}, {.mayReplace = true}).hasValuesAsNames, areValues) << text;
  }
}

// A number or date must mean the same as the text.
TEST_F(LoadTest, KeepsValuesAsTheyAre) {
  const struct {
    const char *fields, *rows;
  } cases[] = {
      {"2025-03-014|2025-04-015", "2025-03-014|2025-04-015|"},
      {"4711-01|4712-02", "4711-01|4712-02|"},
      {"4711-03-14|4712-02-15", "4711-03-14|4712-02-15|"},
      {"MAR-4711|DEC-4712", "MAR-4711|DEC-4712|"},
      {"2023.2.3|2023.3.5", "2023.2.3|2023.3.5|"},
      {"6.1.7601|6.2.9200", "6.1.7601|6.2.9200|"},
      {"01.11|12.10", "01.11|12.10|"},
      {"1523456789.1612345678|1523456789.1612345679", "1523456789.1612345678|1523456789.1612345679|"},
      {"37.6666666666666667|1523456789.5000000000", "37.666666666666664|1523456789.5|"},
      {"1523456789.1200000000|0.5000000000", "1523456789.12|0.5|"},
      {"05,30 €|12,25 €", "5.3|12.25|"},
      {"\u22123|\u221212,5", "-3|-12.5|"},
      {"81,365 \u00A0|\u202F45,123|7.5", "81365|45123|7.5|"},
      {"1.250E+03|0,5", "1250|0.5|"},
      {"1960-01-02|9999-12-31", "1|2936547|"},
      // 1E1 is the first plant in a row, unless there are other numbers. Programs write 1e+01.
      {"1E1|2E10||0E1", "1E1 |2E10|    |0E1 |"},
      {"1E1|2E10|5", "10|20000000000|5|"},
      {"1E1|2.5E3", "10|2500|"},
      {"1e+05|1E+06", "100000|1000000|"},
      {"1.0E5|2.0E5", "100000|200000|"},
      {"1e16|2e17", "10000000000000000|200000000000000000|"},
  };
  for (const auto& [fields, rows] : cases) {
    std::string text = "id\tv\n1\t" + std::string(fields) + '\n', found;
    for (std::size_t at; (at = text.find('|')) != text.npos;) text.replace(at, 1, "\n1\t");
    for (const std::string& row : RowTexts(*Load(text))) found += row.substr(2);
    EXPECT_EQ(found, rows) << fields;
  }
}

// Columns in which values became equal or one, and times that texts don't sort.
TEST_F(LoadTest, ReportsWhatValuesLose) {
  const struct {
    const char* fields;
    std::size_t zeros, signs, unsorted, mixed, dates = 0;
  } cases[] = {
      {"3.1|3.10|4.2", 1, 0, 0, 0},
      {"3.10|4.25|5.50", 0, 0, 0, 0},
      {"2.0|2.25", 0, 0, 0, 0},
      {"101|\"101,102\"", 0, 1, 0, 0},
      {"101|\"1,250\"", 0, 0, 0, 0},
      {"9:58|10:32|DNF", 0, 0, 1, 0},
      {"59.40|1:00.32|58.1", 0, 0, 0, 1},
      {"59:10|1:02:33", 0, 0, 0, 1},
      {"9:58|8:32|DNF", 0, 0, 0, 0},
      {"38:15|101:30", 0, 0, 0, 1},
      {"162:30|101:30", 0, 0, 0, 0},
      {"8:15 AM|1:45 PM", 0, 0, 0, 1},
      {"-0:45|4:15", 0, 0, 0, 1},
      {"18730512|18991231", 0, 0, 0, 0, 1},
      {"20240131||19991231", 0, 0, 0, 0, 1},
      {"20240131|20240132", 0, 0, 0, 0},
      {"20240131|5", 0, 0, 0, 0},
      {"10.2023|11.2023", 0, 0, 0, 0, 1},
      {"10.2023|11.5", 0, 0, 0, 0},
  };
  for (const auto& [fields, zeros, signs, unsorted, mixed, dates] : cases) {
    std::string text = "v,x\n" + std::string(fields) + ",a\n";
    for (std::size_t at; (at = text.find('|')) != text.npos;) text.replace(at, 1, ",a\n");
    std::ofstream(path) << text;
    const LoadedFile loaded = LoadCsv(address, path, "t", {}, {.mayReplace = true});
    EXPECT_EQ(loaded.lostZeros.size(), zeros) << fields;
    EXPECT_EQ(loaded.symbols.size(), signs) << fields;
    EXPECT_EQ(loaded.unsortedTimes.size(), unsorted) << fields;
    EXPECT_EQ(loaded.mixedTimes.size(), mixed) << fields;
    EXPECT_EQ(loaded.compactDates.size(), dates) << fields;
  }
}

// Decimal commas may lose zeros, too, but not marks between thousands.
TEST_F(LoadTest, ReportsEqualNumbersWithCommas) {
  std::ofstream(path) << "plot;sum;y\n1,1;1,250;5\n1,10;2,300;6,5\n";
  EXPECT_THAT(LoadCsv(address, path, "t", {}, {}).lostZeros, ElementsAre("plot"));
  std::ofstream(path) << "plot\tsum\n1.5\t1,250\n2.5\t12,300\n";
  EXPECT_THAT(LoadCsv(address, path, "u", {}, {}).lostZeros, ElementsAre());
}

// An unambiguous date is read correctly whatever order the other ones have.
TEST_F(LoadTest, ReadsDatesOfSeveralFormats) {
  const std::string mixed = "d\n2015-01-31\n01.02.2015\n\"Jan 5, 2015\"\n2015/02/07\n7 Feb 2015\n";
  const auto days = [&](const std::string& text, const std::string& date) {
    const SharedTable table = Load(text, {.dates = {date}});
    return RowTexts(*table);
  };
  const auto usual = days("d\n2015-01-31\n2015-02-01\n2015-01-05\n2015-02-07\n2015-02-07\n", "d");
  EXPECT_EQ(RowTexts(*Load(mixed)), usual);
  EXPECT_EQ(days(mixed, "d:dmy"), usual);
  EXPECT_EQ(days("d\n2015-01-31\n01/02/2015\n", "d:mdy"), days("d\n2015-01-31\n2015-01-02\n", "d"));
  EXPECT_THROW(days("d\n2015-01-31\n31.01.2015\n", "d:mdy"), std::runtime_error);
  // 10-11-12 may be a code.
  const auto seconds = days("d\n2010-11-12\n1950-12-31 12:30\n", "d");
  EXPECT_EQ(days("d\n10-11-12\n50-12-31 12:30\n", "d:ymd"), seconds);
  EXPECT_EQ(days("d\n12/11/10\n31/12/50 12:30\n", "d:dmy"), seconds);
  EXPECT_EQ(days("d\n11/12/10\n12/31/1950 12:30\n", "d:mdy"), seconds);
  EXPECT_THROW(days("d\n10-11-12\n", "d"), std::runtime_error);
  EXPECT_EQ(days("d\n12.11.10\n31.12.50 12:30\n", "d"), seconds);  // unlike 12-11-10, they begin with the day
  EXPECT_EQ(days("d\n10.11.12\n50.12.31 12:30\n", "d:ymd"), seconds);
  EXPECT_EQ(days("d\n11/12/10\n12/31/50 12:30\n", "d"), seconds);
  EXPECT_EQ(days("d\n202401\n20240229\n", "d:ymd"), days("d\n2024-01-01\n2024-02-29\n", "d"));
  EXPECT_EQ(days("d\n01/2024\n2.2024\n2024/11\n", "d"), days("d\n2024-01\n2024-02\n2024-11\n", "d"));
  EXPECT_EQ(days("d\n187101\n12/1871\n1/1905\n", "d"), days("d\n1871-01\n1871-12\n1905-01\n", "d"));
  for (const std::string day : {"240101", "190101", "13/2024", "1/24"})
    EXPECT_THROW(days("d\n" + day + "\n", "d"), std::runtime_error) << day;
}

TEST_F(LoadTest, ReadsNamesOfMonths) {
  const auto firstDays = [&](const std::string& months) { return RowTexts(*Load("m\n" + months)); };
  EXPECT_EQ(firstDays("Jan 1960\nFebruary 1960\n"), firstDays("1960-01\n1960-02\n"));
  EXPECT_EQ(firstDays("DEC-1960\n"), firstDays("1960-12\n"));
  EXPECT_THAT(firstDays("May 1960\nMaybe 1960\n"), ElementsAre("May 1960  |", "Maybe 1960|"));
}

TEST_F(LoadTest, KeepsTextsThatLookLikeMissingValues) {
  // Unless other values are missing, too, NA may be a country code.
  EXPECT_THAT(RowTexts(*Load("code,n\nNA,1\nZA,\n")), ElementsAre("NA|1|", "ZA|.|"));
  EXPECT_THAT(RowTexts(*Load("code,n\n\"NA\",1\nNA,NA\nZA,2\n")), ElementsAre("NA|1|", "  |.|", "ZA|2|"));
  EXPECT_THAT(RowTexts(*Load("code,n\nNA,1\nna,2\n")), ElementsAre("  |1|", "na|2|"));
}

TEST_F(LoadTest, ColumnsOfMissingValuesGetTheirTypeLater) {
  const SharedTable first = Load("a,n\nNA,1\n,2\nNA,3\n");
  EXPECT_THAT(RowTexts(*Append(*first, "a,n\n$1.5,4\n")), ElementsAre(".|1|", ".|2|", ".|3|", "1.5|4|"));
}

// If all have the same sign.
TEST_F(LoadTest, ReadsAmountsAsNumbers) {
  const struct {
    const char *fields, *rows;
  } cases[] = {
      {"$1,234.50|-$5|($5)|$-5|+$0.5|NA||$ 7", "1234.5|-5|-5|-5|0.5|.|.|7|"},
      {"$ 1,478.20|$ (1,478.20)|(12) €", "$ 1,478.20  |$ (1,478.20)|(12) €    |"},
      {"$ 1,478.20|$ (1,478.20)|($3)", "1478.2|-1478.2|-3|"},
      {"20 €|-7.5€|€3|20\u00A0€|20\u202F€", "20|-7.5|3|20|20|"},
      {"1.234,50 €|.|0,5 €", "1234.5|.|0.5|"},
      {"5 €|,", "5|.|"},
      {"12.34%|5 %|-100%|(7%)|0%", "0.1234|0.05|-1|-0.07|0|"},
      {"14.299999999999999%|5%", "0.143|0.05|"},
      {"$1234567890123.45|$9,007,199,254,740,991", "1234567890123.45|9007199254740991|"},
      {"$1,234,567,890,123,456.78|$5", "$1,234,567,890,123,456.78|$5                       |"},
      {"$5|€5", "$5  |€5|"},
      {"$5|7", "$5|7 |"},
      {"5%|0|0.0|12.5%", "0.05|0|0|0.125|"},
      {"0|$9.99|0.00", "0|9.99|0|"},
      {"0|5,50 €|0,00", "0|5.5|0|"},
      {"0|5%|7", "0 |5%|7 |"},
      {"$5|2015-01-31", "$5        |2015-01-31|"},
      {"$0123|$4567", "$0123|$4567|"},
      {"(5)|(7)", "(5)|(7)|"},
      {"-$-5|-($5)|$5%|%20|$|$5-|$1e5", "-$-5 |-($5)|$5%  |%20  |$    |$5-  |$1e5 |"},
      {"$5|$1.234,5|$1,234.5", "$5      |$1.234,5|$1,234.5|"},
      {"R$ 1.234,50|-5 R$", "1234.5|-5|"},
      {"1 234,50 kr|kr 20|2\u202F000 kr", "1234.5|20|2000|"},
      {"CHF 1'234.50|5CHF|1’000 CHF", "1234.5|5|1000|"},
      {"₹1,23,456.00|₹12,34,567|₹5", "123456|1234567|5|"},
      {"5 kg|X 100|A12", "5 kg |X 100|A12  |"},
      {"CAD 1|CAD 12", "CAD 1 |CAD 12|"},
      {"CHF 50|CHF 1'200", "50|1200|"},
      {"R$ 50|R$ 120", "50|120|"},
      // Numbers without a sign may have the same marks, unless they look like codes.
      {"850|14 072", "850|14072|"},
      {"502 750|-1 234 567", "502750|-1234567|"},
      {"14 072|850,5|502 750,50", "14072|850.5|502750.5|"},
      {"0|542.73|515 099", "0|542.73|515099|"},
      {"501 234 567|0,5", "501234567|0.5|"},
      {"501 234 567|501.234.568", "501 234 567|501.234.568|"},
      {"14\u00A0072|-1\u202F234\u2009567", "14072|-1234567|"},
      {"12'500|500", "12500|500|"},
      {"501 234 567|48 412 345 678|0|412345678||NA",
       "501 234 567   |48 412 345 678|0             |412345678     |              |              |"},
      {"1 234|+48 501 234 567", "1 234          |+48 501 234 567|"},
      {"1 23|12 3456|1 234'567", "1 23     |12 3456  |1 234'567|"},
  };
  for (const auto& [fields, rows] : cases) {
    std::string text = "id\tv\n1\t" + std::string(fields) + '\n';
    for (std::size_t at; (at = text.find('|')) != text.npos;) text.replace(at, 1, "\n1\t");
    std::string found;
    for (const std::string& row : RowTexts(*Load(text))) found += row.substr(2);
    EXPECT_EQ(found, rows) << fields;
  }
}

// If the caller wants numbers, other texts are missing, wherever they are, and don't change how numbers are
// read.
TEST_F(LoadTest, ReadsNumbersBesideTexts) {
  const struct {
    const char *fields, *rows, *first;
    int count = 1;
  } cases[] = {
      {"<50|340|1,250|12,400|", ".|340|1250|12400|.|", "\"<50\" in line 2"},
      {"-|1.234,50|980|-|NA", ".|1234.5|980|.|.|", "\"-\" in line 2", 2},
      {"2024-01-31|12,5|7", ".|12.5|7|", "\"2024-01-31\" in line 2"},
      {"k.A.|1'234.50|01234|501 234 567", ".|1234.5|1234|501234567|", "\"k.A.\" in line 2"},
      {"5 kg|1,5|2.75", ".|1.5|2.75|", "\"5 kg\" in line 2"},
      {"$1,250.50|free|0|€7|$8", "1250.5|.|0|.|8|", "\"free\" in line 3", 2},
      // 7 may be 7%, and 5% an error.
      {"5%|7|8 %", "0.05|.|0.08|", "\"7\" in line 3"},
      {"5%|7|8", ".|7|8|", "\"5%\" in line 2"},
      {"5%|0|0|0|x", "0.05|0|0|0|.|", "\"x\" in line 6"},
      {"5%|0|7|8%|9%|6%", "0.05|0|.|0.08|0.09|0.06|", "\"7\" in line 4"},
      // Negative numbers as accounts have them, but not grades.
      {"(478.20)|1,250.00| (1,250) |(2) a", "-478.2|1250|-1250|.|", "\"(2) a\" in line 5"},
      {"478,20-|1.250,00|1.250,5-|2-|1,-", "-478.2|1250|-1250.5|-2|.|", "\"1,-\" in line 6"},
      {"1200|92-|1161-|7-|-", "1200|-92|-1161|-7|.|", "\"-\" in line 6"},
      {"92,00- €|1.200,50 €|€ 5-|12,- €", "-92|1200.5|-5|.|", "\"12,- €\" in line 5"},
      {"1|2-|3+", "1|.|.|", "\"2-\" in line 3", 2},
      {"$365.50|(1,487.67)|$ (5)|x", "365.5|-1487.67|-5|.|", "\"x\" in line 5"},
      {"-|2024-01-31", ".|.|", "\"-\" in line 2", 2},
      {"1.5|-Inf|NaN|Infinity|+inf", "1.5|.|.|.|.|", "\"-Inf\" in line 3", 3},
  };
  for (const auto& [fields, rows, first, count] : cases) {
    std::string text = "v\tid\n" + std::string(fields) + "\t1\n", found;
    for (std::size_t at; (at = text.find('|')) != text.npos;) text.replace(at, 1, "\t1\n");
    std::ofstream(path) << text;
    const LoadedFile loaded = LoadCsv(address, path, "t", {}, {.numbers = {"V"}, .mayReplace = true});
    EXPECT_THAT(loaded.lostTexts, ElementsAre(testing::FieldsAre("v", count, first)));
    for (const std::string& row : RowTexts(*Load(text, {.numbers = {"V"}})))
      found += row.substr(0, row.size() - 2);
    EXPECT_EQ(found, rows) << fields;
  }
  EXPECT_THROW(Load("v\n1\n", {.texts = {"v"}, .numbers = {"v"}}), std::runtime_error);
}

// Processes and threads see different parts of a column.
TEST_F(LoadTest, TheLastRowMayDecideAboutTheType) {
  const struct {
    const char *usual, *last;
    bool isNumeric;
    char mark = '.';
  } cases[] = {
      {"1.250 €", "7 €", true, ','},
      {"1.250 €", "7.5 €", true, '.'},
      {"7 €", "1.250 €", true, ','},
      {"$1.250", "7 $", true, ','},
      {"$5", "$7", true},
      {"$5", "7", false},
      {"7", "$5", false},
      {"7", "+4930123456", false},
      {"7", "+493012345", true},
      {"-7", "+4930123456", false},
      {"+0000012550", "-0000003000", true},
      {"$5", "€5", false},
      {"14 072", "850", true},
      {"501 234", "14 072", true},
      {"501 234 567", "112", false},
      {"CAD 12", "12 CAD", true, ','},
      {"5%", "$5", false},
      {"$5", "NA", true},
      {"NA", "$5", true},
      {".", " .", true},
      {".A", "NA", true},
      {"02-Jan-60", "NA", true},
      {"02-Jan-60", "31-Feb-60", false},
      {"02-Jan-60", "5%", false},
      {"02-Jan-60", "02-01-60", false},
      {"$5", "02-Jan-60", false},
  };
  for (const auto& [usual, last, isNumeric, mark] : cases) {
    std::ofstream file(path);
    file << "v\n";
    for (int row = 0; row < 200'000; ++row) file << usual << '\n';
    file << last << '\n';
    file.close();
    const auto check = [&, usual, last, isNumeric, mark](const CsvFile& part) {
      EXPECT_EQ(part.Columns()[0].isNumeric, isNumeric) << usual << ' ' << last;
      EXPECT_EQ(part.Columns()[0].decimalMark, mark) << usual << ' ' << last;
    };
    check(CsvFile(path, *CreatePuddle(2)));
    RunInGrid(3, [&](Communicator& world) { check(CsvFile(path, *CreatePuddle(1), world)); });
  }
}

// Numbers are read as the table has them.
TEST_F(LoadTest, AppendsToNumbers) {
  const struct {
    const char *first, *second, *rows;
    const char* assumed = "";  // decimal mark
  } cases[] = {
      {"1", "$5", "1|5|"},
      {"$1", "5", "1|5|"},
      {"$1", "€5", "1|5|"},
      {"x", "$5", "x |$5|"},
      {"1", "$5\n7", ""},
      // Quoted commas are decimal marks if the numbers of the table have as many decimals.
      {"\"1.234,567\"\n\"12,250\"\n\"3,125\"", "\"310,125\"", "1234.567|12.25|3.125|310.125|", ","},
      {"\"1.234,50\"", "\"310,12\"", "1234.5|310.12|"},
      {"12.125", "\"1,250\"\n0.5", "12.125|1250|0.5|"},
      {"12.125\n7\n8", "\"1,250\"", "12.125|7|8|1250|"},
      {"99.95\n7.25", "\"1,250\"", "99.95|7.25|1250|"},
      {"12.5\n7\n8", "\"1,5\"", "12.5|7|8|1.5|"},
      {"12", "\"1,250\"", "12|1250|"},
      {"12\n.A", "\"1,5\"", ""},  // may be two answers
      // Numbers with three digits behind the mark may have the other one.
      {"\"1.250,500\"\n\"225,000\"\n\"0,750\"", "\"1,500\"", ""},
      {"\"1.250,50\"\n\"225,00\"", "\"2.500\"", ""},
      {"1400", "1.400", "1400|1400|", ","},
      {"12.5\n3\n1250", "1.234", "12.5|3|1250|1.234|"},
  };
  for (const auto& [first, second, rows, assumed] : cases) {
    const SharedTable table = Load("v\n" + std::string(first) + '\n');
    std::string found, marks;
    if (const SharedTable now = Append(*table, "v\n" + std::string(second) + '\n', &marks)) {
      for (const std::string& row : RowTexts(*now)) found += row;
    }
    EXPECT_EQ(found, rows) << first << ' ' << second;
    EXPECT_EQ(marks, assumed) << first << ' ' << second;
  }
}

// If the file leaves the decimal mark open, its numbers are read like those of the table: about as large, and
// with as many decimals. If both readings or none of them are, the file is refused.
TEST_F(LoadTest, AppendsNumbersLikeOthers) {
  const std::string refused = "refused", whole = ";12\n;40\n;33\n;7\n;25\n",
                    prices = ";1,5\n;2,25\n;31,25\n;9\n;12,5\n";
  const struct {
    std::string first, second, last;
    const char* assumed = "";
  } cases[] = {
      {";24,560\n;25,120", ";24,560", "|24.56|", ","},
      {";25", ";24,560", "|24.56|", ","},
      {";18000", ";24,560", "|24560|", "."},
      {";120.000\n;85.000", ";130.000", "|130|", "."},
      {";0,875 €", ";1,951 €", "|1.951|", ","},
      {";0,125\n;1250,375", ";1,234", "|1.234|", ","},
      {whole + whole, ";1.250", "|1250|", ","},
      {prices + prices, ";1.234", "|1234|", ","},
      {";60,50 €\n;70,25 €", ";1.250 €\n;2.500 €", "|2500|", ","},
      {";60,50\n;70,25", ";1.250\n;2.500", refused},
      {";0,750\n;225,000", ";1,500", refused},
      {whole, ";1.250", refused},
      {whole + whole, ";1,250", refused},
      {";0,1234\n;1,5\n;2345", ";1,234", refused},
      {";5\n;50000", ";120.000", refused},
      {";5", ";980\n;1.250", refused},
      {"", ";24,560", "|24.56|", ","},  // as in a new table
      // The other columns of the file have the same mark.
      {"24,560;60,50\n25,120;70,25", "24,560;1.250", "24.56|1250|", ","},
      {"24,560;60,50\n25,120;70,25", "24.560;1.250", "24.56|1.25|", "."},
      {"24,5;60,50\n25,1;70,25", "24,6;1.250", "24.6|1250|"},
      {"24,560;\n25,120;", "24,560;1,250", "24.56|1.25|", ","},
  };
  for (const auto& [first, second, last, assumed] : cases) {
    std::string marks;
    const SharedTable table = Load("n;v\n" + first + '\n'),
                      now = Append(*table, "n;v\n" + second + '\n', &marks);
    EXPECT_THAT(now ? RowTexts(*now).back() : refused, testing::EndsWith(last)) << first << ' ' << second;
    EXPECT_EQ(marks, assumed) << first << ' ' << second;
  }
}

// Columns that are text by request or in the table don't determine the mark of others.
TEST_F(LoadTest, TextsHaveNoDecimalMark) {
  const char* const text = "k;v\n3.1;12,5\n2019.5;7,25\n";
  EXPECT_THAT(RowTexts(*Load(text)), ElementsAre("3.1|12,5|", "2019.5|7,25|"));
  const SharedTable table = Load(text, {.texts = {"k"}});
  EXPECT_THAT(RowTexts(*table), ElementsAre("3.1   |12.5|", "2019.5|7.25|"));
  EXPECT_EQ(RowTexts(*Append(*table, "k;v\n2020.5;8,5\n")).back(), "2020.5|8.5|");
}

// If no number of the file determines the mark, those of each column of the table do.
TEST_F(LoadTest, AppendsToColumnsWithDifferentMarks) {
  const SharedTable table = Load("a;b;c\n1;4,067;4.754\n2;4,123;5.200\n");
  EXPECT_THAT(RowTexts(*Append(*table, "a;b;c\n;4.067;4,754\n")),
              ElementsAre("1|4.067|4754|", "2|4.123|5200|", ".|4.067|4754|"));
}

TEST_F(LoadTest, KeepsLongIntegersDistinct) {
  EXPECT_THAT(RowTexts(*Load("id\n9007199254740992\n9007199254740993\n")),
              ElementsAre("9007199254740992|", "9007199254740993|"));
}

TEST_F(LoadTest, KeepsLongNumbersDistinctInGroups) {
  const SharedTable table = Load("code,share\n4006381333931,0.3333333333333333\n4006381333948.0,1\n,2\n");
  EXPECT_EQ(AskFrequencies(address, {table->name}, std::vector<Text>{U"code"}).at(0).levels.size(), 2u);
  EXPECT_EQ(table->columns->FindName(U"share")->formatWidth, 12);
}

TEST_F(LoadTest, DetectsTheDecimalMark) {
  EXPECT_THAT(RowTexts(*Load("a;b;c;d\n1,5;1.234;1.234,5;-2\n.;2.000.000;7;3\n")),
              ElementsAre("1.5|1234|1234.5|-2|", ".|2000000|7|3|"));
  EXPECT_THAT(RowTexts(*Load("a\tb\n1.5\t1,234\n2\t1,234,567.5\n")),
              ElementsAre("1.5|1234|", "2|1234567.5|"));
  EXPECT_THAT(RowTexts(*Load("a,b\n\"100,000\",\"7,4\"\n99,8\n")), ElementsAre("100000|7,4|", "99|8  |"));
  // The option decides.
  EXPECT_THAT(RowTexts(*Load("a\tb\n1,250\t1.250\n", {.decimalMark = ','})), ElementsAre("1.25|1250|"));
  EXPECT_THAT(RowTexts(*Load("a;b\n1,250;1.250\n", {.decimalMark = '.'})), ElementsAre("1250|1.25|"));
  EXPECT_THAT(RowTexts(*Load("a,b\n\"0,75\",\"1,250\"\n", {.decimalMark = ','})), ElementsAre("0.75|1.25|"));
  // Other columns keep the mark that they require.
  EXPECT_THAT(RowTexts(*Load("a,b,c\n0.5,$12.500,£5.50\n", {.decimalMark = ','})),
              ElementsAre("0.5|12500|5.5|"));
  EXPECT_THAT(RowTexts(*Load("a;b;c\n0,5;12.500 €;5,50 $\n", {.decimalMark = '.'})),
              ElementsAre("0.5|12.5|5.5|"));
  // If one column has decimal points, commas in others aren't decimal marks.
  EXPECT_THAT(RowTexts(*Load("a;b\n1,5;2.5\n")), ElementsAre("1,5|2.5|"));
  // Numbers may have decimal commas beside amounts with points. These decide only if the numbers don't.
  EXPECT_THAT(RowTexts(*Load("a;b;c\n1,5;2.5%;$1,250\n")), ElementsAre("1.5|0.025|1250|"));
  EXPECT_THAT(RowTexts(*Load("a;b\n1,250;$2.5\n")), ElementsAre("1250|2.5|"));
  EXPECT_THAT(RowTexts(*Load("a;b\n1.250;$2,5\n")), ElementsAre("1250|2.5|"));
}

TEST_F(LoadTest, ReportsAssumedDecimalMarks) {
  const struct {
    const char *text, *values;
    const char* assumed = "";  // columns, each with its mark, or ? if it is text
  } cases[] = {
      {"a,b\n\"1,250\",x\n", "1250|x|"},  // the comma separates columns
      {"a\tb\n1,250\tx\n", "1250|x|", "a."},
      {"a\tb\n1.250\tx\n", "1.25|x|", "a."},
      {"a;b\n1,250;x\n", "1.25|x|", "a,"},
      {"a;b\n1.250;x\n", "1.25|x|", "a."},
      {"a\tb\n1,250\t0,5\n", "1.25|0.5|"},
      {"a\tb\n1,250\t0.5\n", "1250|0.5|"},
      {"a\tb\n1,250\t7\n0,750\t8\n", "1.25|7|0.75|8|"},
      {"a\tb\n1250\t7\n", "1250|7|"},
      {"a\tb\n1,250,000\t7\n", "1250000|7|"},
      // In amounts, three digits are thousands,
      {"a,b\nx,12.500 €\n", "x|12500|", "b,"},
      {"a;b\nx;$12,500\n", "x|12500|", "b."},
      {"a\tb\n$12,500\t-12.500 €\n", "12500|-12500|", "b,a."},
      {"a\tb\nx\t$12.500\n", "x|12500|", "b,"},
      {"a;b\nx;1,759 €\n", "x|1759|", "b."},
      {"a,b\nx,\"1,459 €\"\n", "x|1459|", "b."},
      {"a,b\n0.5,2.450 €\n", "0.5|2450|", "b,"},
      {"a;b\n0,5;12.500 €\n", "0.5|12500|"},
      {"a;b\n0.5;1,459 €\n", "0.5|1459|", "b."},
      {"a;b;c\n12.500 €;0,5;$45.50\n", "12500|0.5|45.5|"},
      {"a;b\n0,5;$2.500\n", "0.5|2500|"},
      {"a;b\n0,5;$12,500\n", "0.5|12500|", "b."},
      {"a\tb\nx\t12.500 €\nx\t12,500 €\n", "x|12.5|x|12500|", "b."},
      // unless amounts in the same currency have decimals,
      {"a;b\n$3.459;$45.50\n", "3.459|45.5|"},
      {"a,b\n12.500 €,\"12.500,00 €\"\n", "12500|12500|"},
      {"a;b\n12.500 €;$12,500.00\n", "12500|12500|", "a,"},
      {"a,b\n\"12.500,00 €\",\"$12,500\"\n", "12500|12500|"},
      // or the file and the currency have the same mark.
      {"a;b\n45,30;1,759 €\n", "45.3|1.759|"},
      {"a;b;c\n45,30;17,345 €;20 €\n", "45.3|17.345|20|"},
      {"a,b\nx,$3.459\n", "x|3.459|", "b."},
      {"a,b\nx,3.459 $\n", "x|3459|", "b,"},
      {"a,b\n0.5,£13.459\n", "0.5|13.459|", "b."},
      {"a\tb\n0.5\t$3.459\n", "0.5|3.459|", "b."},
      {"a,b\nx,\"$3,459\"\n", "x|3459|"},
      {"a,b\n0.5,\"¥3,459\"\n", "0.5|3459|"},
      // Amounts decide about other numbers if none of these requires a mark.
      {"a;b\n1,250;12,50 €\n", "1.25|12.5|"},
      {"a;b\n12.500;2,50 €\n", "12500|2.5|"},
      {"a;b\n12.500;2,50 EUR\n", "12500|2.5|"},
      {"a;b\n12.500;EUR 2,50\n1.000;EUR 3\n", "12500|2.5|1000|3|"},
      {"a;b\n1.234;2,50 €\n980;3 €\n", "1234|2.5|980|3|"},
      {"a;b\n52.520;2,50 €\n48.137;3 €\n", "52520|2.5|48137|3|", "a,"},  // perhaps coordinates
      {"a;b\n1.234;12.340 €\n45;405 €\n", "1234|12340|45|405|", "a,b,"},
      {"a;b\n1,234;$12,340\n45;$405\n", "1234|12340|45|405|", "a.b."},
      {"a;b\n52.520%;12,50 €\n", "0.5252|12.5|", "a."},
      {"a;b\n3.125%;0,5\n", "0.03125|0.5|", "a."},
      {"a;b\n52.520;12.5%\n", "52.52|0.125|"},
      {"a;b;c\n1,250;12,50 €;$12.50\n", "1250|12.5|12.5|", "a."},
      {"a;b;c\n5,125%;0,5;$12.50\n", "0.05125|0.5|12.5|"},
      {"a,b\n\"5,5%\",1.5\n", "0.055|1.5|"},
      {"a,b\n\"5,125%\",x\n", "51.25|x|", "a."},
      // If commas separate the fields, too, 12,50 may be two answers.
      {"a,b\n15.971,\"12,50\"\n", "15.971|12,50|", "a.b?"},
      {"a,b\n15.971,\"3,99 €\"\n", "15.971|3.99|", "a."},
      {"a,b\n15.971,\"22.345,67\"\n", "15.971|22345.67|", "a."},
      {"a,b\n12.5,\"12,50\"\n", "12.5|12,50|"},
      {"a,b\n1.125,x\n\"1.234,70\",x\n", "1.125   |x|1.234,70|x|", "a?"},
      {"a,b\n15.971,x\n1.250.000,x\n", "15.971   |x|1.250.000|x|", "a?"},
      {"a,b\n\"$1,250.5\",\"1,250\"\n", "1250.5|1250|"},
      {"a;b\n0.5;12,50\n", "0.5|12,50|", "b?"},
      // Codes of accounts and chapters in the first column have none, either.
      {"a;b\n12.5;12,50\n", "12.5|12.5|"},
      {"a;b;c\n1.7;6,45;1,250\n7;1,25;3,400\n", "1.7|6.45|1.25|7|1.25|3.4|"},
      {"a;b\n1.1;12.700\n1.2;1.100\n", "1.1|12.7|1.2|1.1|", "b."},
      {"a;b\n3.4;1,250\n12.1;3,417\n", "3.4|1250|12.1|3417|", "b."},
      {"a;b\n99.90;1,250\n12.50;3,417\n", "99.9|1250|12.5|3417|"},
      // Beside 980, the decimals of 12.500 would have no zeros.
      {"a;b\n1.1;12.500\n1.2;980\n", "1.1|12500|1.2|980|", "b,"},
      {"a\tb\n0.5\t12.500\n0.7\t980\n", "0.5|12500|0.7|980|", "b,"},
      {"a;b\n0.5;12.500\n0.7;0\n", "0.5|12.5|0.7|0|"},
      {"a;b\n0.5;12.500\n0.7;1980\n", "0.5|12.5|0.7|1980|"},
      {"a;b\n0.5;12.125\n0.7;980\n", "0.5|12.125|0.7|980|"},
      // So the other columns have thousands, too, unless some require a point.
      {"a;b\n2.500;1.200\n3.100;900\n", "2500|1200|3100|900|", "a,b,"},
      {"a;b\n2,500;1,200\n3,100;900\n", "2500|1200|3100|900|", "a.b."},
      {"a;b;c\n2.500;1.200;0.5\n3.100;900;1\n", "2.5|1200|0.5|3.1|900|1|", "b,"},
      // Texts have no decimal mark.
      {"a,b\n80.491.071,73.855\n", "80.491.071|73.855|", "b."},
      {"a,b\n12.5,x\n\"12,5\",x\n", "12.5|x|12,5|x|"},
      {"a;b\n1.250;x\n01234;x\n", "1.250|x|01234|x|"},
      {"a;b\n11.2020;1.250\n", "11.202|1.25|", "b."},
      {"a;b;c\n01.2025;1.250;4,7\n002.2025;2.500;3\n", "01.2025 |1250|4.7|002.2025|2500|3|"},
      {"a;b\n11.2025;1.250\n11.2075;2.500\n", "11.2025|1.25|11.2075|2.5|"},
      // Numbers with other marks don't decide about others.
      {"a;b\n1.250;1 234,50\n", "1.25|1234.5|", "a."},
      {"a;b\n1.250;1\u202F234,50\n", "1.25|1234.5|", "a."},
      {"a;b\n1.250;1 234,50 kr\n", "1.25|1234.5|", "a."},
      {"a;b\n1,250;1'234.50\n", "1.25|1234.5|", "a,"},
      // Those that may be lists only decide if nothing else does.
      {"a;b\n1,250;5,12,104\n", "1250|512104|", "a."},
      {"a;b;c\n1,250;5,12,104;4,7\n", "1.25|512104|4.7|"},
      {"a;b\n1,250;5,12,104.5\n", "1250|512104.5|"},
      // Numbers with two marks keep them beside others.
      {"a;b\n12.5;1.234,5\n", "12.5|1234.5|"},
  };
  for (const auto& [text, values, assumed] : cases) {
    std::string found, columns;
    for (const std::string& row : RowTexts(*Load(text))) found += row;
    EXPECT_EQ(found, values) << text;
    const LoadedFile loaded = LoadCsv(address, path, "t", {}, {.mayReplace = true});
    for (const auto& [mark, names] : loaded.unclearMarks) {
      for (const std::string& name : names) columns += name + mark;
    }
    for (const std::string& name : loaded.commaTexts) columns += name + '?';
    EXPECT_EQ(columns, assumed) << text;
  }
}

// Columns of numbers or dates that are text because of one value.
TEST_F(LoadTest, ReportsOddTexts) {
  const struct {
    const char *usual, *odd;
    bool isReported = true;
    char separator = ',';
  } cases[] = {
      {"2024-05-17", "soon"},
      {"2024-05-17", "0"},
      {"2024-05-17", "2024-05"},
      {"2024-05", "2024-05-17"},
      {"17.5", "none"},
      {"17.5", "2024-05-17"},
      {"912345678", "912 345 678"},
      {"17.5", "4,70"},
      {"1.125", "1.234,70"},
      {"2024-05-17", "20240518", true},
      {"2024-05-17", "01.2025", true},
      {"17", "1.234.567", true, '\t'},
      {"\"1,250\"", "<50"},
      {"\"1.234,50\"", "-"},
      {"14 072", "k.A."},
      {"5 %", "-"},
      {"17.5", "17.6", false},
      {"word", "17", false},
      {"01234", "none", false},
      {"10115", "01067", false},
      {"+4930123456", "none", false},
      {"501 234 567", "none", false},
      {"CHF 12", "none"},
      {"\"1,2\"", "none", false},
      {"2024-05-17", "2024-05-18", false},
  };
  for (const auto& [usual, odd, isReported, separator] : cases) {
    for (const int place : {2, 20}) {
      std::ofstream file(path);
      file << 'x' << separator << "y\n";
      for (int line = 2; line < 30; ++line) {
        file << -line << ".5" << separator;
        line == place ? file << '"' << odd << "\"\n" : file << usual << '\n';
      }
      file.close();
      const auto found = LoadCsv(address, path, "t", {}, {.mayReplace = true}).oddTexts;
      EXPECT_EQ(found.size(), isReported) << usual << ' ' << odd;
      if (found.empty()) continue;
      const std::string text = '"' + std::string(odd) + "\" in line " + std::to_string(place);
      EXPECT_THAT(found[0], testing::FieldsAre("y", text, !std::string_view(usual).starts_with("2024-")));
    }
  }
}

TEST_F(LoadTest, ReportsTextsIfMostValuesAreNumbers) {
  constexpr int kRows = 10;
  for (int odd = 1; odd < kRows; ++odd) {
    std::string lines = "x\n";
    for (int i = 0; i < kRows; ++i) lines += i < odd ? "ask\n" : "7.5\n";
    std::ofstream(path) << lines;
    EXPECT_EQ(LoadCsv(address, path, "t", {}, {.mayReplace = true}).oddTexts.size(), 2 * odd < kRows) << odd;
  }
}

TEST_F(LoadTest, ReportsCodesThatMayBeNumbers) {
  const std::tuple<const char*, const char*, const char*, const char*> cases[] = {
      {"007.50", "012.25", "7.5|12.25|", ""},
      {"CHF 900", "CHF 1200", "900|1200|", ""},
      {"1234567890.3333333333", "987654321.25", "1234567890.3333333|987654321.25|",
       ", whose last digits numbers would lose"}};
  for (const auto& [first, second, numbers, reason] : cases) {
    const std::string text = "v\n" + std::string(first) + '\n' + second + '\n';
    std::ofstream(path) << text;
    const auto found = LoadCsv(address, path, "t", {}, {.mayReplace = true}).oddTexts;
    ASSERT_EQ(found.size(), 1) << first;
    EXPECT_THAT(found[0], testing::FieldsAre("v", '"' + std::string(first) + "\" in line 2" + reason, true));
    std::string rows;
    for (const std::string& row : RowTexts(*Load(text, {.numbers = {"v"}}))) rows += row;
    EXPECT_EQ(rows, numbers);
  }
}

// Columns that are dates only if the caller says so, and in which orders.
TEST_F(LoadTest, ReportsUnclearDates) {
  const struct {
    const char* fields;
    int orders;
  } cases[] = {
      {"1/2/2024 3/4/2024", kDayFirst | kMonthFirst},
      {"1/2/2024 13/4/2024", 0},
      {"1/2/2024 1/1/0001", kDayFirst | kMonthFirst},
      {"1/15/24 2/3/24", kMonthFirst},
      {"15-01-24 28-02-24", kYearFirst | kDayFirst},
      {"15.01.24 28.02.24", kDayFirst},
      {"02.01.24 05.02.24", kDayFirst},
      {"29.02.23 01.03.24", 0},
      {"20.04.6 22.04.10", 0},
      {"1/15/24 2024-01", 0},
      {"10-11-12 2024-02-28", kAnyOrder},
      {"2024-02-28 1/15/24", kMonthFirst},
      {"10-11-12 99-99-99", 0},
      {"10-11-12 1234", 0},
      {"1/15/24 15/1/24", 0},
      {"1/15/24 soon", 0},
  };
  for (const auto& [fields, orders] : cases) {
    std::string text = "day\n" + std::string(fields) + "\n";
    std::ranges::replace(text, ' ', '\n');
    std::ofstream(path) << text;
    const LoadedFile loaded = LoadCsv(address, path, "t", {}, {.mayReplace = true});
    EXPECT_EQ(loaded.unclearDates.empty() ? 0 : loaded.unclearDates[0].second, orders) << fields;
  }
}

// In days and seconds since 1960.
TEST_F(LoadTest, DetectsDates) {
  const struct {
    const char* fields;
    const char* first;
  } cases[] = {
      {"1960-01-02 1960-12-31", "1"},
      {"1960/1/2 1960/1/13", "1"},
      {"2.1.1960 13.1.1960", "1"},
      {"2/1/1960 13/1/1960", "1"},
      {"1/2/1960 1/13/1960", "1"},
      {"02JAN1960 13FEB1960", "1"},
      {"Jan-2-1960 Feb-1-1960", "1"},
      {"1960-01-02T00:00:01 1960-01-03", "86401"},
      {"1960-01-01T12:30Z 1960-01-03T00:00:00+00:00", "45000"},
      {"1960-01-01T12:30+01:00 1960-07-01T12:30+02", "45000"},
      {"1960-01-01T12:30:00-0530 1960-01-01T12:30Z", "45000"},
      {"\"1960-01-01T12:30:00,250\" 1960-01-03", "45000.25"},
      {"1960-01-02 NA", "1"},
      {"1960-01-02 .", "1"},
      {"1960-01-02 13.02.1960", "1"},
      {"1960-01-02 13-Feb-60 Feb-1-1960", "1"},
      {"02-Jan-60 3-FEB-60", "1"},
      {"31-Dec-49 1/Jan/50", "32872"},
      {"01-Jan-50 31-Dec-49", "-3652"},
      {"2-Jan-60T00:00:01 2-Jan-1960", "86401"},
      // These are no dates, or it is unclear which part is the month.
      {"1/2/1960 3/4/1960", "1/2/1960"},
      {"1960-02-30 1960-01-02", "1960-02-30"},
      {"1960-01-01T12:30+1 1960-01-02", "1960-01-01T12:30+1"},
      {"1960-01-01T12:30+01:0 1960-01-02", "1960-01-01T12:30+01:0"},
      {"1960-01-02 5", "1960-01-02"},
      {"1960-01-02 x", "1960-01-02"},
      {"0000-00-00 5", "0000-00-00"},
      {"555-12-2015 1-2-3", "555-12-2015"},
      {"31-Feb-03 01-Feb-03", "31-Feb-03"},
      {"02JAN60 03JAN60", "02JAN60"},
      {"2-Jan-5 2-Jan-60", "2-Jan-5 "},
      {"10-11-12 13-11-12", "10-11-12"},
      {"2015-01-31 10-11-12", "2015-01-31"},
  };
  for (const auto& [fields, first] : cases) {
    std::string text = "day\n" + std::string(fields) + "\n";
    std::ranges::replace(text, ' ', '\n');
    EXPECT_EQ(RowTexts(*Load(text))[0], std::string(first) + '|') << fields;
  }
  EXPECT_THAT(RowTexts(*Load("from\n1/2/1960 1:30 PM\n1/13/1960 12:00 AM\n")),
              ElementsAre("135000|", "1036800|"));
  EXPECT_THAT(RowTexts(*Load("day\n2 Jan 60\n1 Feb 60\n")), ElementsAre("1|", "31|"));
  // Times without a year.
  EXPECT_THAT(RowTexts(*Load("at\n19 Sep 12:10:45\n")), ElementsAre("19 Sep 12:10:45|"));
  // The end of a day would be written as the beginning of the next one.
  const std::string ends = "at\n1960-01-01 24:00\n1960-01-02 24:00\n";
  EXPECT_THAT(RowTexts(*Load(ends)), ElementsAre("1960-01-01 24:00|", "1960-01-02 24:00|"));
  EXPECT_THAT(LoadCsv(address, path, "t").unclearDates, ElementsAre(testing::Pair("at", 0)));
  EXPECT_THAT(RowTexts(*Load(ends, {.dates = {"at"}})), ElementsAre("86400|", "172800|"));
  EXPECT_THAT(RowTexts(*Load("at\n1960-01-01 24:01\n")), ElementsAre("1960-01-01 24:01|"));
}

// As other programs and databases write them.
TEST_F(LoadTest, ReadsDatesWithoutAValue) {
  for (const std::string none : {"0001-01-01", "0001-01-01T00:00:00Z", "0000-00-00", "0000-00-00 00:00:00",
                                 "1/1/0001", "1/1/0001 12:00:00 AM", "00.00.0000"}) {
    const std::string text = "day\n1960-01-02\n" + none + "\n";
    EXPECT_THAT(RowTexts(*Load(text)), ElementsAre("1|", ".|")) << none;
    EXPECT_THAT(RowTexts(*Load(text, {.dates = {"day:dmy"}})), ElementsAre("1|", ".|")) << none;
    EXPECT_THAT(AppendCsv(address, path, "T1").lostTexts,
                ElementsAre(testing::FieldsAre("day", 1, '"' + none + "\" in line 3")));
  }
}

// Texts beside dates become missing values if the caller wants dates, but not dates in another order.
TEST_F(LoadTest, ReadsDatesBesideTexts) {
  const std::string open = "day\n2/1/1960\nopen\n31.02.2024\n13/1/1960\n";
  EXPECT_THAT(RowTexts(*Load(open, {.dates = {"day:dmy"}})), ElementsAre("1|", ".|", ".|", "12|"));
  EXPECT_THAT(RowTexts(*Load(open, {.dates = {"day"}})), ElementsAre("1|", ".|", ".|", "12|"));
  EXPECT_THAT(LoadCsv(address, path, "t", {}, {.dates = {"day"}}).lostTexts,
              ElementsAre(testing::FieldsAre("day", 2, "\"open\" in line 3")));
  EXPECT_THROW(Load(open, {.dates = {"day:mdy"}}), std::runtime_error);
  EXPECT_THROW(Load("day\nopen\n2/1/1960\n", {.dates = {"day"}}), std::runtime_error);  // in which order?
  EXPECT_THROW(Load("day\nopen\nLee\n", {.dates = {"day"}}), std::runtime_error);
}

TEST_F(LoadTest, NamesAllFields) {
  const SharedTable table = Load("\"a\"\t\"b\"\n\"1\"\t5\tx\n\"2\"\t6\ty\n");
  EXPECT_THAT(Names(*table), ElementsAre("row", "a", "b"));
  EXPECT_THAT(RowTexts(*table), ElementsAre("1|5|x|", "2|6|y|"));
  EXPECT_THAT(Names(*Load("a,b\n1,2,\n3,4,\n")), ElementsAre("a", "b", "column3"));
  EXPECT_THAT(Names(*Load("'a'|'b'\n1|2\n")), ElementsAre("a", "b"));
  const SharedTable spaced = Load("\"a b\" \"c\"\n\"1\" 5 \"x y\"\n\"2\" NA \"z\"\n");
  EXPECT_THAT(Names(*spaced), ElementsAre("row", "a b", "c"));
  EXPECT_THAT(RowTexts(*spaced), ElementsAre("1|5|x y|", "2|.|z  |"));
  // Spaces align columns.
  EXPECT_THAT(RowTexts(*Load("  id   size \n   1    2.5\r\n  10   12   \n 100  0\n  \n")),
              ElementsAre("1|2.5|", "10|12|", "100|0|"));
  EXPECT_THAT(RowTexts(*Load("id size\n10 2500\n1  12\n")), ElementsAre("10|2500|", "1|12|"));
  EXPECT_THAT(RowTexts(*Load("id  size\nNA    12\n 1    NA\n")), ElementsAre(".|12|", "1|.|"));
  // Unless all rows are complete without that, since some values are missing.
  EXPECT_THAT(RowTexts(*Load("a b c\n1 2 3\n4  6\n 8 9\n\n")), ElementsAre("1|2|3|", "4|.|6|", ".|8|9|"));
}

// The first lines of files that R and Python packages contain, and the types of their columns: numbers,
// texts, dates.
TEST_F(LoadTest, DetectsTypesInPublicFiles) {
  const struct {
    const char* name;
    const char* text;
    const char* types;
  } files[] = {
      {"CreditCard", R"("","card","reports","age","owner","active"
"1","yes",0,37.66667,"yes",12
"2","yes",0,33.25,"no",13
)",
       "ntnntn"},
      {"TitanicSurvival", R"("","survived","sex","age","passengerClass"
"Allen, Miss. Elisabeth Walton","yes","female",29,"1st"
"Allison, Master. Hudson Trevor","yes","male",0.916700006,"1st"
)",
       "tttnt"},
      {"airquality", R"("";"Ozone";"Solar.R";"Wind";"Temp"
"1";41;190;7,4;67
"5";NA;NA;14,3;56
)",
       "nnnnn"},
      {"anes96", "'popul'\t'TVnews'\t'age'\n0\t7\t36\n190\t1\t20\n", "nnn"},
      {"billboard", R"("artist","track","date.entered","wk1","wk2"
"2 Pac","Baby Don't Cry (Keep...",2000-02-26,87,NA
"2Ge+her","The Hardest Part Of ...",2000-09-02,91,87
)",
       "ttdnn"},
      {"chickens", R"(chicken,sex,eggs_laid,motto
Foghorn Leghorn,rooster,0,"That's a joke, ah say, that's a joke, son."
Ginger,hen,12,"Listen. We'll either die free chickens or we die trying."
)",
       "ttnt"},
      {"data", "\xEF\xBB\xBFperiod,lrm,ibo\n1974Q1,11.63255023,0.1547356\n1974Q2,11.60415248,0.1779912\n",
       "tnn"},
      {"diamonds", R"("carat","cut","color","clarity","depth","price"
0.23,"Ideal","E","SI2",61.5,326
0.21,"Premium","E","SI1",59.8,326
)",
       "ntttnn"},
      {"economics", "\"date\";\"pce\";\"pop\"\n1967-07-01;506,7;198712\n1967-08-01;509,8;198911\n", "dnn"},
      {"elec_equip", "DATE,STS.M.I7.W.TOVT.NS0016.4.000\nJan-1-1995,66.19\nFeb-1-1995,65.15\n", "dn"},
      {"fertility", R"(Country Name,Country Code,Indicator Name,1960,2012
Aruba,ABW,"Fertility rate, total births per woman",4.82,
Andorra,AND,"Fertility rate, total births per woman",,
)",
       "tttnt"},
      {"grunfeld", "invest,value,firm,year\n317.6,3078.5,General Motors,1935\n391.8,4661.7,US Steel,1936\n",
       "nntn"},
      {"iris", "\"Sepal.Length\"\t\"Species\"\n\"1\"\t5.1\t\"setosa\"\n\"2\"\t4.9\t\"setosa\"\n", "nnt"},
      {"linnerud", "Chins Situps Jumps\n5 162 60\n2 110 60\n", "nnn"},
      {"modechoice", "individual;mode;choice;ttme\n1;1;0;69\n1;2;0;34\n", "nnnn"},
      {"msft", "Date,Open,Volume\n19-Sep-03,29.76,92433800\n18-Sep-03,28.49,67268096\n", "dnn"},
      {"mtcars", "\"mpg\",\"cyl\",\"disp\"\n21,6,160\n22.8,4,108\n", "nnn"},
      {"murders", "state,abb,population\nAlabama,AL,4779736\nAlaska,AK,710231\n", "ttn"},
      {"olive", ",Region,Area,palmitic\n1,North-Apulia,1,1,1075\n2,North-Apulia,1,1,1088\n", "ntnnn"},
      {"penguins_raw", R"(studyName,Sample Number,Date Egg,Sex,Delta 15 N (o/oo),Comments
PAL0708,1,2007-11-11,MALE,NA,Not enough blood for isotopes.
PAL0708,2,2007-11-11,FEMALE,8.94956,NA
)",
       "tndtnt"},
      {"presidential", R"("name","start","end","party"
"Eisenhower",1953-01-20,1961-01-20,"Republican"
"Kennedy",1961-01-20,1963-11-22,"Democratic"
)",
       "tddt"},
      {"ssa-death-probability", R"(Age,Sex,DeathProb,NumberOfLives
0,Male,0.006383,"100,000"
1,Male,0.000453,"99,362"
)",
       "ntnn"},
      {"strikes", "duration,iprod\n7, .01138\n9, .01138\n", "nn"},
  };
  for (const auto& [name, text, types] : files) {
    std::string found;
    for (const qjVar& column : *Load(text)->columns) {
      found += column.type != qjVar::kNumeric ? 't' : column.format.starts_with(U"E8601") ? 'd' : 'n';
    }
    EXPECT_EQ(found, types) << name;
  }
}

TEST_F(LoadTest, ReadsNumbersAsTheLibraryDoes) {
  const std::vector<std::string> numbers = {"0.1",
                                            "123456789012345",
                                            "0.000123456789012",
                                            "9007199254740992",
                                            "-0",
                                            "1.7e308",
                                            "4.9e-324",
                                            ".5",
                                            "5.",
                                            "3.141592653589793238"};
  std::string text = "x\n";
  for (const std::string& number : numbers) text += number + "\n";
  const SharedTable table = Load(text);
  ASSERT_EQ(table->file->LocalRows(), static_cast<std::int64_t>(numbers.size()));
  for (std::size_t row = 0; row < numbers.size(); ++row) {
    const double expected = std::strtod(numbers[row].c_str(), nullptr);
    EXPECT_EQ(std::memcmp(table->file->Blocks()[0].block->stored.data() + row * 8, &expected, 8), 0)
        << numbers[row];
  }
}

// The file is divided between rows, also when quoted fields contain line ends.
TEST_F(LoadTest, DividesLargeFilesAtRowBoundaries) {
  constexpr int kRows = 60'000;
  std::string text = "n,text\n";
  for (int row = 0; row < kRows; ++row) {
    text +=
        std::to_string(row) + ",\"" + std::string(static_cast<std::size_t>(row % 97), '\n') + "\"\"\n,1\"\n";
  }
  const SharedTable table = Load(text);
  ASSERT_EQ(table->file->LocalRows(), kRows);
  const auto rows = RowTexts(*table);
  for (int row = 0; row < kRows; ++row) {
    const std::string start =
        std::to_string(row) + "|" + std::string(static_cast<std::size_t>(row % 97), '\n') + "\"\n,1";
    ASSERT_EQ(rows[static_cast<std::size_t>(row)].substr(0, start.size()), start);
  }
}

// A quote has a meaning only at the beginning of a field.
TEST_F(LoadTest, DividesFilesWithQuotesInsideFields) {
  constexpr int kRows = 300'000;
  std::string text = "size,text\n5\" pipe,x\n";
  for (int row = 1; row < kRows; ++row) text += "7,\"two\nlines\"\n";
  const SharedTable table = Load(text);
  const auto rows = RowTexts(*table);
  ASSERT_EQ(rows.size(), kRows);
  EXPECT_EQ(rows[0], "5\" pipe|x        |");
  EXPECT_EQ(std::ranges::count(rows, "7      |two\nlines|"), kRows - 1);
}

// Several threads compress the rows.
TEST_F(LoadTest, KeepsTheOrderOfCompressedRows) {
  constexpr int kRows = 300'000;
  std::string text = "n,text\n";
  for (int row = 0; row < kRows; ++row)
    text += std::to_string(row) + ",text " + std::to_string(row % 7) + "\n";
  std::ofstream(path) << text;
  LoadCsv(address, path, "PACKED", {}, {.compress = true});
  const QJTable rows = AskRows(address, {.rows = {"PACKED"}, .count = kRows});
  ASSERT_EQ(rows.Rows(), kRows);
  for (int row = 0; row < kRows; ++row) {
    ASSERT_EQ(rows.Columns()[0].Numbers()[row], row);
    ASSERT_EQ(rows.Columns()[1].TextAt(row), "text " + std::to_string(row % 7));
  }
}

TEST_F(LoadTest, UsesLittleMemoryForRowsWithOneLongText) {
  constexpr std::size_t kRows = 2000, kLength = 100'000;
  std::ofstream(path) << "n,text\n1," << std::string(kLength, 'x') << '\n';
  for (std::size_t row = 1; row < kRows; ++row) std::ofstream(path, std::ios::app) << "1,a\n";
  const CsvFile file(path, *CreatePuddle(2));
  std::size_t rows = 0;
  for (const CsvFile::Chunk& chunk : file.Chunks()) {
    EXPECT_LT(chunk.rows * kLength, std::size_t{32} << 20);
    rows += chunk.rows;
  }
  EXPECT_EQ(rows, kRows);
}

// The rows of this process, as they are stored in memory.
std::string ReadAll(const std::string& path, Communicator& readers) {
  const CsvFile file(path, *CreatePuddle(1), readers);
  std::vector<std::size_t> offsets;
  std::size_t rowLength = 0;
  for (const CsvColumn& column : file.Columns()) {
    offsets.push_back(rowLength);
    rowLength += column.isNumeric ? sizeof(double) : column.width;
  }
  std::string rows;
  for (const CsvFile::Chunk& chunk : file.Chunks()) {
    std::vector<std::byte> some(chunk.rows * rowLength);
    file.Fill(chunk, offsets, rowLength, some.data());
    rows.append(reinterpret_cast<const char*>(some.data()), some.size());
  }
  return rows;
}

// The processes divide the file at any position.
TEST_F(LoadTest, ReadsTheSameRowsInGrids) {
  constexpr std::string_view kFields[] = {"",     "1",        "x y",    "5\" pipe",
                                          "\"\"", "\"a\nb\"", "\"\n\"", "\"\"\"\n,\""};
  constexpr std::string_view kEnds[] = {",", ",", "\n", "\r\n"};
  std::minstd_rand random(1);
  const auto pick = [&](const auto& some) { return some[random() % std::size(some)]; };
  for (int attempt = 0; attempt < 200; ++attempt) {
    std::string text = "a,b,c,d,e,f,g,h\n";
    for (auto rows = random() % 12; rows > 0; --rows) {
      for (int field = 1; field < 8; ++field) (text += pick(kFields)) += pick(kEnds);
      text += '\n';
    }
    std::ofstream(path) << text;
    std::array<std::string, 4> parts;
    RunInGrid(4, [&](Communicator& world) {
      parts[static_cast<std::size_t>(world.Rank())] = ReadAll(path, world);
    });
    ASSERT_EQ(parts[0] + parts[1] + parts[2] + parts[3], ReadAll(path, CreateLocalGrid()->World())) << text;
  }
}

TEST_F(LoadTest, DetectsThatAFileChanges) {
  constexpr std::size_t kRowLength = 16;
  for (const char* const changed :
       {"a,b\n1\n2\n3\n4\n", "a,b\n1,x\n\n\n\n\n", "a,b\n1,xxxxx\n", "a,b\nx,x\n2,y\n"}) {
    std::ofstream(path) << "a,b\n1,x\n2,y\n";
    const CsvFile file(path, *CreatePuddle(1));
    std::vector<std::byte> rows(2 * kRowLength);
    const auto fill = [&] {
      file.Fill(file.Chunks()[0], std::array<std::size_t, 2>{0, 8}, kRowLength, rows.data());
    };
    fill();
    std::ofstream(path) << changed;
    EXPECT_THROW(fill(), std::runtime_error) << changed;
  }
}

TEST_F(LoadTest, ReportsErrorsInFiles) {
  const struct {
    std::string text;
    const char* message;
  } cases[] = {
      {"", "is empty"},
      {"\n\n", "Line 1 is empty"},
      {"a,b\n1,2\n\n1,2,3\n", "Line 4 has more fields"},
      {"a,b\n1,2,3\n1,2\n", "Line 2 has more fields"},
      {"569,30,benign\n1.5,2,3,4,0\n1.7,3,4,5,1\n", "Line 2 has more fields"},
      {"price\n1,5\n2,5\n", "Line 2 has more fields"},
      {"name\nLee, Ann\nHo, Bob\n", "Line 2 has more fields"},
      {"Name, Vorname;Umsatz\nLee;5,5\nHo;4,5\nLi;3,5;\n", "Line 4 has more fields"},
      {"id;name;price\nA1;Oil;50,00\nA2;Bulb; H7;8,90\nA3;Belt;12,50\nA4;Rim;9,90\n",
       "Line 3 has more fields"},
      {"year  jan  feb\n2019  1.5  2.5\n2020       2.6\n", "missing in line 3"},
      {"PK\x03\x04...", "is compressed"},
      {"a,b\n1,\"x\n2,y\n", "Line 2 has a quoted field without a closing quote"},
      {"a,b\n1,2\n\"x\"y,2\n", "Line 3 has text after a closing quote"},
      {"a,b\n1,gr\xF6\xDF"
       "e\n",
       "-f WINDOWS-1252 -t UTF-8 FILE > NEW  # größe"},
      {"a,b\n1,\xC6\xF3\xEA\n", "-f WINDOWS-1251 -t UTF-8 FILE > NEW  # Жук"},
      {"a,b\n1,\xB1\xB6\xBF\n", "-f ISO-8859-2 -t UTF-8 FILE > NEW  # ąśż"},
      {"a,b\n1,größe\n1,gr\xC3\n", "Line 3 has a damaged character"},
      {"\xFF\xFE"
       "a,b\n",
       "Line 1 isn't encoded in UTF-8"},
      {"a,b\r1,2\r", "carriage returns"},
      {"\"full\nname\",b\r1,2\r", "carriage returns"},
      {"6\" pipe,\"say \"\"b\n\"\"\"\r1,2\r", "carriage returns"},
      {"a,b\r1,x\r2,y\n3,z\n", "carriage returns"},
      {"a,\"b\"\r1,\"x\"\r", "carriage returns"},
      {std::string("\xFF\xFE\"\0a\0\"\0\r\0\n\0", 12), "iconv -f UTF-16"},
      {std::string("a\0\t\0b\0\r\0\n\0", 10), "NUL bytes"},
  };
  for (const auto& [text, message] : cases) {
    try {
      Load(text);
      ADD_FAILURE() << "The server has loaded an invalid file: " << text;
    } catch (const std::runtime_error& error) {
      EXPECT_THAT(error.what(), testing::HasSubstr(message));
    }
  }
  EXPECT_THROW(LoadCsv(address, path + ".missing", "x"), std::runtime_error);
  EXPECT_THROW(LoadCsv(address, "/", "x"), std::runtime_error);
  EXPECT_EQ(Load("a,b\n")->file->LocalRows(), 0);
}

}  // namespace
}  // namespace zolt
