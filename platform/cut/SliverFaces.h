#pragma once

#include <vector>

#include "cut/TrimSew.h"

// The solid without those of the faces that are narrower than the width: their neighbours meet in their place. No result where
// there are none, or where these don't.
TrimSewResult CloseSliversAmong(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Shape>& iFaces, double iWidth);
