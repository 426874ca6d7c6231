// Commands of the storage helper.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "engines/hadoop/channel.h"
#include "tables/saved/header.h"

namespace zolt {

// A file to be created.
struct HadoopFile {
  std::string path{};
  bool isReplaced = false;  // if it exists
  std::int32_t rights = 0;  // access rights as three decimal digits; 0: default
  std::int64_t blockSize = 0;
  std::int32_t copies = 0;  // 0: default
};

// The part of a file that one process has written, under a name chosen by the helper. Without a name there is
// none.
struct HadoopPart {
  std::string name{};
  std::int32_t value = 0;
};

// Checks that the helper's version supports such tables.
Status CheckHelper(HadoopChannel& channel, const StoredTable& table);

// Starts a part. Fails with ZOLT_E_FILE_NOT_CREATED if this process needn't write one.
Status BeginTable(HadoopChannel& channel, const HadoopFile& file, const StoredTable& table);
Status BeginText(HadoopChannel& channel, const HadoopFile& file);
// Data between the start and the end of a part: blocks preceded by their lengths, or texts.
Status SendText(HadoopChannel& channel, std::string_view text);
Status EndPart(HadoopChannel& channel, HadoopPart& part);

Status JoinParts(HadoopChannel& channel, const HadoopFile& file, std::uint32_t flags,
                 const std::vector<HadoopPart>& parts);
Status DeleteParts(HadoopChannel& channel, const std::vector<HadoopPart>& parts);

// Returns the input for ReadDescription. The record length is missing; the blocks contain it.
Status DescribeTable(HadoopChannel& channel, const std::string& path, std::vector<std::byte>& description);

// Returns the encoding of a file's texts, or 0 if the helper doesn't know it.
Status GetHadoopTableInfo(HadoopChannel& channel, const std::string& path, EncodingId& encoding);

// A replica of a block on a machine. Texts are terminated by a NUL.
struct BlockReplica {
  char host[64];
  char file[512];
  std::int32_t block;  // block number in the table
  std::int32_t isPreferred;
};
using DataDirectory = std::array<char, 256>;

struct BlockLocations {
  std::vector<BlockReplica> replicas;
  std::vector<DataDirectory> directories;  // data directories of the data nodes
  std::int32_t servicePort = 0;            // of the service on each data node that opens files; 0: none
};
Status FindBlocks(HadoopChannel& channel, const std::string& path, BlockLocations& locations);

// Ports for clients that access Hadoop themselves; 0 if unknown.
struct HadoopPorts {
  std::int32_t first = 0;
  std::int32_t second = 0;
};
HadoopPorts getHadoopPorts(HadoopChannel& channel);

}  // namespace zolt
