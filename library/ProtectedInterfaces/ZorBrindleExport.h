#pragma once

// Everything is compiled with hidden visibility; only what carries this mark leaves the library.
#define ZorBrindleAPI __attribute__((visibility("default")))
