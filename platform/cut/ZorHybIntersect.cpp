/*
 * Finds where two bodies meet and builds a new body of wires and lone vertices from it.
 * RunOperator gets a section shape from the engine by way of FindSection and hands it to
 * Intersection::Import. There each edge gets its supports and a sense, MakeWays chains the edges
 * into wires, and vertices without edges become domains of their own. The result stays null when
 * nothing is left to keep.
 */
#include "cut/ZorHybIntersect.h"

#include <BRepAlgoAPI_Section.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>

#include "cut/EngineWays.h"
#include "cut/NearFaces.h"
#include "engine/EngineProgress.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeImport.h"
#include "engine/ZorShapeParts.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

namespace {

constexpr double Tangent = 1e-4;  // sine between normals of skins that only touch

// Common edges and vertices of both shapes.
TopoDS_Shape FindSection(const ZorBody* iFirst, const ZorBody* iSecond, const EngineWay& iWay) {
  const double reach = 2 * iFirst->GetFactory()->GetResolution() + iWay.Fuzzy;
  TopoDS_Shape shapes[] = {ShapeOf(iFirst), ShapeOf(iSecond)};
  // Between skins and solids, just the faces near the other body go to the engine, which spares it
  // the rest. If either side has none, the bodies miss each other and an empty compound says so.
  if (iFirst->GetDimension() >= 2 && iSecond->GetDimension() >= 2) {
    const NearFaces first(iFirst, iSecond, reach), second(iSecond, iFirst, reach);
    if (first.Near.empty() || second.Near.empty()) return CompoundOf({});
    shapes[0] = CompoundOf(first.Near);
    shapes[1] = CompoundOf(second.Near);
  }
  // The last argument puts off the computation until Build, so that the options set in between
  // take effect.
  BRepAlgoAPI_Section section(shapes[iWay.IsExchanged ? 1 : 0], shapes[iWay.IsExchanged ? 0 : 1], false);
  section.Approximation(true);
  section.ComputePCurveOn1(true);
  section.ComputePCurveOn2(true);
  // Keeps the engine from changing its input shapes, which still belong to the two bodies and are
  // used again on another attempt.
  section.SetNonDestructive(true);
  section.SetFuzzyValue(iWay.Fuzzy);
  section.Build(EngineProgress());
  if (section.HasErrors()) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllTopo);
  return section.Shape();
}

class Intersection {
 public:
  // Factory, bodies and journal are borrowed and must outlive this object. The journal may be
  // null; then nothing is reported.
  Intersection(ZorGeoFactory* iFactory, const ZorBody* iFirst, const ZorBody* iSecond, ZorQelJournalList* ioJournal)
      : _Factory(iFactory), _Bodies{iFirst, iSecond}, _Journal(ioJournal) {}

  ZorBody* Import(const TopoDS_Shape& iSection) {
    ZorShapeImport import(_Factory);
    const ZorTemporary<ZorBody> loose(import.ImportBody(iSection));
    import.Keep();
    // All edges must have been added before MakeWays runs, since it chooses among those that are
    // left in _Edges and empties the list.
    for (ZorEdge* edge : loose->GetCells<ZorEdge>())
      if (edge->GetLength() > _Factory->GetResolution()) AddEdge(edge);
    ZorBody* const result = _Factory->CreateBody();
    for (const std::vector<ZorCellUse>& way : MakeWays()) result->AddDomain(ZorTopBuilder(_Factory).CreateWire(way));
    for (ZorVertex* vertex : result->GetCells<ZorVertex>()) Link(vertex);
    for (ZorVertex* vertex : loose->GetCells<ZorVertex>())
      if (vertex->GetEdges().empty()) AddVertex(vertex->GetMathPoint(), result);
    return result;
  }

 private:
  ZorBodyPlace FindPlace(int iBody, const ZorMathPoint& iPoint, double iTolerance) const {
    // A computed curve runs only near the true intersection, so its own tolerance widens the
    // search. Without it the middle of a loosely fitted edge could miss the body and lose its
    // support.
    return ZorFindNearestOnBody(_Bodies[iBody], iPoint, 2 * _Factory->GetResolution() + iTolerance);
  }
  void Report(const ZorListPtr<ZorGeometry>& iOrigins, ZorCell* iNew) const {
    if (_Journal) _Journal->ReportCreation(iOrigins, iNew);
  }

  // Of the faces round a place, or along the wire there: what the way is measured with.
  struct Lead {
    ZorMathVector Normal, Along;
  };
  // Adds up the oriented normals of all faces at the place, so that on a sharp edge between two
  // faces both have their say. A face used with sense -1 counts with its normal turned round.
  Lead FindLead(const ZorBody* iBody, const ZorBodyPlace& iPlace) const {
    Lead lead;
    ZorListPtr<ZorFace> faces = ZorTopTools::GetBorderedFaces(iPlace.Cell, iBody);
    if (auto* const face = dynamic_cast<ZorFace*>(iPlace.Cell)) faces.Append(face);
    for (const ZorFace* face : faces) {
      ZorSurParam param;
      ZorMathDirection normal;
      short sense = 1;
      ZorTopTools::GetShell(iBody, face, &sense);
      if (face->GetSurface()->GetParam(iPlace.Point, param) && face->GetNormal(param, normal))
        lead.Normal += normal * (sense == -1 ? -1.0 : 1.0);
    }
    // Along is set just for an edge without faces, as in a wire, and follows the wire's sense of
    // travel, which may be against that of the edge.
    if (const auto* const edge = dynamic_cast<const ZorEdge*>(iPlace.Cell); edge && faces.Size() == 0)
      for (const ZorDomain* wire : iBody->GetDomains(1, 1))
        if (const short sense = wire->GetOrientation(edge))
          lead.Along = edge->GetTangent(iPlace.CurveParam) * (sense == -1 ? -1.0 : 1.0);
    return lead;
  }

  void AddEdge(ZorEdge* iEdge) {
    ZorCrvParam middle;
    // The middle stands for the whole edge. At the ends other cells meet, and the nearest one
    // there could be a vertex or a neighbour.
    middle.SetParam(0.5, iEdge->GetLimits());
    const ZorMathPoint point = iEdge->GetEdgeCurve()->Eval(middle).Point;
    ZorListPtr<ZorGeometry> origins;
    Lead leads[2];
    for (const int body : {0, 1}) {
      const ZorBodyPlace place = FindPlace(body, point, iEdge->GetEdgeCurve()->GetTolerance());
      if (!place.Cell) continue;
      iEdge->AddSupport(place.Cell, 1, AddCurveOn(iEdge, place.Cell));
      // Where both bodies give the same cell, it is reported once.
      if (origins.Locate(place.Cell) == 0) origins.Append(place.Cell);
      leads[body] = FindLead(_Bodies[body], place);
    }
    Report(origins, iEdge);
    // The order of the factors puts the side that the second normal points to on the left. With
    // first normal z and second normal x, x ^ z is -y, and whoever walks along -y with z upwards
    // has x on the left.
    ZorMathVector way = leads[1].Normal ^ leads[0].Normal;
    // A wire's own direction outranks the normals. The first body is tried last, so its direction
    // holds when both have one.
    for (const Lead& lead : {leads[1], leads[0]})
      if (lead.Along.Norm() > 0) way = lead.Along;
    // Between two single faces with unit normals this is about the sine of the angle between them.
    // At 90 degrees it is 1 in size; below some 0.006 degrees it is under Tangent, and the sign
    // means too little to fix a sense.
    const double along = way * iEdge->GetTangent(middle);
    _Edges.push_back({{iEdge, along < 0 ? short{-1} : short{1}}, std::abs(along) > Tangent});
  }

  // The curve that the engine has found in the parameters of a face.
  ZorPCurve* AddCurveOn(ZorEdge* ioEdge, const ZorCell* iCell) const {
    const auto* const face = dynamic_cast<const ZorFace*>(iCell);
    if (!face) return nullptr;
    ZorSurface* const surface = face->GetSurface();
    // A curve that the edge already has on this surface serves again, so two faces on one surface
    // don't add it twice. Null means that the support goes without a curve, as it does on an edge
    // or vertex.
    if (ZorPCurve* const known = ioEdge->GetEdgeCurve()->GetPCurve(surface)) return known;
    double low = 0, high = 0;
    const Handle(Geom2d_Curve) curve =
        BRep_Tool::CurveOnSurface(TopoDS::Edge(ShapeOf(ioEdge)), EngineSurfaceOf(surface), TopLoc_Location(), low, high);
    if (curve.IsNull()) return nullptr;
    ZorPCurve* const onSurface = _Factory->CreateEnginePCurve(MakeEngineRef(curve), surface, {low, high});
    ioEdge->GetEdgeCurve()->AddMember({onSurface, onSurface->GetLimits(), 1});
    return onSurface;
  }

  // Vertices keep the parameters on both bodies.
  void AddVertex(const ZorMathPoint& iPoint, ZorBody* ioResult) const {
    ZorListPtr<ZorPoint> points;
    ZorBodyPlace places[2];
    for (const int body : {0, 1}) {
      places[body] = FindPlace(body, iPoint, 0);
      // A place on an edge or face has parameters worth keeping, one on a vertex has none. Two
      // such places make a macro point, one gives its point directly, and none leaves a plain
      // point in space.
      const bool isOnGeometry = places[body].Cell && places[body].Cell->GetDimension() > 0;
      if (isOnGeometry) points.Append(places[body].CreatePoint(_Factory));
    }
    ZorPoint* const point = points.Size() == 0   ? _Factory->CreatePoint(iPoint)
                            : points.Size() == 1 ? points[1]
                                                 : _Factory->CreateMacroPoint(points);
    ZorVertex* const vertex = ZorTopBuilder(_Factory).CreateVertex(point);
    Link(vertex);
    // The vertex gets a body of its own just for the domain that comes with it, which is then
    // added to the result.
    const ZorTemporary<ZorBody> alone(ZorTopBuilder(_Factory).CreateBody(ZorListPtr<ZorCell>(vertex)));
    ioResult->AddDomain(alone->GetDomain(1));
  }

  // Serves the ends of wires as well as lone vertices. Each body is searched anew from the
  // vertex's position, and one that has nothing within reach gives neither support nor origin.
  void Link(ZorVertex* ioVertex) const {
    ZorListPtr<ZorGeometry> origins;
    for (const int body : {0, 1}) {
      const ZorBodyPlace place = FindPlace(body, ioVertex->GetMathPoint(), 0);
      if (!place.Cell) continue;
      ioVertex->AddSupport(place.Cell, 1, ioVertex->GetPoint()->GetPointOn(place.Cell->GetGeometry()));
      if (origins.Locate(place.Cell) == 0) origins.Append(place.Cell);
    }
    Report(origins, ioVertex);
  }

  struct Step {
    ZorDirectedEdge Edge;
    bool IsDirected;  // else it may be passed either way: the bodies only touch there
  };
  // From edge to edge in their sense. Where several go on, the straightest does.
  std::vector<std::vector<ZorCellUse>> MakeWays() {
    std::vector<std::vector<ZorCellUse>> ways;
    // Directed edges come first, so that a wire starts from one as long as any are left. Begun
    // with an undirected edge, it could run against its directed neighbours, which may not be
    // turned and so would not join.
    std::ranges::stable_sort(_Edges, [](const Step& a, const Step& b) { return a.IsDirected && !b.IsDirected; });
    // Takes the best continuation at one end of the way out of _Edges and returns it turned as it
    // is to be passed. Forwards it must start at the way's last vertex, backwards it must end at
    // the first. A return value without an Edge says that none fits.
    const auto take = [&](const ZorDirectedEdge& end, bool isForward) {
      const ZorVertex* const vertex = isForward ? end.GetLastVertex() : end.GetFirstVertex();
      const ZorMathVector way = end.GetTangent(isForward ? end.GetLastParam() : end.GetFirstParam());
      auto best = _Edges.end();
      ZorDirectedEdge next;
      double leastTurn = ZorMathInfinite;
      for (auto step = _Edges.begin(); step != _Edges.end(); ++step)
        for (const ZorDirectedEdge& edge : {step->Edge, step->Edge.Reversed()}) {
          if (step->IsDirected && edge.Orientation != step->Edge.Orientation) continue;
          if ((isForward ? edge.GetFirstVertex() : edge.GetLastVertex()) != vertex) continue;
          const double turn = way.GetAngleTo(edge.GetTangent(isForward ? edge.GetFirstParam() : edge.GetLastParam()));
          // Of continuations that turn by 5 and 90 degrees the one with 5 wins. Between equal
          // turns the earlier one stays, and that favours directed edges, which stand first.
          if (turn >= leastTurn) continue;
          leastTurn = turn;
          best = step;
          next = edge;
        }
      // Erasing waits until the search is over, because it would invalidate the iterators that the
      // loop still uses.
      if (best != _Edges.end()) _Edges.erase(best);
      return next;
    };
    while (!_Edges.empty()) {
      std::vector<ZorDirectedEdge> way{_Edges.front().Edge};
      _Edges.erase(_Edges.begin());
      // Ends are compared as vertices, not by position. An edge that closes on itself is a
      // complete way at once, and a closed way takes in no more edges, even if others leave from
      // its vertex.
      const auto isClosed = [&] { return way.front().GetFirstVertex() == way.back().GetLastVertex(); };
      while (!isClosed()) {
        const ZorDirectedEdge next = take(way.back(), true);
        if (!next.Edge) break;
        way.push_back(next);
      }
      // The first edge may lie in the middle of an open wire, so the way also grows backwards from
      // its start. For a closed one this loop doesn't begin.
      while (!isClosed()) {
        const ZorDirectedEdge before = take(way.front(), false);
        if (!before.Edge) break;
        way.insert(way.begin(), before);
      }
      ways.emplace_back(way.begin(), way.end());
    }
    return ways;
  }

  ZorGeoFactory* _Factory;
  const ZorBody* _Bodies[2];
  ZorQelJournalList* _Journal;
  std::vector<Step> _Edges;
};

}  // namespace

int ZorHybIntersect::RunOperator() {
  for (ZorBody* body : _Bodies) ZorTopCheckType::IsBodyOneDimensionValid(body, 1, 3, 0);
  SetResult(nullptr);
  CallEngine("intersection", [&] {
    const TopoDS_Shape section = TryEngineWays(GetFactory()->GetResolution(), [&](const EngineWay& way) {
      TopoDS_Shape found;
      CallEngine("intersection", [&] { found = FindSection(_Bodies[0], _Bodies[1], way); });
      return found;
    });
    // An empty section is no error: the bodies have nothing in common, and the result stays null.
    if (PartsOf(section).empty()) return;
    ZorBody* const result = Intersection(GetFactory(), _Bodies[0], _Bodies[1], GetJournal()).Import(section);
    // If the section held nothing but edges within the resolution, Import returns a body without
    // domains. It is removed, so that callers get null instead of an empty body.
    if (result->GetNumberOfDomains() > 0)
      SetResult(result);
    else
      GetFactory()->Remove(result, 1);
  });
  return 0;
}

ZorHybIntersect* ZorCreateTopIntersect(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond) {
  return iFactory && iFirst && iSecond ? new ZorHybIntersect(iFactory, iTopData, iFirst, iSecond) : nullptr;
}
