// A limited grant reveals nothing about the data that it hides: two tables that differ only in hidden data
// give the same results, byte for byte except for random names, times and last digits.
#include <cstring>
#include <map>
#include <regex>
#include <set>

#include "actions/changes/wire.h"
#include "actions/groups/wire.h"
#include "actions/models/wire.h"
#include "actions/rows/wire.h"
#include "client/aggregates.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/signature.h"
#include "runtime/process/clock.h"
#include "tables/columns/row_layout.h"
#include "tables/saved/header.h"
#include "tests/server/every_action.h"

namespace zolt {
namespace {

// Loads tables that agree in what a grant shows and differ in what it hides, sends equal signed
// requests for each and expects equal answers. `Load` creates the table, `Ask` turns an action and
// options into a request whose token limits rows and columns, and then brings the answer into a
// comparable form. `Compare` runs many options with the smallest request of each action, while
// other tests call `Load` and `Ask` themselves for a single question. The tables share the name T,
// so a test drops one before it loads the next.
class HiddenDataTest : public EveryActionFixture {
 protected:
  HiddenDataTest() : EveryActionFixture(1) {}  // more threads write rows in any order

  struct Row {
    const char* kind;
    double x, y;
  };
  // The visible rows use kinds a and c only, which leaves b and z to hidden rows. The kinds
  // alternate and `y` isn't sorted, so a wrong order of rows shows in the answers.
  static constexpr Row kSeen[] = {{"a", 1, 2}, {"a", 2, 1}, {"c", 3, 5},
                                  {"a", 4, 3}, {"c", 5, 9}, {"c", 6, 7}};

  // Data that grants hide: rows, which come last, and columns besides `kind`, `x` and `y`.
  struct Hidden {
    std::vector<Row> rows;
    // Above 5, `Load` also stores a longer name in the column, so both the record length and the
    // values differ between the tables.
    std::int64_t bossLength;
    double salary;  // of the visible rows
  };

  // Creates table T with the visible rows first, so that these have the same positions whatever is
  // hidden. The values in `add` must follow the order in which the columns are added to the
  // layout.
  void Load(const Hidden& hidden, TextView partitionBy, bool withLevels = true, TextView orderBy = {}) {
    RowLayout layout;
    layout.AddChrVar(U"kind", 1);
    layout.AddNumVar(U"x");
    layout.AddNumVar(U"y");
    layout.AddNumVar(U"salary");
    layout.AddChrVar(U"boss", hidden.bossLength);
    TableUpload upload(address, "T", *layout.Columns(),
                       {.recordLength = static_cast<std::int32_t>(layout.RowLength()),
                        .withLevels = withLevels,
                        .partitionBy = Text(partitionBy),
                        .orderBy = Text(orderBy)});
    RowWriter rows(layout);
    const auto add = [&](const Row& row, double salary) {
      rows.Add(row.kind).Add(row.x).Add(row.y).Add(salary).Add(hidden.bossLength > 5 ? "Grace" : "Ada");
    };
    for (const Row& row : kSeen) add(row, hidden.salary);
    // The default row filter, `salary < 1000`, must hide these rows, so their salary is at least
    // 5000: the row {"b", -1, 800} gets 5800. The visible rows get 10 or 20 and pass.
    for (const Row& row : hidden.rows) add(row, 5000 + std::abs(row.y));
    upload.Send(rows.Take());
    upload.Finish();
  }

  // Options of a request.
  struct Options {
    const char* name;  // shown when the test fails
    // Lists of columns end each name with a null character, as `kKind` does. An empty text leaves
    // the field out of the request.
    Text where{}, by{}, order{}, column{}, partitionBy{};
    std::string partition{};
    std::uint32_t flags = 0, flags2 = 0;
    // `DeleteMode` for requests that delete rows.
    std::int32_t actionCount = 0;
    bool isDirect = false;  // the client reads the rows from the processes that store them
    Text columnName = U"z";
    TextView rowFilter = U"salary < 1000";  // row filter of the grant
    bool isLong = false;                    // long results, which aren't searched for names and times
  };

  // Copies the characters in their memory form, without a length or terminator, as requests
  // contain them.
  static std::string Bytes(TextView text) {
    return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(QJChar)};
  }

  // Fields are in the order of request/body.h.
  std::string Ask(const SmallestRequest& query, const Options& options, TextView columns) {
    QJPLIM_ACTION header =
        HeaderFor(query.action, {.flags = flag::isSigned | options.flags, .flags2 = options.flags2});
    // The token carries the limits of the grant: a row filter and the visible columns. Empty
    // `columns` grant all columns, so tests that pass them keep salary and boss equal in both
    // tables.
    const std::string token = MakeToken(
        kSigningKey,
        {.action = query.action, .tableName = "T", .rowFilter = options.rowFilter, .columns = columns});
    std::string body =
        RawBytes(static_cast<std::int32_t>(token.size())) + token + Bytes(options.where) + Bytes(options.by);
    // Lengths count characters, not bytes: `kX` has length 2, but takes 2 * sizeof(QJChar) bytes
    // of the body.
    header.whereLength = static_cast<std::int32_t>(options.where.size());
    header.groupLength = static_cast<std::int32_t>(options.by.size());
    header.actionCount = options.actionCount;
    if (options.isDirect) header.flags &= ~flag::readByGeneral;
    // Each optional field needs both its flag in the header and its bytes in the body. The blocks
    // for order, partition and computed column must stay in this sequence.
    if (!options.order.empty()) {
      header.flags |= flag::orderBy;
      body += RawBytes(1, static_cast<std::int32_t>(options.order.size())) + Bytes(options.order) +
              RawBytes('\1', 0);
    }
    if (!options.partition.empty()) {
      header.flags2 |= flag2::partitionKey;
      body += RawBytes(static_cast<std::int32_t>(options.partition.size())) + options.partition;
    }
    if (!options.column.empty()) {
      header.flags |= flag::computedColumns;
      QJPLIM_COMPUTEDCOL_PARMS column{{}, static_cast<std::int32_t>(options.column.size()), {}};
      FillField(column.name, options.columnName);
      body += RawBytes(column) + Bytes(options.column);
    }
    // Asks again until all table names in the answer have full length, because `WithTables` finds
    // only those. A shorter name would stay in the answer and differ at random.
    for (;;) {
      std::filesystem::remove(folder + "/t.ulbhdat");  // no grant allows replacing it
      std::string answer = AskServer(header, body, query.parameters);
      if (options.isLong) return answer;
      // Sorting must come before `WithTables`, which changes the length of the answer and would
      // shift the units of 512 bytes.
      if (query.action == action::saveTable) SortFile(answer);
      if (HasUsualNames(answer)) return WithTables(answer);
    }
  }

  // Processes write their blocks of a file in any order, and the first header has the number of blocks. This
  // sorts the blocks.
  static void SortFile(std::string& answer) {
    constexpr std::size_t kUnit = 512;
    const std::string magic(BlockHead::kMagic, sizeof BlockHead::kMagic);
    std::vector<std::string> units;
    // Bytes before the first block stay in place. If there is no block, `find` returns npos,
    // `begin` becomes the size of the answer and nothing changes.
    const std::size_t begin = std::min(answer.find(magic), answer.size());
    for (std::size_t at = begin; at < answer.size(); at += kUnit) {
      std::string& unit = units.emplace_back(answer.substr(at, kUnit));
      if (!unit.starts_with(magic)) continue;
      BlockHead head;
      std::memcpy(&head, unit.data(), sizeof head);
      // Clears the fields that depend on which block was written first. Otherwise the same blocks
      // in another order would differ even after sorting.
      head.allRows = head.allBlocks = head.sumOfHeader = 0;
      std::memcpy(unit.data(), &head, sizeof head);
    }
    std::ranges::sort(units);
    answer.resize(begin);
    for (const std::string& unit : units) answer += unit;
  }

  // Names of temporary tables are random numbers, one in ten of which has fewer digits.
  static inline const std::regex kName{"_T_[0-9A-F]{8}_[0-9A-F]{16}"};
  // `any` also matches the start of a shortened name, `kName` doesn't. With two names of which one
  // is short, the counts are 2 and 1, so the answer is rejected; an answer without names gives 0
  // and 0 and passes.
  static bool HasUsualNames(const std::string& answer) {
    static const std::regex any("_T_[0-9A-F]");
    const auto count = [&](const std::regex& name) {
      return std::distance(std::sregex_iterator(answer.begin(), answer.end(), name), {});
    };
    return count(any) == count(kName);
  }

  // Removes date-times and their texts, as tables contain them.
  static std::string WithoutTimes(std::string answer) {
    // The day may be padded with a space, hence the space among its digits.
    static const std::regex text("[A-Z][a-z]{2} [A-Z][a-z]{2} [ 0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2} [0-9]{4}");
    answer = std::regex_replace(answer, text, "time");
    // Looks for times stored as binary doubles by the upper four of their eight bytes, which hold
    // the sign, the exponent and the highest 20 bits of the fraction. Between 2^30 and 2^31, for
    // example, these bytes change every 1024 seconds. The second pass, with the time a minute ago,
    // finds values stored just before such a change.
    for (const double secondsAgo : {0, 60}) {  // the first bytes of a time change rarely
      const std::string time = RawBytes(qjzdttme() - secondsAgo).substr(4);
      // The match is the second half of a time, so the search starts at 4 to have room for the
      // first half. Eight bytes become four, which leaves `at` just behind the word; the upper
      // half of an adjacent time is four bytes further, so `++at` doesn't skip it.
      for (std::size_t at = 4; (at = answer.find(time, at)) != answer.npos; ++at)
        answer.replace(at - 4, 8, "time");
    }
    return answer;
  }

  // Replaces the names of tables by the rows of these tables.
  std::string WithTables(const std::string& answer) {
    // Random names can't be compared, but the tables behind them could contain hidden data. So
    // each name gives way to the fetched rows between angle brackets, and the text around it is
    // kept.
    std::string all;
    auto rest = answer.begin();
    for (std::sregex_iterator found(answer.begin(), answer.end(), kName), end; found != end; ++found) {
      all.append(rest, answer.begin() + found->position());
      QJPLIM_ACTION header = MakeHeader(action::fetchRows, found->str());
      all += "<" + AskServer(header, {}, RawBytes(QJPLIM_FETCH_PARMS{.to = 100'000})) + ">";
      rest = answer.begin() + found->position() + found->length();
    }
    // Times are removed last, so that those in the fetched rows go, too.
    return WithoutTimes(all.append(rest, answer.end()));
  }

  // Removes the name in both encodings, since an answer can repeat the name that the client sent.
  // Each search starts from the beginning, so the name must not be empty or part of "?", or the
  // loop wouldn't end.
  static std::string WithoutName(std::string answer, TextView name) {
    for (const std::string& text : {Bytes(name), ToUtf8(name)}) {
      for (std::size_t at; (at = answer.find(text)) != answer.npos;) answer.replace(at, text.size(), "?");
    }
    return answer;
  }

  // Sends the same requests for two tables and compares the results.
  void Compare(const Hidden& one, const Hidden& other, TextView columns) {
    // The key holds the address of the option's name, not its text. This works because each call
    // of `AllOptions` returns the same literals.
    std::map<std::pair<const char*, std::int32_t>, std::string> answers;
    for (const Hidden* const hidden : {&one, &other}) {
      for (const Text& partitionBy : {Text(), kKind}) {
        Load(*hidden, partitionBy);
        for (const Options& options : AllOptions()) {
          // Each option runs only on the table with its partitioning, so one name never stands for
          // two different requests. Direct reads run only with the parameter 1.
          if (options.partitionBy != partitionBy || (options.isDirect && GetParam() > 1)) continue;
          for (const SmallestRequest& query : AllSmallestRequests()) {
            const std::string answer = Ask(query, options, columns);
            // The first table stores its answers, as `try_emplace` keeps an existing entry, and
            // the second is compared with them. For the first table the check compares an answer
            // with itself.
            const std::string& known =
                answers.try_emplace({options.name, query.action}, answer).first->second;
            EXPECT_TRUE(IsSame(known, answer)) << options.name << ", action " << query.action << " from byte "
                                               << std::ranges::mismatch(known, answer).in2 - answer.begin();
          }
        }
        AskDrop(address, "T");
      }
    }
  }

  // Initializers follow the order of the members of `Options`. The clause `salary > 15` separates
  // the tables if it is evaluated: the visible rows have salary 10 in one and 20 in the other, so
  // it would select none or all of them.
  static std::vector<Options> AllOptions() {
    // Among the partitions, a has visible rows, b has hidden rows in both tables, z has hidden
    // rows in only one and q doesn't exist. The answers must not tell whether z exists.
    return {
        {"alone"},
        {"clause", U"x > 1"},
        {"clause about nothing", U"x > 100"},
        {"clause about hidden columns", U"salary > 15"},
        {"groups", {}, kKind},
        {"groups by numbers", {}, kX},
        {"groups by hidden columns", {}, Text(U"salary\0", 7)},
        {"order", {}, {}, kX},
        {"column", U"z > 3", {}, {}, U"z = x + y"},
        {"hidden column", {}, {}, {}, U"z = salary"},
        {"partitions", {}, {}, {}, {}, kKind, {}, flag::byPartition},
        {"partition", {}, {}, {}, {}, kKind, "a"},
        {"hidden partition", {}, {}, {}, {}, kKind, "b"},
        {"another hidden partition", {}, {}, {}, {}, kKind, "z"},
        {"no partition", {}, {}, {}, {}, kKind, "q"},
        {"table", {}, {}, {}, {}, {}, {}, 0, flag2::resultAsTable},
        {"table of groups", {}, kKind, {}, {}, {}, {}, 0, flag2::resultAsTable},
        {"tests", {}, {}, {}, {}, {}, {}, 0, flag2::measures | flag2::tests},
        {"bins", {}, {}, {}, {}, {}, {}, 0, flag2::noUnitBins},
        {"all levels", {}, kKind, {}, {}, {}, {}, flag::allLevels | flag::keepMissing},
        {.name = "direct", .isDirect = true},
    };
  }

  // Half of the 3000 rows have kind z, which occurs nowhere else. Their values, `x` from 1,000,000
  // and `y` down to -299,900, are far from the visible ones, so a leak into a sum, range or bin
  // changes the result clearly.
  static std::vector<Row> Many() {
    std::vector<Row> rows;
    for (int i = 0; i < 3000; ++i) rows.push_back({i % 2 ? "z" : "b", 1e6 + i, -i * 100.0});
    return rows;
  }

  // The explicit lengths keep the null character that ends each name in a list.
  static inline const Text kKind{U"kind\0", 5}, kX{U"x\0", 2};
  // Contains a row of the visible kind a with the visible value 3 of `x`, so hidden rows also fall
  // into groups that the client sees.
  static inline const std::vector<Row> kFew{{"b", 700, 1}, {"b", -1, 800}, {"a", 3, 1}};
};

TEST_P(HiddenDataTest, DoesNotChangeResults) {
  // Row counts, the salary and the length of boss all differ here, as the grant names only three
  // columns. The list has 9 characters: 5 for kind and 2 each for `x` and `y`, with their null
  // characters.
  Compare({kFew, 5, 10}, {Many(), 40, 20}, {U"kind\0x\0y\0", 9});
}

// Some actions need all columns.
TEST_P(HiddenDataTest, DoesNotChangeResultsForAllColumns) { Compare({kFew, 5, 10}, {Many(), 5, 10}, {}); }

// Large numbers of groups are found by other algorithms, which depend on some of the rows, and their group
// numbers are cached for the next request.
TEST_P(HiddenDataTest, DoesNotChangeResultsForManyGroups) {
  constexpr int kRows = 270'000;
  // Only the number of groups among the hidden rows varies between two calls with the same
  // `groups`.
  const auto ask = [&](int groups, int hiddenGroups) {
    Hidden all{{}, 5, 10};
    for (int i = 0; i < kRows; ++i) {
      // Every fourth row is hidden, so hidden rows are spread among the visible ones instead of
      // following them.
      const bool isHidden = i % 4 == 0;
      // Scatters the groups over the rows: since 1,000,003 is prime, the products have different
      // remainders for all `i` used here. The product needs 64 bits, as it reaches about 13
      // billion.
      const int group =
          static_cast<int>(std::int64_t{i} * 48271 % 1'000'003) % (isHidden ? hiddenGroups : groups);
      all.rows.push_back(
          {isHidden ? "b" : "a", group + 0.0, 1.0 / (1 + i % (isHidden ? hiddenGroups : 997))});
    }
    Load(all, {}, false);
    const Selection whole{.table = "T", .by = {.columns = {U"x"}}};
    // Groups the whole table without a grant first, so that group numbers which count the hidden
    // rows may be in the cache when the limited requests arrive.
    for (int i = 0; i < 3; ++i) AskDrop(address, AskAggregateTable(address, whole, {.items = {{U"y"}}}));
    std::vector<std::string> answers;
    for (const SmallestRequest& query : AllSmallestRequests()) {
      if (query.action != action::aggregate && query.action != action::distinctCount) continue;
      // All generated rows get a salary of at least 5000 from `Load`, even the visible ones, so
      // this grant filters by kind instead.
      answers.push_back(
          Ask(query, {.name = "many", .by = kX, .rowFilter = U"kind ne 'b'", .isLong = true}, {}));
      // Makes sure that the groups really arrive, as two equal refusals would also pass the
      // comparison. For 1,000,000 groups the answer must exceed 8 * 135,000 = 1,080,000 bytes.
      EXPECT_GT(answers.back().size(), 8u * std::min(groups, kRows / 2));
    }
    AskDrop(address, "T");
    return answers;
  };
  // Compares with 2 hidden groups and with twice as many as the visible limit, such as 8000 for
  // 4000. EXPECT_TRUE keeps the long answers out of the failure message.
  for (const int groups : {4000, 1'000'000}) EXPECT_TRUE(ask(groups, 2) == ask(groups, 2 * groups)) << groups;
}

// Bins depend on the number of rows of the table, which clauses don't change.
TEST_P(HiddenDataTest, DoesNotAffectTheChoiceOfBins) {
  const auto ask = [&](const Hidden& hidden, TextView rowFilter) {
    std::vector<std::string> answers;
    Load(hidden, {});
    for (const SmallestRequest& query : AllSmallestRequests()) {
      if (query.action != action::histogram && query.action != action::scatterPlot) continue;
      for (const Text& where : {Text(), Text(U"x > 4")}) {
        answers.push_back(
            Ask(query, {.name = "bins", .where = where, .flags2 = flag2::noUnitBins, .rowFilter = rowFilter},
                {}));
      }
    }
    AskDrop(address, "T");
    return answers;
  };
  // The filtered table has 3006 rows and the other one only the 6 visible rows, without a filter.
  // Equal answers mean that the bins follow the 6 rows.
  EXPECT_EQ(ask({Many(), 5, 10}, U"salary < 1000"), ask({{}, 5, 10}, {}));
}

// Rows that a fit holds out are chosen by their position among all rows, so choosing the same ones again
// would reveal that position.
TEST_P(HiddenDataTest, IsNotRevealedByHeldOutRows) {
  Load({kFew, 5, 10}, {});
  const SmallestRequest fit{
      action::fitModel,
      RawBytes(
          QJPLIM_FITMODEL_PARMS{
              .effectCount = 1, .responseVar = U"y", .validationSeed = 1, .validationFraction = 0.5},
          QJPLIM_EFFECT_PARMS{.varCount = 1}, std::int32_t{2}, std::int32_t{0})};
  std::set<std::string> answers;
  // The seed is the same in each request, yet the answers must vary: if the seed alone chose the
  // rows, the set would have one element.
  for (int i = 0; i < 20; ++i) answers.insert(Ask(fit, {"alone"}, {}));
  EXPECT_GT(answers.size(), 1u);
}

// A client that guesses names can't find out which columns the table has, whatever action it uses.
TEST_P(HiddenDataTest, IsNotRevealedByGuessedNames) {
  Load({kFew, 5, 10}, {});
  const auto ask = [&](const SmallestRequest& query, const Options& options, const Text& name) {
    return WithoutName(Ask(query, options, TextView(U"kind\0x\0y\0", 9)), name);
  };
  // Returns requests that use the name in each place where a client can write one, and requests
  // that define a column of that name themselves. Both guessed names have six letters, so lengths
  // in the answers can't differ because of them.
  const auto optionsFor = [](const Text& name) -> std::vector<Options> {
    // The own column has values from 2001 to 2006. So `> 2002` selects four rows if the client's
    // column is used and none if the hidden salary of 10 is.
    const Text list = name + U'\0', own = name + U" = x + 2000";
    return {
        {.name = "clause", .where = name + U" > 15"},
        {.name = "groups", .by = list},
        {.name = "order", .order = list},
        {.name = "column", .column = U"z = x + " + name},
        {.name = "variable", .column = name + U" = 1; z = x + " + name},
        {.name = "own column", .column = own, .columnName = name},
        {.name = "clause about it", .where = name + U" > 2002", .column = own, .columnName = name},
        {.name = "its groups", .by = list, .column = own, .columnName = name},
        {.name = "its order", .order = list, .column = own, .columnName = name},
    };
  };
  // Replaces each name that the parameters contain.
  const auto parametersWith = [](const std::string& parameters, const Text& name) {
    // Returns one variant for each place where a known name occurs, with only that place changed.
    std::vector<std::string> all;
    for (const TextView known : {U"kind", U"x", U"y"}) {
      for (std::size_t at = 0; (at = parameters.find(Bytes(known), at)) != parameters.npos; ++at) {
        const std::string changed = std::string(parameters).replace(at, Bytes(name).size(), Bytes(name));
        // At the end of the parameters `replace` has fewer bytes to overwrite and the string would
        // grow. Such variants are left out, as the parameters must keep their size.
        if (changed.size() == parameters.size()) all.push_back(changed);
      }
    }
    return all;
  };
  const std::vector<Options> hidden = optionsFor(U"salary"), absent = optionsFor(U"celery");
  for (const SmallestRequest& query : AllSmallestRequests()) {
    if (query.action == action::addSortOrder) continue;  // its result is a serial number
    for (std::size_t i = 0; i < hidden.size(); ++i) {
      const std::string answer = ask(query, hidden[i], U"salary");
      EXPECT_TRUE(IsSame(answer, ask(query, absent[i], U"celery")))
          << hidden[i].name << ", action " << query.action;
      const bool isOwn = !hidden[i].columnName.starts_with(U'z');
      // A client may give its own column a name that happens to be hidden. Refusing this would
      // reveal the name, and refusing it for both names would go unnoticed by the comparison
      // above.
      EXPECT_FALSE(isOwn && query.action == action::fetchRows && answer.starts_with("refused")) << answer;
    }
    const std::vector<std::string> other = parametersWith(query.parameters, U"bobs");
    for (std::size_t i = 0; i < other.size(); ++i) {
      // boss exists and bobs doesn't. Both have four letters, so `parametersWith` returns variants
      // for the same places and index `i` means the same one in both lists.
      const SmallestRequest known{query.action, parametersWith(query.parameters, U"boss")[i]};
      for (const Options& options : {Options{"alone"}, {.name = "table", .flags2 = flag2::resultAsTable}}) {
        EXPECT_TRUE(IsSame(ask(known, options, U"boss"), ask({query.action, other[i]}, options, U"bobs")))
            << options.name << ", parameter " << i << " of action " << query.action;
      }
    }
  }
  AskDrop(address, "T");
}

// The rows of partitions may be in the order of a hidden column, but not in that of another column with its
// name.
TEST_P(HiddenDataTest, DoesNotOrderColumnsOfTheSameName) {
  Load({kFew, 5, 10}, kKind, true, U"salary");
  const auto ask = [&](const Text& name) {
    // Asks for windows along a column that the client computes as `0 - x`. In partition a, `x` is
    // 1, 2, 4 and the column -1, -2, -4, so it falls where the stored rows rise; taking it for the
    // sorted salary column would change the result.
    AggregateParms parameters{.binEnd = 1,
                              .idStart = kMissing,
                              .idEnd = kMissing,
                              .windowBinStart = kMissing,
                              .windowBinEnd = kMissing,
                              .aggregateFlags = AggregateParms::kInOrder};
    FillField(parameters.idVarName, name);
    const Options options{.name = "windows",
                          .column = name + U" = 0 - x",
                          .partitionBy = kKind,
                          .flags = flag::byPartition,
                          .columnName = name};
    return WithoutName(Ask({action::aggregate, RawBytes(parameters)}, options, TextView(U"kind\0x\0y\0", 9)),
                       name);
  };
  const std::string answer = ask(U"celery");
  // Without this check the test would also pass if both requests were refused.
  EXPECT_FALSE(answer.starts_with("refused")) << answer;
  EXPECT_TRUE(IsSame(ask(U"salary"), answer));
  AskDrop(address, "T");
}

// A client that asks for the whole table learns that it may not see all of it, but not what is hidden.
TEST_P(HiddenDataTest, IsNotNamedInMessages) {
  Load({kFew, 5, 10}, {});
  for (const Options& options : {Options{"alone"}, {.name = "table", .flags2 = flag2::resultAsTable}}) {
    for (const SmallestRequest& query : AllSmallestRequests()) {
      // Takes the answer directly from `Ask`, since `WithoutName` would remove what this test
      // looks for.
      const std::string answer = Ask(query, options, TextView(U"kind\0x\0y\0", 9));
      for (const std::string& name : {Bytes(U"salary"), std::string("salary")}) {
        EXPECT_EQ(answer.find(name), answer.npos) << options.name << ", action " << query.action;
      }
    }
  }
  AskDrop(address, "T");
}

TEST_P(HiddenDataTest, DoesNotAffectChangesOfTheTable) {
  const Text program = U"y = 2 * x;";
  const SmallestRequest update{action::update,
                               RawBytes(QJPLIM_APPEND_PARMS{.options = QJPLIM_APPEND_PARMS::kProgram},
                                        static_cast<std::int32_t>(program.size())) +
                                   Bytes(program)};
  // The requests change the same table one after the other, so each answer depends on those before
  // it and their order matters.
  const auto ask = [&](const Hidden& hidden) {
    Load(hidden, {}, false);
    std::vector<std::string> answers{Ask(update, {"update"}, {})};
    for (const DeleteMode mode : {DeleteMode::Delete, DeleteMode::Restore, DeleteMode::Purge}) {
      // The clause holds for 4 visible rows, but also for 2 hidden rows of `kFew` and all 3000 of
      // `Many`. A count that includes hidden rows would therefore differ.
      const Options options{
          .name = "delete", .where = U"x > 2", .actionCount = static_cast<std::int32_t>(mode)};
      answers.push_back(Ask({action::deleteRows}, options, {}));
    }
    AskDrop(address, "T");
    return answers;
  };
  const std::vector<std::string> answers = ask({kFew, 5, 10});
  EXPECT_EQ(answers, ask({Many(), 5, 10}));
  // Equal refusals would satisfy the comparison, so each answer must also begin with the integers
  // 0 and 1.
  for (const std::string& answer : answers) EXPECT_TRUE(answer.starts_with(RawBytes(0, 1)));
}

INSTANTIATE_TEST_SUITE_P(Processes, HiddenDataTest, testing::Values(1, 4));

}  // namespace
}  // namespace zolt
