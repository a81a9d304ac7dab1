// What voxels make of their weighted neighbours: the kernel of the nonlinear filters, many voxels at once.
//
// Rows hold grey values as floats. Voxel x sees row[x] of each neighbour: the same row at other places, other
// rows of a block, or the lines of a bundle further on. Rows are worked on in whole groups, so they have room
// for the last one; what stands there is arbitrary. Results are differences to the centres, so that flat
// areas stay exactly as they are.
#pragma once

#include <cstddef>
#include <span>

#include "core/export.h"
#include "processing/filter_weights.h"

namespace weighted_rows {

constexpr int group = 32;

template <class Weight>
struct neighbour {
  const float* row;
  Weight weight;
};
// Binary logarithms of weights, and what a squared difference adds to them for a gaussian of that width.
ZT_API_CLASS float logarithm(double weight);
ZT_API_CLASS float falloff(double width);
// Not seen: its weight is 0 in each gaussian.
constexpr float nobody = 1e10F;

using similar_neighbours = std::span<const neighbour<float>>;

// Adds each neighbour's weight, and its difference times that, to the sums of the voxels.
ZT_API_CLASS void add_similar(similar_neighbours neighbours, const float* centres, int width, float falloff,
                              float* weights, float* differences);

// The weighted means. Centres that are nobody's value may lie far from all: the nearest count then, however
// little.
enum centre_values { among_neighbours, anywhere };
ZT_API_CLASS void mean_similar(similar_neighbours neighbours, const float* centres, int width, float falloff,
                               centre_values rule, float* means);

// The same for any numbers.
struct neighbour_of_reals {
  const double* row;
  double weight;
};
ZT_API_CLASS void mean_similar(std::span<const neighbour_of_reals> neighbours, const double* centres,
                               int width, double difference_width, double* means);

// Neighbours that differ by at most `dead` are the middle group, the others a lower and an upper one. The
// mean of the group with more than half of the weight, else of the middle one. With whole_sides it is that of
// all neighbours on the group's side of the centre, and the middle group's own is not weighted.
enum voting { groups, whole_sides };
ZT_API_CLASS void mean_by_vote(similar_neighbours neighbours, const float* centres, int width, float falloff,
                               float dead, voting rule, float* means);

// The means of those before and behind that follow each other without a step of more than `tolerance` from
// the centre, rounded down. The centre is the first one before.
using rows = std::span<const float* const>;
ZT_API_CLASS void mean_of_runs(rows before, rows behind, const float* centres, int width, float tolerance,
                               float* means);

// Adds the weights of all neighbours by distance times those by difference; for the soft threshold, times
// their values, too.
ZT_API_CLASS void add_exactly(std::span<const neighbour<double>> neighbours, const float* centres, int width,
                              weight_shape shape, double difference_width, double* sums);

// Plain weighted sums: sums[x] is that of first[x], first[x + step] and so on.
ZT_API_CLASS void add_weighted(const double* first, ptrdiff_t step, std::span<const double> weights,
                               int width, double* sums);

}  // namespace weighted_rows
