// Columns as modules see and declare them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "host/api/status.h"
#include "modules/zolt_module.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// In memory every value takes whole words.
constexpr std::int64_t InWords(std::int64_t bytes) { return (bytes + 7) / 8 * 8; }

// Shows the texts of the column, which must outlive it.
ExtColumn ShowColumn(const qjVar& column);

// Fails with ZOLT_E_EXTACTION_OUTPUT, like the next one.
Status FindDeclared(const ExtCtx& ctx, std::span<const ExtColumn>& declared);
// A table that a module declares: its columns with their places in a row, if they can be.
Status ReadColumns(std::span<const ExtColumn> declared, std::int32_t recordLength, qjVarList& columns);

// Names and formats of columns on their way to another process, where the columns follow or come before them.
Text JoinTexts(std::span<const ExtColumn> columns);
// Lets the columns show these texts, which must be as long as the columns say.
Status ShowTexts(std::span<ExtColumn> columns, TextView texts);

}  // namespace zolt
