#pragma once

#include <memory>
#include <optional>

#include "ZorUnFoldedAeroReportLaw.h"
#include "geometry/ZorIQelObject.h"
#include "math/ZorMathSetOfPointsND.h"
#include "math/ZorMathVector.h"
#include "topology/ZorTopData.h"

class ZorSkinMapping;

// What an unfolding knows of the two states of a skin: the one that points come from (FD) and the one that they go to (FP). From
// flat to folded, the flat bodies are those of FD.
class ZorBrindleAPI ZorUnFoldedAeroDataTransfo {
 public:
  explicit ZorUnFoldedAeroDataTransfo(ZorTopData* iTopData = nullptr);
  ZorUnFoldedAeroDataTransfo(const ZorUnFoldedAeroDataTransfo&) = delete;
  ZorUnFoldedAeroDataTransfo& operator=(const ZorUnFoldedAeroDataTransfo&) = delete;
  ~ZorUnFoldedAeroDataTransfo();

  // Curves from which lengths are measured.
  void SetBTL_FD(ZorBody* iWire) { _Folded.Reference = iWire; }
  void SetBTL_FP(ZorBody* iWire) { _Flat.Reference = iWire; }
  ZorBody* GetBTL_FD() const { return _Folded.Reference; }
  ZorBody* GetBTL_FP() const { return _Flat.Reference; }
  // They lie on their supports, as far as is known. The first quick section takes back what doesn't hold.
  void SetBTL_FD_LyingOn_Sur_FD(unsigned char iIsOn) { _Folded.IsReferenceOnSupport = iIsOn != 0; }
  void SetBTL_FP_LyingOn_Sur_FP(unsigned char iIsOn) { _Flat.IsReferenceOnSupport = iIsOn != 0; }
  unsigned char IsBTL_FD_LyingOn_Sur_FD() const { return _Folded.IsReferenceOnSupport; }
  unsigned char IsBTL_FP_LyingOn_Sur_FP() const { return _Flat.IsReferenceOnSupport; }
  // The shells.
  void SetSur_FD(ZorBody* iShell) { _Folded.Support = iShell; }
  void SetSur_FP(ZorBody* iShell) { _Flat.Support = iShell; }
  ZorBody* GetSur_FD() const { return _Folded.Support; }
  ZorBody* GetSur_FP() const { return _Flat.Support; }
  // The folded one, maybe extended, on which lengths are measured until the next InitTransfo. Another body than the folded one is
  // this object's from then on.
  void SetSur_FDX(ZorBody* iShell);
  ZorBody* GetSur_FDX() const { return _Extended ? _Extended.get() : GetSur_FD(); }
  // The wires from which points beyond the first and the last end of the reference curves are measured: sections of the supports,
  // made by InitTransfo when it is asked to, or the caller's.
  void SetC1_FD(ZorBody* iWire) { _Folded.Ends[0] = iWire; }
  void SetC2_FD(ZorBody* iWire) { _Folded.Ends[1] = iWire; }
  void SetC1_FP(ZorBody* iWire) { _Flat.Ends[0] = iWire; }
  void SetC2_FP(ZorBody* iWire) { _Flat.Ends[1] = iWire; }
  ZorBody* GetC1_FD() const { return _Folded.Ends[0]; }
  ZorBody* GetC2_FD() const { return _Folded.Ends[1]; }
  ZorBody* GetC1_FP() const { return _Flat.Ends[0]; }
  ZorBody* GetC2_FP() const { return _Flat.Ends[1]; }
  // Makes such sections, which are the caller's. A closed wire has none. 0, or E_FAIL without a wire or a shell.
  long Ci_FDFP(ZorGeoFactory* iFactory, ZorBody* iReference, ZorBody* iSupport, ZorBody*& oFirst, ZorBody*& oLast) const;
  // Wires along which positions are carried: the reference curves, unless the spine mode is on.
  void SetSpn_FD(ZorBody* iWire);
  void SetSpn_FP(ZorBody* iWire);
  ZorBody* GetSpn_FD() const { return IsSpnMode() ? _Folded.Spine : _Folded.Reference; }
  ZorBody* GetSpn_FP() const { return IsSpnMode() ? _Flat.Spine : _Flat.Reference; }
  void SetSpnMode(unsigned char iMode) { _SpnMode = iMode != 0; }
  unsigned char IsSpnMode() const { return _SpnMode; }
  // They lead from the reference curves to sides that belong together. Null when not set.
  void SetMAPVector_FD(const ZorMathDirection& iVector) { _Folded.Vector = iVector; }
  void SetMAPVector_FP(const ZorMathDirection& iVector) { _Flat.Vector = iVector; }
  ZorMathDirection* GetMAPVector_FD() { return _Folded.Vector ? &*_Folded.Vector : nullptr; }
  ZorMathDirection* GetMAPVector_FP() { return _Flat.Vector ? &*_Flat.Vector : nullptr; }
  // Whether both lie on their supports where the last body began. Those of a point count as long as they do; else these tell
  // which sides belong together.
  void SetMAPVectorStable(unsigned char iIsStable) { _IsVectorStable = iIsStable != 0; }
  unsigned char GetMAPVectorStable() const { return _IsVectorStable; }
  // The caller's, between the spines. Without one it follows from the places that earlier mappings have left on both spines or on
  // their edges; else edges of the same number share out their lengths evenly.
  void SetReportLaw(ZorUnFoldedAeroReportLaw* iLaw) { _GivenLaw = iLaw; }
  void GetReportLaw(ZorUnFoldedAeroReportLaw*& oLaw) const { oLaw = _GivenLaw; }
  // Between the reference curves: the same one, unless they have spines beside them.
  ZorUnFoldedAeroReportLaw* GetBTLReportLaw() const;
  void DumpReportLaw() const {}  // laws have nothing to tell
  // Type 1: the flat form is sheared along its reference curve. ZorTopCompensation.h tells of the lists. Type 0, none, keeps
  // them.
  void SetCompensation(int iType, const ZorRawColldouble& iAngles, const ZorRawColldouble& iAbscissae);
  long GetCompensation(int& oType, ZorRawColldouble& oAngles, ZorRawColldouble& oAbscissae) const;  // lists unless it is 0
  // Zones that must not be used; they are told to the spine.
  long SetUnusedAeras(const ZorListPtr<ZorIQelObject>& iAreas);
  long GetUnusedAeras(ZorListPtr<ZorIQelObject>*& oAreas);
  long InitializeUnusedAeras();  // tells them; also done by InitTransfo

  // To be called after any change, before points are carried. 1, or E_FAIL when a body is missing or isn't what it should be.
  // Raises "TopOpInUnFoldedAero_ERR_6903" for spines with different numbers of edges, 6905 when what was left on them doesn't fit
  // together. With the argument the wires at the ends are made too.
  int InitTransfo(unsigned char iComputeCi = 0);
  const ZorSkinMapping* GetMapping() const { return _Mapping.get(); }
  // From the wires at one end, for points beyond it, or null without them. With -1 the sides of the reference curves are paired
  // the other way.
  std::unique_ptr<const ZorSkinMapping> CreateEndMapping(bool iIsLast, int iSense) const;
  void SetQuickSections(unsigned char iMode);  // by the one who carries points

  // Point sets, one for each edge. A list that is set is this object's from then on, with its sets.
  using PointSets = ZorListPtr<ZorMathSetOfPointsND>;
  // Of the wire that was carried last: its points (parameter, edge), their feet on the folded spine (parameter, edge), and the
  // indices at which these pass to another edge.
  void SetListOfMarchOf3DPointsFD(PointSets* iSets) { _Points.reset(iSets); }
  void SetListOfMarchOf3DPointsOnSpnFD(PointSets* iSets) { _Feet.reset(iSets); }
  void SetListOfMarchOfCuttingPoints(PointSets* iSets) { _Passages.reset(iSets); }
  PointSets* GetListOfMarchOf3DPointsFD() const { return _Points.get(); }
  PointSets* GetListOfMarchOf3DPointsOnSpnFD() const { return _Feet.get(); }
  PointSets* GetListOfMarchOfCuttingPoints() const { return _Passages.get(); }
  void CleanListOfMarchOf3DPointsFD() { _Points.reset(); }
  void CleanListOfMarchOf3DPointsOnSpnFD() { _Feet.reset(); }
  void CleanListOfMarchOfCuttingPoints() { _Passages.reset(); }
  // Those of one edge, from 1. With the check, points go that are very near to the one before them on the curve. E_FAIL when
  // there are none.
  long GetMarchOf3DPointsFromEdgeNumber(int iEdge, ZorCurve* iCurve, ZorMathSetOfPointsND*& oPoints, ZorMathSetOfPointsND*& oFeet,
                                        ZorMathSetOfPointsND*& oPassages, unsigned char iCheck) const;
  long CheckCleanAndReorderSetsOfPointND(ZorCurve* iCurve, ZorMathSetOfPointsND*& ioPoints, ZorMathSetOfPointsND*& ioFeet,
                                         ZorMathSetOfPointsND*& ioPassages) const;
  // Points that earlier mappings have left on the edges of both spines, for those edges that have them on both sides. Null when
  // there are none. Read by InitTransfo.
  int GetSpineQelMapping();  // 1
  PointSets* GetListOfMarchOfSpn_FD() const { return _SpinePoints[0].get(); }
  PointSets* GetListOfMarchOfSpn_FP() const { return _SpinePoints[1].get(); }
  void Clean();  // these two

 private:
  struct State {
    ZorHandle<ZorBody> Reference, Support, Spine, Ends[2];
    ZorTemporary<ZorBody> OwnEnds[2];  // when they were made here
    std::optional<ZorMathDirection> Vector;
    bool IsReferenceOnSupport = false;
  };
  struct End {
    void operator()(PointSets* iSets) const;
  };
  using Owned = std::unique_ptr<PointSets, End>;
  std::unique_ptr<ZorUnFoldedAeroReportLaw> CreateLaw(ZorBody* iFolded, ZorBody* iFlat) const;
  bool HasReached(int iLevel) const;
  void MakeMapping();
  void CheckReferences();

  ZorTopData _TopData;
  State _Folded, _Flat;
  ZorTemporary<ZorBody> _Extended;
  bool _SpnMode = false, _IsVectorStable = true;
  ZorUnFoldedAeroReportLaw* _GivenLaw = nullptr;
  std::unique_ptr<ZorUnFoldedAeroReportLaw> _OwnLaw, _ReferenceLaw;  // the second one beside spines
  int _CompensationType = 0;
  ZorRawColldouble _Angles, _Abscissae;
  ZorListPtr<ZorIQelObject> _UnusedAreas;
  std::unique_ptr<ZorSkinMapping> _Mapping;
  Owned _Points, _Feet, _Passages, _SpinePoints[2];
};
