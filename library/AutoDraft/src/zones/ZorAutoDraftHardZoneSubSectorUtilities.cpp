/*
 * Follows the border of an envelope from a given origin and turns off along the cutting wires it
 * meets, to find the wire that will split the skin. Init lays out the border as an ordered run of
 * pieces. After that, FindNearestCuttingBody picks the crossing closest to the origin and
 * SplitAtCutPoint rebuilds the way through it, and the caller repeats the pair until no crossing
 * is left. The cut point, its piece and the chosen body pass between the two as members, so a
 * split must directly follow a successful search. TakeSplitWire then hands over the part that left
 * the border.
 */
#include "AutoDraft/ZorAutoDraftHardZoneSubSectorUtilities.h"

#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "DraftZoneTools.h"
#include "ZorTopPointOperator.h"
#include "cut/ZorHybIntersect.h"
#include "cut/ZorHybSplit.h"
#include "search/ZorPointSolutions.h"
#include "stream/ZorQelVersionLevel.h"

using HardZoneSubSectorUtilities = ZorAutoDraftHardZoneSubSectorUtilities;

HardZoneSubSectorUtilities::ZorAutoDraftHardZoneSubSectorUtilities(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext,
                                                                   const ZorAutoDraftTool* iTool,
                                                                   const ZorListPtrZorEdge& iBorderEdges,
                                                                   const ZorRawCollint& iOrientations,
                                                                   const ZorMathPoint& iOrigin)
    : ZorOracleObject(iOracle),
      _ThreadContext(iContext),
      _Mode(iTool->GetMode()),
      _IsNewer(iOracle->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP2)),
      _BorderEdges(iBorderEdges),
      _BorderOrientations(iOrientations),
      _Resolution(iContext->GetFactory()->GetResolution()),
      _Origin(iOrigin) {}
const char* HardZoneSubSectorUtilities::GetClassNameW() const { return "ZorAutoDraftHardZoneSubSectorUtilities"; }

HardZoneSubSectorUtilities::Piece HardZoneSubSectorUtilities::MakePiece(ZorEdge* iEdge, int iOrientation) const {
  short onCurve = 1;
  ZorEdgeCurve* const curve = iEdge->GetEdgeCurve(&onCurve);
  const double start = iEdge->GetStartParam().GetValue(), end = iEdge->GetEndParam().GetValue();
  // Start and End follow the direction of travel, not the curve. An edge from 0 to 5 with
  // orientation -1 gets Start 5 and End 0.
  return {iEdge, iOrientation, curve, iOrientation > 0 ? start : end, iOrientation > 0 ? end : start};
}

// The parameter of a point on the piece; none when it lies elsewhere.
std::optional<double> HardZoneSubSectorUtilities::FindOn(const Piece& iPiece, const ZorMathPoint& iPoint) const {
  const std::unique_ptr<ZorInclusionPtCrv> inclusion(ZorCreateInclusion(_ThreadContext->GetFactory(),
                                                                        Oracle()->GetSoftwareConfiguration(), iPoint,
                                                                        iPiece.Curve, iPiece.Curve, 2 * _Resolution, 1));
  // Limits have to ascend, while a piece travelled backwards has its Start above its End. They are
  // set before the run so that points elsewhere on the same curve are not found.
  const auto [low, high] = std::minmax(iPiece.Start, iPiece.End);
  inclusion->SetLimits(ZorCrvLimits(iPiece.Curve->CreateParam(low), iPiece.Curve->CreateParam(high)));
  inclusion->Run();
  if (inclusion->GetNumberOfPoints() == 0) return {};
  return inclusion->GetParam().GetValue();
}
bool HardZoneSubSectorUtilities::IsNear(const Piece& iPiece, double iParameter, const ZorMathPoint& iPoint) const {
  // The same tolerance as in FindOn, so that a point found on a piece can be matched to its ends.
  return iPiece.Curve->EvalPoint(iParameter).DistanceTo(iPoint) <= 2 * _Resolution;
}

ZorTemporary<ZorBody> HardZoneSubSectorUtilities::MakeWire(std::size_t iFrom, std::size_t iTo, int iSense) const {
  ZorListPtrZorCell edges;
  ZorRawCollint orientations;
  // Takes the pieces from iFrom up to but not including iTo, and gives null for an empty range. It
  // uses whole edges and ignores Start and End, so a piece shortened at the origin comes back at
  // full length.
  for (std::size_t i = iFrom; i < iTo; ++i) {
    edges.Append(_Pieces[i].Edge);
    orientations.Append(_Pieces[i].Orientation * iSense);
  }
  return ZorTemporary<ZorBody>(
      edges.Size() > 0 ? ZorAutoBaseUtilities(Oracle(), _ThreadContext).CreateBodyFromCellPack(edges, &orientations) : nullptr);
}

// The way round the border, from the origin to the origin.
HRESULT HardZoneSubSectorUtilities::Init() {
  // Once a split wire exists the way has left the border and can't be laid out again.
  if (_SplitWire) return E_FAIL;
  const int count = _BorderEdges.Size();
  std::vector<Piece> border;
  std::vector<std::size_t> holders;  // of the origin
  for (int i = 1; i <= count; ++i) {
    if (!AreThere(_BorderEdges[i])) return E_FAIL;
    border.push_back(MakePiece(_BorderEdges[i], _BorderOrientations[i]));
    if (FindOn(border.back(), _Origin)) holders.push_back(border.size() - 1);
  }
  const bool isVertex = holders.size() == 2;  // the start of one of the edges
  // The origin lies either inside one edge or at the vertex between two. On no edge, or on more
  // than two, there is no clear place to begin.
  if (holders.size() != 1 && !isVertex) return E_FAIL;
  if (isVertex && border[holders[0]].Curve == border[holders[1]].Curve && !_IsNewer) return E_FAIL;
  // At a vertex both edges hold the origin; the way must begin with the one that starts there.
  const std::size_t first = isVertex && !IsNear(border[holders[0]], border[holders[0]].Start, _Origin) ? holders[1] : holders[0];
  const double origin = *FindOn(border[first], _Origin);
  const auto add = [&](const Piece& piece) {
    // Drops a piece that begins at the origin and has no length left. Distance alone would not do,
    // as the ends of a closed edge meet too.
    if (piece.Curve->EvalPoint(piece.Start).DistanceTo(piece.Curve->EvalPoint(piece.End)) >= _Resolution || piece.Start != origin)
      _Pieces.push_back(piece);
  };
  for (std::size_t i = 0; i < border.size(); ++i) {
    Piece piece = border[(first + i) % border.size()];
    if (i == 0) piece.Start = origin;
    add(piece);
  }
  // An origin inside an edge splits it in two, and the part before the origin closes the way. With
  // four edges and the origin inside the third, the order is 3, 4, 1, 2 and 3 again, so five
  // pieces; at a vertex there are four.
  if (!IsNear(border[first], border[first].Start, _Origin)) {
    Piece last = border[first];
    last.End = origin;
    _Pieces.push_back(last);
  }
  ZorListPtrZorCell edges = _BorderEdges;
  _ContourWire.reset(ZorAutoBaseUtilities(Oracle(), _ThreadContext).CreateBodyFromCellPack(edges, &_BorderOrientations));
  // At first the whole way lies on the border. SplitAtCutPoint lowers this count as the way turns
  // off.
  _NbBorderPieces = _Pieces.size();
  return _ContourWire && _ContourWire->GetNumberOfDomains() == 1 ? S_OK : E_FAIL;
}

// Whether a crossing there counts: not where the way begins, nor in older versions where it ends.
bool HardZoneSubSectorUtilities::IsBeyondOrigin(std::size_t iPiece, const ZorMathPoint& iPoint, bool iFlag) const {
  const Piece& piece = _Pieces[iPiece];
  const bool isStart = IsNear(piece, piece.Start, iPoint), isEnd = IsNear(piece, piece.End, iPoint);
  if (iPiece == 0 && isStart) return false;
  if (iPiece + 1 == _Pieces.size()) return _IsNewer || !isEnd;
  // On the pieces between the first and the last, a crossing at a joint is refused only when both
  // the flag and the switch are set.
  return iPiece == 0 || !iFlag || (!isStart && !isEnd) || !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1);
}

HRESULT HardZoneSubSectorUtilities::FindFirstCutPoint(const ZorBody* iPoints, bool& oIsFound, bool iFlag) {
  oIsFound = false;
  if (!AreThere(iPoints)) return E_FAIL;
  for (const ZorDomain* const domain : iPoints->GetDomains(0, 0)) {
    if (domain->GetNumberOfCells() != 1) return E_FAIL;
    const ZorMathPoint point = static_cast<ZorVertex*>(domain->GetCell(1))->GetMathPoint();
    for (std::size_t i = 0; i < _Pieces.size(); ++i) {
      const std::optional<double> parameter = FindOn(_Pieces[i], point);
      if (!parameter || !IsBeyondOrigin(i, point, iFlag)) continue;
      // Measured in curve parameters, not length, so it can be compared only within one piece. The
      // absolute value serves pieces whose parameter runs downwards.
      const double way = std::abs(*parameter - _Pieces[i].Start);
      // The best cut is kept from one candidate body to the next. With a cut on piece 2 at 0.4, a
      // point on piece 2 at 0.3 replaces it, but one on piece 3 at 0.1 doesn't. On a tie the
      // earlier find stays.
      if (_CutPoint && (i > _CutPiece || (i == _CutPiece && way >= _CutWay))) break;
      _CutPiece = i;
      _CutWay = way;
      _CutPoint = point;
      oIsFound = true;
      // A point at a joint lies on two pieces; it counts on the first that accepts it.
      break;
    }
  }
  return S_OK;
}

HRESULT HardZoneSubSectorUtilities::FindNearestCuttingBody(bool& oIsFound, bool iFlag) {
  oIsFound = false;
  // A cut left from the last search would wrongly beat the new ones, as its piece number belongs
  // to the way before it was rebuilt.
  _CutPoint.reset();
  ZorTopData data(Oracle()->GetSoftwareConfiguration());
  std::size_t chosen = NoBody;
  for (std::size_t i = 0; i < _CuttingBodies.size(); ++i) {
    ZorBody* const candidate = _CuttingBodies[i].get();
    // The way already runs along the current body and would meet it all over.
    if (i == _CurrentCuttingBody || !candidate) continue;
    const ZorTemporary<ZorBody> points(RunOperator("ZorHybIntersect", [&] {
      return ZorCreateTopIntersect(_ThreadContext->GetFactory(), &data, _ContourWire.get(), candidate);
    }));
    bool isFound = false;
    if (points && FindFirstCutPoint(points.get(), isFound, iFlag) != S_OK) return E_FAIL;
    // A point is reported only if it beats all earlier ones, so the last body to report one is the
    // nearest.
    if (isFound) chosen = i;
  }
  if (chosen == NoBody) return S_OK;
  _CurrentCuttingBody = chosen;
  oIsFound = true;
  return S_OK;
}

// The part of a wire before or after the cut point. Nothing is left of one that begins or ends there, or all.
HRESULT HardZoneSubSectorUtilities::CutWire(ZorBody* iWire, bool iKeepsEnd, ZorTemporary<ZorBody>& oPart) const {
  ZorVertex *start = nullptr, *end = nullptr;
  static_cast<const ZorWire*>(iWire->GetDomain(1))->GetExtremities(start, end);
  const auto isHere = [&](const ZorVertex* vertex) {
    return vertex && vertex->GetMathPoint().DistanceTo(*_CutPoint) <= 2 * _Resolution;
  };
  if (isHere(start) || isHere(end)) {
    // If the start is at the cut point and the end is to be kept, the whole wire is returned; if
    // the start is to be kept, nothing is. At the other extremity it is the reverse. Splitting
    // there would leave a part without length.
    if (isHere(start) == iKeepsEnd) oPart.reset(MakeBodyWith(_ThreadContext, iWire->GetDomain(1)));
    return S_OK;
  }
  ZorTopData data(Oracle()->GetSoftwareConfiguration());
  ZorGeoFactory* const factory = _ThreadContext->GetFactory();
  const ZorTemporary<ZorBody> point(ZorCreateTopPointXYZ(factory, &data, _CutPoint->X, _CutPoint->Y, _CutPoint->Z));
  oPart.reset(
      RunOperator("ZorHybSplit", [&] { return ZorCreateTopSplitWire(factory, &data, iWire, point.get(), iKeepsEnd ? 1 : 4); }));
  return oPart && oPart->GetNumberOfDomains() == 1 ? S_OK : E_FAIL;
}

// Leaves the way where the chosen wire crosses it, and goes on along that.
HRESULT HardZoneSubSectorUtilities::SplitAtCutPoint() {
  if (_CurrentCuttingBody == NoBody || !_CutPoint) return E_FAIL;
  const ZorTemporary<ZorBody> piece = MakeWire(_CutPiece, _CutPiece + 1), before = MakeWire(0, _CutPiece);
  ZorTemporary<ZorBody> rest, turn;
  // The border piece keeps what comes before the cut. The mode decides which part of the cutting
  // wire is followed, and without such a part the way can't go on.
  if (!piece || CutWire(piece.get(), false, rest) != S_OK ||
      CutWire(_CuttingBodies[_CurrentCuttingBody].get(), _Mode != -1, turn) != S_OK || !turn)
    return E_FAIL;
  ZorListPtrZorBody parts;
  for (const ZorTemporary<ZorBody>* const part :
       {&before, static_cast<const ZorTemporary<ZorBody>*>(&rest), static_cast<const ZorTemporary<ZorBody>*>(&turn)})
    if (*part) parts.Append(part->get());
  ZorTemporary<ZorBody> contour(AssembleBodies(Oracle(), _ThreadContext, parts, nullptr, 0.01));
  if (!contour || contour->GetNumberOfDomains() != 1) return E_FAIL;
  // Counts the pieces still on the border. With five border pieces, a cut inside piece 2 keeps
  // pieces 0, 1 and part of 2, so three; a cut at its very start leaves no rest and keeps two. The
  // minimum stops a later cut, beyond the border, from raising the count.
  const std::size_t kept = std::min(_NbBorderPieces, _CutPiece + (rest ? 1 : 0));
  _ContourWire = std::move(contour);
  _Pieces.clear();
  for (const ZorDomain::Entry& entry : _ContourWire->GetDomain(1)->GetEntries())
    _Pieces.push_back(MakePiece(static_cast<ZorEdge*>(static_cast<ZorCell*>(entry.Cell)), entry.Orientation));
  // The edges come back whole from the assembly, so the first one has to be shortened to the
  // origin again.
  if (const std::optional<double> origin = FindOn(_Pieces.front(), _Origin)) _Pieces.front().Start = *origin;
  // What doesn't run along the border cuts the skin.
  _NbBorderPieces = kept;
  // Rebuilt from scratch at each turn, as a later cut can shorten or replace what was followed
  // before. A mode of -1 reverses the orientations.
  _SplitWire = MakeWire(_NbBorderPieces, _Pieces.size(), _Mode);
  return _SplitWire && _SplitWire->GetNumberOfDomains() == 1 ? S_OK : E_FAIL;
}

// Ownership goes to the caller, and a second call gives null.
ZorTemporary<ZorBody> HardZoneSubSectorUtilities::TakeSplitWire() { return std::move(_SplitWire); }
void HardZoneSubSectorUtilities::RemoveCuttingBodies() {
  _CuttingBodies.clear();
  // The index refers to the cleared list; left as it was, it would make the next search skip a
  // body that was never followed. The way and its split wire stay.
  _CurrentCuttingBody = NoBody;
}
