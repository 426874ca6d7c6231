// Encryption of blocks: AES-256 in CBC mode, without padding. The cipher's key and start vector are made from
// a secret of any length and a salt, so that blocks with the same secret look nothing alike.
#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <vector>

#include "host/api/status.h"

struct evp_pkey_st;

namespace zolt {

inline constexpr std::size_t kCipherUnit = 16;  // data come in multiples of so many bytes
using Salt = std::array<std::byte, 16>;

// Bytes that are overwritten when nobody needs them any more.
class Secret {
 public:
  Secret() = default;
  explicit Secret(std::span<const std::byte> its) : bytes(its.begin(), its.end()) {}
  Secret(Secret&&) = default;
  Secret& operator=(Secret&& other) noexcept {
    bytes.swap(other.bytes);
    return *this;
  }
  ~Secret();

  std::span<const std::byte> View() const { return bytes; }
  bool IsEmpty() const { return bytes.empty(); }

 private:
  std::vector<std::byte> bytes;
};

// Overwrites what the compiler would leave.
void Forget(std::span<std::byte> secret);

// For passwords, which people choose: it takes a while, so that nobody tries many of them.
Secret DeriveSecret(const Secret& password, const Salt& salt);  // of 64 bytes

// In place. Without a salt the same data always give the same bytes, which is for deriving secrets only.
Status Encrypt(const Secret& secret, std::span<const std::byte> salt, std::span<std::byte> data);
Status Decrypt(const Secret& secret, std::span<const std::byte> salt, std::span<std::byte> data);

// Two processes that have told each other the open half of theirs share a secret that stays hidden from
// whoever finds what they have said.
class KeyPair {
 public:
  using OpenHalf = std::array<std::byte, 32>;

  KeyPair();  // at random
  ~KeyPair();
  KeyPair(const KeyPair&) = delete;
  KeyPair& operator=(const KeyPair&) = delete;

  OpenHalf Open() const;
  Secret SharedWith(const OpenHalf& other) const;  // empty when that is no such half

 private:
  evp_pkey_st* const pair;
};

// A salt that tells whether a secret is the one it was made for: half of it is random, the other half a
// digest of that with the secret.
Salt MakeSalt(const Secret& secret, const std::array<std::byte, 16>& random);
bool IsSaltOf(const Secret& secret, const Salt& salt);

}  // namespace zolt
