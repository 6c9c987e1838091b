// DCHECK(condition) states what the code around it relies on: sorted input, rows in range, a lock that is held.
//
// `make sanitize` ends the process where such a condition fails. Other builds compile it but never evaluate it. It is
// not for bytes from outside: `ByteReader` makes an error of those that are wrong.
#pragma once

#include <cstdio>
#include <cstdlib>

#ifdef CORVANE_CHECKS
#define DCHECK(...)                                                                         \
  do {                                                                                      \
    if (!(__VA_ARGS__)) {                                                                   \
      std::fprintf(stderr, "%s:%d: DCHECK failed: %s\n", __FILE__, __LINE__, #__VA_ARGS__); \
      std::abort();                                                                         \
    }                                                                                       \
  } while (false)
#else
#define DCHECK(...) static_cast<void>(sizeof((__VA_ARGS__) ? 1 : 0))
#endif
