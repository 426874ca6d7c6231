#include "actions/models/stored_results.h"

#include <cstring>
#include <optional>
#include <unordered_map>

#include "engines/models/stored_model.h"
#include "engines/new_tables/group_table.h"
#include "numeric/random/hash.h"
#include "results/stacked_tables.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

// Repeats the tables of the request for each group.
template <typename Visit>
void ForEachTable(const ModelTables& tables, std::size_t models, std::uint32_t selected, Visit visit) {
  std::vector<QJTable> ofRequest;
  for (const std::uint32_t kind : model_table::kOfRequest) {
    std::optional<QJTable> table = selected & kind ? tables.Make(kind) : std::nullopt;
    if (table) ofRequest.push_back(std::move(*table));
  }
  for (std::uint32_t group = 0; group < models; ++group) {
    for (const QJTable& table : ofRequest) visit(group, table);
    for (const std::uint32_t kind : model_table::kOfGroup) {
      const std::optional<QJTable> table = selected & kind ? tables.Make(kind, group) : std::nullopt;
      if (table) visit(group, *table);
    }
  }
}

// The identifier of a stored model in its table.
std::string HandleOf(const std::vector<std::byte>& model) {
  std::vector<std::uint64_t> words(model.size() / sizeof(std::uint64_t) + 1);
  std::memcpy(words.data(), model.data(), model.size());
  char handle[19];
  const auto count = static_cast<std::int32_t>(words.size());
  std::snprintf(handle, sizeof handle, "0x%016llX",
                static_cast<unsigned long long>(zmurmur64(words.data(), count, model.size())));
  return handle;
}

}  // namespace

Status StoreResults(RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                    const FittedModels& fitted, const ModelReport& report, TemporaryTable& newTable) {
  GroupTable table(design.groups, fitted.groups);
  std::optional<StackedTables> stack(*ccx.visible.table);
  std::optional<ModelTables> tables;
  const std::size_t models = fitted.models.size();
  const bool areDistributed = fitted.distributedCount > 0;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!areDistributed && !ccx.instance.TalksToClients()) return Status();
    tables.emplace(ccx, design, fitted, report);
    ForEachTable(*tables, models, query.selectTables,
                 [&](std::uint32_t, const QJTable& each) { stack->Measure(each); });
    return Status();
  }));
  if (areDistributed) {
    RETURN_IF_FAILED(MergeObjects(ccx.Grid(), *stack));
    if (!ccx.instance.TalksToClients()) stack.emplace(*ccx.visible.table);
    RETURN_IF_FAILED(BroadcastObject(ccx.Grid(), *stack));
  }
  stack->AddColumns(table.layout);
  const auto write = [&](RowsByGroup& rows) {
    ForEachTable(*tables, models, query.selectTables, [&](std::uint32_t group, const QJTable& each) {
      if (each.Rows() > 0) stack->Write(each, rows.Add(group, each.Rows()), table.layout.RowLength());
    });
  };
  return areDistributed ? table.MakeByOwners(ccx, write, newTable) : table.Make(ccx, write, newTable);
}

Status StoreModels(RequestContext& ccx, const FitQuery& query, const ModelDesign& design,
                   const FittedModels& fitted, TemporaryTable& newTable) {
  const TextView requestedName(query.modelName, static_cast<std::size_t>(query.modelNameLength));
  const std::string name =
      ccx.visible.table->encoding->Encode(requestedName.empty() ? U"Model" : requestedName);
  GroupTable table(design.groups, fitted.groups);
  const auto nameAt = table.layout.AddChrVar(U"_BlobName_", std::ssize(name)).offset;
  const auto sizeAt = table.layout.AddNumVar(U"_BlobSize_").offset;
  const auto handleAt = table.layout.AddChrVar(U"_Blob_", 18).offset;

  std::unordered_map<std::string, std::vector<std::byte>> models;
  const auto write = [&](RowsByGroup& rows) {
    const StoredModels store(design, fitted, query.testColumnLimit);
    for (std::uint32_t group = 0; group < fitted.models.size(); ++group) {
      std::vector<std::byte> model = store.Write(group);
      const auto size = static_cast<double>(model.size());
      const std::string handle = HandleOf(model);
      std::byte* const row = rows.Add(group, 1);
      std::memcpy(row + nameAt, name.data(), name.size());
      std::memcpy(row + sizeAt, &size, sizeof size);
      std::memcpy(row + handleAt, handle.data(), handle.size());
      models.try_emplace(handle, std::move(model));
    }
  };
  RETURN_IF_FAILED(table.Make(ccx, write, newTable));
  newTable.table->attachments = std::make_shared<const decltype(models)>(std::move(models));
  return {};
}

}  // namespace zolt
