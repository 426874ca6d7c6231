#include "client/load.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <thread>
#include <utility>
#include <vector>

#include "client/administration.h"
#include "client/changes.h"
#include "client/collective_steps.h"
#include "client/columns.h"
#include "client/csv.h"
#include "client/csv_heading.h"
#include "client/parallel_upload.h"
#include "client/tables.h"
#include "host/api/formats.h"
#include "request/flags.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"
#include "tables/columns/match_columns.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// Texts of this length are reported if their column has at least this size, both in bytes.
constexpr std::size_t kLongTextLength = 1000, kLargeColumn = std::size_t{16} << 20;
constexpr std::size_t kMaxBufferedBytes = std::size_t{256} << 20;  // of rows that wait for earlier ones

// Sends chunks of rows, which several threads add, in the order of the file. The thread that adds the next
// chunk sends it and all subsequent ones that are buffered; the other threads continue reading.
class OrderedRowSender {
 public:
  using Rows = std::vector<std::byte>;

  OrderedRowSender(const SendRows& target, std::size_t maxBufferedChunks)
      : send(target), maxBuffered(maxBufferedChunks) {}

  // Returns a buffer for a chunk, and waits if too many are buffered. Empty if the upload has failed.
  std::optional<Rows> Begin(std::size_t index) {
    std::unique_lock guard(lock);
    changed.wait(guard, [&] { return index < nextIndex + maxBuffered || failure; });
    if (failure) return std::nullopt;
    if (emptyBuffers.empty()) return Rows();
    Rows rows = std::move(emptyBuffers.back());
    emptyBuffers.pop_back();
    return rows;
  }

  // Adds the chunk with this index.
  void Add(std::size_t index, Rows rows) {
    std::unique_lock guard(lock);
    buffered.emplace(index, std::move(rows));
    if (isSending) return;
    isSending = true;
    for (auto following = buffered.begin(); following != buffered.end() && following->first == nextIndex;
         following = buffered.begin()) {
      Rows ready = std::move(following->second);
      buffered.erase(following);
      guard.unlock();
      send(ready);
      guard.lock();
      emptyBuffers.push_back(std::move(ready));
      ++nextIndex;
      changed.notify_all();
    }
    isSending = false;
  }

  void Fail() {
    const std::lock_guard guard(lock);
    if (!failure) failure = std::current_exception();
    changed.notify_all();
  }
  void Check() const {
    if (failure) std::rethrow_exception(failure);
  }

 private:
  const SendRows& send;
  const std::size_t maxBuffered;
  std::mutex lock;
  std::condition_variable changed;
  std::size_t nextIndex = 0;
  bool isSending = false;
  std::map<std::size_t, Rows> buffered;
  std::vector<Rows> emptyBuffers;
  std::exception_ptr failure;
};

// Reads a CSV file in parallel and sends its rows.
class CsvReader {
 public:
  CsvReader(const std::string& path, const LoadOptions& options)
      : CsvReader(path, options, CreateLocalGrid()->World()) {}
  CsvReader(const std::string& path, const LoadOptions& options, Communicator& readers)
      : threadCount(static_cast<int>(std::max(std::thread::hardware_concurrency(), 1u))),
        threads(CreatePuddle(threadCount)),
        file(path, *threads, readers, options.decimalMark, options.numbers),
        lostTexts(file.Columns().size()) {}

  CsvFile& File() { return file; }
  LoadedFile Describe() const {
    LoadedFile loaded{file.RowCount(), file.Columns().size()};
    for (const CsvColumn& column : file.Columns()) {
      if (column.isIgnored) continue;
      const CsvColumnStatistics& fields = column.fields;
      if (column.HasUnclearDates()) loaded.unclearDates.emplace_back(column.name, fields.UnclearOrders());
      if (!column.oddText.empty() && !column.isNumeric && !column.isTypeKnown)
        loaded.oddTexts.push_back(
            {column.name,
             column.oddText + (fields.hasLongDecimals ? ", whose last digits numbers would lose" : ""),
             !fields.hasLongWholes && (fields.AreMostlyNumbers() || fields.MayBeDecimals())});
      const bool isNumber = column.isNumeric && column.dates == DateKind::None;
      if (column.isMarkAssumed && isNumber) loaded.unclearMarks[column.decimalMark].push_back(column.name);
      if (column.isMarkAssumed && !isNumber && !column.isTypeKnown) loaded.commaTexts.push_back(column.name);
      if (fields.symbol != 0 && isNumber) {
        loaded.symbols.emplace_back(column.name, kAmountSymbols[fields.symbol - 1].text);
      } else if (isNumber && (fields.MayBeLists() || (fields.MayBePairs() && !column.isMarkAssumed))) {
        loaded.symbols.emplace_back(column.name, "between thousands");
      }
      if (isNumber && fields.hasLongWholes) loaded.lostDigits.push_back(column.name);
      if (isNumber && fields.hasAccounts) loaded.accounts.push_back(column.name);
      if (isNumber && !column.isTypeKnown && fields.MayBeDates()) loaded.compactDates.push_back(column.name);
      if (isNumber && fields.LoseZeros(column.decimalMark)) loaded.lostZeros.push_back(column.name);
      const auto bytes = static_cast<std::size_t>(loaded.rows) * column.width;
      if (!column.isNumeric && column.width >= kLongTextLength && bytes >= kLargeColumn &&
          column.width > loaded.longTextLength) {
        loaded.longColumn = column.name;
        loaded.longTextLength = column.width;
      }
      if (column.fields.hasZones && column.dates == DateKind::DateTimes)
        loaded.leftZones.push_back(column.name);
      if (column.isNumeric || column.isVerbatim) continue;
      const TimeOrder order = fields.OrderOfTimes();
      if (order == TimeOrder::LacksZeros) loaded.unsortedTimes.push_back(column.name);
      if (order == TimeOrder::Mixed && column.oddText.empty()) loaded.mixedTimes.push_back(column.name);
      if (!fields.hasMissingWord) continue;
      (column.isWordMissing ? loaded.missingWords : loaded.textWords).push_back(column.name);
    }
    for (std::size_t i = 0; i < lostTexts.size(); ++i) {
      const auto& [count, first] = lostTexts[i];
      if (count > 0) loaded.lostTexts.push_back({file.Columns()[i].name, count, file.DescribeText(first)});
    }
    loaded.shortRows = file.ShortRowCount();
    loaded.firstShortRow = file.FirstShortRow();
    std::vector<std::string> names;
    std::vector<CsvColumnStatistics> fields;
    for (const CsvColumn& column : file.Columns()) {
      names.push_back(column.name);
      fields.push_back(column.fields);
    }
    loaded.hasValuesAsNames = AreValues(names, fields);
    loaded.skippedLines = file.SkippedLineCount();
    loaded.title = file.Title();
    loaded.hasOneName = file.HasOneName();
    loaded.hasExtraFields = file.HasExtraFields();
    return loaded;
  }

  // Sends the rows of this process in order, compressed by CompressRows if requested.
  void Send(const std::vector<std::size_t>& offsets, std::size_t rowLength, const SendRows& send,
            const ShowProgress& progress = {}, bool areCompressed = false) {
    const std::vector<CsvFile::Chunk>& chunks = file.Chunks();
    std::size_t maxChunkBytes = 1;  // bytes of rows in a chunk
    for (const CsvFile::Chunk& chunk : chunks)
      maxChunkBytes = std::max(maxChunkBytes, chunk.rows * rowLength);
    const std::size_t maxBufferedChunks =
        std::min(kMaxBufferedBytes / maxChunkBytes, 4 * static_cast<std::size_t>(threadCount));
    OrderedRowSender ordered(send, std::max(maxBufferedChunks, std::size_t{1}));
    std::atomic<std::size_t> nextIndex = 0;
    std::mutex lock;  // of lostTexts
    threads->Run(threadCount, [&](int) {
      try {
        OrderedRowSender::Rows plain;
        for (std::size_t index; (index = nextIndex++) < chunks.size();) {
          auto rows = ordered.Begin(index);
          if (!rows) return;
          OrderedRowSender::Rows& filled = areCompressed ? plain : *rows;
          filled.resize(chunks[index].rows * rowLength);
          const std::vector<Occurrences> lost = file.Fill(chunks[index], offsets, rowLength, filled.data());
          {
            const std::lock_guard guard(lock);
            for (std::size_t i = 0; i < lost.size(); ++i) lostTexts[i].Merge(lost[i]);
          }
          if (areCompressed) *rows = CompressRows(plain, rowLength);
          ordered.Add(index, std::move(*rows));
          if (progress) progress(static_cast<double>(index + 1) / static_cast<double>(chunks.size()));
        }
      } catch (...) {
        ordered.Fail();
      }
    });
    ordered.Check();
  }

  // Lets each process know the texts that all have found.
  void ShareLostTexts(Communicator& grid) { MergeOverGrid(grid, std::span(lostTexts)); }

 private:
  const int threadCount;
  const std::unique_ptr<QJPuddle> threads;
  CsvFile file;
  std::vector<Occurrences> lostTexts;  // by column, see CsvFile::Fill
};

// A column of a new table with the type of one in a file.
qjVar TableColumn(const CsvColumn& column, TextView name) {
  if (!column.isNumeric) return CharacterColumn(name, static_cast<std::int64_t>(column.width));
  qjVar made = NumericColumn(name);
  if (column.dates != DateKind::None) {
    const bool hasTimes = column.dates == DateKind::DateTimes;
    made.format = hasTimes ? U"E8601DT" : U"E8601DA";
    made.formatD = column.fields.timeDecimals;
    made.formatWidth = made.formatW = DateTextWidth(hasTimes, made.formatD);
  } else if (column.fields.hasLongNumbers) {
    // Identifiers such as bar codes are shown with all digits. The format has a fixed width, so that columns
    // of different files match.
    constexpr std::int32_t kMaxDigits = 17;  // digits and sign of an integer
    made.formatWidth = made.formatW = kMaxDigits;
  } else if (column.fields.ArePercentages()) {
    made.formatD = kPercentageDecimals;
  }
  return made;
}

// Row layout of a new table for a file.
struct CsvLayout {
  explicit CsvLayout(const CsvFile& file) {
    for (const CsvColumn& column : file.Columns()) {
      const Text name = FromUtf8(column.name);
      offsets.push_back(table.RowLength());
      table.AddVar(TableColumn(column, name));
    }
  }

  RowLayout table;
  std::vector<std::size_t> offsets;
};

// Sets the types that saved trees, forests and networks need: their levels and names are texts even if they
// look like numbers, and other columns are numeric even if they are empty.
void SetTypesOfModel(std::span<CsvColumn> columns) {
  constexpr std::string_view kTexts[] = {"_Target_",   "_NodeName_", "_ParentName_", "_Val",
                                         "_TargetVal", "_VarName_",  "_LevName_"};  // the beginnings of names
  if (std::ranges::find(columns, "_NodeType_", &CsvColumn::name) == columns.end()) return;
  for (CsvColumn& column : columns) {
    const auto isIt = [&](std::string_view beginning) { return column.name.starts_with(beginning); };
    if (std::ranges::any_of(kTexts, isIt)) {
      column.ReadAsWritten();
    } else if (column.IsEmpty()) {
      column.ReadAs(true, DateKind::None);
    }
  }
}

void SetTypes(CsvFile& file, const LoadOptions& options) {
  const auto find = [&](const std::string& name) -> CsvColumn& {
    CsvColumn& column = file.Find(name);
    if (!column.fields.mustBeNumbers) return column;
    throw std::runtime_error("Column \"" + name + "\" can't have another type if it is read as numbers.");
  };
  for (const std::string& name : options.texts) find(name).ReadAsWritten();
  file.FindTypes();
  for (const std::string& name : options.dates) {
    const auto ends = [&](const auto& order) { return name.ends_with(order.first); };
    const auto order = std::ranges::find_if(kDateOrders, ends);
    if (order == std::end(kDateOrders)) {
      find(name).ReadAsDate();
    } else {
      find(name.substr(0, name.size() - order->first.size())).ReadAsDate(order->second);
    }
  }
}

// Refuses to replace a table by an empty file, whose column types are unknown.
void CheckHasRows(const ServerAddress& server, const CsvFile& file, std::string_view table,
                  const LoadOptions& options) {
  if (!options.mayReplace || file.RowCount() > 0 || !HasTable(server, table)) return;
  throw std::runtime_error("The file has no rows. Table " + std::string(table) + " was not changed.");
}

// Whether a single long text makes all rows long, so that they consist mostly of padding.
bool IsMostlyPadding(const CsvFile& file, std::size_t rowLength) {
  constexpr std::size_t kLargeTable = std::size_t{128} << 20;  // bytes
  constexpr std::size_t kMinRatio = 16;                        // to the size of the file
  const std::size_t bytes = static_cast<std::size_t>(file.RowCount()) * rowLength;
  return bytes > kLargeTable && bytes / kMinRatio > file.Size();
}

UploadOptions MakeUpload(const LoadOptions& options, const CsvFile& file, const RowLayout& table) {
  qjVarList columns(qjVarList::Namesakes::Keep);
  for (qjVar column : *table.Columns()) {
    const CsvColumn& field = file.Columns()[columns.size()];
    if (field.IsEmpty() && !field.isVerbatim) column.length = 0;
    columns.AddVar(std::move(column));
  }
  UploadOptions upload = MakeUpload(options, columns, table.RowLength());
  upload.compress |= IsMostlyPadding(file, table.RowLength());
  return upload;
}

// Describes the file, and the table that was created from it.
LoadedFile DescribeLoaded(const CsvReader& reader, const ServerAddress& server, std::string_view table,
                          const LoadOptions& options, const UploadOptions& upload) {
  LoadedFile loaded = reader.Describe();
  loaded.isCompressed = upload.compress && !options.compress;
  if (options.where.empty()) return loaded;
  try {
    loaded.rows = AskTable(server, table).info.rows;
  } catch (const RequestFailed&) {
    loaded.rows = -1;
  }
  return loaded;
}

// The columns of an existing table for those of a file.
class TableColumns {
 public:
  // Throws if the table has no column for one of the file.
  TableColumns(const ServerAddress& server, const std::string& table, std::span<const CsvColumn> fields)
      : columns(AskColumnInfo(server, table)) {
    std::vector<LabelledName> names, known;
    for (const CsvColumn& field : fields) names.push_back({FromUtf8(field.name), {}});
    // Earlier versions loaded names with invisible characters.
    for (const auto& [record, label] : columns) {
      const TextView name = FieldText(record.name);
      Text visible = FromUtf8(VisibleName(ToUtf8(name)));
      known.push_back({FindColumn(columns, visible) ? Text(name) : std::move(visible), label});
    }
    matches = MatchColumns(names, known);
    const auto missing = std::ranges::find(matches, columns.size());
    if (missing == matches.end()) return;
    const Text& name = names[static_cast<std::size_t>(missing - matches.begin())].name;
    const bool isMatched =  // by another one of the file
        std::ranges::any_of(known, [&](const LabelledName& each) { return IsSameName(each.name, name); });
    throw std::runtime_error("Table \"" + table + "\" has no " + (isMatched ? "second " : "") + "column \"" +
                             ToUtf8(name) + "\".");
  }

  const QJPLIM_COLINFO& operator[](std::size_t field) const { return columns[matches[field]].record; }

  // Stored columns that the file doesn't have.
  std::vector<std::string> MissingInFile() const {
    std::vector<bool> areMatched(columns.size());
    for (const std::size_t match : matches) areMatched[match] = true;
    std::vector<std::string> names;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const QJPLIM_COLINFO& record = columns[i].record;
      if (!areMatched[i] && record.offset >= 0) names.push_back(ToUtf8(FieldText(record.name)));
    }
    return names;
  }

 private:
  const std::vector<ColumnInfo> columns;
  std::vector<std::size_t> matches;  // for each column of the file
};

DateKind DatesOf(const QJPLIM_COLINFO& column) { return DatesOfFormat(FieldText(column.formatName)); }

// Whether most texts of a table's column are codes such as those of countries, so that NA is one, too. Empty
// if it has no texts.
std::optional<bool> HasCodes(const ServerAddress& server, const std::string& table, const Text& column) {
  const auto count = [&](const Text& condition) { return AskNumRows(server, {table, condition}); };
  const std::int64_t texts = count(U"not missing(" + column + U")");
  if (texts == 0) return {};
  return count(column + U" = 'NA'") > 0 ||
         2 * count(U"length(" + column + U") = 2 and 'AA' <= " + column + U" <= 'ZZ' and 'A' <= substr(" +
                   column + U", 2) <= 'Z'") >
             texts;
}

// The decimal mark with which numbers such as 24,560 are like those of the table: neither much larger or
// smaller, nor with more decimals. 0: the table doesn't tell. `unclear`: see CsvFile::FindUnclearNumbers.
char FindDecimalMark(const ServerAddress& server, const std::string& table, const Text& column,
                     const CsvColumn& field, std::vector<double> unclear) {
  constexpr std::int64_t kEnough = 10;  // numbers that show how many decimals there are
  const CsvColumnStatistics& its = field.fields;
  const Text size = U"abs(" + column + U")";
  const auto count = [&](const Text& condition) {
    return AskNumRows(server, {table, size + U" > 0" + condition});
  };
  const auto countBeyond = [&](const char32_t* unit) {  // numbers with further decimals
    return count(U" and " + column + U" ne round(" + column + U", " + unit + U")");
  };
  if (its.needsComma) return countBeyond(U"1") > 0 ? ',' : '\0';  // 12,5 may be two answers
  const std::int64_t rows = count({});
  if (rows > 0 && 2 * (countBeyond(U"0.01") - countBeyond(U"0.001")) >= rows)
    return its.hasCommas ? ',' : '.';
  if (rows == 0) return field.isMarkAssumed ? '\0' : field.decimalMark;
  std::ranges::sort(unclear);
  const auto limit = [&](double factor) {
    return FromAscii(NumberToText(factor * unclear[unclear.size() / 2], 12));
  };
  // Points are likely if commas separate the fields. But quoted 1,250 may be 1.25 if most numbers of the
  // table have decimals and few have two, as prices do, and 1.250 may be 1250 if more of them are of that
  // size.
  const bool isLikely = its.hasCommas ? 2 * countBeyond(U"1") <= rows || 2 * countBeyond(U"0.1") > rows
                                      : count(U" and " + size + U" <= " + limit(10)) >=
                                            count(U" and " + size + U" >= " + limit(100));
  if (!field.isMarkAssumed && isLikely) return field.decimalMark;
  // 24560 is much larger than 25, and 24.56 much smaller than 18000.
  const bool mayBeThousands = count(U" and " + size + U" >= " + limit(10)) > 0;
  bool mayBeDecimals = count(U" and " + size + U" <= " + limit(100)) > 0 && !its.AreThousands() &&
                       (its.symbol == 0 || its.ArePercentages());
  // If the file rather has decimal commas, even many whole numbers don't refute them.
  if (mayBeDecimals && rows >= kEnough && field.decimalMark == '.') {
    const bool areWhole = std::ranges::all_of(unclear, [](double each) { return each == std::trunc(each); }),
               haveThree = (its.hasCommas ? its.behindCommas : its.behindPoints).exact > 2;
    mayBeDecimals = areWhole || countBeyond(haveThree ? U"0.01" : U"1") > 0;
  }
  if (mayBeThousands == mayBeDecimals) return 0;
  return mayBeDecimals == its.hasCommas ? ',' : '.';
}

[[noreturn]] void RefuseOpenMark(const CsvColumn& column, double smaller) {
  std::string meanings[] = {NumberToText(smaller, 12), NumberToText(1000 * smaller, 12)};
  if (!column.fields.hasCommas) std::swap(meanings[0], meanings[1]);
  throw std::runtime_error("The decimal mark in column \"" + column.name + "\" is ambiguous. To read " +
                           meanings[0] + ", use --decimal ','. To read " + meanings[1] +
                           ", use --decimal '.'.");
}

// If the file leaves its decimal mark open, the values of the table tell it. Columns for which they don't
// have the mark of the others.
void FindDecimalMarks(const ServerAddress& server, const std::string& table, const TableColumns& columns,
                      CsvFile& file) {
  struct OpenColumn {
    CsvColumn& field;
    std::vector<double> unclear;
    char mark = 0;
  };
  std::vector<OpenColumn> open;
  std::set<char> told;
  const std::span<CsvColumn> fields = file.Columns();
  const bool hasPoints = std::ranges::any_of(fields, &CsvColumnStatistics::RequirePoints, &CsvColumn::fields);
  for (std::size_t i = 0; i < fields.size(); ++i) {
    CsvColumn& field = fields[i];
    const bool isOpen = field.isMarkAssumed || (!hasPoints && field.MayHaveCommas());
    if (!isOpen || field.fields.mustBeTexts || DatesOf(columns[i]) != DateKind::None) continue;
    OpenColumn& its = open.emplace_back(
        OpenColumn{field, file.FindUnclearNumbers(field), field.isMarkAssumed ? '\0' : field.decimalMark});
    if (columns[i].type != QJPLIM_COLINFO::kNumeric || (its.unclear.empty() && !field.fields.needsComma))
      continue;
    const Text name = GenerateNLiteral(FieldText(columns[i].name));
    its.mark = FindDecimalMark(server, table, name, field, its.unclear);
    if (its.mark != 0) told.insert(its.mark);
  }
  for (auto& [field, unclear, mark] : open) {
    const bool isAssumed = field.isMarkAssumed || mark != field.decimalMark;
    if (mark == 0 && field.isNumeric && !unclear.empty()) {
      if (told.size() != 1) RefuseOpenMark(field, unclear[0]);
      mark = *told.begin();
    }
    if (mark != 0)
      field.SetType(CsvColumnStatistics(field.fields), {mark, isAssumed && !field.fields.needsComma});
  }
}

// Refuses 21 beside 45%, which is 0.45, and 21% beside 45. The caller may want numbers such as 0.21. Columns
// that other versions have loaded contain percentages such as 0.45, too, but don't say so.
void CheckPercentages(const ServerAddress& server, const std::string& table, const QJPLIM_COLINFO& column,
                      const CsvFile& file, const CsvColumn& field) {
  const CsvColumnStatistics& its = field.fields;
  const bool isNumber = column.type == QJPLIM_COLINFO::kNumeric && DatesOf(column) == DateKind::None,
             arePercentages = IsPercentage(FieldText(column.formatName), column.formatDecimals);
  if (!isNumber || column.offset < 0 || its.ArePercentages() == arePercentages) return;
  if (!field.isNumeric || (arePercentages && !its.hasNonZeros)) return;
  const Text name(FieldText(column.name));
  const std::string has = "Column \"" + field.name + "\" of the file contains ";
  const double largest = file.FindLargest(field);
  if (arePercentages) {
    const bool mayBeShares = largest <= LargestShare(AskLargest(server, table, name));
    if (its.mustBeNumbers && mayBeShares) return;
    throw std::runtime_error(
        has +
        "numbers without the sign %, but that of the table percentages. If 21 means 21%, write the sign in "
        "the file." +
        (mayBeShares ? " If 0.21 does, use --number " + ForShell(ForList(field.name)) + '.' : ""));
  }
  if (AreMostlyShares(server, table, name, largest)) return;
  throw std::runtime_error(has +
                           "percentages, but that of the table other numbers. If 21% means 21 there, leave "
                           "out the sign in the file. If it means 0.21, write that instead.");
}

// Gives a column of the file the type of the table's column.
void ReadAs(const QJPLIM_COLINFO& column, CsvColumn& field) {
  const bool isNumeric = column.type == QJPLIM_COLINFO::kNumeric;
  field.ReadAs(isNumeric, isNumeric ? DatesOf(column) : DateKind::None);
}

// The format of a column in the file, if the table's column would get another type from it, provided that it
// has no values yet. Otherwise an empty text.
Text OtherFormat(const QJPLIM_COLINFO& column, const CsvColumn& field) {
  if (field.IsEmpty()) return {};
  const bool isNumeric = column.type == QJPLIM_COLINFO::kNumeric;
  // Columns for numbers or dates keep their type if most values fit: the others are refused.
  const bool areMostly =
      DatesOf(column) == DateKind::None ? field.fields.AreMostlyNumbers() : field.fields.AreMostlyDates();
  if (isNumeric && areMostly && !field.oddText.empty()) return {};
  const bool fits =
      isNumeric ? field.isNumeric && field.dates == DatesOf(column) : !field.isNumeric && !field.IsUnclear();
  if (fits) return {};
  const qjVar made = TableColumn(field, {});
  if (!field.isNumeric) return made.format;
  return made.format + FromAscii(std::to_string(made.formatW) + '.' + std::to_string(made.formatD));
}

// Rows for an existing table.
struct AppendedRows {
  AppendedRows(const TableColumns& columns, std::span<CsvColumn> fields, const Transcoder& encoding) {
    for (std::size_t i = 0; i < fields.size(); ++i) {
      CsvColumn& field = fields[i];
      offsets.push_back(static_cast<std::size_t>(format.rowLength));
      field.isIgnored = columns[i].offset < 0;  // a computed column
      if (field.isIgnored) continue;
      if (encoding.Id() != kUtf8) field.encoding = &encoding;
      const bool isText = columns[i].type != QJPLIM_COLINFO::kNumeric;
      format.formats.push_back(isText ? U"$" : Text(FieldText(columns[i].formatName)));
      format.otherFormats.push_back(OtherFormat(columns[i], field));
      const bool isKnown = format.otherFormats.back().empty();
      if (isKnown) {
        ReadAs(columns[i], field);
      } else {
        field.width = std::max(field.width, sizeof(double));  // until the type is known
      }
      format.columns.emplace_back(FieldText(columns[i].name));
      format.offsets.push_back(format.rowLength);
      format.lengths.push_back(
          static_cast<std::int32_t>(isKnown && field.isNumeric ? sizeof(double) : field.width));
      format.rowLength += format.lengths.back();
    }
    if (format.columns.empty())
      throw std::runtime_error("All columns of the file are computed columns of the table.");
  }

  RowFormat format{0};
  std::vector<std::size_t> offsets;  // of all columns of the file
};

LoadedFile AppendRows(const ServerAddress& server, const std::string& path, const std::string& table,
                      const LoadOptions& options, const CheckComputedColumns& check,
                      const std::string& example) {
  CsvReader reader(path, options);
  const std::span<CsvColumn> fields = reader.File().Columns();
  const TableColumns columns(server, table, fields);
  for (std::size_t i = 0; i < fields.size(); ++i) {
    CsvColumnStatistics& its = fields[i].fields;
    its.mustBeTexts = columns[i].type != QJPLIM_COLINFO::kNumeric && columns[i].length > 0;
    if (its.mustBeTexts && its.hasMissingWord)
      fields[i].areCodes = HasCodes(server, example, GenerateNLiteral(FieldText(columns[i].name)));
  }
  SetTypes(reader.File(), options);
  if (options.decimalMark == 0) FindDecimalMarks(server, example, columns, reader.File());
  for (std::size_t i = 0; i < fields.size(); ++i) {
    CheckPercentages(server, example, columns[i], reader.File(), fields[i]);
    // An empty copy of the table has its texts, too, even if they look like numbers or dates.
    if (example != table && fields[i].fields.mustBeTexts) ReadAs(columns[i], fields[i]);
  }
  AppendedRows rows(columns, fields, AskEncoding(server, table));
  rows.format.isPadded = IsMostlyPadding(reader.File(), static_cast<std::size_t>(rows.format.rowLength));
  std::vector<Text> computed;
  for (std::size_t i = 0; i < fields.size(); ++i) {
    if (fields[i].isIgnored) computed.emplace_back(FieldText(columns[i].name));
  }
  if (check && !computed.empty()) check(computed);
  TableAppend target(server, table, rows.format);
  for (std::size_t i = 0, next = 0; i < fields.size(); ++i) {
    if (fields[i].isIgnored) continue;
    if (!rows.format.otherFormats[next].empty() && !target.IsUntyped(next)) ReadAs(columns[i], fields[i]);
    ++next;
  }
  const bool compresses = target.TakesStreams();
  const auto send = [&](std::span<const std::byte> some) {
    compresses ? target.SendCompressed(some) : target.Send(some);
  };
  reader.Send(rows.offsets, static_cast<std::size_t>(rows.format.rowLength), send, {}, compresses);
  target.Finish();
  LoadedFile appended = reader.Describe();
  appended.absentColumns = columns.MissingInFile();
  appended.isAppended = true;
  return appended;
}

// Adds an explanation if a long text makes the table too large.
[[noreturn]] void ExplainSize(const RequestFailed& failure, const CsvFile& file) {
  const CsvColumn& longest = *std::ranges::max_element(
      file.Columns(), {}, [](const CsvColumn& column) { return column.isNumeric ? 0 : column.width; });
  if (failure.reply.status != ZOLT_E_MEMORY_LIMIT || longest.isNumeric || longest.width < kLongTextLength)
    throw failure;
  StatusReply reply = failure.reply;
  reply.message = FromUtf8(std::string(failure.what()) + " The longest text in column \"" + longest.name +
                           "\" has " + std::to_string(longest.width) +
                           " bytes; every row takes as much memory. Use --compress to save memory.");
  throw RequestFailed(std::move(reply));
}

}  // namespace

LoadedFile LoadCsv(const ServerAddress& server, const std::string& path, std::string_view table,
                   const ShowProgress& progress, const LoadOptions& options) {
  CsvReader reader(path, options);
  SetTypesOfModel(reader.File().Columns());
  SetTypes(reader.File(), options);
  const CsvLayout layout(reader.File());
  UploadOptions upload = MakeUpload(options, reader.File(), layout.table);
  CheckHasRows(server, reader.File(), table, options);
  // On a grid, the coordinator distributes uncompressed rows.
  const bool compresses = upload.compress && AskServer(server).machines.size() == 1;
  if (compresses) upload.flags |= upload::compressed;
  TableUpload target(server, table, *layout.table.Columns(), upload);
  const auto send = [&](std::span<const std::byte> rows) {
    compresses ? target.SendCompressed(rows) : target.Send(rows);
  };
  try {
    reader.Send(layout.offsets, layout.table.RowLength(), send, progress, compresses);
    target.Finish();
  } catch (const RequestFailed& failure) {
    ExplainSize(failure, reader.File());
  }
  return DescribeLoaded(reader, server, table, options, upload);
}

LoadedFile LoadCsvInParallel(Communicator& grid, const ServerAddress& server, const std::string& path,
                             std::string_view table, const ShowProgress& progress,
                             const LoadOptions& options) {
  CsvReader reader(path, options, grid);
  SetTypesOfModel(reader.File().Columns());
  SetTypes(reader.File(), options);
  const CsvLayout layout(reader.File());
  const auto sendRows = [&](const SendRows& send) {
    reader.Send(layout.offsets, layout.table.RowLength(), send, progress);
    reader.File().CheckIsUnchanged();  // other processes may have read it earlier
  };
  RunCollectively(grid, [&] {
    if (grid.Rank() + 1 == grid.Size()) CheckHasRows(server, reader.File(), table, options);
  });
  const UploadOptions upload = MakeUpload(options, reader.File(), layout.table);
  UploadInParallel(grid, server, table, {*layout.table.Columns(), upload, sendRows});
  reader.ShareLostTexts(grid);
  return DescribeLoaded(reader, server, table, options, upload);
}

LoadedFile AppendCsv(const ServerAddress& server, const std::string& path, const std::string& table,
                     const LoadOptions& options, const CheckComputedColumns& check,
                     const std::string& example) {
  constexpr int kAttempts = 10;
  for (int attempt = 1;; ++attempt) {
    try {
      return AppendRows(server, path, table, options, check, example.empty() ? table : example);
    } catch (const RequestFailed& failure) {
      // Meanwhile, rows of another client have determined the type of a column.
      if (failure.reply.status != ZOLT_E_VARS_DIFFER_BETWEEN_TABLES || attempt == kAttempts) throw;
    }
  }
}

}  // namespace zolt
