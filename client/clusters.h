// Clusters of rows. Failures are thrown, as by a connection.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/selection.h"
#include "engines/clusters/wire.h"
#include "host/api/results.h"
#include "results/program_options.h"

namespace zolt {

struct ClusterWish {
  std::vector<Text> columns{};                     // that tell which rows belong together; all without any
  std::vector<Text> displayed{}, counted{};        // see ReceivedCluster
  std::vector<Text> carried{};                     // into the table of members
  std::vector<std::string> terms{}, delimiters{};  // of documents
  // The rest as the records have it, such as flags; what is named above is filled in.
  ClusterParms parameters{};
  ClusterTerms documents{};
  std::optional<QJPLIM_CODEGEN_PARMS> scoreCode{};
};

struct ReceivedCluster {
  struct Samples {
    std::vector<double> distances, points;
  };
  struct Levels {  // that the rows have in a counted column
    Text column;
    std::vector<double> rows, values;
    std::vector<std::string> texts;
  };

  ClusterSummary record;
  std::vector<double> centre;
  Samples near, far;
  std::vector<std::int32_t> displayed;  // which coordinates these columns have
  std::vector<Levels> levels;
  std::vector<double> representatives;
};
struct ClusterReply {
  std::vector<ReceivedCluster> clusters;
  std::string members;  // the name of their table
  std::vector<QJTable> tables;
};

// What a request says of the clusters that it wants, but for the options of a program.
void WriteWish(Connection& connection, const ClusterWish& wish);

ClusterReply AskClusters(const ServerAddress& server, const Selection& rows, const ClusterWish& wish);

}  // namespace zolt
