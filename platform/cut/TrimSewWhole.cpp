/*
 * Builds the final shape of a trim-and-sew run once the edge pieces have their fates. The faces of
 * the shells that change are gathered together with the tool's faces, joined over shared edges
 * into groups, and each group becomes a shell that goes back to a part of the target. A refusal
 * travels through _Result.Reason, which BuildResult tests between the steps, so a step may run on
 * for a while after it has refused. Faces are named by their position in one list, and that order
 * also decides the order of the groups.
 */
#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <map>
#include <numeric>

#include "cut/TrimSewRun.h"
#include "engine/SolidsOfShells.h"

void TrimSewRun::BuildResult() {
  const std::vector<NewFace> faces = CollectFaces();
  if (!_Result.Reason.empty()) return;
  // A null list means that no image was recorded for the shape; a list that is there but empty
  // means that nothing of it is left. The test has to come after CollectFaces, which records the
  // images of faces.
  for (const TopoDS_Shape& kept : _Options.Kept)
    if (const TopTools_ListOfShape* const images = _Result.Images.Seek(kept); images && images->IsEmpty())
      return Refuse("face to keep would go", _Tool);
  const std::vector<std::vector<int>> groups = GroupFaces(faces);
  if (!_Result.Reason.empty()) return;
  Assemble(faces, groups);
  if (_Result.Reason.empty())
    WriteImages();
  else
    _Result.Shape.Nullify();
}

// The faces of all shells that change: old ones, trimmed ones and the tool's.
std::vector<TrimSewRun::NewFace> TrimSewRun::CollectFaces() {
  std::vector<bool> isWhole(_Faces.size(), true), isGone(_Faces.size(), true);
  for (std::size_t f = 0; f < _Faces.size(); f++) {
    // A face with borders is neither whole nor gone, whatever its pieces say. Without borders, one
    // split edge or one piece that is not kept ends isWhole, and one piece that is not gone ends
    // isGone. A mix leaves both false, which also leads to Rebuild.
    isWhole[f] = isGone[f] = _Faces[f].Borders.empty();
    VisitPieces(_Faces[f], [&](const Use& iUse) {
      const Piece& piece = _Pieces[iUse.Place];
      if (piece.IsPole) return;
      isWhole[f] = isWhole[f] && piece.Lot == Fate::Kept && _Edges[piece.Origin].PieceCount == 1;
      isGone[f] = isGone[f] && piece.Lot == Fate::Gone;
    });
    // One such face is enough to take its whole shell apart. The loop must finish before IsChanged
    // is read below, since a later face may still mark the shell of an earlier one.
    if (!isWhole[f]) _Shells[_Faces[f].Shell].IsChanged = true;
  }
  std::vector<NewFace> faces;
  for (std::size_t f = 0; f < _Faces.size(); f++) {
    const TargetFace& face = _Faces[f];
    // Assemble reuses an unchanged shell as it is, so its faces must not enter the list.
    if (!_Shells[face.Shell].IsChanged) continue;
    if (isWhole[f]) {
      // The position in _Faces goes along, so that GroupFaces can read the stored edge uses
      // instead of exploring the face.
      faces.push_back({face.Shape, static_cast<int>(f), face.Shell});
      continue;
    }
    AddImage(face.Shape, {});
    if (isGone[f]) continue;
    const std::vector<TopoDS_Face> parts = Rebuild(face);
    if (parts.empty()) RefuseOpenBorders(face);
    for (const TopoDS_Face& part : parts) {
      AddImage(face.Shape, part);
      faces.push_back({part, -1, face.Shell});
    }
  }
  // A tool face has neither stored edges nor a shell of the target, hence -1 twice; it has no say
  // in which part its group goes to.
  for (TopExp_Explorer face(_Tool, TopAbs_FACE); face.More(); face.Next())
    faces.push_back({TopoDS::Face(face.Current()), -1, -1});
  return faces;
}

// Faces that hang together. Every edge must join two of them that run it in opposite senses, unless it was free before.
std::vector<std::vector<int>> TrimSewRun::GroupFaces(const std::vector<NewFace>& iFaces) {
  struct Seam {
    int First = -1, Uses = 0, Balance = 0;
  };
  std::vector<Seam> seams(_Edges.size());  // old edges first, so that old faces need no search
  TopTools_IndexedMapOfShape fresh;
  std::vector<int> roots(iFaces.size());
  std::iota(roots.begin(), roots.end(), 0);
  // Union-find in which the smaller position becomes the root, so a root is the first face of its
  // group. The walk shortens the path that it follows.
  const auto rootOf = [&](int iFace) {
    while (roots[iFace] != iFace) iFace = roots[iFace] = roots[roots[iFace]];
    return iFace;
  };
  const auto unite = [&](int iOne, int iOther) {
    const int one = rootOf(iOne), other = rootOf(iOther);
    roots[std::max(one, other)] = std::min(one, other);
  };
  // Calls iVisit(face, seam, sign) for every edge of every face.
  const auto visitSeams = [&](const auto& iVisit) {
    for (std::size_t i = 0; i < iFaces.size(); i++) {
      const int face = static_cast<int>(i);
      if (iFaces[i].Old >= 0) {
        for (const Use& use : _Faces[iFaces[i].Old].Edges)
          if (!_Edges[use.Place].Curve.IsNull()) iVisit(face, static_cast<std::size_t>(use.Place), use.Sign);
        continue;
      }
      for (TopExp_Explorer edge(iFaces[i].Shape, TopAbs_EDGE); edge.More(); edge.Next()) {
        if (BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) continue;
        // Both maps count from 1, and FindIndex gives 0 for an edge it does not hold. With 10 old
        // edges the first fresh one gets 10 + 1 = 11 and thus seam 10, right behind the old ones.
        // An edge met again keeps its number, so later passes find the same seams.
        std::size_t at = static_cast<std::size_t>(_EdgeMap.FindIndex(edge.Current()));
        if (at == 0) at = _Edges.size() + static_cast<std::size_t>(fresh.Add(edge.Current()));
        if (seams.size() < at) seams.resize(at);
        iVisit(face, at - 1, SignOf(edge.Current()));
      }
    }
  };
  visitSeams([&](int iFace, std::size_t iSeam, int iSign) {
    Seam& seam = seams[iSeam];
    if (seam.First < 0) seam.First = iFace;
    seam.Uses++;
    seam.Balance += iSign;
    unite(iFace, seam.First);
  });
  if (std::ranges::any_of(seams, [](const Seam& iSeam) { return iSeam.Uses > 2; })) {
    // What touches in an edge alone stays apart: then each part runs that edge in both senses.
    std::iota(roots.begin(), roots.end(), 0);
    std::map<std::pair<std::size_t, int>, int> balances;  // of such edges, in each part
    visitSeams([&](int iFace, std::size_t iSeam, int) {
      if (seams[iSeam].Uses <= 2) unite(iFace, seams[iSeam].First);
    });
    // The parts are keyed by root, so the uniting pass above must be over before the balances are
    // summed.
    visitSeams([&](int iFace, std::size_t iSeam, int iSign) {
      if (seams[iSeam].Uses > 2) balances[{iSeam, rootOf(iFace)}] += iSign;
    });
    // A part with balance 0 closes over the edge by itself and drops out. If parts A, B and C use
    // an edge with +1, -1 and both, C drops out and A and B are united. The map sorts by edge
    // first, which makes the parts of one edge neighbours.
    std::erase_if(balances, [](const auto& iPart) { return iPart.second == 0; });
    for (auto part = balances.begin(); part != balances.end(); ++part)
      if (const auto next = std::next(part); next != balances.end() && next->first.first == part->first.first)
        unite(part->first.second, next->first.second);
  }
  // Only edges outside _EdgeMap are tested here. A single use is refused, and so are two uses with
  // +1 and +1, whose balance is 2.
  for (int i = 1; i <= fresh.Size(); i++) {
    const Seam& seam = seams[_Edges.size() + static_cast<std::size_t>(i) - 1];
    if ((seam.Uses % 2 != 0 || seam.Balance != 0) && !_Free.Contains(fresh(i))) Refuse("open result", fresh(i));
  }
  std::vector<std::vector<int>> groups(iFaces.size());
  for (std::size_t i = 0; i < iFaces.size(); i++) groups[rootOf(static_cast<int>(i))].push_back(static_cast<int>(i));
  std::erase_if(groups, [](const std::vector<int>& iGroup) { return iGroup.empty(); });
  return groups;
}

// A tool that lies on what it would cut off leaves a shell without anything in it.
static bool IsFlat(const TopoDS_Shape& iShell, double iTolerance) {
  // The sign of the volume depends on which way the shell faces, hence the absolute value. A thin
  // plate with sides of 100 and thickness t has a volume of 100 t and a surface of about 200, so
  // it counts as flat up to t = 2 * iTolerance.
  GProp_GProps volume, area;
  BRepGProp::VolumeProperties(iShell, volume);
  BRepGProp::SurfaceProperties(iShell, area);
  return std::abs(volume.Mass()) <= iTolerance * area.Mass();
}

// Parts that the border never met stay the same objects.
void TrimSewRun::Assemble(const std::vector<NewFace>& iFaces, const std::vector<std::vector<int>>& iGroups) {
  std::vector<std::vector<TopoDS_Shape>> shells(_Parts.size());
  std::vector<int> changes(_Parts.size(), 0);
  for (const TargetShell& shell : _Shells)
    if (shell.IsChanged)
      changes[shell.Part]++;
    else
      shells[shell.Part].push_back(shell.Shape);
  int first = -1;  // for a group without old faces
  for (const TargetShell& shell : _Shells)
    if (first < 0 && shell.IsChanged) first = shell.Part;
  std::vector<int> added(_Parts.size(), 0);
  for (const std::vector<int>& group : iGroups) {
    TopoDS_Shell shell;
    _Builder.MakeShell(shell);
    int part = first;
    for (const int face : group) {
      _Builder.Add(shell, iFaces[face].Shape);
      if (iFaces[face].Shell >= 0) part = _Shells[iFaces[face].Shell].Part;
    }
    // The flag can be worked out only when all faces are in, because it depends on how they share
    // their edges.
    shell.Closed(BRep_Tool::IsClosed(shell));
    const bool isNew = std::ranges::all_of(group, [&](int iFace) { return iFaces[iFace].Old < 0; });
    if (isNew && _Parts[part].ShapeType() == TopAbs_SOLID && IsFlat(shell, _Tolerance))
      return Refuse("tool lies on the target", _Tool);
    shells[part].push_back(shell);
    added[part]++;
  }
  std::vector<TopoDS_Shape> results;
  for (std::size_t part = 0; part < _Parts.size(); part++) {
    if (changes[part] == 0) {
      results.push_back(_Parts[part]);
    } else if (_Parts[part].ShapeType() != TopAbs_SOLID) {
      results.insert(results.end(), shells[part].begin(), shells[part].end());
    } else if (changes[part] == 1 && added[part] == 1) {
      // One shell was replaced by exactly one, so the unchanged shells, such as voids, simply go
      // along and MakeSolids has nothing to sort.
      TopoDS_Solid solid;
      _Builder.MakeSolid(solid);
      for (const TopoDS_Shape& shell : shells[part]) _Builder.Add(solid, shell);
      results.push_back(solid);
    } else {
      // A tool may cut a solid in two, or open a void.
      const std::vector<TopoDS_Shape> solids = MakeSolids(shells[part], _Tolerance);
      // No shells at all means that the part is gone, which is allowed; shells that yield no solid
      // are refused.
      if (solids.empty() && !shells[part].empty()) return Refuse("void outside the solids", _Tool);
      results.insert(results.end(), solids.begin(), solids.end());
    }
  }
  if (results.size() == 1 && _Target.ShapeType() != TopAbs_COMPOUND) {
    _Result.Shape = results.front();
    return;
  }
  TopoDS_Compound whole;
  _Builder.MakeCompound(whole);
  for (const TopoDS_Shape& result : results) _Builder.Add(whole, result);
  _Result.Shape = whole;
}
