/*
 * Builds a body of one face from a surface and a chain of limited curves. The run first has a
 * ZorTopWire join the curves into a closed wire, then puts the edges of that wire with their
 * orientations into a new loop, and makes the face and the body from it. The factory function
 * settles limits, orientations and surface beforehand, so the operator it creates gets complete
 * border entries.
 */
#include "build/ZorTopBorderedSkin.h"

#include "build/ZorTopWire.h"
#include "geometry/ZorGeoFactory.h"
#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

ZorTopBorderedSkin::ZorTopBorderedSkin(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorSurface* iSurface,
                                       std::span<const ZorLimitedCurve> iBorder)
    : ZorTopOperator(iFactory, iTopData), _Surface(iSurface), _Border(iBorder.begin(), iBorder.end()) {}

int ZorTopBorderedSkin::RunOperator() {
  ZorTopWire border(GetFactory(), GetTopData(), _Border);
  border.SetClosed(1);
  border.Run();
  const ZorTemporary<ZorBody> wire(border.GetResult());
  ZorTopBuilder builder(GetFactory());
  ZorDomain* const loop = builder.CreateDomain(1);
  const ZorDomain* const chain = wire->GetDomain(1);
  for (int i = 1; i <= chain->GetNumberOfCells(); ++i) {
    short orientation = 1;
    ZorCell* const edge = chain->GetCell(i, &orientation);
    loop->AddCell(edge, orientation);
  }
  ZorFace* const face = builder.CreateFace(_Surface, 1, ZorListPtr<ZorDomain>(loop));
  if (ZorQelJournalList* const journal = GetJournal()) journal->ReportCreation(ZorListPtr<ZorGeometry>(_Surface), face);
  SetResult(builder.CreateBody(ZorListPtr<ZorCell>(face)));
  return 0;
}

ZorTopBorderedSkin* ZorCreateTopSkin(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorSurface* iSurface, int iCount,
                                     ZorPCurve* const* iCurves, const ZorCrvLimits* iLimits, const short* iOrientations) {
  std::vector<ZorLimitedCurve> border;
  for (int i = 0; iCurves && i < iCount; i++) {
    if (!iCurves[i]) return nullptr;
    // An empty entry counts like a missing array. Of an orientation only the sign matters: -5
    // becomes -1, while 0 becomes 1.
    border.push_back({iCurves[i], iLimits && !iLimits[i].IsEmpty() ? iLimits[i] : iCurves[i]->GetLimits(),
                      static_cast<short>(iOrientations && iOrientations[i] < 0 ? -1 : 1)});
  }
  if (!iFactory || border.empty()) return nullptr;
  // A border that isn't empty proves that curve 0 exists, so its surface can be asked for here.
  return new ZorTopBorderedSkin(iFactory, iTopData, iSurface ? iSurface : iCurves[0]->GetSurface(), border);
}
