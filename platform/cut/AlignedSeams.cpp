#include "cut/AlignedSeams.h"

#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_ElementarySurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

namespace {

constexpr double Turn = 2 * M_PI, AngleTolerance = 1e-6;

double WithinTurn(double iAngle) {
  const double rest = std::fmod(iAngle, Turn);
  return rest < 0 ? rest + Turn : rest;
}

struct RoundFace {
  TopoDS_Face Face;
  TopLoc_Location Place;
  Handle(Geom_Surface) Own;              // as the face has it
  Handle(Geom_ElementarySurface) Round;  // without limits
  gp_Ax3 Axes;                           // in space
  double Low = 0, High = 0;              // round the axis, as the surface counts

  // The angle about another's axis where this surface is at its own one.
  double AngleIn(const gp_Ax3& iFrame, double iOwn) const {
    const gp_Vec at = gp_Vec(Axes.XDirection()) * std::cos(iOwn) + gp_Vec(Axes.YDirection()) * std::sin(iOwn);
    return std::atan2(at.Dot(iFrame.YDirection()), at.Dot(iFrame.XDirection()));
  }
  bool RunsAlong(const gp_Ax3& iFrame) const {
    return Axes.XDirection().Crossed(Axes.YDirection()).Dot(iFrame.XDirection().Crossed(iFrame.YDirection())) > 0;
  }
};

// Tori begin on their widest circle, too, which can't be moved.
bool IsOnWidestCircle(const RoundFace& iFace, const TopoDS_Edge& iEdge) {
  double first = 0, last = 0;
  if (!iFace.Round->IsVPeriodic()) return false;
  const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(iEdge, iFace.Own, iFace.Place, first, last);
  return !curve.IsNull() && std::ranges::all_of(std::vector{first, (first + last) / 2, last}, [&](double at) {
    return std::abs(std::remainder(curve->Value(at).Y(), Turn)) < AngleTolerance;
  });
}

struct Arc {
  double Start, Length;
};

std::optional<RoundFace> ReadRoundFace(const TopoDS_Face& iFace) {
  RoundFace round;
  round.Face = iFace;
  round.Own = BRep_Tool::Surface(iFace, round.Place);
  Handle(Geom_Surface) basis = round.Own;
  if (const auto limited = Handle(Geom_RectangularTrimmedSurface)::DownCast(basis)) basis = limited->BasisSurface();
  round.Round = Handle(Geom_ElementarySurface)::DownCast(basis);
  if (round.Round.IsNull() || round.Round->IsKind(STANDARD_TYPE(Geom_Plane))) return std::nullopt;
  for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
    if (BRep_Tool::IsClosed(TopoDS::Edge(edge.Current()), iFace)) return std::nullopt;  // it begins where it is cut
  round.Axes = round.Round->Position().Transformed(round.Place.Transformation());
  double low = 0, high = 0;
  BRepTools::UVBounds(iFace, round.Low, round.High, low, high);
  return round;
}

bool AreOnOneAxis(const RoundFace& iOne, const RoundFace& iOther) {
  const gp_Ax1 axis = iOne.Axes.Axis(), other = iOther.Axes.Axis();
  return iOne.Round->DynamicType() == iOther.Round->DynamicType() &&
         (axis.IsCoaxial(other, AngleTolerance, 1e-5) || axis.IsCoaxial(other.Reversed(), AngleTolerance, 1e-5));
}

// Spheres round one centre are one surface whatever their axes, but only seams on one axis can be brought together.
bool AreOneSphereOnTwoAxes(const RoundFace& iOne, const RoundFace& iOther) {
  return iOne.Round->IsKind(STANDARD_TYPE(Geom_SphericalSurface)) && iOther.Round->IsKind(STANDARD_TYPE(Geom_SphericalSurface)) &&
         iOne.Axes.Location().IsEqual(iOther.Axes.Location(), 1e-5) && !AreOnOneAxis(iOne, iOther);
}

// In the widest gap, or else where all that come there end.
std::optional<double> FindCommonBorder(std::vector<Arc> iArcs) {
  std::ranges::sort(iArcs, {}, &Arc::Start);
  double reached = 0, widest = AngleTolerance, middle = 0;
  for (const Arc& arc : iArcs) reached = std::max(reached, arc.Start + arc.Length - Turn);
  for (std::size_t k = 0; k < iArcs.size(); k++) {
    reached = std::max(reached, iArcs[k].Start + iArcs[k].Length);
    const double next = k + 1 < iArcs.size() ? iArcs[k + 1].Start : iArcs.front().Start + Turn;
    if (next - reached <= widest) continue;
    widest = next - reached;
    middle = (next + reached) / 2;
  }
  if (widest > AngleTolerance) return middle;
  for (const Arc& border : iArcs)
    if (std::ranges::none_of(iArcs, [&](const Arc& arc) {
          const double into = WithinTurn(border.Start - arc.Start);
          return into > AngleTolerance && into < arc.Length - AngleTolerance;
        }))
      return border.Start;
  return std::nullopt;
}

void BeginAt(const RoundFace& iFace, double iOwnAngle) {
  const double shift = iOwnAngle + Turn * std::floor(((iFace.Low + iFace.High) / 2 - iOwnAngle) / Turn);
  if (std::abs(shift) < 1e-12) return;
  const gp_Ax3 own = iFace.Round->Position();
  const gp_Ax1 axis(own.Location(), own.XDirection().Crossed(own.YDirection()));
  const auto turned = Handle(Geom_Surface)::DownCast(iFace.Round->Rotated(axis, iOwnAngle));
  const BRep_Builder builder;
  for (TopExp_Explorer part(iFace.Face, TopAbs_EDGE); part.More(); part.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(part.Current());
    double first = 0, last = 0;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, iFace.Own, iFace.Place, first, last);
    if (curve.IsNull()) continue;
    const auto moved = Handle(Geom2d_Curve)::DownCast(curve->Translated(gp_Vec2d(-shift, 0)));
    builder.UpdateEdge(edge, moved, turned, iFace.Place, BRep_Tool::Tolerance(edge));
    builder.Range(edge, turned, iFace.Place, first, last);
  }
  builder.UpdateFace(iFace.Face, turned, iFace.Place, BRep_Tool::Tolerance(iFace.Face));
}

void ForgetOldCurves(const RoundFace& iFace, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners) {
  const auto isOn = [&](const TopoDS_Shape& face) {
    TopLoc_Location place;
    return BRep_Tool::Surface(TopoDS::Face(face), place) == iFace.Own && place == iFace.Place;
  };
  for (TopExp_Explorer part(iFace.Face, TopAbs_EDGE); part.More(); part.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(part.Current());
    if (std::ranges::none_of(iOwners.FindFromKey(part.Current()), isOn))
      BRep_Builder().UpdateEdge(edge, Handle(Geom2d_Curve)(), iFace.Own, iFace.Place, BRep_Tool::Tolerance(edge));
  }
}

// Faces that go on in each other about one axis, and the edges between them.
struct RoundGroup {
  std::vector<RoundFace> Faces;
  std::vector<TopoDS_Shape> Between;

  std::optional<double> FindBorder() const {
    const gp_Ax3& frame = Faces.front().Axes;
    std::vector<Arc> arcs;
    for (const RoundFace& face : Faces)
      arcs.push_back({WithinTurn(face.AngleIn(frame, face.RunsAlong(frame) ? face.Low : face.High)), face.High - face.Low});
    return FindCommonBorder(arcs);
  }
  bool BeginTogether() const {
    return std::ranges::all_of(Faces, [&](const RoundFace& face) {
      const double turns[] = {std::floor(face.Low / Turn + AngleTolerance), std::ceil(face.High / Turn - AngleTolerance)};
      return turns[1] - turns[0] < 1.5 && std::abs(face.AngleIn(Faces.front().Axes, 0)) < AngleTolerance;
    });
  }
};

// Borders on the widest circles of tori stay, and those between spheres on different axes.
std::vector<RoundGroup> FindGroups(const TopoDS_Shape& iShape, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners,
                                   TopTools_IndexedMapOfShape& ioKept) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iShape, TopAbs_FACE, faces);
  std::vector<std::optional<RoundFace>> rounds;
  for (int k = 1; k <= faces.Extent(); k++) rounds.push_back(ReadRoundFace(TopoDS::Face(faces(k))));

  std::vector<RoundGroup> groups;
  std::vector<bool> isSeen(rounds.size(), false);
  for (std::size_t start = 0; start < rounds.size(); start++) {
    if (!rounds[start] || isSeen[start]) continue;
    isSeen[start] = true;
    RoundGroup group{{*rounds[start]}, {}};
    for (std::size_t k = 0; k < group.Faces.size(); k++)
      for (TopExp_Explorer edge(group.Faces[k].Face, TopAbs_EDGE); edge.More(); edge.Next()) {
        if (ioKept.Contains(edge.Current())) continue;
        for (const TopoDS_Shape& owner : iOwners.FindFromKey(edge.Current())) {
          const auto other = static_cast<std::size_t>(faces.FindIndex(owner) - 1);
          if (owner.IsSame(group.Faces[k].Face) || !rounds[other]) continue;
          const bool isOnTwoAxes = AreOneSphereOnTwoAxes(*rounds[start], *rounds[other]);
          if (!isOnTwoAxes && !AreOnOneAxis(*rounds[start], *rounds[other])) continue;
          if (isOnTwoAxes || IsOnWidestCircle(*rounds[other], TopoDS::Edge(edge.Current()))) {
            ioKept.Add(edge.Current());
            break;
          }
          group.Between.push_back(edge.Current());
          if (!isSeen[other]) group.Faces.push_back(*rounds[other]);
          isSeen[other] = true;
        }
      }
    if (group.Faces.size() > 1) groups.push_back(std::move(group));
  }
  return groups;
}

TopTools_IndexedDataMapOfShapeListOfShape FindOwners(const TopoDS_Shape& iShape) {
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, owners);
  return owners;
}

}  // namespace

void AlignSeams(const TopoDS_Shape& ioCopy, TopTools_IndexedMapOfShape& ioKept) {
  const TopTools_IndexedDataMapOfShapeListOfShape owners = FindOwners(ioCopy);
  for (const RoundGroup& group : FindGroups(ioCopy, owners, ioKept)) {
    const std::optional<double> border = group.FindBorder();
    if (!border) {
      for (const TopoDS_Shape& edge : group.Between) ioKept.Add(edge);
      continue;
    }
    const gp_Ax3& frame = group.Faces.front().Axes;
    for (const RoundFace& face : group.Faces) {
      const double atStart = face.AngleIn(frame, 0);
      BeginAt(face, face.RunsAlong(frame) ? *border - atStart : atStart - *border);
    }
    for (const RoundFace& face : group.Faces) ForgetOldCurves(face, owners);
  }
}

void KeepApartWhereSeamsDiffer(const TopoDS_Shape& iShape, TopTools_MapOfShape& ioKept) {
  TopTools_IndexedMapOfShape kept;
  for (TopTools_MapOfShape::Iterator shape(ioKept); shape.More(); shape.Next()) kept.Add(shape.Value());
  for (const RoundGroup& group : FindGroups(iShape, FindOwners(iShape), kept))
    if (!group.BeginTogether())
      for (const TopoDS_Shape& edge : group.Between) ioKept.Add(edge);
  for (int k = 1; k <= kept.Extent(); k++) ioKept.Add(kept(k));
}
