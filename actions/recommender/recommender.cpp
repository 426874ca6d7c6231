// Keeps recommenders, lets them learn from ratings and asks them what users would like. The ratings and what
// is learned lie where the client is talked to; the others help to read tables and keep those that are made.
#include "actions/recommender/actions.h"
#include "actions/recommender/tables.h"
#include "engines/new_tables/group_table.h"
#include "groups/key_pairs.h"
#include "request/access.h"
#include "request/protection.h"
#include "request/reply.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "results/answer.h"
#include "results/send.h"
#include "runtime/process/clock.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

KeptRecommenders& Kept(RequestContext& ccx) { return ccx.instance.Kept<KeptRecommenders>(); }

// What the others needn't do. All processes get its outcome.
template <typename Step>
Status AtClient(RequestContext& ccx, Step step) {
  return Agreed(ccx, [&]() -> Status {
    if (!ccx.instance.TalksToClients()) return {};
    const ClientLink::Alone alone(ccx.client);
    return step();
  });
}

enum class Right { Use, Change };

// The client proves its right to a recommender. A grant is one for the name in the header.
Status Find(RequestContext& ccx, std::string_view name, Right right, bool isGranted,
            SharedRecommender& found) {
  const Status status = AtClient(ccx, [&]() -> Status {
    found = Kept(ccx).Find(name);
    if (!found) return ccx.journal->Report(ZOLT_E_RECOM_NOT_FOUND, {name});
    const Status proved =
        AskForKey(ccx, isGranted ? ProtectionEntry() : found->identity.Right(right == Right::Use ? 0 : 1));
    if (proved != ZOLT_E_NOT_AUTHORIZED) return proved;
    return isGranted ? Status() : ccx.journal->Report(proved, {TextView(found->identity.wideName)});
  });
  RETURN_IF_FAILED(status);
  ccx.client.Trust(TablesOf(ccx).Limit());
  ccx.client.Write(std::int32_t{0});
  return {};
}
Status Find(RequestContext& ccx, Right right, SharedRecommender& found) {
  return Find(ccx, ccx.header.TableName(), right, ccx.header.flags & flag::isSigned, found);
}

// Clients expect to be asked for their rights to the tables that a recommender has read. It needs none of
// them any more.
Status AskForNothing(RequestContext& ccx) {
  const Status status = AskForKey(ccx, {});
  if (status.Failed() && status != ZOLT_E_NOT_AUTHORIZED) return status;
  ccx.client.Write(std::int32_t{0});
  return {};
}

Status Send(RequestContext& ccx, Status status, std::span<const QJTable> tables, bool rowsSeparately = false,
            std::span<TemporaryTable> kept = {}) {
  return SendAnswer(ccx, status, kept, AfterFailure::Zero,
                    [&] { SendQJTabs(ccx, tables, {.withNames = true, .rowsSeparately = rowsSeparately}); });
}

Status Make(RequestContext& ccx, const CreationQuestion& question) {
  std::string name = question.name;
  SettleTableName(name, ccx.instance.transcoder.Id());
  if (name.empty()) return ccx.journal->Report(ZOLT_E_RECOM_NOT_FOUND, {std::string_view(name)});
  const auto refuse = [&] { return ccx.journal->Report(ZOLT_E_RECOM_EXISTS, {std::string_view(name)}); };
  if (Kept(ccx).Find(name)) return refuse();
  RETURN_IF_FAILED(
      ChallengeAtAll(ccx, ccx.instance.protection[InstanceState::kAddTables], ZOLT_E_PERMISSION_VALUE));
  const auto made = std::make_shared<KeptRecommender>();
  made->identity = NewTable(ccx.instance, name);
  made->label = question.label;
  const auto nameOr = [](TextView given, TextView usual) { return Text(given.empty() ? usual : given); };
  made->columns = {nameOr(FieldText(question.userColumnName), U"user"),
                   nameOr(FieldText(question.itemColumnName), U"item"),
                   nameOr(FieldText(question.ratingColumnName), U"rate")};
  made->where = ccx.work.where;
  made->Update([&](KeptRecommender::Content& content) { content.modified = made->identity.created; });
  RETURN_IF_FAILED(MakeKeys(ccx, made->identity));
  ccx.client.Write(std::int32_t{0});
  RETURN_IF_FAILED(HandOverKeys(ccx, made->identity));
  return Kept(ccx).Add(made) ? Status() : refuse();  // another client was faster
}

Status Create(RequestContext& ccx) {
  ccx.client.Write(std::int32_t{0});
  Parameters<CreationQuestion> question(ccx);
  RETURN_IF_FAILED(question.Read());
  return AtClient(ccx, [&] { return Make(ccx, question); });
}

// The table that the header names.
Status SeeRatings(RequestContext& ccx) {
  if (ccx.isHeard) RETURN_IF_FAILED(AtClient(ccx, [&] { return ProveRight(ccx, TableUse::Read); }));
  return CheckAccess(ccx, TableUse::Read, GivesTable::Never);
}

Status AddTable(RequestContext& ccx) {
  ccx.client.Write(std::int32_t{0});
  Parameters<CreationQuestion> question(ccx);
  RETURN_IF_FAILED(question.Read());
  RETURN_IF_FAILED(SeeRatings(ccx));
  std::string name = question.name;
  SettleTableName(name, ccx.instance.transcoder.Id());
  SharedRecommender recommender;
  RETURN_IF_FAILED(Find(ccx, name, Right::Use, false, recommender));
  if (question.itemColumnName[0] != 0 || question.userColumnName[0] != 0) return QJ_E_NOT_SUPPORTED;

  RatingColumns columns;
  Text where;
  if (recommender) {
    columns = recommender->columns;
    where = recommender->where;
  }
  for (Text* const text : {&columns.user, &columns.item, &columns.rating, &where}) {
    BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, *text);
  }
  Work work = ccx.work;
  if (!where.empty()) {
    if (!work.where.empty()) where = U"(" + where + U") AND (" + work.where + U")";
    RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseRows(ccx, work, where); }));
  }
  const auto ratings = std::make_shared<Ratings>();
  RETURN_IF_FAILED(ratings->Read(ccx, work, columns));
  if (recommender) {
    recommender->Update([&](KeptRecommender::Content& content) {
      content.ratings = ratings;
      content.modified = qjzdttme();
    });
  }
  return {};
}

Status Drop(RequestContext& ccx) {
  SharedRecommender old;
  RETURN_IF_FAILED(Find(ccx, Right::Change, old));
  if (old) Kept(ccx).Remove(old);
  return {};
}

Status Tell(RequestContext& ccx) {
  const std::string_view name = ccx.header.TableName();
  SharedRecommender recommender;
  if (!name.empty()) {
    RETURN_IF_FAILED(AtClient(ccx, [&]() -> Status {
      recommender = Kept(ccx).Find(name);
      if (!recommender) return ccx.journal->Report(ZOLT_E_RECOM_NOT_FOUND, {name});
      const Status status = AskForKey(ccx, {});
      return status == ZOLT_E_NOT_AUTHORIZED ? Status() : status;  // everybody may know
    }));
  }
  ccx.client.Write(std::int32_t{0});
  Parameters<RecommendQuestion> question(ccx);
  Status status = question.Read();
  std::vector<QJTable> tables;
  if (status.Ok()) {
    status = AtClient(ccx, [&] {
      if (!recommender) {
        const std::vector<SharedRecommender> all = Kept(ccx).All();
        if (!all.empty()) tables.push_back(RecommenderInfo(all));
      } else if (question.labels.empty()) {
        tables.push_back(RecommenderDetail(*recommender));
        tables.push_back(ModelList(*recommender));
      } else {
        const KeptRecommender::Content now = recommender->Now();
        for (const std::string& label : SplitTexts(question.labels)) {
          for (const SharedKeptMethod& each : now.methods) {
            if (each->label == label) tables.push_back(ModelDetail(*recommender, *each));
          }
        }
      }
      return Status();
    });
  }
  return Send(ccx, status, tables);
}

// One of a recommender's methods on its way from a question to the client.
class MethodRequest {
 public:
  MethodRequest(RequestContext& request, const RecommendQuestion& asked, const KeptRecommender& its)
      : ccx(request), question(asked), recommender(its), now(its.Now()) {}

  // Null where there is none yet.
  Status FindMethod(SharedKeptMethod& found) {
    if (question.methodKind == MethodKind::ByLabel && question.label.empty()) return ZOLT_E_INVALID_OPTION;
    if (question.methodKind < MethodKind::ByLabel || question.methodKind > MethodKind::Arm) {
      return ZOLT_E_INVALID_OPTION;
    }
    const std::string label = question.LabelOf(question.methodKind);
    const auto place = std::ranges::find(now.methods, label, &KeptMethod::label);
    if (place != now.methods.end()) found = *place;
    if (question.methodKind == MethodKind::ByLabel) return found ? Status() : NotFound(label);
    if (!found || found->kind == question.methodKind) return {};
    return ccx.journal->Report(ZOLT_E_RECOM_METHOD_KIND, {std::string_view(label), Name()});
  }
  Status NotFound(std::string_view label) const {
    return ccx.journal->Report(ZOLT_E_RECOM_METHOD_NOT_FOUND, {label, Name()});
  }
  bool IsCurrent(const SharedKeptMethod& method) const {
    return method && method->method->ratings == now.ratings;
  }
  Status CheckRatings() const {
    return now.ratings ? Status() : ccx.journal->Report(ZOLT_E_RECOM_NO_RATINGS, {Name()});
  }

  Status Build(SharedKeptMethod& built, std::vector<QJTable>& tables) {
    RETURN_IF_FAILED(CheckRatings());
    if (!ccx.work.where.empty()) return QJ_E_NOT_SUPPORTED;
    KeptMethod made{question.methodKind, question.LabelOf(question.methodKind), {}, {}};
    RatingRows rest;
    const HoldOutRules holdOut = question.HoldOut();
    if (holdOut.proportion != 0 && !std::isnan(holdOut.proportion) && now.ratings->users.Size() > 1) {
      made.heldOut.emplace().rules = holdOut;
      RETURN_IF_FAILED(made.heldOut->Draw(*now.ratings));
      RETURN_IF_FAILED(now.ratings->rows.Without(ccx.Workers(), made.heldOut->ratings, rest));
    }
    const RatingRows& known = made.heldOut ? rest : now.ratings->rows;
    RETURN_IF_FAILED(Learn(known, made.method, tables));
    if (made.heldOut) RETURN_IF_FAILED(made.heldOut->Judge(ccx.Workers(), *made.method, known));
    built = std::make_shared<KeptMethod>(std::move(made));
    return {};
  }

 private:
  TextView Name() const { return recommender.identity.wideName; }

  Status Learn(const RatingRows& known, SharedMethod& made, std::vector<QJTable>& tables) {
    WorkerPool& pool = ccx.Workers();
    switch (question.methodKind) {
      case MethodKind::Avg: return made = MeanMethod(now.ratings), Status();
      case MethodKind::SlopeOne: return BuildSlopeOne(pool, now.ratings, known, made);
      case MethodKind::Knn: {
        const NeighbourRules rules = question.Neighbours();
        if (rules.measure < rules.kCosine || rules.measure > rules.kAdjustedCosine || rules.most < 1) {
          return ZOLT_E_INVALID_ARGUMENT;
        }
        return BuildNeighbours(pool, now.ratings, known, rules, made);
      }
      case MethodKind::Svd: {
        const FactorRules rules = question.Factors();
        const bool isKnown = question.svdTechnique <= question.kSearch || rules.isAlternating;
        if (!isKnown || rules.loss > rules.kDivergence) return ZOLT_E_INVALID_ARGUMENT;
        FactorHistory history;
        RETURN_IF_FAILED(BuildFactors(pool, now.ratings, known, rules, history, made));
        if (question.Has(question.kDetails)) tables = FitTables(recommender, history, rules);
        return {};
      }
      default: return QJ_E_NOT_SUPPORTED;
    }
  }

  RequestContext& ccx;
  const RecommendQuestion& question;
  const KeptRecommender& recommender;
  const KeptRecommender::Content now;
};

void Keep(KeptRecommender& recommender, const SharedKeptMethod& built) {
  if (built->kind == MethodKind::Avg) return;  // nothing but the ratings
  recommender.Update([&](KeptRecommender::Content& content) {
    std::erase_if(content.methods, [&](const SharedKeptMethod& old) { return old->label == built->label; });
    content.methods.push_back(built);
    content.modified = qjzdttme();
  });
}

Status BuildMethod(RequestContext& ccx, const RecommendQuestion& question, KeptRecommender& recommender,
                   std::vector<QJTable>& tables) {
  MethodRequest request(ccx, question, recommender);
  if (question.methodKind == MethodKind::ByLabel) return {};  // nothing is asked for
  SharedKeptMethod method;
  RETURN_IF_FAILED(request.FindMethod(method));
  const bool isBuilt = request.IsCurrent(method) && !question.Has(question.kAnew);
  if (isBuilt && method->kind != MethodKind::Svd) return {};
  RETURN_IF_FAILED(AskForNothing(ccx));
  if (isBuilt) return {};
  RETURN_IF_FAILED(request.Build(method, tables));
  Keep(recommender, method);
  return {};
}

Status Build(RequestContext& ccx, bool sendsTables) {
  SharedRecommender recommender;
  RETURN_IF_FAILED(Find(ccx, Right::Use, recommender));
  Parameters<RecommendQuestion> question(ccx);
  Status status = question.Read();
  if (status.Failed()) return Send(ccx, status, {});
  std::vector<QJTable> tables;
  status = AtClient(ccx, [&] { return BuildMethod(ccx, question, *recommender, tables); });
  return sendsTables ? Send(ccx, status, tables) : status;
}

Status DropMethod(RequestContext& ccx) {
  SharedRecommender recommender;
  RETURN_IF_FAILED(Find(ccx, Right::Change, recommender));
  Parameters<RecommendQuestion> question(ccx);
  Status status = question.Read();
  if (status.Ok()) {
    status = AtClient(ccx, [&]() -> Status {
      MethodRequest request(ccx, question, *recommender);
      SharedKeptMethod old;
      RETURN_IF_FAILED(request.FindMethod(old));
      if (!old) return request.NotFound(question.LabelOf(question.methodKind));
      return recommender->Update([&](KeptRecommender::Content& content) {
        std::erase(content.methods, old);
        content.modified = qjzdttme();
        return Status();
      });
    });
  }
  return Send(ccx, status, {});
}

// All users of a table, by their names.
Status ReadUsers(RequestContext& ccx, std::string_view table, const SharedRecommender& recommender,
                 std::vector<std::string>& users) {
  std::string name(table);
  SettleTableName(name, ccx.instance.transcoder.Id());
  Work work;
  RETURN_IF_FAILED(BindNamedTable(ccx, name, work));
  ccx.client.Write(std::int32_t{0});
  Text column = recommender ? recommender->columns.user : Text();
  BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, column);
  GroupBy keys;
  const Status status = Agreed(ccx, [&]() -> Status {
    const qjVar* user;
    RETURN_IF_FAILED(FindColumn(ccx, work, column, user));
    return keys.AddTexts(ccx, work, FormatColumns({user}, {}, true).front());
  });
  RETURN_IF_FAILED(status);
  KeyPairs<NoValue> pairs(ccx.Workers());
  const PairColumns places{.row = keys.keys[0], .column = keys.keys[0], .shareKeys = true};
  RETURN_IF_FAILED(pairs.Read(ccx, work, places, GroupsAt::General));
  return AtClient(ccx, [&] {
    const TextKeys& all = pairs.rows->All();
    for (std::uint32_t i = 0; i < all.Size(); ++i) users.emplace_back(all[i].text);
    return Status();
  });
}

// One after the other, each behind its length, until one has none.
Status HearUsers(RequestContext& ccx, std::size_t longest, std::vector<std::string>& users) {
  for (;;) {
    std::int32_t length;
    RETURN_IF_FAILED(ccx.client.Read(length));
    if (length == 0) return {};
    if (length < 0 || std::cmp_greater(length, longest)) return ZOLT_E_CLIENT_IO;
    AskForRoom(users, users.size() + 1);
    RETURN_IF_FAILED(ccx.client.Read(users.emplace_back(), length));
  }
}

struct Recommendations {
  SharedKeptMethod method;
  std::vector<std::string> users;
  std::vector<std::vector<BestItems::Entry>> items;  // for each

  const Ratings& Of() const { return *method->method->ratings; }
  // Calls add(user, item, rank, rating).
  template <typename Add>
  void ForEach(Add add) const {
    for (std::size_t user = 0; user < users.size(); ++user) {
      double rank = 0;
      for (const auto& [item, rating] : items[user]) add(users[user], Of().items[item].text, ++rank, rating);
    }
  }
};

Status FindItems(RequestContext& ccx, const RecommendQuestion& question, Recommendations& found) {
  if (question.nRecommend < 0) return ZOLT_E_INVALID_OPTION;
  const std::size_t most = question.nRecommend == 0 ? 10 : static_cast<std::size_t>(question.nRecommend);
  std::vector<std::uint32_t> numbers;
  for (const std::string& user : found.users) numbers.push_back(found.Of().FindUser(user));
  return Recommend(ccx.Workers(), *found.method->method, numbers, most, found.items);
}

QJTable RecommendationTable(const KeptRecommender& recommender, const Recommendations& found) {
  QJTable table(U"Recommendation", *found.Of().encoding);
  table.AddColumns({{U"Recommender", CellType::Character},
                    {U"User", CellType::Character},
                    {U"Item", CellType::Character},
                    {U"Rank"},
                    {U"Rating"}});
  found.ForEach([&](std::string_view user, std::string_view item, double rank, double rating) {
    table.AddRow(TextView(recommender.identity.wideName), user, item, rank, rating);
  });
  return table;
}

// The same as a table of the server, with a partition for each user. Collective.
Status KeepRecommendations(RequestContext& ccx, const SharedRecommender& recommender,
                           const Recommendations& found, TemporaryTable& made) {
  std::array<std::int64_t, 3> widths{};
  if (recommender) {
    widths = {std::ssize(recommender->identity.name), static_cast<std::int64_t>(found.Of().userWidth),
              static_cast<std::int64_t>(found.Of().itemWidth)};
  }
  ccx.Grid().Broadcast(widths, ccx.Grid().Size() - 1);
  RowLayout layout;
  layout.AddChrVar(U"Recommender", widths[0]);
  layout.AddChrVar(U"User", widths[1]);
  layout.AddChrVar(U"Item", widths[2]);
  layout.AddNumVar(U"Rank");
  layout.AddNumVar(U"Rating");
  const auto deal = [&](RowDealer& dealer) {
    constexpr std::size_t kAtOnce = 4096;  // rows
    RowWriter writer(layout);
    std::size_t count = 0;
    Status status;
    found.ForEach([&](std::string_view user, std::string_view item, double rank, double rating) {
      writer.Add(recommender->identity.name).Add(user).Add(item).Add(rank).Add(rating);
      if (++count % kAtOnce == 0 && status.Ok()) status = dealer.Add(writer.Take());
    });
    RETURN_IF_FAILED(status);
    const std::vector<std::byte> rest = writer.Take();
    return rest.empty() ? Status() : dealer.Add(rest);
  };
  return MakeDealtTable(ccx, layout, Text(U"User") + U'\0', deal, made);
}

Status FindRecommendations(RequestContext& ccx, const RecommendQuestion& question,
                           const SharedRecommender& recommender, Recommendations& found) {
  const Status status = AtClient(ccx, [&]() -> Status {
    MethodRequest request(ccx, question, *recommender);
    RETURN_IF_FAILED(request.CheckRatings());
    if (!ccx.work.where.empty()) return QJ_E_NOT_SUPPORTED;
    RETURN_IF_FAILED(request.FindMethod(found.method));
    if (found.method) return {};
    std::vector<QJTable> tables;
    RETURN_IF_FAILED(request.Build(found.method, tables));
    Keep(*recommender, found.method);
    return {};
  });
  RETURN_IF_FAILED(status);
  const std::string_view table = FieldText(question.userTableName);
  if (!table.empty()) RETURN_IF_FAILED(ReadUsers(ccx, table, recommender, found.users));
  return AtClient(ccx, [&]() -> Status {
    RETURN_IF_FAILED(AskForNothing(ccx));
    if (table.empty()) {
      if (question.users.empty()) {
        RETURN_IF_FAILED(HearUsers(ccx, found.Of().userWidth, found.users));
      } else {
        found.users = SplitTexts(question.users);
      }
    }
    return FindItems(ccx, question, found);
  });
}

Status RecommendItems(RequestContext& ccx) {
  SharedRecommender recommender;
  RETURN_IF_FAILED(Find(ccx, Right::Use, recommender));
  Parameters<RecommendQuestion> question(ccx);
  Status status = question.Read();
  Recommendations found;
  std::vector<TemporaryTable> kept;
  std::vector<QJTable> tables;
  if (status.Ok()) status = FindRecommendations(ccx, question, recommender, found);
  const bool isKept = ccx.header.flags2 & flag2::resultAsTable;
  if (status.Ok() && isKept) status = KeepRecommendations(ccx, recommender, found, kept.emplace_back());
  if (status.Ok()) {
    status = AtClient(ccx, [&] {
      tables.push_back(isKept ? RecommendationDetail(*recommender, kept[0].table->name)
                              : RecommendationTable(*recommender, found));
      return Status();
    });
  }
  return Send(ccx, status, tables, question.Has(question.kRowsSeparately), kept);
}

}  // namespace

Status Recommender(RequestContext& ccx) {
  switch (ccx.header.subAction) {
    case recommender::tell: return Tell(ccx);
    case recommender::create: return Create(ccx);
    case recommender::addTable: return AddTable(ccx);
    case recommender::build: return Build(ccx, true);
    case recommender::buildAgain: return Build(ccx, false);
    case recommender::dropMethod: return DropMethod(ccx);
    case recommender::drop: return Drop(ccx);
    case recommender::recommend: return RecommendItems(ccx);
    default: return QJ_E_NOT_SUPPORTED;
  }
}

}  // namespace zolt
