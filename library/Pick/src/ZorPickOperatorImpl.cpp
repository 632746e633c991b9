/*
 * Answers which cells of the placed bodies a ray meets, sorted by distance from the view point.
 * AddBody wraps a body in a ZorPickShape, and AddBodyInstance places the last shape once more, so
 * both share its meshes. Pick brings the scene boxes up to date, lets one reused Ray walk
 * placements and then cells by where it enters their boxes, and turns the raw hits into results,
 * adding the owners of each cell at the same distance. Aperture and depth level act on the picks
 * made after they are set. An iterator reads the operator's own list of results, which the next
 * Pick clears.
 */
#include "ZorPickOperatorImpl.h"

#include <algorithm>
#include <cmath>

#include "ZorPickOperatorRecorder.h"
#include "geometry/ZorTolerance.h"
#include "system/ZorEnvironment.h"
#include "system/ZorError.h"

ZorPickOperator* ZorCreatePickOperator(ZorSoftwareConfiguration& iConfiguration) {
  return new ZorPickOperatorImpl(iConfiguration, true);
}

ZorPickOperatorImpl::ZorPickOperatorImpl(ZorSoftwareConfiguration& iConfiguration, bool iMayRecord)
    : _Configuration(&iConfiguration) {
  // A recorder holds an operator of its own, made with iMayRecord false; otherwise that one would
  // make another recorder, and so on without end.
  if (!iMayRecord || !ZorMathDebug::_Debug || ZorMathDebug::_integerGetEnv("ZorPickOperatorRecordMode") != 1) return;
  const char* const text = ZorMathDebug::_stringGetEnv("ZorPickOperatorRecorder_FactoryResolution");
  const double resolution = text ? std::atof(text) : 0;
  _RecorderFactory = ZorCreateQelContainer(resolution > 0 ? resolution : 0.001);
  ZorTopData topData(&iConfiguration);
  _Recorder = std::make_unique<ZorPickOperatorRecorder>(_RecorderFactory, &topData);
}

ZorPickOperatorImpl::~ZorPickOperatorImpl() {
  try {
    if (_Recorder) _Recorder->Run();
  } catch (ZorXHContext&) {
    // The picks were answered; their record alone is lost.
  }
  // The recorder's copies of bodies live in this factory, so it goes first and the container is
  // closed after it.
  _Recorder.reset();
  ZorCloseQelContainer(_RecorderFactory);
}

HRESULT ZorPickOperatorImpl::Refuse() {
  ZorQelnull();
  return E_FAIL;
}
HRESULT ZorPickOperatorImpl::Reserved5() {
  ZorQelnull();
  return S_FALSE;
}

HRESULT ZorPickOperatorImpl::AddBody(const ZorBody* iBody, const ZorMathTransformation* iPlacement,
                                     const ZorTessSettings* iSettings, std::uint64_t iPartId) {
  if (!iBody || !iSettings) return Refuse();
  if (_Recorder) _Recorder->RecordAddBody(iBody, iPlacement, iSettings, iPartId);
  return Place(std::make_shared<ZorPickShape>(iBody, *iSettings, _Configuration), iPlacement, iPartId);
}
HRESULT ZorPickOperatorImpl::AddBodyInstance(const ZorMathTransformation* iPlacement, std::uint64_t iPartId) {
  if (_Recorder) _Recorder->RecordAddBodyInstance(iPlacement, iPartId);
  // The last placement may itself be an instance; its shape is still that of the last body placed.
  return _Placements.empty() ? E_FAIL : Place(_Placements.back().Shape, iPlacement, iPartId);
}

// The shortest image of a unit vector: what any direction is scaled by at least.
static double GetLeastScale(const ZorMathTransformation& iInverse) {
  // The root of the summed squares is at least the longest stretch of the inverse, so margins made
  // from the result err on the wide side. Without scaling the sum is 3 and the result 0.577, which
  // widens boxes by 1.73 radii where 1 would do.
  double square = 0;
  for (int column = 0; column < 3; column++) square += iInverse.GetColumn(column).SquareNorm();
  return 1 / std::sqrt(square);
}

HRESULT ZorPickOperatorImpl::Place(std::shared_ptr<ZorPickShape> iShape, const ZorMathTransformation* iPlacement,
                                   std::uint64_t iPartId) {
  Placement placement{iShape, iPlacement ? *iPlacement : ZorMathTransformation(), {}, 1, iPartId};
  if (!placement.ToScene.Inverse(placement.ToBody)) return E_FAIL;
  placement.LeastScale = GetLeastScale(placement.ToBody);
  // The placement holds its own share of the shape, so iShape is still good after the move. An
  // empty body stays placed although E_FAIL is returned: a later change of the body gives it a
  // box.
  _Placements.push_back(std::move(placement));
  _IsTreeCurrent = false;
  return iShape->GetBody()->GetBoundingBox().IsEmpty() ? E_FAIL : S_OK;
}

// Bodies may have changed in place.
void ZorPickOperatorImpl::RefreshBoxes() {
  for (Placement& placement : _Placements) {
    const ZorBody* const body = placement.Shape->GetBody();
    if (placement.ChangeMark == body->GetChangeMark()) continue;
    placement.ChangeMark = body->GetChangeMark();
    placement.Box = {};
    _IsTreeCurrent = false;
    const ZorMathBox& box = body->GetBoundingBox();
    if (box.IsEmpty()) continue;
    const ZorMathPoint ends[] = {box.GetLow(), box.GetHigh()};
    // A turned box no longer lies along the axes, so its eight corners are carried over one by
    // one. The bits of the number choose low or high for X, Y and Z: corner 5 is high, low, high.
    for (int corner = 0; corner < 8; corner++)
      placement.Box.AddInside(placement.ToScene * ZorMathPoint(ends[corner & 1].X, ends[corner >> 1 & 1].Y, ends[corner >> 2].Z));
  }
  if (_IsTreeCurrent) return;
  std::vector<ZorMathBox> boxes;
  // Empty boxes go in too: a hit's Box must be the placement's index in _Placements.
  for (const Placement& placement : _Placements) boxes.push_back(placement.Box);
  _Tree = ZorRayBoxTree(boxes);
  _IsTreeCurrent = true;
}

// One ray and what it has met so far.
class ZorPickOperatorImpl::Ray {
 public:
  // Comes before the other calls. The direction has length 1, so that parameters are distances
  // from the view point. Clearing the lists keeps their memory for the next ray.
  void Start(const ZorMathPoint& iOrigin, const ZorMathDirection& iDirection, double iRadius, bool iWantsFirstLayer) {
    _Line = ZorMathLine(iOrigin, iDirection);
    _Direction = iDirection;
    _Radius = iRadius;
    _WantsFirstLayer = iWantsFirstLayer;
    _Nearest = ZorMathInfinite;
    Placements.clear();
    Hits.clear();
    IsIncomplete = false;
  }

  std::vector<ZorRayBoxTree::Hit> Placements;
  std::vector<Hit> Hits;
  bool IsIncomplete = false;  // it came near a face that can't be meshed
  // Holds back nothing until the first hit, as _Nearest starts infinite. With depth level 1,
  // nearest 10 and radius 0.5, a distance of 10.4 still counts and 10.6 is beyond.
  bool IsBeyond(double iDistance) const { return _WantsFirstLayer && iDistance > _Nearest + _Radius; }
  void FindPlacements(const ZorRayBoxTree& iTree) {
    iTree.FindHits(_Line.GetOrigin(), _Direction, -_Radius, _Radius, Placements);
    std::ranges::sort(Placements, {}, &ZorRayBoxTree::Hit::Entry);
  }

  void Meet(Placement& ioPlace) {
    ZorPickShape& shape = *ioPlace.Shape;
    shape.Refresh();
    // Not made unit again: parameters are lengths of the scene.
    const ZorMathPoint origin = ioPlace.ToBody * _Line.GetOrigin();
    // In a placement that doubles sizes this direction has length 0.5: parameter 10 goes 5 units
    // through the body, which are 10 in the scene.
    const ZorMathVector direction = ioPlace.ToBody * _Direction;
    // With an aperture, edges and vertices beside the ray count as well, and at depth level 0 the
    // farther crossings do; the single tree gives neither. When it can't decide, the cells are
    // walked as usual.
    if (_Radius == 0 && _WantsFirstLayer && MeetWhole(ioPlace, origin, direction)) return;
    _Boxes.clear();
    const double margin = _Radius / ioPlace.LeastScale;
    shape.GetTree().FindHits(origin, direction, -_Radius, margin, _Boxes);
    if (_Radius > 0) shape.GetEdgeTree().FindHits(origin, direction, -_Radius, margin, _Boxes);
    std::ranges::sort(_Boxes, {}, &ZorRayBoxTree::Hit::Entry);
    for (const ZorRayBoxTree::Hit& box : _Boxes) {
      if (IsBeyond(box.Entry)) break;
      ZorPickShape::Cell& cell = shape.GetCells()[static_cast<std::size_t>(box.Box)];
      switch (cell.Object->GetDimension()) {
        case 0:
          MeetVertex(ioPlace, cell);
          break;
        case 1:
          MeetEdge(ioPlace, cell);
          break;
        default:
          MeetFace(ioPlace, cell, origin, direction);
      }
    }
  }

 private:
  struct Candidate {
    double OnRay, OnSegment, Distance;
  };
  // A later, nearer hit lowers _Nearest but takes nothing out: after 12 and then 10 with radius
  // 0.5, both are in Hits, and AddResult drops the 12.
  void Add(double iDistance, double iFromRay, double iOrthogonality, Placement& iPlace, ZorPickShape::Cell& iCell) {
    if (IsBeyond(iDistance)) return;
    Hits.push_back({iDistance, iFromRay, iOrthogonality, &iPlace, &iCell});
    _Nearest = std::min(_Nearest, iDistance);
  }
  double ParameterOf(const ZorMathPoint& iPoint) const { return (iPoint - _Line.GetOrigin()) * _Direction; }
  double DistanceAt(double iParameter, const ZorMathPoint& iPoint) const {
    return (_Line.GetOrigin() + _Direction * iParameter).DistanceTo(iPoint);
  }

  void MeetVertex(Placement& iPlace, ZorPickShape::Cell& iCell) {
    const ZorMathPoint point = iPlace.ToScene * static_cast<const ZorVertex*>(iCell.Object)->GetMathPoint();
    const double at = ParameterOf(point), distance = DistanceAt(at, point);
    if (at > -_Radius && distance <= _Radius) Add(at, distance, 1, iPlace, iCell);
  }

  // The places where a segment may be nearest to the ray: where the two lines are, its ends, and beside the view point.
  void MeetSegment(Placement& iPlace, ZorPickShape::Cell& iCell, const ZorMathPoint& iFrom, const ZorMathPoint& iTo) {
    const ZorMathVector span = iTo - iFrom;
    const double length = span.Norm();
    if (!(length > 0)) return;
    const ZorMathVector along = span / length, between = iFrom - _Line.GetOrigin();
    std::vector<Candidate>& candidates = _Candidates;
    candidates.clear();
    const double cosine = along * _Direction, square = 1 - cosine * cosine;
    // This is the squared sine between ray and segment. Below a sine of 1e-12 they count as
    // parallel, the division is left out and the other candidates decide.
    if (square > 1e-24) {
      // Solves for the two points whose joining line is square to both. For a ray from the origin
      // along X and a segment from (5,-1,0) to (5,1,0) the cosine is 0, so onRay is 5, onSegment 1
      // and the distance 0.
      const double onRay = (between * _Direction - cosine * (between * along)) / square;
      const double onSegment = onRay * cosine - between * along;
      candidates.push_back({onRay, onSegment, DistanceAt(onRay, iFrom + along * onSegment)});
    }
    const double first = ParameterOf(iFrom), last = ParameterOf(iTo);
    candidates.push_back({first, 0, DistanceAt(first, iFrom)});
    candidates.push_back({last, length, DistanceAt(last, iTo)});
    // The segment passes beside the view point. If the lines come nearest well behind it and both
    // ends are too far off, this foot of the perpendicular, taken at parameter 0, can still be
    // within the aperture.
    if (first * last < 0) {
      const double foot = (_Line.GetOrigin() - iFrom) * along;
      candidates.push_back({0, foot, _Line.GetOrigin().DistanceTo(iFrom + along * foot)});
    }
    const Candidate* best = nullptr;
    for (const Candidate& candidate : candidates) {
      const bool isOnBoth =
          candidate.OnRay > -_Radius && candidate.OnSegment > -_Radius && candidate.OnSegment < length + _Radius;
      // The first bound is the radius itself and must be undercut, so radius 0 meets no edge. At
      // equal distance the earlier candidate stays.
      if (isOnBoth && candidate.Distance < (best ? best->Distance : _Radius)) best = &candidate;
    }
    // The sine again: 1 for an edge square to the ray, 0 for one along it. Rounding can bring the
    // square slightly below 0, hence the lower bound.
    if (best) Add(best->OnRay, best->Distance, std::sqrt(std::max(0.0, square)), iPlace, iCell);
  }
  void MeetEdge(Placement& iPlace, ZorPickShape::Cell& iCell) {
    const std::vector<ZorMathPoint>& polyline = iPlace.Shape->GetPolyline(iCell);
    for (std::size_t point = 1; point < polyline.size(); point++)
      MeetSegment(iPlace, iCell, iPlace.ToScene * polyline[point - 1], iPlace.ToScene * polyline[point]);
  }

  // The nearest crossing with a closed skin. False when it isn't clearly inside one triangle: edges, corners and faces that lie
  // together are told apart cell by cell.
  bool MeetWhole(Placement& iPlace, const ZorMathPoint& iOrigin, const ZorMathVector& iDirection) {
    const ZorPickShape::Whole* const whole = iPlace.Shape->FindWhole();
    if (!whole) return false;
    _Crossings.clear();
    whole->Tree.FindHits(iOrigin, iDirection, 0, _Nearest, _Crossings, true);
    if (_Crossings.empty()) return true;
    const ZorPolyHit nearest = *std::ranges::min_element(_Crossings, {}, &ZorPolyHit::Parameter);
    // A relative gap: 1e-6 at parameter 1000. A second crossing that close means a common side or
    // faces lying together, and the cells must decide.
    const double apart = 1e-9 * nearest.Parameter;
    if (!(apart > 0) ||
        std::ranges::count_if(_Crossings, [&](const ZorPolyHit& hit) { return hit.Parameter <= nearest.Parameter + apart; }) > 1)
      return false;
    const ZorPolyTriangle& triangle = whole->Triangles->GetTriangle(nearest.Triangle);
    const ZorMathPoint place = iOrigin + nearest.Parameter * iDirection;
    ZorMathPoint corners[3];
    for (int corner = 0; corner < 3; corner++) {
      corners[corner] = whole->Triangles->GetPoint(triangle.Vertex[corner]);
      if ((corners[corner] - place).SquareNorm() <= apart * apart) return false;
      corners[corner] = iPlace.ToScene * corners[corner];
    }
    // Taken from the corners in the scene, since a placement that scales unevenly doesn't keep
    // normals square to their faces.
    const ZorMathDirection normal = (corners[1] - corners[0]) ^ (corners[2] - corners[0]);
    ZorPickShape::Cell& cell =
        iPlace.Shape->GetCells()[static_cast<std::size_t>(whole->Cells[static_cast<std::size_t>(nearest.Triangle)])];
    // Signed: negative where the ray runs against the normal that the corner order gives, -1 when
    // head-on.
    Add(nearest.Parameter, 0, normal * _Direction, iPlace, cell);
    return true;
  }

  void MeetFace(Placement& iPlace, ZorPickShape::Cell& iCell, const ZorMathPoint& iOrigin, const ZorMathVector& iDirection) {
    const ZorPickShape::Mesh& mesh = iPlace.Shape->GetMesh(iCell);
    if (!mesh.Tree) {
      IsIncomplete = true;
      return;
    }
    _Crossings.clear();
    const double farthest = _WantsFirstLayer ? _Nearest + _Radius : ZorMathInfinite;
    mesh.Tree->FindHits(iOrigin, iDirection, -_Radius, farthest, _Crossings);
    for (const ZorPolyHit& crossing : _Crossings) {
      const ZorPolyTriangle& triangle = mesh.Triangles->GetTriangle(crossing.Triangle);
      ZorMathPoint corners[3];
      for (int corner = 0; corner < 3; corner++)
        corners[corner] = iPlace.ToScene * mesh.Triangles->GetPoint(triangle.Vertex[corner]);
      const ZorMathDirection normal = (corners[1] - corners[0]) ^ (corners[2] - corners[0]);
      if (crossing.Parameter > -_Radius) Add(crossing.Parameter, 0, normal * _Direction, iPlace, iCell);
    }
  }

  ZorMathLine _Line;
  ZorMathVector _Direction;  // unit
  double _Radius = 0;
  bool _WantsFirstLayer = false;
  double _Nearest = ZorMathInfinite;
  std::vector<ZorRayBoxTree::Hit> _Boxes;
  std::vector<Candidate> _Candidates;
  std::vector<ZorPolyHit> _Crossings;
};

// Returns 0 when the answer is complete and 1 when nothing is placed or a face near the ray can't
// be meshed; in the latter case there may still be results.
int ZorPickOperatorImpl::Pick(const ZorMathPoint& iViewPoint, const ZorMathVector& iViewDirection, int) {
  if (_Recorder) _Recorder->RecordRay(iViewPoint, iViewDirection);
  _Results.clear();
  if (_Placements.empty()) return 1;
  RefreshBoxes();
  if (!_Ray) _Ray = std::make_unique<Ray>();
  Ray& ray = *_Ray;
  ray.Start(iViewPoint, iViewDirection, _ApertureRadius, _MaxDepthLevel == 1);
  ray.FindPlacements(_Tree);
  for (const ZorRayBoxTree::Hit& placement : ray.Placements) {
    if (ray.IsBeyond(placement.Entry)) break;
    ray.Meet(_Placements[static_cast<std::size_t>(placement.Box)]);
  }
  AddResults(ray.Hits);
  return ray.IsIncomplete ? 1 : 0;
}

// Equality within a tolerance doesn't carry over from one pair to the next, so this must not be
// given to a standard sort; AddResult scans with it instead.
static int Compare(const ZorRayIntersectionResult& iFirst, const ZorRayIntersectionResult& iSecond) {
  const double relative = ZorGetDefaultTolerance().Relative();
  const auto compare = [&](double x, double y) {
    const double tolerance = std::max(std::abs(x), std::abs(y)) * relative;
    return x - y < -tolerance ? -1 : x - y > tolerance ? 1 : 0;
  };
  const int byDistance = compare(iFirst.DistanceFromViewPoint, iSecond.DistanceFromViewPoint);
  return byDistance ? byDistance : compare(iFirst.DistanceFromRay, iSecond.DistanceFromRay);
}

// 1 when it was dropped.
int ZorPickOperatorImpl::AddResult(const ZorRayIntersectionResult& iResult) {
  const double distance = iResult.DistanceFromViewPoint;
  if (_MaxDepthLevel == 1 && !_Results.empty() && distance > _Results.front().DistanceFromViewPoint + _ApertureRadius) return 1;
  // Met again within the aperture, or over the common side of two triangles.
  const double window = std::max(_ApertureRadius, std::abs(distance) * 1e-9);
  for (auto known = _Results.begin(); known != _Results.end(); ++known) {
    const bool isSame = known->Geometry == iResult.Geometry && known->PartId == iResult.PartId &&
                        known->OwningBody == iResult.OwningBody && std::abs(distance - known->DistanceFromViewPoint) <= window;
    if (!isSame) continue;
    // The nearer of the two stays. An old entry that is farther goes, and the loop must end there,
    // since erasing makes the iterator invalid.
    if (known->DistanceFromViewPoint <= distance) return 1;
    _Results.erase(known);
    break;
  }
  // Goes in behind its equals, so a cell comes before its owners, which arrive after it at the
  // same distance.
  const auto place = std::ranges::find_if(_Results, [&](const auto& other) { return Compare(iResult, other) < 0; });
  _Results.insert(place, iResult);
  return 0;
}

void ZorPickOperatorImpl::AddResults(std::vector<Hit>& ioHits) {
  if (ioHits.size() > 1)
    std::ranges::stable_sort(ioHits, [](const Hit& first, const Hit& second) {
      return std::pair(first.Distance, first.FromRay) < std::pair(second.Distance, second.FromRay);
    });
  for (const Hit& hit : ioHits) {
    ZorRayIntersectionResult result;
    result.Geometry = hit.Cell->Object;
    result.DistanceFromViewPoint = hit.Distance;
    result.DistanceFromRay = hit.FromRay;
    result.OrthogonalityIndex = hit.Orthogonality;
    result.OwningBody = hit.Place->Shape->GetBody();
    result.PartId = hit.Place->PartId;
    const std::vector<ZorGeometry*>& owners = hit.Place->Shape->GetOwners(*hit.Cell);
    if (ioHits.size() == 1) {  // most rays: nothing to compare with
      _Results.assign(owners.size() + 1, result);
      for (std::size_t owner = 0; owner < owners.size(); owner++) _Results[owner + 1].Geometry = owners[owner];
      return;
    }
    AddResult(result);
    // A body crossed at 10 and 20 without aperture and at depth level 0 is listed twice; two hits
    // of it within the window make one entry.
    for (ZorGeometry* owner : owners) {
      result.Geometry = owner;
      AddResult(result);
    }
  }
}

namespace {
class ResultIterator final : public ZorPickResultIterator {
 public:
  explicit ResultIterator(const std::vector<ZorRayIntersectionResult>& iResults) : _Results(iResults) {}
  void Begin() override { _Position = 0; }
  ZorPickResultIterator& Increment() override {
    _Position++;
    return *this;
  }
  // Steps first and then tells whether there is a result, so on a new iterator it leads to the
  // second one.
  bool Next() override { return !Increment().IsDone(); }
  bool IsDone() const override { return _Position >= _Results.size(); }
  const ZorPickResult* GetCurrent() const override { return IsDone() ? nullptr : &_Results[_Position]; }
  HRESULT Reserved() override {
    ZorQelnull();
    return E_FAIL;
  }

 private:
  const std::vector<ZorRayIntersectionResult>& _Results;
  std::size_t _Position = 0;
};
}  // namespace

// The caller owns the iterator. Without results it gets null and S_FALSE.
HRESULT ZorPickOperatorImpl::GetResultIterator(ZorPickResultIterator** oIterator) {
  if (!oIterator) return Refuse();
  *oIterator = _Results.empty() ? nullptr : new ResultIterator(_Results);
  return *oIterator ? S_OK : S_FALSE;
}

HRESULT ZorPickOperatorImpl::SetMaxDepthLevel(std::int32_t iLevel) {
  if (iLevel != 0 && iLevel != 1) return E_FAIL;
  _MaxDepthLevel = iLevel;
  // RecordRay reads level and radius from the inner operator, so both setters must pass them on.
  return _Recorder ? _Recorder->GetInner().SetMaxDepthLevel(iLevel) : S_OK;
}
HRESULT ZorPickOperatorImpl::SetApertureRadius(double iRadius) {
  _ApertureRadius = iRadius;
  return _Recorder ? _Recorder->GetInner().SetApertureRadius(iRadius) : S_OK;
}
HRESULT ZorPickOperatorImpl::GetMaxDepthLevel(std::int32_t* oLevel) const {
  *oLevel = _MaxDepthLevel;
  return S_OK;
}
HRESULT ZorPickOperatorImpl::GetApertureRadius(double* oRadius) const {
  *oRadius = _ApertureRadius;
  return S_OK;
}
