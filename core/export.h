// How the program's functions reach its plug-in modules.
//
// Everything is built with hidden visibility. What a module may call is declared ZT_API and keeps its plain,
// unmangled name; exported headers show plain records and functions, whatever stands behind them. Modules are
// also built elsewhere, so such a function is needed even if nothing here calls it.
#pragma once

#define ZT_API extern "C" __attribute__((visibility("default")))

// For classes that modules derive from or cast to, and functions with overloads, which keep their C++ names.
#define ZT_API_CLASS __attribute__((visibility("default")))

#define ZT_PRINTF(format_at, first) __attribute__((format(printf, format_at, first)))
