// How tests ask for what fails.
#pragma once

#include <gtest/gtest.h>

#include "client/connection.h"

namespace zolt {

// What the server says to something that must fail.
template <typename Ask>
StatusReply Failure(Ask ask) {
  try {
    ask();
  } catch (const RequestFailed& failure) {
    return failure.reply;
  }
  ADD_FAILURE() << "was done";
  return {};
}

// Success when it was done.
template <typename Ask>
Status FailureOf(Ask ask) {
  try {
    ask();
  } catch (const RequestFailed& failure) {
    return failure.reply.status;
  }
  return {};
}

}  // namespace zolt
