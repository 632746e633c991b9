#include <BRepGProp.hxx>
#include <BndLib_Add2dCurve.hxx>
#include <Bnd_Box2d.hxx>
#include <GProp_GProps.hxx>
#include <algorithm>

#include "engine/ZorEngineAccess.h"
#include "topology/ZorBody.h"
#include "topology/ZorFaceBorder.h"

ZorImplementClass(ZorFace, 1, ZorCell, "QelGeom");
ZorImplementClass(ZorVolume, 1, ZorCell, "QelGeom");

ZorFace::ZorFace(ZorGeoFactory* iFactory, ZorSurface* iSurface, short iOrientation, const ZorListPtr<ZorDomain>& iLoops)
    : ZorCell(iFactory), _Surface(iSurface), _Orientation(iOrientation) {
  for (ZorDomain* loop : iLoops) {
    _Loops.emplace_back(loop);
    loop->_Owner = this;
  }
}
ZorFace::~ZorFace() {
  for (const ZorUse<ZorDomain>& loop : _Loops) loop->_Owner = nullptr;
  for (const ZorUse<ZorVertex>& vertex : _InnerVertices) vertex->_Faces.Remove(this);
}

ZorSurface* ZorFace::GetSurface(short* oOrientation) const {
  if (oOrientation) *oOrientation = _Orientation;
  return _Surface;
}
void ZorFace::SetSurface(ZorSurface* iSurface, short iOrientation) {
  _Surface = iSurface;
  _Orientation = iOrientation;
  Touch();
}
void ZorFace::AddInnerVertex(ZorVertex* iVertex) {
  if (std::ranges::find(_InnerVertices, iVertex, &ZorUse<ZorVertex>::Get) != _InnerVertices.end()) return;
  _InnerVertices.emplace_back(iVertex);
  iVertex->_Faces.Add(this);
  Touch();
}
void ZorFace::RemoveInnerVertex(ZorVertex* iVertex) {
  const auto found = std::ranges::find(_InnerVertices, iVertex, &ZorUse<ZorVertex>::Get);
  if (found == _InnerVertices.end()) return;
  iVertex->_Faces.Remove(this);
  _InnerVertices.erase(found);
  Touch();
}
void ZorFace::TouchHolders() {
  _Limits.Forget();
  ZorCell::TouchHolders();
}

std::vector<ZorBorderCurve> ZorGetBorderCurves(const ZorFace& iFace) {
  std::vector<ZorBorderCurve> border;
  int loopNumber = 0;
  for (const ZorUse<ZorDomain>& loop : iFace.OwnDomains()) {
    for (const ZorDomain::Entry& entry : loop->GetEntries()) {
      const auto* const edge = static_cast<const ZorEdge*>(entry.Cell.Get());
      const ZorPCurve* const curve = edge->GetPCurve(&iFace, entry.Orientation);
      if (!curve) continue;
      double from = edge->GetEdgeCurve()->Convert(edge->GetStartParam(), curve).GetValue();
      double to = edge->GetEdgeCurve()->Convert(edge->GetEndParam(), curve).GetValue();
      if (entry.Orientation == -1) std::swap(from, to);
      border.push_back({curve, from, to, loopNumber});
    }
    loopNumber++;
  }
  return border;
}

const ZorSurLimits* ZorFace::GetLimits() const {
  return &_Limits.Get([&] {
    auto made = std::make_unique<ZorSurLimits>();
    for (const ZorBorderCurve& piece : ZorGetBorderCurves(*this)) {
      made->AddInside(piece.EvalAt(0));
      made->AddInside(piece.EvalAt(1));
      if (piece.Curve->IsPLine()) continue;
      Bnd_Box2d box;
      BndLib_Add2dCurve::AddOptimal(EnginePCurveOf(piece.Curve), std::min(piece.From, piece.To), std::max(piece.From, piece.To),
                                    0, box);
      double low[2], high[2];
      box.Get(low[0], low[1], high[0], high[1]);
      made->AddInside({low[0] * _Surface->GetScaleU(), low[1] * _Surface->GetScaleV()});
      made->AddInside({high[0] * _Surface->GetScaleU(), high[1] * _Surface->GetScaleV()});
    }
    if (made->IsEmpty()) *made = _Surface->GetLimits();
    return made;
  });
}

int ZorFace::GetNormal(const ZorSurParam& iParam, ZorMathDirection& oNormal) const {
  if (!_Surface->GetNormal(iParam, oNormal)) return 0;
  if (_Orientation == -1) oNormal = -oNormal;
  return 1;
}
double ZorFace::GetArea() const {
  // Without a precision the engine is off by a few parts in ten thousand on trimmed splines.
  GProp_GProps properties;
  CallEngine("area of a face", [&] { BRepGProp::SurfaceProperties(ShapeOf(this), properties, 1e-7); });
  return std::abs(properties.Mass());
}

ZorMathBox ZorFace::ComputeBoundingBox() const {
  if (_Surface->GetTypeCode() != ZorType::Plane) return _Surface->ComputeBox(*GetLimits());
  ZorMathBox box;
  for (const ZorUse<ZorDomain>& loop : _Loops) box.AddInside(loop->GetBoundingBox());
  return box.IsEmpty() ? _Surface->ComputeBox(*GetLimits()) : box;
}

ZorVolume::ZorVolume(ZorGeoFactory* iFactory, const ZorListPtr<ZorDomain>& iShells) : ZorCell(iFactory) {
  for (ZorDomain* shell : iShells) {
    _Shells.emplace_back(shell);
    shell->_Owner = this;
  }
}
ZorVolume::~ZorVolume() {
  for (const ZorUse<ZorDomain>& shell : _Shells) shell->_Owner = nullptr;
}

// It encloses all others.
void ZorVolume::PutOuterShellFirst() {
  if (_Shells.size() < 2) return;
  const auto outer =
      std::ranges::max_element(_Shells, {}, [](const ZorUse<ZorDomain>& shell) { return shell->GetBoundingBox().Volume(); });
  if (outer == _Shells.begin()) return;
  std::rotate(_Shells.begin(), outer, outer + 1);
  Touch();
}
ZorMathBox ZorVolume::ComputeBoundingBox() const { return _Shells.empty() ? ZorMathBox() : _Shells.front()->GetBoundingBox(); }
