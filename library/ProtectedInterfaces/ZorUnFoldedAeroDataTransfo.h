#pragma once

#include <memory>
#include <optional>

#include "ZorUnFoldedAeroReportLaw.h"
#include "geometry/ZorIQelObject.h"
#include "math/ZorMathVector.h"

class ZorSkinMapping;

// What an unfolding knows of the two states of a skin: the one that points come from (FD) and the one that they go to (FP). From
// flat to folded, the flat bodies are those of FD.
class ZorBrindleAPI ZorUnFoldedAeroDataTransfo {
 public:
  ZorUnFoldedAeroDataTransfo();
  ZorUnFoldedAeroDataTransfo(const ZorUnFoldedAeroDataTransfo&) = delete;
  ZorUnFoldedAeroDataTransfo& operator=(const ZorUnFoldedAeroDataTransfo&) = delete;
  ~ZorUnFoldedAeroDataTransfo();

  // Curves from which lengths are measured.
  void SetBTL_FD(ZorBody* iWire) { _Folded.Reference = iWire; }
  void SetBTL_FP(ZorBody* iWire) { _Flat.Reference = iWire; }
  ZorBody* GetBTL_FD() const { return _Folded.Reference; }
  ZorBody* GetBTL_FP() const { return _Flat.Reference; }
  // The shells.
  void SetSur_FD(ZorBody* iShell) { _Folded.Support = iShell; }
  void SetSur_FP(ZorBody* iShell) { _Flat.Support = iShell; }
  ZorBody* GetSur_FD() const { return _Folded.Support; }
  ZorBody* GetSur_FP() const { return _Flat.Support; }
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
  // The caller's, between the spines. Without one it follows from the places that earlier mappings have left on both spines or on
  // their edges; else edges of the same number share out their lengths evenly.
  void SetReportLaw(ZorUnFoldedAeroReportLaw* iLaw) { _GivenLaw = iLaw; }
  void GetReportLaw(ZorUnFoldedAeroReportLaw*& oLaw) const { oLaw = _GivenLaw; }
  ZorUnFoldedAeroReportLaw* GetBTLReportLaw() const { return _GivenLaw ? _GivenLaw : _OwnLaw.get(); }  // the one in use
  // Zones that must not be used; they are told to the spine.
  long SetUnusedAeras(const ZorListPtr<ZorIQelObject>& iAreas);
  long GetUnusedAeras(ZorListPtr<ZorIQelObject>*& oAreas);

  // To be called after any change, before points are carried. 1, or E_FAIL when a body is missing or isn't what it should be.
  // Raises "TopOpInUnFoldedAero_ERR_6903" for spines with different numbers of edges, 6905 when what was left on them doesn't fit
  // together.
  int InitTransfo();
  const ZorSkinMapping* GetMapping() const { return _Mapping.get(); }

 private:
  struct State {
    ZorHandle<ZorBody> Reference, Support, Spine;
    std::optional<ZorMathDirection> Vector;
  };
  State _Folded, _Flat;
  bool _SpnMode = false;
  ZorUnFoldedAeroReportLaw* _GivenLaw = nullptr;
  std::unique_ptr<ZorUnFoldedAeroReportLaw> _OwnLaw;
  ZorListPtr<ZorIQelObject> _UnusedAreas;
  std::unique_ptr<ZorSkinMapping> _Mapping;
};
