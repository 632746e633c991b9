/*
 * Turns wires into stations, places with a radius and an angle about the origin of a plane, and
 * finds where they reach the least or greatest radius or angle. The constructor measures the wires
 * that have cells, unrolls the angles from edge to edge, and then finds the narrowest sector that
 * holds them all. FindContacts groups neighbouring stations that tie with the extreme into runs
 * and reports a run as portions of edges or as single points. IsEmpty must be asked before the
 * extremes are used.
 */
#include "ZorPolarWire.h"

#include "system/ZorNamedErrors.h"
#include "topology/ZorBody.h"

static constexpr double SameAngle = 1e-9;      // radians, between computed angles
static constexpr double SameDirection = 1e-6;  // radians, at the origin, where no length tells directions apart

static short SenseOf(short iOrientation) { return iOrientation == -1 ? -1 : 1; }

// The vertex where the wire enters (0) or leaves (1) an edge of it.
static ZorVertex* GetEnd(const ZorDomain::Entry& iEntry, int iEnd) {
  const auto* const edge = static_cast<const ZorEdge*>(iEntry.Cell.Get());
  // Gives the start vertex for entering a forward edge and for leaving a reversed one.
  return (SenseOf(iEntry.Orientation) == 1) == (iEnd == 0) ? edge->GetStartVertex() : edge->GetEndVertex();
}

ZorPolarContact::End ZorPolarContact::GetEnd(int iEnd) const {
  const std::span<const ZorDomain::Entry> entries = Wire->GetEntries();
  // Adding count - 1 steps back without going below 0: from position 0 of 4 it gives 3. At the
  // ends of an open wire this wraps to the other end, and the vertex test below then tells that
  // nothing follows.
  const std::size_t count = entries.size(), next = (Position + (iEnd == 0 ? count - 1 : 1)) % count;
  ZorVertex* const vertex = ::GetEnd(entries[Position], iEnd);
  const bool goesOn = ::GetEnd(entries[next], 1 - iEnd) == vertex;
  return {vertex, goesOn ? static_cast<ZorEdge*>(entries[next].Cell.Get()) : nullptr};
}

// There it has no angle of its own.
static bool IsAtOrigin(const ZorPolarPlace& iPlace, double iResolution) { return iPlace.Radius <= iResolution; }

static ZorMathPoint2D PointOf(const ZorPolarPlace& iPlace) {
  return {iPlace.Radius * std::cos(iPlace.Angle), iPlace.Radius * std::sin(iPlace.Angle)};
}

static void RequireInPlane(const ZorEdge& iEdge, const std::vector<ZorPolarExtremumCoordPCrv::Part>& iParts,
                           const ZorSurface* iSurface, const ZorMathPlane& iPlane, double iResolution) {
  const ZorEdgeCurve* const curve = iEdge.GetEdgeCurve();
  if (curve->GetPCurve(iSurface)) return;
  const auto isOff = [&](double param) {
    return std::abs((curve->EvalPoint(param) - iPlane.GetOrigin()) * iPlane.GetNormal()) > iResolution;
  };
  // The midpoints are tested as well, since a curve can cross the plane at the measured places and
  // leave it between them.
  for (const auto& part : iParts)
    for (std::size_t i = 0; i < part.size(); i++)
      if (isOff(part[i].Param) || (i > 0 && isOff((part[i - 1].Param + part[i].Param) / 2)))
        ZorRaise(ZorErrors::TopOpIntInvalidInput, "the wire doesn't lie in the plane");
}

ZorPolarWire::ZorPolarWire(const ZorBody* iWire, const ZorSurface* iSurface, const ZorMathPlane& iPolarPlane)
    : _Resolution(iWire->GetFactory()->GetResolution()), _Radii{ZorMathInfinite, 0} {
  // Empty wires are skipped because Measure reads the first and last entry. The radii start
  // reversed, infinite and 0, so the first station sets both.
  for (int i = 1; i <= iWire->GetNumberOfDomains(); i++)
    if (iWire->GetDomain(i)->GetNumberOfCells() > 0)
      Measure(static_cast<const ZorWire*>(iWire->GetDomain(i)), iSurface, iPolarPlane);
  if (!IsEmpty()) FindNarrowestSector();
}

void ZorPolarWire::Measure(const ZorWire* iWire, const ZorSurface* iSurface, const ZorMathPlane& iPolarPlane) {
  const std::span<const ZorDomain::Entry> entries = iWire->GetEntries();
  Chain chain{iWire, {}, GetEnd(entries.back(), 1) == GetEnd(entries.front(), 0)};
  for (std::size_t i = 0; i < entries.size(); i++) {
    const auto& edge = static_cast<const ZorEdge&>(*entries[i].Cell);
    short onCurve = 1;
    const ZorEdgeCurve* const curve = edge.GetEdgeCurve(&onCurve);
    auto parts = ZorPolarExtremumCoordPCrv(curve, edge.GetLimits(), iPolarPlane).FindParts();
    RequireInPlane(edge, parts, iSurface, iPolarPlane, _Resolution);
    // The wire runs against the curve here, so the order of the parts and the order within each
    // must both turn.
    if (SenseOf(entries[i].Orientation) * SenseOf(onCurve) == -1) {
      std::reverse(parts.begin(), parts.end());
      for (auto& part : parts) std::reverse(part.begin(), part.end());
    }
    AppendEdge(chain, std::move(parts), i, i > 0 && GetEnd(entries[i - 1], 1) == GetEnd(entries[i], 0));
  }
  if (chain.Stations.empty()) return;
  // The way on to the first edge closes the last sector.
  const Station &first = chain.Stations.front(), &last = chain.Stations.back();
  if (chain.IsClosed && !IsAtOrigin(last, _Resolution)) {
    // Adds the way from the last station back to the first to the sector, without storing a
    // station. With the last at 3.0 and the first at -3.0 the angle becomes 3.283, so the stretch
    // between doesn't pass for a gap. A last place at the origin has no angle to go on from.
    Station closing = first;
    closing.Sector = last.Sector;
    closing.Angle = last.Angle + std::remainder(first.Angle - last.Angle, Zor2PI);
    ExtendSector(closing);
  }
  _Chains.push_back(std::move(chain));
}

void ZorPolarWire::AppendEdge(Chain& ioChain, std::vector<ZorPolarExtremumCoordPCrv::Part> iParts, std::size_t iEdge,
                              bool iIsLinked) {
  for (std::size_t i = 0; i < iParts.size(); i++) {
    double shift = 0;
    if (i == 0 && iIsLinked && !ioChain.Stations.empty() && !IsAtOrigin(ioChain.Stations.back(), _Resolution)) {
      const double before = ioChain.Stations.back().Angle, here = iParts[0].front().Angle;
      // Moves the edge by whole turns to where the wire left off: after 3.1, an edge starting at
      // -3.1 is shifted by 6.283 and starts at 3.183.
      shift = before + std::remainder(here - before, Zor2PI) - here;
    } else {
      _Sectors.push_back({iParts[i].front().Angle, iParts[i].front().Angle});
    }
    for (const ZorPolarPlace& place : iParts[i]) {
      Station station{place, iEdge, _Sectors.size() - 1};
      station.Angle += shift;
      ioChain.Stations.push_back(station);
      ExtendSector(station);
      _Radii = {std::min(_Radii.Low, place.Radius), std::max(_Radii.High, place.Radius)};
    }
  }
}

void ZorPolarWire::ExtendSector(const Station& iStation) {
  ZorMathInterval& sector = _Sectors[iStation.Sector];
  sector = {std::min(sector.Low, iStation.Angle), std::max(sector.High, iStation.Angle)};
}

// All but the widest gap. Of gaps as wide as one another the one across the back of the axis, if it is among them.
void ZorPolarWire::FindNarrowestSector() {
  std::vector<ZorMathInterval> sectors = _Sectors;
  double reach = -ZorMathInfinite;
  for (ZorMathInterval& sector : sectors) {
    // Into (-pi, pi], and what rounding puts just beyond pi stays there.
    const double turns = Zor2PI * std::ceil((sector.Low - ZorPI - SameAngle) / Zor2PI);
    sector = {sector.Low - turns, sector.High - turns};
    reach = std::max(reach, sector.High);
  }
  std::sort(sectors.begin(), sectors.end(), [](const auto& first, const auto& second) { return first.Low < second.Low; });
  // The greatest high end, one turn back, is where the gap before the first sector begins. That
  // gap is met first, so an equally wide one later doesn't replace it.
  reach -= Zor2PI;
  double widest = SameAngle;
  _Angles = {-ZorPI, ZorPI};
  for (const ZorMathInterval& sector : sectors) {
    if (sector.Low - reach > widest + SameAngle) {
      widest = sector.Low - reach;
      const double high = reach > -ZorPI + SameAngle ? reach : reach + Zor2PI;
      // The result begins behind the gap and ends before it. For sectors from -3 to -2 and from 2
      // to 3 the widest gap is the 4 between them, so the lowest angle is 2 and the highest -2:
      // low may be greater than high.
      _Angles = {std::min(sector.Low, ZorPI), std::min(high, ZorPI)};
    }
    reach = std::max(reach, sector.High);
  }
}

double ZorPolarWire::GetExtreme(ZocTopPolarExtremum iKind) const {
  if (iKind == MinPolarRadius) return _Radii.Low;
  if (iKind == MaxPolarRadius) return _Radii.High;
  return iKind == MinPolarAngle ? _Angles.Low : _Angles.High;
}

static bool IsRadius(ZocTopPolarExtremum iKind) { return iKind == MinPolarRadius || iKind == MaxPolarRadius; }

double ZorPolarWire::GetOff(const Station& iStation, ZocTopPolarExtremum iKind) const {
  const double extreme = GetExtreme(iKind);
  // The remainder removes whole turns, so an unrolled 3.283 ties with an extreme of -3.
  return IsRadius(iKind) ? iStation.Radius - extreme : std::remainder(iStation.Angle - extreme, Zor2PI);
}

bool ZorPolarWire::IsTied(const Station& iStation, ZocTopPolarExtremum iKind) const {
  const double off = std::abs(GetOff(iStation, iKind));
  if (IsRadius(iKind)) return off <= _Resolution;
  // An angle is allowed what the resolution spans at that radius: 0.001 at radius 10 gives 0.0001.
  // The fixed value at the origin avoids dividing by a radius near 0.
  return off <= (IsAtOrigin(iStation, _Resolution) ? SameDirection : _Resolution / iStation.Radius);
}

std::vector<ZorPolarWire::Run> ZorPolarWire::FindRuns(const Chain& iChain, ZocTopPolarExtremum iKind) const {
  const std::vector<Station>& stations = iChain.Stations;
  std::size_t first = 0;  // of a closed chain a place off the extremum, so that no run is cut
  // If all places tie, first ends at the size, which the modulo below turns into 0, and the whole
  // chain is one run.
  if (iChain.IsClosed)
    while (first < stations.size() && IsTied(stations[first], iKind)) first++;
  std::vector<Run> runs;
  bool isInside = false;
  for (std::size_t i = 0; i < stations.size(); i++) {
    const Station& station = stations[(first + i) % stations.size()];
    const bool isTied = IsTied(station, iKind);
    if (isTied && !isInside) runs.emplace_back();
    if (isTied) runs.back().push_back(&station);
    isInside = isTied;
  }
  return runs;
}

// Everything that touches the circle or ray stays within the resolution for a while. What runs along it bends away from it at
// least a hundred times less than the circle itself bends.
bool ZorPolarWire::RunsAlong(const Run& iRun, ZocTopPolarExtremum iKind) const {
  double length = 0, largest = 0, low = 0, high = 0;
  for (std::size_t i = 0; i < iRun.size(); i++) {
    const Station& here = *iRun[i];
    // An angle times the radius is a length, so both kinds are judged alike.
    const double off = GetOff(here, iKind) * (IsRadius(iKind) ? 1 : here.Radius);
    low = i == 0 ? off : std::min(low, off);
    high = i == 0 ? off : std::max(high, off);
    largest = std::max(largest, here.Radius);
    if (i == 0 || iRun[i - 1]->Sector != here.Sector) continue;  // the jump at the origin is no way
    const Station& before = *iRun[i - 1];
    length += IsRadius(iKind) ? here.Radius * std::abs(std::remainder(here.Angle - before.Angle, Zor2PI))
                              : std::abs(here.Radius - before.Radius);
  }
  // An arc bulges from its chord by about its length squared over eight radii. For length 10 and
  // radius 50 that is 0.25, so the run may stray by 0.0025. A single place has length 0 and fails
  // the first test.
  const double bend = length * length / (8 * largest);  // of the circle, over this length
  return length > _Resolution && high - low <= bend / 100;
}

// The places of the run that are nearer to the extremum than those beside them.
ZorPolarWire::Run ZorPolarWire::FindNearest(const Run& iRun, ZocTopPolarExtremum iKind) const {
  const auto isNearer = [&](const Station* first, const Station* second) {
    return std::abs(GetOff(*first, iKind)) < std::abs(GetOff(*second, iKind));
  };
  Run places;  // where two edges meet there is one
  for (const Station* station : iRun) {
    // A place within the resolution of the last one kept is merged with it, and the one nearer to
    // the extremum survives.
    if (places.empty() || PointOf(*station).DistanceTo(PointOf(*places.back())) > _Resolution)
      places.push_back(station);
    else if (isNearer(station, places.back()))
      places.back() = station;
  }
  Run nearest;
  // A tie with a neighbour still counts as nearest, and an end of the run has no neighbour to beat
  // on its outer side.
  for (std::size_t i = 0; i < places.size(); i++)
    if ((i == 0 || !isNearer(places[i - 1], places[i])) && (i + 1 == places.size() || !isNearer(places[i + 1], places[i])))
      nearest.push_back(places[i]);
  return nearest;
}

std::vector<ZorPolarContact> ZorPolarWire::FindContacts(ZocTopPolarExtremum iKind) const {
  std::vector<ZorPolarContact> contacts;
  std::vector<ZorMathPoint2D> points;  // of all wires: two that meet there have it once
  for (const Chain& chain : _Chains) {
    const std::span<const ZorDomain::Entry> entries = chain.Wire->GetEntries();
    const auto append = [&](const Station& from, const Station& to) {
      const ZorDomain::Entry& entry = entries[from.Edge];
      contacts.push_back({{static_cast<ZorEdge*>(entry.Cell.Get()), SenseOf(entry.Orientation)},
                          chain.Wire,
                          from.Edge,
                          std::min(from.Param, to.Param),
                          std::max(from.Param, to.Param)});
    };
    for (const Run& run : FindRuns(chain, iKind)) {
      if (RunsAlong(run, iKind)) {
        // One portion for each edge; a closed edge may come back to where it began.
        for (std::size_t from = 0, to = 0; from < run.size(); from = to + 1) {
          // Stations are neighbours if their addresses are, so the step from the last station of a
          // closed chain to its first starts a new portion.
          for (to = from; to + 1 < run.size() && run[to + 1] == run[to] + 1 && run[to + 1]->Edge == run[from]->Edge;) to++;
          if (run[from]->Param != run[to]->Param) append(*run[from], *run[to]);
        }
        continue;
      }
      for (const Station* station : FindNearest(run, iKind)) {
        const ZorMathPoint2D point = PointOf(*station);
        const auto isThere = [&](const ZorMathPoint2D& other) { return point.DistanceTo(other) <= _Resolution; };
        if (std::any_of(points.begin(), points.end(), isThere)) continue;
        points.push_back(point);
        append(*station, *station);
      }
    }
  }
  return contacts;
}
