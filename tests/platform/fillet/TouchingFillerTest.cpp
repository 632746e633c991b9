/*
 * Intersects a box with a wavy sheet through TouchingFiller, hands that filler to a splitter and
 * counts the solids that come out. The filler must have run on the same two shapes before the
 * splitter is built from it.
 */
#include "fillet/TouchingFiller.h"

#include <gtest/gtest.h>
#include <BRepAlgoAPI_Splitter.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <cmath>

#include "fillet/CurvesThrough.h"

// A corrugated sheet through a box, close beside it, and with its three crests just within it.
TEST(TouchingFiller, LeavesOutNothingThatMeets) {
  constexpr double length = 6 * M_PI;
  constexpr int steps = 60;
  std::vector<gp_Pnt> points;
  for (int k = 0; k <= steps; k++) points.emplace_back(std::sin(length * k / steps), length * k / steps, -1);
  const TopoDS_Shape sheet = BRepBuilderAPI_NurbsConvert(
      BRepPrimAPI_MakePrism(BRepBuilderAPI_MakeEdge(CurveThrough(points, 0, length)).Edge(), gp_Vec(0, 0, 12)));
  // The crests reach x = 1 and the box starts at the first number. At -5 the sheet halves it, at
  // 1.0001 it misses it, and at 0.999 it cuts off three slivers 0.001 deep, which makes four
  // solids with the rest.
  for (const auto& [from, cells] : {std::pair(-5., 2), {1.0001, 1}, {0.999, 4}}) {
    TopTools_ListOfShape box, tools;
    box.Append(BRepPrimAPI_MakeBox(gp_Pnt(from, 0, 0), gp_Pnt(from + 10, length, 10)).Solid());
    tools.Append(sheet);
    TouchingFiller filler;
    filler.AddArgument(box.First());
    filler.AddArgument(sheet);
    filler.Perform();
    BRepAlgoAPI_Splitter splitter(filler);
    splitter.SetArguments(box);
    splitter.SetTools(tools);
    splitter.Build();
    TopTools_IndexedMapOfShape solids;
    TopExp::MapShapes(splitter.Shape(), TopAbs_SOLID, solids);
    EXPECT_EQ(solids.Extent(), cells) << from;
  }
}
