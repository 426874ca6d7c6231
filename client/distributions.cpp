#include "client/distributions.h"

#include "client/column_field.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

Connection SendPercentiles(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                           std::span<const double> percentages) {
  QJPLIM_PERCENTILE_PARMS parameters{};
  parameters.percentileCount = static_cast<std::int32_t>(percentages.size());
  Connection connection(server);
  Ask(connection, action::percentiles, rows);
  WriteWithNames(connection, parameters, columns);
  connection.Write(std::as_bytes(percentages));
  connection.Expect();
  return connection;
}

}  // namespace

std::vector<PercentileInGroup> AskPercentiles(const ServerAddress& server, const Selection& rows,
                                              std::span<const Text> columns,
                                              std::span<const double> percentages) {
  std::vector<PercentileInGroup> found;
  AskPercentiles(server, rows, columns, percentages,
                 [&](const PercentileInGroup& percentile) { found.push_back(percentile); });
  return found;
}

void AskPercentiles(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                    std::span<const double> percentages, const TakePercentile& take) {
  Connection connection = SendPercentiles(server, rows, columns, percentages);
  if (!rows.by.chosen.table.empty()) (void)ReadGroupNames(connection);
  PercentileInGroup percentile;
  std::string key;  // identical for all results of a group
  for (auto left = connection.Read<std::int32_t>(); left > 0; --left) {
    const auto record = connection.Read<QJPLIM_PERCENTILE>();
    auto next = connection.Read<std::string>(record.keyLength);
    if (next != key) SplitKeys(connection.InUtf8(key = std::move(next)), percentile.keys);
    percentile.column = FieldText(record.name);
    percentile.percentage = record.percentage;
    percentile.value = record.value;
    take(percentile);
  }
}

std::string AskPercentileTable(const ServerAddress& server, const Selection& rows,
                               std::span<const Text> columns, std::span<const double> percentages) {
  Connection connection = SendPercentiles(server, AsTable(rows), columns, percentages);
  return ReadTableName(connection);
}

std::vector<Box> AskBoxPlot(const ServerAddress& server, const Selection& rows, std::span<const Text> columns,
                            std::int32_t listed, std::int32_t bins) {
  QJPLIM_BOXPLOT_PARMS parameters{};
  parameters.outlierBins = bins;
  parameters.outlierLimit = listed;
  Connection connection(server);
  Ask(connection, action::boxPlot, rows);
  WriteWithNames(connection, parameters, columns);
  connection.Expect();
  std::vector<Box> boxes(connection.ReadCount());
  for (auto& [keys, record, low, high] : boxes) {
    record = connection.Read<QJPLIM_BOXPLOT>();
    low = connection.Read<std::vector<double>>(record.lowCount);
    high = connection.Read<std::vector<double>>(record.highCount);
    keys = SplitTexts(connection.InUtf8(connection.Read<std::string>(record.keyLength)));
  }
  return boxes;
}

std::vector<QJPLIM_HISTOGRAM_DENSE> AskHistogram(const ServerAddress& server, const Selection& rows,
                                                 const HistogramRequest& query) {
  QJPLIM_HISTOGRAM_PARMS parameters{};
  FillColumn(parameters.var, query.column);
  parameters.xMin = query.lowest;
  parameters.xMax = query.highest;
  parameters.binWidth = query.width;
  parameters.histogramFlags = query.rounding | parameters.kOptionsFollow |
                              (query.haveEqualCounts ? parameters.kEqualCounts : 0) |
                              (query.edges.empty() ? 0 : parameters.kEdgesFollow);
  parameters.binCount = query.edges.empty() ? query.bins : static_cast<std::int32_t>(query.edges.size());
  parameters.boundType = query.isRightClosed;
  parameters.midType = static_cast<std::int32_t>(query.alignment);
  Connection connection(server);
  Ask(connection, action::histogram, rows);
  connection.Write(parameters);
  connection.Write(std::as_bytes(std::span(query.edges)));
  connection.Write(query.options);
  connection.Expect();
  return connection.Read<std::vector<QJPLIM_HISTOGRAM_DENSE>>(connection.Read<std::int32_t>());
}

Density AskDensity(const ServerAddress& server, const Selection& rows, const QJPLIM_KDE_PARMS& query) {
  Connection connection(server);
  Ask(connection, action::kernelDensityEstimation, rows);
  connection.Write(query);
  connection.Expect();
  (void)connection.Read<std::int32_t>();
  Density density{};
  density.record = connection.Read<QJPLIM_KDE>();
  density.x = connection.Read<std::vector<double>>(density.record.points);
  density.y = connection.Read<std::vector<double>>(density.record.points);
  return density;
}

}  // namespace zolt
