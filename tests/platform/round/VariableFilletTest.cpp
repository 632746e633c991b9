#include <BRepAdaptor_Surface.hxx>
#include <BRepTools.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <random>

#include "round/ZorDynFillet.h"
#include "support/CellShapes.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"
#include "topology/ZorTopTools.h"

namespace {

class VariableFillets : public Operators {
 protected:
  struct Radius {
    gp_Pnt At;
    double Size;
  };
  static gp_Pnt PointOf(const ZorVertex* iVertex) {
    const ZorMathPoint& point = iVertex->GetMathPoint();
    return {point.X, point.Y, point.Z};
  }
  static ZorEdge* FindEdge(const ZorBody* iBody, const gp_Pnt& iFrom, const gp_Pnt& iTo) {
    for (ZorEdge* edge : iBody->GetCells<ZorEdge>()) {
      const gp_Pnt start = PointOf(edge->GetStartVertex()), end = PointOf(edge->GetEndVertex());
      if (std::min(start.Distance(iFrom) + end.Distance(iTo), start.Distance(iTo) + end.Distance(iFrom)) < 1e-6) return edge;
    }
    return nullptr;
  }
  // One ribbon for all edges. Places that aren't vertices give the radius elsewhere.
  ZorBody* Round(ZorBody* iBody, const ZorListPtr<ZorEdge>& iEdges, const std::vector<Radius>& iRadii, int iMode,
                 bool iIsAlone = false) {
    ZorListPtr<ZorDynFilletRadius> radii;
    std::vector<std::unique_ptr<ZorDynFilletRadius>> own;
    for (const Radius& radius : iRadii) {
      ZorVertex* at = nullptr;
      for (ZorVertex* vertex : iBody->GetCells<ZorVertex>())
        if (PointOf(vertex).Distance(radius.At) < 1e-6) at = vertex;
      own.push_back(std::make_unique<ZorDynFilletRadius>(radius.Size, at));
      radii.Append(own.back().get());
    }
    ZorDynEdgeFilletRibbon ribbon(iEdges, radii, 1);
    ZorTopData topData(nullptr, Journal);
    auto* const engine = new ZorDynSolidFilletQel(Factory, &topData, iBody);
    engine->SetRadiusLawMode(iMode);
    engine->DisableRelimitation(iIsAlone);
    ZorDynFillet fillet(Factory, &topData, engine);
    fillet.Append(&ribbon);
    fillet.Run();
    return fillet.GetResult();
  }

  const ZorHandle<ZorQelJournalList> Journal = MakeJournal();
};

// Of a right angle's edge at which the radius grows by a share of the way: what the cone takes, for a radius of one. Its section
// is no circle but touches both faces a radius away.
double AreaUnderCone(double iGrowth) {
  constexpr int steps = 2000;
  double area = 0;
  for (int k = 0; k < steps; ++k) {
    const double y = iGrowth * (k + 0.5) / steps, middle = iGrowth * (1 + iGrowth * y);
    area += iGrowth / steps * (middle - std::sqrt(middle * middle - (y - iGrowth) * (y - iGrowth)));
  }
  return area / (iGrowth * iGrowth);
}

TEST_F(VariableFillets, StraightLawsMakeCones) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 40}));
  const gp_Pnt from(0, 0, 40), to(100, 0, 40);
  for (const auto& [first, last] : {std::pair(4.0, 9.0), {9.0, 4.0}, {2.0, 20.0}}) {
    SCOPED_TRACE(last);
    Journal->ClearFrom(Journal->Next(nullptr));
    ZorBody* const rounded = Round(box, FindEdge(box, from, to), {{from, first}, {to, last}}, 1);
    ASSERT_TRUE(rounded);
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
    const double growth = std::abs(last - first) / 100;
    const double gone = AreaUnderCone(growth) * std::abs(std::pow(last, 3) - std::pow(first, 3)) / (3 * growth);
    EXPECT_NEAR(VolumeOf(ZorGetShapeOfBody(rounded)), 240000 - gone, 1e-3 * gone);
    EXPECT_EQ(rounded->GetCells(2).Size(), 7);
    ExpectCompleteJournal(Journal, {box}, rounded);
  }
}

// The centre of a ball that touches the face at the point, and of two others; how far the second is from being touched too.
struct Touch {
  double Radius, Gap;
};
Touch FindBall(const gp_Pnt& iPoint, const gp_Vec& iNormal, const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond,
               double iMost) {
  const auto distance = [](const gp_Pnt& iAt, const TopoDS_Shape& iFace) {
    return BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(iAt).Vertex(), iFace).Value();
  };
  double low = 0, high = iMost;
  for (int turn = 0; turn < 40; ++turn) {
    const double middle = (low + high) / 2;
    (distance(iPoint.Translated(iNormal * middle), iFirst) > middle + 1e-7 ? low : high) = middle;
  }
  return {high, std::abs(distance(iPoint.Translated(iNormal * high), iSecond) - high)};
}

// Along a straight edge the law is known everywhere. Its smooth form rises by the polynomial without slope or swell at its ends,
// over the centre's way, which is little longer than the edge.
TEST_F(VariableFillets, BallsTouchBothFacesWithTheRadiusThere) {
  ZorBody* const boss =
      ZorCreateBodyFromShape(Factory, Fuse(MakeBox({0, 0, 0}, {100, 60, 20}), MakeBox({0, 0, 20}, {100, 30, 50})));
  const gp_Pnt from(0, 30, 20), to(100, 30, 20);
  for (const auto& [mode, isAlone] : {std::pair(0, false), {1, false}, {1, true}}) {
    SCOPED_TRACE(mode + isAlone);
    ZorBody* const rounded = Round(boss, FindEdge(boss, from, to), {{from, 3}, {to, 12}}, mode, isAlone);
    ASSERT_TRUE(rounded);
    const TopoDS_Shape wall = ShapeAlone(FacesAt(boss, {{50, 30, 40}})[1]), floor = ShapeAlone(FacesAt(boss, {{50, 50, 20}})[1]);
    int count = 0;
    for (ZorFace* face : rounded->GetCells<ZorFace>()) {
      const TopoDS_Face strip = TopoDS::Face(TopExp_Explorer(ShapeAlone(face), TopAbs_FACE).Current());
      const BRepAdaptor_Surface surface(strip);
      if (surface.GetType() == GeomAbs_Plane) continue;
      double low[2], high[2];
      BRepTools::UVBounds(strip, low[0], high[0], low[1], high[1]);
      std::mt19937 random(40000);
      std::uniform_real_distribution<double> share(0.05, 0.95);
      for (int k = 0; k < 20; ++k, ++count) {
        gp_Pnt point;
        gp_Vec u, v;
        surface.D1(low[0] + share(random) * (high[0] - low[0]), low[1] + share(random) * (high[1] - low[1]), point, u, v);
        gp_Vec normal = (u ^ v).Normalized();
        if (normal.Z() + normal.Y() < 0) normal.Reverse();
        const Touch ball = FindBall(point, normal, wall, floor, 40);
        EXPECT_LT(ball.Gap, 2e-3);
        const double x = point.Translated(normal * ball.Radius).X() / 100, smooth = x * x * x * (10 - 15 * x + 6 * x * x);
        EXPECT_NEAR(ball.Radius, 3 + 9 * (mode == 1 ? x : smooth), mode == 1 ? 5e-3 : 5e-2);
      }
    }
    EXPECT_EQ(count, 20);
  }
}

// Three edges of a corner with one radius there and others at their far ends, two of them beside a third that stays sharp, and a
// rim that goes round: what comes is smooth all round, and valid.
TEST_F(VariableFillets, MeetTheirNeighbours) {
  const gp_Pnt corner(0, 0, 40), ends[] = {{100, 0, 40}, {0, 60, 40}, {0, 0, 0}};
  const TopoDS_Shape block = MakeBox({0, 0, 0}, {100, 60, 40});
  const auto countSharp = [](const ZorBody* iBody) {
    int count = 0;
    for (const ZorEdge* edge : iBody->GetCells<ZorEdge>()) {
      ZorListPtrZorFace faces;
      TopologicalBasic::GetBnddFaces(edge, iBody, faces);
      ZorTopSharpness sharpness;
      TopologicalBasic::GetGlobalSharpness(nullptr, edge, faces[1], faces[2], sharpness, nullptr, nullptr);
      count += sharpness.Kind == 1;
    }
    return count;
  };
  struct {
    const char* Name;
    TopoDS_Shape Solid;
    int Edges, Faces, Sharp;  // those that stay, the strips' far ends, and the one between two strips
  } const cases[] = {{"corner", block, 3, 10, 9 + 3}, {"mitre", block, 2, 8, 10 + 2 + 1}};
  for (const auto& [name, solid, edges, faces, sharp] : cases)
    for (const int mode : {0, 1}) {
      SCOPED_TRACE(name);
      ZorBody* const body = ZorCreateBodyFromShape(Factory, solid);
      ZorListPtr<ZorEdge> asked;
      std::vector<Radius> radii{{corner, 6}};
      for (int k = 0; k < edges; ++k) {
        asked.Append(FindEdge(body, corner, ends[k]));
        radii.push_back({ends[k], 3.0 + 2 * k});
      }
      ZorBody* const rounded = Round(body, asked, radii, mode);
      ASSERT_TRUE(rounded);
      EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
      EXPECT_EQ(rounded->GetCells(2).Size(), faces);
      EXPECT_EQ(countSharp(rounded), sharp);
    }
  ZorBody* const plate = ZorCreateBodyFromShape(Factory, Cut(block, MakeCylinder({50, 30, -10}, 15, 60)));
  ZorListPtr<ZorEdge> rim;
  std::vector<Radius> radii;
  for (ZorEdge* edge : plate->GetCells<ZorEdge>()) {
    const gp_Pnt start = PointOf(edge->GetStartVertex());
    if (std::abs(start.Z() - 40) > 1e-6 || std::abs(start.Distance({50, 30, 40}) - 15) > 1e-6 ||
        std::abs(PointOf(edge->GetEndVertex()).Z() - 40) > 1e-6)
      continue;
    rim.Append(edge);
    radii.push_back({start, radii.empty() ? 2.0 : 5.0});
  }
  ASSERT_EQ(rim.Size(), 2);
  ZorBody* const rounded = Round(plate, rim, radii, 0);
  ASSERT_TRUE(rounded);
  EXPECT_TRUE(IsValid(ZorGetShapeOfBody(rounded)));
  EXPECT_EQ(countSharp(rounded), 14);
}

// The rim of a plate with round corners: one edge of it, or with all that it goes on in.
TEST_F(VariableFillets, FollowSmoothEdgesOnlyWhenAsked) {
  ZorBody* const box = ZorCreateBodyFromShape(Factory, MakeBox({0, 0, 0}, {100, 60, 20}));
  ZorListPtr<ZorEdge> corners;
  for (const gp_Pnt& foot : {gp_Pnt(0, 0, 0), gp_Pnt(100, 0, 0), gp_Pnt(100, 60, 0), gp_Pnt(0, 60, 0)})
    corners.Append(FindEdge(box, foot, foot.Translated({0, 0, 20})));
  ZorBody* const plate = Round(box, corners, {{{50, 30, 10}, 15}}, 0);
  ASSERT_TRUE(plate);
  const ZorListPtr<ZorEdge> asked = FindEdge(plate, {15, 0, 20}, {85, 0, 20});
  ZorEdge* const opposite = FindEdge(plate, {15, 60, 20}, {85, 60, 20});
  ASSERT_TRUE(asked[1] && opposite);
  for (const int propagation : {0, 1}) {
    SCOPED_TRACE(propagation);
    ZorDynFilletRadius radius(2);
    ZorDynEdgeFilletRibbon ribbon(asked, &radius, propagation);
    ZorTopData topData(nullptr, Journal);
    ZorDynFillet fillet(Factory, &topData, new ZorDynSolidFilletQel(Factory, &topData, plate));
    fillet.Append(&ribbon);
    EXPECT_EQ(ErrorOf([&] { fillet.Run(); }), "");
    ASSERT_TRUE(fillet.GetResult());
    EXPECT_TRUE(IsValid(ZorGetShapeOfBody(fillet.GetResult())));
    EXPECT_FALSE(fillet.GetResult()->Contains(asked[1]));
    EXPECT_EQ(bool(fillet.GetResult()->Contains(opposite)), propagation == 0);
  }
}

}  // namespace
