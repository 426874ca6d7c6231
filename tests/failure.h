// Helpers for requests that are expected to fail.
#pragma once

#include <gtest/gtest.h>

#include "client/connection.h"

namespace zolt {

// Returns the server's reply to a request that must fail.
template <typename Ask>
StatusReply Failure(Ask ask) {
  try {
    ask();
  } catch (const RequestFailed& failure) {
    return failure.reply;
  }
  ADD_FAILURE() << "The request has succeeded.";
  return {};
}

// Returns the status of a request, which may also succeed.
template <typename Ask>
Status StatusOfRequest(Ask ask) {
  try {
    ask();
  } catch (const RequestFailed& failure) {
    return failure.reply.status;
  }
  return {};
}

}  // namespace zolt
