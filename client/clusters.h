// Clustering of rows. Errors are thrown as by Connection.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/selection.h"
#include "engines/clusters/wire.h"
#include "host/api/results.h"
#include "score_code/program_options.h"

namespace zolt {

// Columns and parameters of a clustering.
struct ClusterRequest {
  std::vector<Text> columns{};                     // define the distance; empty: all numeric columns
  std::vector<Text> displayed{}, counted{};        // see ReceivedCluster
  std::vector<Text> carried{};                     // columns to copy into the table of members
  std::vector<std::string> terms{}, delimiters{};  // for clusters of documents
  // Further parameters, such as flags. Fields for the members above are filled in.
  ClusterParms parameters{};
  ClusterTerms documents{};
  std::optional<QJPLIM_CODEGEN_PARMS> scoreCode{};
};

// Description of a cluster: its center and size, sample rows, and frequencies of values.
struct ReceivedCluster {
  struct Samples {
    std::vector<double> distances, points;
  };
  struct Levels {  // frequencies of the values of a counted column
    Text column;
    std::vector<double> rows, values;
    std::vector<std::string> texts;
  };

  ClusterSummary record;
  std::vector<double> centre;
  Samples near, far;
  std::vector<std::int32_t> displayed;  // coordinates that belong to these columns
  std::vector<Levels> levels;
  std::vector<double> representatives;
};
struct ClusterReply {
  std::vector<ReceivedCluster> clusters;
  std::string members;  // name of the table of members
  std::vector<QJTable> tables;
};

// Writes all parameters of a request except for the options of generated programs.
void WriteClusterRequest(Connection& connection, const ClusterRequest& request);

ClusterReply AskClusters(const ServerAddress& server, const Selection& rows, const ClusterRequest& request);

}  // namespace zolt
