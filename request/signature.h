// Signed requests. The owner of the server's signing key can grant other users the use of a table: an action,
// the rows that pass a filter, and some of the columns. The grant is sent with the request as a token that
// can't be forged without the key.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "host/api/export.h"
#include "request/request.h"

namespace zolt {

// What a token permits.
struct GrantTerms {
  std::int32_t action = 0;
  std::string_view tableName{};  // in UTF-8; empty: any table
  TextView rowFilter{};
  TextView columns{};  // names, each terminated by NUL; empty: all
  TextView comment{};  // for the issuer; the server ignores it
};

// Creates a token that is signed with this key.
std::string MakeToken(std::uint64_t signingKey, const GrantTerms& terms);

// Returns the grant in a token if it permits an action on a table. Fails with ZOLT_E_AUTH_FAILED for tokens
// that weren't made with the server's key or are for something else.
Status VerifySignature(RequestContext& ccx, std::string_view token, std::int32_t action,
                       std::string_view tableName, std::shared_ptr<const Grant>& grant);

// Sends the verified grant from the process with the client to the other processes of the request.
void ShareGrant(RequestContext& ccx, std::shared_ptr<const Grant>& grant);

}  // namespace zolt

// MakeToken for other modules: `key` has 8 bytes, the token is allocated in the pool. Returns its length, or
// 0 if there is no memory.
ZOLT_EXPORT std::int32_t signAction(zolt::QJPool* pool, const void* key, std::int32_t action,
                                    std::int32_t nameLength, std::int32_t rowFilterLength,
                                    std::int32_t columnsLength, std::int32_t commentLength,
                                    const char* tableName, const zolt::QJChar* rowFilter,
                                    const zolt::QJChar* columns, const zolt::QJChar* comment,
                                    unsigned char** token);
