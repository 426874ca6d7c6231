// Signed requests. Whoever has the server's signing key can grant others the use of a table: an action, the
// rows that pass a filter, some of the columns. The grant travels with the request as a token that nobody
// else can make.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "host/api/export.h"
#include "request/request.h"

namespace zolt {

struct GrantTerms {
  std::int32_t action = 0;
  std::string_view tableName{};  // in UTF-8; empty: any table
  TextView rowFilter{};
  TextView columns{};  // names, each ended by a NUL; empty: all
  TextView comment{};  // for the issuer's own use
};

std::string MakeToken(std::uint64_t signingKey, const GrantTerms& terms);

// Gives the terms of the request's token for an action on a table. ZOLT_E_AUTH_FAILED for any token that
// wasn't made with the server's key or not for this.
Status VerifySignature(RequestContext& ccx, std::string_view token, std::int32_t action,
                       std::string_view tableName, std::shared_ptr<const Grant>& grant);

// Tells the other processes of the request what the one with the client has verified.
void ShareGrant(RequestContext& ccx, std::shared_ptr<const Grant>& grant);

}  // namespace zolt

// MakeToken for other modules: `key` has 8 bytes, the token comes from the pool. Returns its length, or 0
// without memory for it.
ZOLT_EXPORT std::int32_t signAction(zolt::QJPool* pool, const void* key, std::int32_t action,
                                    std::int32_t nameLength, std::int32_t rowFilterLength,
                                    std::int32_t columnsLength, std::int32_t commentLength,
                                    const char* tableName, const zolt::QJChar* rowFilter,
                                    const zolt::QJChar* columns, const zolt::QJChar* comment,
                                    unsigned char** token);
