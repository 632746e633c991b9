/*
 * Finds round faces that meet along edges on a common axis, and looks for an angle at which all
 * their surfaces can begin without cutting a face. AlignSeams turns the surfaces to that angle and
 * moves the curves of the edges with them, while KeepApartWhereSeamsDiffer only tests whether they
 * begin together already. Both share FindGroups, which walks from face to face over the edges not
 * yet kept. Both end with OutlineCheck, which has to see the surfaces in their last position.
 * Edges that must not vanish are collected in the map of kept ones, which only grows.
 */
#include "cut/AlignedSeams.h"

#include <BRepGProp_Face.hxx>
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
#include <utility>
#include <vector>

namespace {

constexpr double FullTurn = 2 * M_PI, AngleTolerance = 1e-6;

// The remainder keeps the sign of the angle, so a negative one needs a turn more: -90 degrees
// become 270.
double WithinTurn(double iAngle) {
  const double rest = std::fmod(iAngle, FullTurn);
  return rest < 0 ? rest + FullTurn : rest;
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
  // Taken from X and Y and not from the axis itself, as the angle grows from X to Y even in a
  // left-handed frame.
  bool RunsAlong(const gp_Ax3& iFrame) const {
    return Axes.XDirection().Crossed(Axes.YDirection()).Dot(iFrame.XDirection().Crossed(iFrame.YDirection())) > 0;
  }
};

// Tori begin on their widest circle, too, which can't be moved.
bool IsOnWidestCircle(const RoundFace& iFace, const TopoDS_Edge& iEdge) {
  double first = 0, last = 0;
  // Of the elementary surfaces only tori close in this direction as well.
  if (!iFace.Round->IsVPeriodic()) return false;
  const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(iEdge, iFace.Own, iFace.Place, first, last);
  return !curve.IsNull() && std::ranges::all_of(std::vector{first, (first + last) / 2, last}, [&](double at) {
    return std::abs(std::remainder(curve->Value(at).Y(), FullTurn)) < AngleTolerance;
  });
}

// A stretch round the axis in radians. It may run on past the full turn, as 350 degrees with a
// length of 20 does.
struct Arc {
  double Start, Length;
};

// Gives nothing for planes, for surfaces that aren't elementary and for faces that hold both sides
// of their own seam.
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
  // The surface is stored without the location of the face. Faces with different locations can
  // only be compared once it is applied.
  round.Axes = round.Round->Position().Transformed(round.Place.Transformation());
  double low = 0, high = 0;
  BRepTools::UVBounds(iFace, round.Low, round.High, low, high);
  return round;
}

// The reversed axis is tried too, since the first test asks for equal directions. Radii and cone
// angles aren't compared, so two cones that meet in a crease count as well.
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
  // Arcs that run past the full turn cover the beginning too. That has to be known before the
  // first gap is measured.
  for (const Arc& arc : iArcs) reached = std::max(reached, arc.Start + arc.Length - FullTurn);
  for (std::size_t k = 0; k < iArcs.size(); k++) {
    reached = std::max(reached, iArcs[k].Start + iArcs[k].Length);
    const double next = k + 1 < iArcs.size() ? iArcs[k + 1].Start : iArcs.front().Start + FullTurn;
    if (next - reached <= widest) continue;
    widest = next - reached;
    middle = (next + reached) / 2;
  }
  if (widest > AngleTolerance) return middle;
  // Without a gap, a place that no arc crosses is one where another arc starts, so the starts are
  // all there is to try. Halves from 0 and from 180 degrees give 0. Arcs from 0 to 200 and from
  // 100 to 370 cross each other's start and give nothing.
  for (const Arc& border : iArcs)
    if (std::ranges::none_of(iArcs, [&](const Arc& arc) {
          // How far the border lies beyond the start of the arc. Within the tolerance of either
          // end, the arc only touches it.
          const double into = WithinTurn(border.Start - arc.Start);
          return into > AngleTolerance && into < arc.Length - AngleTolerance;
        }))
      return border.Start;
  return std::nullopt;
}

// Turns the surface by an angle in its own count and moves the curves back by as much, so that
// each point stays where it is in space.
void BeginAt(const RoundFace& iFace, double iOwnAngle) {
  // Whole turns are added until the middle of the face comes to lie between 0 and a full turn. A
  // face from 0 to 90 degrees that is to begin at 290 gets a shift of -70 and then runs from 70 to
  // 160.
  const double shift = iOwnAngle + FullTurn * std::floor(((iFace.Low + iFace.High) / 2 - iOwnAngle) / FullTurn);
  if (std::abs(shift) < 1e-12) return;
  const gp_Ax3 own = iFace.Round->Position();
  // In the coordinates of the stored surface, as the location stays on the face. X crossed with Y
  // makes a positive turn follow the growing angle.
  const gp_Ax1 axis(own.Location(), own.XDirection().Crossed(own.YDirection()));
  // This is a new surface, so other faces that share the old one keep it.
  const auto turned = Handle(Geom_Surface)::DownCast(iFace.Round->Rotated(axis, iOwnAngle));
  const BRep_Builder builder;
  for (TopExp_Explorer part(iFace.Face, TopAbs_EDGE); part.More(); part.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(part.Current());
    double first = 0, last = 0;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, iFace.Own, iFace.Place, first, last);
    if (curve.IsNull()) continue;
    const auto moved = Handle(Geom2d_Curve)::DownCast(curve->Translated(gp_Vec2d(-shift, 0)));
    builder.UpdateEdge(edge, moved, turned, iFace.Place, BRep_Tool::Tolerance(edge));
    // Moving the curve leaves its parameter alone, so the old range holds for the new one.
    builder.Range(edge, turned, iFace.Place, first, last);
  }
  builder.UpdateFace(iFace.Face, turned, iFace.Place, BRep_Tool::Tolerance(iFace.Face));
}

// Drops the curves on the old surface from edges where no face has that surface any more. A face
// that needed no turn still has it, and so keeps its curves.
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

  // All arcs are measured in the frame of the first face. Where a surface counts the other way,
  // its high end comes first: 20 to 50 degrees become an arc from 310 with a length of 30.
  std::optional<double> FindBorder() const {
    const gp_Ax3& frame = Faces.front().Axes;
    std::vector<Arc> arcs;
    for (const RoundFace& face : Faces)
      arcs.push_back({WithinTurn(face.AngleIn(frame, face.RunsAlong(frame) ? face.Low : face.High)), face.High - face.Low});
    return FindCommonBorder(arcs);
  }
  bool BeginTogether() const {
    return std::ranges::all_of(Faces, [&](const RoundFace& face) {
      // Counts the turns that a face touches. One from 10 to 350 degrees touches one, one from 350
      // to 380 touches two and so crosses the beginning of its surface.
      const double turns[] = {std::floor(face.Low / FullTurn + AngleTolerance), std::ceil(face.High / FullTurn - AngleTolerance)};
      return turns[1] - turns[0] < 1.5 && std::abs(face.AngleIn(Faces.front().Axes, 0)) < AngleTolerance;
    });
  }
};

// Borders on the widest circles of tori stay, and those between spheres on different axes.
std::vector<RoundGroup> FindGroups(const TopoDS_Shape& iShape, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners,
                                   TopTools_IndexedMapOfShape& ioKept) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iShape, TopAbs_FACE, faces);
  // Face k of the map stands at k - 1, and the entry is empty where the face can't be turned.
  std::vector<std::optional<RoundFace>> rounds;
  for (int k = 1; k <= faces.Extent(); k++) rounds.push_back(ReadRoundFace(TopoDS::Face(faces(k))));

  std::vector<RoundGroup> groups;
  std::vector<bool> isSeen(rounds.size(), false);
  for (std::size_t start = 0; start < rounds.size(); start++) {
    if (!rounds[start] || isSeen[start]) continue;
    isSeen[start] = true;
    RoundGroup group{{*rounds[start]}, {}};
    // The group grows while it is walked, hence the index: an iterator wouldn't outlive the new
    // entries.
    for (std::size_t k = 0; k < group.Faces.size(); k++)
      for (TopExp_Explorer edge(group.Faces[k].Face, TopAbs_EDGE); edge.More(); edge.Next()) {
        if (ioKept.Contains(edge.Current())) continue;
        for (const TopoDS_Shape& owner : iOwners.FindFromKey(edge.Current())) {
          const auto other = static_cast<std::size_t>(faces.FindIndex(owner) - 1);
          if (owner.IsSame(group.Faces[k].Face) || !rounds[other]) continue;
          const bool isOnTwoAxes = AreOneSphereOnTwoAxes(*rounds[start], *rounds[other]);
          // Compared with the face the group began with and not with the neighbour, so that small
          // deviations don't add up along a chain.
          if (!isOnTwoAxes && !AreOnOneAxis(*rounds[start], *rounds[other])) continue;
          if (isOnTwoAxes || IsOnWidestCircle(*rounds[other], TopoDS::Edge(edge.Current()))) {
            ioKept.Add(edge.Current());
            break;
          }
          // An edge can come in from both of its faces. That does no harm, as these only go into
          // maps.
          group.Between.push_back(edge.Current());
          if (!isSeen[other]) group.Faces.push_back(*rounds[other]);
          isSeen[other] = true;
        }
      }
    if (group.Faces.size() > 1) groups.push_back(std::move(group));
  }
  return groups;
}

// Neighbours that become one face, on a surface that closes round. The engine follows their outline from edge to edge by places
// on the surface. Where these are apart by more than a tenth of the shortest edge there, it finds no next edge, for ever.
class OutlineCheck {
 public:
  OutlineCheck(const TopoDS_Shape& iShape, const TopTools_IndexedDataMapOfShapeListOfShape& iOwners) : _Owners(iOwners) {
    TopExp::MapShapes(iShape, TopAbs_FACE, _Faces);
    for (int k = 1; k <= _Faces.Extent(); k++) {
      // One entry for each face, in the order of the map. Limits are taken off, so that two
      // cuttings of one surface count as the same.
      Sheet& sheet = _Sheets.emplace_back();
      sheet.Surface = BRep_Tool::Surface(TopoDS::Face(_Faces(k)), sheet.Place);
      if (const auto limited = Handle(Geom_RectangularTrimmedSurface)::DownCast(sheet.Surface))
        sheet.Surface = limited->BasisSurface();
      // The period stays 0 here, and by that FindGroups passes over the face.
      if (!sheet.Surface->IsUPeriodic()) continue;
      sheet.Period = sheet.Surface->UPeriod();
      sheet.Round = ReadRoundFace(TopoDS::Face(_Faces(k)));
    }
  }

  // The edges round faces whose outline gapes stay.
  void Run(TopTools_IndexedMapOfShape& ioKept) const {
    // Each edge that is kept splits or changes a group and may open another outline, so all is
    // looked at again. It ends because edges are only added and their number is finite.
    for (bool isChanged = true; std::exchange(isChanged, false);)
      for (const std::vector<int>& group : FindGroups(ioKept))
        for (const int face : FindGaping(group, ioKept))
          for (TopExp_Explorer edge(_Faces(face), TopAbs_EDGE); edge.More(); edge.Next())
            if (IsWithin(edge.Current(), group) && !ioKept.Contains(edge.Current())) {
              ioKept.Add(edge.Current());
              isChanged = true;
            }
  }

 private:
  struct Sheet {
    Handle(Geom_Surface) Surface;
    TopLoc_Location Place;
    double Period = 0;
    std::optional<RoundFace> Round;
  };
  struct End {
    int Face;
    double Angle;
    bool IsStart;
  };
  const Sheet& SheetOf(int iFace) const { return _Sheets[static_cast<std::size_t>(iFace - 1)]; }

  std::vector<std::vector<int>> FindGroups(const TopTools_IndexedMapOfShape& iKept) const {
    std::vector<std::vector<int>> groups;
    // One longer than the number of faces, since they count from 1.
    std::vector<bool> isSeen(_Sheets.size() + 1, false);
    for (int first = 1; first <= _Faces.Extent(); first++) {
      if (isSeen[static_cast<std::size_t>(first)] || SheetOf(first).Period == 0) continue;
      std::vector<int> group{first};
      isSeen[static_cast<std::size_t>(first)] = true;
      for (std::size_t k = 0; k < group.size(); k++)
        for (TopExp_Explorer edge(_Faces(group[k]), TopAbs_EDGE); edge.More(); edge.Next()) {
          if (iKept.Contains(edge.Current())) continue;
          for (const TopoDS_Shape& owner : _Owners.FindFromKey(edge.Current())) {
            const int other = _Faces.FindIndex(owner);
            if (isSeen[static_cast<std::size_t>(other)] || !IsOneSurface(TopoDS::Edge(edge.Current()), group[k], other)) continue;
            isSeen[static_cast<std::size_t>(other)] = true;
            group.push_back(other);
          }
        }
      if (group.size() > 1) groups.push_back(std::move(group));
    }
    return groups;
  }
  // Faces with the same surface in the same place belong together at once. Others need a common
  // axis and the same normal at the middle of the edge, which tells apart cones of different slope
  // and faces that look opposite ways.
  bool IsOneSurface(const TopoDS_Edge& iEdge, int iFirst, int iSecond) const {
    const Sheet &first = SheetOf(iFirst), &second = SheetOf(iSecond);
    if (first.Surface == second.Surface && first.Place == second.Place) return true;
    return first.Round && second.Round && AreOnOneAxis(*first.Round, *second.Round) &&
           (NormalAt(iEdge, iFirst) - NormalAt(iEdge, iSecond)).Magnitude() < 1e-3;
  }
  gp_Vec NormalAt(const TopoDS_Edge& iEdge, int iFace) const {
    double first = 0, last = 0;
    const TopoDS_Face& face = TopoDS::Face(_Faces(iFace));
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(iEdge, face, first, last);
    if (curve.IsNull()) return {};
    const gp_Pnt2d middle = curve->Value((first + last) / 2);
    gp_Pnt point;
    gp_Vec normal;
    BRepGProp_Face(face).Normal(middle.X(), middle.Y(), point, normal);
    // A null vector can't be normalized, so it is given back as it is.
    return normal.Magnitude() < 1e-12 ? normal : normal.Normalized();
  }
  bool IsWithin(const TopoDS_Shape& iEdge, const std::vector<int>& iGroup) const {
    const TopTools_ListOfShape& owners = _Owners.FindFromKey(iEdge);
    return owners.Extent() == 2 && std::ranges::all_of(owners, [&](const TopoDS_Shape& owner) {
             return std::ranges::find(iGroup, _Faces.FindIndex(owner)) != iGroup.end();
           });
  }

  // Gathers the edges that would bound the joined face and notes at each vertex the angle at which
  // they arrive or leave. A face is named where one of its ends has no partner of the other kind
  // close enough.
  std::vector<int> FindGaping(const std::vector<int>& iGroup, const TopTools_IndexedMapOfShape& iKept) const {
    TopTools_IndexedMapOfShape vertices;
    std::vector<std::vector<End>> ends;
    const Sheet& frame = SheetOf(iGroup.front());
    double shortest = 1e300;
    for (const int face : iGroup)
      for (TopExp_Explorer each(_Faces(face), TopAbs_EDGE); each.More(); each.Next()) {
        if (IsWithin(each.Current(), iGroup) && !iKept.Contains(each.Current())) continue;
        const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
        double first = 0, last = 0;
        const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, TopoDS::Face(_Faces(face)), first, last);
        if (curve.IsNull()) continue;
        const gp_Pnt2d from = curve->Value(first), to = curve->Value(last);
        const bool isRing = TopExp::FirstVertex(edge).IsSame(TopExp::LastVertex(edge)) && !BRep_Tool::Degenerated(edge);
        // An edge that closes in one vertex may have both ends at the same place on the surface,
        // so it is measured to its middle. Degenerated edges also have one vertex, but are
        // measured from end to end.
        shortest = std::min(shortest, from.Distance(isRing ? curve->Value((first + last) / 2) : to));
        for (const bool isStart : {true, false}) {
          const int vertex = vertices.Add(isStart ? TopExp::FirstVertex(edge, true) : TopExp::LastVertex(edge, true));
          ends.resize(std::max(ends.size(), static_cast<std::size_t>(vertex)));
          // The vertices come in the direction of travel, the curve in its own. On a reversed edge
          // the start of travel is therefore the last point of the curve.
          const double own = (isStart == (edge.Orientation() != TopAbs_REVERSED) ? from : to).X();
          const std::optional<RoundFace>& round = SheetOf(face).Round;
          ends[static_cast<std::size_t>(vertex - 1)].push_back(
              {face, round && frame.Round ? round->AngleIn(frame.Round->Axes, own) : own, isStart});
        }
      }
    // Stays a little below the tenth at which the engine loses its way. A shortest edge of 0.5
    // allows 0.045.
    const double tolerance = std::max(0.09 * shortest, 1e-7);
    std::vector<int> gaping;
    for (const std::vector<End>& there : ends)
      for (const End& end : there)
        if (std::ranges::none_of(there, [&](const End& other) {
              // The remainder leaves out whole periods, so 359.9 and 0.1 degrees are 0.2 apart.
              return other.IsStart != end.IsStart && std::abs(std::remainder(other.Angle - end.Angle, frame.Period)) < tolerance;
            }))
          gaping.push_back(end.Face);
    return gaping;
  }

  // Only referred to, so the map has to outlive the check.
  const TopTools_IndexedDataMapOfShapeListOfShape& _Owners;
  TopTools_IndexedMapOfShape _Faces;
  std::vector<Sheet> _Sheets;
};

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
      // Nothing has been turned yet for this group, so its faces stay as they were and only their
      // edges are kept.
      for (const TopoDS_Shape& edge : group.Between) ioKept.Add(edge);
      continue;
    }
    const gp_Ax3& frame = group.Faces.front().Axes;
    for (const RoundFace& face : group.Faces) {
      const double atStart = face.AngleIn(frame, 0);
      // With a border at 100 degrees and a surface that begins at 30, the turn is 70. If it counts
      // the other way, it is -70, which leads to the same place.
      BeginAt(face, face.RunsAlong(frame) ? *border - atStart : atStart - *border);
    }
    // Waits until the whole group is turned, since faces may share a surface, and curves on it are
    // still read while the others turn.
    for (const RoundFace& face : group.Faces) ForgetOldCurves(face, owners);
  }
  // Reads the surfaces afresh, so it has to follow the turning. The owners still hold, because the
  // faces were changed in place.
  OutlineCheck(ioCopy, owners).Run(ioKept);
}

void KeepApartWhereSeamsDiffer(const TopoDS_Shape& iShape, TopTools_MapOfShape& ioKept) {
  // FindGroups and the check work on an indexed map, so the kept shapes are copied over and all go
  // back at the end. Those that were there before are simply met again.
  TopTools_IndexedMapOfShape kept;
  for (TopTools_MapOfShape::Iterator shape(ioKept); shape.More(); shape.Next()) kept.Add(shape.Value());
  const TopTools_IndexedDataMapOfShapeListOfShape owners = FindOwners(iShape);
  for (const RoundGroup& group : FindGroups(iShape, owners, kept))
    if (!group.BeginTogether())
      for (const TopoDS_Shape& edge : group.Between) kept.Add(edge);
  OutlineCheck(iShape, owners).Run(kept);
  for (int k = 1; k <= kept.Extent(); k++) ioKept.Add(kept(k));
}
