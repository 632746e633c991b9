/*
 * Makes a flat copy of a skin's shell out of its flattened mesh, and judges the outcome. The flat
 * places of mesh vertices feed a fit of edges and faces; CreateShell runs that fit and, if its
 * gaps are small enough, has a builder make the new cells and note which old cell each stands for.
 * Improve reads such a shell, finds where it turns over and adds weighted places to the same fit,
 * so that a further CreateShell starts from more knowledge. Twisted faces are sought on the
 * finished shell, overlaps on the flat mesh alone.
 */
#include "ZorFlatShell.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>

#include "flatten/ZorTopShellUnfoldCommon.h"
#include "flatten/ZorTwistAnalysis.h"
#include "math/ZorBoxTree.h"
#include "search/ZorFacePosition.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

namespace {

ZorMathPoint2D GetPlace(ZorFlattener& ioFlattener, int iVertex) {
  ZorMathPoint2D place;
  ioFlattener.GetUVforVertex(iVertex, place.X, place.Y);
  return place;
}

// This is the mean of the parameters, not of the points in space. The two can be far apart where a
// triangle crosses the seam of a closed surface.
ZorSurParam GetMiddle(const std::array<ZorSurParam, 3>& iCorners) {
  return {(iCorners[0].U + iCorners[1].U + iCorners[2].U) / 3, (iCorners[0].V + iCorners[1].V + iCorners[2].V) / 3};
}

// Good for one run, as the result is moved out at its end. The vectors of new cells run parallel
// to the lists of the skin's table, so the index of an old cell finds its new one; each step must
// append exactly one entry per cell, null if need be.
class Builder {
 public:
  Builder(const ZorBody* iSkin, const ZorMathPlane& iPlane, ZorSkinFit& ioFit)
      : _Skin(iSkin), _Table(iSkin->GetTable()), _Factory(iSkin->GetFactory()), _Plane(iPlane), _Fit(ioFit) {}

  ZorFlatShell Run() {
    // The order is fixed by what each step reads: curves need the surfaces, vertices the curves,
    // edges both curves and vertices, and faces the edges and surfaces.
    for (const ZorFace* const face : _Table.Faces()) _Surfaces.emplace_back(_Fit.CreateSurface(face, _Plane));
    for (std::size_t edge = 0; edge < _Table.Edges().size(); edge++) MakeCurve(edge);
    for (ZorVertex* const vertex : _Table.Vertices()) MakeVertex(vertex);
    for (std::size_t edge = 0; edge < _Table.Edges().size(); edge++) MakeEdge(edge);
    for (std::size_t face = 0; face < _Table.Faces().size(); face++) MakeFace(face);
    const ZorDomain* const shell = _Skin->GetDomain(1);
    std::vector<ZorCellUse> faces;
    for (const ZorDomain::Entry& entry : shell->GetEntries())
      faces.push_back({_Faces[static_cast<std::size_t>(_Table.IndexOf(entry.Cell))], entry.Orientation});
    _Shell.Body = ZorTemporary<ZorBody>(_Factory->CreateBody());
    _Shell.Body->AddDomain(ZorTopBuilder(_Factory).CreateShell(faces));
    return std::move(_Shell);
  }

 private:
  void MakeCurve(std::size_t iEdge) {
    const ZorEdge* const edge = _Table.Edges()[iEdge];
    const ZorEdgeCurve* const old = edge->GetEdgeCurve();
    ZorCurve* const curve = _Fit.CreateCurve(edge, _Plane);
    ZorListVal<ZorEdgeCurveMember> members;
    members.Append({curve, curve->GetLimits(), 1});
    for (const ZorBodyTable::FaceUse& use : _Table.FacesOf(static_cast<int>(iEdge))) {
      ZorPCurve* const own = edge->GetPCurve(_Table.Faces()[static_cast<std::size_t>(use.Face)], use.Side);
      if (!own) continue;
      // A curve on a face may have parameters of its own, so the limits of the edge are converted
      // before they bound the part to be transferred.
      const ZorCrvLimits limits = edge->GetLimits(),
                         ownLimits(old->Convert(limits.GetLow(), own), old->Convert(limits.GetHigh(), own));
      ZorListPtr<ZorPCurve> flat;
      if (ZorTopShellUnfoldUtilities::TransferPCurves(nullptr, own, flat, {ownLimits},
                                                      _Surfaces[static_cast<std::size_t>(use.Face)], nullptr, -1) != 0)
        ZorRaise(ZorErrors::TopOpInFrFSUResultComputationFailed_ERR_7677);
      members.Append({flat[1], flat[1]->GetLimits(), old->GetOrientation(own)});
    }
    constexpr double margin = 1.5;  // between the places where it was measured
    // A measured gap of 0.002 gives a tolerance of 0.003. The resolution is the least it can be,
    // also where no gap was found.
    _Curves.push_back(_Factory->CreateEdgeCurve(members, std::max(margin * _Fit.GetGap(edge), _Factory->GetResolution())));
  }

  void MakeVertex(ZorVertex* iVertex) {
    const std::span<const std::int32_t> edges = _Table.EdgesOf(_Table.IndexOf(iVertex));
    if (edges.empty()) {  // inside a face, which brings it
      // The null keeps the indices in step with the table; MakeFace creates the image of such a
      // vertex.
      _Vertices.push_back(nullptr);
      return;
    }
    const auto edge = static_cast<std::size_t>(edges.front());
    const ZorEdge* const first = _Table.Edges()[edge];
    // Old parameter values are used unchanged on the new curve, here and in MakeEdge, so a fitted
    // curve has to keep the parameters of the old one. Of several edges that meet here the first
    // decides the place.
    const ZorCrvParam param = first->GetStartVertex() == iVertex ? first->GetStartParam() : first->GetEndParam();
    _Vertices.push_back(ZorTopBuilder(_Factory).CreateVertex(_Curves[edge]->EvalPoint(param.GetValue())));
    _Shell.Images.emplace_back(iVertex, _Vertices.back());
  }

  void MakeEdge(std::size_t iEdge) {
    ZorEdge* const edge = _Table.Edges()[iEdge];
    ZorEdgeCurve* const curve = _Curves[iEdge];
    short orientation = 1;
    edge->GetEdgeCurve(&orientation);
    const auto vertexOf = [&](const ZorVertex* old) { return _Vertices[static_cast<std::size_t>(_Table.IndexOf(old))]; };
    _Edges.push_back(ZorTopBuilder(_Factory).CreateEdge(
        curve, orientation, vertexOf(edge->GetStartVertex()), curve->CreateParam(edge->GetStartParam().GetValue()),
        vertexOf(edge->GetEndVertex()), curve->CreateParam(edge->GetEndParam().GetValue())));
    _Shell.Images.emplace_back(edge, _Edges.back());
  }

  void MakeFace(std::size_t iFace) {
    ZorFace* const face = _Table.Faces()[iFace];
    ZorListPtrZorDomain loops;
    for (const ZorUse<ZorDomain>& loop : face->OwnDomains()) {
      std::vector<ZorCellUse> edges;
      for (const ZorDomain::Entry& entry : loop->GetEntries())
        edges.push_back({_Edges[static_cast<std::size_t>(_Table.IndexOf(entry.Cell))], entry.Orientation});
      loops.Append(ZorTopBuilder(_Factory).CreateWire(edges));
    }
    short orientation = 1;
    face->GetSurface(&orientation);
    _Faces.push_back(ZorTopBuilder(_Factory).CreateFace(_Surfaces[iFace], orientation, loops));
    for (const ZorUse<ZorVertex>& vertex : face->GetInnerVertices()) {
      ZorSurParam place;
      // Old and flat surface share their parameters, so the place found on the one is evaluated on
      // the other. A vertex for which none is found gets no image and is left out of the flat
      // face.
      if (!face->GetSurface()->GetParam(vertex->GetMathPoint(), place)) continue;
      ZorVertex* const image = ZorTopBuilder(_Factory).CreateVertex(_Surfaces[iFace]->EvalPoint(ZorTurnIntoFace(face, place)));
      _Faces.back()->AddInnerVertex(image);
      _Shell.Images.emplace_back(vertex.Get(), image);
    }
    _Shell.Images.emplace_back(face, _Faces.back());
  }

  const ZorBody* _Skin;
  const ZorBodyTable& _Table;
  ZorGeoFactory* _Factory;
  const ZorMathPlane& _Plane;
  ZorSkinFit& _Fit;
  ZorFlatShell _Shell;
  std::vector<ZorSurface*> _Surfaces;
  std::vector<ZorEdgeCurve*> _Curves;
  std::vector<ZorVertex*> _Vertices;
  std::vector<ZorEdge*> _Edges;
  std::vector<ZorFace*> _Faces;
};

// Of the triangle's corners on its face; none where the middle between them is no place of the triangle.
std::optional<std::array<ZorSurParam, 3>> GetCorners(const ZorSkinMesh& iMesh, int iTriangle) {
  const ZorFace* const face = iMesh.GetFace(iTriangle);
  std::array<ZorSurParam, 3> corners;
  ZorMathBox box;
  for (std::size_t i = 0; i < 3; i++) {
    const int vertex = iMesh.GetTriangles()[3 * static_cast<std::size_t>(iTriangle) + i];
    // A vertex on an edge or corner has entries for several faces, and only the one for this face
    // has parameters that fit its surface.
    const ZorTessCldTessVertexInfo* info = iMesh.GetInfo(vertex);
    while (info && info->GetFace() != face) info = info->Next();
    if (!info) return std::nullopt;
    corners[i] = info->GetSurParam();
    box.AddInside(iMesh.GetPoint(vertex));
  }
  const double size = box.GetLow().DistanceTo(box.GetHigh());
  const ZorMathPoint middle = face->GetSurface()->EvalPoint(GetMiddle(corners));
  // The check finds triangles across a seam. On a cylinder of radius 10 with corners at angles
  // 0.1, 0.1 and 6.2, the mean is 2.13, about 17 away from a triangle that is itself only about 2
  // wide, so there is no result.
  return middle.DistanceTo(box.GetLow()) <= 2 * size ? std::optional(corners) : std::nullopt;
}

using FlatTriangle = std::array<ZorMathPoint2D, 3>;  // counter-clockwise

// By more than a strip as wide as the tolerance: else all of one lies outside some side of the other.
bool LieOnEachOther(const FlatTriangle& iFirst, const FlatTriangle& iSecond, double iTolerance) {
  const auto isOutside = [&](const FlatTriangle& triangle, const FlatTriangle& other) {
    for (std::size_t i = 0; i < 3; i++) {
      const ZorMathVector2D side = triangle[(i + 1) % 3] - triangle[i];
      // The cross product is the distance from the side times its length, so the tolerance is
      // scaled alike. For a side of 5 and a tolerance of 0.01 the reach is 0.05, and a corner
      // 0.008 inside gives 0.04 and still counts as outside.
      const double reach = iTolerance * side.Norm();
      if (std::ranges::all_of(other, [&](const ZorMathPoint2D& corner) { return (side ^ (corner - triangle[i])) <= reach; }))
        return true;
    }
    return false;
  };
  // Two triangles are apart exactly when a side of one of them separates them, so the sides of
  // both have to be tried. Neighbours with a common edge are apart by this test, as no corner of
  // one is inside that edge of the other.
  return !isOutside(iFirst, iSecond) && !isOutside(iSecond, iFirst);
}

}  // namespace

ZorFlatFit::ZorFlatFit(const ZorBody* iSkin, const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener, const ZorMathPlane& iPlane,
                       const ZorConstraintManager* iConstraints)
    : _Skin(iSkin), _Mesh(iMesh), _Flattener(ioFlattener), _Plane(iPlane), _Fit(iSkin) {
  for (int vertex = 0; vertex < iMesh.GetNumberOfVertices(); vertex++) {
    const ZorMathPoint2D place = GetPlace(ioFlattener, vertex);
    // Where edges lie off the surface only their curves tell the parameters there.
    bool isOnEdge = false;
    // A vertex where several edges meet gives its place to each of them, and none to the faces.
    for (const ZorTessCldTessVertexInfo* info = iMesh.GetInfo(vertex); info; info = info->Next()) {
      if (!info->GetEdge()) continue;
      isOnEdge = true;
      _Fit.AddPlace(info->GetEdge(), info->GetCrvParam(), place);
    }
    if (const ZorTessCldTessVertexInfo* const info = iMesh.GetInfo(vertex); info && !isOnEdge)
      _Fit.AddPlace(info->GetFace(), info->GetSurParam(), place);
  }
  if (!iConstraints) return;
  // Imposed edges follow their wanted places along their whole length, not just at the mesh
  // vertices. The function reads the constraints through the given pointer, so they have to live
  // as long as the fit may call it.
  for (const ZorEdge* const edge : iConstraints->GetEdges())
    _Fit.Impose(
        edge, [&, edge, iConstraints](const ZorCrvParam& param) { return _Plane.Project(iConstraints->GetPlace(edge, param)); });
}

void ZorFlatFit::MeetClosely() { _Fit.SetTolerance(_Skin->GetFactory()->GetResolution() / 10); }

ZorFlatShell ZorFlatFit::CreateShell(double iTolerance) {
  ZorFlatShell shell;
  // A result of 2 means that the fit has no map for some faces. The shell then names them and has
  // no body, so callers must look at the missing and failed cells before they use the body.
  if (_Fit.Run() == 2) {
    for (ZorFace* const face : _Fit.GetMissing()) shell.Missing.Append(face);
    return shell;
  }
  // Written with a negation so that a gap that is not a number fails too.
  for (ZorEdge* const edge : _Skin->GetCells<ZorEdge>())
    if (!(_Fit.GetGap(edge) <= iTolerance)) shell.Failed.Append(edge);
  return shell.Failed.Size() > 0 ? std::move(shell) : Builder(_Skin, _Plane, _Fit).Run();
}

// More than it did before.
void ZorFlatFit::Hold(std::size_t iTriangle, double iWeight) {
  ZorMathPoint2D middle;
  for (std::size_t i = 0; i < 3; i++) {
    const ZorMathPoint2D place = GetPlace(_Flattener, _Mesh.GetTriangles()[3 * iTriangle + i]);
    middle = {middle.X + place.X / 3, middle.Y + place.Y / 3};
  }
  // The fit already has the earlier weight, so only the difference is added: going from 10 to 100
  // adds 90. The corners must exist, which Improve checks before it calls.
  _Fit.AddPlace(_Mesh.GetFace(static_cast<int>(iTriangle)), GetMiddle(*_Corners[iTriangle]), middle,
                iWeight - _Weights[iTriangle]);
  _Weights[iTriangle] = iWeight;
}

// Triangles that turn over hold their faces by their middles too, firmly, and all others of such a face a little. The maps of
// these faces may change over the length of such a triangle.
int ZorFlatFit::Improve(const ZorFlatShell& iShell, const ZorMathVector& iNormal, const ZorListPtrZorFace& iTwisted) {
  constexpr double more = 10, nearCorner = 0.9;
  const auto count = static_cast<std::size_t>(_Mesh.GetNumberOfTriangles());
  // Corners depend on the mesh alone and are worked out in the first call only. The weights start
  // at 0 and keep their values from call to call.
  for (std::size_t triangle = _Corners.size(); triangle < count; triangle++)
    _Corners.push_back(GetCorners(_Mesh, static_cast<int>(triangle)));
  _Weights.resize(count);
  struct Image {
    const ZorSurface* Surface;
    ZorMathVector Normal;
    bool IsTurned = false;
    struct Mean {
      double Sum = 0;
      int Count = 0;
    };
    Mean All{}, Turned{};              // the area of triangles on the skin
    std::vector<ZorSurParam> Where{};  // those that turn over
  };
  std::map<ZorCell*, Image> images;
  // The shell must have been built, as each face of the mesh is looked up among these images
  // further down and a face without one raises an error.
  for (const auto& [cell, image] : iShell.Images) {
    if (image->GetDimension() != 2) continue;
    short orientation = 1;
    const ZorSurface* const surface = static_cast<ZorFace*>(image)->GetSurface(&orientation);
    // The surface may be turned in its face and the face in the shell. With both signs in the
    // normal, a negative product below means upside down, whatever the orientations are.
    images[cell] = {surface, iNormal * (orientation * iShell.Body->GetDomain(1)->GetOrientation(image)),
                    iTwisted.Locate(static_cast<ZorFace*>(image)) != 0};
  }
  std::vector<char> isTurned(count);
  for (std::size_t triangle = 0; triangle < count; triangle++) {
    if (!_Corners[triangle]) continue;
    Image& image = images.at(_Mesh.GetFace(static_cast<int>(triangle)));
    const ZorSurParam middle = GetMiddle(*_Corners[triangle]);
    // Tested at nine tenths of the way from the middle to each corner, so that the points lie
    // inside the triangle and not on the border of the face. With a middle at U = 2 and a corner
    // at U = 3, that is 2.9.
    isTurned[triangle] = std::ranges::any_of(*_Corners[triangle], [&](const ZorSurParam& corner) {
      ZorSurEvalLocal place;
      image.Surface->Eval({std::lerp(middle.U, corner.U, nearCorner), std::lerp(middle.V, corner.V, nearCorner)},
                          ZorSurEvalCommand::First, place);
      return (place.U ^ place.V) * image.Normal < 0;
    });
    image.IsTurned = image.IsTurned || isTurned[triangle];
    if (isTurned[triangle]) image.Where.push_back(middle);
    const int* const vertices = &_Mesh.GetTriangles()[3 * triangle];
    const ZorMathPoint corner = _Mesh.GetPoint(vertices[0]);
    const double area = ((_Mesh.GetPoint(vertices[1]) - corner) ^ (_Mesh.GetPoint(vertices[2]) - corner)).Norm() / 2;
    // Each usable triangle counts for the whole face, and one that turns over counts for the
    // second mean as well.
    for (auto* const mean : {&image.All, isTurned[triangle] ? &image.Turned : nullptr})
      if (mean) {
        mean->Sum += area;
        mean->Count++;
      }
  }
  for (const auto& [face, image] : images) {
    // A face can be reported as twisted though none of its triangles turns over at the tested
    // points. The mean of all its triangles then gives the length.
    const auto& [sum, number] = image.Turned.Count > 0 ? image.Turned : image.All;
    // The root of the mean area serves as a length: areas of 3 and 5 have the mean 4 and give 2. A
    // face without usable triangles is passed over, which also avoids a division by zero.
    if (image.IsTurned && number > 0) _Fit.Refine(static_cast<ZorFace*>(face), image.Where, std::sqrt(sum / number));
  }
  // A triangle that turns over gets weight 10 the first time, 100 if it does so again, and so on.
  // The others of its face get 1 once, as 1 is not more than 1 in the next call. Weights are never
  // lowered, so a triangle that has come right keeps its hold.
  for (std::size_t triangle = 0; triangle < count; triangle++)
    if (_Corners[triangle] && images.at(_Mesh.GetFace(static_cast<int>(triangle))).IsTurned)
      if (const double weight = std::max(_Weights[triangle], 1.0) * (isTurned[triangle] ? more : 1); weight > _Weights[triangle])
        Hold(triangle, weight);
  // Triangles without usable corners are not counted, so 0 does not prove that no face is twisted.
  return static_cast<int>(std::ranges::count(isTurned, 1));
}

ZorListPtrZorFace ZorFindTwistedFaces(const ZorBody* iShell, const ZorMathVector& iNormal, bool iIsWithinBorder) {
  ZorListPtrZorFace twisted;
  const ZorDomain* const shell = iShell->GetDomain(1);
  for (ZorFace* const face : iShell->GetCells<ZorFace>()) {
    short orientation = 1;
    ZorSurface* const surface = face->GetSurface(&orientation);
    ZorTwistAnalysis analysis(surface, *face->GetLimits());
    analysis.SetNormal(iNormal * (orientation * shell->GetOrientation(face)));
    // The analysis covers the whole rectangle of the face's limits. A single twist might lie
    // outside the border and hide another within it, so all are asked for.
    analysis.SetSearchAllTwist(true);
    analysis.Run();
    bool isTwisted = false;
    ZorRawColldouble places;
    analysis.GetTwistUVs(isTwisted, places);
    // The list counts from 1 and holds U and V in turn, so six values are read at 1, 3 and 5. One
    // place that counts is enough to name the face, and it is named once.
    for (int i = 1; i < places.Size(); i += 2)
      if (!iIsWithinBorder || ZorFindPosition(face, {places[i], places[i + 1]}).Side < 0) {
        twisted.Append(face);
        break;
      }
  }
  return twisted;
}

// Triangles that lie on each other show every overlap: borders that cross, a tube that winds about itself without crossing its
// border, and parts that lie exactly on others.
bool ZorOverlaps(const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener, double iTolerance) {
  std::vector<FlatTriangle> triangles;
  std::vector<ZorMathBox> boxes;
  for (std::size_t i = 0; i < iMesh.GetTriangles().size(); i += 3) {
    FlatTriangle& triangle = triangles.emplace_back();
    ZorMathBox& box = boxes.emplace_back();
    for (std::size_t corner = 0; corner < 3; corner++) {
      triangle[corner] = GetPlace(ioFlattener, iMesh.GetTriangles()[i + corner]);
      // The boxes are flat, at height 0, so that a tree made for space can be used in the plane.
      box.AddInside({triangle[corner].X, triangle[corner].Y, 0});
    }
    // The overlap test takes the inside to be on the left of each side. Triangles that are turned
    // over are therefore put the other way round, and turning over alone is not reported as an
    // overlap.
    if (((triangle[1] - triangle[0]) ^ (triangle[2] - triangle[0])) < 0) std::swap(triangle[1], triangle[2]);
  }
  const ZorBoxTree tree(boxes);
  // The tree narrows the search to triangles whose boxes meet. Taking only higher indices tests
  // each pair once and no triangle against itself.
  for (std::size_t i = 0; i < triangles.size(); i++)
    for (const int other : tree.FindMeeting(boxes[i]))
      if (static_cast<std::size_t>(other) > i &&
          LieOnEachOther(triangles[i], triangles[static_cast<std::size_t>(other)], iTolerance))
        return true;
  return false;
}
