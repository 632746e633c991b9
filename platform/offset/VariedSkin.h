#pragma once

#include <functional>
#include <gp_XYZ.hxx>

#include "offset/MovedFaces.h"

// Moves every point of a smooth skin along its outward normal, by a length of its own. Faces keep their parameters, and so the
// curves of their edges there. Faces that meet sharply, or bend more than their way allows, are refused.
MovedFacesResult VarySkin(const TopoDS_Shape& iSkin, const std::function<double(const gp_XYZ&)>& iMove, double iTolerance);
