#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorCell.h"
#include "topology/ZorTopOperator.h"

class ZorAutoBaseScan;
class ZorTopAutoDraftImpl;

using ZorListPtrZorAutoBaseScan = ZorListPtr<ZorAutoBaseScan>;

// Gives the walls of a solid an inclination, so that it leaves the mould along a pulling direction. Where some can't be drafted
// the others still are, and a warning names them.
//
// Drafts hang from something: a rim that stays, above a wall that stands on other faces of the solid, such as a plate. A block
// alone has none, and raises 8103 until it gets a parting. Angles are in degrees, from 0.01 to 15. A pulling direction without
// length counts as x.
//
// Hollows that open sideways, such as holes and slots in a wall, stay hollow. But matter that is added may fill the space below
// what stands out from a wall, down to the parting, so that the wall leans as a whole: a warning names the faces that it covers.
//
// `Run` raises a ZorTopOpInError when there is no result:
//   "TopOpInAutoDraftNoDraftCouldBeCreated_ERR_8103"     places were found, but no draft could be made
//   "TopOpInAutoDraftResultCannotBeClosed_ERR_8104"      the drafted skin doesn't become a solid again
//   "TopOpInAutoDraftPartingCannotBeUsed_ERR_8105"       the parting is no skin, or infinite and not one plane
//   "TopOpInAutoDraftPartingCannotBeOriented_ERR_8106"   some of its faces look along the pulling direction, some against it
//   "TopOpInAutoDraftAngleNotSupported_ERR_8107"         it is out of range
//   "TopOpInAutoDraftKeepFaceNotSupported_ERR_8108"      a face to keep leaves the mould already
//   "TopOpInAutoDraftTrimError_ERR_8109"                 the parting doesn't cut the solid in two
//   "TopOpInAutoDraftNoDraftToBeDone_ERR_8111"           there is nothing to draft
//   "TopOpInAutoDraftFunctionalFacesDoNotBelongToInputBody_ERR_8113"
//   "TopOpInAutoDraftPartingFacesBelongToInputBody_ERR_8115"
// Warnings are kept in warning mode 701:
//   "TopOpInAutoDraftFewDraftsCouldNotBeCreated_8101"    these walls stay as they are
//   "TopOpInAutoDraftConicalFacesRemain_8102"            cones at the ends of drafts
//   "TopOpInAutoDraftExistingDraft_8110"                 these walls lean by the angle already
//   "TopOpInAutoDraftInternalSkinsInInputBody_8114"      voids stay as they are
//   "TopOpInAutoDraftSpaceFilled_8116"                   the space before these faces was filled
// Options may be set until `Run`. The virtual operations keep this order.
class ZorBrindleAPI ZorTopAutoDraft : public ZorTopOperator {
 public:
  enum ZorAutoDraftMode : int { Remove = -1, Add = 1 };  // matter

  ZorTopAutoDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorTopAutoDraftImpl* iImpl);
  ~ZorTopAutoDraft() override;
  // Also compares what the two runs counted.
  bool ValidateTopOutput(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  virtual void SetPreviewOnly(bool iIs);  // the result is an empty body
  // What a preview has found: the lines from which drafts hang, on sharp edges and on faces, and those where they end. Once; they
  // are the caller's. Some walls lean without any.
  virtual void GetPreviewScans(ZorListPtrZorAutoBaseScan& oScans);

  void SetPartingBody(ZorBody* iParting);  // a skin, or several, that drafts end on; null for none
  // A wall of the input body that stays as it is, with those into which it goes over smoothly. Of several solids any face.
  void AddKeepFace(ZorFace* iFace);
  // Preview alone, of one solid without voids: what lies beyond the parting is pulled the other way.
  void ActivateBothSidesMode();
  static const ZorString& GetDefaultOperatorId();

 protected:
  ZorTopAutoDraftImpl* GetAutoDraftImpl();  // a null notice without
};

// The angle is in degrees. The caller runs and deletes the operator.
ZorBrindleAPI ZorTopAutoDraft* ZorCreateTopAutoDraft(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                     double iDraftAngle, const ZorMathDirection& iPullingDirection,
                                                     ZorTopAutoDraft::ZorAutoDraftMode iMode);

// Rebuilds the operator from its record, or answers null.
extern "C" ZorBrindleAPI ZorTopAutoDraft* ZorLoadTopAutoDraft(ZorQelStream& ioStream);
