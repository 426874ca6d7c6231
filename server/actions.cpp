#include "server/actions.h"

#include <algorithm>
#include <vector>

#include "request/action_codes.h"
#include "server/administration.h"
#include "server/children/actions.h"

namespace zolt {

#define FAMILY(name)                 \
  namespace name {                   \
  std::span<const Action> Actions(); \
  }
#include "server/families.def"  // the folders of actions/
#undef FAMILY

namespace {

using enum Action::Admission;
using enum Action::Reply;

// For actions that end with the access check.
Status Nothing(RequestContext&) { return {}; }

Status Unknown(RequestContext&) { return ZOLT_E_ACTION_NOT_APPLICABLE; }

constexpr Action kOfServer[] = {
    {action::terminate, "Terminate", Free, Terminate},
    {action::serverInfo, "ServerInfo", FreeWithoutBody, ServerInfo, TableUse::None, FromGeneral},
    {action::checkWritePerm, "CheckWritePerm", Counted, Nothing, TableUse::Test, FromGeneral},
    {action::setParm, "SetParm", Counted, SetParm, TableUse::None, FromAll, GivesTable::Never, AskToSetParm},
    {action::serverVersion, "ServerVersion", Counted, ServerVersion, TableUse::None, FromGeneral},
    {action::addRankTempTable, "AddRankTempTable", Prompt, AddRankTempTable, TableUse::None, FromAll,
     GivesTable::Never, AskIfChild},
    {action::pullTable, "PullTable", Free, PullTable, TableUse::Read},
    {action::tableSize, "TableSize", Free, TableSize},
    // Of older servers. The log still knows their names.
    {action::loadTable, "LoadTable", Counted, Unknown},
    {action::addDimension, "AddDimension", Counted, Unknown},
    {action::mdQuery, "MDQuery", Counted, Unknown},
    {action::logistic, "Logistic", Counted, Unknown},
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

const Action& FindAction(std::int32_t code) {
  static constexpr Action kUnknown{0, "", Counted, Unknown};
  const auto found = std::ranges::find(Actions(), code, &Action::code);
  return found == Actions().end() ? kUnknown : *found;
}

}  // namespace zolt
