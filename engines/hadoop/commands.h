// What the storage helper is asked to do.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "engines/hadoop/channel.h"
#include "tables/saved/header.h"

namespace zolt {

// A file to be made.
struct HadoopFile {
  std::string path{};
  bool isReplaced = false;  // if there is one
  std::int32_t rights = 0;  // of its readers, as three decimal digits; 0: the usual ones
  std::int64_t blockSize = 0;
  std::int32_t copies = 0;  // 0: as usual
};

// What one process has written of it, under a name that the helper has chosen. None without a name.
struct HadoopPart {
  std::string name{};
  std::int32_t value = 0;
};

// Whether the helper is new enough to write such tables.
Status CheckHelper(HadoopChannel& channel, const StoredTable& table);

// Begins a part. ZOLT_E_FILE_NOT_CREATED when this process is to write none.
Status BeginTable(HadoopChannel& channel, const HadoopFile& file, const StoredTable& table);
Status BeginText(HadoopChannel& channel, const HadoopFile& file);
// What comes in between: blocks, each behind its length, or texts.
Status SendText(HadoopChannel& channel, std::string_view text);
Status EndPart(HadoopChannel& channel, HadoopPart& part);

Status JoinParts(HadoopChannel& channel, const HadoopFile& file, std::uint32_t flags,
                 const std::vector<HadoopPart>& parts);
Status DeleteParts(HadoopChannel& channel, const std::vector<HadoopPart>& parts);

// What ReadDescription takes: all but the length of a record, which the blocks tell.
Status DescribeTable(HadoopChannel& channel, const std::string& path, std::vector<std::byte>& description);

// The encoding of a file's texts; 0 where the helper doesn't know it.
Status GetHadoopTableInfo(HadoopChannel& channel, const std::string& path, EncodingId& encoding);

// A copy of a block on one machine. Texts end with a NUL.
struct BlockReplica {
  char host[64];
  char file[512];
  std::int32_t block;  // its number in the table
  std::int32_t isPreferred;
};
using DataDirectory = std::array<char, 256>;

struct BlockLocations {
  std::vector<BlockReplica> replicas;
  std::vector<DataDirectory> directories;  // where data nodes keep their files
  std::int32_t servicePort = 0;            // of a service on each data node that opens them; 0: there is none
};
Status FindBlocks(HadoopChannel& channel, const std::string& path, BlockLocations& locations);

// For clients that speak with Hadoop themselves; 0 where the helper doesn't tell.
struct HadoopPorts {
  std::int32_t first = 0;
  std::int32_t second = 0;
};
HadoopPorts getHadoopPorts(HadoopChannel& channel);

}  // namespace zolt
