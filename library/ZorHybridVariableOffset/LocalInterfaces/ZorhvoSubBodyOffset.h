#pragma once

#include <optional>

#include "ZorhvoHybridVariableOffsetContext.h"
#include "ZorhvoInitBodies.h"

// The offset of one skin, or of a part of it. A skin that falls into parts, which go on smoothly in themselves, leaves the work
// to them; a constant one may be offset together with others by its group.
class ZorhvoSubBodyOffset : public ZorhvoAlgoElt {
 public:
  // Constant with a value, variable without. The orientation against the base surface is 1 or -1.
  ZorhvoSubBodyOffset(ZorhvoHybridVariableOffsetContext& ioContext, ZorBody* iSkin, short iOrientation,
                      const std::optional<double>& iValue, ZorhvoSubBodyOffset* iFather = nullptr);
  ~ZorhvoSubBodyOffset() override;
  void Restart();  // as it was given

  ZorBody* GetBody() const { return _Body; }
  ZorBody* GetBodyToOffset() const { return _Extended ? _Extended.get() : GetBody(); }  // beyond the contacts of its zone
  short GetOrientation() const { return _Extended ? short{1} : _Orientation; }          // of that one
  short GetGivenOrientation() const { return _Orientation; }
  const std::optional<double>& GetValue() const { return _Value; }
  bool IsVariable() const { return !_Value; }
  bool IsLeaf() const { return _Children.empty(); }
  bool IsGiven() const { return !_Father; }
  const ZorhvoSubBodyOffset* GetFather() const { return _Father; }
  bool IsInSmoothContact() const { return _IsInSmoothContact; }  // a constant one with a variable one

  void AppendFacesToRemove(const ZorListPtrZorFace& iFaces, bool iIsGiven);
  const ZorListPtrZorFace& GetGivenFacesToRemove() const { return _GivenFacesToRemove; }
  void CreateChildren();  // of a variable skin: its smooth parts
  // Of a constant one: those that variable skins go on from. A single one stays with the rest, unless the variable skin meets
  // that sharply.
  void CreateChildrenFromFaces(const ZorListPtrZorFace& iFaces, bool iHasSharpContact);
  void SetExtendedSurface(const ZorBody* iSurface, const ZorQelJournalList* iJournal);

  void Run();
  void Prepare();  // without the faces to remove, in the sense of the base surface
  ZorBody* GetPreparedBody() const { return _Prepared.get(); }
  bool IsEmpty() const { return !_Prepared || _Prepared->GetCells(2).Size() == 0; }
  void SetFailure(ZorError* iError, const ZorListPtrZorFace& iTrickyFaces);  // none: all are to blame. Of the prepared body
  ZorListPtrZorFace GetTrickyFaces(bool iOfAllAttempts = false) const;
  ZorError* GetOffsetError() const;  // null when none; of a skin with parts one for all
  ZorBody* GetResult() const;        // of its group, for one of the members
  // Adds what its cells have become, unless nothing was made of it.
  void CollectJournals(ZorQelJournalList* ioJournal) const;
  void ReportProgress();

  ZorhvoSmoothZone* Zone = nullptr;
  ZorhvoConnectedConstantSubBodies* Group = nullptr;
  std::vector<ZorhvoConstraintWire> Wires;  // that bound a variable one

  // Of a variable one, with the medium curves inside it.
  void CheckMediumCurves(ZorListPtr<ZorQelDiagnosis>& ioDiagnoses);
  void Dump(ZorQelOutput& ioOutput) const override;

 private:
  void AddChild(ZorBody* iBody);
  void RunConstantOffset();
  void RunVariableOffset();
  std::vector<const ZorhvoInputWire*> GetMediumCurves() const;
  void CheckVariation(const class ZorTopVarOffsetBridge& iBridge) const;
  void AddLineToWires(const ZorMathLine& iLine, double iValue);

  ZorhvoHybridVariableOffsetContext& _Context;
  ZorHandle<ZorBody> _Body;
  short _Orientation;
  std::optional<double> _Value;
  ZorhvoSubBodyOffset* _Father;
  std::vector<ZorhvoSubBodyOffset*> _Children;
  bool _IsInSmoothContact = false;
  ZorListPtrZorFace _GivenFacesToRemove, _FacesToRemove, _TrickyFaces, _AllTrickyFaces;

  struct Extension {
    ZorFace *Own, *Extended;
  };
  std::vector<Extension> _Extensions;
  ZorTemporary<ZorBody> _Extended, _Prepared, _Result;
  bool _IsPrepared = false, _IsReported = false;
  ZorHandle<ZorQelJournalList> _RemovalJournal, _OffsetJournal;
  mutable ZorHandle<ZorError> _Error;
};
