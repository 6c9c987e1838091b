// The module `corvane._core`.
#include "base/background.h"
#include "base/interrupt.h"
#include "python/bindings/corv_storage.h"
#include "python/bindings/scheduled_handle.h"

namespace corvane {
namespace {

void add_functions(nb::module_& module, const Methods& functions) {
  Methods& kept = *new Methods(functions);  // the interpreter goes on pointing to them
  kept.emplace_back();
  if (PyModule_AddFunctions(module.ptr(), kept.data()) < 0) nb::raise_python_error();
}

// The engine's open tables and the class exist once in a process.
void define_module(nb::module_& module) {
  static const PyInterpreterState* const first_interpreter = PyInterpreterState_Get();
  if (PyInterpreterState_Get() != first_interpreter) {
    throw std::runtime_error("corvane._core does not support subinterpreters");
  }
  static nb::handle first_module;
  if (first_module) {
    // An import answers with what it finds under the module's name at its end.
    nb::borrow<nb::dict>(PyImport_GetModuleDict())[module.attr("__name__")] = first_module;
    return;
  }

  if (const Status ready = initialize_arrow(); !ready) throw std::runtime_error(ready.error().message);
  // Runs when the interpreter is gone; the work needs no Python.
  Py_AtExit([] {
    wait_for_background([](const std::string&) { return true; });
    InterruptWatch::interrupt_all();
    begin_exit();
  });
  module.attr("CorvStorage") = make_storage_type();
  module.attr("__version__") = CORVANE_VERSION;
  add_functions(module, scheduler_functions());
  module.attr("ScheduledHandle") = make_scheduled_handle_type();
  add_functions(module, server_functions());
  first_module = module.inc_ref();
}

}  // namespace
}  // namespace corvane

NB_MODULE(_core, module) { corvane::define_module(module); }
