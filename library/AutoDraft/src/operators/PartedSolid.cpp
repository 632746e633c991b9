/*
 * Cuts a solid along a parting and makes skins of the pieces, with the parting's faces outside the
 * solid as ground. The constructor builds a body of its own from the chosen shells, OrientParting
 * makes the parting look along the pulling direction, and Cut sorts the faces into those above,
 * those below and the ground. CreateSkin and BranchesAbove read these sets, so Cut has to come
 * before them. One journal records both the widening of the parting and the cut, and the skins get
 * their persistent cells from it.
 */
#include "PartedSolid.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "AutoDraft/ZorAutoDraftTool.h"
#include "build/ZorTopSkin.h"
#include "math/ZorMathConstants.h"
#include "math/ZorMathPlane.h"
#include "persistent/ZorAutoBaseSplitUtilities.h"
#include "persistent/ZorPersistentUtilities.h"
#include "search/ZorDistanceMinBodyBody.h"
#include "search/ZorFaceSearch.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

PartedSolid::PartedSolid(ZorTopOracle* iOracle, ZorPersistentBody* iSolid, const ZorListPtr<ZorShell>& iShells,
                         const ZorAutoDraftTool& iTool, double iLift)
    : ZorOracleObject(iOracle),
      _Tool(iTool),
      _Lift(iLift),
      _Solid(iSolid),
      _PartingBody(iTool.GetPartingBody()),
      _Journal(ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iOracle->GetSoftwareConfiguration()))) {
  // The caller's solid stays as it is.
  ZorGeoFactory* const factory = iOracle->RetrieveThreadContext()->GetFactory();
  ZorTopBuilder builder(factory);
  _Shells.reset(factory->CreateBody());
  // Each shell gets a lump and a volume of its own, so two shells make two lumps. They are built
  // anew round the same face cells, which lets Contains recognise a face of the solid later.
  for (const ZorShell* const shell : iShells) {
    std::vector<ZorCellUse> faces;
    for (const ZorDomain::Entry& entry : shell->GetEntries()) faces.push_back({entry.Cell, entry.Orientation, nullptr});
    ZorDomain* const lump = builder.CreateDomain(3);
    lump->AddCell(builder.CreateVolume(ZorListPtrZorDomain(builder.CreateShell(faces))), 1);
    _Shells->AddDomain(lump);
  }
  _Shells->Complete();
}

// True if each face of the parting is a face of the copied shells, and so for an empty parting
// too. A single plane is excepted while the switch is on, as ReplaceByWidePlane makes it wider
// than the solid even if it is one of its faces.
bool PartedSolid::IsPartingWithinSolid() const {
  const ZorListPtrZorFace faces = _PartingBody->GetCells<ZorFace>();
  const bool isWidened = faces.Size() == 1 && faces[1]->GetSurface()->IsATypeOf(ZorType::Plane) &&
                         Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_PreProcessUpgrade);
  return !isWidened && std::ranges::all_of(faces, [this](const ZorFace* face) { return _Shells->Contains(face) != 0; });
}

// Whether a flat face reaches beyond some limits on all sides.
static bool LiesAround(const ZorFace* iFace, const ZorSurLimits& iLimits) {
  const ZorSurParam middle = iLimits.GetParam(0.5, 0.5);
  const ZorMathPoint centre = iFace->GetSurface()->EvalPoint(middle);
  // Half the diagonal of the limits: for limits of 30 by 40 it is 25. If the border is farther
  // from the centre than that, the whole rectangle fits within it.
  const double reach = centre.DistanceTo(iFace->GetSurface()->EvalPoint(iLimits.GetLow()));
  // A point outside the face can be far from its border as well, so its side has to be asked for
  // too.
  return ZorFindPosition(iFace, middle).Side < 0 && ZorFaceSearch::Of(iFace)->FindNearestOnBorder(centre).Distance > reach;
}

// An unbounded plane, or one that ends with the solid, becomes a face as wide as drafts may reach. So does one that goes on
// farther, as the time that it takes grows with its area.
bool PartedSolid::ReplaceByWidePlane() {
  const ZorListPtrZorFace faces = _PartingBody->GetCells<ZorFace>();
  if (faces.Size() != 1 || !faces[1]->GetSurface()->IsATypeOf(ZorType::Plane)) return false;
  auto* surface = static_cast<ZorPlane*>(faces[1]->GetSurface());
  const ZorMathPlane plane = surface->GetMathPlane();
  // The angle between the normal and the pull, 0 where they are parallel in either sense. Rounding
  // can bring the product just above 1, for which acos would give no number.
  const double inclination = std::acos(std::min(std::abs(plane.GetNormal() * _Tool.GetPullingDirection()), 1.));
  constexpr double margin = 10;  // degrees
  // How far a leaning wall moves sideways for each unit of height. With 5 degrees of draft and a
  // plane square to the pull it is tan(15 degrees), about 0.268, so a corner 100 above the plane
  // needs a reach of 26.8.
  const double widening = std::tan((_Tool.GetDraftAngle() + margin) * ZorDegreeToRadian + inclination);
  const ZorMathBox box = _Shells->GetBoundingBox();
  const ZorMathPoint ends[] = {box.GetLow(), box.GetHigh()};
  // Corners that lie on the plane have no height and would get no reach at all without this.
  const double least = 0.01 * ends[0].DistanceTo(ends[1]);
  ZorSurLimits limits;
  for (int corner = 0; corner < 8; corner++) {
    // The three bits of the counter choose between low and high for X, Y and Z: 5 is 101 in binary
    // and gives high X, low Y and high Z.
    const ZorMathPoint point(ends[corner & 1].X, ends[corner >> 1 & 1].Y, ends[corner >> 2].Z);
    const ZorMathPoint2D foot = plane.Project(point);
    const double reach = std::max(std::abs((point - plane.GetOrigin()) * plane.GetNormal()) * widening, least);
    limits.AddInside({foot.X - reach, foot.Y - reach});
    limits.AddInside({foot.X + reach, foot.Y + reach});
  }
  // A bounded plane that is no face of the solid and doesn't surround the limits stays the parting
  // as it is, and isn't lifted either.
  if (!_PartingBody->IsInfinite() && !_Shells->Contains(faces[1]) && !LiesAround(faces[1], limits)) return false;
  // The lifted plane keeps both of its directions and only its origin moves, so the limits are
  // used on it unchanged, as parameters.
  if (_Lift != 0)
    surface = _PartingBody->GetFactory()->CreatePlane(ZorMathPlane(plane.GetOrigin() + _Lift * _Tool.GetPullingDirection(),
                                                                   plane.GetFirstDirection(), plane.GetSecondDirection()));
  ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(_PartingBody->GetFactory(), &topData, surface, &limits));
  skin->Run();
  _OwnParting.reset(skin->GetResult());
  // Without this entry the wide face couldn't be traced back to the parting's own face when
  // CreateSkin hands on the persistent cells.
  _Journal->Report(ZorQelJournal::Modification, ZorListPtr<ZorGeometry>(faces[1]),
                   ZorListPtr<ZorGeometry>(_OwnParting->GetCells<ZorFace>()[1]));
  return true;
}

// Differs from the three other results of FindSense, so callers have to ask for it before they use
// the sign.
static constexpr int LooksBothWays = 2;

// 1 where a face looks along the pulling direction, -1 against it, 0 for neither.
int PartedSolid::FindSense(const ZorFace* iFace, int iOrientation) const {
  // A curved face may look along the pull in one place and against it in another, so the ends of
  // its edges are tried besides a point inside.
  std::vector<ZorSurParam> places{iFace->GetInsideParam()};
  for (const ZorEdge* const edge : ZorTopTools::GetAllEdges(iFace))
    for (const ZorVertex* const end : {edge->GetStartVertex(), edge->GetEndVertex()})
      if (ZorSurParam place; iFace->GetSurface()->GetParam(end->GetMathPoint(), place)) places.push_back(place);
  int sense = 0;
  for (const ZorSurParam& place : places) {
    ZorMathDirection normal;
    if (!iFace->GetNormal(place, normal)) continue;
    const double along = iOrientation * (normal * _Tool.GetPullingDirection());
    // A place that is upright within the tolerance has no say. A face with only such places gives
    // 0.
    if (std::abs(along) <= ZorAutoDraftAngleTolerance) continue;
    const int here = along > 0 ? 1 : -1;
    if (sense == -here) return LooksBothWays;
    sense = here;
  }
  return sense;
}

// Turns each shell of the parting so that its faces look along the pull. It fails if a face looks
// both ways, if two faces of a shell disagree or if none of them has a sense. _PartingBody is only
// replaced on the way to the last line, so an early failure leaves it as it was, though
// _OwnParting may hold the wide plane by then.
bool PartedSolid::OrientParting() {
  ZorHandle<ZorBody> parting = _PartingBody;
  if (ReplaceByWidePlane()) parting = _OwnParting.get();
  ZorTopBuilder builder(parting->GetFactory());
  ZorTemporary<ZorBody> oriented(parting->GetFactory()->CreateBody());
  for (const ZorDomain* const shell : parting->GetDomains(2, 2)) {
    int common = 0;
    for (const ZorDomain::Entry& entry : shell->GetEntries()) {
      const int sense = FindSense(static_cast<const ZorFace*>(entry.Cell.Get()), entry.Orientation);
      // The product is negative for 1 against -1 alone. Upright faces give 0 and pass, whatever
      // the others have settled.
      if (sense == LooksBothWays || sense * common < 0) return false;
      if (sense != 0) common = sense;
    }
    if (common == 0) return false;
    std::vector<ZorCellUse> faces;
    for (const ZorDomain::Entry& entry : shell->GetEntries())
      faces.push_back({entry.Cell, static_cast<short>(common * entry.Orientation), nullptr});
    oriented->AddDomain(builder.CreateShell(faces));
  }
  // Read before the move, which leaves oriented without the body.
  _PartingBody = oriented.get();
  _OwnParting = std::move(oriented);
  // A parting without any shell passes the loop untouched and fails here.
  return _PartingBody->GetNumberOfDomains() > 0;
}

// True if there are faces on both sides of the parting; the ground doesn't count. The sets are
// appended to and not emptied first, so a second call would add to what the first one found.
bool PartedSolid::Cut() {
  ZorAutoBaseSplitUtilities splitting(Oracle(), Oracle()->RetrieveThreadContext());
  ZorListPtrZorAutoBaseSplitFaceSet ofSolid, ofParting;
  ZorListPtrZorFace confused;
  _CutBody.reset(
      splitting.IntersectAndDisconnect(_Journal, _Shells.get(), _PartingBody, ofSolid, 1, ofParting, nullptr, confused));
  // The face sets are owned here: each is deleted as soon as its faces have been handed on, so the
  // lists mustn't be read again after visit.
  const auto visit = [](const ZorListPtrZorAutoBaseSplitFaceSet& sets, const auto& take) {
    for (const ZorAutoBaseSplitFaceSet* const set : sets) {
      ZorListPtrZorFace faces;
      ZorRawCollint orientations;
      set->GetFaceList(faces, orientations);
      for (int i = 1; i <= faces.Size(); i++) take(faces[i], orientations[i], set->GetLocation());
      delete set;
    }
  };
  // Of four confused faces the second and the fourth are taken.
  for (int i = 2; i <= confused.Size(); i += 2) _FacesOnParting.Append(confused[i]);  // each comes after the parting's
  // Negative locations go above and others below, except for faces on the parting, which FindSense
  // decides. There a normal against the pull puts the face above; one that is upright or looks
  // both ways goes below.
  visit(ofSolid, [this](ZorFace* face, int orientation, int location) {
    constexpr int onParting = 10;
    // A face on the parting belongs to the side that it looks at: its normal points into the matter.
    const bool isAbove = location == onParting ? FindSense(face, orientation) < 0 : location < 0;
    (isAbove ? _AbovePart : _BelowPart).Append(face, orientation);
  });
  // Pieces of the parting that aren't outside the solid are dropped, so they get into no skin.
  visit(ofParting, [this](ZorFace* face, int orientation, int location) {
    constexpr int outside = 1;
    if (location == outside) _Ground.Append(face, orientation);
  });
  return _AbovePart.Cells.Size() > 0 && _BelowPart.Cells.Size() > 0;
}

static constexpr double NearParting = 1e-3;  // by which a foot may miss it

// Empty unless the parting is one flat face. HasFaceOnParting and CanBeCut are therefore false for
// any other parting.
std::optional<ZorMathPlane> PartedSolid::GetPartingPlane() const {
  const ZorListPtrZorFace parting = _PartingBody->GetCells<ZorFace>();
  if (parting.Size() != 1 || !parting[1]->GetSurface()->IsATypeOf(ZorType::Plane)) return {};
  return static_cast<const ZorPlane*>(parting[1]->GetSurface())->GetMathPlane();
}

// Within a face and at its corners.
static std::vector<ZorMathPoint> GetPlaces(const ZorFace* iFace) {
  // Corners alone wouldn't do: a dome may have all of them on a plane and still rise from it,
  // which the point inside shows.
  std::vector<ZorMathPoint> places{iFace->GetSurface()->EvalPoint(iFace->GetInsideParam())};
  for (const ZorEdge* const edge : ZorTopTools::GetAllEdges(iFace))
    for (const ZorVertex* const end : {edge->GetStartVertex(), edge->GetEndVertex()}) places.push_back(end->GetMathPoint());
  return places;
}

// Compares with the plane of the parting, not with its border, so a face beside the parting but
// level with it counts as well.
bool PartedSolid::HasFaceOnParting() const {
  const std::optional<ZorMathPlane> plane = GetPartingPlane();
  return plane && std::ranges::any_of(_Shells->GetCells<ZorFace>(), [&](const ZorFace* face) {
           return std::ranges::all_of(GetPlaces(face), [&](const ZorMathPoint& place) {
             return std::abs((place - plane->GetOrigin()) * plane->GetNormal()) < NearParting;
           });
         });
}

// Asks whether the parting reaches under the whole solid and also meets it: by a face that lies on
// it, by matter on both sides, or by a mere touch. The last is the costliest and is only looked
// for when the others fail.
bool PartedSolid::CanBeCut() const {
  const std::optional<ZorMathPlane> plane = GetPartingPlane();
  if (!plane) return false;
  const ZorMathBox reached = _PartingBody->GetBoundingBox();
  // Both start at the plane itself. A solid that stands from 5 to 20 above it gives 0 and 20, and
  // so doesn't count as lying on both sides.
  double lowest = 0, highest = 0;
  for (const ZorFace* const face : _Shells->GetCells<ZorFace>())
    for (const ZorMathPoint& place : GetPlaces(face)) {
      const double height = (place - plane->GetOrigin()) * plane->GetNormal();
      lowest = std::min(lowest, height);
      highest = std::max(highest, height);
      // Moving a place back by its height gives its foot on the plane. One foot outside the
      // parting's box is enough to refuse.
      if (!reached.IsContaining(place - plane->GetNormal() * height, NearParting)) return false;
    }
  if (HasFaceOnParting() || (lowest < -NearParting && highest > NearParting)) return true;
  // A round part may lie on it along a line.
  const std::unique_ptr<ZorDistanceMinBodyBody> touch(
      ZorCreateDistanceMinTopo(_PartingBody->GetFactory(), nullptr, _Shells.get(), _PartingBody, 1));
  touch->SetDistanceMax(NearParting);
  touch->Run();
  return touch->GetDistance() < NearParting;
}

// True where more than two faces meet at an edge. Faces of the solid and of the ground are counted
// together, as the edge between them belongs to both sets: two walls and one piece of ground at
// the same edge make three.
bool PartedSolid::BranchesAbove() const {
  std::map<const ZorCell*, int> uses;
  for (const Faces* const faces : {&_AbovePart, &_Ground})
    for (ZorCell* const face : faces->Cells)
      for (const ZorEdge* const edge : ZorTopTools::GetAllEdges(static_cast<const ZorFace*>(face)))
        if (++uses[edge] > 2) return true;
  return false;
}

// Closed shells that the parting doesn't touch don't belong to the skin. Pockets that it closes do where matter is added, as the
// skins of both sides then make the solid again. What else lies apart, as the ground in the holes of the solid, is one set of
// faces if that is allowed.
ZorTemporary<ZorBody> PartedSolid::MakeOneSkin(const Faces& iFaces, bool iMayLieApart) const {
  ZorTemporary<ZorBody> whole(
      iFaces.Cells.Size() > 0 ? ZorPersistentUtilities::CreateBodyFromCellPack(iFaces.Cells, &iFaces.Orientations) : nullptr);
  // No faces give null, and a single piece needs no sorting.
  if (!whole || whole->GetNumberOfDomains() == 1) return whole;
  std::vector<ZorCellUse> faces;
  int shells = 0;
  for (const ZorDomain* const domain : whole->GetDomains(2, 2)) {
    const bool isClosed = domain->IsClosed() != 0;
    const ZorListPtrZorCell ofShell = domain->GetCells<ZorFace>();
    const auto isGround = [this](ZorCell* face) { return _Ground.Cells.Locate(face) != 0; };
    if (isClosed && (_Tool.GetMode() == ZorAutoDraftTool::Remove || std::ranges::none_of(ofShell, isGround))) continue;
    // Only open shells are counted, so one open shell with two closed pockets gives 1 and passes
    // even where pieces mustn't lie apart.
    shells += !isClosed;
    for (const ZorDomain::Entry& entry : domain->GetEntries()) faces.push_back({entry.Cell, entry.Orientation, nullptr});
  }
  if (shells == 0 || (shells > 1 && !iMayLieApart)) return {};
  ZorTemporary<ZorBody> one(whole->GetFactory()->CreateBody());
  // All that is kept goes into one shell, so the body has one domain even if its faces don't hang
  // together.
  one->AddDomain(ZorTopBuilder(whole->GetFactory()).CreateShell(faces));
  return one;
}

// Above and Below come with the ground, OnlyAbove and OnlyBelow without it, and Parting is the
// ground alone. Null means that the chosen faces make no single skin, which only Above and Below
// demand to hang together.
ZorPersistentSkin* PartedSolid::CreateSkin(Part iPart) {
  Faces faces;
  if (iPart == Above || iPart == OnlyAbove) faces = _AbovePart;
  if (iPart == Below || iPart == OnlyBelow) faces = _BelowPart;
  // Under the ground there is matter for what stands above it, over it for what hangs below.
  if (iPart == Above || iPart == Parting) faces.Append(_Ground, -1);
  if (iPart == Below) faces.Append(_Ground);
  ZorTemporary<ZorBody> body = MakeOneSkin(faces, iPart != Above && iPart != Below);
  if (!body) return nullptr;
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  FreezeZorBody(body.get());
  // The body is handed over here, so only the persistent skin may be used from now on.
  ZorPersistentSkin* const skin = Oracle()->GetPersistentCellFactory()->CreatePersistentSkin(context, body.release(), 1);
  const ZorTopJournalSpy spy(Oracle()->GetSoftwareConfiguration());
  ZorListPtrZorPersistentBody origins(_Solid);
  for (ZorPersistentSkin* const parting : _Tool.GetPartingSkins()) origins.Append(parting);
  // The solid and the parting's skins hand on their cells by the journal before the skin makes
  // cells from its own body. SeparatePieces needs the representations that the line before it has
  // just made.
  for (ZorPersistentBody* const origin : origins) {
    origin->CreateCellsRepresentationFromJournal(context, skin, _Journal, &spy);
    SeparatePieces(origin, skin);
  }
  skin->CreateCellsFromZorBody(context, 1, 0, 0);
  return skin;
}

// Where several pieces of one face lie in the skin, as those of the parting round the solid and in its holes, each is a cell of
// its own. A union of them stands for the face.
void PartedSolid::SeparatePieces(ZorPersistentBody* ioOrigin, ZorPersistentSkin* ioSkin) const {
  const ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorListPtrZorPersistentFace faces;
  ioSkin->GetAllFaces(faces);
  for (ZorPersistentFace* const face : faces) {
    ZorListPtrZorCell pieces;
    face->GetRepresentationInContainer(context, ioSkin, pieces);
    const bool isUnion = face->GetChildren().Size() > 0;
    if (!isUnion && pieces.Size() < 2) continue;
    // The face gives up its place in the skin before its pieces get cells of their own. A union
    // loses its place too, but gets nothing new.
    face->SetRepresentationInContainer(context, ioSkin, nullptr);
    if (isUnion) continue;
    ZorListPtrZorPersistentCell parts;
    for (ZorCell* const piece : pieces) parts.Append(ioSkin->AddZorCell(context, piece));
    int side = 1;
    ZorCell* const whole = face->GetCellRepresentation(context, ioOrigin, &side);
    // A face in three pieces ends as three cells in the skin and one union of them, which takes
    // over the face's cell in the origin, on the same side.
    Oracle()->GetPersistentCellFactory()->CreateUnionPersistentCell(parts)->SetRepresentationInContainer(context, ioOrigin, whole,
                                                                                                         side);
  }
}
