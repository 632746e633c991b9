#pragma once

// What a fillet of many edges tries beside its usual way, each of which takes as long again: nothing, or valleys beside holes
// first where they stay sharp, and other orders of strips where much does.
enum class ZorOtherWays { None, All };
