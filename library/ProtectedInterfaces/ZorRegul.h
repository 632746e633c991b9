#pragma once

#include <memory>

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

class ZorCldPolygon;
class ZorRegulImp;

// Replaces faces of a skin or solid that can't take an offset, because they bend too much or come to a point, by smoother ones
// that can. What fails raises "TopOpInRegulOffsetFailure", with a diagnosis for each group of faces.
class ZorBrindleAPI ZorRegul : public ZorTopOperator {
 public:
  ZorRegul(ZorTopData* iTopData, ZorBody* iBody);
  ~ZorRegul() override;

  int Run() override;  // 0 when all went well
  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;

  virtual unsigned char OnSurfFuzzyOfProgressEvent(double iProgress);  // 0
  // With the number by which an offset operator has refused it: 1 bent too much, 2 pointed. The answer counts the faces.
  virtual int SetProblemFace(ZorFace* iFace, int iDiagnosis);
  // What faces of the input have become, each once; 1. Callers of levels before ZorQelVersionLevel_Regul_SplitLargeFaces get one
  // for each face, at its place, null where it is gone.
  virtual int GetFacesImages(ZorListPtrZorFace& iFaces, ZorListPtrZorFace& oImages) const;
  virtual void SetConstructionMode(int iMode);  // other than 0: journals of old levels tell of changes, not of new cells

  void SetOffsetValue(double iOffset);             // that the faces shall take, along the normals of the shell
  void SetDeviationAllowed(double iDeviation);     // of the new faces from the old ones; below the resolution: any
  void SetLocalRegularization(unsigned char iIs);  // 1: only those parts of the faces that need it are replaced
  void SetNoTrim(int iIs);                         // 1: the result is the new face alone, larger than what it shall replace
  int GetRegulTrickyFaces(ZorListPtrZorFace& ioFaces) const;  // adds those that a failed run has left as they were; 1

  static const ZorString& GetDefaultOperatorId();

 private:
  ZorHandle<ZorBody> _InputBody;
  ZorListPtrZorFace _ProblemFaces;
  ZorRawCollint _FaceDiagnoses;
  double _Offset = 0, _DeviationAllowed = 0;
  int _ConstructionMode = 0, _NoTrim = 0;
  unsigned char _LocalRegularization = 0;
  std::unique_ptr<ZorRegulImp> _Imp;
};

extern "C" ZorBrindleAPI ZorRegul* ZorLoadZorRegul(ZorQelStream& ioStream);

// Kept for programs that name it; there is nothing behind it.
class ZorBrindleAPI ZorPolyFuzzyOffsetBasicBridge {
 public:
  virtual ~ZorPolyFuzzyOffsetBasicBridge() = default;
  static ZorPolyFuzzyOffsetBasicBridge* Create(ZorCldPolygon*, ZorGeoFactory*) { return nullptr; }

 private:
  void* _Members[7] = {};
};
