/*
 * Answers questions about the edges of a body: which are sharp and by how much, where their ends
 * meet, on which side their faces lie, and how loose edges form groups or directed chains. Results
 * go out through parameters, and the one thing that outlives a call is the store of sharp edges
 * kept by each thread. To order a shell's border, each edge first gets an orientation from its one
 * face in that shell, then edges are linked from last vertex to first vertex. The pairwise tests
 * compare ends by distance within the factory's resolution, whereas grouping and chaining compare
 * vertex pointers.
 */
#include <algorithm>
#include <deque>
#include <unordered_map>
#include <unordered_set>

#include "AreThere.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "build/ZorTopBoundary.h"
#include "search/ZorPointSolutions.h"
#include "search/ZorTopPropagationEdge.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorDirectedEdge.h"
#include "topology/ZorEdgeQueries.h"
#include "topology/ZorTopTools.h"

// How edges bend, run, meet and follow one another.

using Utilities = ZorAutoBaseUtilities;

namespace {

// The four lists run in parallel: the same place in each belongs to one edge, its two faces and
// its convexity. Anything added to one must be added to all.
struct SharpEdges {
  ZorListPtrZorEdge Edges;
  ZorListPtrZorFace First, Second;
  ZorRawCollint Convexities;
};

SharpEdges FindSharpEdgesOf(const ZorBody* iBody, ZorSoftwareConfiguration* iConfiguration) {
  SharpEdges found;
  for (ZorDomain* const domain : iBody->GetDomains(2, 2))
    for (ZorEdge* const edge : domain->GetCells<ZorEdge>()) {
      ZorListPtrZorFace faces;
      ZorTopSharpness sharpness;
      TopologicalBasic::GetBnddFaces(edge, iBody, faces);
      // Sharpness is measured between two faces, so free edges and edges with more than two faces
      // are left out.
      if (faces.Size() != 2) continue;
      TopologicalBasic::GetGlobalSharpness(iConfiguration, edge, faces[1], faces[2], sharpness, nullptr,
                                           static_cast<ZorShell*>(domain));
      if (sharpness.Kind != 1) continue;
      found.Edges.Append(edge);
      found.First.Append(faces[1]);
      found.Second.Append(faces[2]);
      found.Convexities.Append(sharpness.Convexity);
    }
  return found;
}

}  // namespace

// Most are asked for several times while the body stays as it is: each thread keeps those of the last ones.
int Utilities::CountSharpEdges(const ZorBody* iBody, ZorListPtrZorEdge* oEdges, ZorListPtrZorFace* oFirstFaces,
                               ZorListPtrZorFace* oSecondFaces, ZorRawCollint* ioConvexities) const {
  if (!AreThere(iBody)) return 0;
  constexpr std::size_t mostKept = 4;
  // The key is the change mark, not the pointer, so a body whose mark has moved on is searched
  // again. Its older entry stays until newer ones push it out.
  thread_local std::deque<std::pair<std::uint64_t, SharpEdges>> kept;  // by the state of the body
  auto known = std::ranges::find(kept, iBody->GetChangeMark(), &std::pair<std::uint64_t, SharpEdges>::first);
  if (known == kept.end()) {
    // The entry that was put in first goes, even if it was used a moment ago, because a hit
    // doesn't move an entry to the back.
    if (kept.size() == mostKept) kept.pop_front();
    known = kept.insert(kept.end(), {iBody->GetChangeMark(), FindSharpEdgesOf(iBody, Configuration())});
  }
  const SharpEdges& found = known->second;
  if (oEdges) *oEdges = found.Edges;
  if (oFirstFaces) *oFirstFaces = found.First;
  if (oSecondFaces) *oSecondFaces = found.Second;
  // Convexities are added behind what the caller's list already holds, while the other three lists
  // are replaced. A caller that reuses its lists has to empty this one to keep them parallel.
  if (ioConvexities) ioConvexities->Append(found.Convexities);
  return found.Edges.Size();
}

// No entry may be null, as each is dereferenced. An empty list gives 0.
double Utilities::MeasureLength(const ZorListPtrZorEdge& iEdges) {
  double length = 0;
  for (const ZorEdge* const edge : iEdges) length += edge->GetLength();
  return length;
}

// Finds the widest angle in two stages: 33 evenly spread places first, then a closer search around
// the best of them. A narrow peak between two samples can be missed if another sample is wider.
// Costs 93 evaluations in all, 33 and then two in each of 30 rounds.
double Utilities::ComputeEdgeSharpnessAngle(const ZorEdge* iEdge, const ZorFace* iFirst, const ZorFace* iSecond) const {
  if (!AreThere(iEdge, iFirst, iSecond)) return 0;
  const ZorCrvLimits limits = iEdge->GetLimits();
  const auto angleAt = [&](double ratio) {
    ZorCrvParam param;
    param.SetParam(ratio, limits);
    return EvalLocalAngle(iEdge, iFirst, iSecond, param);
  };
  constexpr int samples = 32, halvings = 30;
  double widest = angleAt(0), place = 0;
  for (int i = 1; i <= samples; ++i) {
    const double ratio = static_cast<double>(i) / samples, angle = angleAt(ratio);
    // Among equal angles the first place stays, so an edge with a constant angle is refined around
    // its start.
    if (angle > widest) widest = angle, place = ratio;
  }
  // Steps away from the best place get shorter as long as they don't lead to a better one.
  double step = 0.5 / samples;
  // The step begins at 1/64, half the distance between samples, and is halved after every round.
  // From a best place of 0.5 the first round tries 0.484375 and 0.515625. All steps together stay
  // below 1/32, so the search never passes the neighbouring samples. The clamping keeps ratios
  // between 0 and 1.
  for (int i = 0; i < halvings; ++i, step /= 2)
    for (const double ratio : {std::max(place - step, 0.0), std::min(place + step, 1.0)})
      if (const double angle = angleAt(ratio); angle > widest) widest = angle, place = ratio;
  return widest;
}

// Looks at sharp edges alone; smooth ones and those with fewer than two faces in the shell have no
// say. A result of true with oIsAnySharp false therefore means that nothing was there to compare.
// After a result of false, oIsAnySharp covers just the edges seen before the search stopped.
bool Utilities::HaveAllEdgesTheSameConvexity(const ZorBody* iBody, const ZorShell* iShell, const ZorListPtrZorEdge& iEdges,
                                             short iConvexity, bool& oIsAnySharp) const {
  if (!AreThere(iBody, iShell)) return false;
  oIsAnySharp = false;
  for (const ZorEdge* const edge : iEdges) {
    if (!edge) continue;
    ZorListPtrZorFace faces;
    const int count = ZorTopTools::GetBnddFacesOnShell(edge, iShell, iBody, faces, 2);
    if (count > 2) return false;
    if (count < 2) continue;
    ZorTopSharpness sharpness;
    TopologicalBasic::GetGlobalSharpness(Configuration(), edge, faces[1], faces[2], sharpness, nullptr, iShell);
    if (sharpness.Kind != 1) continue;
    // Set before the comparison, so that a mismatch also reports that a sharp edge was met.
    // DetectConvexOrConcaveComponentsOfBody needs this to file mixed components.
    oIsAnySharp = true;
    if (sharpness.Convexity != iConvexity) return false;
  }
  return true;
}

// Gives 1 or -1 for the side, 2 when no face of the body uses the edge, and 0 when there is no
// answer. Only the first face found and the body's first domain count.
int Utilities::ComputeFreeEdgeSide(const ZorEdge* iEdge, const ZorBody* iBody) const {
  if (!AreThere(iEdge, iBody) || !AreThere(iBody->GetNumberOfDomains() > 0 ? iBody->GetDomain(1) : nullptr)) return 0;
  const ZorListVal<ZorCellUse> faces = iEdge->GetBounded(iBody);
  if (faces.Size() == 0) return 2;
  const short orientation = iBody->GetDomain(1)->GetOrientation(faces[1].Cell);
  // How the edge is used in the face times how the face is turned in the domain: a use of -1 in a
  // face turned -1 gives 1.
  return std::abs(orientation) == 1 ? faces[1].Orientation * orientation : 0;
}

// With the shell on its right, when one of its faces alone has the edge.
static int FindOrientation(const ZorEdge* iEdge, const ZorShell* iShell, const ZorBody* iBody) {
  ZorListPtrZorFace faces;
  if (!iShell || ZorTopTools::GetBnddFacesOnShell(iEdge, iShell, iBody, faces, 1) != 1) return 0;
  // A face turned -1 in the shell, with the edge on its side -1, gives 1, and the result is -1.
  // Any product other than 1 or -1 ends as 0.
  const int side = iShell->GetOrientation(faces[1]) * iEdge->GetSide(faces[1]);
  return std::abs(side) == 1 ? -side : 0;
}

int Utilities::ComputeEdgeOrientation(const ZorEdge* iEdge, const ZorBody* iBody) const {
  return AreThere(iEdge, iBody) ? FindOrientation(iEdge, ZorTopTools::GetShell(iBody, iEdge), iBody) : 0;
}

// The same pointer is enough, so two null vertices also count as one place. Otherwise both must be
// there, and the factory too. A distance equal to the resolution still counts as the same.
bool Utilities::IsSamePlace(const ZorVertex* iFirst, const ZorVertex* iSecond) const {
  return iFirst == iSecond || iFirst->GetMathPoint().DistanceTo(iSecond->GetMathPoint()) <= Factory()->GetResolution();
}

// Sets oOrientation to 1 when start meets start and end meets end, and to -1 when they meet
// crosswise. When both hold, as for two closed edges from the same vertex, 1 wins.
bool Utilities::TestWetherTwoEdgesHaveSameVertices(const ZorEdge* iFirst, const ZorEdge* iSecond, int& oOrientation) const {
  if (!AreThere(iFirst, iSecond, Factory())) return false;
  const ZorVertex *const start = iFirst->GetStartVertex(), *const end = iFirst->GetEndVertex();
  const ZorVertex *const otherStart = iSecond->GetStartVertex(), *const otherEnd = iSecond->GetEndVertex();
  oOrientation = IsSamePlace(start, otherStart) && IsSamePlace(end, otherEnd)   ? 1
                 : IsSamePlace(start, otherEnd) && IsSamePlace(end, otherStart) ? -1
                                                                                : 0;
  return oOrientation != 0;
}

bool Utilities::TestWetherTwoEdgesHaveAtLeastOneSameVertex(const ZorEdge* iFirst, const ZorEdge* iSecond) const {
  if (!AreThere(iFirst, iSecond, Factory())) return false;
  for (const ZorVertex* const vertex : {iFirst->GetStartVertex(), iFirst->GetEndVertex()})
    if (IsSamePlace(vertex, iSecond->GetStartVertex()) || IsSamePlace(vertex, iSecond->GetEndVertex())) return true;
  return false;
}

// True when the search finds exactly one point of the edge at the vertex; none or several give
// false. The vertex, the edge and the factory must be there, which the caller checks.
bool Utilities::IsOnEdge(const ZorVertex* iVertex, const ZorEdge* iEdge) const {
  ZorEdgeCurve* const curve = iEdge->GetEdgeCurve();
  const std::unique_ptr<ZorInclusionPtCrv> inclusion(ZorCreateInclusion(
      Factory(), Configuration(), iVertex->GetMathPoint(), curve, curve->GetReferenceCurve(), Factory()->GetResolution(), 1));
  if (!inclusion) return false;
  // Without these limits the rest of the underlying curve, beyond the ends of the edge, could
  // count too.
  inclusion->SetLimits(iEdge->GetLimits());
  try {
    inclusion->Run();
  } catch (ZorXHContext&) {
    ZorQelOutput::GetOut() << "ZorAutoBaseUtilities::TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne Throw in "
                              "ZorInclusionPtCrv::Run()\n";
    return false;
  }
  return inclusion->GetNumberOfPoints() == 1;
}

bool Utilities::TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne(const ZorEdge* iFirst, const ZorEdge* iSecond,
                                                                                 int& oOrientation) const {
  if (!AreThere(iFirst, iSecond, Factory())) return false;
  oOrientation = 0;
  const ZorVertex* const ends[] = {iFirst->GetStartVertex(), iFirst->GetEndVertex()};
  const ZorVertex* const others[] = {iSecond->GetStartVertex(), iSecond->GetEndVertex()};
  // The first pair of ends that meet decides, and later pairs are not tried. Take a first edge
  // from 0 to 10 on a line. A second one from 0 to 4 meets it start to start, and 4 lies on the
  // first, which gives 1. The same piece run from 4 to 0 gives -1.
  for (const int end : {0, 1})
    for (const int other : {0, 1}) {
      if (!IsSamePlace(ends[end], others[other])) continue;
      // Either edge may be the shorter one, so the far end of each is tried on the other.
      if (!IsOnEdge(others[1 - other], iFirst) && !IsOnEdge(ends[1 - end], iSecond)) return false;
      oOrientation = end == other ? 1 : -1;
      return true;
    }
  return false;
}

// Null too when several vertices have all edges in common.
static ZorVertex* FindCommonVertex(const ZorListPtrZorEdge& iEdges) {
  ZorListPtrZorVertex ends;
  for (const ZorEdge* const edge : iEdges) {
    ends.Append(edge->GetStartVertex());
    ends.Append(edge->GetEndVertex());
  }
  ZorVertex* common = nullptr;
  for (auto end = ends.begin(); end != ends.end(); ++end) {
    // Counting from this place to the end lets a shared vertex match once, at its first
    // occurrence. Edges AB, AC and AD give the ends A B A C A D: A counts 3 from the first place,
    // then 2 and 1. Edges AB and BA give two matches, hence null.
    if (std::count(end, ends.end(), *end) != iEdges.Size()) continue;
    if (common) return nullptr;
    common = *end;
  }
  return common;
}

// A vertex shared by all edges wins without a look at the point. Otherwise it is the one vertex
// whose edge end lies near the point; two different ones in reach give null. The distance is
// squared, so a reach of 0.1 is passed as 0.01, and an end exactly that far away is out.
ZorVertex* Utilities::FindVertex(const ZorListPtrZorEdge& iEdges, const ZorMathPoint& iPoint, double iSquareDistance) const {
  for (const ZorEdge* const edge : iEdges)
    if (!AreThere(edge)) return nullptr;
  if (iEdges.Size() > 1)
    if (ZorVertex* const common = FindCommonVertex(iEdges)) return common;
  ZorVertex* found = nullptr;
  for (const ZorEdge* const edge : iEdges)
    for (const auto& [vertex, param] :
         {std::pair(edge->GetStartVertex(), edge->GetStartParam()), std::pair(edge->GetEndVertex(), edge->GetEndParam())}) {
      if ((edge->GetEdgeCurve()->Eval(param).Point - iPoint).SquareNorm() >= iSquareDistance) continue;
      if (found && found != vertex) return nullptr;
      found = vertex;
    }
  return found;
}

// Gathers edges connected through vertices, however many meet at one. oEdges holds the groups one
// after the other and oSizes their lengths. Both are written at the end, so oEdges may be the same
// list as iEdges.
void Utilities::GroupEdgesNonManifold(const ZorListPtrZorEdge& iEdges, ZorListPtrZorEdge& oEdges, ZorRawCollint& oSizes) const {
  for (const ZorEdge* const edge : iEdges)
    if (!edge) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntRibbonInternalError);
  ZorListPtrZorEdge edges, rest = iEdges;
  ZorRawCollint sizes;
  std::unordered_set<const ZorVertex*> met;  // by the group
  int size = 0;
  while (rest.Size() > 0) {
    ZorListPtrZorEdge left;
    for (ZorEdge* const edge : rest) {
      const ZorVertex *const start = edge->GetStartVertex(), *const end = edge->GetEndVertex();
      // With no vertex met yet, the first edge opens a new group whatever its ends are. This also
      // guarantees that the loop comes to an end.
      if (!met.empty() && !met.contains(start) && !met.contains(end)) {
        left.Append(edge);
        continue;
      }
      met.insert({start, end});
      edges.Append(edge);
      size++;
    }
    // A pass that took nothing closes the group. For edges 1-2, 5-6 and 2-3, the first pass takes
    // the first and the third, the second pass takes none and notes size 2, and the third takes
    // 5-6.
    if (left.Size() == rest.Size()) {
      sizes.Append(size);
      size = 0;
      met.clear();
    }
    rest = left;
  }
  // The last group uses up the remaining edges, so no idle pass follows to note its size.
  if (size > 0) sizes.Append(size);
  oEdges = edges;
  oSizes = sizes;
}

// Links edges into chains, each beginning where the one before ends. A chain grows only forwards:
// an edge that leads into its beginning but comes later in the input starts a chain of its own.
// Edges and orientations are replaced, but sizes are added to ioSizes.
void Utilities::OrderOrientedEdges(const ZorListPtrZorEdge& iEdges, const ZorRawCollint& iOrientations,
                                   const ZorListPtrZorFace* iFaces, ZorRawCollint& ioSizes, ZorListPtrZorEdge& oEdges,
                                   ZorRawCollint& oOrientations) const {
  const int count = iEdges.Size();
  if (iOrientations.Size() != count || (iFaces && iFaces->Size() != count) || iEdges.Locate(nullptr) > 0 ||
      iOrientations.Locate(0) > 0)
    AutoFilletInternalError();
  const auto directed = [&](int place) {
    return ZorDirectedEdge{iEdges[place], static_cast<short>(iOrientations[place] > 0 ? 1 : -1)};
  };
  std::unordered_map<const ZorVertex*, std::vector<int>> starting;  // places of the edges that wait, in their order
  for (int place = 1; place <= count; ++place) starting[directed(place).GetFirstVertex()].push_back(place);
  // The next one that begins there, if there is one on the same face.
  const auto take = [&](const ZorVertex* vertex, int before) {
    std::vector<int>& waiting = starting[vertex];
    // Places count from 1, so 0 is free to say that the chain ends here.
    if (waiting.empty()) return 0;
    auto next = waiting.begin();
    if (iFaces && before > 0) {
      const auto onFace = std::ranges::find_if(waiting, [&](int place) { return (*iFaces)[place] == (*iFaces)[before]; });
      if (onFace != waiting.end()) next = onFace;
    }
    const int place = *next;
    waiting.erase(next);
    return place;
  };

  ZorListPtrZorEdge edges;
  ZorRawCollint orientations;
  std::vector<bool> isTaken(static_cast<std::size_t>(count) + 1, false);
  for (int first = 1; first <= count; ++first) {
    if (isTaken[static_cast<std::size_t>(first)]) continue;
    // The first edge doesn't come through take, so it must leave the waiting list here, or a
    // closed chain would pick it up again. With A to B, C to D and B to A, the order becomes 1, 3,
    // 2 and the sizes 2, 1.
    std::erase(starting[directed(first).GetFirstVertex()], first);
    int size = 0;
    for (int place = first; place > 0; place = take(directed(place).GetLastVertex(), place)) {
      isTaken[static_cast<std::size_t>(place)] = true;
      edges.Append(iEdges[place]);
      orientations.Append(iOrientations[place]);
      size++;
    }
    ioSizes.Append(size);
  }
  oEdges = edges;
  oOrientations = orientations;
}

void Utilities::ComputeShellBorderEdges(const ZorBody* iBody, const ZorShell* iShell, ZorRawCollint& oSizes,
                                        ZorListPtrZorEdge& oEdges, ZorRawCollint& oOrientations) const {
  if (!AreThere(iBody, iShell)) return;
  ZorListPtrZorCell border;
  try {
    border = BoundingOfDomain(iShell);
  } catch (ZorXHContext&) {
    // All three outputs stay as they were.
    return;
  }
  ZorListPtrZorEdge edges;
  ZorListPtrZorFace faces;
  ZorRawCollint orientations;
  for (ZorCell* const cell : border) {
    auto* const edge = static_cast<ZorEdge*>(cell);
    ZorListPtrZorFace beside;
    ZorTopTools::GetBnddFacesOnShell(edge, iShell, iBody, beside, 1);
    edges.Append(edge);
    // A null is added when no face is found, which keeps the faces in step with the edges.
    // OrderOrientedEdges checks that the lists are equally long.
    faces.Append(beside.GetOrNull(1));
    // An edge without a clear side gets 0 here, and OrderOrientedEdges treats a 0 as an internal
    // error.
    orientations.Append(FindOrientation(edge, iShell, iBody));
  }
  // OrderOrientedEdges only adds sizes, so old ones have to go first.
  oSizes.Empty();
  // With the faces passed on, a chain that reaches a vertex where several border edges begin goes
  // on along the same face if it can.
  OrderOrientedEdges(edges, orientations, ZorAutoBaseIsSharpEdgeInSmoothSkinActive(Oracle()) ? &faces : nullptr, oSizes, oEdges,
                     oOrientations);
}

// The propagation has already run when the caller takes it over. Null stands both for missing
// input and for a run that threw.
std::unique_ptr<ZorTopPropagationEdge> Utilities::PropagateEdge(ZorEdge* iEdge, ZorBody* iBody) const {
  if (!AreThere(iEdge, iBody, Factory())) return nullptr;
  ZorTopData topData(Configuration());
  std::unique_ptr<ZorTopPropagationEdge> propagation(ZorCreatePropagationEdge(Factory(), &topData, iBody, iEdge, 1));
  try {
    propagation->Run();
  } catch (ZorXHContext&) {
    return nullptr;
  }
  return propagation;
}
