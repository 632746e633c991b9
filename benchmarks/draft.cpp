// Bosses, pockets, outsides and through holes of parts drafted by 1 and 5 degrees, wall by wall and whole, beside the engine's
// own draft: how many are right, and the time that each takes. The pulling direction is the normal of the largest planes.
//
//   benchmark-draft PART.stp...
#include <sys/wait.h>
#include <unistd.h>

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepGProp.hxx>
#include <BRepOffsetAPI_DraftAngle.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Tool.hxx>
#include <ElSLib.hxx>
#include <GProp_GProps.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <cstring>
#include <functional>
#include <map>
#include <string>

#include "Support.h"
#include "engine/ZorEngineBridge.h"
#include "lean/Isocline.h"
#include "lean/SolidDrafter.h"

namespace {

// Compares DraftSolid with the engine's draft on features found in the given parts. For each solid
// main takes the axis with the most plane area, both ways, and two angles. MeasureSolid cuts the
// faces by slope, lets FeatureFinder gather neighbouring walls into rings, and turns each ring and
// its smooth groups into requests. Try runs a request in a child process, judges the result with
// IsRight and adds to the scores. These are kept apart for rings on a ground and open ones,
// printed per part and summed for the end.
constexpr int MostFeatures = 12;  // of one kind on each side of a solid

struct Slopes {
  // Starts as an empty range, with Low above High. A face without a single usable normal keeps it,
  // and then neither passes as a wall nor as rightly drafted.
  double Low = 1, High = -1;
  void Take(double iSlope) {
    Low = std::min(Low, iSlope);
    High = std::max(High, iSlope);
  }
};

// Gives the unit normal on the face's outer side, or false where the surface has none, as at the
// apex of a cone. The area is compared with the lengths of both derivatives, so that the scale of
// the parameters doesn't matter, and the negated comparison refuses NaN too.
bool NormalAt(const BRepAdaptor_Surface& iFace, const gp_Pnt2d& iParams, gp_Vec& oNormal) {
  gp_Pnt point;
  gp_Vec u, v;
  iFace.D1(iParams.X(), iParams.Y(), point, u, v);
  oNormal = u ^ v;
  const double area = oNormal.Magnitude();
  if (!(area > 1e-9 * (u.Magnitude() * v.Magnitude() + 1e-30)) || area < 1e-14) return false;
  oNormal /= iFace.Face().Orientation() == TopAbs_REVERSED ? -area : area;
  return true;
}

// Sines of the normal's rise over the plane across the pull, inside the face or on the whole grid of its parameters.
Slopes SlopesOf(const TopoDS_Face& iFace, const gp_Vec& iPull, bool iIsInside) {
  // Nine by nine points within the parameter range. IsRight asks for all of them, even outside the
  // trimmed face, while the search for walls takes the inner ones.
  constexpr int steps = 10;
  Slopes slopes;
  const BRepAdaptor_Surface face(iFace, true);
  BRepTopAdaptor_FClass2d classifier(iFace, 1e-7);
  gp_Vec normal;
  const double u0 = face.FirstUParameter(), u1 = face.LastUParameter(), v0 = face.FirstVParameter(), v1 = face.LastVParameter();
  for (int i = 1; i < steps; ++i)
    for (int j = 1; j < steps; ++j) {
      const gp_Pnt2d params(u0 + (u1 - u0) * i / steps, v0 + (v1 - v0) * j / steps);
      if (iIsInside && classifier.Perform(params) != TopAbs_IN) continue;
      if (NormalAt(face, params, normal)) slopes.Take(normal * iPull);
    }
  for (TopExp_Explorer each(iFace, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge edge = TopoDS::Edge(each.Current());
    double first, last;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, iFace, first, last);
    if (curve.IsNull() || BRep_Tool::Degenerated(edge)) continue;
    // Places on the edges count in both modes. They catch slopes near the border that the grid
    // misses, and are all there is for a face too narrow to hold a grid point.
    for (const double ratio : {0.25, 0.5, 0.75})
      if (NormalAt(face, curve->Value(first + ratio * (last - first)), normal)) slopes.Take(normal * iPull);
  }
  return slopes;
}

// The middle of an edge as one of its faces sees it. Inward is a unit vector in the face, across
// the edge and towards the face's inside.
struct Border {
  gp_Pnt Point;
  gp_Vec Normal, Inward;
};
bool MiddleOf(const TopoDS_Shape& iEdge, const TopoDS_Shape& iFace, Border& oBorder) {
  for (TopExp_Explorer each(iFace, TopAbs_EDGE); each.More(); each.Next()) {
    // The edge is looked up in the face because its orientation there decides the direction of the
    // tangent. The copy in the caller's hand may be turned the other way.
    if (!each.Current().IsSame(iEdge)) continue;
    const TopoDS_Edge edge = TopoDS::Edge(each.Current());
    const TopoDS_Face face = TopoDS::Face(iFace);
    double first, last;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, face, first, last);
    if (curve.IsNull() || BRep_Tool::Degenerated(edge)) return false;
    gp_Vec tangent;
    BRepAdaptor_Curve(edge).D1((first + last) / 2, oBorder.Point, tangent);
    if (edge.Orientation() == TopAbs_REVERSED) tangent.Reverse();
    if (tangent.Magnitude() < 1e-12 ||
        !NormalAt(BRepAdaptor_Surface(face, false), curve->Value((first + last) / 2), oBorder.Normal))
      return false;
    // With the normal along z and the edge running along x, this gives y, the side where the face
    // lies. On a reversed face normal and tangent both flip, and the product stays the same.
    oBorder.Inward = oBorder.Normal ^ tangent.Normalized();
    return true;
  }
  return false;
}

struct Feature {
  // Numbers in the map of faces, which start at 1.
  std::vector<int> Faces;
  std::vector<std::vector<int>> Smooth;       // walls that go on smoothly into each other
  enum { Other, OnGround, Open } Is = Other;  // a ring of walls from a rim down to a ground, or to a level border without one
  // Set from borders with a downward face, so it has a meaning for Open alone; OnGround leaves it
  // at 1e300.
  double Foot = 0;
};

class FeatureFinder {
 public:
  // The faces must come from the same solid, since neighbours are looked up among them. The map is
  // kept by reference and has to outlive the finder.
  FeatureFinder(const TopTools_IndexedMapOfShape& iFaces, const TopoDS_Shape& iSolid, const gp_Vec& iPull, double iAngle)
      : _Faces(iFaces), _Pull(iPull), _Sine(std::sin(iAngle)), _IsWall(iFaces.Extent() + 1) {
    TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, _Owners);
    for (int face = 1; face <= iFaces.Extent(); ++face) {
      const Slopes slopes = SlopesOf(TopoDS::Face(iFaces(face)), iPull, true);
      // A wall isn't undercut, nowhere leans more than the angle, and somewhere leans less. At 5
      // degrees the sine is 0.0872: a face with slopes from 0 to 0.05 is a wall, one that leans by
      // 5 degrees throughout is not.
      _IsWall[face] = slopes.Low > -1e-5 && slopes.High < _Sine + 1e-6 && slopes.Low < _Sine - 1e-4;
    }
  }

  std::vector<Feature> Run() const {
    std::vector<Feature> features;
    std::vector<char> isDone(_IsWall.size());
    for (int face = 1; face <= _Faces.Extent(); ++face) {
      if (!_IsWall[face] || isDone[face]) continue;
      Feature feature;
      // Marks all walls that hang together, so the loop starts one feature for each connected
      // group. The second pass below splits that group with marks of its own.
      feature.Faces = Gather(face, isDone, false);
      Classify(feature);
      std::vector<char> isGrouped(_IsWall.size());
      for (const int wall : feature.Faces)
        if (!isGrouped[wall]) feature.Smooth.push_back(Gather(wall, isGrouped, true));
      features.push_back(feature);
    }
    return features;
  }

 private:
  // Calls the visitor once per shared edge, so a neighbour with two common edges comes twice.
  // Edges without a usable middle are passed over, and the neighbour's border is null when it has
  // no normal there.
  template <class Visit>
  void VisitNeighbours(int iFace, const Visit& iVisit) const {
    for (TopExp_Explorer edge(_Faces(iFace), TopAbs_EDGE); edge.More(); edge.Next()) {
      Border own, other;
      if (!MiddleOf(edge.Current(), _Faces(iFace), own)) continue;
      for (const TopoDS_Shape& face : _Owners.FindFromKey(edge.Current()))
        if (const int next = _Faces.FindIndex(face); next != iFace)
          iVisit(next, own, MiddleOf(edge.Current(), _Faces(next), other) ? &other : nullptr);
    }
  }
  std::vector<int> Gather(int iFirst, std::vector<char>& ioIsDone, bool iIsSmooth) const {
    std::vector<int> walls{iFirst};
    ioIsDone[iFirst] = 1;
    // The list grows while it is walked, hence the index instead of an iterator. A wall is marked
    // when it is added, not when its turn comes, or it could be added over a second edge.
    for (std::size_t k = 0; k < walls.size(); ++k)
      VisitNeighbours(walls[k], [&](int iNext, const Border& iOwn, const Border* iOther) {
        if (!_IsWall[iNext] || ioIsDone[iNext]) return;
        // Normals whose cross product reaches 0.01, about 0.6 degrees apart, meet in a sharp edge.
        // Without the neighbour's normal the edge counts as sharp as well.
        if (iIsSmooth && (!iOther || (iOwn.Normal ^ iOther->Normal).Magnitude() >= 0.01)) return;
        ioIsDone[iNext] = 1;
        walls.push_back(iNext);
      });
    return walls;
  }
  // Sorts the borders to faces that aren't walls by where the wall lies from them. On a boss the
  // top edge has the wall below it, way = -1, and counts as up; the foot edge has way = 1 and
  // ground that faces up, and counts as down. In a through hole the lower edge meets a face that
  // looks against the pull and counts as under.
  void Classify(Feature& ioFeature) const {
    int up = 0, down = 0, under = 0, bad = 0;
    double low = 1e300, high = -1e300;
    for (const int wall : ioFeature.Faces)
      VisitNeighbours(wall, [&](int iNext, const Border& iOwn, const Border* iOther) {
        if (_IsWall[iNext]) return;
        const double way = iOwn.Inward * _Pull, level = gp_Vec(iOwn.Point.XYZ()) * _Pull;
        if (iOther && way > 0.99 && iOther->Normal * _Pull < -0.99) {
          ++under;
          low = std::min(low, level);
          high = std::max(high, level);
        } else if (!iOther || iOther->Normal * _Pull < _Sine - 1e-4 || std::abs(way) < 0.02) {
          ++bad;
        } else {
          ++(way < 0 ? up : down);
        }
      });
    if (up && down && !under && !bad) ioFeature.Is = Feature::OnGround;
    // The lower borders must lie in one plane across the pull, because a single flat parting is
    // later laid through Foot.
    if (up && under && !down && !bad && high - low < 1e-6) ioFeature.Is = Feature::Open;
    ioFeature.Foot = low;
  }

  const TopTools_IndexedMapOfShape& _Faces;
  TopTools_IndexedDataMapOfShapeListOfShape _Owners;
  gp_Vec _Pull;
  double _Sine;
  std::vector<char> _IsWall;
};

// Opposite normals count as one way, so the top and bottom of a plate add up: at 100 x 100 x 10 mm
// they have 20000 mm² against 2000 for each pair of sides. The sign is that of the first plane
// met, which does no harm as main pulls both ways. Without planes it is z.
gp_Dir MainAxisOf(const TopoDS_Shape& iSolid) {
  std::vector<std::pair<gp_Dir, double>> ways;
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next()) {
    const BRepAdaptor_Surface surface(TopoDS::Face(face.Current()), false);
    if (surface.GetType() != GeomAbs_Plane) continue;
    GProp_GProps properties;
    BRepGProp::SurfaceProperties(face.Current(), properties);
    const gp_Dir normal = surface.Plane().Axis().Direction();
    const auto known = std::ranges::find_if(ways, [&](const auto& iWay) { return iWay.first.IsParallel(normal, 1e-6); });
    (known == ways.end() ? ways.emplace_back(normal, 0) : *known).second += properties.Mass();
  }
  const auto largest = std::ranges::max_element(ways, {}, [](const auto& iWay) { return iWay.second; });
  return largest == ways.end() ? gp_Dir(0, 0, 1) : largest->first;
}

// At the foot of the walls, as large as the strips may need.
TopoDS_Shape PartingAt(const std::vector<TopoDS_Face>& iWalls, const gp_Dir& iPull, double iLevel, double iAngle) {
  // Each edge is sampled at nine points to find the walls' extent in the plane and their height
  // over it. For walls of 100 by 50 mm, 20 mm high, at 5 degrees the face reaches 6 * 20 * 0.0875
  // + 15, about 25.5 mm, farther on each side.
  constexpr int steps = 8;
  const gp_Pln plane(gp_Pnt(iPull.XYZ() * iLevel), iPull);
  double low[2] = {1e300, 1e300}, high[2] = {-1e300, -1e300}, height = 0;
  for (const TopoDS_Face& wall : iWalls)
    for (TopExp_Explorer edge(wall, TopAbs_EDGE); edge.More(); edge.Next()) {
      const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
      for (int k = 0; k <= steps; ++k) {
        const gp_Pnt point = curve.Value(curve.FirstParameter() + (curve.LastParameter() - curve.FirstParameter()) * k / steps);
        double params[2];
        ElSLib::Parameters(plane, point, params[0], params[1]);
        for (const int i : {0, 1}) {
          low[i] = std::min(low[i], params[i]);
          high[i] = std::max(high[i], params[i]);
        }
        height = std::max(height, plane.Distance(point));
      }
    }
  const double more = 6 * height * std::tan(iAngle) + 0.1 * (high[0] - low[0] + high[1] - low[1]);
  return BRepBuilderAPI_MakeFace(plane, low[0] - more, high[0] + more, low[1] - more, high[1] + more).Face();
}

DraftedSolid DraftByEngine(const TopoDS_Shape& iSolid, const DraftRequest& iRequest) {
  DraftedSolid drafted;
  const gp_Vec pull(iRequest.Pull);
  double level = iRequest.IsAdding ? -1e300 : 1e300;  // of the neutral plane, which holds the rim
  for (const TopoDS_Face& wall : iRequest.Walls)
    for (TopExp_Explorer vertex(wall, TopAbs_VERTEX); vertex.More(); vertex.Next()) {
      const double here = pull * gp_Vec(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).XYZ());
      level = iRequest.IsAdding ? std::max(level, here) : std::min(level, here);
    }
  const gp_Pln neutral(gp_Pnt(iRequest.Pull.XYZ() * level), iRequest.Pull);
  // Gives the draft topology of its own on shared geometry. Walls are therefore translated twice,
  // from the solid to the copy and from there to the drafted shape.
  BRepBuilderAPI_Copy copy(iSolid, false, false);
  BRepOffsetAPI_DraftAngle draft(copy.Shape());
  for (const TopoDS_Face& wall : iRequest.Walls) {
    draft.Add(TopoDS::Face(copy.ModifiedShape(wall)), iRequest.Pull, iRequest.Angle, neutral);
    // Leaves Shape null, which IsRight takes for a failure. The same holds for the other early
    // returns.
    if (!draft.AddDone()) return drafted;
  }
  draft.Build();
  if (!draft.IsDone()) return drafted;
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(draft.Shape(), TopAbs_FACE, faces);
  for (const TopoDS_Face& wall : iRequest.Walls) {
    const int index = faces.FindIndex(draft.ModifiedShape(copy.ModifiedShape(wall)));
    if (index == 0) return drafted;
    // Taken from the map rather than from ModifiedShape, as the map's face has the orientation it
    // has in the result, and the sign of its slopes depends on that.
    drafted.Leaning.Append(faces(index));
  }
  drafted.Shape = draft.Shape();
  GProp_GProps before, after;
  BRepGProp::VolumePropertiesGK(iSolid, before, 1e-4);
  BRepGProp::VolumePropertiesGK(drafted.Shape, after, 1e-4);
  drafted.Change = after.Mass() - before.Mass();
  return drafted;
}

// Needs a valid shape, leaning faces within 1e-4 radians of the angle over their whole grid, and a
// volume that changed in the asked direction. An unchanged volume is wrong too. The clamp keeps
// rounding from pushing asin out of its range.
bool IsRight(const DraftedSolid& iDrafted, const DraftRequest& iRequest) {
  if (iDrafted.Shape.IsNull() || !BRepCheck_Analyzer(iDrafted.Shape).IsValid()) return false;
  for (const TopoDS_Shape& face : iDrafted.Leaning) {
    const Slopes slopes = SlopesOf(TopoDS::Face(face), gp_Vec(iRequest.Pull), false);
    for (const double slope : {slopes.Low, slopes.High})
      if (std::abs(std::asin(std::clamp(slope, -1., 1.)) - iRequest.Angle) > 1e-4) return false;
  }
  return iDrafted.Change * (iRequest.IsAdding ? 1 : -1) > 0;
}

struct Score {
  int Right = 0, Tried = 0;
  double Time = 0;  // ms
};
struct Scores {
  Score Own, Engine;
  // Counts why DraftSolid failed; failures of the engine show only in its numbers.
  std::map<std::string, int> Reasons;
  void Print(const char* iName) const {
    std::printf("  %s: %d of %d right, %.0f ms each; by the engine %d, %.0f ms\n", iName, Own.Right, Own.Tried,
                Own.Time / std::max(1, Own.Tried), Engine.Right, Engine.Time / std::max(1, Engine.Tried));
    for (const auto& [reason, count] : Reasons) std::printf("    %d: %s\n", count, reason.c_str());
  }
};

// In a process of its own, since some solids crash the engine or never end there.
std::string Try(Score& ioScore, const DraftRequest& iRequest, const std::function<DraftedSolid()>& iWork) {
  constexpr unsigned longest = 30;  // s
  // Goes through the pipe as raw bytes, so the reason is an array and not a string. The values
  // given here stay in the parent when the child dies, and such a run is charged the full 30 s.
  struct {
    bool IsRight;
    double Time;
    char Reason[80];
  } answer{false, 1000. * longest, "crashes or never ends"};
  int pipes[2];
  if (pipe(pipes) != 0) return "no process";
  std::fflush(stdout);
  const pid_t child = fork();
  if (child == 0) {
    // The signal ends the child by itself, so the parent can simply wait in read.
    alarm(longest);
    try {
      DraftedSolid drafted;
      answer.Time = TimeOf(1, [&] { drafted = iWork(); });
      answer.IsRight = IsRight(drafted, iRequest);
      // One byte less than the array, whose last byte is still zero, so a long reason stays
      // terminated.
      std::strncpy(answer.Reason, drafted.Reason ? drafted.Reason : "wrong", sizeof answer.Reason - 1);
    } catch (const Standard_Failure&) {
      // The engine's own exception leaves the first reason in place but is charged no time.
      answer.Time = 0;
    }
    _exit(write(pipes[1], &answer, sizeof answer) == sizeof answer ? 0 : 1);
  }
  // Has to happen before read: with this end still open here, read would wait forever for a child
  // that died without writing.
  close(pipes[1]);
  const bool hasAnswer = read(pipes[0], &answer, sizeof answer) == sizeof answer;
  close(pipes[0]);
  waitpid(child, nullptr, 0);
  ioScore.Tried++;
  ioScore.Right += hasAnswer && answer.IsRight;
  ioScore.Time += answer.Time;
  return hasAnswer && answer.IsRight ? "" : answer.Reason;
}

void MeasureSolid(const TopoDS_Shape& iSolid, const gp_Dir& iPull, double iAngle, Scores& ioOnGround, Scores& ioOpen) {
  TopTools_IndexedMapOfShape all, faces;
  TopExp::MapShapes(iSolid, TopAbs_FACE, all);
  std::vector<TopoDS_Face> each;
  for (int face = 1; face <= all.Extent(); ++face) each.push_back(TopoDS::Face(all(face)));
  // A wall must stay within the angle as a whole, so the finder works on the cut shape. The uncut
  // faces in each are kept for the engine.
  const IsoclineCut cutting = CutAtIsoclines(iSolid, each, gp_Vec(iPull), iAngle);
  const TopoDS_Shape& cut = cutting.Shape;
  TopExp::MapShapes(cut, TopAbs_FACE, faces);
  int tried[2] = {0, 0};
  for (const Feature& feature : FeatureFinder(faces, cut, gp_Vec(iPull), iAngle).Run()) {
    const bool isOpen = feature.Is == Feature::Open;
    // Other features return before the count, so they don't use up the places of the two kinds
    // that are tried.
    if (feature.Is == Feature::Other || ++tried[isOpen] > MostFeatures) continue;
    std::vector<std::vector<int>> sets{feature.Faces};
    constexpr std::size_t mostWalls = 6;
    // A single smooth group would repeat the whole feature. At most 7 sets, each adding and
    // removing, give 14 requests or 28 child processes per feature.
    for (std::size_t k = 0; feature.Smooth.size() > 1 && k < std::min(feature.Smooth.size(), mostWalls); ++k)
      sets.push_back(feature.Smooth[k]);
    for (const std::vector<int>& set : sets)
      for (const bool isAdding : {true, false}) {
        DraftRequest request{iPull, iAngle, isAdding, {}};
        for (const int face : set) request.Walls.push_back(TopoDS::Face(faces(face)));
        // An open ring has no ground for added matter to end on, so it gets a flat face at its
        // foot instead. Removing needs none.
        if (isOpen && isAdding) request.Closing.push_back(PartingAt(request.Walls, iPull, feature.Foot, iAngle));
        Scores& scores = isOpen ? ioOpen : ioOnGround;
        const std::string reason = Try(scores.Own, request, [&] { return DraftSolid(cut, request); });
        if (!reason.empty()) scores.Reasons[reason]++;
        // The engine takes whole faces, of which no part leans already.
        DraftRequest whole = request;
        whole.Walls.clear();
        for (const TopoDS_Face& wall : each) {
          const auto isAsked = [&](const TopoDS_Shape& iPiece) {
            return std::ranges::any_of(request.Walls, [&](const TopoDS_Face& iAsked) { return iAsked.IsSame(iPiece); }) &&
                   SlopesOf(TopoDS::Face(iPiece), gp_Vec(iPull), true).High < 1e-5;
          };
          // Leads from an original face to its pieces in the cut shape. A face without an entry is
          // compared itself.
          const TopTools_ListOfShape* const pieces = cutting.Images.Seek(wall);
          if (pieces ? std::any_of(pieces->begin(), pieces->end(), isAsked) : isAsked(wall)) whole.Walls.push_back(wall);
        }
        Try(scores.Engine, whole, [&] { return DraftByEngine(iSolid, whole); });
      }
  }
}

}  // namespace

int main(int iCount, char** iFiles) {
  if (iCount < 2) return std::fprintf(stderr, "usage: benchmark-draft PART.stp...\n"), 1;
  Scores onGround, open;
  const int code = MeasureFiles(iCount, iFiles, [&](const char* iName, const TopoDS_Shape& iPart) {
    ZorGeoFactory* const factory = ZorCreateQelContainer();
    const TopoDS_Shape shape = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory, iPart));
    Scores partOnGround, partOpen;
    for (TopExp_Explorer solid(shape, TopAbs_SOLID); solid.More(); solid.Next()) {
      const gp_Dir axis = MainAxisOf(solid.Current());
      for (const gp_Dir& pull : {axis, axis.Reversed()})
        for (const double degrees : {1, 5}) MeasureSolid(solid.Current(), pull, degrees * M_PI / 180, partOnGround, partOpen);
    }
    std::printf("%s\n", iName);
    partOnGround.Print("bosses and pockets");
    partOpen.Print("outsides and through holes");
    // The pairs hold pointers, so the copies made by the bindings still add to the totals. Times
    // are summed and divided on printing: 2 tries of 100 ms and 8 of 50 ms give 60 ms each.
    for (auto [sum, part] : {std::pair(&onGround, &partOnGround), std::pair(&open, &partOpen)}) {
      for (auto [total, own] : {std::pair(&sum->Own, &part->Own), std::pair(&sum->Engine, &part->Engine)}) {
        total->Right += own->Right;
        total->Tried += own->Tried;
        total->Time += own->Time;
      }
      for (const auto& [reason, count] : part->Reasons) sum->Reasons[reason] += count;
    }
    // Waits until the loop over the solids is done, as their shape was taken from a body of this
    // factory.
    ZorCloseQelContainer(factory);
  });
  // Printed even when a file couldn't be read; the sums then cover the parts before it, and the
  // exit code is 1.
  std::printf("all\n");
  onGround.Print("bosses and pockets");
  open.Print("outsides and through holes");
  return code;
}
