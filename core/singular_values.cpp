#include "core/singular_values.h"

#include <eigen3/Eigen/SVD>

singular_values decompose(int rows, int columns, const double* matrix) {
  const Eigen::Map<const Eigen::MatrixXd> given(matrix, rows, columns);
  if (!given.allFinite()) return {};
  Eigen::JacobiSVD<Eigen::MatrixXd> svd(given, Eigen::ComputeThinU | Eigen::ComputeThinV);
  svd.setThreshold(1e-11);
  const auto rank = static_cast<size_t>(svd.rank());
  const auto first = [&](const auto& numbers, size_t length) {
    return std::vector<double>(numbers.data(), numbers.data() + length * rank);
  };
  return {first(svd.singularValues(), 1), first(svd.matrixU(), static_cast<size_t>(rows)),
          first(svd.matrixV(), static_cast<size_t>(columns))};
}
