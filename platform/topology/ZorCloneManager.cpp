/*
 * Copies objects depth first through one table: Copy looks an object up in _Images, and on a miss
 * Make builds the image from copies of what the object stands on. So what is reached twice is made
 * once, and an exchange given to Add stops the descent. A derived class supplies the map of
 * points, curves and surfaces, the scale and the mirror flag. A scale stretches parameters as
 * well, so limits and edge ends pass through GetStretch and FindParam. Add exchanges before Run,
 * as finished copies don't look at the table again.
 */
#include "topology/ZorCloneManager.h"

#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_Line.hxx>
#include <algorithm>
#include <cmath>
#include <gp_GTrsf2d.hxx>
#include <gp_Trsf.hxx>

#include "engine/ZorEngineAccess.h"
#include "geometry/ZorFootPoints.h"
#include "geometry/ZorPCurve.h"
#include "system/ZorError.h"
#include "topology/ZorTopBuilder.h"

ZorCloneManager::ZorCloneManager(ZorGeoFactory* iFactory, int iKind, ZorSoftwareConfiguration*)
    : _Factory(iFactory), _DuplicatesCurves(iKind == 100) {}

void ZorCloneManager::Add(ZorIQelObject* iObject, ZorIQelObject* iImage) {
  if (!iObject) return;
  // An image goes straight into the table, so the run never descends into this object. An object
  // that is its own image keeps its parameters and needs no search for them.
  if (iImage) {
    _Images[iObject] = iImage;
    _HasExchanges |= iImage != iObject;
  } else {
    _Added.push_back(iObject);
  }
}

int ZorCloneManager::Run() {
  for (ZorIQelObject* object : _Added) Copy(object);
  // The images stay, so what is added for a second run is joined with the copies of the first.
  _Added.clear();
  return 0;
}

ZorIQelObject* ZorCloneManager::ReadImage(const ZorIQelObject* iObject) const {
  const auto found = _Images.find(iObject);
  return found == _Images.end() ? nullptr : found->second;
}

void ZorCloneManager::WriteReport(ZorQelJournalList* ioJournal, ZorQelJournal::Type iType, int) const {
  if (!ioJournal) return;
  // A cell is noted when its copy is complete, so vertices come before their edges and faces
  // before their volume. Exchanged cells are not among them.
  for (const auto& [from, to] : _Cells) ioJournal->ReportCopy(iType, from, to);
}

static gp_Trsf ScaleBy(double iScale) {
  gp_Trsf scaling;
  scaling.SetScaleFactor(iScale);
  return scaling;
}

// A scale stretches the parameters that are lengths, and leaves angles and those of splines. So the parameter plane of a cylinder
// is stretched along the axis alone.
static ZorMathVector2D FindPlaneStretch(const ZorSurface* iSurface, double iScale) {
  // Only the diagonal counts, one factor for each parameter. A scale of 2 gives (2, 2) for a plane
  // and (1, 2) for a cylinder.
  const gp_GTrsf2d map = EngineSurfaceOf(iSurface)->ParametricTransformation(ScaleBy(iScale));
  return {map.Value(1, 1), map.Value(2, 2)};
}

// The p-curve in the stretched plane, and by how much its own parameters are stretched.
static std::pair<Handle(Geom2d_Curve), double> StretchPCurve(const ZorPCurve* iPCurve, double iScale) {
  const Handle(Geom2d_Curve) curve = EnginePCurveOf(iPCurve);
  const ZorMathVector2D stretch = FindPlaneStretch(iPCurve->GetSurface(), iScale);
  const auto map = [&](const gp_Pnt2d& point) { return gp_Pnt2d(point.X() * stretch.X, point.Y() * stretch.Y); };
  if (const auto line = Handle(Geom2d_Line)::DownCast(curve); !line.IsNull()) {
    const gp_Dir2d& direction = line->Direction();
    // The direction of a line is a unit vector, so the length of its image is the stretch of the
    // line's parameter. With stretch (1, 2) the direction (0.6, 0.8) becomes (0.6, 1.6), of length
    // about 1.71, and parameter 10 moves to about 17.1.
    const gp_Vec2d image(direction.X() * stretch.X, direction.Y() * stretch.Y);
    return {new Geom2d_Line(map(line->Location()), gp_Dir2d(image)), image.Magnitude()};
  }
  if (const auto spline = Handle(Geom2d_BSplineCurve)::DownCast(curve); !spline.IsNull()) {
    // Moving the poles moves the whole spline, while its knots and so its parameters stay. The
    // poles are set on a copy because the old p-curve still uses the original.
    const auto image = Handle(Geom2d_BSplineCurve)::DownCast(spline->Copy());
    for (int pole = 1; pole <= image->NbPoles(); pole++) image->SetPole(pole, map(image->Pole(pole)));
    return {image, 1};
  }
  // The remaining kinds keep their form only when both directions stretch alike: a circle
  // stretched by (1, 2) would be an ellipse.
  if (stretch.X != stretch.Y) ZorRaiseNotImplemented("scaled copy of a conic in the parameters of a curved surface");
  gp_Trsf2d scaling;
  scaling.SetScaleFactor(stretch.X);
  return {Handle(Geom2d_Curve)::DownCast(curve->Transformed(scaling)), curve->ParametricTransformation(scaling)};
}

// An edge curve is measured by its reference curve, a p-curve in its parameter plane, any other by
// the engine. At scale 2 a line in space gives 2 and a circle gives 1.
double ZorCloneManager::GetStretch(const ZorCurve* iCurve) const {
  const double scale = GetScale();
  if (scale == 1) return 1;
  if (const auto* const edgeCurve = dynamic_cast<const ZorEdgeCurve*>(iCurve)) return GetStretch(edgeCurve->GetReferenceCurve());
  if (const auto* const pCurve = dynamic_cast<const ZorPCurve*>(iCurve)) return StretchPCurve(pCurve, scale).second;
  return EngineCurveOf(iCurve)->ParametricTransformation(ScaleBy(scale));
}

// A curve with the old parameters keeps them, to the last bit.
ZorCrvParam ZorCloneManager::FindParam(const ZorCurve* iOld, const ZorCrvParam& iParam, const ZorCurve* iImage) const {
  const double value = iParam.GetValue() * GetStretch(iOld);
  // Without exchanges the stretched value is exact, and no search may disturb it.
  if (!_HasExchanges || iOld == iImage) return iImage->CreateParam(value);
  // From here on the place in space decides: the old point, moved by the map, is looked for on the
  // new curve.
  const ZorMathPoint place = Map(iOld->Eval(iParam).Point);
  const ZorCrvLimits oldLimits = iOld->GetLimits(), limits = iImage->GetLimits();
  const ZorMathInterval part{limits.GetLow().GetValue(), limits.GetHigh().GetValue()};
  const double resolution = _Factory->GetResolution();
  const auto measure = [&](double param) { return iImage->EvalPoint(param).DistanceTo(place); };
  if (value >= part.Low && value <= part.High) {
    // The value is kept when it hits the place, or when the foot found from it is not closer by
    // more than the resolution. So an image at some distance doesn't shift parameters that still
    // fit.
    const double gap = measure(value);
    // The new curve may run beside the old one.
    if (gap <= resolution || gap <= measure(iImage->FindFootNear(place, value, part)) + resolution)
      return iImage->CreateParam(value);
  }
  // About as far along: where a curve closes, both of its ends lie there.
  const double low = oldLimits.GetLow().GetValue(), extent = oldLimits.GetHigh().GetValue() - low;
  // The fraction of the way along the old curve gives the start of the search. Parameter 3 in
  // limits 1 to 5 is halfway, so on a new curve from 0 to 10 the search starts at 5. Limits
  // without extent give 0 instead of a division by zero.
  const double ratio = extent > 0 ? std::clamp((iParam.GetValue() - low) / extent, 0.0, 1.0) : 0;
  const double near = iImage->FindFootNear(place, std::lerp(part.Low, part.High, ratio), part);
  // A search from one start may end at the wrong foot. If it misses the place, the nearest of the
  // feet on the whole part is taken.
  return iImage->CreateParam(measure(near) <= resolution ? near
                                                         : ZorCurveFeet(iImage, part, resolution).FindNearest(place).Param);
}

// An image given to Add must be of the kind it replaces, as the cast doesn't check it. Null passes
// through, which lets callers hand on a vertex that an edge doesn't have.
template <class T>
T* ZorCloneManager::Copy(T* iObject) {
  if (!iObject) return nullptr;
  if (ZorIQelObject* const known = ReadImage(iObject)) return static_cast<T*>(known);
  ZorIQelObject* const made = Make(iObject);
  // Entered after Make, which fills the same table on its way down. This works because copying
  // goes from bodies to domains, cells and geometry and never back up to a holder.
  _Images[iObject] = made;
  return static_cast<T*>(made);
}

ZorIQelObject* ZorCloneManager::Make(ZorIQelObject* iObject) {
  if (auto* const body = dynamic_cast<ZorBody*>(iObject)) return MakeBody(body);
  if (auto* const domain = dynamic_cast<ZorDomain*>(iObject)) return MakeDomain(domain);
  if (auto* const cell = dynamic_cast<ZorCell*>(iObject)) {
    ZorCell* const copy = MakeCell(cell);
    _Cells.emplace_back(cell, copy);
    return copy;
  }
  if (auto* const curve = dynamic_cast<ZorCurve*>(iObject)) return MakeCurve(curve);
  if (auto* const surface = dynamic_cast<ZorSurface*>(iObject)) return MakeSurface(surface);
  // Only the place is copied, not a curve or surface that the point was made on.
  if (auto* const point = dynamic_cast<ZorPoint*>(iObject)) return _Factory->CreatePoint(Map(point->GetMathPoint()));
  ZorRaiseNotImplemented("copy of this kind of object");
}

ZorCurve* ZorCloneManager::MakeCurve(ZorCurve* iCurve) {
  const ZorCrvLimits limits = iCurve->GetLimits();
  const double stretch = GetStretch(iCurve);
  // For p-curves and engine curves: limits 0 to 10 with stretch 2 become 0 to 20. An edge curve
  // gets its limits from its members.
  const ZorMathInterval interval{limits.GetLow().GetValue() * stretch, limits.GetHigh().GetValue() * stretch};
  if (const auto* const edgeCurve = dynamic_cast<const ZorEdgeCurve*>(iCurve)) {
    ZorListVal<ZorEdgeCurveMember> members;
    for (const ZorEdgeCurveMember& member : edgeCurve->GetMembers()) {
      // The copy must be there first, because FindParam measures on it. A member may have been
      // exchanged for a curve with other parameters.
      ZorCurve* const copy = Copy(member.Curve);
      const ZorCrvLimits part(FindParam(member.Curve, member.Limits.GetLow(), copy),
                              FindParam(member.Curve, member.Limits.GetHigh(), copy), 0);
      members.Append({copy, part, member.Orientation});
    }
    // A tolerance is a length and grows with the scale.
    return _Factory->CreateEdgeCurve(members, edgeCurve->GetTolerance() * GetScale());
  }
  if (const auto* const pCurve = dynamic_cast<const ZorPCurve*>(iCurve)) {
    const ZorEngineRef image =
        GetScale() == 1 ? pCurve->GetEnginePCurve() : MakeEngineRef(StretchPCurve(pCurve, GetScale()).first);
    return _Factory->CreateEnginePCurve(image, Copy(pCurve->GetSurface()), interval);
  }
  return _Factory->CreateEngineCurve(MapCurve(iCurve->GetEngineCurve()), interval);
}

ZorSurface* ZorCloneManager::MakeSurface(ZorSurface* iSurface) {
  ZorSurface* const copy = _Factory->CreateEngineSurface(MapSurface(iSurface->GetEngineSurface()));
  const ZorSurLimits limits = iSurface->GetLimits();
  if (GetScale() == 1) {
    copy->SetLimits(limits);
    return copy;
  }
  const ZorMathVector2D stretch = FindPlaneStretch(iSurface, GetScale());
  // A limit is divided by the old surface's factor, stretched, and multiplied by the copy's
  // factor. With stretch 1 and factors 5 and 10, a limit of 3 becomes 6.
  const double u = stretch.X * copy->GetScaleU() / iSurface->GetScaleU();
  const double v = stretch.Y * copy->GetScaleV() / iSurface->GetScaleV();
  copy->SetLimits(
      ZorSurLimits({limits.GetLow().U * u, limits.GetLow().V * v}, {limits.GetHigh().U * u, limits.GetHigh().V * v}, 0));
  return copy;
}

ZorEdgeCurve* ZorCloneManager::CopyForEdge(ZorEdgeCurve* iCurve) {
  ZorEdgeCurve* const copy = Copy(iCurve);
  // The first edge takes the copy itself; each later one finds it used and gets a new edge curve
  // on the same members. These extra ones don't enter the table, so ReadImage gives the first. A
  // curve exchanged for itself stays shared.
  if (!_DuplicatesCurves || copy == iCurve || _UsedCurves.insert(copy).second) return copy;
  return _Factory->CreateEdgeCurve(copy->GetMembers(), copy->GetTolerance());
}

ZorCell* ZorCloneManager::MakeCell(ZorCell* iCell) {
  ZorTopBuilder builder(_Factory);
  if (auto* const vertex = dynamic_cast<ZorVertex*>(iCell)) {
    ZorVertex* const copy = builder.CreateVertex(Copy(vertex->GetPoint()));
    KeepTolerance(vertex, copy, GetScale());
    return copy;
  }
  if (auto* const edge = dynamic_cast<ZorEdge*>(iCell)) {
    short orientation = 1;
    ZorEdgeCurve* const old = edge->GetEdgeCurve(&orientation);
    // Needed before the parameters, which are looked for on the curve that this edge really gets.
    ZorEdgeCurve* const edgeCurve = CopyForEdge(old);
    return builder.CreateEdge(edgeCurve, orientation, Copy(edge->GetStartVertex()),
                              FindParam(old, edge->GetStartParam(), edgeCurve), Copy(edge->GetEndVertex()),
                              FindParam(old, edge->GetEndParam(), edgeCurve));
  }
  ZorListPtr<ZorDomain> domains;
  // The domains are copied before the cell, since the builder takes them finished.
  for (ZorDomain* domain : iCell->GetOwnDomains()) domains.Append(Copy(domain));
  const auto* const face = dynamic_cast<const ZorFace*>(iCell);
  if (!face) return builder.CreateVolume(domains);
  short orientation = 1;
  ZorSurface* const surface = Copy(face->GetSurface(&orientation));
  ZorFace* const copy = builder.CreateFace(surface, orientation, domains);
  for (const ZorUse<ZorVertex>& vertex : face->GetInnerVertices()) copy->AddInnerVertex(Copy(vertex.Get()));
  return copy;
}

ZorDomain* ZorCloneManager::MakeDomain(ZorDomain* iDomain) {
  ZorDomain* const copy = ZorTopBuilder(_Factory).CreateDomain(iDomain->GetDimension());
  // A mirror turns the normals of all faces round, seen from the matter.
  const short sign = IsMirrored() && iDomain->GetDimension() == 2 ? -1 : 1;
  // Wires and loops keep their senses, because a copied edge runs along its mapped curve as
  // before. Under a mirror a face with sense 1 in its shell gets -1.
  for (const ZorDomain::Entry& entry : iDomain->GetEntries())
    copy->AddCell(Copy(entry.Cell.Get()), static_cast<short>(entry.Orientation * sign));
  return copy;
}

ZorBody* ZorCloneManager::MakeBody(ZorBody* iBody) {
  ZorBody* const copy = _Factory->CreateBody();
  // Positions start at 1. A domain that stands in two bodies comes from the table the second time,
  // so their copies share it too.
  for (int domain = 1; domain <= iBody->GetNumberOfDomains(); domain++) copy->AddDomain(Copy(iBody->GetDomain(domain)));
  copy->SetName(iBody->GetName());
  copy->SetColor(iBody->GetColor());
  return copy;
}

double ZorTransfoManager::FindScale(const ZorMathTransformation& iTransformation) {
  constexpr double Slack = 1e-9;
  double scale = iTransformation.GetColumn(0).Norm();
  // Rounded to exactly 1, because the copying code tests for 1 to leave parameters and limits
  // untouched.
  if (std::abs(scale - 1) <= Slack) scale = 1;
  // Written so that a length that is not a number fails as well.
  if (!(scale > 0) || !std::isfinite(scale)) return 0;
  for (int one = 0; one < 3; one++)
    for (int other = 0; other <= one; other++) {
      // Divided by the squared scale, each column times itself must give 1, and times another 0.
      // Columns of length 2, 2 and 3 give 9 / 4 = 2.25 for the last, so the result is 0. The slack
      // is doubled because squaring doubles a small relative error.
      const double product = iTransformation.GetColumn(one) * iTransformation.GetColumn(other) / (scale * scale);
      if (!(std::abs(product - (one == other ? 1 : 0)) <= 2 * Slack)) return 0;
    }
  return scale;
}

static gp_Trsf ToEngine(const ZorMathTransformation& iTransformation) {
  if (ZorTransfoManager::FindScale(iTransformation) == 0) ZorRaiseNotImplemented("copy under a map that changes angles");
  const ZorMathVector &x = iTransformation.GetColumn(0), &y = iTransformation.GetColumn(1), &z = iTransformation.GetColumn(2);
  const ZorMathVector& shift = iTransformation.GetTranslation();
  gp_Trsf transformation;
  // The engine takes the matrix row by row, with the shift at the end of each row, while the
  // columns are the images of the axes.
  transformation.SetValues(x.X, y.X, z.X, shift.X, x.Y, y.Y, z.Y, shift.Y, x.Z, y.Z, z.Z, shift.Z);
  return transformation;
}

// A map that changes angles raises nothing here. Its scale falls back to 1, and the error comes
// with the first curve or surface to be mapped. The map is a mirror when the triple product of its
// columns is negative, as for (1,0,0), (0,1,0), (0,0,-1), which give -1.
ZorTransfoManager::ZorTransfoManager(const ZorMathTransformation& iTransformation, ZorGeoFactory* iFactory, int iKind,
                                     ZorSoftwareConfiguration* iConfiguration)
    : ZorCloneManager(iFactory, iKind, iConfiguration),
      _Transformation(iTransformation),
      _Scale(FindScale(iTransformation) > 0 ? FindScale(iTransformation) : 1),
      _IsMirrored((iTransformation.GetColumn(0) ^ iTransformation.GetColumn(1)) * iTransformation.GetColumn(2) < 0) {}

template <class T>
static ZorEngineRef Transform(const ZorEngineRef& iObject, const ZorMathTransformation& iTransformation) {
  // The caller names the engine type, and the cast relies on it. Transformed makes a new object,
  // so the old geometry stays as it was.
  const Handle(T) object(static_cast<T*>(static_cast<Standard_Transient*>(iObject.Get())));
  return MakeEngineRef(object->Transformed(ToEngine(iTransformation)));
}
ZorEngineRef ZorTransfoManager::MapCurve(const ZorEngineRef& iCurve) const {
  return Transform<Geom_Curve>(iCurve, _Transformation);
}
ZorEngineRef ZorTransfoManager::MapSurface(const ZorEngineRef& iSurface) const {
  return Transform<Geom_Surface>(iSurface, _Transformation);
}
