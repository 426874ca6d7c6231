// Conversion between table columns and the column records of modules.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "host/api/status.h"
#include "modules/zolt_module.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// Every value takes whole 8-byte words in memory.
constexpr std::int64_t InWords(std::int64_t bytes) { return (bytes + 7) / 8 * 8; }

// The result refers to the texts of `column`, which must outlive it.
ExtColumn ToExtColumn(const qjVar& column);

// Returns the columns that a module has declared for its output. Fails with ZOLT_E_EXTACTION_OUTPUT if they
// are invalid, like the next function.
Status ReadDeclaredColumns(const ExtCtx& ctx, std::span<const ExtColumn>& declared);
// Reads the columns of the output table that a module declares, with their offsets in a row.
Status ReadColumns(std::span<const ExtColumn> declared, std::int32_t recordLength, qjVarList& columns);

// Concatenates names and formats of columns to send them to another process; the columns are sent separately.
Text JoinTexts(std::span<const ExtColumn> columns);
// Makes the columns refer to these texts. Fails unless the lengths in the columns match.
Status AssignTexts(std::span<ExtColumn> columns, TextView texts);

}  // namespace zolt
