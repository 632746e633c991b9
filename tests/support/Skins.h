#pragma once

#include <TopoDS_Shape.hxx>
#include <functional>
#include <gp_Pnt.hxx>
#include <vector>

#include "flatten/ZorParamOperator.h"
#include "mesh/ZorTessPolyMeshTessellator.h"
#include "topology/ZorBody.h"

// Skins to lay flat, lengths in millimetres.
TopoDS_Shape MakePlanarFace(const gp_Pnt& iCorner, const gp_Pnt& iFirst,
                            const gp_Pnt& iSecond);             // a parallelogram by three corners
TopoDS_Shape MakeHalfCylinder(double iRadius, double iLength);  // about the z axis, on the side of y, from (radius, 0, 0) on
TopoDS_Shape MakeTornCone(double iHalfAngle, double iLowSlant, double iHighSlant);  // round the z axis, torn along a generator
TopoDS_Shape MakeSheet(const std::function<gp_Pnt(double, double)>& iPlace);        // a spline over the unit square
// All faces that go on smoothly from the largest free-form face of a solid. Null when it has none.
TopoDS_Shape CutSmoothSkin(const TopoDS_Shape& iSolid, int iMostFaces = 1000);

// The mesh of a skin in arrays as the flattening takes them. Vertices count from 0.
struct SkinArrays {
  explicit SkinArrays(const ZorBody* iSkin, double iRefinement = 1);
  std::unique_ptr<ZorParamOperator> MakeOperator() const;
  int GetVertexCount() const { return static_cast<int>(Positions.size() / 3); }
  int GetTriangleCount() const { return static_cast<int>(Triangles.size() / 3); }
  std::vector<int> Triangles;
  std::vector<double> Positions, Normals;
};
