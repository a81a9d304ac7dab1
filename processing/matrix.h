// Dense linear algebra on plain arrays of doubles, row by row. Sizes are given as columns, rows.
#pragma once

#include "core/export.h"

// C (acols of B wide, arows high) = A times B. -1 when the sizes don't fit. C overlaps neither.
ZT_API int matrix_mult(int acols, int arows, const double* a, int bcols, int brows, const double* b,
                       double* c);
// Of a 3 x 3 matrix. There is no test for a singular one.
ZT_API void matrix_invert(const double in[9], double out[9]);
