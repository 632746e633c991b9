#pragma once

#include <Standard_Failure.hxx>

// Where the engine fails at one place, the others go on.
template <class Made>
bool Attempt(const Made& iMake) {
  try {
    return iMake();
  } catch (const Standard_Failure&) {
    return false;
  }
}
