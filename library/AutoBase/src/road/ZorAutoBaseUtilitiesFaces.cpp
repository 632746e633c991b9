/*
 * Finds what sets of faces share, and grows such sets across their edges, either by running a
 * propagation or by one step to the smooth neighbours. The queries on shared cells, inner edges
 * and equal sets also serve the last step, which splits a body into components and sorts them by
 * the convexity of their sharp inner edges. That step relies on the edge queries of the same
 * class. Some outputs are replaced and others added to, so callers that reuse lists have to know
 * which.
 */
#include <unordered_map>
#include <unordered_set>

#include "AreThere.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "search/ZorTopPropagationFace.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopTools.h"

// What faces have in common, and sets of faces that grow over their edges.

using Utilities = ZorAutoBaseUtilities;

// Each once, vertices first.
static ZorListPtrZorCell GetBoundingCells(const ZorListPtrZorCell& iCells) {
  ZorListPtrZorCell found;
  std::unordered_set<const ZorCell*> known;
  for (const ZorCell* const cell : iCells) {
    if (!cell) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntRibbonInternalError);
    // Stops below the cell's own dimension, so a cell is not among its own borders. The order
    // starts anew with each cell: vertices and edges of the first face, then those the second one
    // adds.
    for (int dimension = 0; dimension < cell->GetDimension(); ++dimension)
      for (ZorCell* const border : cell->GetBoundary(dimension))
        if (known.insert(border).second) found.Append(border);
  }
  return found;
}

// The result keeps the order found for iFirst. An edge against a face that it bounds gives the end
// vertices of the edge, not the edge itself.
void Utilities::GetCommonBoundingCells(const ZorListPtrZorCell& iFirst, const ZorListPtrZorCell& iSecond,
                                       ZorListPtrZorCell& oCells) const {
  const ZorListPtrZorCell second = GetBoundingCells(iSecond);
  const std::unordered_set<const ZorCell*> others(second.begin(), second.end());
  ZorListPtrZorCell common;
  for (ZorCell* const cell : GetBoundingCells(iFirst))
    if (others.contains(cell)) common.Append(cell);
  oCells = common;
}

// An edge is inner when two faces of the list have it. Each face may be listed only once, since a
// second mention would make all its edges inner. A missing face ends the search and leaves oEdges
// as it was.
void Utilities::RetrieveInnerEdges(const ZorListPtrZorFace& iFaces, ZorListPtrZorEdge& oEdges) const {
  ZorListPtrZorEdge inner;
  std::unordered_map<const ZorEdge*, int> counts;
  for (const ZorFace* const face : iFaces) {
    if (!AreThere(face)) return;
    // Testing for exactly 2 adds an edge once, even if a third face has it as well.
    for (ZorEdge* const edge : ZorTopTools::GetAllEdges(face))
      if (++counts[edge] == 2) inner.Append(edge);
  }
  oEdges = inner;
}

bool Utilities::HasFreeBorders(const ZorBody* iBody, const ZorListPtrZorFace& iFaces) const {
  if (!AreThere(iBody)) return false;
  for (const ZorFace* const face : iFaces) {
    if (!AreThere(face)) continue;
    for (const ZorEdge* const edge : ZorTopTools::GetAllEdges(face)) {
      ZorListPtrZorFace beside;
      TopologicalBasic::GetBnddFaces(edge, iBody, beside);
      // Faces are counted in the whole body, so an edge between a listed face and an unlisted one
      // is not free.
      if (beside.Size() < 2) return true;
    }
  }
  return false;
}

// Compares as sets: a, b equals b, a, while a, b, c fails by its size. This holds as long as no
// list has a face twice.
bool Utilities::IsFaceListInsideListOfFaceList(const ZorListPtrZorFace& iFaces, const ZorListPtrListPOfZorFace& iLists) {
  return std::ranges::any_of(iLists, [&](const ZorListPtrZorFace& list) {
    ZorListPtrZorFace common = iFaces;
    common.Intersect(list);
    return list.Size() == iFaces.Size() && common.Size() == iFaces.Size();
  });
}

// What the propagation throws goes on to the caller, and oFaces is empty by then. iBorder must not
// point to oFaces, which is emptied before the border is read. A mode of 0 leaves the
// propagation's own mode in place.
void Utilities::PropagateFace(ZorFace* iFace, ZorBody* iBody, ZorListPtrZorFace& oFaces, short iMode,
                              const ZorListPtrZorFace* iBorder) const {
  if (!AreThere(iFace, iBody, Factory())) return;
  oFaces.Empty();
  ZorTopData topData(Configuration());
  const std::unique_ptr<ZorTopPropagationFace> propagation(ZorCreatePropagationFace(Factory(), &topData, iBody, iFace));
  if (iBorder) propagation->SetBorder(*iBorder);
  if (iMode != 0) propagation->SetMode(iMode);
  propagation->Run();
  oFaces = propagation->GetFaces();
  // The starting face is part of the result even if the propagation leaves it out.
  if (oFaces.Locate(iFace) == 0) oFaces.Append(iFace);
}

void Utilities::PropagateFaceList(const ZorListPtrZorFace& iFaces, ZorBody* iBody, ZorListPtrZorFace& oFaces, short iMode) const {
  ZorListPtrZorFace reached;
  for (ZorFace* const face : iFaces) {
    // A face that an earlier one has reached starts no propagation of its own.
    if (!face || reached.Locate(face) > 0) continue;
    ZorListPtrZorFace fromHere;
    PropagateFace(face, iBody, fromHere, iMode);
    reached.Append(fromHere);
  }
  oFaces = reached;
}

// Gives only the new neighbours, one edge away, without the faces passed in. A null face or one
// from outside the body makes the result E_FAIL, yet the neighbours of the others are still
// delivered.
HRESULT Utilities::ExpandFaceList(const ZorListPtrZorFace& iFaces, ZorListPtrZorFace& oFaces, const ZorBody* iBody) const {
  ZorListPtrZorFace next;
  HRESULT result = AreThere(iBody) ? S_OK : E_FAIL;
  for (const ZorFace* const face : iFaces) {
    if (!face || !iBody || !iBody->Contains(face)) {
      result = E_FAIL;
      continue;
    }
    const ZorShell* const shell = ZorTopTools::GetShell(iBody, face);
    for (const ZorEdge* const edge : ZorTopTools::GetAllEdges(face)) {
      ZorListPtrZorFace beside;
      TopologicalBasic::GetBnddFaces(edge, iBody, beside);
      for (ZorFace* const neighbour : beside) {
        // This also passes over the face itself, which is among those beside its own edge. A
        // neighbour refused across one edge can still come in across another.
        if (iFaces.Locate(neighbour) > 0 || next.Locate(neighbour) > 0) continue;
        ZorTopSharpness sharpness;
        TopologicalBasic::GetGlobalSharpness(Configuration(), edge, face, neighbour, sharpness, nullptr, shell);
        if (sharpness.Kind == 2) next.Append(neighbour);
      }
    }
  }
  oFaces = next;
  return result;
}

static bool HaveCommonEdge(const ZorFace* iFirst, const ZorFace* iSecond) {
  ZorListPtrZorEdge edges = ZorTopTools::GetAllEdges(iFirst);
  edges.Intersect(ZorTopTools::GetAllEdges(iSecond));
  return edges.Size() > 0;
}

// Grows two sets by one step and keeps them apart. Faces of the other set, faces that both would
// gain, and new faces that touch across an edge are dropped on both sides.
void Utilities::DualExpandFaceList(const ZorListPtrZorFace& iFirst, const ZorListPtrZorFace& iSecond, ZorListPtrZorFace& oFirst,
                                   ZorListPtrZorFace& oSecond, const ZorBody* iBody) const {
  ZorListPtrZorFace first, second;
  // S_OK is 0, so the combined value is S_OK only if both succeeded. Otherwise both outputs end up
  // empty.
  const HRESULT result = ExpandFaceList(iFirst, first, iBody) | ExpandFaceList(iSecond, second, iBody);
  first.Remove(iSecond);
  second.Remove(iFirst);
  oFirst.Empty();
  oSecond.Empty();
  if (result != S_OK) return;
  ZorListPtrZorFace common = first;
  common.Intersect(second);
  first.Remove(common);
  second.Remove(common);
  oFirst = first;
  oSecond = second;
  // Removal is done on the outputs while the loops run over the full local lists, so each pair is
  // judged. If a touches both x and y, all three go.
  for (ZorFace* const face : first)
    for (ZorFace* const other : second)
      if (HaveCommonEdge(face, other)) {
        oFirst.Remove(face);
        oSecond.Remove(other);
      }
}

// oComponents starts empty, while ioOthers keeps what it holds. Excluded faces start no component
// and also serve as the border of each propagation.
void Utilities::DetectConvexOrConcaveComponentsOfBody(ZorBody* iBody, short iConvexity, ZorListPtrListPOfZorFace& oComponents,
                                                      ZorListPtrListPOfZorFace& ioOthers, const ZorListPtrZorFace& iExcluded,
                                                      const ZorListPtrListPOfZorFace& iKnown) const {
  if (!AreThere(iBody)) return;
  oComponents.Empty();
  std::unordered_set<const ZorFace*> reached(iExcluded.begin(), iExcluded.end());
  for (const ZorDomain* const domain : iBody->GetDomains(2, 2))
    for (ZorFace* const face : domain->GetCells<ZorFace>()) {
      if (reached.contains(face)) continue;
      ZorListPtrZorFace component;
      PropagateFace(face, iBody, component, iConvexity, &iExcluded);
      // Must come before the test for known components, or each further face of a known one would
      // start the same propagation again.
      reached.insert(component.begin(), component.end());
      if (IsFaceListInsideListOfFaceList(component, iKnown)) continue;
      ZorListPtrZorEdge inner;
      RetrieveInnerEdges(component, inner);
      bool isAnySharp = false;
      const bool isAlike =
          HaveAllEdgesTheSameConvexity(iBody, static_cast<const ZorShell*>(domain), inner, iConvexity, isAnySharp);
      // A component for which no sharp inner edge was met goes to neither list.
      if (isAnySharp) (isAlike ? oComponents : ioOthers).Append(component);
    }
}
