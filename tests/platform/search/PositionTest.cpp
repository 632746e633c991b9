/*
 * Tells on which side of a face's border a place lies: -1 inside, 0 on the border within 0.001, 1
 * outside, with the edge and the parameter on it for the border. A plate with a hole gives cases
 * worked out by hand, and faces of real parts are compared with the engine's classifier. The last
 * test searches a list of faces for one that carries a vertex. In these tests a point is first
 * turned into a parameter of the surface, which is then placed against the borders of the face.
 */
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepClass_FaceClassifier.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <random>

#include "cut/ZorTopologicalOperator.h"
#include "search/ZorFacePosition.h"
#include "support/Models.h"
#include "support/Operators.h"

namespace {

class Positions : public Operators {
 protected:
  // A plate of 100 x 60 x 10 with a hole of radius 10 through its middle.
  ZorBody* MakePlate() const {
    const TopoDS_Shape block = BRepPrimAPI_MakeBox(100, 60, 10).Shape();
    // The cylinder runs from z = -1 to 11 and so sticks out on both sides, which keeps its ends
    // from coinciding with the faces of the block.
    const TopoDS_Shape hole = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(50, 30, -1), gp_Dir(0, 0, 1)), 10, 12).Shape();
    return ZorCreateBodyFromShape(Factory, BRepAlgoAPI_Cut(block, hole).Shape());
  }
  // Gives the first face whose surface passes through the point and which has it inside or on the
  // border, or null. On a shared edge the order of the faces decides. The surface alone is not
  // enough, as it reaches beyond the face.
  static ZorFace* FaceThrough(const ZorBody* iBody, const ZorMathPoint& iPoint) {
    for (ZorFace* face : iBody->GetCells<ZorFace>())
      if (ZorSurParam param; face->GetSurface()->GetParam(iPoint, param) && ZorFindPosition(face, param).Side <= 0) return face;
    return nullptr;
  }
};

TEST_F(Positions, InAFaceWithAHole) {
  const ZorFace* top = FaceThrough(MakePlate(), {10, 10, 10});
  ASSERT_NE(top, nullptr);
  // The pairs at 0.0009 and 0.0011 stand on either side of the tolerance of 0.001. At the hole,
  // whose rim is at x = 60, the signs turn round: 60.0011 is in the face and 59.9989 is outside.
  const struct {
    ZorMathPoint Point;
    int Side;
  } cases[] = {{{10, 10, 10}, -1},      {{50, 30, 10}, 1},       {{-5, 30, 10}, 1},       {{100, 30, 10}, 0},
               {{100.0009, 30, 10}, 0}, {{100.0011, 30, 10}, 1}, {{99.9989, 30, 10}, -1}, {{60.0009, 30, 10}, 0},
               {{60.0011, 30, 10}, -1}, {{59.9989, 30, 10}, 1},  {{0, 0, 10}, 0}};
  for (const auto& [point, side] : cases) {
    SCOPED_TRACE(testing::Message() << point.X << ", " << point.Y);
    ZorSurParam param;
    ASSERT_NE(top->GetSurface()->GetParam(point, param), 0);
    ZorEdge* edge = nullptr;
    ZorCrvParam onEdge;
    EXPECT_EQ(ZorTopologicalOperator(Factory, nullptr).CalculatePosition(top, param, edge, onEdge), side);
    // An edge is given on the border and nowhere else.
    ASSERT_EQ(edge != nullptr, side == 0);
    if (edge) {
      EXPECT_LE(edge->GetEdgeCurve()->Eval(onEdge).Point.DistanceTo(point), 0.001);
    }
  }
}

// The engine's own classifier and distances, on every face of a part.
TEST_F(Positions, AgreeWithTheEngineOnParts) {
  std::vector<ZorFace*> faces;
  for (const char* name : {"part-1", "part-3"}) {
    const TopoDS_Shape part = ReadPart(name);
    if (part.IsNull()) GTEST_SKIP() << "no shared models";
    for (ZorFace* face : ZorCreateBodyFromShape(Factory, part)->GetCells<ZorFace>()) faces.push_back(face);
  }
  std::mt19937 random(5);
  // The ratios go a tenth beyond the limits at each end, to get places that are outside for
  // certain.
  std::uniform_real_distribution<double> ratio(-0.1, 1.1);
  int outside = 0, inside = 0;
  for (ZorFace* face : faces) {
    ZorListPtr<ZorCell> cells(face);
    // With the face alone in a body, the first face of that body's shape is the engine's
    // counterpart of it.
    ZorBody* alone = Factory->CreateBody();
    ZorDomain* shell = alone->CreateDomain(2);
    shell->AddCell(face, 1);
    alone->AddDomain(shell);
    const TopoDS_Face engineFace = TopoDS::Face(TopExp_Explorer(ZorGetShapeOfBody(alone), TopAbs_FACE).Current());
    const ZorSurface* surface = face->GetSurface();
    // The first four rounds take the corners (0, 0), (0, 1), (1, 0) and (1, 1) of the limits, the
    // others random places.
    for (int i = 0; i < 20; i++) {
      // The corners too: level with the ends of all edges that touch the limits.
      const ZorSurParam param =
          i < 4 ? face->GetLimits()->GetParam(i / 2, i % 2) : face->GetLimits()->GetParam(ratio(random), ratio(random));
      // Surface parameters are scaled against those of the engine, so they are divided before the
      // classifier gets them.
      const gp_Pnt2d engineParam(param.U / surface->GetScaleU(), param.V / surface->GetScaleV());
      const BRepClass_FaceClassifier classifier(engineFace, engineParam, 1e-9);
      const ZorFacePosition position = ZorFindPosition(face, param);
      // The classifier works with a far finer tolerance and may see such a place as in or out. The
      // edge is checked instead: its point must be within 0.001 of the place.
      if (position.Side == 0) {
        const ZorMathPoint point = surface->EvalPoint(param);
        EXPECT_LE(position.Edge->GetEdgeCurve()->Eval(position.Param).Point.DistanceTo(point), 0.001);
        continue;
      }
      EXPECT_EQ(position.Side, classifier.State() == TopAbs_IN ? -1 : 1);
      (position.Side > 0 ? outside : inside)++;
    }
  }
  // Both sides must turn up often, or the agreement would mean little.
  EXPECT_GT(outside, 300);
  EXPECT_GT(inside, 300);
}

TEST_F(Positions, FirstFaceOfTheListCarriesTheVertex) {
  const ZorBody* plate = MakePlate();
  ZorFace *top = FaceThrough(plate, {10, 10, 10}), *side = FaceThrough(plate, {10, 0, 5});
  ZorListPtr<ZorFace> faces = plate->GetCells<ZorFace>();
  // The vertex is on the edge that the top shares with the side at y = 0, so either face is a
  // right answer.
  const ZorVertex* onBorder = CellOf<ZorVertex>(MakeVertex({20, 0, 10}));
  ZorSurParam param;
  ZorEdge* border = nullptr;
  ZorCrvParam borderParam;
  const int first = ZorFindFaceOfPoint(faces, onBorder, param, border, borderParam);
  // The result is a position in the list that counts from 1, and 0 means that no face carries the
  // vertex.
  ASSERT_GT(first, 0);
  ZorFace* found = faces[first];
  EXPECT_TRUE(found == top || found == side);
  ASSERT_NE(border, nullptr);
  // The edge must border the face that was found, in either sense.
  EXPECT_EQ(std::abs(border->GetSide(found)), 1);
  ExpectNear(found->GetSurface()->EvalPoint(param), {20, 0, 10}, 0.001);
  ExpectNear(border->GetEdgeCurve()->Eval(borderParam).Point, {20, 0, 10}, 0.001);

  faces.Remove(found);  // then it is the other face's
  const int second = ZorFindFaceOfPoint(faces, onBorder, param, border, borderParam);
  ASSERT_GT(second, 0);
  EXPECT_EQ(faces[second], found == top ? side : top);
  // With both faces of that edge gone no face is left to carry the vertex.
  faces.RemoveAt(second);
  EXPECT_EQ(ZorFindFaceOfPoint(faces, onBorder, param, border, borderParam), 0);

  // A corner of the block still has its side at x = 0 or 100 in the list, and a vertex of the hole
  // still has the wall of the hole.
  EXPECT_GT(ZorFindFaceOfPoint(faces, CellOf<ZorVertex>(plate), param, border, borderParam), 0);  // one of the body's own
  EXPECT_NE(border, nullptr);
  // This point is in the empty middle of the hole, on no face.
  EXPECT_EQ(ZorFindFaceOfPoint(faces, CellOf<ZorVertex>(MakeVertex({50, 30, 5})), param, border, borderParam), 0);
}

}  // namespace
