// A skin sewn into a solid. The engine rounds, chamfers or drafts an edge; its new faces alone, with borders moved a little or
// split elsewhere, are sewn into the original solid and must give the engine's result, with every face that the engine keeps.
// Beside it a general fuse of solid and skin whose pieces are chosen at the border. Then the time on plates with more and more
// faces. Measures the solids of STEP files; each engine operation runs in a process of its own, since some end in a crash.

#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>
#include <BOPTools_AlgoTools.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_BuilderAlgo.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepFilletAPI_MakeChamfer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepGProp.hxx>
#include <BRepGProp_Domain.hxx>
#include <BRepGProp_Face.hxx>
#include <BRepGProp_Vinert.hxx>
#include <BRepLib.hxx>
#include <BRepOffsetAPI_DraftAngle.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GProp_GProps.hxx>
#include <GeomConvert.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <IntTools_Context.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "Support.h"
#include "cut/TrimSew.h"
#include "cut/ZorDynTrimSew.h"
#include "engine/ZorEngineBridge.h"

namespace {

constexpr double tolerance = 1e-3;

int SignOf(const TopoDS_Shape& iShape) { return iShape.Orientation() == TopAbs_REVERSED ? -1 : 1; }
TopTools_IndexedMapOfShape FacesOf(const TopoDS_Shape& iShape) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iShape, TopAbs_FACE, faces);
  return faces;
}
int CountCommon(const TopTools_IndexedMapOfShape& iOld, const TopTools_IndexedMapOfShape& iNew) {
  int common = 0;
  // The lookup compares the underlying shape and its location but not the orientation. A face that
  // was rebuilt with the same geometry is therefore not common.
  for (int i = 1; i <= iOld.Size(); i++) common += iNew.Contains(iOld(i));
  return common;
}

// The volume that a result gains, from the faces that differ.
double GainOf(const TopoDS_Shape& iOld, const TopoDS_Shape& iNew, const gp_Pnt& iNear) {
  // Each face spans a cone with iNear as its apex, and the signed volumes of the cones of a closed
  // solid add up to its volume. Faces that both solids share have the same cone in both and are
  // left out, which holds only as both use one apex. An apex near the change keeps the cones, and
  // thus the rounding errors, small.
  const TopTools_IndexedMapOfShape before = FacesOf(iOld), after = FacesOf(iNew);
  double gain = 0;
  for (const bool isNew : {false, true})
    for (TopExp_Explorer face(isNew ? iNew : iOld, TopAbs_FACE); face.More(); face.Next()) {
      if ((isNew ? before : after).Contains(face.Current())) continue;
      BRepGProp_Face integrand(TopoDS::Face(face.Current()));
      BRepGProp_Domain domain(TopoDS::Face(face.Current()));
      BRepGProp_Vinert cone;
      cone.SetLocation(iNear);
      cone.Perform(integrand, domain, 1e-5);
      gain += (isNew ? 1 : -1) * cone.Mass();
    }
  return gain;
}

// What the engine made of a copy of the solid.
struct EngineResult {
  TopoDS_Shape Whole;
  TopoDS_Compound NewFaces;
  // Those that stand in the result as the same shape; trimmed ones don't count. The sewn solid
  // must keep at least as many.
  int Kept = 0;  // faces
};

template <class Operation>
EngineResult Collect(Operation& ioOperation, const TopoDS_Shape& iOld) {
  EngineResult result;
  ioOperation.Build();
  if (!ioOperation.IsDone()) return result;
  result.Whole = ioOperation.Shape();
  TopTools_MapOfShape old;
  for (TopExp_Explorer face(iOld, TopAbs_FACE); face.More(); face.Next()) {
    old.Add(face.Current());
    // Images are old faces that were changed, not added. With them in the map, what remains of the
    // result is the skin.
    for (const TopoDS_Shape& image : ioOperation.Modified(face.Current())) old.Add(image);
  }
  BRep_Builder builder;
  builder.MakeCompound(result.NewFaces);
  for (TopExp_Explorer face(result.Whole, TopAbs_FACE); face.More(); face.Next())
    if (!old.Contains(face.Current())) builder.Add(result.NewFaces, face.Current());
  result.Kept = CountCommon(FacesOf(iOld), FacesOf(result.Whole));
  return result;
}

enum class Kind { Round, Chamfer, Draft };
EngineResult RunEngine(const TopoDS_Shape& iSolid, const TopoDS_Edge& iEdge, const TopTools_ListOfShape& iFaces, Kind iKind,
                       double iSize) {
  // The copy has its own topology but shares curves and surfaces, so tolerances that an operation
  // widens don't reach the solid. Edge and face have to be translated with ModifiedShape, as the
  // operation knows only those of the copy.
  BRepBuilderAPI_Copy copy(iSolid, false, false);
  const TopoDS_Edge edge = TopoDS::Edge(copy.ModifiedShape(iEdge));
  if (iKind == Kind::Round) {
    BRepFilletAPI_MakeFillet operation(copy.Shape());
    operation.Add(iSize, edge);
    return Collect(operation, copy.Shape());
  }
  if (iKind == Kind::Chamfer) {
    BRepFilletAPI_MakeChamfer operation(copy.Shape());
    operation.Add(iSize, edge);
    return Collect(operation, copy.Shape());
  }
  // The first face at the edge is the neutral plane and gives the pull direction, the last one is
  // tilted by 3 degrees; iSize plays no part. Without a plane there is no draft, and the empty
  // result makes TryEdge return early.
  const BRepAdaptor_Surface ground(TopoDS::Face(iFaces.First()));
  if (ground.GetType() != GeomAbs_Plane) return {};
  BRepOffsetAPI_DraftAngle operation(copy.Shape());
  operation.Add(TopoDS::Face(copy.ModifiedShape(iFaces.Last())), ground.Plane().Axis().Direction(), 3 * M_PI / 180,
                ground.Plane());
  return operation.AddDone() ? Collect(operation, copy.Shape()) : EngineResult();
}

// The new faces as a skin of its own. Its borders are free to differ from what they lay on.
class LooseSkin {
 public:
  // Topology and geometry are both copied, so that changes to this skin leave the engine's faces,
  // from which the next variant starts, as they were.
  explicit LooseSkin(const TopoDS_Shape& iFaces) : _Shape(BRepBuilderAPI_Copy(iFaces, true, false).Shape()) {
    TopTools_IndexedDataMapOfShapeListOfShape uses;
    TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, uses);
    // A border edge is used once. Inner edges have two faces, and a seam is listed twice for its
    // one face, so neither counts. Degenerated edges have no curve in space to move.
    for (int i = 1; i <= uses.Size(); i++)
      if (uses(i).Size() == 1 && !BRep_Tool::Degenerated(TopoDS::Edge(uses.FindKey(i))))
        _Border.push_back(TopoDS::Edge(uses.FindKey(i).Oriented(TopAbs_FORWARD)));
  }
  const TopoDS_Shape& Get() const { return _Shape; }

  // Every pole of a border curve, and every vertex, by up to that length.
  void Shake(double iLength) {
    TopTools_IndexedMapOfShape vertices;
    // One move for each vertex, drawn before the edges are touched: all border edges that meet
    // there shift their ends alike, and the border stays connected.
    for (const TopoDS_Edge& edge : _Border) TopExp::MapShapes(edge, TopAbs_VERTEX, vertices);
    std::vector<gp_Vec> moves;
    for (int i = 0; i < vertices.Size(); i++) moves.push_back(Draw(iLength));
    const auto moveOf = [&](const TopoDS_Vertex& iVertex) {
      return moves[static_cast<std::size_t>(vertices.FindIndex(iVertex)) - 1];
    };
    for (const TopoDS_Edge& edge : _Border) {
      double from = 0, to = 0;
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, from, to);
      // The spline has poles that can be moved one by one. The first and last are the curve's ends
      // and follow their vertices. Points of the curve are weighted means of its poles, so none
      // moves further than iLength. The quasi-angular form keeps the parameter of an arc close to
      // its angle, and so to the curves on the surface.
      const Handle(Geom_BSplineCurve) moved =
          GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(curve, from, to), Convert_QuasiAngular);
      const int count = moved->NbPoles();
      for (int pole = 1; pole <= count; pole++)
        moved->SetPole(pole, moved->Pole(pole).Translated(pole == 1       ? moveOf(TopExp::FirstVertex(edge))
                                                          : pole == count ? moveOf(TopExp::LastVertex(edge))
                                                                          : Draw(iLength)));
      const double old = BRep_Tool::Tolerance(edge);
      _Builder.UpdateEdge(edge, moved, old);
      // The last argument limits the range to the curve in space; those on the surfaces keep
      // theirs.
      _Builder.Range(edge, from, to, true);
      // BRepLib::SameParameter leaves an edge alone that already carries the flag, so it's cleared
      // first.
      _Builder.SameParameter(edge, false);
      BRepLib::SameParameter(edge, std::max(1e-7, iLength));
      // The curve has left its surface by up to iLength, and the tolerance must span that gap,
      // with a tenth to spare: a move of 1e-3 gives at least 1.1e-3.
      _Builder.UpdateEdge(edge, std::max(old, 1.1 * iLength));
    }
    for (int i = 1; i <= vertices.Size(); i++) {
      const TopoDS_Vertex& vertex = TopoDS::Vertex(vertices(i));
      // The vertex moves while inner edges that end in it stay, so its old tolerance grows by the
      // move in order to reach them still.
      _Builder.UpdateVertex(vertex, BRep_Tool::Pnt(vertex).Translated(moveOf(vertex)),
                            BRep_Tool::Tolerance(vertex) + 1.1 * iLength);
    }
  }

  // Every other border edge gets a vertex more.
  void Split() {
    for (std::size_t i = 0; i < _Border.size(); i += 2) {
      const TopoDS_Edge& edge = _Border[i];
      double from = 0, to = 0;
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, from, to);
      // Between 0.2 and 0.8 of the range, so neither part gets very short: on a range from 0 to 10
      // the cut is between 2 and 8.
      const double at = from + (0.5 + 0.3 * _Unit(_Random)) * (to - from);
      TopoDS_Vertex middle;
      _Builder.MakeVertex(middle, curve->Value(at), BRep_Tool::Tolerance(edge));
      const auto partOf = [&](double iFrom, double iTo, const TopoDS_Vertex& iFirst, const TopoDS_Vertex& iLast) {
        TopoDS_Shape part = edge.EmptyCopied();
        _Builder.Add(part, iFirst.Oriented(TopAbs_FORWARD));
        _Builder.Add(part, iLast.Oriented(TopAbs_REVERSED));
        _Builder.Range(TopoDS::Edge(part), iFrom, iTo);
        return part;
      };
      const TopoDS_Shape parts[2] = {partOf(from, at, TopExp::FirstVertex(edge), middle),
                                     partOf(at, to, middle, TopExp::LastVertex(edge))};
      for (TopExp_Explorer wire(_Shape, TopAbs_WIRE); wire.More(); wire.Next()) {
        std::vector<TopoDS_Shape> children;
        // Children are gathered before the wire changes, as stored, without its orientation and
        // location. IsPartner then compares them with the edge regardless of both.
        for (TopoDS_Iterator child(wire.Current(), false, false); child.More(); child.Next()) children.push_back(child.Value());
        if (std::ranges::none_of(children, [&](const TopoDS_Shape& iChild) { return iChild.IsPartner(edge); })) continue;
        // This handle shares its content with the wire in the skin, so the skin changes too. It's
        // set forward and without a location so that children go back as they were stored, and
        // free because the builder refuses to change a shape that isn't.
        TopoDS_Shape target = wire.Current().Oriented(TopAbs_FORWARD);
        target.Location(TopLoc_Location());
        target.Free(true);
        // All children are taken out and put back, which keeps their order around the wire. A
        // reversed edge is run from its end, so its second part comes first there.
        for (const TopoDS_Shape& child : children) _Builder.Remove(target, child);
        for (const TopoDS_Shape& child : children)
          if (!child.IsPartner(edge))
            _Builder.Add(target, child);
          else
            for (const int part : {0, 1})
              _Builder.Add(target, parts[SignOf(child) > 0 ? part : 1 - part].Oriented(child.Orientation()));
      }
    }
  }

 private:
  gp_Vec Draw(double iLength) {
    const gp_Vec way(_Unit(_Random), _Unit(_Random), _Unit(_Random));
    return way.Magnitude() > 0 ? way.Normalized() * (iLength * std::abs(_Unit(_Random))) : way;
  }

  TopoDS_Shape _Shape;
  // Held forward. Split doesn't update the list, so Shake has to come first if a skin needs both.
  std::vector<TopoDS_Edge> _Border;
  BRep_Builder _Builder;
  std::mt19937 _Random{7};
  std::uniform_real_distribution<double> _Unit{-1, 1};
};

// The usual way: both are cut by each other as a whole, then pieces are chosen by their side of the border.
TopoDS_Shape FuseAndChoose(const TopoDS_Shape& iSolid, const TopoDS_Shape& iSkin) {
  BRepAlgoAPI_BuilderAlgo fuse;
  TopTools_ListOfShape arguments;
  arguments.Append(iSolid);
  arguments.Append(iSkin);
  fuse.SetArguments(arguments);
  fuse.SetNonDestructive(true);
  fuse.SetFuzzyValue(tolerance);
  fuse.Build();
  if (fuse.HasErrors()) return {};
  const Handle(IntTools_Context) context = new IntTools_Context;
  const auto piecesOf = [&](const TopoDS_Shape& iShape) {
    std::vector<TopoDS_Shape> pieces;
    for (TopExp_Explorer face(iShape, TopAbs_FACE); face.More(); face.Next()) {
      if (fuse.IsDeleted(face.Current())) continue;
      const TopTools_ListOfShape& images = fuse.Modified(face.Current());
      if (images.IsEmpty()) pieces.push_back(face.Current());
      for (const TopoDS_Shape& image : images) {
        // A piece may have its surface the other way round than the face it came from, so its
        // orientation is set by comparison.
        const bool isTurned = BOPTools_AlgoTools::IsSplitToReverse(image.Oriented(TopAbs_FORWARD), face.Current(), context);
        pieces.push_back(image.Oriented(isTurned ? TopAbs_REVERSED : TopAbs_FORWARD));
      }
    }
    return pieces;
  };
  const std::vector<TopoDS_Shape> old = piecesOf(iSolid), added = piecesOf(iSkin);
  TopTools_IndexedMapOfShape edges;
  // The orientation of an edge in each skin face that uses it: one entry marks the border, more an
  // inner edge.
  std::map<int, std::vector<int>> signs;
  std::map<int, std::vector<std::size_t>> users;
  for (const TopoDS_Shape& face : added)
    for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
      signs[edges.Add(edge.Current())].push_back(SignOf(edge.Current()));
  // -1 is undecided, 0 dropped, 1 kept.
  std::vector<int> kept(old.size(), -1);
  std::vector<std::size_t> settled;
  for (std::size_t i = 0; i < old.size(); i++)
    for (TopExp_Explorer edge(old[i], TopAbs_EDGE); edge.More(); edge.Next()) {
      const int at = edges.Add(edge.Current());
      if (signs[at].size() != 1) {
        users[at].push_back(i);
      } else if (kept[i] < 0) {
        // In a closed shell the two faces at an edge run it in opposite directions. If the skin
        // has a border edge forward, the old piece that has it reversed fits and stays, while the
        // one that has it forward is what the skin replaces.
        kept[i] = SignOf(edge.Current()) != signs[at].front();
        settled.push_back(i);
      }
    }
  // The list grows while it is walked, hence the index. Border edges have no users, so a verdict
  // spreads over the neighbours and stops at the border.
  for (std::size_t i = 0; i < settled.size(); i++)
    for (TopExp_Explorer edge(old[settled[i]], TopAbs_EDGE); edge.More(); edge.Next())
      for (const std::size_t other : users[edges.FindIndex(edge.Current())])
        if (kept[other] < 0) {
          kept[other] = kept[settled[i]];
          settled.push_back(other);
        }
  BRep_Builder builder;
  TopoDS_Shell shell;
  TopoDS_Solid solid;
  builder.MakeShell(shell);
  builder.MakeSolid(solid);
  // Pieces that no verdict reached, such as the shell of a cavity, are still -1 and stay.
  for (std::size_t i = 0; i < old.size(); i++)
    if (kept[i] != 0) builder.Add(shell, old[i]);
  for (const TopoDS_Shape& face : added) builder.Add(shell, face);
  if (!BRep_Tool::IsClosed(shell)) return {};
  builder.Add(solid, shell);
  return solid;
}

constexpr const char* variants[] = {"as made", "moved 1e-5", "moved 1e-3", "split"};
struct Tally {  // shared with the processes that fill it
  int Tried, Sewn, Fused;
  double SewTime, FuseTime;  // ms
};

// One operation of the engine, its faces sewn back in all variants.
void TryEdge(ZorBody* iBody, const TopoDS_Edge& iEdge, const TopTools_ListOfShape& iFaces, Kind iKind, double iSize,
             Tally* ioTallies) {
  const TopoDS_Shape solid = ZorGetShapeOfBody(iBody);
  const EngineResult wanted = RunEngine(solid, iEdge, iFaces, iKind, iSize);
  if (wanted.Whole.IsNull() || wanted.NewFaces.NbChildren() == 0 || !BRepCheck_Analyzer(wanted.Whole).IsValid()) return;
  const gp_Pnt near = BRep_Tool::Pnt(TopExp::FirstVertex(iEdge));
  const double gain = GainOf(solid, wanted.Whole, near);
  GProp_GProps area;
  BRepGProp::SurfaceProperties(wanted.NewFaces, area);
  const int faceCount = FacesOf(wanted.Whole).Size();
  for (int variant = 0; variant < 4; variant++) {
    LooseSkin skin(wanted.NewFaces);
    const double moved = variant == 1 ? 1e-5 : variant == 2 ? 1e-3 : 0;
    if (moved > 0) skin.Shake(moved);
    if (variant == 3) skin.Split();
    if (!BRepCheck_Analyzer(skin.Get()).IsValid()) continue;  // spoilt by the moves
    const auto isGood = [&](const TopoDS_Shape& iResult) {
      // A thousandth of the gain, and a thin layer over the new faces for the moved border: with a
      // gain of 8, an area of 40 and a move of 1e-3 that is 0.008 + 0.808 = 0.816.
      const double slack = 1e-3 * std::abs(gain) + (moved + 1e-5) * 20 * area.Mass();
      return !iResult.IsNull() && BRepCheck_Analyzer(iResult).IsValid() && FacesOf(iResult).Size() == faceCount &&
             std::abs(GainOf(solid, iResult, near) - gain) <= slack;
    };
    Tally& tally = ioTallies[variant];
    // Counted before the work, so that a process that dies in it shows up as a failed try.
    tally.Tried++;
    try {
      TopoDS_Shape fused;
      tally.FuseTime += TimeOf(1, [&] { fused = FuseAndChoose(solid, skin.Get()); });
      tally.Fused += isGood(fused);
    } catch (const Standard_Failure&) {
    }
    // The time is that of the bare sewing, whose result is dropped. The result that's judged comes
    // from the operator below, which isn't timed.
    tally.SewTime += TimeOf(1, [&] { TrimAndSew(solid, skin.Get(), tolerance); });
    ZorBody* const tool = ZorCreateBodyFromShape(iBody->GetFactory(), skin.Get());
    const std::unique_ptr<ZorSewSkin> sewing(ZorCreateSewSkin(iBody->GetFactory(), nullptr, iBody, tool));
    try {
      sewing->Run();
      const TopoDS_Shape result = ZorGetShapeOfBody(sewing->GetResult());
      tally.Sewn += isGood(result) && CountCommon(FacesOf(solid), FacesOf(result)) >= wanted.Kept;
    } catch (const ZorXHContext&) {
    }
  }
}

void MeasurePart(const char* iName, const TopoDS_Shape& iPart) {
  constexpr int edgesToTry = 12;
  constexpr unsigned secondsToTry = 60;
  // Shared memory, since a child's writes to ordinary memory would stay in the child. An anonymous
  // mapping starts as zeros, which the sums need.
  auto* const tallies =
      static_cast<Tally*>(mmap(nullptr, 4 * sizeof(Tally), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorBody* const body = ZorCreateBodyFromShape(factory, iPart);
  TopTools_IndexedDataMapOfShapeListOfShape around;
  TopExp::MapShapesAndAncestors(ZorGetShapeOfBody(body), TopAbs_EDGE, TopAbs_FACE, around);
  for (int n = 0; n < edgesToTry; n++) {
    const int at = 1 + n * around.Size() / edgesToTry;
    const TopoDS_Edge& edge = TopoDS::Edge(around.FindKey(at));
    GProp_GProps length;
    BRepGProp::LinearProperties(edge, length);
    // Sizes follow the edge up to a length of 20: an edge of 50 is rounded with 1 and 4 and
    // chamfered with 2.
    for (const auto& [kind, ratio] : {std::pair(Kind::Round, 0.05), {Kind::Round, 0.2}, {Kind::Chamfer, 0.1}, {Kind::Draft, 0}}) {
      const pid_t child = fork();
      if (child == 0) {
        // The signal ends a child that hangs; what it has tallied until then remains.
        alarm(secondsToTry);
        try {
          TryEdge(body, edge, around(at), kind, ratio * std::min(length.Mass(), 20.0), tallies);
        } catch (const Standard_Failure&) {
        }
        // Leaves without exit handlers or a flush, which could print the parent's buffered text a
        // second time.
        _exit(0);
      }
      // One child at a time, so that no two write to the tallies at once or disturb each other's
      // timing.
      waitpid(child, nullptr, 0);
    }
  }
  std::printf("%s, %d faces\n", iName, FacesOf(ZorGetShapeOfBody(body)).Size());
  for (int variant = 0; variant < 4; variant++) {
    const Tally& tally = tallies[variant];
    if (tally.Tried > 0)
      std::printf("  %-10s  sewn %3d of %3d, %6.2f ms   fused %3d, %7.2f ms   ratio %.1f\n", variants[variant], tally.Sewn,
                  tally.Tried, tally.SewTime / tally.Tried, tally.Fused, tally.FuseTime / tally.Tried,
                  tally.FuseTime / tally.SewTime);
  }
  ZorCloseQelContainer(factory);
  munmap(tallies, 4 * sizeof(Tally));
}

// As DrilledPlate, but quick to make with a thousand holes.
TopoDS_Shape LargePlate(int iRows) {
  // All holes are wires of one face, which is extruded once. Their axis points down, so they run
  // against the outer border as holes must. With 32 rows that makes 1024 holes and 1030 faces.
  BRepBuilderAPI_MakeFace ground(gp_Pln(gp::Origin(), gp::DZ()), 0, 16 * iRows, 0, 16 * iRows);
  for (int x = 0; x < iRows; x++)
    for (int y = 0; y < iRows; y++) {
      const gp_Circ hole(gp_Ax2(gp_Pnt(16 * x + 8, 16 * y + 8, 0), -gp::DZ()), 5);
      ground.Add(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(hole)).Wire());
    }
  return BRepPrimAPI_MakePrism(ground.Face(), gp_Vec(0, 0, 8)).Shape();
}

// The same chamfer on larger and larger plates.
void MeasureGrowth() {
  for (const int rows : {2, 4, 8, 16, 32}) {
    ZorGeoFactory* const factory = ZorCreateQelContainer();
    const TopoDS_Shape plate = ZorGetShapeOfBody(ZorCreateBodyFromShape(factory, LargePlate(rows)));
    TopTools_IndexedDataMapOfShapeListOfShape around;
    TopExp::MapShapesAndAncestors(plate, TopAbs_EDGE, TopAbs_FACE, around);
    for (int i = 1; i <= around.Size(); i++) {
      const TopoDS_Edge& edge = TopoDS::Edge(around.FindKey(i));
      const gp_Pnt first = BRep_Tool::Pnt(TopExp::FirstVertex(edge)), last = BRep_Tool::Pnt(TopExp::LastVertex(edge));
      if (std::max(std::hypot(first.X(), first.Y()), std::hypot(last.X(), last.Y())) > 1e-6) continue;  // the upright one at 0, 0
      const TopoDS_Shape skin = RunEngine(plate, edge, around(i), Kind::Chamfer, 1).NewFaces;
      const double sewn = TimeOf(5, [&] { TrimAndSew(plate, skin, tolerance); });
      const double fused = TimeOf(rows > 8 ? 1 : 3, [&] { FuseAndChoose(plate, skin); });
      std::printf("plate, %5d faces  sewn %6.2f ms   fused %8.2f ms   ratio %.1f\n", FacesOf(plate).Size(), sewn, fused,
                  fused / sewn);
      break;
    }
    ZorCloseQelContainer(factory);
  }
}

}  // namespace

int main(int iCount, char** iArguments) {
  MeasureGrowth();
  return MeasureFiles(iCount, iArguments, MeasurePart);
}
