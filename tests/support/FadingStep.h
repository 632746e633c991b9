#pragma once

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <GC_MakeArcOfCircle.hxx>
#include <ShapeUpgrade_UnifySameDomain.hxx>
#include <cmath>

#include "support/Solids.h"

// A block with its top at 0, which swells on the half below y = 0: between x = -40 and 40, by three arcs of the radius 100 that
// go on smoothly into each other, up to 4.04. The wall at y = 0 fades out at both ends, where its rims meet.
inline TopoDS_Shape MakeFadingStep() {
  const double radius = 100, angle = std::asin(0.2);
  const auto rise = [&](double iAngle) { return radius * (1 - std::cos(iAngle)); };
  const double half = rise(angle), top = 2 * half;
  const gp_Pnt points[] = {{-40, 0, 0},    {-40 + radius * std::sin(angle / 2), 0, rise(angle / 2)},
                           {-20, 0, half}, {0, 0, top},
                           {20, 0, half},  {40 - radius * std::sin(angle / 2), 0, rise(angle / 2)},
                           {40, 0, 0},     {50, 0, 0},
                           {50, 0, -20},   {-50, 0, -20},
                           {-50, 0, 0},    {-40, 0, 0}};
  BRepBuilderAPI_MakeWire wire;
  for (const int i : {0, 2, 4})
    wire.Add(BRepBuilderAPI_MakeEdge(GC_MakeArcOfCircle(points[i], points[i + 1], points[i + 2]).Value()));
  for (int i = 6; i < 11; ++i) wire.Add(BRepBuilderAPI_MakeEdge(points[i], points[i + 1]));
  const TopoDS_Shape swollen = BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeFace(wire.Wire()), gp_Vec(0, -50, 0)).Shape();
  ShapeUpgrade_UnifySameDomain unify(Fuse(swollen, MakeBox({-50, 0, -20}, {50, 50, 0})));
  unify.Build();
  return unify.Shape();
}
