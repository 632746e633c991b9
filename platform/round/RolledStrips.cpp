/*
 * Keeps strips that were rolled along a way, so that the same way needn't be rolled again while
 * the solid changes elsewhere. Faces are numbered by a net that goes with one solid, so Keep turns
 * these numbers into places in a list of face shapes, and Find turns them back into numbers of the
 * net at hand. Follow belongs between a change of the solid and the next Find: it swaps the faces
 * for their images and drops strips near the changed places.
 */
#include "round/RolledStrips.h"

#include <algorithm>

namespace {

// Edges must come in the same order, but their orientation doesn't count; the radius must match
// exactly.
bool IsOneWay(const RolledStrips::Way& iOne, const RolledStrips::Way& iOther) {
  return iOne.Options == iOther.Options && iOne.Radius == iOther.Radius &&
         std::ranges::equal(iOne.Edges, iOther.Edges,
                            [](const TopoDS_Shape& iEdge, const TopoDS_Shape& iMate) { return iEdge.IsSame(iMate); });
}

template <class Visit>
void VisitFacesOf(BallStrip& ioStrip, const Visit& iVisit) {
  for (BallPatch& patch : ioStrip.Patches)
    for (BallStation& station : patch.Stations)
      for (BallContact& contact : station.On)
        if (contact.Face >= 0) iVisit(contact.Face);
  for (BallStrip::Opening& opening : ioStrip.Openings) {
    iVisit(opening.Face);
    if (opening.Beyond >= 0) iVisit(opening.Beyond);
  }
}

// Boxes round the balls along it, and all that may touch these.
std::vector<Bnd_Box> FindReachOf(const BallStrip& iStrip, double iRadius) {
  constexpr int places = 4;  // between two stations, which lie far apart on a regular way
  std::vector<Bnd_Box> reach;
  for (const BallPatch& patch : iStrip.Patches)
    for (std::size_t i = 0; i + 1 < patch.Stations.size(); ++i) {
      Bnd_Box& box = reach.emplace_back();
      for (int k = 0; k <= places; ++k)
        box.Add(gp_Pnt(
            CentreBetween(patch.Stations[i], patch.Stations[i + 1], patch.Length[i + 1] - patch.Length[i], double(k) / places)
                .XYZ()));
    }
  // One radius reaches from the centres to the ball's surface, the other takes in what lies beside
  // it.
  for (Bnd_Box& box : reach) box.Enlarge(2 * iRadius);
  for (const BallStrip::Opening& opening : iStrip.Openings) reach.push_back(opening.Place);
  return reach;
}

}  // namespace

std::optional<RolledStrips::Strip> RolledStrips::Find(const FaceNet& iNet, const Way& iWay) const {
  const auto known = std::ranges::find_if(_Strips, [&](const Known& iKnown) { return IsOneWay(iKnown.Of, iWay); });
  if (known == _Strips.end()) return {};
  std::vector<int> faces;
  for (const TopoDS_Shape& face : known->Faces) faces.push_back(iNet.FindFace(face));
  // A single face that the net doesn't hold makes the whole strip useless.
  if (std::ranges::find(faces, -1) != faces.end()) return {};
  Strip strip = known->Kept;
  VisitFacesOf(strip.Rolled, [&](int& ioFace) { ioFace = faces[ioFace]; });
  return strip;
}

void RolledStrips::Keep(const FaceNet& iNet, const Way& iWay, Strip iStrip) {
  std::erase_if(_Strips, [&](const Known& iKnown) { return IsOneWay(iKnown.Of, iWay); });
  Known& known = _Strips.emplace_back(Known{iWay, std::move(iStrip), {}, {}});
  BallStrip& strip = known.Kept.Rolled;
  known.Reach = FindReachOf(strip, iWay.Radius);
  std::vector<int> faces;
  // Net faces 17, 4, 17 become 0, 1, 0, and the list then holds the shapes of 17 and 4 in this
  // order.
  VisitFacesOf(strip, [&](int& ioFace) {
    auto place = std::ranges::find(faces, ioFace);
    if (place == faces.end()) place = faces.insert(faces.end(), ioFace);
    ioFace = int(place - faces.begin());
  });
  for (const int face : faces) known.Faces.push_back(iNet.GetFace(face).Face);
  strip.EndBorder[0] = strip.EndBorder[1] = -1;
}

void RolledStrips::Follow(const std::vector<Bnd_Box>& iPlaces, const TopTools_DataMapOfShapeListOfShape& iImages) {
  std::erase_if(_Strips, [&](Known& ioKnown) {
    for (TopoDS_Shape& face : ioKnown.Faces)
      if (const TopTools_ListOfShape* const images = iImages.Seek(face)) {
        // A face that was split or removed has no single successor for the strip to lie on.
        if (images->Size() != 1) return true;
        face = images->First();
      }
    return std::ranges::any_of(ioKnown.Reach, [&](const Bnd_Box& iReach) {
      return std::ranges::any_of(iPlaces, [&](const Bnd_Box& iPlace) { return !iReach.IsOut(iPlace); });
    });
  });
}
