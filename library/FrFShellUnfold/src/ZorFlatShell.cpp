#include "ZorFlatShell.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>

#include "flatten/ZorSkinFit.h"
#include "flatten/ZorTopShellUnfoldCommon.h"
#include "flatten/ZorTwistAnalysis.h"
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

ZorSurParam GetMiddle(const std::array<ZorSurParam, 3>& iCorners) {
  return {(iCorners[0].U + iCorners[1].U + iCorners[2].U) / 3, (iCorners[0].V + iCorners[1].V + iCorners[2].V) / 3};
}

class Builder {
 public:
  Builder(const ZorBody* iSkin, const ZorMathPlane& iPlane, ZorSkinFit& ioFit)
      : _Skin(iSkin), _Table(iSkin->GetTable()), _Factory(iSkin->GetFactory()), _Plane(iPlane), _Fit(ioFit) {}

  ZorFlatShell Run() {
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
      const ZorCrvLimits limits = edge->GetLimits(),
                         ownLimits(old->Convert(limits.GetLow(), own), old->Convert(limits.GetHigh(), own));
      ZorListPtr<ZorPCurve> flat;
      if (ZorTopShellUnfoldUtilities::TransferPCurves(nullptr, own, flat, {ownLimits},
                                                      _Surfaces[static_cast<std::size_t>(use.Face)], nullptr, -1) != 0)
        ZorRaise(ZorErrors::TopOpInFrFSUResultComputationFailed_ERR_7677);
      members.Append({flat[1], flat[1]->GetLimits(), old->GetOrientation(own)});
    }
    constexpr double margin = 1.5;  // between the places where it was measured
    _Curves.push_back(_Factory->CreateEdgeCurve(members, std::max(margin * _Fit.GetGap(edge), _Factory->GetResolution())));
  }

  void MakeVertex(ZorVertex* iVertex) {
    const int edge = _Table.EdgesOf(_Table.IndexOf(iVertex)).front();
    const ZorEdge* const first = _Table.Edges()[static_cast<std::size_t>(edge)];
    const ZorCrvParam param = first->GetStartVertex() == iVertex ? first->GetStartParam() : first->GetEndParam();
    _Vertices.push_back(
        ZorTopBuilder(_Factory).CreateVertex(_Curves[static_cast<std::size_t>(edge)]->EvalPoint(param.GetValue())));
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
    const ZorTessCldTessVertexInfo* info = iMesh.GetInfo(vertex);
    while (info && info->GetFace() != face) info = info->Next();
    if (!info) return std::nullopt;
    corners[i] = info->GetSurParam();
    box.AddInside(iMesh.GetPoint(vertex));
  }
  const double size = box.GetLow().DistanceTo(box.GetHigh());
  const ZorMathPoint middle = face->GetSurface()->EvalPoint(GetMiddle(corners));
  return middle.DistanceTo(box.GetLow()) <= 2 * size ? std::optional(corners) : std::nullopt;
}

}  // namespace

int ZorWeighTurnedTriangles(const ZorSkinMesh& iMesh, const ZorFlatShell& iShell, const ZorMathVector& iNormal,
                            std::vector<double>& ioWeights) {
  constexpr double more = 10, nearCorner = 0.9;
  struct Image {
    const ZorSurface* Surface;
    ZorMathVector Normal;
    bool IsTurned = false;
  };
  std::map<const ZorCell*, Image> images;
  for (const auto& [cell, image] : iShell.Images) {
    if (image->GetDimension() != 2) continue;
    short orientation = 1;
    const ZorSurface* const surface = static_cast<ZorFace*>(image)->GetSurface(&orientation);
    images[cell] = {surface, iNormal * (orientation * iShell.Body->GetDomain(1)->GetOrientation(image))};
  }
  std::vector<char> isTurned(static_cast<std::size_t>(iMesh.GetNumberOfTriangles()));
  for (std::size_t triangle = 0; triangle < isTurned.size(); triangle++) {
    const auto corners = GetCorners(iMesh, static_cast<int>(triangle));
    if (!corners) continue;
    Image& image = images.at(iMesh.GetFace(static_cast<int>(triangle)));
    const ZorSurParam middle = GetMiddle(*corners);
    isTurned[triangle] = std::ranges::any_of(*corners, [&](const ZorSurParam& corner) {
      ZorSurEvalLocal place;
      image.Surface->Eval({std::lerp(middle.U, corner.U, nearCorner), std::lerp(middle.V, corner.V, nearCorner)},
                          ZorSurEvalCommand::First, place);
      return (place.U ^ place.V) * image.Normal < 0;
    });
    image.IsTurned = image.IsTurned || isTurned[triangle];
  }
  ioWeights.resize(isTurned.size());
  for (std::size_t triangle = 0; triangle < isTurned.size(); triangle++)
    if (images.at(iMesh.GetFace(static_cast<int>(triangle))).IsTurned)
      ioWeights[triangle] = std::max(ioWeights[triangle], 1.0) * (isTurned[triangle] ? more : 1);
  return static_cast<int>(std::ranges::count(isTurned, 1));
}

ZorFlatShell ZorBuildFlatShell(const ZorBody* iSkin, const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener,
                               const ZorMathPlane& iPlane, const ZorConstraintManager* iConstraints, double iTolerance,
                               const ZorFlatFit& iFit) {
  ZorSkinFit fit(iSkin);
  for (int vertex = 0; vertex < iMesh.GetNumberOfVertices(); vertex++) {
    const ZorMathPoint2D place = GetPlace(ioFlattener, vertex);
    // Where edges lie off the surface only their curves tell the parameters there.
    bool isOnEdge = false;
    for (const ZorTessCldTessVertexInfo* info = iMesh.GetInfo(vertex); info; info = info->Next()) {
      if (!info->GetEdge()) continue;
      isOnEdge = true;
      fit.AddPlace(info->GetEdge(), info->GetCrvParam(), place);
    }
    if (const ZorTessCldTessVertexInfo* const info = iMesh.GetInfo(vertex); info && !isOnEdge)
      fit.AddPlace(info->GetFace(), info->GetSurParam(), place);
  }
  if (iFit.HasFinerGrids) fit.SetFinerGrids();
  if (iFit.MeetsClosely) fit.SetTolerance(iSkin->GetFactory()->GetResolution() / 10);
  for (std::size_t triangle = 0; triangle < iFit.Weights.size(); triangle++) {
    const auto corners = iFit.Weights[triangle] > 0 ? GetCorners(iMesh, static_cast<int>(triangle)) : std::nullopt;
    if (!corners) continue;
    ZorMathPoint2D middle;
    for (std::size_t i = 0; i < 3; i++) {
      const ZorMathPoint2D place = GetPlace(ioFlattener, iMesh.GetTriangles()[3 * triangle + i]);
      middle = {middle.X + place.X / 3, middle.Y + place.Y / 3};
    }
    fit.AddPlace(iMesh.GetFace(static_cast<int>(triangle)), GetMiddle(*corners), middle, iFit.Weights[triangle]);
  }
  if (iConstraints)
    for (const ZorEdge* const edge : iConstraints->GetEdges())
      fit.Impose(edge, [&, edge](const ZorCrvParam& param) { return iPlane.Project(iConstraints->GetPlace(edge, param)); });
  ZorFlatShell shell;
  if (fit.Run() == 2) {
    for (ZorFace* const face : fit.GetMissing()) shell.Missing.Append(face);
    if (shell.Missing.Size() == 0) ZorRaise(ZorErrors::TopOpInFrFSUResultComputationFailed_ERR_7677);
    return shell;
  }
  for (ZorEdge* const edge : iSkin->GetCells<ZorEdge>())
    if (!(fit.GetGap(edge) <= iTolerance)) shell.Failed.Append(edge);
  return shell.Failed.Size() > 0 ? std::move(shell) : Builder(iSkin, iPlane, fit).Run();
}

ZorListPtrZorFace ZorFindTwistedFaces(const ZorBody* iShell, const ZorMathVector& iNormal, bool iIsWithinBorder) {
  ZorListPtrZorFace twisted;
  const ZorDomain* const shell = iShell->GetDomain(1);
  for (ZorFace* const face : iShell->GetCells<ZorFace>()) {
    short orientation = 1;
    ZorSurface* const surface = face->GetSurface(&orientation);
    ZorTwistAnalysis analysis(surface, *face->GetLimits());
    analysis.SetNormal(iNormal * (orientation * shell->GetOrientation(face)));
    analysis.SetSearchAllTwist(true);
    analysis.Run();
    bool isTwisted = false;
    ZorRawColldouble places;
    analysis.GetTwistUVs(isTwisted, places);
    for (int i = 1; i < places.Size(); i += 2)
      if (!iIsWithinBorder || ZorFindPosition(face, {places[i], places[i + 1]}).Side < 0) {
        twisted.Append(face);
        break;
      }
  }
  return twisted;
}

bool ZorOverlaps(const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener) {
  struct Bar {
    int From, To;
    ZorMathPoint2D Start, End;
    double Low, High;  // of x
  };
  std::vector<Bar> bars;
  for (const std::vector<int>& border : iMesh.GetBorders())
    for (std::size_t i = 0; i < border.size(); i++) {
      const int from = border[i], to = border[(i + 1) % border.size()];
      const ZorMathPoint2D start = GetPlace(ioFlattener, from), end = GetPlace(ioFlattener, to);
      bars.push_back({from, to, start, end, std::min(start.X, end.X), std::max(start.X, end.X)});
    }
  std::ranges::sort(bars, {}, &Bar::Low);
  const auto areApart = [](const Bar& bar, const Bar& other) {  // both ends on one side
    const ZorMathVector2D along = bar.End - bar.Start;
    return (along ^ (other.Start - bar.Start)) * (along ^ (other.End - bar.Start)) >= 0;
  };
  for (auto first = bars.begin(); first != bars.end(); ++first)
    for (auto second = first + 1; second != bars.end() && second->Low <= first->High; ++second)
      if (first->From != second->From && first->From != second->To && first->To != second->From && first->To != second->To &&
          !areApart(*first, *second) && !areApart(*second, *first))
        return true;
  return false;
}
