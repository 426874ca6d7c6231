#include "tests/server/smallest_requests.h"

namespace zolt {
namespace {

const SmallestRequests kTables{
    {action::partitionInfo, {}, true},
    {action::distributionInfo, {}, true},
    {action::compress, {}, true},
    {action::uncompress, {}, true},
};

}  // namespace
}  // namespace zolt
