#pragma once

// Everything is compiled with hidden visibility; only what carries this mark leaves the platform's shared library.
#define ZorPlatformAPI __attribute__((visibility("default")))
