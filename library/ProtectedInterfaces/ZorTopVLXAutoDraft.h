#pragma once

#include "ZorTopAutoDraft.h"

// The automatic draft for those who test it.
class ZorBrindleAPI ZorTopVLXAutoDraft : public ZorTopAutoDraft {
 public:
  using ZorTopAutoDraft::ZorTopAutoDraft;
  ~ZorTopVLXAutoDraft() override;
  // Of the scans that nobody has taken; they stay in the factory. Blue lines carry drafts on sharp edges, green ones on faces,
  // and at orange ones drafts end.
  void CreatePreviewBodies();
};

// The same arguments as for ZorCreateTopAutoDraft. Its result carries what the run counted.
ZorBrindleAPI ZorTopVLXAutoDraft* ZorCreateTopVLXAutoDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                           double iDraftAngle, const ZorMathDirection& iPullingDirection,
                                                           ZorTopAutoDraft::ZorAutoDraftMode iMode);
