#include "topology/ZorTopBuilder.h"

#include <GeomProjLib.hxx>
#include <Geom_ElementarySurface.hxx>
#include <TColStd_HArray1OfReal.hxx>  // the next header needs it

#include <ShapeConstruct_ProjectCurveOnSurface.hxx>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "system/ZorError.h"

ZorVertex* ZorTopBuilder::CreateVertex(ZorPoint* iPoint) { return new ZorVertex(_Factory, iPoint); }
ZorVertex* ZorTopBuilder::CreateVertex(const ZorMathPoint& iPoint) {
  const ZorTemporary<ZorPoint> point(_Factory->CreatePoint(iPoint));
  return new ZorVertex(_Factory, point.get());
}
ZorEdge* ZorTopBuilder::CreateEdge(ZorEdgeCurve* iEdgeCurve, short iOrientation, ZorVertex* iStart,
                                   const ZorCrvParam& iStartParam, ZorVertex* iEnd, const ZorCrvParam& iEndParam) {
  return new ZorEdge(_Factory, iEdgeCurve, iOrientation, iStart, iStartParam, iEnd, iEndParam);
}

// The edge's curve in the surface's parameters, with the same parameters along it.
static Handle(Geom2d_Curve) ProjectOnSurface(const ZorEdge* iEdge, const ZorSurface* iSurface, const ZorMathInterval& iPart) {
  const Handle(Geom_Curve) curve = EngineCurveOf(iEdge->GetEdgeCurve());
  const Handle(Geom_Surface) surface = EngineSurfaceOf(iSurface);
  Handle(Geom2d_Curve) projected;
  CallEngine("curve of an edge on a surface", [&] {
    double tolerance = iEdge->GetFactory()->GetResolution() / 10;
    const bool isElementary = surface->IsKind(STANDARD_TYPE(Geom_ElementarySurface));
    if (isElementary) projected = GeomProjLib::Curve2d(curve, iPart.Low, iPart.High, surface, tolerance);
    if (!projected.IsNull()) return;
    ShapeConstruct_ProjectCurveOnSurface projection;
    projection.Init(surface, tolerance);
    Handle(Geom_Curve) copy = curve;
    projection.Perform(copy, iPart.Low, iPart.High, projected);
  });
  return projected;
}

ZorFace* ZorTopBuilder::CreateFace(ZorSurface* iSurface, short iOrientation, const ZorListPtr<ZorDomain>& iLoops) {
  const Handle(Geom_Surface) surface = EngineSurfaceOf(iSurface);
  for (const ZorDomain* loop : iLoops) {
    gp_Pnt2d last;
    bool hasLast = false;
    for (const ZorDomain::Entry& entry : loop->GetEntries()) {
      const auto* const edge = static_cast<const ZorEdge*>(entry.Cell.Get());
      ZorEdgeCurve* const edgeCurve = edge->GetEdgeCurve();
      ZorPCurve* pCurve = edgeCurve->GetPCurve(iSurface, entry.Orientation);
      if (!pCurve && !EngineCurveOf(edgeCurve).IsNull()) {
        const ZorCrvLimits limits = edge->GetLimits();
        const ZorMathInterval part{limits.GetLow().GetValue(), limits.GetHigh().GetValue()};
        const Handle(Geom2d_Curve) projected = ProjectOnSurface(edge, iSurface, part);
        if (projected.IsNull())
          ZorRaise<ZorTopOpIntError>(__FILE__, __LINE__, 35, "TopOpInNotLyingOn", "ZorTopologicalOperators");
        // Around a periodic surface the loop goes on where the edge before ended.
        if (hasLast) {
          const ZorCrvParam begin = entry.Orientation == 1 ? edge->GetStartParam() : edge->GetEndParam();
          const gp_Pnt2d first = projected->Value(begin.GetValue());
          gp_Vec2d shift(0, 0);
          if (surface->IsUPeriodic()) shift.SetX(std::round((last.X() - first.X()) / surface->UPeriod()) * surface->UPeriod());
          if (surface->IsVPeriodic()) shift.SetY(std::round((last.Y() - first.Y()) / surface->VPeriod()) * surface->VPeriod());
          if (shift.Magnitude() > 0) projected->Translate(shift);
        }
        const ZorTemporary<ZorPCurve> made(_Factory->CreateEnginePCurve(MakeEngineRef(projected), iSurface, part));
        edgeCurve->AddMember({made.get(), made->GetLimits(), 1});
        pCurve = made.get();
      }
      if (!pCurve) continue;
      const ZorCrvParam end = entry.Orientation == 1 ? edge->GetEndParam() : edge->GetStartParam();
      const ZorSurParam param = pCurve->EvalSurParam(edgeCurve->Convert(end, pCurve));
      last = gp_Pnt2d(param.U / iSurface->GetScaleU(), param.V / iSurface->GetScaleV());
      hasLast = true;
    }
  }
  return new ZorFace(_Factory, iSurface, iOrientation, iLoops);
}

ZorVolume* ZorTopBuilder::CreateVolume(const ZorListPtr<ZorDomain>& iShells) { return new ZorVolume(_Factory, iShells); }

ZorDomain* ZorTopBuilder::CreateDomain(int iDimension) {
  switch (iDimension) {
    case 1:
      return new ZorWire(_Factory);
    case 2:
      return new ZorShell(_Factory);
    case 3:
      return new ZorLump(_Factory);
    default:
      return new ZorDomain(_Factory, 0);
  }
}

template <class T>
static T* Fill(T* ioDomain, std::span<const ZorCellUse> iCells) {
  for (const ZorCellUse& use : iCells) ioDomain->AddCell(use.Cell, use.Orientation);
  return ioDomain;
}
ZorWire* ZorTopBuilder::CreateWire(std::span<const ZorCellUse> iEdges) { return Fill(new ZorWire(_Factory), iEdges); }
ZorShell* ZorTopBuilder::CreateShell(std::span<const ZorCellUse> iFaces) { return Fill(new ZorShell(_Factory), iFaces); }

ZorBody* ZorTopBuilder::CreateBody(const ZorListPtr<ZorCell>& iCells, const short* iOrientations) {
  ZorBody* const body = _Factory->CreateBody();
  if (iCells.Size() == 0) return body;
  ZorDomain* const domain = CreateDomain(iCells[1]->GetDimension());
  for (int i = 1; i <= iCells.Size(); i++) domain->AddCell(iCells[i], iOrientations ? iOrientations[i - 1] : short{1});
  body->AddDomain(domain);
  return body;
}
