// Where passes over the rows are to find the likelihood of models that aren't linear, and what they find
// beside the products of columns.
#pragma once

#include <cstdint>
#include <vector>

#include "groups/keys.h"
#include "numeric/likelihood/family.h"

namespace zolt {

struct LikelihoodPoint {
  // By the columns of the sums, the response's included, after their shifts. Empty: the group is done with.
  std::vector<double> parameters;
  double scale = 1;
};

struct LikelihoodPoints {
  Family family;
  bool isStart = true;  // before there are parameters: a good place to begin is wanted
  GroupKeys groups;
  std::vector<LikelihoodPoint> points{};  // of the groups
  std::uint64_t part = 1;                 // one row in so many is read
};

// Of the rows of one group.
struct LikelihoodTotals {
  double value = 0;  // logarithm; missing when the parameters can't be right
  double scaleSlope = 0, scaleCurvature = 0;

  // At the start.
  double constant = 0;  // of the logarithm
  double weights = 0, responses = 0;
  double events = 0, trials = 0;  // and the same, weighted
  double weightedEvents = 0, weightedTrials = 0;
  double impossible = 0;  // responses

  void Merge(const LikelihoodTotals& other) {
    value += other.value;
    scaleSlope += other.scaleSlope;
    scaleCurvature += other.scaleCurvature;
    constant += other.constant;
    weights += other.weights;
    responses += other.responses;
    events += other.events;
    trials += other.trials;
    weightedEvents += other.weightedEvents;
    weightedTrials += other.weightedTrials;
    impossible += other.impossible;
  }
};

}  // namespace zolt
