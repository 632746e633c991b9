#include "topology/ZorTopBuilder.h"

#include "topology/ZorLoopCurves.h"

ZorVertex* ZorTopBuilder::CreateVertex(ZorPoint* iPoint) { return new ZorVertex(_Factory, iPoint); }
ZorVertex* ZorTopBuilder::CreateVertex(const ZorMathPoint& iPoint) {
  const ZorTemporary<ZorPoint> point(_Factory->CreatePoint(iPoint));
  return new ZorVertex(_Factory, point.get());
}
ZorEdge* ZorTopBuilder::CreateEdge(ZorEdgeCurve* iEdgeCurve, short iOrientation, ZorVertex* iStart,
                                   const ZorCrvParam& iStartParam, ZorVertex* iEnd, const ZorCrvParam& iEndParam) {
  return new ZorEdge(_Factory, iEdgeCurve, iOrientation, iStart, iStartParam, iEnd, iEndParam);
}

ZorFace* ZorTopBuilder::CreateFace(ZorSurface* iSurface, short iOrientation, const ZorListPtr<ZorDomain>& iLoops) {
  ZorCompleteLoopCurves(iSurface, iOrientation, iLoops);
  return new ZorFace(_Factory, iSurface, iOrientation, iLoops);
}

void ZorTopBuilder::AddLoop(ZorFace* ioFace, ZorDomain* iLoop) {
  short orientation = 1;
  ZorSurface* const surface = ioFace->GetSurface(&orientation);
  ZorCompleteLoopCurves(surface, orientation, ZorListPtr<ZorDomain>(iLoop));
  ioFace->_Loops.emplace_back(iLoop);
  iLoop->_Owner = ioFace;
  ioFace->Touch();
}

void ZorTopBuilder::RemoveLoop(ZorFace* ioFace, ZorDomain* iLoop) {
  const ZorHandle<ZorDomain> kept(iLoop);
  if (std::erase_if(ioFace->_Loops, [&](const ZorUse<ZorDomain>& loop) { return loop == iLoop; }) == 0) return;
  iLoop->_Owner = nullptr;
  ioFace->Touch();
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
