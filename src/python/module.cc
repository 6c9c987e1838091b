#include <nanobind/nanobind.h>

#include "data/arrays.h"

NB_MODULE(_core, module) {
  if (const corvane::Status ready = corvane::initialize_arrow(); !ready) {
    throw nanobind::import_error(ready.error().message.c_str());
  }
  module.attr("__version__") = "1.37.0";
}
