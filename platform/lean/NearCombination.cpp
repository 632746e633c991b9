#include "lean/NearCombination.h"

#include <BOPAlgo_Alerts.hxx>
#include <BOPAlgo_Builder.hxx>
#include <BOPTools_AlgoTools.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBndLib.hxx>
#include <BRepCheck_Shell.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "engine/EngineProgress.h"
#include "engine/TightCorners.h"
#include "engine/ZorShapeParts.h"
#include "lean/DraftCells.h"
#include "lean/MouldSkin.h"
#include "lean/TouchingFiller.h"
#include "offset/Resurfaced.h"
#include "stream/ZorWatchedRun.h"

namespace {

// A skin as a sum of faces: each counts 1 as its own surface looks, -1 the other way round. To add matter is to add the skins of
// cells, and what then lies between matter on both sides cancels out.
class FaceSum {
 public:
  void Add(const TopoDS_Shape& iFace, int iTimes) {
    const std::size_t index = _Faces.Add(iFace) - 1;
    if (index == _Sums.size()) _Sums.push_back(0);
    _Sums[index] += iTimes * SignOf(iFace);
  }
  int Find(const TopoDS_Shape& iFace) const {
    const int index = _Faces.FindIndex(iFace);
    return index > 0 ? _Sums[index - 1] * SignOf(iFace) : 0;
  }
  // As they look outwards; none when some lie on each other.
  std::vector<TopoDS_Shape> GetFaces() const {
    std::vector<TopoDS_Shape> faces;
    for (int k = 1; k <= _Faces.Extent(); ++k) {
      if (std::abs(_Sums[k - 1]) > 1) return {};
      if (_Sums[k - 1] != 0) faces.push_back(_Faces(k).Oriented(_Sums[k - 1] > 0 ? TopAbs_FORWARD : TopAbs_REVERSED));
    }
    return faces;
  }

 private:
  TopTools_IndexedMapOfShape _Faces;
  std::vector<int> _Sums;
};

bool IsBorder(const TopoDS_Shape& iFace) {
  return iFace.Orientation() == TopAbs_FORWARD || iFace.Orientation() == TopAbs_REVERSED;
}

// Not so where faces that lie on each other haven't been found to be one.
bool LooksOutwards(const TopoDS_Shape& iSolid) {
  for (TopExp_Explorer shell(iSolid, TopAbs_SHELL); shell.More(); shell.Next())
    if (BRepCheck_Shell(TopoDS::Shell(shell.Current())).Orientation() != BRepCheck_NoError) return false;
  return true;
}

// What has become flat in a place has the same face twice there, which is no solid. The engine's search for places in it would
// leave memory behind. Nor does it look whether borders cross beside their common ends, which takes longest of all where these
// are long free curves: only faces that aren't sound without that are worth it.
class CellBuilder : public BOPAlgo_Builder {
 public:
  void WidenCorners(const TopoDS_Shape& iFace) const { BOPTools_AlgoTools::CorrectTolerances(iFace, _Given, Widest, false); }

 protected:
  void PostTreat(const Message_ProgressRange&) override {
    for (const TopoDS_Shape& shape : myArguments) TopExp::MapShapes(shape, _Given);
    BOPTools_AlgoTools::CorrectPointOnCurve(myShape, _Given, Widest, false);
    BOPTools_AlgoTools::CorrectShapeTolerances(myShape, _Given, false);
  }
  void FillIn3DParts(TopTools_DataMapOfShapeShape& ioSolids, const Message_ProgressRange& iRange) override {
    if (std::ranges::any_of(myArguments, [this](const TopoDS_Shape& iCell) { return IsFlatSomewhere(iCell); }))
      AddError(new BOPAlgo_AlertBuilderFailed);
    else
      BOPAlgo_Builder::FillIn3DParts(ioSolids, iRange);
  }

 private:
  static constexpr double Widest = 0.05;
  bool IsFlatSomewhere(const TopoDS_Shape& iCell) const {
    if (iCell.ShapeType() != TopAbs_SOLID) return false;
    TopTools_MapOfShape known;
    const auto isKnown = [&](const TopoDS_Shape& iFace) {
      const TopoDS_Shape* const same = myShapesSD.Seek(iFace);
      return !known.Add(same ? *same : iFace);
    };
    for (TopExp_Explorer face(iCell, TopAbs_FACE); face.More(); face.Next())
      if (const TopTools_ListOfShape* const pieces = myImages.Seek(face.Current());
          pieces ? std::ranges::any_of(*pieces, isKnown) : isKnown(face.Current()))
        return true;
    return false;
  }

  TopTools_IndexedMapOfShape _Given;  // which stay as they are
};

// Faces of real data may lie on each other but for so much. The engine takes them for two then, with a gap between.
constexpr double NearlyTouching = 1e-4;

class NearCombiner {
 public:
  NearCombiner(const TopoDS_Shape& iSolid, const TopTools_ListOfShape& iSmall, bool iIsAdding, double iMostCrumbs,
               double iFuzzy = 0)
      : _Solid(iSolid), _Small(iSmall), _IsAdding(iIsAdding), _MostCrumbs(iMostCrumbs) {
    _Filler.SetFuzzyValue(iFuzzy);
  }

  NearCombination Run() {
    FindNear();
    if (_Near.IsNull() || !Intersect()) return {};
    _HasGaps = _IsUnclear = !AddCells();
    if (_IsUnclear) return {};
    const std::vector<TopoDS_Shape> faces = _Skin.GetFaces();
    TopTools_MapOfShape old;
    for (TopExp_Explorer face(_Near, TopAbs_FACE); face.More(); face.Next()) old.Add(face.Current());
    DropNewLines(faces, _Builder);
    for (const TopoDS_Shape& face : faces)
      if (!old.Contains(face) && !IsSoundFace(face)) {
        _Builder.WidenCorners(face);
        if (!IsSoundFace(face)) return {};
      }
    NearCombination result;
    result.Shape = MakeSolid(faces, old);
    if (_LosesMuch) return {};
    _HasGaps = result.Shape.IsNull() || HasDoubledFaces(faces);
    if (_HasGaps) return {};
    _IsUnclear = !LooksOutwards(result.Shape);
    if (_IsUnclear) return {};
    TopTools_IndexedMapOfShape corners;
    TopExp::MapShapes(_Solid, TopAbs_VERTEX, corners);
    for (const TopoDS_Shape& solid : _Small) TopExp::MapShapes(solid, TopAbs_VERTEX, corners);
    TightenCorners(result.Shape, [&](const TopoDS_Vertex& vertex) { return corners.Contains(vertex); });
    FindAllImages(_Near, _Builder, result);
    return result;
  }
  // Whether more tolerance may help.
  bool HasGaps() const { return _HasGaps; }

  // Whether the engine can't tell the cells apart with the near faces alone. All together take longer.
  bool IsUnclear() const { return _IsUnclear; }
  NearCombination CombineWhole() const {
    TopTools_ListOfShape solid;
    solid.Append(_Solid);
    TouchingFiller filler;
    if (!filler.Intersect(solid, _Small)) return {};
    BRepAlgoAPI_Fuse fusion(filler);
    BRepAlgoAPI_Cut cut(filler);
    BRepAlgoAPI_BooleanOperation& joining = _IsAdding ? static_cast<BRepAlgoAPI_BooleanOperation&>(fusion) : cut;
    joining.SetArguments(solid);
    joining.SetTools(_Small);
    joining.SetNonDestructive(true);
    joining.Build(EngineProgress());
    NearCombination result;
    result.Shape = FindSolid(joining, _MostCrumbs);
    if (result.Shape.IsNull()) return {};
    DropNewLines(PartsOfKind(result.Shape, TopAbs_FACE), joining);
    if (_IsAdding) result.Shape = WithoutNewVoids(result.Shape, _Solid);
    if (!HasRightVolume(result.Shape) || HasInnerFaces(result.Shape)) return {};
    FindAllImages(_Solid, joining, result);
    return result;
  }

 private:
  // A wedge that only touches a face with its edge leaves a line there that ends within the face.
  template <class Builder>
  void DropNewLines(const std::vector<TopoDS_Shape>& iFaces, Builder& ioBuilder) const {
    TopTools_MapOfShape old, lines;
    for (TopExp_Explorer face(_Solid, TopAbs_FACE); face.More(); face.Next()) old.Add(face.Current());
    for (TopExp_Explorer edge(_Solid, TopAbs_EDGE); edge.More(); edge.Next()) {
      if (edge.Current().Orientation() != TopAbs_INTERNAL) continue;
      lines.Add(edge.Current());
      for (const TopoDS_Shape& piece : ioBuilder.Modified(edge.Current())) lines.Add(piece);
    }
    for (const TopoDS_Shape& face : iFaces)
      if (!old.Contains(face)) DropLooseEdges(face, lines);
  }

  void FindNear() {
    constexpr double gap = 1e-3;
    std::vector<Bnd_Box> places;
    for (const TopoDS_Shape& solid : _Small) {
      BRepBndLib::Add(solid, places.emplace_back());
      places.back().Enlarge(gap);
    }
    const BRep_Builder make;
    for (TopExp_Explorer face(_Solid, TopAbs_FACE); face.More(); face.Next()) {
      Bnd_Box box;
      BRepBndLib::Add(face.Current(), box);
      if (std::ranges::all_of(places, [&](const Bnd_Box& iPlace) { return iPlace.IsOut(box); })) {
        _Far.push_back(face.Current());
        continue;
      }
      if (_Near.IsNull()) make.MakeShell(_Near);
      make.Add(_Near, face.Current());
    }
  }

  bool Intersect() {
    _Filler.AddArgument(_Near);
    for (const TopoDS_Shape& solid : _Small) _Filler.AddArgument(solid);
    _Filler.SetNonDestructive(true);
    _Filler.Perform(EngineProgress());
    if (_Filler.HasErrors()) return false;
    _Builder.AddArgument(_Near);
    for (const TopoDS_Shape& solid : _Small) _Builder.AddArgument(solid);
    _Builder.SetNonDestructive(true);
    _Builder.SetCheckInverted(false);
    _Builder.PerformWithFiller(_Filler, EngineProgress());
    if (_Builder.HasErrors()) return false;
    for (TopExp_Explorer face(_Near, TopAbs_FACE); face.More(); face.Next())
      if (const TopTools_ListOfShape* const pieces = _Builder.Images().Seek(face.Current()))
        for (const TopoDS_Shape& piece : *pieces) {
          const bool isTurned =
              !piece.IsEqual(face.Current()) && BOPTools_AlgoTools::IsSplitToReverse(piece, face.Current(), _Builder.Context());
          _Skin.Add(isTurned ? piece.Reversed() : piece, 1);
        }
      else
        _Skin.Add(face.Current(), 1);
    // Borders that others go on from stay as they are.
    TopTools_MapOfShape near;
    for (TopExp_Explorer edge(_Near, TopAbs_EDGE); edge.More(); edge.Next()) near.Add(edge.Current());
    return std::ranges::all_of(_Far, [&](const TopoDS_Shape& iFace) {
      for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
        if (near.Contains(edge.Current()) && !_Builder.Modified(edge.Current()).IsEmpty()) return false;
      return true;
    });
  }

  // Those pieces of the small solids that lie outside the matter, or in it.
  bool AddCells() {
    std::vector<TopoDS_Shape> open;
    TopTools_MapOfShape known;
    for (TopExp_Explorer cell(_Builder.Shape(), TopAbs_SOLID); cell.More(); cell.Next())
      if (known.Add(cell.Current())) open.push_back(cell.Current());
    // Where one has no face of the skin its neighbours tell.
    FaceSum inside, outside;
    for (std::size_t left = open.size() + 1; !open.empty() && open.size() < left;) {
      left = open.size();
      for (const TopoDS_Shape& cell : std::exchange(open, {})) {
        int in = 0, out = 0;
        for (TopExp_Explorer face(cell, TopAbs_FACE); face.More(); face.Next()) {
          if (!IsBorder(face.Current())) continue;
          const int skin = _Skin.Find(face.Current());
          in += skin > 0 || (skin == 0 && inside.Find(face.Current()) < 0);
          out += skin < 0 || (skin == 0 && outside.Find(face.Current()) < 0);
        }
        if (in > 0 && out > 0) return false;
        if (in + out == 0) {
          open.push_back(cell);
          continue;
        }
        for (TopExp_Explorer face(cell, TopAbs_FACE); face.More(); face.Next())
          if (IsBorder(face.Current())) (in > 0 ? inside : outside).Add(face.Current(), 1);
      }
    }
    if (!open.empty()) return false;
    for (const TopoDS_Shape& face : (_IsAdding ? outside : inside).GetFaces()) _Skin.Add(face, _IsAdding ? 1 : -1);
    return true;
  }

  // Whether a face of the small solids lies on one of the solid, but for splines.
  bool HasDoubledFaces(const std::vector<TopoDS_Shape>& iFaces) const {
    TopTools_MapOfShape small;
    for (const TopoDS_Shape& solid : _Small)
      for (TopExp_Explorer face(solid, TopAbs_FACE); face.More(); face.Next()) {
        small.Add(face.Current());
        if (const TopTools_ListOfShape* const pieces = _Builder.Images().Seek(face.Current()))
          for (const TopoDS_Shape& piece : *pieces) small.Add(piece);
      }
    struct PlainFace {
      TopoDS_Face Face;
      Bnd_Box Box;
      std::unique_ptr<BRepTopAdaptor_FClass2d> Border = nullptr;  // once something lies near it
    };
    std::vector<PlainFace> added, own;
    for (const TopoDS_Shape& face : iFaces) {
      if (GeomAdaptor_Surface(BRep_Tool::Surface(TopoDS::Face(face))).GetType() >= GeomAbs_BezierSurface) continue;
      PlainFace& plain = (small.Contains(face) ? added : own).emplace_back(TopoDS::Face(face));
      BRepBndLib::Add(face, plain.Box);
      plain.Box.Enlarge(NearlyTouching);
    }
    const auto liesOn = [](const gp_Pnt& iPoint, PlainFace& iFace) {
      if (iFace.Box.IsOut(iPoint)) return false;
      ShapeAnalysis_Surface surface(BRep_Tool::Surface(iFace.Face));
      const gp_Pnt2d place = surface.ValueOfUV(iPoint, 1e-7);
      if (surface.Gap() >= NearlyTouching) return false;
      if (!iFace.Border) iFace.Border = std::make_unique<BRepTopAdaptor_FClass2d>(iFace.Face, 1e-7);
      return iFace.Border->Perform(place) == TopAbs_IN;
    };
    return std::ranges::any_of(added, [&](const PlainFace& iNew) {
      return AnyPlace(iNew.Face, [&](const gp_Pnt& iPoint, const gp_Vec&) {
        return std::ranges::any_of(own, [&](PlainFace& iOther) { return liesOn(iPoint, iOther); });
      });
    });
  }

  // No more can come or go than the small solids hold. The engine may lose the solid itself and call that a success.
  bool HasRightVolume(const TopoDS_Shape& iMade) const {
    constexpr double more = 1.1;
    double most = 0;
    for (const TopoDS_Shape& solid : _Small) most += std::abs(VolumeInside(solid));
    return std::abs(VolumeInside(iMade) - VolumeInside(_Solid)) <= more * most;
  }

  // With matter on both sides. The engine leaves some where it loses the other faces of a cell, and can't join them.
  static bool HasInnerFaces(const TopoDS_Shape& iMade) {
    for (TopExp_Explorer face(iMade, TopAbs_FACE); face.More(); face.Next())
      if (face.Current().Orientation() == TopAbs_INTERNAL) return true;
    return false;
  }

  // Shells of faces that hang together. Null when one is open, or when there is more than one solid.
  TopoDS_Shape MakeSolid(const std::vector<TopoDS_Shape>& iNear, const TopTools_MapOfShape& iOld) {
    TopTools_IndexedMapOfShape faces;
    TopTools_IndexedDataMapOfShapeListOfShape owners;
    for (const auto* const some : {&std::as_const(_Far), &iNear})
      for (const TopoDS_Shape& face : *some) {
        faces.Add(face);
        TopExp::MapShapesAndAncestors(face, TopAbs_EDGE, TopAbs_FACE, owners);
      }
    const BRep_Builder make;
    std::vector<char> isDone(faces.Extent() + 1);
    std::vector<TopoDS_Shell> shells;
    for (int first = 1; first <= faces.Extent(); ++first) {
      if (isDone[first]) continue;
      TopoDS_Shell& shell = shells.emplace_back();
      make.MakeShell(shell);
      std::vector<int> front{first};
      isDone[first] = 1;
      while (!front.empty()) {
        const TopoDS_Shape face = faces(front.back());
        front.pop_back();
        make.Add(shell, face);
        for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next()) {
          if (!IsBorder(edge.Current())) continue;
          const TopTools_ListOfShape& around = owners.FindFromKey(edge.Current());
          // Odd ones are open. Shells may touch along an edge.
          if (around.Extent() % 2 != 0 && !iOld.Contains(face) && !BRep_Tool::Degenerated(TopoDS::Edge(edge.Current())))
            return {};
          if (around.Extent() > 2) continue;
          for (const TopoDS_Shape& next : around)
            if (const int index = faces.FindIndex(next); !isDone[index]) {
              isDone[index] = 1;
              front.push_back(index);
            }
        }
      }
      shell.Closed(true);
    }
    return Assemble(shells);
  }

  TopoDS_Shape Assemble(std::vector<TopoDS_Shell>& ioShells) {
    const BRep_Builder make;
    const int before = _Solid.NbChildren();
    if (std::ssize(ioShells) > before) {
      if (before > 1) return {};
      std::ranges::stable_sort(ioShells, std::greater(), &TopoDS_Shell::NbChildren);
      double crumbs = 0;
      for (std::size_t k = 1; k < ioShells.size(); ++k) {
        const double volume = VolumeOf(ioShells[k]);
        if (_IsAdding ? volume > 0 : volume < 0) return {};
        crumbs += volume;
      }
      _LosesMuch = crumbs > _MostCrumbs;
      if (_LosesMuch) return {};
      ioShells.resize(1);
    }
    TopoDS_Solid solid;
    make.MakeSolid(solid);
    for (const TopoDS_Shell& shell : ioShells) make.Add(solid, shell);
    return solid;
  }
  static double VolumeOf(const TopoDS_Shell& iShell) {
    const BRep_Builder make;
    TopoDS_Solid alone;
    make.MakeSolid(alone);
    make.Add(alone, iShell);
    return VolumeInside(alone);
  }

  void FindAllImages(const TopoDS_Shape& iOld, auto& ioOperation, NearCombination& ioResult) const {
    FindImages(iOld, ioOperation, ioResult.Shape, ioResult.Images);
    for (const TopoDS_Shape& solid : _Small) FindImages(solid, ioOperation, ioResult.Shape, ioResult.ImagesOfSmall);
  }
  static void FindImages(const TopoDS_Shape& iOld, auto& ioOperation, const TopoDS_Shape& iMade,
                         TopTools_DataMapOfShapeListOfShape& ioImages) {
    TopTools_IndexedMapOfShape cells, result;
    TopExp::MapShapes(iOld, cells);
    TopExp::MapShapes(iMade, result);
    for (int k = 1; k <= cells.Extent(); ++k) {
      const TopoDS_Shape& cell = cells(k);
      if (cell.ShapeType() < TopAbs_FACE || cell.ShapeType() == TopAbs_WIRE) continue;
      TopTools_ListOfShape images;
      for (const TopoDS_Shape& image : ioOperation.Modified(cell))
        if (const int index = result.FindIndex(image)) images.Append(result(index));
      if (images.IsEmpty() && result.Contains(cell)) continue;
      ioImages.Bind(cell, images);
    }
  }

  const TopoDS_Shape& _Solid;
  const TopTools_ListOfShape& _Small;
  const bool _IsAdding;
  const double _MostCrumbs;
  TopoDS_Shell _Near;
  std::vector<TopoDS_Shape> _Far;
  TouchingFiller _Filler;
  CellBuilder _Builder;
  FaceSum _Skin;  // near the small solids
  bool _HasGaps = false, _IsUnclear = false;
  bool _LosesMuch = false;  // as it has come apart
};

}  // namespace

NearCombination CombineNear(const TopoDS_Shape& iSolid, const TopTools_ListOfShape& iSmall, bool iIsAdding, double iMostCrumbs) {
  ZorGoOn();
  NearCombiner combiner(iSolid, iSmall, iIsAdding, iMostCrumbs);
  NearCombination made = combiner.Run();
  if (combiner.HasGaps()) made = NearCombiner(iSolid, iSmall, iIsAdding, iMostCrumbs, NearlyTouching).Run();
  if (made.Shape.IsNull() && combiner.IsUnclear()) made = combiner.CombineWhole();
  std::vector<TopoDS_Shape> before(iSmall.begin(), iSmall.end());
  before.push_back(iSolid);
  return made.Shape.IsNull() || HasMeltedCorners(made.Shape, before) ? NearCombination() : made;
}
