/*
 * Slides the apex of a draft cone from one point to another and finds where obstacles last touch
 * the cone, as two weights that add up to 1. ComputeLimitingPointWeights runs one or two passes;
 * in each, SearchOnce picks the triangles that meet the cone at the start, NoteContact keeps the
 * furthest contact and ClassifyContact tells edge from face. The passes share a Search, while the
 * supports, support edges and kind of the last contact stay in members of the object.
 */
#include <algorithm>
#include <cmath>

#include "AutoDraft/ZorAutoDraftCollidablePolyhedron.h"
#include "AutoDraft/ZorAutoDraftUtilities.h"
#include "DraftEdges.h"
#include "math/ZorMathConstants.h"
#include "search/ZorBodySearch.h"
#include "stream/ZorQelVersionLevel.h"

using Contact = ZorAutoDraftSlidingContact;
using Image = ZorAutoDraftPolyhedronInRegularGrid;
using Single = ZorAutoDraftSingleCollidablePolyhedron;
using Support = ZorAutoDraftPolyLineSupport;
using SupportEdge = ZorAutoDraftPolyLineSupportEdge;
using Triangle = ZorAutoDraftTriangle;

// The apex slides from the first point to the second one; the last contact counts. All is in the draft frame.
struct Single::Search {
  ZorMathPoint First, Second;
  const ZorListPtrZorFace* Faces;
  ZorAutoDraftConeTriangleIntersection Cone;
  ZorAutoDraftSlidingConeContact Sliding;
  double Last = 0;       // parameter of that contact
  double LastThin = -1;  // of the last one with a triangle too thin to tell anything
  double Radius = 0;     // the tolerance on the way, as a parameter: contacts as near as that are one
};

// True only if the limit lies strictly between the points. A contact that lasts up to the second
// point gives false too, yet leaves its supports filled in.
bool Single::ComputeLimitingPointWeights(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, double& oFirstWeight,
                                         double& oSecondWeight, const ZorListPtrZorFace* iFaces) {
  const ZorTolerance& tolerance = Oracle()->Tolerance();
  _CollidingSupports.Empty();
  _CollidingSupportEdges.Empty();
  _ContactKind = 0;
  Search search{*_Cone.ToDraftFrame * iFirst,
                *_Cone.ToDraftFrame * iSecond,
                iFaces,
                {_Cone.Cosine, GetAxis(), _Cone.Tolerance, tolerance.Length()},
                {_Cone.Cosine, GetAxis()}};
  oFirstWeight = 1;
  // From where the last contact ends another triangle may still be in the cone.
  const int passes = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP4) ? 2 : 1;
  for (int pass = 0; pass < passes; pass++) {
    const ZorMathVector way = search.Second - search.First;
    search.Last = 0;
    search.LastThin = -1;
    // Adding the length tolerance keeps the division defined when both points coincide. A cone
    // tolerance of 0.01 on a way of 10 gives about 0.001.
    search.Radius = _Cone.Tolerance / (way.Norm() + tolerance.Length());
    SearchOnce(search);
    // Each pass measures its parameter on what is left of the way, so the weights multiply:
    // contacts at 0.5 and then 0.4 leave 0.5 * 0.6 = 0.3 for the first point and 0.7 for the
    // second.
    if (search.Last < 1 || Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP3)) oFirstWeight *= 1 - search.Last;
    // A further pass needs a new start: the apex must have moved by more than the length
    // tolerance, short of the end. A thin triangle touching about as far as the last contact, or a
    // kind already found, also ends the search.
    if (search.Last <= 0 || search.Last >= 1 || search.Last * search.Last * way.SquareNorm() <= tolerance.SquareLength() ||
        search.Radius > search.Last - search.LastThin || _ContactKind != 0)
      break;
    search.First += search.Last * way;
  }
  oSecondWeight = 1 - oFirstWeight;
  return oFirstWeight > 0 && oFirstWeight < 1;
}

// Triangles that miss the cone at First are passed over, even if the cone would meet them further
// on. A second pass, with First moved, can therefore find new ones.
void Single::SearchOnce(Search& ioSearch) {
  const bool farOnesCount = Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP1);  // of the own faces
  VisitTriangles(_Obstacles, ioSearch.First, [&](const Image& image, int number) {
    const Triangle triangle = image.GetTriangle(number);
    const double near = 10 * _Cone.Tolerance;
    // Without the R19SP1 switch the given faces are ignored altogether. With it, only their
    // triangles near either end are, so a far part of the same face can still collide.
    if (ioSearch.Faces && ioSearch.Faces->Locate(image.GetFace(number)) &&
        (!farOnesCount || IsNear(ioSearch.First, triangle, near) || IsNear(ioSearch.Second, triangle, near)))
      return 0;
    if (ioSearch.Cone.ComputeConeTriangleIntersection(ioSearch.First, triangle)) NoteContact(ioSearch, image, number);
    return 0;
  });
}

// With Last at 0.40 and Radius at 0.01, a contact at 0.38 is dropped, one at 0.405 joins the
// current contact and moves Last there, and one at 0.42 clears what was gathered and starts again.
void Single::NoteContact(Search& ioSearch, const Image& iImage, int iTriangle) {
  const Contact contact =
      ioSearch.Sliding.ComputeLastContactOnSegment(ioSearch.First, ioSearch.Second, iImage.GetTriangle(iTriangle));
  if (contact.Param <= ioSearch.Last - ioSearch.Radius) return;
  if (contact.Param > ioSearch.Last + ioSearch.Radius) {
    _CollidingSupports.Empty();
    _CollidingSupportEdges.Empty();
    _ContactKind = 0;
  }
  ioSearch.Last = std::max(ioSearch.Last, contact.Param);
  if (!_CollidingSupports.Locate(iImage.GetSupport())) _CollidingSupports.Append(iImage.GetSupport());
  // Has to run before the switch is tested, as it also gathers the support edges and records thin
  // triangles.
  const int kind = ClassifyContact(ioSearch, iImage, iTriangle, contact);
  if (!Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_MissingSubSubSectors)) return;
  // The first clear kind is kept and a different clear one turns it into -1. An unclear contact
  // leaves it alone with the R19SP3 switch, but makes it -1 without.
  if (_ContactKind == 0)
    _ContactKind = static_cast<short>(kind);
  else if (kind != _ContactKind && (kind != 0 || !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP3)))
    _ContactKind = -1;
}

namespace {

// Of the image around a contact: the edges of the body there, and how its faces lean.
class ContactPlace {
 public:
  ContactPlace(const Image& iImage, int iTriangle, const Contact& iContact, const ZorMathVector& iPull, double iSine)
      : _Image(iImage), _Pull(iPull), _Sine(iSine) {
    int corners[3];
    iImage.GetStaticPolyhedron().GetTriangle(iTriangle, corners);
    // The contact names corners of the triangle, which become vertex numbers of the polyhedron
    // here. There is at least one, so front() is valid in CollectCommon.
    _Vertices.push_back(corners[iContact.First]);
    if (iContact.Is == Contact::Edge) _Vertices.push_back(corners[iContact.Second]);
  }
  const std::vector<int>& GetVertices() const { return _Vertices; }

  // Where two edges of the body join the same vertices, as round half a disc, the contact lies on one of them.
  ZorListPtrZorEdge GetEdges(const ZorMathTransformation& iFromDraftFrame) const {
    const ZorListPtrZorEdge edges = CollectCommon<ZorEdge>([](const ZorTessCldTessVertexInfo& info) { return info.GetEdge(); });
    if (_Vertices.size() < 2 || edges.Size() < 2) return edges;
    const ZorAutoBaseStaticPolyhedron& polyhedron = _Image.GetStaticPolyhedron();
    // The image is in the draft frame and the body's edges are not, so the middle is brought back
    // first. For a half disc of radius 5 it lies on the diameter but 5 away from the arc, so the
    // diameter is chosen.
    const ZorMathPoint from = polyhedron.GetVertexPosition(_Vertices[0]), to = polyhedron.GetVertexPosition(_Vertices[1]),
                       middle = iFromDraftFrame * (from + 0.5 * (to - from));
    return ZorListPtrZorEdge(
        *std::ranges::min_element(edges, {}, [&](ZorEdge* edge) { return ZorFindNearestOnCell(edge, middle).Distance; }));
  }

  struct Lean {
    bool IsAbove = false, IsBelow = false;  // the draft angle
    bool Straddles() const { return IsAbove && IsBelow; }
  };
  // At a threshold of 0.5, a normal whose product with the pull is -0.7 is above, and one with
  // -0.5 or 0.2 is below. Faces without a normal are skipped, so both flags can stay false.
  Lean GetLean(int iVertex, const ZorFace* iOnlyFace = nullptr) const {
    Lean lean;
    for (const ZorFace* const face :
         CollectCommon<ZorFace>([](const ZorTessCldTessVertexInfo& info) { return info.GetFace(); })) {
      ZorMathVector normal;
      if ((iOnlyFace && face != iOnlyFace) || !_Image.GetNormal(iVertex, face, normal)) continue;
      (-(normal * _Pull) > _Sine ? lean.IsAbove : lean.IsBelow) = true;
    }
    return lean;
  }
  template <class Test>
  bool AnyLean(const Test& iTest, const ZorFace* iOnlyFace = nullptr) const {
    return std::ranges::any_of(_Vertices, [&](int vertex) { return iTest(GetLean(vertex, iOnlyFace)); });
  }

 private:
  // Intersecting the cells of the vertices leaves those that hold the whole contact, not just one
  // end of it.
  template <class Cell, class Get>
  ZorListPtr<Cell> CollectCommon(const Get& iGet) const {
    ZorListPtr<Cell> common;
    for (const int vertex : _Vertices) {
      ZorListPtr<Cell> cells;
      for (const ZorTessCldTessVertexInfo* info = _Image.GetVertexInfo(vertex); info; info = info->Next())
        if (Cell* const cell = iGet(*info)) cells.Append(cell);
      if (vertex == _Vertices.front())
        common = cells;
      else
        common.Intersect(cells);
    }
    common.RemoveDuplicates();
    return common;
  }

  const Image& _Image;
  ZorMathVector _Pull;
  double _Sine;
  std::vector<int> _Vertices;
};

// The lowest of its heights.
double GetThickness(const Triangle& iTriangle) {
  // This is twice the area, or base times height, so dividing by the longest side gives the
  // smallest height: sides 3, 4 and 5 give 12 / 5 = 2.4.
  const double area = ((iTriangle[1] - iTriangle[0]) ^ (iTriangle[2] - iTriangle[0])).Norm();
  const double longest = std::max(
      {iTriangle[0].DistanceTo(iTriangle[1]), iTriangle[1].DistanceTo(iTriangle[2]), iTriangle[2].DistanceTo(iTriangle[0])});
  return area / longest;
}

bool IsSharp(const ZorEdge* iEdge, const Support& iSupport) {
  const ZorPersistentBody* const skin = iSupport.GetPersistentBody();
  const ZorBody* const body = skin ? skin->GetBody(iSupport.Oracle()->RetrieveThreadContext()) : nullptr;
  const auto sharpness = FindEdgeSharpness(iSupport.Oracle(), iEdge, iSupport.GetShell(), body);
  return sharpness && sharpness->IsSharp;
}

}  // namespace

// Starts from OnFace and lets the body edges at the contact change the kind; the triangle itself
// is tested only if OnFace is left at the end.
int Single::ClassifyContact(Search& ioSearch, const Image& iImage, int iTriangle, const Contact& iContact) {
  enum Kind { Unclear = 0, OnEdge = 1, OnFace = 2, Mixed = -1 };
  // Older levels look for faces that lie nearly flat, not for those that leave the mould.
  const bool isOldest = !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_PreProcessUpgrade);
  const bool isOlder = !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP3);
  if (iContact.Is == Contact::None) return isOldest ? OnFace : Unclear;
  Support* const support = iImage.GetSupport();
  const ZorFace* const face = iImage.GetFace(iTriangle);
  const ZorMathVector pull = GetPull();
  const ContactPlace place(iImage, iTriangle, iContact, pull, _Cone.Sine);
  const ZorAutoDraftUtilities utilities(Oracle());
  const bool isThin = !isOlder && GetThickness(iImage.GetTriangle(iTriangle)) < _Cone.Tolerance;

  int kind = OnFace;
  for (ZorEdge* const edge : place.GetEdges(*_Cone.FromDraftFrame)) {
    SupportEdge* const border = SupportEdge::GetFromEdge(edge);
    const bool isInner = border && border->ContainsEdge(edge);
    // An inner edge is noted only if this face leans below the limit at a vertex of the contact,
    // any other border edge in every case.
    if (border && !_CollidingSupportEdges.Locate(border) &&
        (!isInner || place.AnyLean([](const auto& lean) { return lean.IsBelow; }, face)))
      _CollidingSupportEdges.Append(border);
    if (isThin) {
      kind = Unclear;
      ioSearch.LastThin = std::max(ioSearch.LastThin, iContact.Param);
      continue;
    }
    // OnEdge holds against the edges that follow, except that without the R19SP4 switch an edge
    // with no support edge takes it back to Unclear.
    if (kind == OnEdge || (isOlder && (!border || isInner))) {
      if (!border && !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP4)) kind = Unclear;
      continue;
    }

    if (border && !isInner) {
      Support* const other = border->GetOtherSupport(support);
      if (!other || !IsSharp(edge, *support)) {
        kind = Unclear;
        continue;
      }
      if (isOldest) {
        if (support->GetMoldability() == NotMoldable || other->GetMoldability() == NotMoldable) kind = OnEdge;
        continue;
      }
      if (support->GetMoldability() == Moldable || other->GetMoldability() == Moldable) {
        kind = OnEdge;
        continue;
      }
      const auto isAbove = [](const auto& lean) { return lean.IsAbove; };
      if (isOlder) {
        // The cosine is the threshold here: at 0.995, only normals almost straight against the
        // pull count as above.
        kind = ContactPlace(iImage, iTriangle, iContact, pull, _Cone.Cosine).AnyLean(isAbove) ? OnEdge : Unclear;
        continue;
      }
      // If neither support is PartlyMoldable, the kind stays as it was. The other support is asked
      // only when this one hasn't given OnEdge.
      if (support->GetMoldability() == PartlyMoldable) kind = place.AnyLean(isAbove) ? OnEdge : Unclear;
      if (kind != OnEdge && other->GetMoldability() == PartlyMoldable)
        kind = std::ranges::any_of(
                   place.GetVertices(),
                   [&](int vertex) {
                     const auto contexts =
                         ZorAutoBaseUVWContextSet::NewFromTessVertex(Oracle(), iImage.GetVertexInfo(vertex), support->GetShell());
                     return contexts && utilities.HasBoundingFaceAgainstDirection(contexts.get(), other, pull, _Cone.Sine);
                   })
                   ? OnEdge
                   : Unclear;
      continue;
    }
    if (support->GetMoldability() != PartlyMoldable) {
      kind = Unclear;
      continue;
    }
    if (!IsSharp(edge, *support)) continue;
    // Faces from both sides of the limit must meet at the vertices: at both gives OnEdge, at one
    // of two Mixed, at none Unclear. A contact at a single vertex can't be Mixed.
    const auto straddling =
        std::ranges::count_if(place.GetVertices(), [&](int vertex) { return place.GetLean(vertex).Straddles(); });
    kind = straddling == 0 ? Unclear : straddling == static_cast<std::ptrdiff_t>(place.GetVertices().size()) ? OnEdge : Mixed;
  }
  if (kind != OnFace) return kind;
  if (!isOlder) return utilities.IsTriangleStraddlingLimit(&iImage, iTriangle, pull, _Cone.Sine) ? OnFace : Unclear;
  // For a draft angle of 5 degrees the threshold becomes cos(8 degrees), about 0.990. Only the
  // first corner of the contact is tested, even if it lies on an edge.
  constexpr double margin = 3 * ZorDegreeToRadian;
  Contact corner = iContact;
  corner.Is = Contact::Vertex;
  const ContactPlace atCorner(iImage, iTriangle, corner, pull, std::cos(std::asin(_Cone.Sine) + margin));
  return support->GetMoldability() != NotMoldable && atCorner.AnyLean([](const auto& lean) { return lean.IsAbove; }) ? OnFace
                                                                                                                     : Unclear;
}
