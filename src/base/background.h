// Work that goes on after the call that began it.
#pragma once

#include <functional>
#include <string>

#include "base/functional.h"

namespace corvane {

// Runs `work` in a thread of its own; it may use parallel loops. False where the system has none left: then `work` was
// not run. `wait_for_background` finds it by `name`. A forked child inherits no such work.
bool run_in_background(std::string name, std::move_only_function<void()> work);

// Waits until the background work for whose name `concerns` returns true has ended. The caller holds neither Python's
// lock nor that of a table.
void wait_for_background(FunctionRef<bool(const std::string& name)> concerns);

}  // namespace corvane
