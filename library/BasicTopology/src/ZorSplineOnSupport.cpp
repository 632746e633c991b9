/*
 * Projects a spline onto a support so that the result passes given points, and reports the outcome
 * to a journal. ZorProjectSpline runs a projection from one point after another until each is
 * passed or missed, while ZorProjectSplineInPieces projects once and lets Sheets choose among the
 * resulting wires. Both judge by FindPassed whether a wire reaches a point, and list the points
 * that stay unreached in Missed. ZorSplineSupport treats a support whose faces share one surface
 * as that single surface.
 */
#include "ZorSplineOnSupport.h"

#include <algorithm>

#include "cut/ZorHybAssemble.h"
#include "project/ZorHybProject.h"
#include "project/ZorProjectWires.h"
#include "search/ZorBodySearch.h"
#include "search/ZorPointSolutions.h"
#include "topology/ZorQelJournal.h"

// Surface is set only if all faces lie on the same one; it is null without a support, without
// faces or with a second surface. Limits grows to cover the faces gone through.
ZorSplineSupport::ZorSplineSupport(const ZorBody* iSupport) {
  if (!iSupport) return;
  for (const ZorFace* face : iSupport->GetCells<ZorFace>()) {
    if (Surface && face->GetSurface() != Surface) {
      Surface = nullptr;
      return;
    }
    Surface = face->GetSurface();
    Limits.SetToUnion(*face->GetLimits());
  }
}

// Needs a Surface, so callers have to test it first. The search keeps to Limits, the union over
// the faces, and not to the outline of a single face.
double ZorSplineSupport::GetDistance(const ZorMathPoint& iPoint, ZorSurParam& oFoot) const {
  ZorDistanceMinPtSur search(Surface->GetFactory(), iPoint, Surface, ZorPointSearch::Nearest);
  search.SetLimits(Limits);
  search.Run();
  oFoot = search.GetParam();
  return search.GetDistance();
}

// For each point whether the wire passes it. Points on an edge of the support can lie as far from its faces as the curves of that
// edge lie apart.
static std::vector<bool> FindPassed(const ZorBody* iWire, std::span<const ZorHandle<ZorBody>> iPoints) {
  const double resolution = iWire->GetFactory()->GetResolution();
  // A resolution of 0.001 and an edge curve with tolerance 0.004 give 0.005. The search below
  // looks twice as far, and its distance is then held against the tolerance itself.
  double tolerance = resolution;
  for (const ZorEdge* edge : iWire->GetCells<ZorEdge>())
    tolerance = std::max(tolerance, resolution + edge->GetEdgeCurve()->GetTolerance());
  std::vector<bool> passed;
  for (const ZorBody* point : iPoints)
    passed.push_back(ZorFindNearestOnBody(iWire, point->GetCells<ZorVertex>()[1]->GetMathPoint(), 2 * tolerance).Distance <=
                     tolerance);
  return passed;
}

ZorProjectedSpline ZorProjectSpline(const ZorTopData& iTopData, ZorBody* iSpline, std::span<const ZorHandle<ZorBody>> iPoints,
                                    ZorBody* iSupport) {
  ZorGeoFactory* const factory = iSpline->GetFactory();
  ZorTopData data = iTopData;
  const std::unique_ptr<ZorTopProjectWiresOnShell> projection(
      ZorCreateTopProjectWiresOnShell(factory, &data, nullptr, iSpline, iSupport));
  std::vector<ZorMathPoint> places;
  for (const ZorBody* point : iPoints) places.push_back(point->GetCells<ZorVertex>()[1]->GetMathPoint());
  // The projection knows all points as passages before its first run; the loop below changes just
  // the start.
  projection->SetPassages(places);

  struct Way {
    ZorTemporary<ZorBody> Body;
    std::vector<bool> Passed;
  };
  std::vector<Way> ways;
  ZorProjectedSpline projected;
  for (std::size_t point = 0; point < iPoints.size(); point++) {
    // A kept way already passes this point, so a run from here would be needless.
    if (std::ranges::any_of(ways, [&](const Way& way) { return way.Passed[point]; })) continue;
    projection->SetStart(iPoints[point]);
    projection->Run();
    Way way{ZorTemporary<ZorBody>(projection->GetResult()), {}};
    if (way.Body) way.Passed = FindPassed(way.Body.get(), iPoints);
    // A way that does not even pass its own start counts as missed, and its body goes with the
    // temporary.
    if (!way.Body || !way.Passed[point]) {
      projected.Missed.Append(iPoints[point]);
      continue;
    }
    // It may lead all along one that had stopped too early.
    std::erase_if(ways, [&](const Way& other) {
      // The older way goes only when the new one passes all of its points: one through points 1
      // and 2 gives way to one through 1, 2 and 3, but not to one through 2 and 3.
      for (std::size_t i = 0; i < iPoints.size(); i++)
        if (other.Passed[i] && !way.Passed[i]) return false;
      return true;
    });
    ways.push_back(std::move(way));
    projected.CrossesSharpEdge = projected.CrossesSharpEdge || projection->CrossesSharpEdge();
  }
  // Without a way the Body stays unset, and Missed tells which points were tried.
  if (ways.empty()) return projected;
  projected.Body.reset(factory->CreateBody());
  for (const Way& way : ways) projected.Body->AddDomain(way.Body->GetDomain(1));
  return projected;
}

namespace {

// Which points each sheet of a projection passes.
class Sheets {
 public:
  Sheets(const ZorBody* iProjection, std::span<const ZorHandle<ZorBody>> iPoints) {
    for (int i = 1; i <= iProjection->GetNumberOfDomains(); i++) {
      // FindPassed takes a body, so each domain is wrapped in a temporary one. Sheet i of _Passes
      // belongs to domain i + 1.
      const ZorTemporary<ZorBody> sheet(iProjection->GetFactory()->CreateBody());
      sheet->AddDomain(iProjection->GetDomain(i));
      _Passes.push_back(FindPassed(sheet.get(), iPoints));
    }
  }
  bool IsUsed(std::size_t iSheet) const { return std::ranges::count(_Passes[iSheet], true) > 0; }
  bool IsPassed(std::size_t iPoint) const { return CountSheets(iPoint) > 0; }

  // First the sheets that alone pass some point, then the ones that pass most.
  void Choose() {
    // Relies on at least one sheet, as front has nothing to give otherwise.
    const std::size_t points = _Passes.front().size();
    for (std::size_t point = 0; point < points; point++)
      if (CountSheets(point) == 1)
        DropRivals(static_cast<std::size_t>(std::ranges::find_if(_Passes, [&](const auto& sheet) { return sheet[point]; }) -
                                            _Passes.begin()));
    const auto countPoints = [&](const std::vector<bool>& sheet) { return std::ranges::count(sheet, true); };
    for (std::size_t round = 0; round < points; round++) {
      const auto best = std::ranges::max_element(_Passes, {}, countPoints);
      // A tie for the highest count drops nothing, so sheets that pass equally many points stay
      // side by side.
      if (std::ranges::count(_Passes, countPoints(*best), countPoints) == 1)
        DropRivals(static_cast<std::size_t>(best - _Passes.begin()));
    }
  }

 private:
  std::ptrdiff_t CountSheets(std::size_t iPoint) const {
    return std::ranges::count_if(_Passes, [&](const std::vector<bool>& sheet) { return sheet[iPoint]; });
  }
  // Others that share a point with it.
  void DropRivals(std::size_t iSheet) {
    for (std::size_t other = 0; other < _Passes.size(); other++)
      for (std::size_t point = 0; point < _Passes[iSheet].size(); point++)
        if (other != iSheet && _Passes[iSheet][point] && _Passes[other][point])
          _Passes[other].assign(_Passes[other].size(), false);
  }
  std::vector<std::vector<bool>> _Passes;
};

// Gives both ends or none at all, so callers can take an empty list as a wire without ends. The
// domain has to be a wire.
std::vector<ZorMathPoint> GetEnds(const ZorDomain* iWire) {
  ZorVertex *start = nullptr, *end = nullptr;
  static_cast<const ZorWire*>(iWire)->GetExtremities(start, end);
  return start && end ? std::vector{start->GetMathPoint(), end->GetMathPoint()} : std::vector<ZorMathPoint>();
}

}  // namespace

ZorProjectedSpline ZorProjectSplineInPieces(const ZorTopData& iTopData, ZorBody* iSpline,
                                            std::span<const ZorHandle<ZorBody>> iPoints, ZorBody* iSupport,
                                            bool iKeepsConnections) {
  ZorGeoFactory* const factory = iSpline->GetFactory();
  ZorTopData data = iTopData;
  const std::unique_ptr<ZorHybProject> projection(ZorCreateTopProject(factory, &data, iSpline, iSupport, nullptr));
  projection->Run();
  const ZorTemporary<ZorBody> all(projection->GetResult());
  ZorProjectedSpline projected;
  if (!all) return projected;
  Sheets sheets(all.get(), iPoints);
  sheets.Choose();
  for (std::size_t point = 0; point < iPoints.size(); point++)
    if (!sheets.IsPassed(point)) projected.Missed.Append(iPoints[point]);

  ZorTemporary<ZorBody> kept(factory->CreateBody()), connections(factory->CreateBody());
  std::vector<ZorMathPoint> ends;
  std::vector<ZorDomain*> dropped;
  for (int i = 1; i <= all->GetNumberOfDomains(); i++) {
    ZorDomain* const sheet = all->GetDomain(i);
    // A single sheet is kept even if it passes no point; its points are then listed in Missed all
    // the same.
    if (all->GetNumberOfDomains() > 1 && !sheets.IsUsed(static_cast<std::size_t>(i) - 1)) {
      dropped.push_back(sheet);
      continue;
    }
    kept->AddDomain(sheet);
    for (const ZorMathPoint& end : GetEnds(sheet)) ends.push_back(end);
  }
  if (kept->GetNumberOfDomains() == 0) return projected;
  if (iKeepsConnections && dropped.size() > 1)
    for (ZorDomain* sheet : dropped) {
      const std::vector<ZorMathPoint> own = GetEnds(sheet);
      // An end must touch exactly one end of the kept sheets. With none it hangs free, and with
      // two the kept sheets already meet there.
      const auto meetsOne = [&](const ZorMathPoint& end) {
        return std::ranges::count_if(
                   ends, [&](const ZorMathPoint& other) { return end.DistanceTo(other) < factory->GetResolution(); }) == 1;
      };
      // The test for empty is needed because all_of holds for an empty list, and a wire without
      // ends connects nothing.
      if (!own.empty() && std::ranges::all_of(own, meetsOne)) connections->AddDomain(sheet);
    }
  if (connections->GetNumberOfDomains() > 0) {
    ZorListPtrZorBody pieces(kept.get());
    pieces.Append(connections.get());
    const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateTopAssemble(factory, &data, pieces));
    assembly->Run();
    // The assembly may hand back the body that kept already owns, which must not be reset to
    // itself. Without a result the kept sheets stay as they are, without the connections.
    if (assembly->GetResult() && assembly->GetResult() != kept.get()) kept.reset(assembly->GetResult());
  }
  projected.Body = std::move(kept);
  return projected;
}

void ZorReportSplineOnSupport(const ZorBody* iSpline, const ZorBody* iSupport, bool iTellsBelowEnds,
                              ZorQelJournalList* ioJournal) {
  const auto getBelow = [&](const ZorCell* cell) {
    ZorListPtrZorGeometry below;
    for (const ZorCellUse& use : cell->GetSupports(iSupport)) below.Append(use.Cell);
    return below;
  };
  ZorListPtrZorVertex ends;
  for (int i = 1; i <= iSpline->GetNumberOfDomains(); i++) {
    for (const ZorEdge* edge : iSpline->GetDomain(i)->GetCells<ZorEdge>())
      ioJournal->ReportCreation(getBelow(edge), const_cast<ZorEdge*>(edge));
    ZorVertex *start = nullptr, *end = nullptr;
    static_cast<const ZorWire*>(iSpline->GetDomain(i))->GetExtremities(start, end);
    // Both ends are appended even when null, so that starts stay at odd places and ends at even
    // ones; the number given below depends on it.
    ends.Append(start);
    ends.Append(end);
  }
  for (int i = 1; i <= ends.Size(); i++) {
    int uses = 0;
    // Counts how often the vertex appears. Two wires v1-v2 and v2-v3 list v1, v2, v2, v3: v2 is an
    // inner joint and goes unreported, v1 gets 1 and v3 gets 2. The joint of a closed wire drops
    // out in the same way.
    for (const ZorVertex* end : ends) uses += end == ends[i];
    if (!ends[i] || uses > 1) continue;
    const auto info = ZorHandle<ZorQelJournalInfo>::Adopt(new ZorQelJournalInfo(i % 2 == 1 ? 1 : 2));
    // With several wires the cells below the ends are told whatever the caller asked for.
    const bool tellsBelow = iTellsBelowEnds || iSpline->GetNumberOfDomains() > 1;
    ioJournal->ReportCreation(tellsBelow ? getBelow(ends[i]) : ZorListPtrZorGeometry(), ends[i], info);
  }
}
