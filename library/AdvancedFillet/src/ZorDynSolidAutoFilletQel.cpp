/*
 * Tries to round the chosen edges with an automatic fillet of one radius, and runs the ordinary
 * fillet whenever that is not possible or not complete. IsPlain rules out input with special
 * options, FindRequest gathers edges, faces and the common radius, and RoundAutomatically does the
 * work and checks it. The attempt has a journal of its own, which reaches the caller's only on
 * success, so the ordinary fillet starts without traces of it.
 */
#include "ZorDynSolidAutoFilletQel.h"

#include "ZorTopAutoFillet.h"
#include "search/ZorTopPropagationEdge.h"
#include "search/ZorTopPropagationFace.h"
#include "stream/ZorQelProgressBar.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopTools.h"

using SolidAutoFillet = ZorDynSolidAutoFilletQel;

int SolidAutoFillet::RunOperator() {
  Request request;
  // The order counts: IsPlain makes sure of the input body that FindRequest uses, and FindRequest
  // fills the request that the rounding reads.
  ZorBody* const rounded = IsPlain() && FindRequest(request) ? RoundAutomatically(request) : nullptr;
  if (!rounded) return ZorDynSolidFilletQel::RunOperator();
  SetResult(rounded);
  return 0;
}

bool SolidAutoFillet::IsPlain() const {
  if (!GetInputBody() || GetRemoveFaceRibbons().Size() > 0 || GetFaceFaceRibbons().Size() > 0 || GetEdgeRibbons().Size() == 0 ||
      GetFurtherBodies().Size() > 0 || GetVertexBlendList().Size() > 0 || GetRadiusLawMode() != 0 || _IsSkinAlone)
    return false;
  return std::ranges::all_of(GetEdgeRibbons(), [](const ZorDynEdgeFilletRibbon* ribbon) {
    // Null ribbons do not stand in the way, as FindRequest passes over them too.
    return !ribbon ||
           (!ribbon->IsVariable() && ribbon->GetRadiusType() == 0 && !ribbon->GetSpine() &&
            ribbon->GetSpecialEdges().Size() == 0 && ribbon->GetFilletSectionType() == 0 && ribbon->GetPropagAutoMode() == 1);
  });
}

static bool IsSharp(const ZorEdge* iEdge, const ZorBody* iBody, ZorListPtrZorFace& oFaces) {
  TopologicalBasic::GetBnddFaces(iEdge, iBody, oFaces);
  ZorTopSharpness sharpness;
  // Lists count from 1. Sharpness is computed only between exactly two faces; otherwise it keeps
  // its initial value.
  if (oFaces.Size() == 2) TopologicalBasic::GetGlobalSharpness(nullptr, iEdge, oFaces[1], oFaces[2], sharpness, nullptr, nullptr);
  return sharpness.Kind == 1;
}

static ZorListPtrZorEdge FindSharpEdgesBetween(const ZorListPtrZorFace& iFaces, const ZorBody* iBody) {
  ZorListPtrZorEdge edges, sharp;
  for (const ZorFace* const face : iFaces) edges.Append(ZorTopTools::GetAllEdges(face));
  // An edge between two of the faces was added once for each of them.
  edges.RemoveDuplicates();
  for (ZorEdge* const edge : edges) {
    ZorListPtrZorFace sides;
    // IsSharp fills sides, so it has to come before they are read. Both faces must be in the list,
    // which leaves out edges on the rim of the region.
    if (IsSharp(edge, iBody, sides) && iFaces.Locate(sides[1]) && iFaces.Locate(sides[2])) sharp.Append(edge);
  }
  return sharp;
}

bool SolidAutoFillet::FindRequest(Request& oRequest) const {
  ZorBody* const body = GetInputBody();
  ZorListPtrZorEdge chosen;
  for (const ZorDynEdgeFilletRibbon* const ribbon : GetEdgeRibbons())
    for (ZorEdge* const edge : ribbon ? ribbon->GetSupport() : ZorListPtrZorEdge()) {
      const double radius = ribbon->GetRadiusOf(edge);
      // The first radius becomes the measure for the rest. With 5, 5 and 3 the third edge ends the
      // search, as it is 2 away, provided the length tolerance is smaller.
      if (oRequest.Radius == 0) oRequest.Radius = radius;
      if (!edge || !body->Contains(edge) || !(radius > 0) ||
          std::abs(radius - oRequest.Radius) > ZorGetTolerance(GetFactory()).Length())
        return false;
      chosen.Append(edge);
      oRequest.Faces.Append(ZorTopTools::GetBorderedFaces(edge, body));
    }
  if (chosen.Size() == 0) return false;
  oRequest.Faces.RemoveDuplicates();

  ZorTopData topData = GetTopData()->GetSilentCopy();
  const std::unique_ptr<ZorTopPropagationEdge> chain(ZorCreatePropagationEdge(GetFactory(), &topData, body, chosen));
  const std::unique_ptr<ZorTopPropagationFace> region(ZorCreatePropagationFace(GetFactory(), &topData, body, oRequest.Faces));
  chain->Run();
  region->Run();
  oRequest.Edges = chain->GetEdges();
  const ZorListPtrZorEdge reached = FindSharpEdgesBetween(region->GetFaces(), body);
  // A sharp edge inside the reached region that the chain does not contain refuses the request,
  // since the fillet is told of faces and not of edges.
  return std::ranges::all_of(reached, [&](ZorEdge* edge) { return oRequest.Edges.Locate(edge) > 0; });
}

// Null when it fails or leaves a part of an edge sharp.
ZorBody* SolidAutoFillet::RoundAutomatically(const Request& iRequest) const {
  ZorSoftwareConfiguration* const configuration = GetTopData()->GetSoftwareConfiguration();
  auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(configuration));
  ZorTopData topData(configuration, journal);
  ZorTemporary<ZorBody> rounded;
  const std::unique_ptr<ZorTopAutoFillet> fillet(
      ZorCreateTopAutoFillet(GetFactory(), &topData, GetInputBody(), iRequest.Radius, iRequest.Radius));
  for (ZorFace* const face : iRequest.Faces) fillet->AddOnlyFace(face);
  try {
    fillet->Run();
    // Getting the input back means that nothing was rounded. It must not go into the temporary,
    // which would then own the caller's body.
    if (fillet->GetResult() != GetInputBody()) rounded.reset(fillet->GetResult());
  } catch (ZorXHContext& caught) {
    // An interruption has to reach the caller; other errors only lead to the ordinary fillet.
    if (dynamic_cast<ZorQelInterruptionError*>(caught.Get())) throw;
  }
  const auto isLeft = [&](ZorEdge* edge) {
    ZorQelJournal::Objects images;
    journal->FindLasts(edge, images);
    // An edge that survived unchanged may have no image in the journal, so it is checked itself as
    // well.
    images.Append(edge);
    return std::ranges::any_of(images, [&](const ZorGeometry* image) {
      const auto* const rest = dynamic_cast<const ZorEdge*>(image);
      ZorListPtrZorFace sides;
      return rest && rounded->Contains(rest) && IsSharp(rest, rounded.get(), sides);
    });
  };
  // The null test must come first, because isLeft reads the rounded body.
  if (!rounded || std::ranges::any_of(iRequest.Edges, isLeft)) return nullptr;
  if (ZorQelJournalList* const caller = GetTopData()->GetJournal()) {
    // The extra reference lets the journal live on in the caller's after the local handle has
    // released its own.
    journal->AddRef();
    caller->InsertJournal(journal);
  }
  return rounded.release();
}
