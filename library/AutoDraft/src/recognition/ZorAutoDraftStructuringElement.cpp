/*
 * Answers the draft's questions about one recognized element from its support and from its
 * contexts, the places where it touches faces and edges. The tests on normals all end in
 * IsDraftable, at the face contexts for the element itself and beside the edge contexts for a
 * given support. The queries read _Support and _Contexts anew and answer false or an empty list
 * when one that they need is null.
 */
#include "AutoDraft/ZorAutoDraftStructuringElement.h"

#include <algorithm>

#include "../zones/DraftZoneTools.h"
#include "AutoDraft/ZorAutoDraftUtilities.h"
#include "topology/ZorTopTools.h"

using Element = ZorAutoDraftStructuringElement;
using Support = ZorAutoDraftPolyLineSupport;

Element* Element::AsDraftStructuringElement() { return this; }

// A moldable support is enough by itself, so the contexts are not needed then. Otherwise one
// undraftable normal refuses the element, while an element without face contexts passes.
bool Element::MeetsDraftCondition() const {
  if (!AreThere(_Support)) return false;
  if (_Support->GetMoldability() == Moldable) return true;
  if (!AreThere(_Contexts)) return false;
  return std::ranges::all_of(_Contexts->GetUVContexts(), [this](const ZorAutoBaseUVContext& place) {
    ZorMathVector normal(1, 0, 0);
    place.GetNormal(normal);
    return IsDraftable(normal);
  });
}

ZorListPtrZorAutoDraftPolyLineSupport Element::GetTouchedSupports() const {
  ZorListPtrZorAutoDraftPolyLineSupport supports;
  if (!AreThere(_Contexts)) return supports;
  for (const ZorAutoBaseWContext& place : _Contexts->GetWContexts()) {
    const auto* const border = ZorAutoDraftPolyLineSupportEdge::GetFromEdge(place.GetEdge());
    // An edge for which no support edge is found, or which that support edge itself contains, adds
    // nothing. Of the others both sides count, each support once.
    if (!border || border->ContainsEdge(place.GetEdge())) continue;
    for (Support* const support : {border->GetSupport(), border->GetOppositeSupport()})
      if (support && !supports.Locate(support)) supports.Append(support);
  }
  return supports;
}

bool Element::HasUndraftableFaceOn(Support* iSupport) const {
  if (!AreThere(iSupport)) return false;
  if (iSupport->GetMoldability() == NotMoldable) return true;
  const ZorBody* body = nullptr;
  ZorShell* const shell = iSupport->GetExtractShell(&body);
  if (!AreThere(shell, _Contexts)) return false;
  const ZorAutoDraftUtilities utilities(iSupport->Oracle());
  for (const ZorAutoBaseWContext& place : _Contexts->GetWContexts()) {
    ZorListPtrZorFace faces;
    ZorTopTools::GetBnddFacesOnShell(place.GetEdge(), shell, body, faces, 2);
    for (const ZorFace* const face : faces) {
      // The normal is taken at the context's own place on the edge, so a face that can be drafted
      // elsewhere still counts when it fails there.
      ZorMathVector normal;
      if (!IsDraftable(utilities.EvalOrientedNormalAtEdgeParam(normal, face, &place, shell))) return true;
    }
  }
  return false;
}

bool Element::HasFace(const ZorFace* iFace) const {
  return AreThere(_Contexts) && std::ranges::any_of(_Contexts->GetUVContexts(), [iFace](const ZorAutoBaseUVContext& place) {
           return place.GetFace() == iFace;
         });
}

// Adds to ioFaces without clearing it. The answer is whether the list holds something at the end,
// so it speaks for this call alone only when the list comes in empty.
bool Element::GetFacesOnExistingDrafts(ZorListPtrZorFace& ioFaces) const {
  if (!AreThere(_Support)) return false;
  const ZorListPtrZorPersistentFace& drafts = _Support->GetExistingDraftFaces();
  if (drafts.Size() == 0 || !AreThere(_Contexts)) return false;
  for (const ZorAutoBaseUVContext& place : _Contexts->GetUVContexts()) {
    ZorListPtrZorPersistentFace faces =
        ZorPersistentFace::GetPersistentFaceListFromZorFace(_Support->Oracle()->GetPersistentCellFactory(), place.GetFace());
    faces.Intersect(drafts);
    if (faces.Size() > 0) ioFaces.Append(place.GetFace());
  }
  return ioFaces.Size() > 0;
}
