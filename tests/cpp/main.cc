#define DOCTEST_CONFIG_IMPLEMENT
#include <doctest/doctest.h>

#include "data/arrays.h"

int main(int argc, char** argv) {
  if (!corvane::initialize_arrow()) return 1;
  return doctest::Context(argc, argv).run();
}
