/*
 * Defaults for classes that do not report memory themselves: nothing dynamic, and the size of this
 * base alone.
 */
#include "system/ZorQelVirtual.h"

ZorQelVirtual::~ZorQelVirtual() = default;
std::size_t ZorQelVirtual::GetDynamicMemoryBytes() const { return 0; }
std::size_t ZorQelVirtual::GetStaticMemoryBytes() const { return sizeof(*this); }
