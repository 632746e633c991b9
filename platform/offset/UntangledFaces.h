#pragma once

#include "offset/MovedFaces.h"

// Moved faces of a solid that have grown through each other, or through their own borders, are cut there, and what they enclose
// stays. Loses its shape when nothing does.
void UntangleFaces(MovedFacesResult& ioMoved);
