// Dense linear algebra on plain arrays of doubles, row by row. Sizes are given as columns, rows.
//
// Functions that return a new matrix return null when memory is short; free it with matrix_free.
#pragma once

#include "core/export.h"
#include "core/vectors.h"

ZT_API double* matrix_alloc(int cols, int rows);  // not cleared
ZT_API void matrix_free(double* matrix);
ZT_API double* matrix_clone(int cols, int rows, const double* matrix);
ZT_API double* matrix_get_submatrix(int cols, int rows, const double* matrix, int skipcol, int skiprow);

ZT_API void matrix_zero(int cols, int rows, double* matrix);
ZT_API void matrix_addto(int cols, int rows, double* a, const double* b);  // a += b
ZT_API void matrix_addto_scaled(int cols, int rows, double* a, const double* b, double factor);
// C (acols of B wide, arows high) = A times B. -1 when the sizes don't fit. C overlaps neither.
ZT_API int matrix_mult(int acols, int arows, const double* a, int bcols, int brows, const double* b,
                       double* c);
// Scales all elements together to the Euclidean norm 1 and returns what it was; zeros stay zeros.
ZT_API double matrix_normalize(int cols, int rows, double* matrix);
ZT_API void matrix_dump(int cols, int rows, const double* matrix);  // to standard error

// Gaussian elimination without exchange of rows, so that the determinant stays.
ZT_API int matrix_make_upper_triang(int cols, int rows, double* matrix);
ZT_API int matrix_make_lower_triang(int cols, int rows, double* matrix);
ZT_API double matrix_determinant(int cols, int rows, const double* matrix);  // 0 unless square
// Of a 3 x 3 matrix. There is no test for a singular one.
ZT_API void matrix_invert(const double in[9], double out[9]);
ZT_API_CLASS affine_map inverse(const affine_map& map);
// A plane after its points were mapped: its normal takes the inverse transposed matrix.
ZT_API_CLASS flat_plane mapped(const flat_plane& plane, const affine_map& map);
// The shortest x that comes nearest to solving A x = b. A has m rows and n columns and is given column by
// column. Numbers that are not finite yield none that are.
ZT_API void matrix_solve_svd(int m, int n, const double* a, const double* b, double* x);

// Eigenvalues of a symmetric n x n matrix, by power iteration. Row i of `vectors` is the unit vector of
// value i. The first takes them as they come, the second sorts them, the largest first. 1 when a number of
// the matrix is not finite.
ZT_API int matrix_get_eigenvalues_iterative(int n, const double* a, double* values, double* vectors);
ZT_API int matrix_get_eigenvalues(int n, const double* a, double* values, double* vectors);
// The unit vector of a known eigenvalue; zeros when `lambda` is none. 1 when memory is short.
ZT_API int matrix_get_eigenvector(int n, const double* a, double lambda, double* vector);
// The same through the roots of the characteristic polynomial; 1 when one cannot be found.
ZT_API int matrix_get_eigenvalues_via_charpoly(int n, const double* a, double* values, double* vectors);
// det(a + t b) and det(a - t) as polynomials of degree n in t: see core/polynomial.h. For small
// matrices only: the time grows like n!.
ZT_API double* matrix_get_detpoly(int n, const double* a, const double* b);
ZT_API double* matrix_get_charpoly(int n, const double* a);
