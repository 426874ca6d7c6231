// Saves a table in the folder that the processes of a grid share.
#include <unistd.h>

#include <algorithm>

#include "actions/files/save_rows.h"
#include "actions/files/storage.h"
#include "actions/files/wire.h"
#include "request/body.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "request/saved_files.h"
#include "request/source_keys.h"
#include "runtime/process/users.h"
#include "tables/table.h"

namespace zolt {
namespace {

struct SaveQuery : QJPLIM_SAVE_PARMS {
  void Describe(ParameterList& list) {
    const auto boolText = [](bool is) { return std::string_view(is ? "true" : "false"); };
    list.Record<QJPLIM_SAVE_PARMS>(*this);
    list.Item("BlockSize=", blockSize);
    list.Item("FullPath=", boolText(fullPath));
    list.Item("HDFSPath=", path);
    list.Item("NumCopies=", copies);
    list.Item("Replace=", boolText(replace));
  }
};

Text InLowerCase(TextView text) {
  Text lower(text);
  for (QJChar& character : lower) character = LowerCase(character);
  return lower;
}

// The part after the last "." of the table's name.
Text FileNameOf(TextView table) { return InLowerCase(table.substr(table.rfind(U'.') + 1)); }

Status FindPath(const RequestContext& ccx, const QJPLIM_SAVE_PARMS& parameters, std::uint32_t requested,
                Text& path) {
  constexpr TextView kCsv = U".csv";
  if (parameters.pathLength < 0 || std::cmp_greater(parameters.pathLength, kLongestSavePath)) {
    return QJ_E_PATH_TOO_LONG;
  }
  path = FieldText(parameters.path);
  if (parameters.pathLength > 0) path = path.substr(0, static_cast<std::size_t>(parameters.pathLength));
  const bool isNamed = parameters.fullPath && !path.empty();
  if (path.empty()) path = U"/user/" + ccx.instance.transcoder.Decode(UserName(geteuid())) + U"/";
  if (!isNamed) {
    if (!path.ends_with(U'/')) path += U'/';
    path += FileNameOf(ccx.visible.table->wideName);
  }
  const bool needsEnding = requested & save::csv && !InLowerCase(path).ends_with(kCsv);
  if (needsEnding && (path.size() > kCsv.size() || requested & save::loadableCsv)) path += kCsv;
  return path.size() > kLongestSavePath ? QJ_E_PATH_TOO_LONG : Status();
}

// All stored columns are written, so the client needs permission for each.
Status CheckStoredColumns(RequestContext& ccx) {
  for (const qjVar& column : *ccx.visible.table->columns) {
    if (column.offset >= 0) RETURN_IF_FAILED(CheckVarWithSig(ccx, column));
  }
  return {};
}

// In Hadoop, owners and groups of files are unknown here.
Status ProtectInHadoop(RequestContext& ccx, SaveOptions& options) {
  const auto protect = [&]() -> Status {
    const SharedPublishedKeys& keys = KeysToRead(*ccx.visible.table);
    options.access = !keys || UsersWithKey(keys).AreAll() ? ccx.instance.options.access : 0700;
    const bool isAllowed =
        options.existing == Folder::Existing::Refuse || MayChange(ccx, KeysToFiles(*ccx.visible.table));
    return isAllowed ? Status()
                     : ccx.journal->Report(ZOLT_E_NOT_AUTHORIZED, {std::string_view(options.path)});
  };
  RETURN_IF_FAILED(AtGeneral(ccx, protect));
  ccx.Grid().Broadcast(options.access, ccx.Grid().Size() - 1);
  return {};
}

Status Save(RequestContext& ccx, QJPLIM_SAVE& saved) {
  Parameters<SaveQuery> parameters(ccx);
  RETURN_IF_FAILED(parameters.Read());
  std::optional<Folder> folder;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindFolder(ccx, folder); }));
  const std::uint32_t requested = ccx.body.tables ? ccx.body.tables->parameters.options : 0;
  const bool isCsv = requested & save::csv;
  SentKey sent;
  FileKey key;
  RETURN_IF_FAILED(isCsv ? sent.Refuse(ccx) : sent.Receive(ccx));
  if (!isCsv) RETURN_IF_FAILED(sent.ToWrite(ccx, folder.has_value(), key));
  Text path;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckStoredColumns(ccx); }));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindPath(ccx, parameters, requested, path); }));

  SaveOptions options{.path = ToUtf8(path),
                      .blockSize = std::max(parameters.blockSize, std::int64_t{0}),
                      .copies = parameters.copies,
                      .compress = (requested & save::compress) != 0,
                      .isLoadable = (requested & save::loadableCsv) != 0,
                      .existing = parameters.replace ? Folder::Existing::Replace : Folder::Existing::Refuse};
  if (!folder) RETURN_IF_FAILED(ProtectInHadoop(ccx, options));
  RETURN_IF_FAILED(isCsv ? SaveCsv(ccx, folder, options, saved.rows)
                         : SaveRows(ccx, folder, key, options, saved.rows));
  saved.blockSize = parameters.blockSize = options.blockSize;
  saved.pathLength = parameters.pathLength = FillField(saved.path, path);
  std::ranges::copy(saved.path, parameters.path);  // for the log
  return {};
}

}  // namespace

Status SaveTable(RequestContext& ccx) {
  QJPLIM_SAVE saved{};
  const bool isGrid = ccx.instance.role != Role::Soloist;
  const Status status = SendStatus(ccx, isGrid ? Save(ccx, saved) : ZOLT_E_NEEDS_GRID);
  ccx.client.Write(std::int32_t{status.Ok()});
  if (status.Ok()) ccx.client.Write(saved);
  return status;
}

}  // namespace zolt
