/*
 * Carries wires and points between a skin and its flat counterpart, and places the flat body in
 * space. Faces are paired by their place in two lists and share parameters, so what lies at (u, v)
 * of a skin face goes to (u, v) of its flat face; swapping the lists gives the way back. The
 * setters check and store edges to tear and the wanted location. FindMove turns that location into
 * two frames, and MoveResultBody moves the result from one to the other, along with the flat faces
 * and the local journal. GetCellImage and InsertJournalInParent read that journal, so they reflect
 * the move only once MoveResultBody has run.
 */
#include "flatten/ZorTopShellUnfoldCommon.h"

#include <Geom2d_BSplineCurve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <algorithm>
#include <cmath>

#include "build/ZorBodyOfCells.h"
#include "build/ZorTopWire.h"
#include "curves/ZorSpaceImage.h"
#include "engine/ZorEngineAccess.h"
#include "project/Placement.h"
#include "search/ZorBodySearch.h"
#include "search/ZorFacePosition.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorCloneManager.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

namespace {

// A part of a curve in the parameters of a face.
struct FacePart {
  ZorPCurve* Curve = nullptr;  // null when it doesn't lie there
  // In the parameters of Curve, which may differ from those of the edge curve.
  ZorCrvLimits Limits;
  // Relative to the edge curve; -1 when Curve runs against it.
  short Orientation = 1;
  ZorTemporary<ZorPCurve> Made;  // for now: the body that is carried stays as it is
};
// Prefers a curve that the edge curve already has on the surface of the face, and makes one only
// when there is none. The known one may have parameters and a direction of its own, so the limits
// are converted and its orientation is asked for.
FacePart FindOnFace(ZorEdgeCurve* iCurve, const ZorPlacedPart& iPart, const ZorFace* iFace, double iTolerance) {
  const ZorCrvLimits limits(iCurve->CreateParam(iPart.From), iCurve->CreateParam(iPart.To));
  if (ZorPCurve* const known = ZorFindPCurve(iCurve, limits, iFace->GetSurface()))
    return {known, ZorCrvLimits(iCurve->Convert(limits.GetLow(), known), iCurve->Convert(limits.GetHigh(), known)),
            iCurve->GetOrientation(known), nullptr};
  ZorTemporary<ZorPCurve> made = ZorMakePCurve(iCurve, limits, iFace, iTolerance);
  if (!made) return {};
  ZorPCurve* const curve = made.get();
  // The new curve takes the parameter values of the edge curve, hence no conversion and
  // orientation 1. The plain pointer was taken before the move and stays valid as long as the
  // FacePart that now owns the curve.
  return {curve, ZorCrvLimits(curve->CreateParam(iPart.From), curve->CreateParam(iPart.To)), 1, std::move(made)};
}

// Carries wires and points from faces to others that have the same parameters.
class Carrier {
 public:
  // Both lists are kept by reference and must outlive the carrier. They need the same size, since
  // the face at place i of the first goes with the one at place i of the second.
  Carrier(ZorGeoFactory* iFactory, const ZorListPtrZorFace& iFrom, const ZorListPtrZorFace& iTo, double iTolerance)
      : _Factory(iFactory), _From(iFrom), _To(iTo), _Tolerance(iTolerance) {
    // A body of the source faces alone, so that edges are placed on these and not on other faces
    // of the skin.
    _Support = ZorTemporary<ZorBody>(ZorTopBuilder(iFactory).CreateBody(ZorListPtrZorCell(iFrom)));
  }

  // Null when something of the body doesn't lie on the faces.
  ZorBody* Run(const ZorBody* iBody, ZorQelJournalList* ioJournal) {
    // Held as a temporary until the end, so that a failure halfway drops what was built so far.
    ZorTemporary<ZorBody> result(_Factory->CreateBody());
    for (const ZorDomain* domain : iBody->GetDomains(0, 1)) {
      const bool isDone = domain->GetDimension() == 0 ? CarryVertices(domain, result.get()) : CarryWire(domain, result.get());
      if (!isDone) return nullptr;
    }
    if (result->GetNumberOfDomains() == 0) return nullptr;
    // Written only after every domain was carried. RunTransfer may try several tolerances with the
    // same journal, and a failed try must leave no entries in it.
    if (ioJournal)
      for (const auto& [from, to] : _Images) ioJournal->Report(ZorQelJournal::Creation, from, to);
    return result.release();
  }

 private:
  // Finds for each vertex the source face it lies on, within the tolerance, and makes a point with
  // the same parameters on the paired face. One vertex that lies on no face fails the whole body.
  bool CarryVertices(const ZorDomain* iDomain, ZorBody* ioResult) {
    for (const ZorDomain::Entry& entry : iDomain->GetEntries()) {
      auto* const vertex = static_cast<ZorVertex*>(entry.Cell.Get());
      ZorSurParam param;
      ZorEdge* border = nullptr;
      ZorCrvParam borderParam;
      const int face = ZorFindFaceOfPoint(_From, vertex, param, border, borderParam, &_Tolerance);
      if (!face) return false;
      const ZorFace* const target = _To[face];
      // The parameters are brought into the source face first and then into the target, as a point
      // on a periodic surface may be described a whole period away from the face.
      ZorVertex* const image = ZorTopBuilder(_Factory).CreateVertex(
          _Factory->CreatePoint(target->GetSurface(), ZorTurnIntoFace(target, ZorTurnIntoFace(_From[face], param))));
      // Each vertex gets a domain of its own, so a domain of three vertices becomes three domains.
      ZorDomain* const domain = ZorTopBuilder(_Factory).CreateDomain(0);
      domain->AddCell(image, entry.Orientation);
      ioResult->AddDomain(domain);
      _Images.emplace_back(vertex, image);
    }
    return true;
  }

  // Cuts each edge into the parts that lie on single faces, carries each part as a curve in the
  // parameters of its face, and joins the images to a new wire. Pieces and origins grow together:
  // an edge across three faces gives three pieces and stands three times in origins.
  bool CarryWire(const ZorDomain* iDomain, ZorBody* ioResult) {
    std::vector<ZorLimitedCurve> pieces;
    std::vector<ZorEdge*> origins;
    for (const auto& [edge, sense] : ZorGetDirectedEdges(iDomain)) {
      short onCurve = 1;
      ZorEdgeCurve* const curve = edge->GetEdgeCurve(&onCurve);
      // The sense in which the wire runs through the edge curve. An edge that lies against its
      // curve (-1) and is passed backwards (-1) gives 1: the wire follows the curve.
      const short along = static_cast<short>(onCurve * sense);
      std::vector<ZorPlacedPart> parts = ZorPlaceEdge(edge, _Support.get(), _Tolerance);
      // The pieces must follow one another as the wire runs, or the images would not be joined end
      // to end.
      if (along < 0) std::ranges::reverse(parts);
      for (const ZorPlacedPart& part : parts) {
        const int face = FindFace(part.Cell);
        if (!face) return false;
        const FacePart own = FindOnFace(curve, part, _From[face], 2 * _Tolerance);
        if (!own.Curve) return false;
        ZorListPtr<ZorPCurve> images;
        // Without a transformation the curve keeps its parameters, apart from whole turns of a
        // periodic surface. This is what takes it to the matching place of the paired face.
        ZorTopShellUnfoldUtilities::TransferPCurves(nullptr, own.Curve, images, {own.Limits}, _To[face]->GetSurface(), nullptr,
                                                    -1);
        if (images.Size() != 1) return false;
        // The image runs like the curve on the source face, so both senses count: a wire against
        // the edge curve (-1) on a face curve that is also against it (-1) follows the image (1).
        pieces.push_back({images[1], images[1]->GetLimits(), static_cast<short>(along * own.Orientation)});
        origins.push_back(edge);
      }
    }
    ZorTopWire wire(_Factory, nullptr, pieces);
    wire.SetFreezeMode(0);
    wire.SetTolerance(_Tolerance);
    wire.SetClosed(iDomain->IsClosed());
    try {
      wire.Run();
    } catch (const ZorXHContext&) {  // it falls apart where the skin is torn
      return false;
    }
    const ZorTemporary<ZorBody> body(wire.GetResult());
    // More than one domain means that the images don't form one connected wire.
    if (!body || body->GetNumberOfDomains() != 1) return false;
    ZorDomain* const domain = body->GetDomain(1);
    ioResult->AddDomain(domain);
    const std::vector<ZorDirectedEdge> old = ZorGetDirectedEdges(iDomain), made = ZorGetDirectedEdges(domain);
    // Edges are matched to their origins by place, which needs exactly one new edge per piece.
    // Returning false is enough here although the domain was added already, because Run drops the
    // whole result.
    if (made.size() != origins.size()) return false;
    for (std::size_t i = 0; i < made.size(); i++) _Images.emplace_back(origins[i], made[i].Edge);
    // The first vertex is paired here, and the loop below adds the last vertex of each old edge.
    _Images.emplace_back(old.front().GetFirstVertex(), made.front().GetFirstVertex());
    // Here j passes all pieces of edge i, so that made[j - 1] is its last one. With origins {A, A,
    // B}, A ends with made[1] and B with made[2]. Vertices between the pieces of one edge have no
    // origin and aren't recorded.
    for (std::size_t i = 0, j = 0; i < old.size(); i++) {
      while (j < made.size() && origins[j] == old[i].Edge) j++;
      // In a closed wire the last vertex is the first one again, which has its image already.
      if (i + 1 < old.size() || !iDomain->IsClosed()) _Images.emplace_back(old[i].GetLastVertex(), made[j - 1].GetLastVertex());
    }
    return true;
  }

  // The place in the list, from 1, of a face that holds the cell; 0 when none does.
  int FindFace(ZorCell* iCell) const {
    if (!iCell) return 0;
    if (iCell->GetDimension() == 2) return _From.Locate(static_cast<ZorFace*>(iCell));
    // An edge or vertex may bound several faces; the first in the list is taken.
    for (int face = 1; face <= _From.Size(); face++)
      if (_From[face]->GetBoundary(iCell->GetDimension()).Locate(iCell)) return face;
    return 0;
  }

  ZorGeoFactory* _Factory;
  const ZorListPtrZorFace &_From, &_To;
  double _Tolerance;
  ZorTemporary<ZorBody> _Support;
  // Each cell of the carried body with its image. An edge has one entry for each of its pieces.
  std::vector<std::pair<ZorCell*, ZorCell*>> _Images;
};

// Whether more than one face use meets at the edge, so that tearing there can part something. Null
// and edges of other bodies give false.
bool IsInnerEdge(const ZorBody* iBody, const ZorEdge* iEdge) {
  const ZorBodyTable& table = iBody->GetTable();
  const int index = iEdge ? table.IndexOf(iEdge) : -1;
  return index >= 0 && table.FacesOf(index).size() > 1;
}

// The normal of the face, turned round where the shell uses the face reversed. Without a shell it
// is that of the face itself.
ZorMathVector GetNormalInShell(const ZorShell* iShell, const ZorFace* iFace, const ZorSurParam& iParam) {
  ZorMathDirection normal;
  iFace->GetNormal(iParam, normal);
  return iShell && iShell->GetOrientation(iFace) < 0 ? -normal : normal;
}

// Compares length and chord. An edge that closes on itself has a chord of 0 and so isn't straight
// unless it is no longer than the resolution.
bool IsStraight(const ZorEdge* iEdge) {
  const double chord = iEdge->GetStartVertex()->GetMathPoint().DistanceTo(iEdge->GetEndVertex()->GetMathPoint());
  return std::abs(iEdge->GetLength()) - chord <= iEdge->GetFactory()->GetResolution();
}
// At one of its ends. Fitted images bend a little there: for those of straight edges the other end tells better.
ZorMathVector GetWay(const ZorEdge* iEdge, bool iIsStart, bool iIsStraight) {
  // From start to end whichever end is asked for, just as the tangent follows the edge at both
  // ends.
  if (iIsStraight) return iEdge->GetEndVertex()->GetMathPoint() - iEdge->GetStartVertex()->GetMathPoint();
  return iEdge->GetTangent(iIsStart ? iEdge->GetStartParam() : iEdge->GetEndParam());
}

// Origin, first direction and normal.
ZorMathPlane MakeFrame(const ZorMathPoint& iOrigin, const ZorMathVector& iFirst, const ZorMathVector& iNormal) {
  // The second direction is normal ^ first, which makes the frame right-handed: with first x and
  // normal z it is y, and x ^ y gives z again.
  return ZorMathPlane(iOrigin, iFirst, iNormal ^ iFirst);
}

}  // namespace

// The journal made here is the operator's own; the caller's gets a copy of it in
// InsertJournalInParent.
ZorTopShellUnfoldCommon::ZorTopShellUnfoldCommon(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorShell* iShell)
    : ZorTopOperator(iFactory, iTopData),
      _InputBody(iSkin),
      _WorkingBody(iSkin),
      _Shell(iShell),
      _JournalLocal(ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration()))) {}
// For a skin that has been unfolded already. With the paired faces given, RunTransfer works at
// once.
ZorTopShellUnfoldCommon::ZorTopShellUnfoldCommon(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorShell* iShell,
                                                 ZorBody* iFlat, const ZorListPtrZorFace& iSkinFaces,
                                                 const ZorListPtrZorFace& iFlatFaces)
    : ZorTopShellUnfoldCommon(iFactory, iTopData, iSkin, iShell) {
  _FlatBody = iFlat;
  _UnfoldedFaces = iSkinFaces;
  _FlatFaces = iFlatFaces;
}
ZorTopShellUnfoldCommon::~ZorTopShellUnfoldCommon() = default;

void ZorTopShellUnfoldCommon::SetUnfoldLocation(ZorPlane* iPlane, ZorPoint* iOrigin) {
  _UnfoldPlane = iPlane;
  _UnfoldOrigin = iOrigin;
}

// Takes all edges or none: a single edge that isn't inside the working body is listed in oRefused,
// gives 1, and leaves the edges set before as they were.
int ZorTopShellUnfoldCommon::SetEdgesToTear(const ZorListPtrZorEdge& iEdges, int& oDiagnosis, ZorListPtrZorEdge& oRefused,
                                            ZorListPtrZorEdge& oMissing, ZorListPtrZorEdge* oFirstChoice,
                                            ZorListPtrZorEdge* oSecondChoice) {
  for (ZorListPtrZorEdge* const list : {&oRefused, &oMissing, oFirstChoice, oSecondChoice})
    if (list) list->Empty();
  for (ZorEdge* const edge : iEdges)
    if (!IsInnerEdge(_WorkingBody, edge)) oRefused.Append(edge);
  oDiagnosis = oRefused.Size() > 0;
  if (!oDiagnosis) _EdgesToTear = iEdges;
  return oDiagnosis;
}

// The face is optional, but must belong to the working body. When 1 is returned, the location set
// before stays.
int ZorTopShellUnfoldCommon::SetInitialLocation(const ZorMathPlane& iPlane, ZorFace* iFace) {
  if (!iPlane.IsValid() || (iFace && !_WorkingBody->Contains(iFace))) return 1;
  _HasInitialLocation = true;
  _NewPositionPlane = std::make_unique<ZorMathPlane>(iPlane);
  _NewPositionFace = iFace;
  return 0;
}

// Checks only that the vertices lie on the skin within the transfer tolerance. A wire whose edges
// leave the skin between them passes here, and shows up in FindMove when it can't be carried.
int ZorTopShellUnfoldCommon::SetInitialLocation(ZorBody* iFixedWire) {
  if (!iFixedWire || iFixedWire->GetDimension() != 1) return 1;
  for (const ZorVertex* const vertex : iFixedWire->GetCells<ZorVertex>())
    if (!ZorFindNearestOnBody(_WorkingBody, vertex->GetMathPoint(), GetTransferTolerance()).Cell) return 1;
  _HasInitialLocation = true;
  _FixedWire = iFixedWire;
  return 0;
}

// The vertex must be an end of the edge, and the face, if given, must border on it. Locations of
// the other kinds aren't cleared; FindMove prefers this one once the edge has an image.
int ZorTopShellUnfoldCommon::SetInitialLocation(ZorVertex* iVertex, ZorEdge* iEdge, ZorFace* iFace) {
  if (!iVertex || !iEdge || !_WorkingBody->Contains(iEdge) ||
      (iFace && !(_WorkingBody->Contains(iFace) && iEdge->GetSide(iFace))) ||
      (iVertex != iEdge->GetStartVertex() && iVertex != iEdge->GetEndVertex()))
    return 1;
  _HasInitialLocation = true;
  _InitialVertex = iVertex;
  _InitialEdge = iEdge;
  _InitialFace = iFace;
  return 0;
}

// Keeps a copy, so the caller's plane need not live on. Null removes the target.
void ZorTopShellUnfoldCommon::SetTargetLocation(const ZorMathPlane* iPlane) {
  _TargetPlane = iPlane ? std::make_unique<ZorMathPlane>(*iPlane) : nullptr;
}

void ZorTopShellUnfoldCommon::SetJournalOptions(unsigned char iDifferentiatesTornEdges, ZorQelJournal::Type iItemType) {
  _DifferentiatesTornEdges = iDifferentiatesTornEdges != 0;
  _ItemType = iItemType;
}

// Appends an entry for each input, null where it failed, so that places correspond. Of three
// bodies with a bad second one the list is {a, null, c}, and 1 is returned.
int ZorTopShellUnfoldCommon::RunTransfer(const ZorListPtrZorBody& iBodies, ZorListPtrZorBody& oBodies,
                                         ZorQelJournalList* iJournal, unsigned char iGoesBack) {
  oBodies.Empty();
  int failures = 0;
  for (ZorBody* const body : iBodies) {
    ZorBody* image = nullptr;
    RunTransfer(body, image, iJournal, iGoesBack);
    oBodies.Append(image);
    failures += image == nullptr;
  }
  return failures;
}

// oBody stays null when nothing has been unfolded, when the face lists don't match, or when the
// body can't be carried at any tolerance.
void ZorTopShellUnfoldCommon::RunTransfer(ZorBody* iBody, ZorBody*& oBody, ZorQelJournalList* iJournal, unsigned char iGoesBack) {
  oBody = nullptr;
  if (!GetFactory() || !iBody || _UnfoldedFaces.Size() == 0 || _UnfoldedFaces.Size() != _FlatFaces.Size()) return;
  // A wide tolerance takes what crosses a narrow bend for a part of the face beside it, too, and makes it shorter.
  const double widest = _TransferTolerance > 0 ? _TransferTolerance : GetTransferTolerance(),
               least = GetFactory()->GetResolution();
  // Goes from narrow to wide and stops at the first success. With a resolution of 0.001 and no
  // tolerance set, it tries 0.001, 0.01 and 0.1; with 0.005 set, 0.01 is too wide and it tries
  // 0.001 and 0.005.
  for (const double tolerance : {least, 10 * least, widest})
    if (!oBody && tolerance <= widest)
      oBody = Carrier(GetFactory(), iGoesBack ? _FlatFaces : _UnfoldedFaces, iGoesBack ? _UnfoldedFaces : _FlatFaces, tolerance)
                  .Run(iBody, iJournal);
}

// Skin and flat faces share their parameters, so the map between them is the identity for each
// known face. False means that the face isn't known or nothing is unfolded yet.
bool ZorTopShellUnfoldCommon::GetTransformation2D(ZorFace* iFace, ZorMathTransformation2D& oTransformation) {
  if (!iFace || _UnfoldedFaces.Size() == 0 || (!_UnfoldedFaces.Locate(iFace) && !_SkinFaces.Locate(iFace))) return false;
  oTransformation = ZorMathTransformation2D();
  return true;
}

// Returns 0 when there is an image and 1 otherwise. Going back, the journal is followed to the
// first objects instead of the last.
int ZorTopShellUnfoldCommon::GetCellImage(ZorCell* iCell, ZorListPtrZorCell& oImages, unsigned char iGoesBack) {
  oImages.Empty();
  if (!iCell) return 1;
  ZorQelJournal::Objects found;
  if (iGoesBack)
    _JournalLocal->FindFirsts(iCell, found);
  else
    _JournalLocal->FindLasts(iCell, found);
  // Only cells of the same dimension count; a vertex that came from an edge isn't its image.
  for (ZorGeometry* const object : found)
    if (auto* const cell = dynamic_cast<ZorCell*>(object); cell && cell->GetDimension() == iCell->GetDimension())
      oImages.Append(cell);
  return oImages.Size() == 0;
}

double ZorTopShellUnfoldCommon::GetTransferTolerance() { return ZorTopShellUnfoldUtilities::GetMaxAsslyTolerance(GetFactory()); }

// True when the skin stays in one piece after tearing these edges. In a ring of four faces one
// torn edge leaves all of them connected, while two cut it apart and give false. An edge that
// isn't inside the body gives false at once.
bool ZorTopShellUnfoldCommon::AreEdgesToTear(const ZorListPtrZorEdge& iEdges, bool iWithThoseGiven) const {
  ZorListPtrZorEdge torn = iEdges;
  if (iWithThoseGiven) torn.Append(_EdgesToTear);
  for (const ZorEdge* const edge : torn)
    if (!IsInnerEdge(_WorkingBody, edge)) return false;
  // From the first face over all other edges.
  const ZorBodyTable& table = _WorkingBody->GetTable();
  std::vector<bool> isReached(table.Faces().size());
  // The table counts faces from 0, unlike the lists, which count from 1. The vector grows while
  // the loop below walks it, which is why that loop goes by index.
  std::vector<std::int32_t> reached{0};
  isReached[0] = true;
  for (std::size_t i = 0; i < reached.size(); i++)
    for (const std::int32_t edge : table.EdgesOfFace(reached[i])) {
      if (torn.Locate(table.Edges()[static_cast<std::size_t>(edge)])) continue;
      for (const ZorBodyTable::FaceUse& use : table.FacesOf(edge)) {
        if (isReached[static_cast<std::size_t>(use.Face)]) continue;
        isReached[static_cast<std::size_t>(use.Face)] = true;
        reached.push_back(use.Face);
      }
    }
  // A face enters the vector only once, so equal sizes mean that all were reached.
  return reached.size() == isReached.size();
}

// Adds to those collected before, without duplicates.
void ZorTopShellUnfoldCommon::ClusterTheEdgesIfPossible(const ZorListPtrZorEdge& iEdges) {
  for (ZorEdge* const edge : iEdges)
    if (!_EdgesMustToTear.Locate(edge)) _EdgesMustToTear.Append(edge);
}

// Where something of the result lies now, and where it belongs.
bool ZorTopShellUnfoldCommon::FindMove(ZorMathPlane& oFrom, ZorMathPlane& oTo) {
  // The first location that is there decides: the edge with its image, the fixed wire, the plane
  // of SetInitialLocation, then the unfold plane, origin or target plane. False means that the
  // result stays where it is.
  const ZorMathVector flatNormal = _FlatPlane.GetNormal();
  if (_InitialEdge && _InitialEdgeImage) {
    const bool isStart = _InitialEdge->GetStartVertex() == _InitialVertex;
    const auto frame = [&](const ZorEdge* edge, const ZorMathVector& normal) {
      const ZorVertex* const vertex = isStart ? edge->GetStartVertex() : edge->GetEndVertex();
      // Straightness is judged on the skin edge for both frames. Otherwise a slightly bent image
      // would use its tangent while the original used its chord, and the two would not correspond.
      return MakeFrame(vertex->GetMathPoint(), GetWay(edge, isStart, IsStraight(_InitialEdge)), normal);
    };
    const ZorFace* const face = _InitialFace ? _InitialFace : ZorTopTools::GetBorderedFaces(_InitialEdge, _InputBody)[1];
    const ZorPCurve* const border = _InitialEdge->GetPCurve(face);
    const ZorCrvParam place = isStart ? _InitialEdge->GetStartParam() : _InitialEdge->GetEndParam();
    // The normal is taken where the vertex lies on the face; without a border curve a point inside
    // the face has to do.
    const ZorSurParam param =
        border ? border->EvalSurParam(_InitialEdge->GetEdgeCurve()->Convert(place, border)) : face->GetInsideParam();
    oFrom = frame(_InitialEdgeImage, flatNormal);
    // With this normal the flat body touches the skin at the vertex, on the side given by the
    // shell.
    oTo = frame(_InitialEdge, GetNormalInShell(static_cast<const ZorShell*>(_InputBody->GetDomain(1)), face, param));
  } else if (_FixedWire) {
    ZorBody* found = nullptr;
    RunTransfer(_FixedWire, found, nullptr, 0);
    // The carried wire serves only to read its first edge and is dropped again.
    const ZorTemporary<ZorBody> image(found);
    if (!image) return false;
    const bool isStraight = IsStraight(ZorGetDirectedEdges(_FixedWire->GetDomain(1)).front().Edge);
    const auto frame = [&](const ZorBody* body, const ZorMathVector& normal) {
      const ZorDirectedEdge first = ZorGetDirectedEdges(body->GetDomain(1)).front();
      const bool isStart = first.GetFirstVertex() == first.Edge->GetStartVertex();
      const ZorMathVector way = GetWay(first.Edge, isStart, isStraight);
      // The first direction follows the wire, not the edge, so it is reversed where the wire
      // starts at the end of its edge.
      return MakeFrame(first.GetFirstVertex()->GetMathPoint(), isStart ? way : -way, normal);
    };
    ZorSurParam param;
    ZorEdge* border = nullptr;
    ZorCrvParam borderParam;
    const double tolerance = GetTransferTolerance();
    const ZorVertex* const start = ZorGetDirectedEdges(_FixedWire->GetDomain(1)).front().GetFirstVertex();
    const ZorListPtrZorFace faces = _InputBody->GetCells<ZorFace>();
    const int face = ZorFindFaceOfPoint(faces, start, param, border, borderParam, &tolerance);
    if (!face) return false;
    oFrom = frame(image.get(), flatNormal);
    oTo = frame(_FixedWire, GetNormalInShell(static_cast<const ZorShell*>(_InputBody->GetDomain(1)), faces[face], param));
  } else if (_NewPositionPlane) {
    oFrom = _FlatPlane;
    oTo = *_NewPositionPlane;
    if (const int place = _NewPositionFace ? _UnfoldedFaces.Locate(_NewPositionFace) : 0) {
      const ZorFace* const face = _FlatFaces[place];
      // With a face given, the frame sits at a point inside its flat image and points along U.
      // That point lands on the origin of the plane, with U along its first direction.
      ZorSurEvalLocal local;
      face->GetSurface()->Eval(face->GetInsideParam(), ZorSurEvalCommand::Point + ZorSurEvalCommand::First, local);
      oFrom = MakeFrame(local.Point, local.U, flatNormal);
    }
    return true;
  } else if (_UnfoldPlane || _UnfoldOrigin || _TargetPlane) {
    oFrom = _FlatPlane;
    // An unfold plane goes before a target plane. With an origin alone the flat plane keeps its
    // directions and is only shifted.
    oTo = _UnfoldPlane ? _UnfoldPlane->GetMathPlane() : _TargetPlane ? *_TargetPlane : _FlatPlane;
    if (_UnfoldOrigin) oTo = ZorMathPlane(_UnfoldOrigin->GetMathPoint(), oTo.GetFirstDirection(), oTo.GetSecondDirection());
    return true;
  } else {
    return false;
  }
  // Into the target plane by the shortest way.
  if (_TargetPlane) {
    // Drops the origin and first direction onto the target plane and keeps the side the normal was
    // on. For the plane z = 0, origin (1, 2, 5), first direction along (1, 0, 1) and normal (0, 0,
    // -1) become (1, 2, 0), x and (0, 0, -1). A first direction upright to the plane leaves
    // nothing, so that of the plane is used.
    const ZorMathDirection& up = _TargetPlane->GetNormal();
    const ZorMathPoint2D origin = _TargetPlane->Project(oTo.GetOrigin());
    const ZorMathVector first = oTo.GetFirstDirection() - up * (oTo.GetFirstDirection() * up);
    oTo = MakeFrame(_TargetPlane->EvalPoint(origin.X, origin.Y),
                    first.Norm() > 1e-6 ? first : ZorMathVector(_TargetPlane->GetFirstDirection()),
                    up * (oTo.GetNormal() * up < 0 ? -1 : 1));
  }
  return true;
}

ZorBody* ZorTopShellUnfoldCommon::MoveResultBody() {
  ZorMathPlane from, to;
  if (!_Result || !FindMove(from, to)) return _Result;
  const ZorMathDirection axes[] = {from.GetFirstDirection(), from.GetSecondDirection(), from.GetNormal()};
  const ZorMathDirection images[] = {to.GetFirstDirection(), to.GetSecondDirection(), to.GetNormal()};
  ZorMathVector columns[3];
  // Builds the rotation that takes each axis to its image; column 0 is where x goes. For axes y,
  // -x, z and images x, y, z the columns are -y, x and z, so y goes to x.
  for (int i = 0; i < 3; i++) {
    columns[0] += images[i] * axes[i].X;
    columns[1] += images[i] * axes[i].Y;
    columns[2] += images[i] * axes[i].Z;
  }
  const ZorMathVector origin = from.GetOrigin() - ZorMathPoint();
  // The shift must make up for what the rotation does to the origin. If that turns (0, 2, 0) to
  // (2, 0, 0) and it belongs at (5, 0, 0), the shift is (3, 0, 0).
  const ZorMathVector turned = columns[0] * origin.X + columns[1] * origin.Y + columns[2] * origin.Z;
  _Applied = ZorMathTransformation(columns, (to.GetOrigin() - ZorMathPoint()) - turned);
  if (_Applied.IsIdentity()) return _Result;

  ZorTransfoManager manager(_Applied, GetFactory());
  manager.Add(_Result);
  manager.Run();
  // Links the cells to their moved images, so that GetCellImage gives cells of the moved body.
  manager.WriteReport(_JournalLocal, ZorQelJournal::Modification);
  // Takes over the body before the move and deletes it on return. Until then the images of its
  // cells can still be looked up.
  const ZorTemporary<ZorBody> old(_Result);
  SetResult(static_cast<ZorBody*>(manager.ReadImage(_Result)));
  // These faces belong to the old body and would dangle after the return; RunTransfer needs the
  // moved ones.
  for (ZorFace*& face : _FlatFaces)
    if (auto* const image = static_cast<ZorFace*>(manager.ReadImage(face))) face = image;
  if (_InitialEdgeImage) _InitialEdgeImage = static_cast<ZorEdge*>(manager.ReadImage(_InitialEdgeImage));
  return _Result;
}

// Hands over a copy, as the local journal is still needed by GetCellImage.
void ZorTopShellUnfoldCommon::InsertJournalInParent() {
  if (!GetJournal()) return;
  auto* const copy = new ZorQelJournalList(GetTopData()->GetSoftwareConfiguration());
  _JournalLocal->Duplicate(copy, 0);
  copy->Tass();
  GetJournal()->InsertJournal(copy);
}

void ZorTopShellUnfoldUtilities::PrepareInputsForUnfoldTransfer(ZorGeoFactory*, ZorTopData*, ZorBody* iSkin, ZorBody* iFlat,
                                                                ZorListPtrZorFace& ioSkinFaces, ZorListPtrZorFace& ioFlatFaces,
                                                                ZorShell*& oShell) {
  if (!iSkin || !iFlat) ZorRaise(ZorErrors::TopOpInNull);
  oShell = iSkin->GetNumberOfDomains() ? dynamic_cast<ZorShell*>(iSkin->GetDomain(1)) : nullptr;
  // Only when both lists are empty are all faces taken, paired in the order of their bodies, so
  // both bodies must list them alike. One empty list alone is refused below because the sizes
  // differ.
  if (ioSkinFaces.Size() == 0 && ioFlatFaces.Size() == 0) {
    ioSkinFaces = iSkin->GetCells<ZorFace>();
    ioFlatFaces = iFlat->GetCells<ZorFace>();
  }
  const auto holdsAll = [](const ZorBody* body, const ZorListPtrZorFace& faces) {
    return std::ranges::all_of(faces, [&](const ZorFace* face) { return face && body->Contains(face); });
  };
  if (!oShell || ioSkinFaces.Size() == 0 || ioSkinFaces.Size() != ioFlatFaces.Size() || !holdsAll(iSkin, ioSkinFaces) ||
      !holdsAll(iFlat, ioFlatFaces))
    ZorRaise(ZorErrors::TopOpIntInvalidInput);
}

double ZorTopShellUnfoldUtilities::GetMaxAsslyTolerance(const ZorGeoFactory* iFactory) { return 100 * iFactory->GetResolution(); }

// Puts copies of the curves on another surface at the same parameters, moved by the transformation
// if there is one. 0 means all were done. On 1 the list may already hold the curves that came
// before the bad one.
int ZorTopShellUnfoldUtilities::TransferPCurves(ZorSoftwareConfiguration*, const ZorListPtr<ZorPCurve>& iPCurves,
                                                ZorListPtr<ZorPCurve>& oPCurves, const std::vector<ZorCrvLimits>& iLimits,
                                                ZorSurface* iSurface, const ZorMathTransformation2D* iTransformation, double) {
  oPCurves.Empty();
  if (!iSurface || iLimits.size() != static_cast<std::size_t>(iPCurves.Size())) return 1;
  const ZorMathTransformation2D map = iTransformation ? *iTransformation : ZorMathTransformation2D();
  const ZorSurLimits limits = iSurface->GetLimits();
  const ZorSurParam middle = limits.GetParam(0.5, 0.5);
  for (int i = 1; i <= iPCurves.Size(); i++) {
    const ZorPCurve* const old = iPCurves[i];
    const ZorCrvLimits& part = iLimits[static_cast<std::size_t>(i) - 1];
    if (!old || part.IsEmpty()) return 1;
    const ZorSurface* const surface = old->GetSurface();
    const ZorMathInterval interval{part.GetLow().GetValue(), part.GetHigh().GetValue()};
    CallEngine("ZorTopShellUnfoldUtilities::TransferPCurves", [&] {
      // A curve of a round surface may lie a turn away from the part that the other one covers.
      ZorMathVector2D turn;
      const GeomAdaptor_Surface round(EngineSurfaceOf(surface)), target(EngineSurfaceOf(iSurface));
      // One turn is chosen from the middle of the curve and used for all of it, so the curve stays
      // in one piece. If a turn is 360, the curve lies at 350 and the target has its middle at 0,
      // a turn of -360 brings it to -10.
      const ZorSurParam place = old->EvalSurParam(old->CreateParam((interval.Low + interval.High) / 2));
      if (round.IsUPeriodic() && !target.IsUPeriodic())
        turn.X = ZorFindTurn(place.U, middle.U, round.UPeriod() * surface->GetScaleU());
      if (round.IsVPeriodic() && !target.IsVPeriodic())
        turn.Y = ZorFindTurn(place.V, middle.V, round.VPeriod() * surface->GetScaleV());

      // The interval stays the same, so a parameter value means the same place on the old curve
      // and on the new one.
      const Handle(Geom2d_BSplineCurve) spline =
          Reparametrise(EnginePCurveOf(old), interval.Low, interval.High, interval.Low, interval.High);
      // Moving the poles is enough, since an affine map of its poles maps a B-spline exactly.
      // Poles count from 1.
      for (int pole = 1; pole <= spline->NbPoles(); pole++) {
        const gp_Pnt2d at = spline->Pole(pole);
        // Poles are in the engine's parameters, which differ from those of the surface by a scale.
        // A pole at 2 with scale 10 is at 20, and on a target with scale 5 it is written as 4.
        const ZorMathPoint2D own(at.X() * surface->GetScaleU(), at.Y() * surface->GetScaleV());
        const ZorMathPoint2D image = map * (own + turn);
        spline->SetPole(pole, gp_Pnt2d(image.X / iSurface->GetScaleU(), image.Y / iSurface->GetScaleV()));
      }
      oPCurves.Append(iSurface->GetFactory()->CreateEnginePCurve(MakeEngineRef(spline), iSurface, interval));
    });
  }
  return 0;
}
