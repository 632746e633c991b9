/*
 * Turns wires on a skin, with the images they shall get, into fixed flat places for vertices of a
 * mesh. Wires are checked and bundled first, then added as chains of skin edges, and at last
 * Constrain finds a place for each mesh vertex on these edges and hands the flattener its UV
 * pairs. A map from edges to wires ties the steps together; a null wire in it marks an edge that
 * stays where it is. Wires and fixed edges therefore have to be added before Constrain is called.
 */
#include "ZorConstraintManager.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "project/ZorLayDownOperator.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopBuilder.h"

ZorWireImages ZorMakeWireImages(const ZorListPtrZorBody& iWires, const ZorListPtrZorBody& iImages,
                                const ZorRawColldouble& iEndAngles, ZorLaw* const* iLaws) {
  const int count = iWires.Size();
  // Two end angles belong to each wire, so three wires need three images and six angles.
  if (iImages.Size() != count || iEndAngles.Size() != 2 * count) ZorRaise(ZorErrors::TopOpIntInvalidInput);
  ZorWireImages images{iWires, iImages, iEndAngles, {}, {}};
  for (int i = 1; i <= count; i++) {
    for (ZorBody* const body : {iWires[i], iImages[i]}) {
      if (!body) ZorRaise(ZorErrors::TopOpInNull);
      if (body->GetNumberOfDomains() != 1 || body->GetDimension() != 1) ZorRaise(ZorErrors::TopOpInNonWireBody_ERR_5009);
      images.Bodies.emplace_back(body);
    }
    if (iWires[i]->GetCells(1).Size() != iImages[i]->GetCells(1).Size()) ZorRaise(ZorErrors::TopOpIntInvalidInput);
    // Laws ends up either empty or as long as the wires, since a null entry in a given array
    // raises an error. AddWires relies on this when it takes the law by the wire's index.
    if (!iLaws) continue;
    if (!iLaws[i - 1]) ZorRaise(ZorErrors::TopOpInNull);
    images.Laws.emplace_back(iLaws[i - 1]);
  }
  return images;
}

void ZorConstraintManager::AddWires(const ZorWireImages& iImages) {
  for (int i = 1; i <= iImages.Wires.Size(); i++) {
    ZorBody* const wire = iImages.Wires[i];
    const ZorHandle<ZorLaw> law = iImages.Laws.empty() ? nullptr : iImages.Laws[static_cast<std::size_t>(i) - 1];
    const ZorListPtrZorCell edges = wire->GetCells(1);
    // One edge that is not the skin's own is enough to send the whole wire through LayOnSkin,
    // because only edges of the skin are found again in the mesh.
    if (std::ranges::all_of(edges, [&](const ZorCell* edge) { return _Skin->Contains(edge); }))
      AddWire(wire, iImages.Images[i], law);
    else
      AddWire(LayOnSkin(wire).get(), iImages.Images[i], law);
  }
}

void ZorConstraintManager::AddFixedEdges(const ZorListPtrZorEdge& iEdges) {
  // All edges are checked before the first one is added, so an error here leaves the map and the
  // list as they were.
  for (const ZorEdge* const edge : iEdges)
    if (!edge || !_Skin->Contains(edge)) ZorRaise(ZorErrors::TopOpInNotLyingOn);
  // Whoever claims an edge first keeps it: an edge that already belongs to a wire is not fixed in
  // place as well, and a repeated edge is listed once.
  for (ZorEdge* const edge : iEdges)
    if (_WireOf.emplace(edge, nullptr).second) _Edges.Append(edge);
}

void ZorConstraintManager::AddWire(const ZorBody* iWire, const ZorBody* iImage, ZorLaw* iLaw) {
  auto wire = std::make_unique<Wire>();
  ZorListPtrZorEdge edges;
  wire->Curve.reset(CreateCompositeCurve(iWire, edges));
  wire->ImageCurve.reset(CreateCompositeCurve(iImage));
  if (!wire->Curve || !wire->ImageCurve) ZorRaise(ZorErrors::TopOpInNonWireBody_ERR_5009);
  wire->Mapping.reset(CreatePreciseCompositeCurveMapping(wire->Curve.get()));
  wire->Image.reset(CreatePreciseCompositeCurveMapping(wire->ImageCurve.get()));
  if (!wire->Mapping || !wire->Image) ZorRaise(ZorErrors::TopOpInTooSmallLength);
  wire->Law = iLaw;
  for (ZorEdge* const edge : edges)
    if (_WireOf.emplace(edge, wire.get()).second) _Edges.Append(edge);
  // The map holds bare pointers to the wire. They stay valid because only the owning pointer
  // moves, not the wire itself, even when the vector grows.
  _Wires.push_back(std::move(wire));
}

// The edges of the skin along which the wire runs, in its order.
ZorTemporary<ZorBody> ZorConstraintManager::LayOnSkin(ZorBody* iWire) const {
  ZorTopData silent;
  const std::unique_ptr<ZorLayDownOperator> lay(ZorCreateTopLayDown(_Skin->GetFactory(), &silent, iWire, _Skin));
  lay->Run();
  ZorBody* const laid = lay->GetResult();
  // The operator may hand back the very wire it was given, which belongs to the caller and must
  // not be freed here.
  const ZorTemporary<ZorBody> own(laid == iWire ? nullptr : laid);
  if (!laid || (lay->GetDiagnostic() != ZorLayDownAll && lay->GetDiagnostic() != ZorLayDownMoved) ||
      laid->GetNumberOfDomains() != 1)
    ZorRaise(ZorErrors::TopOpInLayDownNotOnSkin_ERR_6450);
  ZorListPtrZorCell edges;
  std::vector<short> senses;
  const ZorDomain* const domain = laid->GetDomain(1);
  for (int i = 1; i <= domain->GetNumberOfCells(); i++) {
    short sense = 1;
    const auto* const piece = static_cast<const ZorEdge*>(domain->GetCell(i, &sense));
    ZorEdge* found = nullptr;
    for (const ZorCellUse& support : piece->GetSupports(_Skin))
      if (support.Cell->GetDimension() == 1) found = static_cast<ZorEdge*>(support.Cell);
    // A part of an edge, or a way across a face, has no place of its own in the mesh.
    const double tolerance = 10 * _Skin->GetFactory()->GetResolution();
    // Equal length tells a whole edge from a part of it. With a resolution of 0.001 the tolerance
    // is 0.01, so a piece of 40 is taken for an edge of 40.005 but not for one of 80.
    if (!found || std::abs(found->GetLength() - piece->GetLength()) > tolerance)
      ZorRaise(ZorErrors::TopOpInLayDownNotOnSkin_ERR_6450);
    // The skin's edge may run against the piece that lies on it. If their start vertices don't
    // coincide, the sense is turned, so that the new wire still runs the way of the old one.
    const bool isSame = found->GetStartVertex()->GetMathPoint().DistanceTo(piece->GetStartVertex()->GetMathPoint()) <= tolerance;
    edges.Append(found);
    senses.push_back(isSame ? sense : static_cast<short>(-sense));
  }
  return ZorTemporary<ZorBody>(ZorTopBuilder(_Skin->GetFactory()).CreateBody(edges, senses.data()));
}

ZorMathPoint ZorConstraintManager::Wire::GetPlace(const ZorCrvParam& iParam) const {
  const ZorFrFCCvParam place = Curve->FindPlace(iParam);
  const double global = Mapping->GetGlobalParam(place);
  if (Law) return Image->EvalPoint(Law->Eval(global));
  // A wire laid on the skin is made anew from the skin's edges and may have another number of
  // curves than its image. Edges can't be paired then, and the parameter along the whole wire
  // serves for both.
  if (Curve->GetNumberOfCurves() != ImageCurve->GetNumberOfCurves()) return Image->EvalPoint(global);
  // From end to end of the edge that stands at the same place.
  const auto edge = static_cast<std::size_t>(place.Curve);
  const std::vector<double>&own = Mapping->GetBounds(), &image = Image->GetBounds();
  // With bounds 0, 0.4, 1 on the wire and 0, 0.5, 1 on the image, a global parameter of 0.7 is
  // halfway along the second edge and gives 0.75 on the image. The clamp keeps rounding from
  // leaving the edge.
  const double ratio = (global - own[edge]) / (own[edge + 1] - own[edge]);
  return Image->EvalPoint(std::lerp(image[edge], image[edge + 1], std::clamp(ratio, 0.0, 1.0)));
}

ZorMathPoint ZorConstraintManager::GetPlace(const ZorEdge* iEdge, const ZorCrvParam& iParam) const {
  const Wire* const wire = _WireOf.at(iEdge);
  return wire ? wire->GetPlace(iParam) : iEdge->GetEdgeCurve()->EvalPoint(iParam.GetValue());
}

void ZorConstraintManager::Constrain(const ZorSkinMesh& iMesh, ZorFlattener& ioFlattener, const ZorMathPlane* iPlane) {
  const double tolerance = ZorGetTolerance(_Skin->GetFactory()).Length();
  std::vector<std::pair<int, ZorMathPoint>> places;
  for (int vertex = 0; vertex < iMesh.GetNumberOfVertices(); vertex++) {
    bool isPlaced = false;
    for (const ZorTessCldTessVertexInfo* info = iMesh.GetInfo(vertex); info; info = info->Next()) {
      if (!info->GetEdge() || !_WireOf.contains(info->GetEdge())) continue;
      const ZorMathPoint place = GetPlace(info->GetEdge(), info->GetCrvParam());
      if (!isPlaced) places.emplace_back(vertex, place);
      // A vertex where edges meet has an entry for each, and their places must agree within ten
      // tolerances; the first one is used. For that first one the distance is 0, as it is compared
      // with itself.
      if (places.back().second.DistanceTo(place) > 10 * tolerance) ZorRaise(ZorErrors::TopOpInImposition);
      isPlaced = true;
    }
  }
  _Plane = iPlane ? *iPlane : FindPlane(iMesh, places);
  ZorRawCollint vertices;
  ZorRawColldouble uv;
  for (const auto& [vertex, place] : places) {
    const ZorMathPoint2D flat = _Plane.Project(place);
    // Projecting and evaluating again measures how far the place is from the plane, which matters
    // for a plane given by the caller as much as for one found here.
    if (_Plane.EvalPoint(flat.X, flat.Y).DistanceTo(place) > tolerance) ZorRaise(ZorErrors::TopOpInNotPlanar_ERR_5001);
    vertices.Append(vertex);
    uv.Append(flat.X);
    uv.Append(flat.Y);
  }
  if (ioFlattener.SetConstrainedUV(&vertices, &uv) != 0) ZorRaise(ZorErrors::TopOpInImposition);
}

// The skin's normal tells from which side; where the places lie in line, it also turns the plane about them.
ZorMathPlane ZorConstraintManager::FindPlane(const ZorSkinMesh& iMesh,
                                             const std::vector<std::pair<int, ZorMathPoint>>& iPlaces) const {
  if (iPlaces.size() < 2) ZorRaise(ZorErrors::TopOpInImposition);
  ZorMathVector up;
  // About sixteen normals are enough: 100 places give a step of 7 and 15 samples, and fewer than
  // 16 places are all used.
  const std::size_t step = iPlaces.size() / 16 + 1;
  for (std::size_t i = 0; i < iPlaces.size(); i += step) up += iMesh.GetNormal(iPlaces[i].first);
  const ZorMathPoint& origin = iPlaces.front().second;
  // The place farthest from the first gives one axis, and the one farthest from that line gives
  // the other. Long distances keep small errors of the places from tilting the plane much.
  const auto& far = std::ranges::max(iPlaces, {}, [&](const auto& place) { return place.second.DistanceTo(origin); }).second;
  const ZorMathDirection along = far - origin;
  ZorMathVector across;
  for (const auto& [vertex, place] : iPlaces) {
    const ZorMathVector offset = place - origin, square = offset - along * (offset * along);
    if (square.Norm() > across.Norm()) across = square;
  }
  if (across.Norm() <= ZorGetTolerance(_Skin->GetFactory()).Length()) return ZorMathPlane(origin, along, up ^ along);
  // The sign decides which way the plane faces. With along (1, 0, 0), across (0, 2, 0) and up (0,
  // 0, -3) the product is -6, so across is turned and the plane's normal points down, as the
  // skin's does.
  return (along ^ across) * up < 0 ? ZorMathPlane(origin, along, -across) : ZorMathPlane(origin, along, across);
}
