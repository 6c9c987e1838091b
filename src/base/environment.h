// The environment variables that set the engine; their names begin with "CORV_".
//
// Python changes the environment under its own lock, while the engine's threads run without it. `getenv` might then
// read memory that has just been freed, so they have a copy.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace corvane {

// The value of `name` when the copy was last made; nothing when it was not set.
std::optional<std::string> environment_variable(std::string_view name);

// Makes the copy anew. The caller sees to it that nobody changes the environment meanwhile. Programs that never change
// it need no call.
void copy_environment();

}  // namespace corvane
