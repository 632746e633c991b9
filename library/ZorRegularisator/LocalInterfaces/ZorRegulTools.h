#pragma once

#include <vector>

#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorError.h"
#include "topology/ZorBody.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopData.h"

// What a run has to do, the same for all its steps.
struct ZorRegulContext {
  ZorGeoFactory* Factory = nullptr;
  ZorHandle<ZorSoftwareConfiguration> Configuration;
  double Offset = 0;  // along the oriented normals of the shell
  double DeviationAllowed = 0;
  int ConstructionMode = 0;
  int NoTrim = 0;

  bool HasReached(int iLevel) const { return ZorTopCheckRibVersion(iLevel, Configuration, "ZorRegulImp::CompleteRun") != 0; }
  ZorTopData MakeTopData(ZorQelJournalList* iJournal = nullptr) const { return ZorTopData(Configuration, iJournal); }
  ZorHandle<ZorQelJournalList> MakeJournal() const {
    return ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Configuration));
  }
};

// Callers know these numbers.
enum class ZorRegulStatus {
  Done = 0,
  Deviates = 1,  // the new face lies too far from the old ones
  Refuses = 2,   // it can't take the offset either
  Fails = 3,
};

// A step from one body to the next one.
struct ZorRegulStep {
  ZorRegulStatus Status = ZorRegulStatus::Fails;
  ZorTemporary<ZorBody> Body;
  ZorHandle<ZorQelJournalList> Journal;  // from one to the other
};

// A face that can't take the offset: 1 it bends too much, 2 it comes to a point.
struct ZorRegulProblem {
  ZorFace* Face = nullptr;
  int Diagnosis = 1;
};
using ZorRegulProblems = std::vector<ZorRegulProblem>;

ZorListPtrZorFace ZorRegulGetFaces(const ZorRegulProblems& iProblems);

// The faces of the body that the face has become: itself when it is still there.
ZorListPtrZorFace ZorRegulGetFaceImages(ZorFace* iFace, const ZorQelJournalList& iJournal, const ZorBody* iBody);
// Each image has the number of its face.
ZorRegulProblems ZorRegulFollow(const ZorRegulProblems& iProblems, const ZorQelJournalList& iJournal, const ZorBody* iBody);

// Faces that edges lead to from one another.
std::vector<ZorListPtrZorFace> ZorRegulFindConnectedSets(const ZorListPtrZorFace& iFaces);

// A body of these faces as they stand in their shells.
ZorTemporary<ZorBody> ZorRegulMakeSkin(const ZorRegulContext& iContext, const ZorBody* iBody, const ZorListPtrZorFace& iFaces);

// The body with some of its faces cut by wires that lie on them. Null when no wire leads through, or when the body has a cavity.
ZorTemporary<ZorBody> ZorRegulCutFaces(const ZorRegulContext& iContext, ZorBody* iBody, const ZorListPtrZorFace& iFaces,
                                       const std::vector<ZorTemporary<ZorBody>>& iWires, ZorQelJournalList* ioJournal);
