// No code. A build that uses newer instructions compiles this file with -mneeded, which notes in the module what it
// asks of the processor. The loader reads the note, and refuses the module before any of its code runs.
