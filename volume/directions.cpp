// Directions in space and their names.
#include "volume/placement.h"

const char* vec_getmaxaxis_str(const double* vector, int mode) {
  static const char* const axes[2][3] = {{"x+", "y+", "z+"}, {"x-", "y-", "z-"}};
  static const char* const patient[2][3] = {{"L", "P", "H"}, {"R", "A", "F"}};
  const double x = vector[0] * vector[0];
  const double y = vector[1] * vector[1];
  const double z = vector[2] * vector[2];
  const int axis = z > x && z > y ? 2 : y > x ? 1 : 0;
  const int negative = vector[axis] < 0;
  return (mode == 'd' ? patient : axes)[negative][axis];
}
