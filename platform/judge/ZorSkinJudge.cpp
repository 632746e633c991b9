#include "judge/ZorSkinJudge.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepCheck_Shell.hxx>
#include <BRepCheck_Solid.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Precision.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>
#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <optional>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorEngineBridge.h"
#include "engine/ZorShapeParts.h"
#include "judge/FileCheck.h"
#include "judge/KnownFaces.h"
#include "judge/MeshCheck.h"
#include "judge/SkinComparison.h"
#include "topology/ZorTopTools.h"

namespace {

// What faults are measured by: the smallest radius, the longest way, or how far a wall of the part's height leans.
double UnitOf(const ZorBody&, const ZorAskedFillet& iAsked) {
  const auto [least, most] = std::minmax(iAsked.Convex, iAsked.Concave);
  constexpr double finest = 0.1;  // of the larger one: a finer mesh would take long
  return std::max(least, finest * most);
}

double UnitOf(const ZorBody& iBody, const ZorAskedOffset& iAsked) {
  double longest = 0;
  for (const ZorFace* face : iBody.GetCells<ZorFace>())
    for (const ZorAskedOffset::Way* const way : {&iAsked.Outer, &iAsked.Inner})
      if (*way) longest = std::max(longest, std::abs((*way)(face)));
  constexpr double finer = 0.25;  // shows small rooms, too, where distances alone decide
  return iAsked.IsRounded ? finer * longest : longest;
}

double UnitOf(const ZorBody& iBody, const ZorAskedDraft& iAsked) {
  const ZorMathBox box = iBody.GetBoundingBox();
  const ZorMathVector size = box.GetHigh() - box.GetLow(), &pull = iAsked.Pull;
  return (std::abs(size.X * pull.X) + std::abs(size.Y * pull.Y) + std::abs(size.Z * pull.Z)) * std::tan(iAsked.Angle);
}

double UnitOf(const ZorBody&, const ZorAskedMove& iAsked) { return iAsked.Way / 4; }  // most places move less

// Whether a solid has one shell, and each edge lies between two faces that run it in opposite senses: then the engine, which
// takes longer to tell, finds nothing wrong. That all hangs together is seen on its mesh.
bool IsPlainlyClosed(const TopoDS_Shape& iSolid) {
  if (iSolid.ShapeType() != TopAbs_SOLID || iSolid.NbChildren() != 1) return false;
  constexpr int forward = 1, reversed = 1000;  // sums tell how often both come
  TopTools_DataMapOfShapeInteger senses;
  for (TopExp_Explorer edge(iSolid, TopAbs_EDGE); edge.More(); edge.Next()) {
    if (edge.Current().Orientation() > TopAbs_REVERSED) return false;
    const int sense = edge.Current().Orientation() == TopAbs_FORWARD ? forward : reversed;
    if (int* const known = senses.ChangeSeek(edge.Current()))
      *known += sense;
    else
      senses.Bind(edge.Current(), sense);
  }
  for (TopTools_DataMapOfShapeInteger::Iterator edge(senses); edge.More(); edge.Next())
    if (edge.Value() != forward + reversed && !BRep_Tool::Degenerated(TopoDS::Edge(edge.Key()))) return false;
  return !senses.IsEmpty();
}

bool DoShellsClose(const TopoDS_Shape& iShape) {
  if (IsPlainlyClosed(iShape)) return true;
  const auto isFree = [](const BRepCheck_ListOfStatus& iFound) {
    return iFound.IsEmpty() || iFound.First() == BRepCheck_NoError;
  };
  for (TopExp_Explorer solid(iShape, TopAbs_SOLID); solid.More(); solid.Next()) {
    const Handle(BRepCheck_Solid) check = new BRepCheck_Solid(TopoDS::Solid(solid.Current()));
    if (!isFree(check->Status())) return false;
    for (const TopoDS_Shape& shell : PartsOfKind(solid.Current(), TopAbs_SHELL)) {
      const Handle(BRepCheck_Shell) inSolid = new BRepCheck_Shell(TopoDS::Shell(shell));
      inSolid->InContext(solid.Current());
      if (!isFree(inSolid->Status()) || !isFree(inSolid->StatusOnShape(solid.Current()))) return false;
    }
  }
  return true;
}

// New faces with borders that are open or cross, and curves that don't lie on their surfaces. Where no single face is to blame,
// all together are.
std::vector<ZorFace*> FindNewInvalidFaces(const ZorBody& iBefore, const ZorBody& iAfter, KnownFaces& ioKnown) {
  std::vector<ZorFace*> added, faulty;
  for (ZorFace* const face : iAfter.GetCells<ZorFace>())
    if (!iBefore.Contains(face)) added.push_back(face);
  CallEngine("check of a result", [&] {
    // As they lie in the body: the engine may answer otherwise for the same face seen from its other side.
    TopTools_IndexedMapOfShape inBody;
    TopExp::MapShapes(ShapeOf(&iAfter), TopAbs_FACE, inBody);
    std::vector<TopoDS_Shape> shapes;
    for (const ZorFace* const face : added) shapes.push_back(inBody(inBody.FindIndex(ShapeOf(face))));
    const std::vector<TopoDS_Shape> invalid = ioKnown.FindInvalidFaces(shapes);
    for (std::size_t k = 0; k < added.size(); ++k)
      if (std::ranges::find(invalid, shapes[k]) != invalid.end()) faulty.push_back(added[k]);
    if (faulty.empty() && !DoShellsClose(ShapeOf(&iAfter)) && DoShellsClose(ShapeOf(&iBefore))) faulty = added;
  });
  return faulty;
}

// How far an edge lies beside the face, or ends beside its vertices. Only what its tolerances allow is looked at: where they are
// small, so is the gap.
double FindGap(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, double iLeast) {
  if (BRep_Tool::Degenerated(iEdge)) return 0;
  const BRepAdaptor_Curve curve(iEdge);
  double gap = 0;
  for (const bool isLast : {false, true}) {
    const TopoDS_Vertex vertex = isLast ? TopExp::LastVertex(iEdge) : TopExp::FirstVertex(iEdge);
    if (!vertex.IsNull() && BRep_Tool::Tolerance(vertex) > iLeast)
      gap = std::max(gap, BRep_Tool::Pnt(vertex).Distance(curve.Value(isLast ? curve.LastParameter() : curve.FirstParameter())));
  }
  if (BRep_Tool::Tolerance(iEdge) <= iLeast) return gap;
  double low = 0, high = 0;
  const Handle(Geom2d_Curve) onFace = BRep_Tool::CurveOnSurface(iEdge, iFace, low, high);
  if (onFace.IsNull()) return gap;
  constexpr int pieces = 8;
  const BRepAdaptor_Surface surface(iFace, false);
  for (int i = 0; i <= pieces; i++) {
    const double parameter = low + (high - low) * i / pieces;
    const gp_Pnt2d place = onFace->Value(parameter);
    gap = std::max(gap, curve.Value(parameter).Distance(surface.Value(place.X(), place.Y())));
  }
  return gap;
}

// Faces whose borders gape, without those that another body has, too. The engine calls them valid as long as tolerances are as
// large, and so they leave unseen.
ZorSkinFault FindGapingFaces(const ZorBody& iBody, const ZorBody* iOther, double iLeast) {
  ZorSkinFault fault{"borders gape"};
  CallEngine("check of a result", [&] {
    for (ZorFace* const face : iBody.GetCells<ZorFace>()) {
      if (iOther && iOther->Contains(face)) continue;
      const TopoDS_Face& shape = TopoDS::Face(ShapeOf(face));
      double worst = 0;
      for (TopExp_Explorer edge(shape, TopAbs_EDGE); edge.More(); edge.Next()) {
        const double gap = FindGap(TopoDS::Edge(edge.Current()), shape, iLeast);
        if (gap <= std::max(iLeast, worst)) continue;
        worst = gap;
        const ZorMathPoint place = FromEngine(BRep_Tool::Pnt(TopExp::FirstVertex(TopoDS::Edge(edge.Current()))));
        fault.Places.push_back(place);
        if (gap > fault.Amount) fault.Amount = gap, fault.Where = place;
      }
      if (worst > 0) fault.Faces.push_back(face);
    }
  });
  return fault;
}

// Edges between the same vertices that run along each other: the skin is there twice, and files don't bring it back. The engine
// sees nothing wrong.
ZorSkinFault FindDoubledEdges(const ZorBody& iBody) {
  ZorSkinFault fault{"the skin is there twice"};
  const double shortest = iBody.GetFactory()->GetResolution();  // below, edges may well be that near to each other
  std::map<std::pair<const ZorVertex*, const ZorVertex*>, std::vector<ZorMathPoint>> middles;
  for (const ZorEdge* const edge : iBody.GetCells<ZorEdge>()) {
    const ZorVertex *const start = edge->GetStartVertex(), *const end = edge->GetEndVertex();
    const ZorMathPoint middle =
        edge->GetEdgeCurve()->EvalPoint((edge->GetStartParam().GetValue() + edge->GetEndParam().GetValue()) / 2);
    const double length = start->GetMathPoint().DistanceTo(middle);
    if (length < shortest) continue;
    std::vector<ZorMathPoint>& others = middles[std::minmax({start, end})];
    if (std::ranges::any_of(others,
                            [&](const ZorMathPoint& iOther) { return iOther.DistanceTo(middle) < Precision::Confusion(); })) {
      fault.Places.push_back(middle);
      if (length > fault.Amount) fault.Amount = length, fault.Where = middle;
      for (ZorFace* const face : ZorTopTools::GetBorderedFaces(edge, &iBody))
        if (std::ranges::find(fault.Faces, face) == fault.Faces.end()) fault.Faces.push_back(face);
    }
    others.push_back(middle);
  }
  return fault;
}

// Where parts of a skin touch in an edge, that may become two of them when they change.
std::size_t CountEdgesToDouble(const ZorBody& iBody) {
  const ZorListPtr<ZorEdge> edges = iBody.GetCells<ZorEdge>();
  return FindDoubledEdges(iBody).Places.size() + std::ranges::count_if(edges, [&](const ZorEdge* edge) {
           return ZorTopTools::GetBorderedFaces(edge, &iBody).Size() > 2;
         });
}

// Faces with a fault, without those that another body has, too. The cells that show it are given for each.
ZorSkinFault FindNewFacesBy(const ZorBody& iBody, const ZorBody& iOther, const char* iWhat,
                            const std::function<std::vector<TopoDS_Shape>(const TopoDS_Face&)>& iFindCells) {
  ZorSkinFault fault{iWhat};
  CallEngine("check of a result", [&] {
    for (ZorFace* const face : iBody.GetCells<ZorFace>()) {
      const std::vector<TopoDS_Shape> cells =
          iOther.Contains(face) ? std::vector<TopoDS_Shape>() : iFindCells(TopoDS::Face(ShapeOf(face)));
      if (cells.empty()) continue;
      for (const TopoDS_Shape& cell : cells)
        for (const TopoDS_Shape& vertex : PartsOfKind(cell, TopAbs_VERTEX))
          fault.Places.push_back(FromEngine(BRep_Tool::Pnt(TopoDS::Vertex(vertex))));
      fault.Faces.push_back(face);
    }
  });
  if (!fault.Places.empty()) fault.Where = fault.Places.front();
  return fault;
}
ZorSkinFault FindNewFaces(const ZorBody& iBody, const ZorBody& iOther, const char* iWhat,
                          const std::function<bool(const TopoDS_Face&)>& iIsAtFault) {
  return FindNewFacesBy(iBody, iOther, iWhat, [&](const TopoDS_Face& iFace) {
    return iIsAtFault(iFace) ? std::vector<TopoDS_Shape>{iFace} : std::vector<TopoDS_Shape>();
  });
}

// Those that the engine's mesher leaves bare. What it covers is kept: it comes again with the next body.
ZorSkinFault FindBareFaces(const ZorBody& iBody, const ZorBody& iOther, double iSize, TopTools_MapOfShape& ioCovered,
                           KnownFaces& ioKnown) {
  constexpr double nearest = 0.01;
  return FindNewFaces(iBody, iOther, "a face can't be meshed", [&](const TopoDS_Face& iFace) {
    if (ioCovered.Contains(iFace)) return false;
    if (!CanBeMeshed(iFace, iSize, nearest * iSize, {}, &ioKnown)) return true;
    ioCovered.Add(iFace);
    return false;
  });
}

// Those that come back from a file as others, as their edges hide gaps. What it keeps comes again with the next body, too.
ZorSkinFault FindFacesThatFilesChange(const ZorBody& iBody, const ZorBody& iOther, double iSize, TopTools_MapOfShape& ioKept,
                                      KnownFaces& ioKnown) {
  constexpr double widestGap = 5e-3;
  TopTools_MapOfShape old;
  CallEngine("check of a result", [&] {
    for (const ZorEdge* const edge : iOther.GetCells<ZorEdge>()) old.Add(ShapeOf(edge));
  });
  return FindNewFacesBy(iBody, iOther, "a file doesn't keep a face", [&](const TopoDS_Face& iFace) {
    if (ioKept.Contains(iFace)) return std::vector<TopoDS_Shape>();
    const auto isOld = [&](const TopoDS_Edge& iEdge) { return old.Contains(iEdge); };
    const std::vector<TopoDS_Shape> gaps = FindGapsHiddenFromFile(iFace, widestGap * iSize, isOld, &ioKnown);
    if (gaps.empty()) ioKept.Add(iFace);
    return gaps;
  });
}

// Flat ones whose borders touch, as where a bore in a leaning wall comes down to a floor: many have no mesh then, or come back
// from a file with other borders. So do curved ones that hide gaps. Others come again with the next body.
ZorSkinFault FindFacesSpoiltInFiles(const ZorBody& iBody, const ZorBody& iOther, double iSize, TopTools_MapOfShape& ioKept) {
  constexpr double nearest = 0.05, widestGap = 1e-4;
  TopTools_MapOfShape old;
  CallEngine("check of a result", [&] {
    for (const ZorEdge* const edge : iOther.GetCells<ZorEdge>()) old.Add(ShapeOf(edge));
  });
  const auto isOld = [&](const TopoDS_Edge& iEdge) { return old.Contains(iEdge); };
  const auto isWide = [&](const TopoDS_Edge& iEdge) { return BRep_Tool::Tolerance(iEdge) > widestGap && !isOld(iEdge); };
  // With its neighbours, which a file holds as well, a face may be valid there that isn't by itself.
  std::optional<bool> isWholeValid;
  const auto isValid = [&](const TopoDS_Face& iFace) {
    if (IsValidInFile(iFace)) return true;
    if (!isWholeValid) isWholeValid = IsValidInFile(ShapeOf(&iBody));
    return *isWholeValid;
  };
  const auto isSpoilt = [&](const TopoDS_Face& iFace) {
    if (BRepAdaptor_Surface(iFace, false).GetType() != GeomAbs_Plane)
      return std::ranges::any_of(EdgesIn(iFace), isWide) && !isValid(iFace);
    return MayBordersTouch(iFace, nearest * iSize, isOld) &&
           (DoWiresTouchAlong(iFace, isOld) || !isValid(iFace) || !HasAnyMesh(iFace, iSize));
  };
  const char* const what = "a file spoils a face";
  ZorSkinFault fault = FindNewFaces(iBody, iOther, what, [&](const TopoDS_Face& iFace) {
    if (ioKept.Contains(iFace)) return false;
    if (isSpoilt(iFace)) return true;
    ioKept.Add(iFace);
    return false;
  });
  if (!fault.Faces.empty()) return fault;
  TopTools_MapOfShape touched;
  CallEngine("check of a result", [&] {
    std::vector<TopoDS_Face> added;
    for (const ZorFace* const face : iBody.GetCells<ZorFace>())
      if (!iOther.Contains(face)) added.push_back(TopoDS::Face(ShapeOf(face)));
    for (const TopoDS_Face& face : FindTouchesSpoiltInFile(ShapeOf(&iBody), added, isOld)) touched.Add(face);
  });
  return FindNewFaces(iBody, iOther, what, [&](const TopoDS_Face& iFace) { return touched.Contains(iFace); });
}

}  // namespace

struct ZorSkinJudge::Before {
  const ZorBody& Body;
  Asked What;
  double Unit = 0;
  std::optional<MeshedSkin> Skin = std::nullopt;
  TopTools_MapOfShape Covered = {}, Kept = {};  // faces of bodies that were judged
  std::shared_ptr<KnownFaces> Known = std::make_shared<KnownFaces>();
  FilletMemory Rounded = {};
  const MeshedSkin& GetSkin() {
    if (!Skin) {
      Unit = std::visit([&](const auto& iWhat) { return UnitOf(Body, iWhat); }, What);
      const double sag = SkinComparison::ChooseSag(Body, Unit);
      Skin.emplace(Body, sag);
      // Where one face has no mesh nothing can be compared. A border that crosses itself by a hair lets a coarser one pass.
      constexpr double coarser = 2;
      if (!Skin->IsWhole())
        if (MeshedSkin other(Body, coarser * sag); other.IsWhole()) Skin.emplace(std::move(other));
    }
    return *Skin;
  }
};

ZorSkinJudge::ZorSkinJudge(const ZorBody& iBefore, Asked iAsked) : _Before(new Before{iBefore, std::move(iAsked)}) {}
ZorSkinJudge::~ZorSkinJudge() = default;

const std::shared_ptr<KnownFaces>& ZorSkinJudge::GetKnownFaces() const { return _Before->Known; }

std::vector<ZorSkinFault> ZorSkinJudge::FindFaults(const ZorBody& iAfter, bool iIsChecked, ZorSkinFindings* oMore) const {
  if (!iIsChecked)
    if (const std::vector<ZorFace*> faces = FindNewInvalidFaces(_Before->Body, iAfter, *_Before->Known); !faces.empty()) {
      std::vector<ZorMathPoint> places;
      for (const ZorFace* const face : faces)
        for (const ZorCell* const vertex : face->GetBoundary(0))
          places.push_back(static_cast<const ZorVertex*>(vertex)->GetMathPoint());
      return {{"faces aren't valid", places, 0, faces.front()->GetBoundingBox().GetLow(), faces}};
    }
  if (ZorSkinFault doubled = FindDoubledEdges(iAfter);
      !doubled.Places.empty() && doubled.Places.size() > CountEdgesToDouble(_Before->Body))
    return {std::move(doubled)};
  const MeshedSkin& skin = _Before->GetSkin();
  // Smaller gaps come where strips meet; they do no harm, and other tries have them, too. Moved faces meet exactly.
  const double part = std::holds_alternative<ZorAskedOffset>(_Before->What) ? 0.05 : 0.2;
  const double widest = std::max(part * _Before->Unit, 10 * iAfter.GetFactory()->GetResolution());
  if (ZorSkinFault gaping = FindGapingFaces(iAfter, &_Before->Body, widest);
      gaping.Amount > 0 && gaping.Amount > 1.01 * FindGapingFaces(_Before->Body, nullptr, widest).Amount)
    return {std::move(gaping)};
  if (std::holds_alternative<ZorAskedFillet>(_Before->What))
    if (ZorSkinFault bare = FindBareFaces(iAfter, _Before->Body, _Before->Unit, _Before->Covered, *_Before->Known);
        !bare.Faces.empty())
      return {std::move(bare)};
  const bool isDraft = std::holds_alternative<ZorAskedDraft>(_Before->What);
  if (ZorSkinFault changing =
          isDraft ? FindFacesSpoiltInFiles(iAfter, _Before->Body, _Before->Unit, _Before->Kept)
                  : FindFacesThatFilesChange(iAfter, _Before->Body, _Before->Unit, _Before->Kept, *_Before->Known);
      !changing.Faces.empty())
    return {std::move(changing)};
  SkinComparison comparison(skin, _Before->Body, iAfter, _Before->Unit);
  std::visit(
      [&](const auto& iWhat) {
        if constexpr (std::is_same_v<std::decay_t<decltype(iWhat)>, ZorAskedFillet>)
          comparison.Judge(iWhat, _Before->Rounded);
        else
          comparison.Judge(iWhat);
      },
      _Before->What);
  if (oMore) *oMore = comparison.TakeFindings();
  return comparison.TakeFaults();
}

bool ZorSkinJudge::IsValidInFile(const ZorBody& iAfter) const {
  bool isValid = true;
  CallEngine("check of a result", [&] {
    isValid = ::IsValidInFile(ZorGetShapeOfBody(&iAfter)) || !::IsValidInFile(ZorGetShapeOfBody(&_Before->Body));
  });
  return isValid;
}

ZorListPtr<ZorFace> ZorSkinJudge::FindFacesToBlame(const ZorBody& iAfter, bool iIsChecked, ZorSkinFindings* oMore) const {
  const std::vector<ZorSkinFault> faults = FindFaults(iAfter, iIsChecked, oMore);
  ZorListPtr<ZorFace> faces;
  for (const ZorSkinFault& fault : faults) {
    for (ZorFace* const face : fault.Faces)
      if (_Before->Body.Contains(face)) faces.Append(face);
    if (fault.Faces.empty()) continue;  // the whole skin
    const std::vector<ZorFace*> beside = _Before->GetSkin().FindFacesAt(_Before->GetSkin().FindFoot(fault.Where));
    for (ZorFace* const face : beside) faces.Append(face);
  }
  faces.RemoveDuplicates();
  return faces.Size() > 0 || faults.empty() ? faces : _Before->Body.GetCells<ZorFace>();
}
