#include "AutoBase/ZorAutoBasePolyLineExtractContainer.h"

#include "AutoBase/ZorAutoBasePolyLine.h"

void ZorAutoBasePolyLineExtractContainer::SetPolyLine(ZorAutoBasePolyLine* iPolyLine) {
  if (!iPolyLine) ZorQelnull();
  _PolyLine = iPolyLine;
}

ZorAutoBasePolyLine* ZorAutoBasePolyLineExtractContainer::GetPolyLine() const {
  if (!_PolyLine) ZorQelnull();
  return _PolyLine;
}

void ZorAutoBasePolyLineExtractContainer::InitSubInterval() {
  if (_SubInterval) AutoFilletInternalError();
  if (!GetPolyLine()) return;
  _SubInterval = _PolyLine->CreateSubInterval(1);
  _SubInterval->SetFull();
}
