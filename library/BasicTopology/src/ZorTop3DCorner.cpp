/*
 * Rounds the corner between two inputs in space, a wire or a single point each, with a given
 * radius. ComputeCorner finds where the inputs come closest, derives directions to look along, and
 * for one after another projects both inputs onto a plane and lets an inner planar operator solve
 * the corner there. LiftCorner brings a planar arc back to the inputs, as a curve on the cylinder
 * over that arc. The iterating and querying methods pass through to the inner operator, so they
 * need a run first. The settings are written to a stream and restored by ZorLoadTop3DCorner.
 */
#include "ZorTop3DCorner.h"

#include <cmath>

#include "Registration/ZorOperatorIds.h"
#include "TopologyTools/ZorReplayTools.h"
#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorCreateTop3DCorner.h"
#include "build/ZorTopSkin.h"
#include "geometry/ZorFormulaCurve.h"
#include "project/ZorHybProject.h"
#include "search/ZorDistanceMinBodyBody.h"
#include "search/ZorPointSolutions.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

namespace {

constexpr double SmallVector = 1e-6;  // of unit vectors: what is shorter has no direction

// What WriteInput stores and ZorLoadTop3DCorner reads back. The order in Fields is the order in
// the stream, so a change there affects stored data.
struct CornerRecord {
  double Radius = 0;
  int Curvatures[2] = {}, Tangents[2] = {};  // senses of the inputs
  int BeginOfCorner = 0, CircleMode = 0, TrimMode = 0;
  double Tensions[2] = {1, 1};
  bool IsAutomatic = true;
  ZorMathVector Direction;
  void Fields(ZorRecordFields& ioFields) {
    ioFields(Radius, Curvatures, Tangents, BeginOfCorner, CircleMode, TrimMode, Tensions, IsAutomatic);
    // The direction follows only if it was specified. IsAutomatic has to be passed before this
    // test, since on reading it gets its value there.
    if (!IsAutomatic) ioFields(Direction.X, Direction.Y, Direction.Z);
  }
};

// Leaves the part of the vector across the direction: (3, 4, 0) along x becomes (0, 4, 0). This
// works because iAlong has unit length.
ZorMathVector WithoutPart(const ZorMathVector& iVector, const ZorMathDirection& iAlong) {
  return iVector - iAlong * (iVector * iAlong);
}

// The place on the edge that is nearest to the point, or seen along the direction.
ZorCrvParam FindNearest(const ZorEdge* iEdge, const ZorMathPoint& iPoint, const ZorMathVector* iDirection = nullptr) {
  ZorPointOnCurveSearch search(iEdge->GetFactory(), iPoint, iEdge->GetEdgeCurve(), ZorPointSearch::Nearest, 0, iDirection);
  // The limits hold the place on the edge, as its curve may run on beyond it.
  search.SetLimits(iEdge->GetLimits());
  search.Run();
  return search.GetParam();
}

// How far from the place where two tangent lines meet a circle of that radius touches them.
double GetReach(double iRadius, const ZorMathVector& iFirst, const ZorMathVector& iSecond) {
  const double half = iFirst.GetAngleTo(iSecond) / 2;
  return half > SmallVector && half < ZorPI / 2 - SmallVector ? iRadius / std::tan(half) : 0;
}

}  // namespace

ZorTop3DCorner::ZorTop3DCorner(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond, double iRadius)
    : ZorTopCornerVq2(iFactory, iTopData, iFirst, iSecond, nullptr, iRadius),
      _Level(GetQelLevel(GetTopData()->GetSoftwareConfiguration(), " ")) {}

ZorTop3DCorner::~ZorTop3DCorner() { Reset(); }

// Called before each computation and by the destructor. The inner operator goes first, since it
// was built on the projections and the plane that are released after it.
void ZorTop3DCorner::Reset() {
  if (_Inner) _Inner->ReleaseResults();  // those that nobody has lifted
  _Inner.reset();
  // The planar bodies that LiftCorner noted; they only served as patterns for the lifted corners.
  for (ZorBody* corner : _PlanarCorners) GetFactory()->Remove(corner, 1);
  _PlanarCorners.clear();
  for (Input& side : _Sides) side = {};
  _Plane.reset();
}

const ZorString& ZorTop3DCorner::GetOperatorId() const { return ZorOperatorIds::Top3DCorner; }

ZorExtQelReplay* ZorTop3DCorner::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond, 1);
}

void ZorTop3DCorner::RequireDefinitionOfInputAndOutputObjects() {
  for (ZorBody* input : _Inputs) AddInputBody(input, ZorPlainInput);
  ZorTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

// The part of the base class comes first and the record second; the loader reads them in the same
// order.
void ZorTop3DCorner::WriteInput(ZorQelStream& ioStream) {
  ZorTopOperator::WriteInput(ioStream);
  ZorWriteRecord(ioStream, CornerRecord{.Radius = _Radius,
                                        .Curvatures = {GetCurvatureOrientation(1), GetCurvatureOrientation(2)},
                                        .Tangents = {GetTangentOrientation(1), GetTangentOrientation(2)},
                                        .BeginOfCorner = _BeginOfCorner,
                                        .CircleMode = _CircleMode,
                                        .TrimMode = _SupportTrimmingMode,
                                        .Tensions = {_Tensions[0], _Tensions[1]},
                                        .IsAutomatic = _IsAutomatic,
                                        .Direction = _InitialDirection});
}

void ZorTop3DCorner::Dump(ZorQelOutput& ioOutput) {
  ZorTopOperator::Dump(ioOutput);
  const auto tag = [](const ZorBody* body) { return body ? std::to_string(body->GetPersistentTag()) : "undefined"; };
  const char* const modes[] = {"Direct", "Complementary", "Angular", "Complete"};
  // Modes outside this range are printed as Complete, which also keeps the index within the names.
  const bool isNamed = _CircleMode >= ZorCircleDirect && _CircleMode < ZorCircleComplete;
  ioOutput << "Topological 3D Corner\n"
           << "- Radius : " << _Radius << "\n"
           << "- Curve body : " << tag(_Inputs[0]).c_str() << "    " << tag(_Inputs[1]).c_str() << "\n"
           << "- Curvature Orientation  : " << GetCurvatureOrientation(1) << "    " << GetCurvatureOrientation(2) << "\n"
           << "- Tangent Orientation    : " << GetTangentOrientation(1) << "    " << GetTangentOrientation(2) << "\n"
           << "- Begin of corner : " << _BeginOfCorner << "\n"
           << "- Circle Mode : " << modes[isNamed ? _CircleMode : ZorCircleComplete] << "\n"
           << "- Trim mode : " << _SupportTrimmingMode << "\n"
           << "- Tension[0] : " << _Tensions[0] << "\n"
           << "- Tension[1] : " << _Tensions[1] << "\n";
  if (_IsAutomatic)
    ioOutput << "- Automatic Direction\n";
  else
    ioOutput << "- Specified Direction : " << _InitialDirection.X << " " << _InitialDirection.Y << " " << _InitialDirection.Z
             << "\n";
}

void ZorTop3DCorner::DumpOutput(ZorQelOutput& ioOutput) {
  // An automatic direction is known only after the run, so it is printed with the output, while
  // Dump prints a specified one.
  if (_IsAutomatic)
    ioOutput << "\n Automatic direction : " << _Direction.X << " " << _Direction.Y << " " << _Direction.Z << "\n\n";
  ZorTopCornerVq2::DumpOutput(ioOutput);
}

// Also switches off the automatic search, so ComputeCorner tries this direction alone.
int ZorTop3DCorner::SetInitialDirection(const ZorMathDirection& iDirection) {
  _InitialDirection = iDirection;
  _IsAutomatic = false;
  return 0;
}
// Gives the direction that ComputeCorner tried last, not the one that was set; before a run it
// says nothing about the result.
int ZorTop3DCorner::GetDirection(ZorMathDirection& oDirection, bool& oIsAutomatic) {
  oDirection = _Direction;
  oIsAutomatic = _IsAutomatic;
  return 0;
}
// One tension for each end of the lifted curve. They have no effect on a corner that lies flat in
// the plane.
int ZorTop3DCorner::SetTensions(const double (&iTensions)[2]) {
  std::copy(std::begin(iTensions), std::end(iTensions), _Tensions);
  return 0;
}

// Null until FindPlanarCorners has created the operator, and again after Reset. The callers then
// return 0 or null, or leave their output arguments untouched.
ZorTopCorner* ZorTop3DCorner::AskInner() const {
  if (!_Inner) ZorQelnull();
  return _Inner.get();
}
int ZorTop3DCorner::GetNumberOfResults() {
  ZorTopCorner* const inner = AskInner();
  return inner ? inner->GetNumberOfResults() : 0;
}
int ZorTop3DCorner::GetNumCur() {
  ZorTopCorner* const inner = AskInner();
  return inner ? inner->GetNumCur() : 0;
}
void ZorTop3DCorner::GetOrientationOnWire(int& oTangent, int& oCurvature, int& oConflict, int iInput) {
  if (ZorTopCorner* const inner = AskInner()) inner->GetOrientationOnWire(oTangent, oCurvature, oConflict, iInput);
}
void ZorTop3DCorner::GetDiscriminationIndex(int& oIndex) {
  if (ZorTopCorner* const inner = AskInner()) inner->GetDiscriminationIndex(oIndex);
}
void ZorTop3DCorner::RewindCorners() {
  if (ZorTopCorner* const inner = AskInner()) inner->RewindCorners();
}
int ZorTop3DCorner::NextCorner() {
  ZorTopCorner* const inner = AskInner();
  return inner ? inner->NextCorner() : 0;
}
int ZorTop3DCorner::GetStartInput(int& oInput) {
  ZorTopCorner* const inner = AskInner();
  return inner ? inner->GetStartInput(oInput) : 0;
}

// The inner operator reports to a journal of its own, because its origins are projected edges.
// LiftCorner uses them to find the true edges and reports those to the caller's journal.
ZorBody* ZorTop3DCorner::GetCurrentCorner(ZorQelJournalList* ioJournal) {
  ZorTopCorner* const inner = AskInner();
  const auto origins = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()));
  return inner ? LiftCorner(inner->GetCurrentCorner(origins), *origins, ioJournal) : nullptr;
}

// Picks a corner by its orientations instead of the iteration, and lifts it in the same way as
// GetCurrentCorner.
ZorBody* ZorTop3DCorner::GetCornerFromInner(int iTangent1, int iTangent2, int iTangent3, int iCurvature1, int iCurvature2,
                                            int iCurvature3, int iDiscriminationIndex, ZorQelJournalList* ioJournal) {
  ZorTopCorner* const inner = AskInner();
  const auto origins = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()));
  return inner ? LiftCorner(inner->GetCornerFromInner(iTangent1, iTangent2, iTangent3, iCurvature1, iCurvature2, iCurvature3,
                                                      iDiscriminationIndex, origins),
                            *origins, ioJournal)
               : nullptr;
}

// Returns 0 with a result and 1 without. Each step relies on the one before: the directions need
// the closest points, the projection needs the direction, and the planar corners need the
// projections.
int ZorTop3DCorner::ComputeCorner() {
  Reset();
  // A result that nobody has taken still belongs to this operator; one that was handed out belongs
  // to the caller and must stay.
  if (!_IsTaken) GetFactory()->Remove(_Result, 1);
  _IsTaken = false;
  SetResult(nullptr);
  if (!AnalyseInputs()) return 1;
  // The closest points serve the automatic directions and, from this level on, also the centre of
  // the plane in ProjectInputs. With a specified direction at an older level neither is needed.
  if ((_IsAutomatic || _Level >= ZorQelVersionLevel_Corner3D_PCircle) && !FindClosestPoints()) return 1;
  for (const ZorMathDirection& direction : _IsAutomatic ? FindDirections() : std::vector{_InitialDirection}) {
    // Has to be set before the next call, since the plane, the lifting and the heights all refer
    // to it.
    _Direction = direction;
    if (ProjectInputs() && FindPlanarCorners()) SetResult(BuildResult());
    // The first direction that yields a corner wins; the later ones are just fallbacks.
    if (_Result) return 0;
  }
  return 1;
}

bool ZorTop3DCorner::FindPlanarCorners() {
  // Works with a silent copy, since planar cells mean nothing to the caller's journal.
  ZorTopData silent = GetTopData()->GetSilentCopy();
  _Inner.reset(
      CreateTopCornerBiTgt(GetFactory(), &silent, _Sides[0].Projection.get(), _Sides[1].Projection.get(), _Plane.get(), _Radius));
  // The orientations are those asked for on the space inputs; they are handed on unchanged to the
  // projections.
  for (const int input : {1, 2}) {
    _Inner->SetCurvatureOrientation(GetCurvatureOrientation(input), input);
    _Inner->SetTangentOrientation(GetTangentOrientation(input), input);
  }
  _Inner->SetBeginOfCorner(_BeginOfCorner);
  _Inner->SetCircleMode(_CircleMode, 0, 360);
  return _Inner->Run() == 0;
}

// A wire or a single point each, and one of them a wire.
bool ZorTop3DCorner::AnalyseInputs() {
  for (const int i : {0, 1}) {
    const ZorBody* const body = _Inputs[i];
    // A body with several domains is refused, as a place on it could not be given by a single
    // length.
    const ZorDomain* const domain = body && body->GetNumberOfDomains() == 1 ? body->GetDomain(1) : nullptr;
    if (!domain || domain->GetNumberOfCells() == 0) return false;
    if (domain->GetDimension() == 1)
      _Sides[i].Wire.emplace(domain);
    else if (domain->GetDimension() == 0 && domain->GetNumberOfCells() == 1)
      _Sides[i].Point = static_cast<ZorVertex*>(domain->GetCell(1));
    else
      return false;
  }
  // Two points have no tangent to round, so at least one wire is required.
  return _Sides[0].Wire || _Sides[1].Wire;
}

// Wires whose ends touch in a corner are closest there, wherever else they meet.
bool ZorTop3DCorner::FindTouchingEnds() {
  if (!_Sides[0].Wire || !_Sides[1].Wire || _Sides[0].Wire->IsClosed() || _Sides[1].Wire->IsClosed()) return false;
  // Tries the four pairs of ends, with positions measured as lengths along the wires: 0 is the
  // start and the full length the end.
  for (const double second : {0., _Sides[1].Wire->GetLength()})
    for (const double first : {0., _Sides[0].Wire->GetLength()}) {
      const double positions[] = {first, second};
      ZorMathPoint points[2];
      ZorMathVector tangents[2];
      for (const int i : {0, 1}) {
        const ZorMeasuredWire::Place place = _Sides[i].Wire->FindPlace(positions[i]);
        points[i] = _Sides[i].Wire->GetPoint(place);
        tangents[i] = _Sides[i].Wire->GetTangent(place);
      }
      // Ends that touch but run on in one line form no corner, so the search goes on with the next
      // pair.
      if (points[0].DistanceTo(points[1]) > GetFactory()->GetResolution() || tangents[0].IsParallel(tangents[1])) continue;
      for (const int i : {0, 1}) {
        _Sides[i].Position = positions[i];
        _Sides[i].Closest = points[i];
      }
      return true;
    }
  return false;
}

bool ZorTop3DCorner::FindClosestPoints() {
  // Older levels skip this shortcut, so that their models keep the closest points of the general
  // search.
  if (_Level >= ZorQelVersionLevel_Fillet_R19SP2 && FindTouchingEnds()) return true;
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const std::unique_ptr<ZorDistanceMinBodyBody> distance(
      ZorCreateDistanceMinTopo(GetFactory(), &silent, _Inputs[0], _Inputs[1], 1));
  distance->SetPointComputationMode(1);
  distance->Run();
  ZorPoint* points[2] = {};
  ZorCell* cells[2] = {};
  distance->GetPoints(points[0], points[1]);
  distance->GetSupportCells(cells[0], cells[1]);
  // The returned points belong to this method. Owning them here removes them on every way out,
  // which is why just their coordinates are copied.
  const ZorTemporary<ZorPoint> owned[] = {ZorTemporary<ZorPoint>(points[0]), ZorTemporary<ZorPoint>(points[1])};
  for (const int i : {0, 1}) {
    if (!points[i] || !cells[i]) return false;
    _Sides[i].Closest = points[i]->GetMathPoint();
    if (!_Sides[i].Wire) continue;
    bool isFound = false;
    // The closest point has to become a position along the wire. Its cell is either an edge, where
    // the parameter is searched, or a vertex, where the edge already knows it. At a joint between
    // two edges the first piece serves.
    for (const ZorMeasuredWire::Piece& piece : _Sides[i].Wire->GetPieces()) {
      ZorCrvParam param;
      if (cells[i] == piece.Edge)
        param = FindNearest(piece.Edge, _Sides[i].Closest);
      else if (cells[i] == piece.Edge->GetStartVertex())
        param = piece.Edge->GetStartParam();
      else if (cells[i] == piece.Edge->GetEndVertex())
        param = piece.Edge->GetEndParam();
      else
        continue;
      _Sides[i].Position = _Sides[i].Wire->GetPosition(piece, param);
      isFound = true;
      break;
    }
    // The cell was not part of the wire, so there is no position to go on from.
    if (!isFound) return false;
  }
  return true;
}

// The plane in which the corner looks round holds the line between the places where it should touch the inputs, and the tangents
// there as well as it can. Inputs that pass each other at a distance may show no corner that way, but across both tangents.
std::vector<ZorMathDirection> ZorTop3DCorner::FindDirections() const {
  int senses[2] = {1, 1};     // into the wire from its nearer end
  ZorMathVector tangents[2];  // in that sense
  for (const int i : {0, 1}) {
    if (!_Sides[i].Wire) continue;
    const ZorMeasuredWire& wire = *_Sides[i].Wire;
    // A closest point in the second half of an open wire of length 100, say at 80, makes the
    // corner extend back towards 0. A closed wire has no nearer end and keeps its own sense.
    if (!wire.IsClosed() && _Sides[i].Position > wire.GetLength() / 2) senses[i] = -1;
    tangents[i] = wire.GetTangent(wire.FindPlace(_Sides[i].Position)) * senses[i];
  }

  double lengths[2] = {0, 0};  // from the closest point to the contact
  if (_Sides[0].Wire && _Sides[1].Wire) {
    const double reach = GetReach(_Radius, tangents[0], tangents[1]), size = GetFactory()->GetModelSize();
    double distance, toMeeting[2];
    // Nearly parallel tangent lines meet far away, or nowhere; a meeting place beyond the model
    // size is ignored and the reach counts from the closest points.
    const bool meet =
        ZorMathLine(_Sides[0].Closest, tangents[0])
                .DistanceTo(ZorMathLine(_Sides[1].Closest, tangents[1]), distance, toMeeting[0], toMeeting[1]) == 1 &&
        std::abs(toMeeting[0]) < size && std::abs(toMeeting[1]) < size;
    // For tangents at 90 degrees, radius 10 and a meeting place 2 ahead of the closest point, the
    // contact is expected at 10 + 2 = 12.
    for (const int i : {0, 1}) lengths[i] = reach + (meet ? toMeeting[i] : 0);
  } else {
    const int wire = _Sides[0].Wire ? 0 : 1;
    const ZorMathVector gap = _Sides[wire].Closest - _Sides[1 - wire].Closest;
    // Splits the gap between the point and the wire into a part along the tangent and the height
    // of the point above the tangent line.
    const double along = std::abs(gap * tangents[wire]), height = WithoutPart(gap, tangents[wire]).Norm();
    // The circle touches the line and passes through the point. With radius 10 and height 5 the
    // turn is acos(0.5) = 60 degrees and the contact lies 10 * sin(60) = 8.66 away. A height above
    // the radius gives no turn, and so a length of 0.
    const double turn = height <= _Radius ? std::acos((_Radius - height) / _Radius) : 0;
    lengths[wire] = std::max(0., _Radius * std::sin(turn) - along);
  }

  ZorMathPoint contacts[2] = {_Sides[0].Closest, _Sides[1].Closest};
  for (const int i : {0, 1}) {
    if (!_Sides[i].Wire) continue;
    const ZorMeasuredWire& wire = *_Sides[i].Wire;
    // On an open wire the estimate may run past an end, so it is held within the wire. A closed
    // wire keeps its closest point.
    const double position =
        wire.IsClosed() ? _Sides[i].Position : std::clamp(_Sides[i].Position + senses[i] * lengths[i], 0., wire.GetLength());
    const ZorMeasuredWire::Place place = wire.FindPlace(position);
    contacts[i] = wire.GetPoint(place);
    // Taken anew at the contact, since the wire may have bent on the way there.
    tangents[i] = wire.GetTangent(place);
  }
  const ZorMathVector gap = contacts[1] - contacts[0];
  // Contacts that coincide give no line between them, and a zero vector stands for that.
  const ZorMathDirection between = gap.Norm() > GetFactory()->GetResolution() ? gap : ZorMathVector();
  // A point has no tangent of its own and borrows the line to the other contact. This comes before
  // the cross product, which needs both.
  for (const int i : {0, 1})
    if (!_Sides[i].Wire) tangents[i] = between;
  const ZorMathVector across = tangents[0] ^ tangents[1];
  const bool areParallel = across.Norm() <= SmallVector;
  std::vector<ZorMathDirection> directions;
  // With tangents along x and y, across is z. For between = (0.6, 0, 0.8) the first normal is z
  // less its part along between, (-0.48, 0, 0.36), which is square to between; z itself follows as
  // the second choice. If between runs along z, the first vanishes and z alone remains.
  if (_Sides[0].Wire && _Sides[1].Wire)
    for (const ZorMathVector& normal : {areParallel ? tangents[0] ^ between : WithoutPart(across, between), across})
      if (normal.Norm() > SmallVector) directions.emplace_back(normal);
  // A point and a wire span a single plane through the wire's tangent and the line between the
  // contacts.
  if (directions.empty() && !areParallel) directions.emplace_back(across);
  if (areParallel)
    if (const ZorMathVector normal = FindBend(tangents[0]); normal.Norm() > SmallVector) directions.emplace_back(normal);
  return directions;  // none when all lies in one line
}

// Inputs that touch, or pass each other, in one direction have a plane all the same when one of them bends away from it.
ZorMathVector ZorTop3DCorner::FindBend(const ZorMathVector& iTangent) const {
  constexpr int samples = 16;
  ZorMathVector normal;
  // Samples 17 tangents from start to end of each wire, both ends included, and keeps the cross
  // product that is longest, where the wire turns farthest from the tangent. A straight wire along
  // the tangent contributes nothing.
  for (const Input& side : _Sides)
    for (int i = 0; side.Wire && i <= samples; i++) {
      const ZorMathVector here = iTangent ^ side.Wire->GetTangent(side.Wire->FindPlace(side.Wire->GetLength() * i / samples));
      // The margin keeps the first of nearly equal samples, so that rounding does not decide which
      // one is taken.
      if (here.Norm() > normal.Norm() + SmallVector) normal = here;
    }
  return normal;
}

// The mean of all vertices of both inputs, which older levels use as the centre of the plane.
// Inputs without vertices give the origin.
ZorMathPoint ZorTop3DCorner::FindOldCentre() const {
  ZorMathVector sum;
  int count = 0;
  for (const ZorBody* input : _Inputs)
    for (const ZorVertex* vertex : input->GetCells<ZorVertex>()) {
      sum += vertex->GetMathPoint() - ZorMathPoint();
      count++;
    }
  return count > 0 ? ZorMathPoint() + sum / count : ZorMathPoint();
}

// Prepares the plane and both projections for _Direction, and notes in Origins which edge each
// projected cell came from, so that FindEnd can go back from the plane to the inputs. Fails as
// soon as one input leaves no projection.
bool ZorTop3DCorner::ProjectInputs() {
  const ZorMathPoint centre = _Level < ZorQelVersionLevel_Corner3D_PCircle
                                  ? FindOldCentre()
                                  : _Sides[0].Closest + (_Sides[1].Closest - _Sides[0].Closest) / 2;
  ZorTopData silent = GetTopData()->GetSilentCopy();
  const ZorTemporary<ZorPlane> plane(GetFactory()->CreatePlane(ZorMathPlane(centre, _Direction)));
  ZorTopSkin skin(GetFactory(), &silent, plane.get(), nullptr);
  skin.Run();
  _Plane.reset(skin.GetResult());
  for (const int i : {0, 1}) {
    // This method runs once for each direction, so entries from an earlier try must not remain.
    _Sides[i].Origins.clear();
    const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(silent.GetSoftwareConfiguration()));
    ZorTopData reported(silent.GetSoftwareConfiguration(), journal);
    ZorHybProject projection(GetFactory(), &reported, _Inputs[i], _Plane.get(), nullptr, false);
    projection.Run();
    _Sides[i].Projection.reset(projection.GetResult());
    if (!_Sides[i].Projection) return false;
    for (ZorQelJournal* entry = journal->Next(nullptr); entry; entry = journal->Next(entry)) {
      const ZorQelJournalItem& item = *entry->CastToReportItem();
      // FindEnd measures on edges, so entries whose first object is a vertex or another kind of
      // cell are passed over.
      if (auto* const origin = dynamic_cast<ZorEdge*>(item.GetFirstObjs().GetOrNull(1)))
        _Sides[i].Origins.emplace_back(item.GetLastObjs().GetOrNull(1), origin);
    }
  }
  return true;
}

ZorBody* ZorTop3DCorner::BuildResult() {
  ZorListPtr<ZorBody> corners;
  // Goes through the inner corners by the same iteration that callers use, and leaves out those
  // that cannot be lifted.
  for (RewindCorners(); NextCorner();)
    if (ZorBody* const corner = GetCurrentCorner(GetJournal())) corners.Append(corner);
  // Without this a caller's own iteration would begin behind the last corner.
  RewindCorners();
  // A single corner is returned in its own body, and none as null.
  if (corners.Size() < 2) return corners.GetOrNull(1);
  ZorBody* const result = GetFactory()->CreateBody();
  for (ZorBody* corner : corners) {
    // The domains move to the common body before their former bodies are removed.
    result->AddDomain(corner->GetDomain(1));
    GetFactory()->Remove(corner, 1);
  }
  return result;
}

ZorBody* ZorTop3DCorner::GetResult() {
  if (!AskInner() || !_Result) return nullptr;
  // The first call hands out the body from ComputeCorner. That one then belongs to the caller, so
  // a later call finds _IsTaken set and builds another from the inner corners.
  if (std::exchange(_IsTaken, true)) SetResult(BuildResult());
  return ZorTopOperator::GetResult(nullptr);
}

// From the planar corner's end and its tangent there, which runs from the start to the end.
std::optional<ZorTop3DCorner::End> ZorTop3DCorner::FindEnd(const Input& iInput, const ZorMathPoint& iPlanarEnd,
                                                           const ZorMathVector& iPlanarTangent,
                                                           const ZorListPtr<ZorGeometry>& iPlanarOrigins) const {
  // A point is its own end. Its zero tangent tells BuildTensionCurve that the curve may leave it
  // freely.
  if (!iInput.Wire) return End{iInput.Point->GetMathPoint(), iInput.Point, {}};
  for (const auto& [projected, edge] : iInput.Origins) {
    // Considers just the edges whose projection the planar arc was made from; another edge could
    // lie nearer without bearing the corner.
    if (std::ranges::find(iPlanarOrigins, projected) == iPlanarOrigins.end()) continue;
    const ZorCrvParam param = FindNearest(edge, iPlanarEnd, &_Direction);
    const ZorMathVector tangent = edge->GetTangent(param);
    // The edge may run against the corner; a negative product with the planar tangent turns it
    // round, so that both ends point from start to end.
    return End{edge->GetEdgeCurve()->Eval(param).Point, edge, tangent * (tangent * iPlanarTangent < 0 ? -1 : 1)};
  }
  return std::nullopt;
}

// Whether the input passes the end more than once, seen along the direction.
bool ZorTop3DCorner::IsAmbiguous(const Input& iInput, ZorVertex* iPlanarEnd) {
  if (!iInput.Wire) return false;
  ZorTopData silent = GetTopData()->GetSilentCopy();
  // Projects the planar end back onto the input along the direction; a result with several domains
  // means several places above or below it.
  const ZorTemporary<ZorBody> end(ZorTopBuilder(GetFactory()).CreateBody(ZorListPtrZorCell(iPlanarEnd)));
  // The index comes from the address, so iInput has to be an element of _Sides and not a copy.
  ZorHybProject lifting(GetFactory(), &silent, end.get(), _Inputs[&iInput - _Sides], &_Direction, false);
  lifting.Run();
  const ZorTemporary<ZorBody> lifted(lifting.GetResult());
  return lifted && lifted->GetNumberOfDomains() > 1;
}

ZorBody* ZorTop3DCorner::LiftCorner(ZorBody* iPlanar, const ZorQelJournalList& iOrigins, ZorQelJournalList* ioJournal) {
  if (!iPlanar) return nullptr;
  // Noted for Reset. The same planar body may come again when the iteration is repeated, and must
  // not be removed twice.
  if (std::ranges::find(_PlanarCorners, iPlanar) == _PlanarCorners.end()) _PlanarCorners.push_back(iPlanar);
  auto* const wire = dynamic_cast<ZorWire*>(iPlanar->GetDomain(1));
  ZorVertex* vertices[2] = {};
  ZorMathVector tangents[2];
  if (wire) wire->GetExtremities(vertices[0], vertices[1], &tangents[0], &tangents[1]);
  if (!vertices[0] || !vertices[1]) {  // a whole circle has no ends to lift
    ZorQelnull();
    return nullptr;
  }
  ZorListPtr<ZorGeometry> planarOrigins;
  iOrigins.FindFirsts(wire->GetCell(1), planarOrigins);
  // Input 1 is taken as the start unless the inner operator tells otherwise.
  int startInput = 1;
  GetStartInput(startInput);
  End ends[2];
  double heights[2];
  bool isPlanar = true;
  for (const int i : {0, 1}) {
    // Ends are ordered along the arc, not by input. With startInput 2 the start takes _Sides[1]
    // and the end _Sides[0]; with 1 it is the other way round.
    const Input& input = _Sides[i == 0 ? startInput - 1 : 2 - startInput];
    const std::optional<End> end = FindEnd(input, vertices[i]->GetMathPoint(), tangents[i], planarOrigins);
    // Older levels refuse a corner whose end could be lifted to several places; later ones take
    // the place that FindEnd gives.
    const bool isRefused = _Level < ZorQelVersionLevel_Corner3D_PCircle && IsAmbiguous(input, vertices[i]);
    if (!end || isRefused) {
      ZorQelnull();
      return nullptr;
    }
    ends[i] = *end;
    // The signed height of the lifted end over the plane, along the direction.
    heights[i] = (ends[i].Point - vertices[i]->GetMathPoint()) * _Direction;
    // The planar arc can serve as it is if both ends lie in the plane and both tangents run within
    // it. The zero tangent of a point passes this test.
    isPlanar = isPlanar && std::abs(heights[i]) <= GetFactory()->GetResolution() &&
               std::abs(ends[i].Tangent * _Direction) <= SmallVector;
  }
  ZorBody* corner = nullptr;
  if (isPlanar) {
    corner = GetFactory()->CreateBody();
    corner->AddDomain(wire);
  } else {
    corner = BuildTensionCurve(wire, tangents[0], ends, heights);
  }
  ReportCorner(corner, ends, ioJournal);
  return corner;
}

// On the cylinder over the planar arc, unrolled: x along the arc, y along the direction. A cubic curve leaves both ends along the
// inputs' tangents, or freely from a point; a tension of 1 keeps an even pace.
ZorBody* ZorTop3DCorner::BuildTensionCurve(const ZorWire* iPlanar, const ZorMathDirection& iStartTangent, const End (&iEnds)[2],
                                           const double (&iHeights)[2]) {
  const auto* const edge = static_cast<const ZorEdge*>(iPlanar->GetCell(1));
  const auto* const circle = dynamic_cast<const ZorCircle*>(ZorTopBasicTools::GetBaseCurveOfEdge(edge));
  // The unrolling below needs a true circle with a centre, so another base curve gives no corner.
  if (!circle) return nullptr;
  const ZorMathPoint centre = circle->GetCenter();
  // The way to cover in the unrolled plane: the arc length across and the difference of the
  // heights upwards.
  const ZorMathVector2D span(edge->GetLength(), iHeights[1] - iHeights[0]);
  // The straight length of that way, which also serves as the parameter range of the curve.
  const double pace = span.Norm();
  ZorMathVector2D speeds[2];
  for (const int i : {0, 1}) {
    const double climb = iEnds[i].Tangent * _Direction;
    // The unit tangent splits into its climb and the rest along the arc. With span (8, 6) the pace
    // is 10; a climb of 0.6 and tension 1 give (0.8, 0.6) * 10 = (8, 6), the span itself, and with
    // both ends so the curve is a straight line when unrolled. The max guards the root against
    // rounding.
    speeds[i] = ZorMathVector2D(std::sqrt(std::max(0., 1 - climb * climb)), climb) * (pace * _Tensions[i]);
  }
  // This speed makes the second derivative vanish at the free end. It needs the speed of the other
  // end, so it follows the loop above and works for one free end; AnalyseInputs sees to it that
  // there is a wire.
  for (const int i : {0, 1})
    if (iEnds[i].Tangent == ZorMathVector()) speeds[i] = (span * 3 - speeds[1 - i]) / 2;

  // The start brought down into the plane, where the arc begins at angle 0.
  const ZorMathPoint start = iEnds[0].Point - _Direction * iHeights[0];
  const ZorMathDirection outwards = start - centre;
  const auto corner = [&](double param) {
    const double t = param / pace;
    // Coefficients of the cubic that begins at 0 with speeds[0] and, for t = 1, reaches span with
    // speeds[1].
    const ZorMathVector2D quadratic = span * 3 - speeds[0] * 2 - speeds[1], cubic = speeds[0] + speeds[1] - span * 2;
    const ZorMathVector2D place = ((cubic * t + quadratic) * t + speeds[0]) * t;
    // Dividing by pace once, and twice for the second derivative, turns derivatives by t into
    // derivatives by the curve's parameter, which runs from 0 to pace.
    const ZorMathVector2D first = ((cubic * (3 * t) + quadratic * 2) * t + speeds[0]) / pace;
    const ZorMathVector2D second = (cubic * (6 * t) + quadratic * 2) / (pace * pace);
    // Rolls the plane up again: with radius 10 an arc length of 15.7 is an angle of 1.57, a
    // quarter turn.
    const double angle = place.X / _Radius;
    const ZorMathVector towards = outwards * std::cos(angle) + iStartTangent * std::sin(angle);
    const ZorMathVector onwards = iStartTangent * std::cos(angle) - outwards * std::sin(angle);
    // Point and both derivatives have to match. The term with first.X squared is the pull towards
    // the axis that comes from going round the cylinder.
    return ZorCrvEvalLocal{centre + towards * _Radius + _Direction * (iHeights[0] + place.Y),
                           onwards * first.X + _Direction * first.Y,
                           onwards * second.X - towards * (first.X * first.X / _Radius) + _Direction * second.Y};
  };
  ZorCurve* const curve = ZorCreateFormulaCurve(GetFactory(), corner, {0, pace}, GetFactory()->GetResolution() / 100);
  ZorTopData silent(GetTopData()->GetSoftwareConfiguration());
  return ZorTopBasicTools::CreateWireFromCurve(GetFactory(), &silent, curve, nullptr, 1);
}

void ZorTop3DCorner::ReportCorner(const ZorBody* iCorner, const End (&iEnds)[2], ZorQelJournalList* ioJournal) {
  ZorListPtrZorGeometry origins;
  // The origins are the true input cells, the edge under an end or the vertex of a point, and not
  // their projections.
  for (const End& end : iEnds) origins.Append(end.Cell);
  ZorTopBasicTools::ReportBodyCreationFrom(iCorner, ioJournal, origins);
}

ZorTopCorner* CreateTop3DCorner(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond,
                                double iRadius) {
  // The caller owns the new operator. A missing argument gives null.
  if (iTopData && iFirst && iSecond) return new ZorTop3DCorner(iFactory, iTopData, iFirst, iSecond, iRadius);
  ZorQelnull();
  return nullptr;
}

ZorTopCorner* ZorLoadTop3DCorner(ZorQelStream& ioStream) {
  ZorLoadedBase base(ioStream);
  CornerRecord record;
  // The record can only be read after the base part, which the constructor of base has taken from
  // the stream.
  if (!base.Factory || !ZorReadRecord(ioStream, record) || !base.GetInputBody(1) || !base.GetInputBody(2)) {
    ZorQelnull();
    return nullptr;
  }
  auto corner =
      std::make_unique<ZorTop3DCorner>(base.Factory, &base.TopData, base.GetInputBody(1), base.GetInputBody(2), record.Radius);
  // The record counts the inputs from 0, the setters from 1.
  for (const int i : {0, 1}) {
    corner->SetCurvatureOrientation(record.Curvatures[i], i + 1);
    corner->SetTangentOrientation(record.Tangents[i], i + 1);
  }
  corner->SetBeginOfCorner(record.BeginOfCorner);
  corner->SetCircleMode(static_cast<ZorCircleMode>(record.CircleMode), 0, 0);
  corner->SetSupportTrimmingMode(record.TrimMode);
  corner->SetTensions(record.Tensions);
  // The setter switches the automatic search off, so it must not be called for a record that had
  // it on.
  if (!record.IsAutomatic) corner->SetInitialDirection(record.Direction);
  base.Restore(corner.get());
  return corner.release();
}
