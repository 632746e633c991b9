/*
 * Runs the body factory on edges and faces of real parts and compares the results with what Open
 * CASCADE tells about the same shapes. Each test reads a part, walks a sample of its edges or
 * faces, turns each into a body and passes it with points on it to Build or BuildFromList. Both go
 * through Checked, which also compares the journal with the cells built. The returned bodies are
 * then measured by normal, distance, span or length. Circles are read back from the factory
 * itself, so that check has to follow its construction at once.
 */
#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <gce_MakeCirc.hxx>
#include <optional>

#include "Fixture.h"
#include "ZorIBasicBodyFactory.h"
#include "support/Models.h"
#include "support/Solids.h"

using F = ZorIBasicBodyFactory;

// Lines, circles, planes and points on the edges and faces of parts. The engine tells tangents, normals, centres and radii.
class ConstructionsOnParts : public BasicTopology, public testing::WithParamInterface<const char*> {
 protected:
  static ZorMathPoint Of(const gp_Pnt& iPoint) { return {iPoint.X(), iPoint.Y(), iPoint.Z()}; }
  static ZorMathVector Of(const gp_Vec& iVector) { return {iVector.X(), iVector.Y(), iVector.Z()}; }
  // Hides the base's other overloads of Point inside this class, so here a point is made from a
  // ZorMathPoint.
  ZorBody* Point(const ZorMathPoint& iPoint) { return BasicTopology::Point(iPoint); }

  // The journal tells every face of what was built, or every edge with the ends of an open wire, or every vertex.
  ZorBody* Build(F::ZorIBasicBodyType iType, F::ZorIBasicBodySubType iSubType, const std::vector<ZorBody*>& iBodies,
                 const std::vector<double>& iValues = {}, short iOrientation = 1) {
    SCOPED_TRACE("type " + std::to_string(iType) + ", subtype " + std::to_string(iSubType));
    // Slots that the caller leaves out stay null. The lists may hold at most four bodies and three
    // values, the sizes of these arrays.
    const ZorBody* bodies[4] = {};
    const double* values[3] = {};
    std::copy(iBodies.begin(), iBodies.end(), bodies);
    // Values go in by address, so a given 0 differs from an absent value: {0, 0, 7} fills three
    // slots and {} none. The addresses point into iValues, which lives until the call returns.
    for (std::size_t i = 0; i < iValues.size(); i++) values[i] = &iValues[i];
    return Checked([&](ZorTopData* data) {
      return Bodies->CreateBasicBody(data, iType, iSubType, bodies[0], bodies[1], bodies[2], bodies[3], values[0], values[1],
                                     values[2], iOrientation, F::GeoEuclidean, nullptr);
    });
  }
  // For constructions on a list of points of no fixed number; the checks are the same as in Build.
  ZorBody* BuildFromList(F::ZorIBasicBodyType iType, F::ZorIBasicBodySubType iSubType, const ZorListPtrZorBody& iBodies) {
    SCOPED_TRACE("type " + std::to_string(iType) + ", subtype " + std::to_string(iSubType));
    return Checked([&](ZorTopData* data) {
      return Bodies->CreateBasicBody(data, iType, iSubType, &iBodies, nullptr, nullptr, F::GeoEuclidean, nullptr);
    });
  }
  template <class Call>
  ZorBody* Checked(const Call& iCall) {
    // A journal for this one call, so that entries of earlier constructions can't vouch for the
    // cells of this one.
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Newest));
    ZorTopData data(Newest, journal);
    ZorBody* built = nullptr;
    // An error is noted with its text and doesn't end the function; the null check below does that
    // when no body came out.
    EXPECT_EQ(ErrorOf([&] { built = iCall(&data); }), "");
    if (!built) {
      ADD_FAILURE() << "nothing was built";
      return nullptr;
    }
    ZorListPtr<ZorGeometry> lasts;
    for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry))
      for (ZorGeometry* last : entry->CastToReportItem()->GetLastObjs()) lasts.Append(last);
    // The highest dimension present decides which cells must be told: 2 for faces, 1 for edges, 0
    // for vertices.
    const int highest = built->GetCells(2).Size() > 0 ? 2 : built->GetCells(1).Size() > 0 ? 1 : 0;
    const auto isTold = [&](const ZorCell* cell) { return std::find(lasts.begin(), lasts.end(), cell) != lasts.end(); };
    for (const ZorCell* cell : built->GetCells(highest)) EXPECT_TRUE(isTold(cell));
    if (highest == 1) {
      ZorListPtrZorGeometry cells;
      ZorVertex *start = nullptr, *end = nullptr;
      ZorTopBasicTools::GetWireCells(built, cells, start, end);
      // Both ends still null after GetWireCells means a closed wire, which has no end vertices to
      // tell.
      const bool isClosed = !start && !end;
      EXPECT_TRUE(isClosed || (isTold(start) && isTold(end)));
    }
    return built;
  }
  // The circle that the edge runs along, however the part describes it.
  static std::optional<gp_Circ> FindCircle(const BRepAdaptor_Curve& iCurve) {
    const auto at = [&](double ratio) {
      return iCurve.Value(iCurve.FirstParameter() + ratio * (iCurve.LastParameter() - iCurve.FirstParameter()));
    };
    // The third place is at 0.8 and not at 1, because on a closed edge the end falls on the start.
    // A full circle is sampled at 0, 144 and 288 degrees.
    const gce_MakeCirc circle(at(0), at(0.4), at(0.8));
    // Three places in line give no circle, and a radius above 10000 counts as too flat to be one.
    if (!circle.IsDone() || circle.Value().Radius() > 1e4) return std::nullopt;
    // Any three places off a line lie on some circle, so four more have to confirm it.
    for (const double ratio : {0.1, 0.3, 0.6, 0.95})
      if (circle.Value().Distance(at(ratio)) > 1e-6) return std::nullopt;
    return circle.Value();
  }
  static bool IsStraight(const BRepAdaptor_Curve& iCurve) {
    const gp_Pnt from = iCurve.Value(iCurve.FirstParameter()), to = iCurve.Value(iCurve.LastParameter());
    // A closed edge has no chord to compare with, and gp_Dir throws on a vector of length zero.
    if (from.Distance(to) < 1e-6) return false;
    const gp_Lin line(from, gp_Dir(gp_Vec(from, to)));
    for (const double ratio : {0.1, 0.3, 0.5, 0.8})
      if (line.Distance(iCurve.Value(iCurve.FirstParameter() + ratio * (iCurve.LastParameter() - iCurve.FirstParameter()))) >
          1e-4)
        return false;
    return true;
  }
  // Without a plane the result is the zero vector, whose product with a direction is 0, so the
  // comparisons with 1 fail.
  static ZorMathVector NormalOf(const ZorBody* iPlane) {
    const auto* const plane = iPlane ? dynamic_cast<const ZorPlane*>(iPlane->GetCells<ZorFace>()[1]->GetSurface()) : nullptr;
    return plane ? ZorMathVector(plane->GetMathPlane().GetNormal()) : ZorMathVector();
  }
  // Projects the way from the plane's origin to the point onto the normal. The value -1 stands for
  // no plane; no distance can equal it.
  static double DistanceToPlane(const ZorBody* iPlane, const ZorMathPoint& iPoint) {
    const auto* const plane = iPlane ? dynamic_cast<const ZorPlane*>(iPlane->GetCells<ZorFace>()[1]->GetSurface()) : nullptr;
    return plane ? std::abs((iPoint - plane->GetMathPlane().GetOrigin()) * plane->GetMathPlane().GetNormal()) : -1;
  }
  // A missing line gives a zero span. Multiplied by a unit direction the span tells length and
  // direction at once: a line of length 7 yields 7 or -7 only if it is parallel.
  static ZorMathVector SpanOf(const ZorBody* iLine) {
    ZorMathPoint start, end;
    if (iLine) ZorTopBasicTools::GetWireEndPoints(iLine, start, end);
    return end - start;
  }
  // Takes no body, because GetCircularData is asked of the factory after a circle was built; call
  // it right after Build. The tolerance grows with the size: a radius of 9 allows 1e-4.
  void ExpectCircle(const gp_Circ& iExpected) const {
    ZorMathPoint center;
    double radius = 0, start = 0, end = 0;
    ZorMathDirection first, second;
    EXPECT_TRUE(Bodies->GetCircularData(center, radius, first, second, start, end));
    ExpectNear(center, Of(iExpected.Location()), 1e-5 * (1 + iExpected.Radius()));
    EXPECT_NEAR(radius, iExpected.Radius(), 1e-5 * (1 + iExpected.Radius()));
  }

  const ZorIBasicBodyFactory_var Bodies = Factory;
};
INSTANTIATE_TEST_SUITE_P(Parts, ConstructionsOnParts, testing::Values("part-1", "part-3", "part-5", "part-11"));

TEST_P(ConstructionsOnParts, OnEdges) {
  const TopoDS_Shape part = ReadPart(GetParam());
  if (part.IsNull()) GTEST_SKIP() << "no such part beside the project";
  // The map holds an edge once, even where two faces share it, and counts from 1.
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(part, TopAbs_EDGE, edges);
  int circles = 0, others = 0;
  for (int i = 1; i <= edges.Size(); i++) {
    const TopoDS_Edge edge = TopoDS::Edge(edges(i));
    // A degenerated edge has no curve in space to measure.
    if (BRep_Tool::Degenerated(edge)) continue;
    const BRepAdaptor_Curve curve(edge);
    const bool isLine = IsStraight(curve);
    const std::optional<gp_Circ> circle = isLine ? std::nullopt : FindCircle(curve);
    // Tests the 1st, 9th, 17th and so on of each kind. Circles have a counter of their own, so a
    // part full of other edges still gets its circles tested.
    if ((circle ? circles : others)++ % 8) continue;
    SCOPED_TRACE("edge " + std::to_string(i));
    const double from = curve.FirstParameter(), to = curve.LastParameter();
    gp_Pnt at;
    gp_Vec tangent;
    // The place at 55 percent of the parameter range, with the derivative there as tangent.
    curve.D1(0.45 * from + 0.55 * to, at, tangent);
    const ZorMathDirection along = Of(tangent);
    ZorBody* const wire = ZorCreateBodyFromShape(Factory, edge);
    ZorBody *const middle = Point(Of(at)), *const first = Point(Of(curve.Value(0.8 * from + 0.2 * to))),
                   *const last = Point(Of(curve.Value(0.2 * from + 0.8 * to)));

    // The product is 7 only for a line of length 7 along the tangent. Either sense is accepted.
    EXPECT_NEAR(std::abs(SpanOf(Build(F::TypeLinear, F::SubTypeTangent, {middle, wire}, {0, 0, 7})) * along), 7, 1e-5);
    const ZorBody* const across = Build(F::TypePlanar, F::SubTypeNormal, {middle, wire});
    EXPECT_NEAR(std::abs(NormalOf(across) * along), 1, 1e-6);
    EXPECT_NEAR(DistanceToPlane(across, Of(at)), 0, 1e-5);

    ZorListPtrZorBody points;
    for (ZorBody* point : {first, middle, last}) points.Append(point);
    for (const auto& [type, subType] :
         {std::pair(F::TypeLinear, F::SubTypeMultiPoints), {F::TypeSpline, F::SubTypeWilsonFohler}}) {
      if (isLine && type == F::TypeSpline) continue;
      const ZorBody* const through = BuildFromList(type, subType, points);
      ASSERT_TRUE(through);
      double length = 0;
      // The line through three points has several edges, so the lengths are added up.
      for (const ZorEdge* piece : through->GetCells<ZorEdge>()) length += piece->GetLength();
      const double polyline = at.Distance(curve.Value(0.8 * from + 0.2 * to)) + at.Distance(curve.Value(0.2 * from + 0.8 * to));
      if (type == F::TypeLinear) {
        EXPECT_NEAR(length, polyline, 1e-6);
      } else {
        // No curve through the three points is shorter than the polyline, and the upper bound
        // catches loops and detours. On a full circle the arc from 20 to 80 percent measures 3.77
        // radii against 3.20 for the polyline, a ratio of 1.18.
        EXPECT_GE(length, polyline - 1e-6);
        EXPECT_LE(length, 1.6 * polyline);
      }
    }
    // A straight edge runs along its tangent everywhere, so there is no single place to find.
    if (isLine) continue;

    // Where the edge runs along its own tangent: there, and perhaps elsewhere.
    const auto hits = [&](const ZorBody* found) {
      // Stays infinite when nothing was found, so the comparison with 1e-3 fails.
      double nearest = ZorMathInfinite;
      if (found)
        for (const ZorVertex* vertex : found->GetCells<ZorVertex>())
          nearest = std::min(nearest, vertex->GetMathPoint().DistanceTo(Of(at)));
      return nearest;
    };
    const ZorBody* tangents = nullptr;
    EXPECT_EQ(ErrorOf([&] { tangents = ZorCreateTopPointsTgtOnWire(Factory, &Data, wire, along); }), "") << curve.GetType();
    EXPECT_LT(hits(tangents), 1e-3);
    // The same search through the factory, with the direction given as a line from the origin.
    EXPECT_LT(hits(Build(F::TypePoint, F::SubTypeTangent, {wire, Polyline({{0, 0, 0}, ZorMathPoint() + along * 5.0})})), 1e-3);

    if (!circle) continue;
    const ZorMathPoint center = Of(circle->Location());
    // A line through the centre, square to the circle's plane, tells the factory which plane to
    // use.
    ZorBody *const middlePoint = Point(center), *const axis =
                                                    Polyline({center, center + Of(gp_Vec(circle->Axis().Direction())) * 5.0});
    Build(F::TypeCircular, F::SubTypeMultiPoints, {first, middle, last});
    ExpectCircle(*circle);
    Build(F::TypeCircular, F::SubTypeCenterPoint, {middlePoint, middle, axis});
    ExpectCircle(*circle);
    Build(F::TypeCircular, F::SubTypeCenterRadius, {middlePoint, axis}, {circle->Radius()});
    ExpectCircle(*circle);
    const ZorBody* const plane = Build(F::TypePlanar, F::SubTypeCurve, {wire});
    EXPECT_NEAR(std::abs(NormalOf(plane) * Of(gp_Vec(circle->Axis().Direction()))), 1, 1e-6);
    // The three points lie in the plane of the circle, so their mean plane has to hold the centre
    // too.
    EXPECT_NEAR(DistanceToPlane(BuildFromList(F::TypePlanar, F::SubTypeMeanOfPoints, points), center), 0, 1e-4);
  }
  // The first circle found is always tested, so a count above 0 proves that the circle checks have
  // run.
  EXPECT_GT(circles, 0);
}

TEST_P(ConstructionsOnParts, OnFaces) {
  const TopoDS_Shape part = ReadPart(GetParam());
  if (part.IsNull()) GTEST_SKIP() << "no such part beside the project";
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(part, TopAbs_FACE, faces);
  int compared = 0;
  // Takes at most 20 faces, spread over the part: 100 faces give a step of 6 and the faces 1, 7,
  // up to 97.
  for (int i = 1; i <= faces.Size(); i += 1 + faces.Size() / 20) {
    SCOPED_TRACE("face " + std::to_string(i));
    const TopoDS_Face face = TopoDS::Face(faces(i));
    const std::optional<FacePoint> inside = FindPointInside(face);
    // A face without a point found inside is passed over and not counted.
    if (!inside) continue;
    const ZorMathPoint at = Of(inside->Point);
    const ZorMathVector normal = Of(inside->Outwards);
    ZorBody *const shell = ZorCreateBodyFromShape(Factory, face), *const point = Point(at);
    EXPECT_NEAR(std::abs(SpanOf(Build(F::TypeLinear, F::SubTypeNormal, {point, shell}, {0, 0, 7})) * normal), 7, 1e-5);
    const ZorBody* const tangent = Build(F::TypePlanar, F::SubTypeTangent, {point, shell});
    EXPECT_NEAR(std::abs(NormalOf(tangent) * normal), 1, 1e-6);
    EXPECT_NEAR(DistanceToPlane(tangent, at), 0, 1e-5);
    if (BRepAdaptor_Surface(face).GetType() == GeomAbs_Plane) {
      // The face's own plane is moved by 12, so the point on the face lies 12 away from the
      // result.
      EXPECT_NEAR(DistanceToPlane(Build(F::TypePlanar, F::SubTypeOffset, {shell}, {12}), at), 12, 1e-6);
      const ZorBody* const circle = Build(F::TypeCircular, F::SubTypeCenterRadius, {point, shell}, {0.5});
      ASSERT_TRUE(circle);
      // The circumference for radius 0.5 is 2 pi * 0.5 = pi.
      EXPECT_NEAR(circle->GetCells<ZorEdge>()[1]->GetLength(), ZorPI, 1e-6);
    }
    compared++;
  }
  // Guards against a loop that passes over nearly everything and still succeeds.
  EXPECT_GT(compared, 4);
}
