#pragma once

#include "ZorRegulTools.h"
#include "geometry/ZorRemovable.h"

class ZorRegulGroup;

// Takes one group of faces after the other, each on the body that the one before has led to.
class ZorRegulImp {
 public:
  ZorRegulImp(ZorTopData* iTopData, ZorBody* iBody);
  ~ZorRegulImp();

  ZorRegulContext Context;
  bool IsLocal = false;                                // only parts of the faces are replaced
  int SetProblemFace(ZorFace* iFace, int iDiagnosis);  // the number of faces

  int CompleteRun();                              // 0, or an error
  ZorBody* GetResult() const { return _Result; }  // the caller's
  const ZorListPtrZorFace& GetTrickyFaces() const { return _TrickyFaces; }
  void GetFacesImages(const ZorListPtrZorFace& iFaces, ZorListPtrZorFace& oImages) const;

 private:
  std::vector<ZorRegulProblems> GroupFaces();
  ZorRegulStep RunGroup(ZorBody* iBody, const ZorRegulProblems& iProblems) const;
  ZorRegulStep RunZones(ZorBody* iBody, const ZorRegulProblems& iProblems) const;
  ZorRegulStep RunEnlarged(ZorBody* iBody, const ZorRegulProblems& iProblems, const ZorRegulGroup& iRefused, double iWidth) const;
  void AddDiagnosis(const ZorNamedError& iError, const ZorListPtrZorFace& iFaces);
  [[noreturn]] void RaiseFailure();

  ZorHandle<ZorBody> _Body;
  ZorQelJournalList* _CallersJournal;
  ZorHandle<ZorQelJournalList> _Journal;  // from the input to the result
  ZorRegulProblems _Problems;
  ZorRemovable<ZorBody> _Result;
  ZorListPtrZorFace _TrickyFaces;
  std::vector<ZorHandle<ZorQelDiagnosis>> _Diagnoses;
};
