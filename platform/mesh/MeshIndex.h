#pragma once

#include <cstddef>

// Numbers of points and triangles are plain integers; as places in arrays they have another type.
inline std::size_t At(int iNumber) { return static_cast<std::size_t>(iNumber); }
