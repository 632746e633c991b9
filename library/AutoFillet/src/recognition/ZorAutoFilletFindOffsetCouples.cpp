/*
 * Finds planes or coaxial cylinders of one shell that lie twice a given radius apart with opposed
 * normals. Run goes through the shells of the body; for each, GroupByOffset sorts the faces into
 * classes of parallel surfaces and, inside a class, into groups of equal offset. Run then compares
 * the groups of a class two by two. The matches leave through SetFaces as a face list and a
 * parallel list of numbers, n for one side of a couple and -n for the other.
 */
#include "AutoFillet/ZorAutoFilletFindOffsetCouples.h"

#include <cmath>

#include "stream/ZorQelVersionLevel.h"

using FindOffsetCouples = ZorAutoFilletFindOffsetCouples;

const char* FindOffsetCouples::GetClassNameW() const { return "ZorAutoFilletFindOffsetCouples"; }

// A plane or cylinder in its shell.
struct FindOffsetCouples::Place {
  // Orientation is the product of two signs, face against surface and face against shell. Origin
  // and Direction are filled for planes and cylinders alone, the two kinds that GroupByOffset
  // passes in.
  Place(ZorFace* iFace, const ZorShell& iShell) : Face(iFace) {
    short onSurface = 1;
    Surface = iFace->GetSurface(&onSurface);
    Orientation = onSurface * iShell.GetOrientation(iFace);
    if (const ZorQuadric* const cylinder = AsCylinder()) {
      const ZorMathAxis axis = cylinder->GetAxis();
      Origin = axis.Origin;
      Direction = axis.Third;
      IsAway = IsNormalAwayFromAxis(cylinder);
    } else if (IsPlane()) {
      const ZorMathPlane plane = static_cast<const ZorPlane*>(Surface)->GetMathPlane();
      Origin = plane.GetOrigin();
      Direction = plane.GetNormal();
    }
  }
  bool IsPlane() const { return Surface->IsATypeOf(ZorType::Plane) != 0; }
  const ZorQuadric* AsCylinder() const {
    return Surface->IsATypeOf(ZorType::Cylinder) ? static_cast<const ZorQuadric*>(Surface) : nullptr;
  }
  // Parallel planes, or cylinders on one axis.
  bool IsOffsetOf(const Place& iOther) const {
    if (IsPlane() != iOther.IsPlane() || !Direction.IsParallel(iOther.Direction)) return false;
    return IsPlane() || (iOther.Origin - Origin).IsParallel(Direction);
  }
  // How far the other one lies along the shell's normal here.
  double GetOffsetOf(const Place& iOther) const {
    if (IsPlane()) return Orientation * ((iOther.Origin - Origin) * Direction);
    // The difference of the radii counts outwards from the axis and is turned to the shell's
    // normal. From radius 5 to radius 8 it is 3 when that normal points away from the axis and -3
    // when it points towards it.
    return Orientation * (IsAway ? 1 : -1) * (iOther.AsCylinder()->GetRadius() - AsCylinder()->GetRadius());
  }
  // 1 when the shell's normals point the same way.
  int GetSignOf(const Place& iOther) const {
    // The direction of an axis says nothing about the normals of its cylinder, so cylinders
    // compare IsAway instead.
    const bool isAlike = IsPlane() ? Direction * iOther.Direction > 0 : IsAway == iOther.IsAway;
    return Orientation * iOther.Orientation * (isAlike ? 1 : -1);
  }

  ZorFace* Face;
  ZorSurface* Surface;
  int Orientation;  // of the shell's normal against that of the surface
  ZorMathPoint Origin;
  ZorMathVector Direction;
  bool IsAway = false;
};

// Faces on one surface, seen from the first face of their class.
struct FindOffsetCouples::Group {
  // Index in places of the face that opened the class. Offset and Sign are measured from that
  // face.
  std::size_t Class;
  double Offset;
  int Sign;
  ZorListPtrZorFace Faces;
};

bool FindOffsetCouples::IsNormalAwayFromAxis(const ZorQuadric* iCylinder) {
  if (!iCylinder) {
    ZorQelnull();
    return false;
  }
  const ZorMathAxis axis = iCylinder->GetAxis();
  const ZorMathDirection along = axis.Third;
  ZorSurEvalLocal middle;
  iCylinder->Eval(iCylinder->GetLimits().GetParam(0.5, 0.5), ZorSurEvalCommand::Point + ZorSurEvalCommand::Normal, middle);
  const ZorMathVector fromOrigin = middle.Point - axis.Origin;
  // Taking off the part along the axis leaves the radial vector, so the sign of the product tells
  // whether the normal leaves the axis.
  return middle.Normal * (fromOrigin - (fromOrigin * along) * along) > 0;
}

std::vector<FindOffsetCouples::Group> FindOffsetCouples::GroupByOffset(const ZorShell& iShell, double iTolerance) const {
  std::vector<Place> places, cylinders;
  const bool withPlanes = !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoFillet_TwiceRadiusThinWall);
  for (ZorFace* const face : iShell.GetCells<ZorFace>()) {
    const ZorSurface* const surface = face->GetSurface();
    if (withPlanes && surface->IsATypeOf(ZorType::Plane)) places.emplace_back(face, iShell);
    if (surface->IsATypeOf(ZorType::Cylinder)) cylinders.emplace_back(face, iShell);
  }
  places.insert(places.end(), cylinders.begin(), cylinders.end());

  std::vector<Group> groups;
  std::vector<bool> isClassed(places.size());
  for (std::size_t first = 0; first < places.size(); ++first) {
    if (isClassed[first]) continue;
    // The search for an equal offset starts here, since offsets of different classes can't be
    // compared. It also keeps the groups of a class next to each other, which the inner loop of
    // Run relies on.
    const std::size_t begin = groups.size();
    for (std::size_t i = first; i < places.size(); ++i) {
      if (isClassed[i] || !(i == first || places[i].IsOffsetOf(places[first]))) continue;
      isClassed[i] = true;
      const double offset = places[first].GetOffsetOf(places[i]);
      auto group = std::find_if(groups.begin() + static_cast<std::ptrdiff_t>(begin), groups.end(),
                                [&](const Group& known) { return std::abs(known.Offset - offset) <= iTolerance; });
      if (group == groups.end()) group = groups.insert(group, {first, offset, places[first].GetSignOf(places[i]), {}});
      group->Faces.Append(places[i].Face);
    }
  }
  return groups;
}

bool FindOffsetCouples::Run() {
  if (!_Body) {
    ZorQelnull();
    return false;
  }
  const double tolerance = ZorGetTolerance(Oracle()->RetrieveThreadContext()->GetFactory()).Length();
  ZorListPtrZorFace faces;
  ZorRawCollint numbers;
  const auto list = [&](const Group& group, int number) {
    faces.Append(group.Faces);
    for (int i = 0; i < group.Faces.Size(); ++i) numbers.Append(number);
  };
  for (ZorDomain* const domain : _Body->GetDomains(2, 2)) {
    const std::vector<Group> groups = GroupByOffset(*static_cast<ZorShell*>(domain), tolerance);
    int pairs = 0;
    for (std::size_t i = 0; i < groups.size(); ++i)
      for (std::size_t j = i + 1; j < groups.size() && groups[j].Class == groups[i].Class; ++j) {
        const Group &first = groups[i], &second = groups[j];
        // With equal signs both normals point the same way, so the two can't face each other
        // across matter or a gap.
        if (first.Sign == second.Sign) continue;
        // Matter lies where the normals point to.
        const bool hasMatterBetween = (second.Offset - first.Offset > 0) == (first.Sign > 0);
        // With first at offset 0 and sign 1, a second group at 4 has matter between and needs a
        // convex radius of 2; at -4 there is a gap and the concave radius has to be 2.
        const double radius = hasMatterBetween ? _ConvexRadius : _ConcaveRadius;
        if (std::abs(2 * radius - std::abs(first.Offset - second.Offset)) > tolerance) continue;
        list(first, ++pairs);
        list(second, -pairs);
      }
  }
  SetFaces(faces, numbers);
  return true;
}
