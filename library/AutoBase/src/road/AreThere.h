#pragma once

#include "system/ZorError.h"

// Reports a missing input.
template <class... Objects>
bool AreThere(const Objects*... iObjects) {
  if ((iObjects && ...)) return true;
  ZorQelnull();
  return false;
}
