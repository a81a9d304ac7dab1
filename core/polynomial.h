// Polynomials of degree n as n + 1 doubles, the coefficient of t^k at index k.
#pragma once

#include "core/export.h"

ZT_API double* polynomial_alloc(int n);  // not cleared; null when memory is short
ZT_API void polynomial_free(double* p);
ZT_API double* polynomial_clone(int n, const double* p);
ZT_API void polynomial_zero(int n, double* p);
ZT_API void polynomial_dump(int n, const double* p);  // to standard error

ZT_API double polynomial_eval(int n, const double* p, double x);
// p += factor t^shift q. -1 when the result would be of a higher degree than p.
ZT_API int polynomial_addto(int np, double* p, int nq, const double* q, double factor, int shift);
// The quotient comes to lie from p[m] on, the remainder below.
ZT_API void polynomial_divide(int n, double* p, int m, const double* divisor);
ZT_API void polynomial_derive(int n, double* p);              // the result is of degree n - 1
ZT_API void polynomial_shift_right(int n, double* p, int k);  // drops the lowest k coefficients
// Looks for a real root from 0 on. Returns the number of steps, -1 when 1000 did not lead to one.
ZT_API int polynomial_newton(int n, const double* p, double* x);
