/*
 * Tries the faces on which the start vertex lies, one after the other, until a ZorSketchGeodesic
 * from one of them gives a way. Only that way goes into the journal. A vertex on no face raises an
 * error, while one from which no way leads gives a null result.
 */
#include "geodesic/ZorExtrapDirOnShell.h"

#include "geodesic/ZorSketchGeodesic.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorQelJournal.h"

int ZorExtrapDirOnShell::RunOperator() {
  ZorTopCheckType::IsBodyOneDimensionValid(_Skin, 2, 3, 0);
  if (!_Start) ZorRaise(ZorErrors::TopOpInNull);
  SetResult(nullptr);
  const ZorMathPoint& start = _Start->GetMathPoint();
  // On a border several faces hold the vertex: the way may lead into any of them.
  ZorBody* longest = nullptr;
  const ZorMathBox& box = _Skin->GetBoundingBox();
  // Ten times the diagonal of the skin's box: for one of 3 by 4 by 0 that is 50.
  const double far = 10 * (box.GetHigh() - box.GetLow()).Norm();
  bool isOnSkin = false;
  for (ZorFace* face : _Skin->GetCells<ZorFace>()) {
    if (!face->GetBoundingBox().IsContaining(start, GetFactory()->GetResolution())) continue;
    const ZorBodyPlace place = ZorFindNearestOnCell(face, start, GetFactory()->GetResolution());
    if (!place.Cell) continue;
    isOnSkin = true;
    ZorTopData silent = GetTopData()->GetSilentCopy();
    ZorSketchGeodesic way(GetFactory(), &silent, _Skin, _Direction, far);
    way.SetStart(face, place.SurfaceParam);
    way.Run();
    // The first way found wins, whatever its length; a null one lets the next face try.
    if ((longest = way.GetResult())) break;
  }
  if (!isOnSkin) ZorRaise(ZorErrors::TopOpInNotLyingOn);
  if (longest && GetJournal())
    for (ZorCell* edge : longest->GetCells(1)) {
      // Each edge comes from the start vertex and from its supports in the skin.
      ZorListPtr<ZorGeometry> origins(static_cast<ZorVertex*>(_Start));
      for (const ZorCellUse& use : edge->GetSupports(_Skin)) origins.Append(use.Cell);
      GetJournal()->ReportCreation(origins, edge);
    }
  SetResult(longest);
  return 0;
}

ZorExtrapDirOnShell* ZorCreateExtrapDirOnShell(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSkin, ZorVertex* iStart,
                                               const ZorMathVector& iDirection) {
  return iFactory && iSkin && iStart ? new ZorExtrapDirOnShell(iFactory, iTopData, iSkin, iStart, iDirection) : nullptr;
}
