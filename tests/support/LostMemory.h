#pragma once

// The engine loses memory of its own on some ways. Where it is counted these can't be told from ways on which we do.
#ifdef __SANITIZE_ADDRESS__
inline constexpr bool IsLostMemoryCounted = true;
#else
inline constexpr bool IsLostMemoryCounted = false;
#endif
