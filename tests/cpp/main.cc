#define DOCTEST_CONFIG_IMPLEMENT
#include <doctest/doctest.h>

#include <cstdlib>

#include "data/arrays.h"

int main(int argc, char** argv) {
  setenv("ARROW_DEFAULT_MEMORY_POOL", "system", 1);  // for scarce_memory_test.cc
  if (!corvane::initialize_arrow()) return 1;
  return doctest::Context(argc, argv).run();
}
