// Memory that the allocators keep, so that the next query need not wait for new pages.
#pragma once

namespace corvane {

// Gives it back to the system once a second has passed without another call.
void release_memory_when_idle();

}  // namespace corvane
