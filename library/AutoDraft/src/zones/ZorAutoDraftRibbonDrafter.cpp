/*
 * Turns one section of a track of points into a ribbon, after working out which faces it drafts
 * and which faces stay neutral. CreateSectionRibbon chooses by the section's type: sections
 * limited by angle take their faces from FindReflectFaces, the others go through FindNeutralFaces.
 * That one first sorts the faces around the points into a NeutralSearch, then follows the edges
 * found there to collect more faces on both sides. Draft stands apart from this path and runs the
 * draft operator on a body. Lists of points, faces and edges count from 1.
 */
#include "AutoDraft/ZorAutoDraftRibbonDrafter.h"

#include "AutoBase/ZorAutoBaseDiagnosis.h"
#include "AutoBase/ZorAutoBasePolyLineExtractTrack.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "AutoDraft/ZorAutoDraftPolyhedron.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "DraftZoneTools.h"
#include "ZorDynAdvancedDraft.h"
#include "search/ZorTopPropagationEdge.h"
#include "stream/ZorQelVersionLevel.h"
#include "topology/ZorTopTools.h"

using Drafter = ZorAutoDraftRibbonDrafter;
using Points = ZorListPtr<ZorAutoBasePolyPoint>;

// Keeps a list free of nulls and duplicates, so callers can pass on a lookup's result unchecked.
static void AddOnce(auto& ioList, auto* iEntry) {
  if (iEntry && !ioList.Locate(iEntry)) ioList.Append(iEntry);
}

// The tool keeps its angle in degrees. The sine can be compared directly with the product of a
// unit normal and the pulling direction.
static double GetSine(const ZorAutoDraftTool& iTool) { return std::sin(iTool.GetDraftAngle() * ZorDegreeToRadian); }

// Wraps the faces in one angle, one ribbon and one domain, because the operator takes its input in
// that nesting. Null comes back for a missing body, an operator that cannot be created, or a
// throw.
ZorBody* Drafter::Draft(ZorBody* iBody, ZorBody* iNeutral, const ZorListPtrZorFace& iFaces, double iDraftAngle,
                        const ZorMathVector& iPullingDirection, int iDomainType, ZorAutomaticDraftContext* iDraftContext,
                        ZorQelJournalList* ioJournal) const {
  if (!AreThere(iBody)) return nullptr;
  ZorTopData data(Oracle()->GetSoftwareConfiguration(), ioJournal);
  // Each of these objects is handed on by address to the next one, so all three must stay alive
  // until Run is over.
  ZorDynDraftAngle angle(iFaces, iDraftAngle);
  ZorDynDraftRibbon ribbon(ZorListPtr<ZorDynDraftAngle>(&angle), 1);
  ZorDynDraftDomain domain(iPullingDirection, ZorListPtr<ZorDynDraftRibbon>(&ribbon), iDomainType, iNeutral);
  const ZorAutoOpCall call("ZorDynAdvancedDraft");
  try {
    const std::unique_ptr<ZorDynAdvancedDraft> draft(
        ZorCreateDynAdvancedDraft(Oracle()->RetrieveThreadContext()->GetFactory(), &data, iBody, 0));
    if (!AreThere(draft.get())) return nullptr;
    draft->Add(&domain);
    draft->SetAutomaticDraftContext(iDraftContext);
    if (ZorAutoDraftRibbon::GetUntwistSwitch() == 2) draft->SetAutomaticUntwistMode(1);
    draft->Run();
    return draft->GetResult();
  } catch (ZorXHContext& caught) {
    ZorRemoveLocations(*caught.Get());
    return nullptr;
  }
}

// With one point it chooses a single face by its slope. With more it gathers the faces that
// neighbouring points share. A point without a context set ends the search, but the faces found
// before it stay in oFaces.
void Drafter::FindReflectFaces(const Points& iPoints, const ZorAutoDraftTool* iTool, ZorListPtrZorPersistentFace& oFaces) const {
  oFaces.Empty();
  const ZorAutoBaseUVWContextSet* places = iPoints.Size() > 0 && iPoints[1] ? iPoints[1]->GetUVWContextSet() : nullptr;
  if (!AreThere(iTool, places)) return;
  ZorPersistentCellFactory* const cells = Oracle()->GetPersistentCellFactory();
  if (iPoints.Size() == 1) {
    // The face that leans most nearly as the strip will.
    const double sine = GetSine(*iTool);
    double least = ZorMathInfinite;
    ZorFace* best = nullptr;
    for (const ZorAutoBaseUVContext& place : places->GetUVContexts()) {
      ZorMathVector normal(1, 0, 0);
      place.GetNormal(normal);
      // The sign is turned because a drafted wall has its normal against the pulling direction
      // here. For 30 degrees the sine is 0.5: a face with a product of -0.45 differs by 0.05 and
      // beats one with -0.2, which differs by 0.3.
      const double difference = std::abs(-(ZorMathDirection(normal) * iTool->GetPullingDirection()) - sine);
      if (difference >= least) continue;
      least = difference;
      best = place.GetFace();
    }
    if (best) oFaces.Append(ZorPersistentFace::GetUniquePersistentFaceFromZorFace(cells, best));
    return;
  }
  const int makesOne = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP2) ? 1 : 0;
  ZorListPtrZorFace before;
  places->GetFaces(before);
  for (int i = 2; i <= iPoints.Size(); ++i) {
    places = iPoints[i] ? iPoints[i]->GetUVWContextSet() : nullptr;
    if (!AreThere(places)) return;
    ZorListPtrZorFace faces;
    places->GetFaces(faces);
    // A face need not lie at all the points, two in a row are enough. For faces A, B at the first
    // point, B, C at the second and C at the third, the result is B and C.
    for (ZorFace* const face : before)
      if (faces.Locate(face)) AddOnce(oFaces, ZorPersistentFace::GetUniquePersistentFaceFromZorFace(cells, face, makesOne));
    before = faces;
  }
}

// What is known of the two sides of a sharp edge.
struct Drafter::NeutralSearch {
  const ZorAutoDraftTool& Tool;
  ZorBody* Body;
  double Sine;
  bool IsAlternate = false;  // the two points lie beside the edge, not along it
  ZorListPtrZorPersistentFace ToDraft = {}, Neutral = {};
  ZorListPtrZorEdge StartEdges = {};
  ZorFace* Reference = nullptr;
  const ZorAutoDraftPolyLineSupport* ReferenceSupport = nullptr;
};

static const ZorAutoDraftPolyLineSupport* GetSupportOfFace(const ZorFace* iFace) {
  ZorAutoBasePolyLineSupport* const support = ZorAutoBasePolyLineSupport::GetFromFace(iFace);
  return support ? support->AsDraftSupport() : nullptr;
}

// Goes from point to point. The faces that two have in common are neutral ones where they leave the mould, else faces to draft.
bool Drafter::SortCommonFaces(NeutralSearch& ioSearch, const Points& iPoints) const {
  const ZorAutoBaseUVWContextSet* before = iPoints[1] ? iPoints[1]->GetUVWContextSet() : nullptr;
  if (!AreThere(before)) return false;
  for (int i = 2; i <= iPoints.Size(); ++i) {
    const ZorAutoBaseUVWContextSet* const places = iPoints[i] ? iPoints[i]->GetUVWContextSet() : nullptr;
    if (!AreThere(places)) return false;
    ZorListPtrZorFace common, faces;
    before->GetFaces(common);
    places->GetFaces(faces);
    // With points beside the edge the shared faces say nothing about the two sides, so the faces
    // that only the first point has are taken instead.
    if (ioSearch.IsAlternate)
      common.Remove(faces);
    else
      common.Intersect(faces);
    // Going from a face to a sharp edge, the normals are read at the later point, which is the one
    // on the edge. Otherwise they are read at the earlier point.
    const bool isFromFaceToEdge = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors) &&
                                  iPoints[i - 1]->GetDraftType() == DraftLimitByAngle &&
                                  iPoints[i]->GetDraftType() == DraftLimitOnSharpEdge;
    for (ZorFace* const face : common) {
      const ZorAutoDraftPolyLineSupport* const support = GetSupportOfFace(face);
      if (!AreThere(support)) return false;
      ZorListPtrZorPersistentFace known =
          ZorPersistentFace::GetPersistentFaceListFromZorFace(Oracle()->GetPersistentCellFactory(), face);
      ZorListPtrZorPersistentFace unions;
      // Persistent faces with children are unions. Once they are dropped exactly one must be left,
      // or it would be unclear which one to draft.
      for (ZorPersistentFace* const one : known)
        if (one->GetChildren().Size() > 0) unions.Append(one);
      known.Remove(unions);
      if (known.Size() != 1) return false;
      bool isNeutral = support->GetMoldability() == Moldable;
      // Only a support that is neither clearly mouldable nor clearly not needs the normal to
      // decide. With a sine of 0.5, a product of -0.7 makes the face neutral and -0.2 makes it one
      // to draft.
      if (support->GetMoldability() != Moldable && support->GetMoldability() != NotMoldable) {
        const auto& contexts = (isFromFaceToEdge ? places : before)->GetUVContexts();
        const auto place = std::ranges::find(contexts, face, &ZorAutoBaseUVContext::GetFace);
        ZorMathVector normal;
        // A face without a normal at this point goes into neither list, and the search goes on.
        if (place == contexts.end() || place->GetNormal(normal) != S_OK) continue;
        isNeutral = -ioSearch.Sine >= normal * ioSearch.Tool.GetPullingDirection();
      }
      AddOnce(isNeutral ? ioSearch.Neutral : ioSearch.ToDraft, known[1]);
      if (!isNeutral) continue;
      // The last neutral face found wins, and its support is kept together with it.
      ioSearch.Reference = face;
      ioSearch.ReferenceSupport = support;
    }

    ZorListPtrZorEdge commonEdges, edges;
    before->GetEdges(commonEdges);
    places->GetEdges(edges);
    if (ioSearch.IsAlternate) {
      commonEdges.Remove(edges);
      ZorListPtrZorEdge beside;
      // Of the edges that only the first point has, those count that border a face that is not
      // mouldable. One bordering face without a draft support fails the whole search.
      for (ZorEdge* const edge : commonEdges)
        for (const ZorFace* const face : ZorTopTools::GetBorderedFaces(edge, ioSearch.Body)) {
          const ZorAutoDraftPolyLineSupport* const support = GetSupportOfFace(face);
          if (!AreThere(support)) return false;
          if (support->GetMoldability() == NotMoldable) AddOnce(beside, edge);
        }
      commonEdges = beside;
    } else {
      commonEdges.Intersect(edges);
    }
    for (ZorEdge* const edge : commonEdges) AddOnce(ioSearch.StartEdges, edge);
    before = places;
  }
  return true;
}

// The points come by value because one of them may be removed here. Faces are added to the
// caller's lists even if the result is false, so a caller must not use the lists without checking
// it.
bool Drafter::FindNeutralFaces(Points iPoints, const ZorAutoDraftTool* iTool, const ZorAutoBasePolyLineSupport* iSupport,
                               ZorListPtrZorPersistentFace& ioFacesToDraft, ZorListPtrZorPersistentFace& ioNeutralFaces,
                               ZorListPtrZorEdge& ioEdges) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorBody* const body = iSupport && iSupport->GetPersistentBody() ? iSupport->GetPersistentBody()->GetBody(context) : nullptr;
  if (!AreThere(iTool, body) || iPoints.Size() == 0) return false;
  NeutralSearch search{*iTool, body, GetSine(*iTool)};
  // The smaller sine moves the limit, so that faces just short of the draft angle count as
  // neutral, too.
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP4)) search.Sine -= ZorAutoDraftAngleTolerance;
  // CreateSectionRibbon passes a section of one point as that point followed by its two
  // neighbours. If the neighbours differ in type, one is dropped: the second point if it is
  // limited by collision, else the third. Two points are left for the sorting.
  if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors) && iPoints.Size() == 3 && iPoints[2] &&
      iPoints[3] && iPoints[2]->GetDraftType() != iPoints[3]->GetDraftType()) {
    search.IsAlternate = true;
    iPoints.RemoveAt(iPoints[2]->GetDraftType() == DraftLimitByCollision ? 2 : 3);
  }
  const bool isSorted = SortCommonFaces(search, iPoints);
  for (ZorPersistentFace* const face : search.ToDraft) AddOnce(ioFacesToDraft, face);
  for (ZorPersistentFace* const face : search.Neutral) AddOnce(ioNeutralFaces, face);
  return isSorted && PropagateEdges(search, ioFacesToDraft, ioNeutralFaces, ioEdges);
}

// As far as the edges go on smoothly their faces belong to the strip, too.
bool Drafter::PropagateEdges(const NeutralSearch& iSearch, ZorListPtrZorPersistentFace& ioFacesToDraft,
                             ZorListPtrZorPersistentFace& ioNeutralFaces, ZorListPtrZorEdge& ioEdges) const {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorPersistentCellFactory* const cells = Oracle()->GetPersistentCellFactory();
  ZorListPtrZorEdge edges;
  // Both lists run parallel to edges: entry i of each is the face on that side of edge i.
  ZorListPtrZorFace sides[2];
  ZorTopData data(Oracle()->GetSoftwareConfiguration());
  {
    const ZorAutoOpCall call("ZorTopPropagationEdge");
    try {
      const std::unique_ptr<ZorTopPropagationEdge> propagation(
          ZorCreatePropagationEdge(context->GetFactory(), &data, iSearch.Body, iSearch.StartEdges));
      if (propagation) {
        propagation->Run();
        edges = propagation->GetEdges();
        sides[0] = propagation->GetFirstFaces();
        sides[1] = propagation->GetSecondFaces();
      }
    } catch (ZorXHContext&) {
    }
  }
  // A throw while the propagation runs leaves the list empty and so ends here as well.
  if (edges.Size() == 0) {
    Trace("#t : Throw in edge propagation");
    return false;
  }
  // The edges are handed out before the reference is checked, so ioEdges can be filled although
  // the result is false.
  ioEdges.Append(edges);
  if (!iSearch.Reference || (!sides[0].Locate(iSearch.Reference) && !sides[1].Locate(iSearch.Reference))) {
    Trace("#t : Unable to find RefNeutralFace after edge propagation");
    return false;
  }
  const bool selectsSupport = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_FaceSupportsSelection);
  const int makesOne = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_PreProcessUpgrade) ? 1 : 0;
  // Either the face must have the very support of the reference face, or any support that is at
  // least partly mouldable will do. A missing face is never neutral.
  const auto isNeutral = [&](const ZorFace* face) {
    const ZorAutoDraftPolyLineSupport* const support = face ? GetSupportOfFace(face) : nullptr;
    if (!support) return false;
    return selectsSupport ? support == iSearch.ReferenceSupport : (support->GetMoldability() & MoldableOrPartly) != 0;
  };
  const int referenceSide = sides[0].Locate(iSearch.Reference) ? 0 : 1;
  for (int i = 1; i <= edges.Size(); ++i) {
    // Chains may run either way. Older versions also draft walls that have no neutral face beside them.
    const bool isTurned = !isNeutral(sides[referenceSide][i]) && isNeutral(sides[1 - referenceSide][i]);
    const int neutral = isTurned ? 1 - referenceSide : referenceSide;
    ZorFace *const neutralFace = sides[neutral][i], *const wall = sides[1 - neutral][i];
    const bool hasNeutral = isNeutral(neutralFace);
    if (!wall || (!hasNeutral && selectsSupport)) continue;
    if (hasNeutral) AddOnce(ioNeutralFaces, ZorPersistentFace::GetUniquePersistentFaceFromZorFace(cells, neutralFace));
    AddOnce(ioFacesToDraft, ZorPersistentFace::GetUniquePersistentFaceFromZorFace(cells, wall, makesOne));
  }
  return true;
}

// An empty oRibbon with S_OK means that this section gets no strip, as for a collision or when no
// neutral faces were found. Callers have to test the pointer as well as the result. The types are
// also read one place before and after iSection, so the collection must reach that far.
HRESULT Drafter::CreateSectionRibbon(int iSection, const ZorRawCollint& iBounds, const ZorRawCollint& iTypes,
                                     const ZorAutoBasePolyLineExtractTrack* iTrack, const ZorAutoDraftTool* iTool,
                                     double iSkinHeight, int iSide, std::unique_ptr<ZorAutoDraftRibbon>& oRibbon) const {
  oRibbon.reset();
  if (!AreThere(iTrack, iTool)) return E_FAIL;
  // Both bounds belong to the section, so neighbouring sections share the point between them.
  const int type = iTypes[iSection], first = iBounds[iSection], last = iBounds[iSection + 1];
  if (type == DraftLimitByCollision) return S_OK;
  if (last < first || (last == first && !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors)))
    return E_FAIL;
  Points all, points;
  iTrack->GetPolyPoints(all);
  const auto isBesideGap = [&](int section) { return iTypes[section] == DraftLimitByCollision; };
  ZorAutoDraftRibbon::Section section;
  section.Body = iTrack->GetBody();
  section.Support = iTrack->GetSupport();
  section.SkinHeight = iSkinHeight;
  // Beside a section limited by collision the strip has no end point, and null marks that.
  section.Start = isBesideGap(iSection - 1) ? nullptr : all[first];
  section.End = isBesideGap(iSection + 1) ? nullptr : all[last];
  // Whole division rounds down: bounds 3 and 8 give point 5.
  section.Middle = all[(first + last) / 2];
  section.Side = iSide;
  for (int i = first; i <= last; ++i) points.Append(all[i]);
  if (type == DraftLimitByAngle) {
    FindReflectFaces(points, iTool, section.FacesToDraft);
    oRibbon = std::make_unique<ZorAutoDraftReflectRibbon>(Oracle(), iTool, section);
    return S_OK;
  }
  // One point has nothing to share faces with, so its neighbours join it. For point 4 the order is
  // 4, 3, 5, and FindNeutralFaces relies on the point itself being first. At an end of the track
  // the missing neighbour is dropped.
  if (points.Size() == 1) {
    points.Append(all.GetOrNull(first - 1));
    points.Append(all.GetOrNull(first + 1));
    points.RemoveNulls();
  }
  if (FindNeutralFaces(points, iTool, section.Support, section.FacesToDraft, section.NeutralFaces, section.PropagatedEdges))
    oRibbon = std::make_unique<ZorAutoDraftNeutralRibbon>(Oracle(), iTool, section);
  return S_OK;
}
