#pragma once

#include "ZorAutoFilletRadiusData.h"
#include "ZorBrindleExport.h"
#include "topology/ZorCell.h"
#include "topology/ZorTopOperator.h"

class ZorAutoBaseScan;
class ZorAutoFilletScan;
class ZorTopAutoFilletImpl;
class ZorTopAutoFilletParting;

using ZorListPtrZorAutoBaseScan = ZorListPtr<ZorAutoBaseScan>;

// Rounds the sharp edges of a solid or skin: convex ones with one radius, concave ones with another. Where some can't be rounded
// the others still are, and a warning names them.
//
// The ball rolls over old chamfers, low steps, grooves and engraved letters that are narrower than itself: from small solids of
// simple faces they are gone then, and GetPotentiallyMissingSliversAndCracks names them. AddKeepFace keeps a face, as each one of
// an engraved name.
//
// `Run` raises a ZorTopOpInError when there is no result:
//   "TopOpInAutoFilletTooSmallInputRadius_6125"      a radius is no number or below a twentieth of the resolution
//   "TopOpInAutoFilletNoFilletToBeDone_ERR_8053"     there is nothing to round
//   "TopOpInAutoFilletTooBigInputRadius_6126"        no ball of these radii finds a place
//   "TopOpInAutoFilletNoFilletCouldBeCreated_6127"   places were found, but no fillet could be made
//   "TopOpInPartingCannotBeUsed_ERR_6105"            the parting doesn't cut the body
//   "TopOpInAutoFilletNonManifold_ERR_8061"          other faces touch a smooth surface in an edge, as holes side by side do
// Warnings are kept in warning mode 701. Options may be set until `Run`. The virtual operations keep this order.
class ZorBrindleAPI ZorTopAutoFillet : public ZorTopOperator {
 public:
  ZorTopAutoFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorTopAutoFilletImpl* iImpl);
  ~ZorTopAutoFillet() override;
  // Also compares what the two runs counted.
  bool ValidateTopOutput(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;

  // Faces of the input body. Faces to keep stay as they are, so that edges which end there stay sharp; faces to remove may vanish
  // under the fillets; with only faces, nothing is rounded but the edges between them.
  // Faces that go on smoothly from a face to keep or an only face count with it.
  virtual void AddKeepFace(ZorFace* iFace);
  virtual void AddRemoveFace(ZorFace* iFace);
  virtual void AddOnlyFace(ZorFace* iFace);
  virtual void AddKeepEdge(ZorEdge* iEdge);  // no effect
  // Faces that bend more sharply than this radius get a warning, or count as failed.
  virtual void SetMinRadiusForCheck(double iRadius, int = 0);
  virtual void SetFatalMinRadiusForCheck(double iRadius, int = 0);

  // What a preview has found: the tracks along which fillets would run, and borders that would stay as they are. Each scan
  // becomes the caller's, once; null afterwards.
  virtual ZorAutoFilletScan* GetFilletTracksPolyLines();
  virtual ZorAutoFilletScan* GetNonFilletBordersPolyLines();
  virtual void GetPreviewScans(ZorListPtrZorAutoBaseScan& oScans);  // null where one was taken before
  // Faces that the ball has passed over, and those along which no fillet was looked for, though all of their borders are alike:
  // they may be slivers or cracks.
  virtual void GetPotentiallyMissingSliversAndCracks(ZorListPtrZorFace& oFaces);

  virtual void AddPartingElement(ZorTopAutoFilletParting* iParting);  // one alone: with two `Run` raises an internal error
  virtual void ForceAutoFilletV1();
  virtual void SetPreviewOnly(bool iIs);  // the result is an empty body

  void SetRadData(const ZorListPtrZorAutoFilletRadiusData& iRadii);  // records without an edge are left out
  void AddSpecialConstantRadiusByEdge(ZorEdge*, double) {}           // no effect, as the next one
  void AddSpecialConstantRadiusByFaceCouple(ZorFace*, ZorFace*, double) {}
  static const ZorString& GetDefaultOperatorId();

 protected:
  ZorTopAutoFilletImpl* GetImpl();  // a null notice without
};

// The caller runs and deletes it. Without top data, or with a configuration before release 18 service pack 1, it works as the
// first version did.
ZorBrindleAPI ZorTopAutoFillet* ZorCreateTopAutoFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                       double iConvexRadius, double iConcaveRadius,
                                                       const ZorListPtrZorAutoFilletRadiusData* iRadii = nullptr);

// Rebuild the operator from its record, or answer null.
extern "C" ZorBrindleAPI ZorTopAutoFillet* ZorLoadTopAutoFillet(ZorQelStream& ioStream);
extern "C" ZorBrindleAPI ZorTopAutoFillet* ZorLoadTopSwitchAutoFillet(ZorQelStream& ioStream);
extern "C" ZorBrindleAPI ZorTopAutoFillet* ZorLoadTopSingleAutoFillet(ZorQelStream& ioStream);
