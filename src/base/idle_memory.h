// Memory that the allocators keep, so that the next query need not wait for new pages.
#pragma once

namespace corvane {

// For a server, of whose many threads each would keep a heap of its own.
void share_heaps();
// Says that there is enough of it to be worth giving back.
void note_much_memory();
// Gives back at once what the calling thread has used. An allocator may keep a heap for each thread, which no other
// thread can empty, so threads that live long do this while they wait.
void release_own_memory();
// To be called after each query: gives it back to the system once a second has passed without another call.
void release_memory_when_idle();

}  // namespace corvane
