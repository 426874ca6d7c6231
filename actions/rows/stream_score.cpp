// Scores a stream of records with a program. Tables provide a state for each key: the program can change it
// for subsequent records, while the tables stay unchanged.
#include <algorithm>
#include <cstring>
#include <deque>
#include <map>
#include <unordered_set>
#include <utility>

#include "actions/rows/wire.h"
#include "engines/join/keyed_rows.h"
#include "engines/new_tables/recode.h"
#include "host/api/missing.h"
#include "request/flags_of.h"
#include "request/grants.h"
#include "request/parameters.h"
#include "request/program_log.h"
#include "request/reply.h"
#include "runtime/text/strings.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr std::size_t Padded(std::int64_t length) { return (static_cast<std::size_t>(length) + 7) / 8 * 8; }

// A field of the client's records.
struct Field {
  Text name;
  ValueLocation place;
};

// Parameters that follow the request: the fields of the records, the requested results, and the program.
struct StreamScoreQuery {
  std::int32_t fieldCount = 0, fieldChars = 0, resultCount = 0, resultChars = 0, programChars = 0;
  Text fieldNames, resultNames, program;
  std::vector<std::int32_t> types, offsets, lengths;

  void Describe(ParameterList& list) {
    list.Record(fieldCount);
    list.Record(fieldChars);
    list.Elements(fieldNames, fieldChars);
    for (std::vector<std::int32_t>* const each : {&types, &offsets, &lengths}) {
      list.Elements(*each, fieldCount);
    }
    list.Record(resultCount);
    list.Record(resultChars);
    list.Elements(resultNames, resultChars);
    list.Record(programChars);
    list.Elements(program, programChars);
  }
};

constexpr std::size_t kLongestRecord = std::size_t{1} << 20;  // bytes

Status ReadFields(const StreamScoreQuery& query, std::vector<Field>& fields, std::size_t& recordLength) {
  recordLength = 0;
  TextView names = query.fieldNames;
  for (std::size_t i = 0; i < query.types.size(); ++i) {
    const bool isText = query.types[i] != QJPLIM_FETCH::kNumeric;
    const std::int32_t length = query.lengths[i];
    const bool isValid = !names.empty() && length > 0 && (isText || length == sizeof(double)) &&
                         std::cmp_equal(query.offsets[i], recordLength) &&
                         std::cmp_less(length, kLongestRecord);
    if (!isValid) return ZOLT_E_INVALID_OPTION;
    fields.push_back({Text(TakeName(names)), {isText, false, query.offsets[i], length}});
    recordLength += Padded(length);
    if (recordLength > kLongestRecord) return ZOLT_E_INVALID_OPTION;
  }
  return {};
}

// A table of the request, and the record field with the key of its rows.
struct LookupTable {
  const VisibleTable& visible;
  ValueLocation field{};
  KeyedRows rows;
  std::string wideKey{};  // buffer for a key, if the rows have wider ones than the records
};

// A field with the name of a table column is the key of this table.
class KeyFinder {
 public:
  KeyFinder(RequestContext& request, const std::vector<Field>& itsFields) : ccx(request), fields(itsFields) {}

  // Recoded texts are wider than the client's.
  Status Find(const VisibleTable& visible, bool isRecoded, std::deque<LookupTable>& lookupTables) {
    const Field* key = nullptr;
    for (const qjVar& column : ColumnsOf(visible)) {
      const auto field =
          std::ranges::find_if(fields, [&](const Field& each) { return IsSameName(each.name, column.name); });
      if (field == fields.end()) continue;
      if (key || std::ranges::count(used, &*field)) {
        return ccx.journal->Report(ZOLT_E_LOOKUP_KEY_TWICE, {TextView(field->name), TextView(column.name),
                                                             TextView(visible.table->wideName)});
      }
      // Computed columns can't be set in new rows, and hidden ones must stay unknown to the request.
      if (column.offset < 0 || IsHidden(visible, column.name)) continue;
      key = &*field;
      used.push_back(key);
      RETURN_IF_FAILED(CheckVarWithSig(ccx, visible, column));
      const ValueLocation place = PlaceOf(column);
      if (place.isText != key->place.isText) {
        ccx.journal->Message(StatusLevel::Error, U"Field \"" + key->name + U"\" and column \"" + column.name +
                                                     U"\" are of different types.");
        return ZOLT_E_LOOKUP_KEY_LENGTH;
      }
      const bool isWider = isRecoded && place.isText && place.length > key->place.length;
      if (place.length != key->place.length && !isWider) {
        return ccx.journal->Report(ZOLT_E_LOOKUP_KEY_LENGTH,
                                   {TextView(key->name), std::int64_t{key->place.length},
                                    TextView(visible.table->wideName), std::int64_t{place.length}});
      }
      lookupTables.push_back({visible, key->place, KeyedRows(ccx, visible, place)});
      if (isWider) lookupTables.back().wideKey.resize(static_cast<std::size_t>(place.length), ' ');
    }
    if (key) return {};
    ccx.journal->Message(StatusLevel::Error,
                         U"No field has the name of a column of table \"" + visible.table->wideName + U"\".");
    return ZOLT_E_INVALID_OPTION;
  }

 private:
  RequestContext& ccx;
  const std::vector<Field>& fields;
  std::vector<const Field*> used;
};

// Runs the program. Its areas are the record, then for each table a row and its computed columns, and finally
// the result.
class Scorer {
 public:
  Scorer(RequestContext& request, const std::vector<Field>& itsFields,
         const std::deque<LookupTable>& itsStates)
      : ccx(request),
        fields(itsFields),
        lookupTables(itsStates),
        journal(ccx.instance.host.CreateJournal("cmpJnl")),
        compiler(CreateCompiler(
            {.encoding = ccx.visible.table->encoding, .journal = journal.get(), .writesRows = false})) {}

  Status Compile(const StreamScoreQuery& query) {
    return CompileProgram(ccx, *journal, [&] { return MakeProgram(query); });
  }
  // Returns whether the program or its result uses computed columns of a table.
  bool NeedsComputed(std::size_t table) const;
  void WriteDescription(ClientLink& client) const;
  std::size_t ResultLength() const { return newResult.size(); }

  // The last area is the result.
  Status Score(std::span<char* const> areas) {
    char* const result = areas.back();
    newResult.copy(result, newResult.size());
    const bool isDone = program->Run(areas) != RowProgram::Result::Error;
    for (const auto& [from, to] : copies) {
      const auto length = static_cast<std::size_t>(from.column.length);
      std::memcpy(result + to, areas[from.area] + from.column.offset, length);
    }
    return isDone ? Status() : ZOLT_E_INVALID_OPTION;
  }
  void WriteLog() { dumpLogToTempTable(ccx, *journal, 0); }

 private:
  struct Place {
    std::size_t area;
    ValueLocation column;
  };
  // A result that is copied from a record or a row, or that is requested twice.
  struct Copy {
    Place from;
    std::int64_t to;
  };

  Status MakeProgram(const StreamScoreQuery& query);
  void Bind(std::size_t area, TextView name, const ValueLocation& column) {
    const ProgramSymbol* const symbol = column.isText
                                            ? compiler->BindString(area, name, column.offset, column.length)
                                            : compiler->BindNumeric(area, name, column.offset);
    places[symbol] = {area, column};
  }
  void AddResult(std::size_t area, TextView name);

  RequestContext& ccx;
  const std::vector<Field>& fields;
  const std::deque<LookupTable>& lookupTables;
  const std::unique_ptr<QJJournal> journal;
  const std::unique_ptr<ProgramCompiler> compiler;
  std::unique_ptr<RowProgram> program;
  std::map<const ProgramSymbol*, Place> places;
  std::vector<ValueLocation> results;
  std::vector<Copy> copies;
  std::string newResult;  // with missing values
};

Status Scorer::MakeProgram(const StreamScoreQuery& query) {
  for (const TextView catalog : FormatCatalogs(ccx)) compiler->AddFormatCatalog(catalog);
  compiler->DeclareArray();
  for (const Field& field : fields) {
    if (!compiler->FindSymbol(field.name)) Bind(0, field.name, field.place);
  }
  for (const LookupTable& lookupTable : lookupTables) {
    const std::size_t row = compiler->DeclareArray(), computed = compiler->DeclareArray();
    for (const qjVar& column : ColumnsOf(lookupTable.visible)) {
      if (compiler->FindSymbol(column.name) || !IsGranted(lookupTable.visible, column)) continue;
      const ValueLocation place = PlaceOf(column);
      Bind(place.isComputed ? computed : row, column.name, place);
    }
  }
  const std::size_t resultArea = compiler->DeclareArray();
  compiler->AddSource(query.program);
  RETURN_IF_FAILED(compiler->ParseProgram());
  for (const ProgramSymbol* const symbol : compiler->Symbols()) {
    if (!symbol->IsUnknown() || places.contains(symbol)) continue;
    for (const LookupTable& lookupTable : lookupTables)
      RETURN_IF_FAILED(CheckName(ccx, lookupTable.visible, symbol->name));
  }
  for (TextView names = query.resultNames; !names.empty();) {
    AddResult(resultArea, TakeName(names));
    if (newResult.size() > kLongestRecord) return ZOLT_E_INVALID_OPTION;
  }
  if (std::cmp_not_equal(results.size(), query.resultCount)) return ZOLT_E_INVALID_OPTION;
  RETURN_IF_FAILED(compiler->GenerateCode());
  program = compiler->CreateProgram({journal.get(), [] { return true; }});
  return {};
}

// Names that the program doesn't define yield a missing number.
void Scorer::AddResult(std::size_t area, TextView name) {
  const ProgramSymbol* const symbol = compiler->FindSymbol(name);
  const bool isText = symbol && symbol->isText;
  const std::int32_t length = isText ? symbol->length : std::int32_t{sizeof(double)};
  const ValueLocation place{isText, false, std::ssize(newResult), length};
  results.push_back(place);
  newResult.resize(newResult.size() + Padded(length), isText ? ' ' : '\0');
  if (!isText) std::memcpy(newResult.data() + place.offset, &kMissing, sizeof kMissing);
  if (!symbol || symbol->isSpecial) return;
  if (const auto known = places.find(symbol); known != places.end()) {
    copies.push_back({known->second, place.offset});
  } else {
    Bind(area, name, place);
  }
}

bool Scorer::NeedsComputed(std::size_t table) const {
  const std::size_t area = 2 + 2 * table;
  const auto isUsed = [&](const auto& entry) {
    const auto& [symbol, place] = entry;
    return place.area == area && (symbol->isRead || symbol->isAssigned);
  };
  return std::ranges::any_of(places, isUsed) ||
         std::ranges::any_of(copies, [&](const Copy& copy) { return copy.from.area == area; });
}

void Scorer::WriteDescription(ClientLink& client) const {
  std::vector<std::int32_t> offsets, lengths, types;
  for (const ValueLocation& result : results) {
    offsets.push_back(static_cast<std::int32_t>(result.offset));
    lengths.push_back(result.length);
    types.push_back(!result.isText);
  }
  client.Write(static_cast<std::int32_t>(newResult.size()));
  for (const auto* const list : {&offsets, &lengths, &types}) client.Write(std::as_bytes(std::span(*list)));
}

// Headers that precede each record from the client, and each result.
struct RecordHead {
  std::int32_t hasRecord;  // 0: there are no more records
  std::byte id[sizeof(std::int64_t)];
};
struct ResultHead {
  std::byte id[sizeof(std::int64_t)];
  std::int32_t status;
};
static_assert(sizeof(RecordHead) == 12 && sizeof(ResultHead) == 12);

// Tells the other processes from which table rows are needed, and finally to stop.
class TableTasks {
 public:
  static constexpr std::int32_t kNone = -1;

  explicit TableTasks(Communicator& processes) : grid(processes) {}
  ~TableTasks() { Announce(kNone); }
  TableTasks(const TableTasks&) = delete;
  TableTasks& operator=(const TableTasks&) = delete;

  void Announce(std::int32_t table) { grid.Broadcast(table, grid.Size() - 1); }

 private:
  Communicator& grid;
};

Status RunTableTasks(RequestContext& ccx, std::deque<LookupTable>& lookupTables) {
  for (;;) {
    const ClientLink::ClientWait clientWait(ccx.client);
    std::int32_t table;
    ccx.Grid().Broadcast(table, ccx.Grid().Size() - 1);
    if (table == TableTasks::kNone) return {};
    (void)lookupTables[static_cast<std::size_t>(table)].rows.Fetch({});  // the coordinator handles errors
  }
}

// Reads records from the client, and replies with a result for each.
class Stream {
 public:
  Stream(RequestContext& request, std::deque<LookupTable>& itsStates, Scorer& itsScorer, std::size_t bytes)
      : ccx(request),
        lookupTables(itsStates),
        scorer(itsScorer),
        recordLength(sizeof(RecordHead) + bytes),
        buffer(std::max(std::size_t{256} << 10, 2 * recordLength)) {}

  // The end of the connection is a normal end of the stream.
  Status Run() {
    TableTasks tableTasks(ccx.Grid());
    std::size_t used = 0, count;
    while (ccx.client.ReadSome(std::span(buffer).subspan(used), count).Ok()) {
      used += count;
      std::vector<std::byte*> records;
      std::size_t at = 0;
      bool isOver = false;
      for (; used - at >= sizeof(std::int32_t); at += recordLength) {
        std::int32_t hasRecord;
        std::memcpy(&hasRecord, &buffer[at], sizeof hasRecord);
        isOver = hasRecord == 0;
        if (isOver || used - at < recordLength) break;
        records.push_back(&buffer[at]);
      }
      RETURN_IF_FAILED(Fetch(tableTasks, records));
      RETURN_IF_FAILED(Supervise(ccx, [&] { return Score(records); }));
      if (isOver) break;
      std::copy(buffer.begin() + static_cast<std::ptrdiff_t>(at),
                buffer.begin() + static_cast<std::ptrdiff_t>(used), buffer.begin());
      used -= at;
    }
    return {};
  }

 private:
  // The key in the format of the table's rows. Valid until the next call.
  static std::string_view KeyOf(LookupTable& lookupTable, const std::byte* record) {
    const auto* const field =
        reinterpret_cast<const char*>(record) + sizeof(RecordHead) + lookupTable.field.offset;
    const auto length = static_cast<std::size_t>(lookupTable.field.length);
    if (lookupTable.wideKey.empty()) return {field, length};
    std::copy_n(field, length, lookupTable.wideKey.begin());
    return lookupTable.wideKey;
  }

  // Fetches the rows of all new keys.
  Status Fetch(TableTasks& tableTasks, const std::vector<std::byte*>& records) {
    for (std::size_t i = 0; i < lookupTables.size(); ++i) {
      std::unordered_set<std::string> missing;
      std::string keys;
      for (const std::byte* const record : records) {
        const std::string_view key = KeyOf(lookupTables[i], record);
        if (!lookupTables[i].rows.Knows(key) && missing.emplace(key).second) keys += key;
      }
      if (keys.empty()) continue;
      tableTasks.Announce(static_cast<std::int32_t>(i));
      RETURN_IF_FAILED(lookupTables[i].rows.Fetch(std::move(keys)));
    }
    return {};
  }

  Status Score(const std::vector<std::byte*>& records) {
    std::vector<std::byte> replyBytes(sizeof(ResultHead) + scorer.ResultLength());
    for (std::byte* const record : records) {
      std::vector<char*> areas{reinterpret_cast<char*>(record) + sizeof(RecordHead)};
      Status status;
      for (LookupTable& lookupTable : lookupTables) {
        char *row, *computed;
        KeepFirst(status, lookupTable.rows.Find(KeyOf(lookupTable, record), row, computed));
        areas.insert(areas.end(), {row, computed});
      }
      areas.push_back(reinterpret_cast<char*>(replyBytes.data()) + sizeof(ResultHead));
      KeepFirst(status, scorer.Score(areas));
      ResultHead head;
      std::memcpy(head.id, record + offsetof(RecordHead, id), sizeof head.id);
      head.status = static_cast<std::int32_t>(status.Code());
      std::memcpy(replyBytes.data(), &head, sizeof head);
      ccx.client.Write(replyBytes);
    }
    scorer.WriteLog();
    return {};
  }

  RequestContext& ccx;
  std::deque<LookupTable>& lookupTables;
  Scorer& scorer;
  const std::size_t recordLength;  // including its header
  std::vector<std::byte> buffer;
};

}  // namespace

Status StreamScore(RequestContext& ccx) {
  Parameters<StreamScoreQuery> query(ccx);
  RETURN_IF_FAILED(query.Read());
  ccx.client.BeginConversation();  // some clients don't wait for the description
  std::vector<Field> fields;
  std::size_t recordLength = 0;
  std::deque<LookupTable> lookupTables;
  Scorer scorer(ccx, fields, lookupTables);
  std::vector<const Transcoder*> encodings;  // before they were recoded
  for (VisibleTable& further : ccx.furtherTables) {
    encodings.push_back(further.table->encoding);
    RETURN_IF_FAILED(RecodeTable(ccx, *ccx.visible.table->encoding, further));
  }
  const Status ready = Agreed(ccx, [&] {
    RETURN_IF_FAILED(ReadFields(query, fields, recordLength));
    if (Flags2(ccx) & flag2::multiTable) {
      KeyFinder keys(ccx, fields);
      RETURN_IF_FAILED(keys.Find(ccx.visible, false, lookupTables));
      for (std::size_t i = 0; i < encodings.size(); ++i) {
        const VisibleTable& further = ccx.furtherTables[i];
        RETURN_IF_FAILED(keys.Find(further, encodings[i] != further.table->encoding, lookupTables));
      }
    }
    RETURN_IF_FAILED(scorer.Compile(query));
    for (std::size_t i = 0; i < lookupTables.size(); ++i) {
      RETURN_IF_FAILED(lookupTables[i].rows.Index(scorer.NeedsComputed(i)));
    }
    return Status();
  });
  RETURN_IF_FAILED(ready);

  SendRCAndMessages(ccx, {});
  scorer.WriteDescription(ccx.client);
  if (!ccx.instance.TalksToClients()) return RunTableTasks(ccx, lookupTables);
  const Status status = Attempt([&] { return Stream(ccx, lookupTables, scorer, recordLength).Run(); });
  if (status.Ok()) ccx.client.Write(std::int32_t{0});
  return status;
}

}  // namespace zolt
