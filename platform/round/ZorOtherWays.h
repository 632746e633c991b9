#pragma once

// What a fillet of many edges tries beside its usual way. Each takes as long again: nothing, valleys beside holes first where
// they stay sharp, or also other orders of strips where much does.
enum class ZorOtherWays { None, PastHoles, All };
