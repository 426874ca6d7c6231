/*
 * All requests about recommenders start with the same header, which differs in its operation, its
 * name and its condition. The functions then alternate writes with status checks and
 * authentications in a fixed order for each operation. A recommender is created first, then given
 * tables, then methods, and finally asked for recommendations. Replies with results are lists of
 * tables, read by one shared function.
 */
#include "client/recommender.h"

#include <algorithm>

#include "client/column_field.h"
#include "client/results.h"
#include "client/tables.h"
#include "host/api/messages.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Sends the header and the condition, but reads no answer. Callers must therefore continue with
// Expect or Authenticate, whichever the operation begins with. The length in the header has to
// match the text that follows it.
Connection Open(const ServerAddress& server, std::string_view name, std::int32_t operation,
                const Text& where = {}, std::uint32_t flags2 = 0) {
  Connection connection(server);
  QJPLIM_ACTION header = MakeHeader(action::recommender, name);
  header.subAction = operation;
  header.flags2 |= flags2;
  header.whereLength = static_cast<std::int32_t>(where.size());
  connection.Write(header);
  connection.WriteText(where);
  return connection;
}

std::vector<QJTable> ReadReply(Connection& connection) {
  connection.Expect();
  return ReadTables(connection, connection.Read<std::int32_t>());
}

// The table whose encoding user and item names have: the first one of the recommender.
std::string FirstTable(const ServerAddress& server, std::string_view name) {
  // This asks for the description over a connection of its own, so it can't be used in the middle
  // of another request.
  const std::vector<QJTable> descriptions = AskRecommender(server, name);
  CheckShape(descriptions.at(0), {"ttt"});
  const std::span<const QJTabColumn> columns = descriptions[0].Columns();
  for (std::size_t row = 0; row < descriptions[0].Rows(); ++row) {
    // Rows are recognized by the text of their label, which is compared with the message texts of
    // this program. The first row with one of the three labels wins; if there is none, the result
    // is an empty name.
    for (const Status label : {ZOLT_T_RECOMINFO_8C5, ZOLT_T_RECOMINFO_8C6, ZOLT_T_RECOMINFO_8C8}) {
      if (columns[1].TextAt(row) == GetMessageText(label)) return std::string(columns[2].TextAt(row));
    }
  }
  return {};
}

// The record is zeroed first, so column names that a caller doesn't fill remain empty. That
// matters when adding tables, where a non-empty field has a meaning.
RecommenderCreate Named(std::string_view name) {
  RecommenderCreate record{};
  record.recNameLength = FillField(record.recName, name);
  return record;
}

}  // namespace

RecommendParms UsualRecommendParms(MethodKind kind) {
  RecommendParms parameters{};
  parameters.methodKind = kind;
  // These thresholds and proportions start as missing because the zeros of the initialization
  // would be valid values. The remaining parameters stay zero.
  for (double* const each : {&parameters.simThreshold, &parameters.factorBound, &parameters.confidenceWeight,
                             &parameters.holdProportion, &parameters.likeThreshold}) {
    *each = kMissing;
  }
  return parameters;
}

RecommenderRules UsualRecommenderRules() {
  RecommenderRules rules{};
  rules.minConfidence = rules.minSupport = kMissing;
  return rules;
}

void MakeRecommender(const ServerAddress& server, std::string_view name, const RecommenderColumns& columns) {
  // The recommender doesn't exist yet, so the header has no name; the new name is in the record.
  Connection connection = Open(server, {}, recommender::create, columns.where);
  connection.Expect();
  RecommenderCreate record = Named(name);
  FillColumn(record.userColumnName, columns.user);
  FillColumn(record.itemColumnName, columns.item);
  FillColumn(record.ratingColumnName, columns.rating);
  connection.Write(record);
  connection.Authenticate();
  // The code is sent back even if receiving the keys failed, so that the server can end the
  // request. The last Expect then reads the outcome.
  connection.Write(ReceiveKeys(connection).Code());
  connection.Expect();
}

void AddToRecommender(const ServerAddress& server, std::string_view name, RecommenderSource content,
                      const Selection& table) {
  // Here the header names the table to add and the record names the recommender. Two objects are
  // involved, and two authentications follow the record.
  Connection connection = Open(server, table.table, recommender::addTable, table.where);
  connection.Expect();
  RecommenderCreate record = Named(name);
  // The name is ignored; a non-empty field indicates the contents.
  if (content == RecommenderSource::Items) FillColumn(record.itemColumnName, U"item");
  if (content == RecommenderSource::Users) FillColumn(record.userColumnName, U"user");
  connection.Write(record);
  connection.Authenticate();
  connection.Authenticate();
  connection.Expect();
}

// Tables that were loaded again require new authentication. The reply starts with the number of result
// tables, 0, in the position of a name length.
void RebuildRecommender(const ServerAddress& server, std::string_view name) {
  Connection connection = Open(server, name, recommender::createAgain);
  connection.Authenticate();
  connection.Write(RecommendParms{});
  // Each round brings a status and the length of a table name. A positive length is followed by
  // the name, and the key of that table is sent in reply; then the server continues with the next
  // one. A failure at any table ends the loop with an error from Expect.
  for (;;) {
    connection.Expect();
    const auto length = connection.Read<std::int32_t>();
    if (length == 0) break;
    connection.SendKey(connection.Read<Text>(length));
  }
  (void)connection.Read<std::int32_t>();  // the original options
  // After the tables, the keys of the recommender itself are received and confirmed, as when it is
  // created.
  connection.Write(ReceiveKeys(connection).Code());
  connection.Expect();
}

void DropRecommender(const ServerAddress& server, std::string_view name) {
  Connection connection = Open(server, name, recommender::drop);
  connection.Authenticate();
  connection.Expect();
}

std::vector<QJTable> AskRecommender(const ServerAddress& server, std::string_view name,
                                    const std::vector<std::string>& labels) {
  Connection connection = Open(server, name, recommender::tell);
  // A list of all recommenders concerns no single one that could require a key, so just a status
  // is read. With a name, authentication takes its place.
  name.empty() ? connection.Expect() : connection.Authenticate();
  const std::string joinedLabels = JoinTexts(labels);
  RecommendParms parameters{};
  // The number of labels and their total length precede the text. Without labels both are 0 and
  // nothing follows the record.
  parameters.memberLabelCount = static_cast<std::int32_t>(labels.size());
  parameters.memberLabelsLength = static_cast<std::int32_t>(joinedLabels.size());
  connection.Write(parameters);
  connection.Write(std::as_bytes(std::span(joinedLabels)));
  return ReadReply(connection);
}

// Method knn can't continue training.
std::vector<QJTable> BuildMethod(const ServerAddress& server, std::string_view name,
                                 const RecommendParms& parameters, const Text& where,
                                 const MethodOptions& options) {
  Connection connection = Open(server, name, recommender::build, where);
  connection.Authenticate();
  const std::string members = JoinTexts(options.members);
  // The caller's parameters are copied, because the flags and the member lengths are set here;
  // values that the caller gave for those lengths are overwritten.
  RecommendParms record = parameters;
  if (record.methodKind == MethodKind::Knn) record.recomFlags &= ~record.kGoOn;
  record.memberLabelCount = static_cast<std::int32_t>(options.members.size());
  record.memberLabelsLength = static_cast<std::int32_t>(members.size());
  connection.Write(record);
  connection.Write(std::as_bytes(std::span(members)));
  // These records are sent only for the methods that read them. For other methods they would be
  // taken for the next part of the conversation.
  if (record.methodKind == MethodKind::Cluster) WriteClusterRequest(connection, options.clusters);
  if (record.methodKind == MethodKind::Arm) connection.Write(options.rules);
  // A second authentication follows once the server has the full request, and precedes the result
  // tables.
  connection.Authenticate();
  return ReadReply(connection);
}

QJTable AskRecommendations(const ServerAddress& server, std::string_view name, RecommendParms parameters,
                           const RecommendationRequest& request) {
  // The lookup costs an extra request and is needed just for names with characters outside ASCII,
  // whose bytes depend on the encoding. It is also skipped if there are no users, since all_of is
  // true for an empty list.
  const std::string table = std::ranges::all_of(request.users, IsAscii) ? "" : FirstTable(server, name);
  Connection connection =
      Open(server, name, recommender::recommend, request.where, request.asTable ? flag2::resultAsTable : 0);
  // The table has to be set before FromUtf8 is called, as it determines the encoding of the users.
  connection.SetTable(table);
  connection.AddRead({&request.userTable, 1});
  connection.Authenticate();
  // With `oneByOne` this is empty, so `userListLength` is 0 while `nUsers` still gives their
  // number.
  const std::string users = request.oneByOne ? "" : connection.FromUtf8(request.users);
  parameters.userListLength = static_cast<std::int32_t>(users.size());
  parameters.nUsers = static_cast<std::int32_t>(request.users.size());
  FillField(parameters.userTableName, request.userTable);
  connection.Write(parameters);
  connection.Write(std::as_bytes(std::span(users)));
  // A table of users is another object that is read, with an authentication of its own before the
  // final one.
  if (!request.userTable.empty()) connection.Authenticate();
  connection.Authenticate();
  // Users that weren't in the request follow here, each as a length and its bytes. For the user
  // "17" this writes 2 and two bytes, and then 0 to end the list. The 0 is written even if there
  // are no users, because the server reads until it arrives.
  if (users.empty() && request.userTable.empty()) {
    for (const std::string& each : request.users) {
      const std::string user = connection.FromUtf8(each);
      connection.Write(static_cast<std::int32_t>(user.size()));
      connection.Write(std::as_bytes(std::span(user)));
    }
    connection.Write(std::int32_t{0});
  }
  return std::move(ReadReply(connection).at(0));
}

}  // namespace zolt
