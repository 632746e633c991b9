/*
 * Works out how the faces around one volume meet: which of them join smoothly into a skin, and
 * which touch along an edge or at a corner, convexly or not. The constructor does it all, in steps
 * that build on each other: the sides tell which faces belong to the volume, the links pair them
 * across edges, and skins and meetings are both drawn from the links. Afterwards GetMeeting only
 * searches a sorted list. Faces, edges and vertices are known by their index in the body's table.
 * An edge with one face of the volume, or more than two, ends the construction with an error.
 */
#include "ZorWallThicknessVolume.h"

#include <algorithm>
#include <numeric>

#include "AutoBase/ZorAutoBaseUtilities.h"

namespace {

// Half a degree, in radians.
constexpr double SharpAngle = ZorPI / 360;

}  // namespace

ZorWallThicknessVolume::ZorWallThicknessVolume(ZorTopOracle* iOracle, const ZorBody* iBody, const ZorVolume* iVolume)
    : ZorOracleObject(iOracle), _Body(iBody), _Volume(iVolume), _Table(iBody->GetTable()) {
  // TakeFaces has to come first, because FacesOf filters by the sides, and LinkFaces second,
  // because the last two steps read the links.
  TakeFaces();
  LinkFaces();
  JoinSkins();
  FindMeetings();
}

void ZorWallThicknessVolume::TakeFaces() {
  // 0 stays for the faces that don't belong to the volume; the later steps tell them by it.
  _Sides.assign(_Table.Faces().size(), 0);
  for (const auto& shell : _Volume->OwnDomains())
    for (const ZorDomain::Entry& entry : shell->GetEntries()) {
      const int face = _Table.IndexOf(entry.Cell);
      if (face >= 0) _Sides[At(face)] = entry.Orientation < 0 ? short{-1} : short{1};
    }
}

// Each time that the edge stands in one of their loops.
std::vector<std::int32_t> ZorWallThicknessVolume::FacesOf(int iEdge) const {
  std::vector<std::int32_t> faces;
  // A face whose loops run along the edge twice, like a cylinder at its seam, is listed twice.
  // Such an edge has its two faces and is no free edge.
  for (const ZorBodyTable::FaceUse& use : _Table.FacesOf(iEdge))
    if (GetSide(use.Face)) faces.push_back(use.Face);
  return faces;
}

void ZorWallThicknessVolume::LinkFaces() {
  ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  _Links.resize(_Table.Edges().size());
  for (int number = 0; number < static_cast<int>(_Links.size()); ++number) {
    const std::vector<std::int32_t> faces = FacesOf(number);
    // An edge away from the volume keeps its initial link, which later loops know by the negative
    // face number.
    if (faces.empty()) continue;
    // The error doesn't stop at this edge: all edges of the table are gone through again to report
    // each bad one.
    if (faces.size() != 2) RaiseErrorWithInfo();
    const ZorFace* const first = _Table.Faces()[At(faces[0])];
    // FacesOf lists only faces that TakeFaces met in these same shells, so the search is expected
    // to succeed and its result is used untested.
    const auto holdsFirst = [first](const auto& shell) { return shell->GetOrientation(first) != 0; };
    const auto shell = std::find_if(_Volume->OwnDomains().begin(), _Volume->OwnDomains().end(), holdsFirst);
    ZorTopSharpness sharpness;
    _Table.Edges()[At(number)]->GetSharpness(&topData, first, _Table.Faces()[At(faces[1])], sharpness, nullptr,
                                             static_cast<const ZorShell*>(shell->Get()), SharpAngle);
    // Convexity counts at sharp edges only; a smooth one is never convex here.
    const bool isSharp = sharpness.Kind == 1;
    _Links[At(number)] = {{faces[0], faces[1]}, isSharp, isSharp && sharpness.Convexity > 0};
  }
}

// Merges faces across smooth edges into sets, each represented by its lowest face number, and then
// numbers the sets.
void ZorWallThicknessVolume::JoinSkins() {
  std::vector<std::int32_t> first(_Sides.size());  // a face of the same skin with a lower number, or itself
  std::iota(first.begin(), first.end(), 0);
  // Shortens the chain while it follows it: with 5 leading to 3 and 3 to 1, asking for 5 makes 5
  // lead straight to 1.
  const auto findFirst = [&](std::int32_t face) {
    while (first[At(face)] != face) face = first[At(face)] = first[At(first[At(face)])];
    return face;
  };
  for (const Link& link : _Links) {
    if (link.Faces[0] < 0 || link.IsSharp) continue;
    const std::int32_t one = findFirst(link.Faces[0]), other = findFirst(link.Faces[1]);
    // The lower number must stay the representative, because the numbering below goes upwards and
    // needs the representative's skin before that of the others. If 1 and 3 are joined, face 3
    // copies what face 1 was given.
    first[At(std::max(one, other))] = std::min(one, other);
  }
  _Skins.assign(_Sides.size(), -1);
  for (int face = 0; face < static_cast<int>(_Sides.size()); ++face)
    if (GetSide(face)) _Skins[At(face)] = findFirst(face) == face ? _NumberOfSkins++ : _Skins[At(findFirst(face))];
}

void ZorWallThicknessVolume::FindMeetings() {
  // False sorts before true, so the two flags put edges before corners and convex meetings before
  // the others.
  const auto add = [&](std::int32_t first, std::int32_t second, bool isCorner, bool isConvex) {
    _Pairs.push_back({std::min(first, second), std::max(first, second), isCorner, !isConvex});
  };
  // A seam adds a pair of a face with itself. No query gets to it, as GetMeeting answers equal
  // numbers beforehand.
  for (const Link& link : _Links)
    if (link.Faces[0] >= 0) add(link.Faces[0], link.Faces[1], false, link.IsConvex);
  std::vector<std::int32_t> round;
  for (int vertex = 0; vertex < static_cast<int>(_Table.Vertices().size()); ++vertex) {
    // One convex edge at the vertex makes the corner convex for all pairs of faces around it.
    bool isConvex = false;
    round.clear();
    for (const std::int32_t edge : _Table.EdgesOf(vertex)) {
      const Link& link = GetLink(edge);
      if (link.Faces[0] < 0) continue;
      round.insert(round.end(), std::begin(link.Faces), std::end(link.Faces));
      isConvex = isConvex || link.IsConvex;
    }
    // Each face comes in once for every edge it has here. Edges between 2 and 4, 4 and 7, 7 and 2
    // give six numbers, which shrink to 2, 4, 7 and make the pairs 2-4, 2-7 and 4-7.
    std::sort(round.begin(), round.end());
    round.erase(std::unique(round.begin(), round.end()), round.end());
    for (auto high = round.begin(); high != round.end(); ++high)
      for (auto low = round.begin(); low != high; ++low) add(*low, *high, true, isConvex);
  }
  // Of several meetings the first counts: edges come before corners, and convex ones first.
  std::sort(_Pairs.begin(), _Pairs.end());
  const auto isSame = [](const Pair& first, const Pair& second) { return first.Low == second.Low && first.High == second.High; };
  _Pairs.erase(std::unique(_Pairs.begin(), _Pairs.end(), isSame), _Pairs.end());
}

ZorWallThicknessVolume::Meeting ZorWallThicknessVolume::GetMeeting(int iFirst, int iSecond) const {
  if (iFirst == iSecond) return Meeting::Beside;
  // With both flags false this sorts before or level with any entry of the same two faces, so the
  // search lands on their entry whatever its flags are.
  const Pair asked{std::min(iFirst, iSecond), std::max(iFirst, iSecond), false, false};
  const auto found = std::lower_bound(_Pairs.begin(), _Pairs.end(), asked);
  if (found == _Pairs.end() || found->Low != asked.Low || found->High != asked.High) return Meeting::None;
  return found->IsBeside ? Meeting::Beside : Meeting::Convex;
}

void ZorWallThicknessVolume::RaiseErrorWithInfo() const {
  static constexpr const char Catalog[] = "ZorTopologicalOperators", FreeEdge[] = "TopOpInWTAVolumeContainsFreeEdge_ERR_8252",
                              NonManifold[] = "TopOpInWTANonManifold_ERR_8251";
  ZorAutoBaseUtilities utilities(Oracle(), Oracle()->RetrieveThreadContext());
  ZorListPtrZorBody freeEdges, nonManifoldEdges;
  for (int number = 0; number < static_cast<int>(_Table.Edges().size()); ++number) {
    std::vector<std::int32_t> faces = FacesOf(number);
    if (faces.empty() || faces.size() == 2) continue;
    ZorEdge* const edge = _Table.Edges()[At(number)];
    ZorQelOutput::GetOut() << "CreateErrorWithInfo: " << (faces.size() < 2 ? "free edge[" : "non-manifold edge[")
                           << edge->GetPersistentTag() << "]\n";
    // A seam's repeated face should go into the body only once.
    faces.erase(std::unique(faces.begin(), faces.end()), faces.end());
    ZorListPtrZorCell around, alone;
    for (const std::int32_t face : faces) around.Append(_Table.Faces()[At(face)]);
    alone.Append(edge);
    // Each edge is shown by a body of its faces and one of the edge itself; where no body can be
    // made, that one is left out.
    for (const ZorListPtrZorCell& cells : {around, alone})
      if (ZorBody* const body = utilities.CreateBodyFromCellPack(cells))
        (faces.size() < 2 ? freeEdges : nonManifoldEdges).Append(body);
  }

  ZorListPtr<ZorQelDiagnosis> diagnoses;
  const auto diagnose = [&](const char* key, const ZorListPtrZorBody& bodies) {
    if (bodies.Size() == 0) return;
    auto* const diagnosis = new ZorQelDiagnosis(key, Catalog);
    diagnosis->SetLocation(bodies, {}, 0);
    diagnoses.Append(diagnosis);
  };
  diagnose(FreeEdge, freeEdges);
  diagnose(NonManifold, nonManifoldEdges);
  // The kind with more bodies names the error, and a tie goes to the free edges.
  auto* const error = new ZorTopOpInError(nonManifoldEdges.Size() > freeEdges.Size() ? NonManifold : FreeEdge, Catalog);
  error->SetDiagnosisList(diagnoses, 0);
  error->Throw();
  // LinkFaces reads the second face right after its call, so this function must not return.
  std::abort();
}
