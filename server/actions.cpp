#include "server/actions.h"

#include <algorithm>
#include <vector>

#include "request/action_codes.h"
#include "request/wire.h"

namespace zolt {

#define FAMILY(name)                 \
  namespace name {                   \
  std::span<const Action> Actions(); \
  }
#include "server/families.def"  // the folders of actions/
#undef FAMILY

ActionFunction AskToSetParm, ServerInfo, ServerVersion, SetParm, Terminate;  // of administration.cpp
ActionFunction AddRankTempTable, AskIfReplica, PullTable, TableSize;         // of replicas/actions.cpp

namespace {

using enum Action::Admission;
using enum Action::Reply;

// For actions that consist of the access check only.
Status Nothing(RequestContext&) { return {}; }

constexpr Action kOfServer[] = {
    {.code = action::terminate,
     .name = "Terminate",
     .run = Terminate,
     .admission = Free,
     .use = TableUse::None,
     .reply = FromAll},
    {.code = action::serverInfo,
     .name = "ServerInfo",
     .run = ServerInfo,
     .admission = FreeWithoutBody,
     .use = TableUse::None},
    {.code = action::checkWritePerm,
     .name = "CheckWritePerm",
     .run = Nothing,
     .use = TableUse::Test,
     .needsRows = false},
    {.code = action::setParm,
     .name = "SetParm",
     .run = SetParm,
     .use = TableUse::None,
     .reply = FromAll,
     .ask = AskToSetParm},
    {.code = action::serverVersion, .name = "ServerVersion", .run = ServerVersion, .use = TableUse::None},
    {.code = action::addRankTempTable,
     .name = "AddRankTempTable",
     .run = AddRankTempTable,
     .admission = Prompt,
     .use = TableUse::None,
     .reply = FromAll,
     .ask = AskIfReplica},
    {.code = action::pullTable,
     .name = "PullTable",
     .run = PullTable,
     .admission = Free,
     .use = TableUse::Administer,
     .reply = FromAll},
    {.code = action::tableSize,
     .name = "TableSize",
     .run = TableSize,
     .admission = Free,
     .use = TableUse::None,
     .reply = FromAll},
    // Actions of older servers, whose names the log still knows.
    {.code = action::addQJZUDTable,
     .run = kUnknownAction.run,
     .use = TableUse::None,
     .reply = FromAll,
     .isSignedForAnyName = true},
    {.code = action::loadTable,
     .name = "LoadTable",
     .run = kUnknownAction.run,
     .use = TableUse::None,
     .reply = FromAll},
    {.code = action::addDimension,
     .name = "AddDimension",
     .run = kUnknownAction.run,
     .use = TableUse::None,
     .reply = FromAll},
    {.code = action::mdQuery,
     .name = "MDQuery",
     .run = kUnknownAction.run,
     .use = TableUse::None,
     .reply = FromAll},
    {.code = action::logistic,
     .name = "Logistic",
     .run = kUnknownAction.run,
     .use = TableUse::None,
     .reply = FromAll},
};

std::vector<Action> Collect() {
  std::vector<Action> all(std::begin(kOfServer), std::end(kOfServer));
  const auto add = [&all](std::span<const Action> some) { all.insert(all.end(), some.begin(), some.end()); };
#define FAMILY(name) add(name::Actions());
#include "server/families.def"
#undef FAMILY
  return all;
}

}  // namespace

std::span<const Action> Actions() {
  static const std::vector<Action> actions = Collect();
  return actions;
}

const Action& FindAction(const QJPLIM_ACTION& header) {
  const auto found = std::ranges::find(Actions(), header.action, &Action::code);
  if (found == Actions().end()) return kUnknownAction;
  return found->subAction == 0 || found->subAction == header.subAction ? *found : kUnanswered;
}

}  // namespace zolt
