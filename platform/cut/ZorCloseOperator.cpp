/*
 * Turns the shells of a skin into solids. `RunOperator` takes the border of each domain by itself,
 * and every loop of it becomes an `Opening`, which remembers the index of its shell.
 * `CloseOpenings` then lays planar faces over them and tells which shells each face touches.
 * Shells that share such a face are merged, and what remains is turned the right way round and
 * wrapped into a volume of its own.
 */
#include "cut/ZorCloseOperator.h"

#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <algorithm>
#include <numeric>

#include "build/ZorTopBoundary.h"
#include "engine/ZorEngineAccess.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

namespace {

constexpr int SamplesOnEdge = 24;

// An opening, run so that a face that closes it lies on its left.
struct Opening {
  std::size_t Shell;
  std::vector<ZorDirectedEdge> Way;
  std::vector<ZorMathPoint> Points;
  ZorMathVector Area;  // of the polygon, along its normal
  ZorMathPlane Plane;

  Opening(std::size_t iShell, const ZorDomain* iBorder) : Shell(iShell) {
    // Each edge goes in front of those before it and is reversed, so a loop a, b, c becomes c, b,
    // a with every edge run backwards.
    for (const ZorDirectedEdge& edge : ZorGetDirectedEdges(iBorder)) Way.insert(Way.begin(), edge.Reversed());
    for (const ZorDirectedEdge& edge : Way)
      for (int i = 0; i < SamplesOnEdge; i++) {
        ZorCrvParam param;
        // Stops at 23/24, since the next edge begins where this one ends. An edge that runs
        // against its curve is sampled from the far end: i = 6 gives 0.25 along the curve and 0.75
        // against it.
        const double ratio = static_cast<double>(i) / SamplesOnEdge;
        const bool runsAlong = !(edge.GetLastParam() < edge.GetFirstParam());
        param.SetParam(runsAlong ? ratio : 1 - ratio, edge.Edge->GetLimits());
        Points.push_back(edge.Edge->GetEdgeCurve()->Eval(param).Point);
      }
    // A fan of triangles from the first point. Where the outline is concave, triangles that reach
    // outside count negatively and cancel. The length of the sum is the area, its direction the
    // normal by the right-hand rule.
    for (std::size_t i = 1; i + 1 < Points.size(); i++) Area += (Points[i] - Points[0]) ^ (Points[i + 1] - Points[0]) * 0.5;
    Plane = ZorMathPlane(Points[0], Area);
  }

  bool IsOn(const ZorMathPlane& iPlane, double iTolerance) const {
    return std::ranges::all_of(Points, [&](const ZorMathPoint& point) {
      return std::abs((point - iPlane.GetOrigin()) * iPlane.GetNormal()) <= iTolerance;
    });
  }
  // Whether the point lies within, in this opening's plane.
  bool Surrounds(const ZorMathPoint& iPoint) const {
    // Counts the sides that a ray towards larger X crosses; an odd number means inside. In a
    // square from 0 to 4 the point (1, 1) meets only the side at 4. The test of both Y also keeps
    // level sides out, which would divide by zero.
    const ZorMathPoint2D place = Plane.Project(iPoint);
    bool isInside = false;
    for (std::size_t i = 0; i < Points.size(); i++) {
      const ZorMathPoint2D from = Plane.Project(Points[i]), to = Plane.Project(Points[(i + 1) % Points.size()]);
      if ((from.Y > place.Y) != (to.Y > place.Y) && place.X < from.X + (place.Y - from.Y) * (to.X - from.X) / (to.Y - from.Y))
        isInside = !isInside;
    }
    return isInside;
  }
};

struct Cap {
  ZorFace* Face;
  std::vector<std::size_t> Shells;  // that it closes
};

// Planar faces over all openings; one that lies within another, in the same plane and run the other way, is a hole of it.
std::vector<Cap> CloseOpenings(ZorGeoFactory* iFactory, std::vector<Opening> iOpenings, ZorQelJournalList* ioJournal) {
  const double tolerance = iFactory->GetResolution();
  for (const Opening& opening : iOpenings)
    if (!opening.IsOn(opening.Plane, tolerance)) ZorRaise(ZorErrors::TopOpInNotPlanar_ERR_5001);
  // Large ones first, so that an outer loop already has its face when its holes come up. The faces
  // point into this vector, so it must not be reordered afterwards.
  std::ranges::stable_sort(iOpenings, [](const Opening& a, const Opening& b) { return a.Area.Norm() > b.Area.Norm(); });
  std::vector<std::vector<const Opening*>> faces;
  for (const Opening& opening : iOpenings) {
    const auto holds = [&](const std::vector<const Opening*>& face) {
      // Areas of 100 and -36 in one plane make a face with a hole. A loop of 9 inside that hole
      // runs like the outer one again and so starts a face of its own.
      return face[0]->Area * opening.Area < 0 && opening.IsOn(face[0]->Plane, tolerance) && face[0]->Surrounds(opening.Points[0]);
    };
    // The smallest one round it.
    const auto outer = std::find_if(faces.rbegin(), faces.rend(), holds);
    if (outer != faces.rend())
      outer->push_back(&opening);
    else
      faces.push_back({&opening});
  }
  ZorTopBuilder builder(iFactory);
  std::vector<Cap> caps;
  for (const std::vector<const Opening*>& face : faces) {
    ZorListPtr<ZorDomain> loops;
    ZorListPtr<ZorGeometry> edges;
    Cap& cap = caps.emplace_back();
    for (const Opening* opening : face) {
      loops.Append(builder.CreateWire(std::vector<ZorCellUse>(opening->Way.begin(), opening->Way.end())));
      for (const ZorDirectedEdge& edge : opening->Way) edges.Append(edge.Edge);
      cap.Shells.push_back(opening->Shell);
    }
    cap.Face = builder.CreateFace(iFactory->CreatePlane(face[0]->Plane), 1, loops);
    if (ioJournal) ioJournal->ReportCreation(edges, cap.Face);
  }
  return caps;
}

// Normals of a solid's shells look into the matter.
bool LooksOutwards(const ZorDomain* iShell) {
  GProp_GProps properties;
  // Only closed shells are counted, so this makes sense once the caps are in. The sign of the
  // volume tells which way the faces look.
  CallEngine("volume", [&] { BRepGProp::VolumeProperties(ShapeOf(iShell), properties, 1e-4, true); });
  return properties.Mass() < 0;
}

}  // namespace

int ZorCloseOperator::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Skin, 2, 2, 0);
  ZorTopBuilder builder(GetFactory());
  std::vector<std::vector<ZorCellUse>> shells;
  std::vector<Opening> openings;
  for (int i = 1; i <= _Skin->GetNumberOfDomains(); i++) {
    const ZorTemporary<ZorBody> alone(GetFactory()->CreateBody());
    alone->AddDomain(_Skin->GetDomain(i));
    const ZorTemporary<ZorBody> border(ZorGetBoundingWires(GetFactory(), nullptr, alone.get()));
    if (border)
      for (const ZorDomain* loop : border->GetDomains(1, 1)) openings.emplace_back(shells.size(), loop);
    std::vector<ZorCellUse>& faces = shells.emplace_back();
    for (const ZorDomain::Entry& entry : _Skin->GetDomain(i)->GetEntries())
      faces.push_back({entry.Cell, entry.Orientation, nullptr});
  }
  // Shells that a face joins become one.
  std::vector<std::size_t> joined(shells.size());
  // Says for each shell which one now holds its faces. With three shells, a cap over 1 and 2 gives
  // 0, 1, 1, and a later one over 0 and 2 gives 0, 0, 0.
  std::iota(joined.begin(), joined.end(), std::size_t{0});
  for (const Cap& cap : CloseOpenings(GetFactory(), openings, GetJournal())) {
    const std::size_t first = joined[cap.Shells.front()];
    for (const std::size_t shell : cap.Shells) {
      const std::size_t other = joined[shell];
      // Two loops of one cap may belong to the same shell, or to shells joined before. Going on
      // would clear the very list that is being filled.
      if (other == first) continue;
      std::ranges::replace(joined, other, first);
      shells[first].insert(shells[first].end(), shells[other].begin(), shells[other].end());
      shells[other].clear();
    }
    shells[first].push_back({cap.Face, 1, nullptr});
  }
  ZorBody* const solids = GetFactory()->CreateBody();
  for (const std::vector<ZorCellUse>& faces : shells) {
    // Its faces went to another shell.
    if (faces.empty()) continue;
    ZorShell* const shell = builder.CreateShell(faces);
    if (LooksOutwards(shell)) shell->Invert();
    ZorDomain* const lump = builder.CreateDomain(3);
    lump->AddCell(builder.CreateVolume(ZorListPtr<ZorDomain>(shell)), 1);
    solids->AddDomain(lump);
  }
  SetResult(solids);
  return 0;
}

ZorCloseOperator* ZorCreateCloseOperator(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin) {
  return iFactory && iSkin ? new ZorCloseOperator(iFactory, iTopData, iSkin) : nullptr;
}
