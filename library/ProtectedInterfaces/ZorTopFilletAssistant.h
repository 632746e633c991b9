#pragma once

#include "ZorBrindleExport.h"
#include "topology/ZorCell.h"
#include "topology/ZorTopOperator.h"

class ZorTopAutoFillet;
class ZorTopAutoFilletParting;
class ZorTopFilletAssistantImpl;

// Faces that go on smoothly from one another, seen as one. The virtual operations of all these classes keep their order.
class ZorBrindleAPI ZorTopFilletAssistantGroup : public ZorQelVirtual {
 public:
  ~ZorTopFilletAssistantGroup() override;
  virtual int GetTag() = 0;
  virtual void GetFaces(ZorListPtrZorFace& oFaces) = 0;
};

// All groups of a body, by their numbers from 1.
class ZorBrindleAPI ZorTopFilletAssistantGroupSet : public ZorQelVirtual {
 public:
  ~ZorTopFilletAssistantGroupSet() override;
  virtual void GetGroupFaces(int iGroup, ZorListPtrZorFace& oFaces) = 0;  // of the body that was looked at
  virtual int GetNbGroups() = 0;
};

// One step of a program that works on a stack of face lists. It is one of three.
class ZorBrindleAPI ZorTopFilletAssistantOperation : public ZorQelVirtual {
 public:
  ~ZorTopFilletAssistantOperation() override;
  virtual bool IsLoadGroup(int& oGroup) = 0;  // lays the group's faces on the stack
  // Rounds the edges between the faces of so many entries, which become one. The same number other than 0 means the same work.
  virtual bool IsAutoFillet(int& oNbEntries, int& oId) = 0;
  virtual bool IsMerge(int& oNbEntries) = 0;  // so many entries become one
  virtual bool IsFallback() = 0;              // only for entries that aren't rounded as they should be
  virtual bool IsFinal() = 0;                 // for those too
};

// For programs that others write: steps that tell what they are for.
class ZorBrindleAPI ZorTopFilletAssistantOperationAutoFillet : public ZorTopFilletAssistantOperation {
 public:
  ~ZorTopFilletAssistantOperationAutoFillet() override;
  virtual int GetNbEntries() = 0;
};
class ZorBrindleAPI ZorTopFilletAssistantOperationLoadGroup : public ZorTopFilletAssistantOperation {
 public:
  ~ZorTopFilletAssistantOperationLoadGroup() override;
  virtual int GetGroup() = 0;
};

// In the order of the run, from 1.
class ZorBrindleAPI ZorTopFilletAssistantOperationSet : public ZorQelVirtual {
 public:
  ~ZorTopFilletAssistantOperationSet() override;
  virtual int GetNbOperations() = 0;
  virtual ZorTopFilletAssistantOperation* GetOperation(int iPosition) = 0;
};

// Looks at a body as the automatic fillet does, without rounding anything, and tells in which order its edges are best rounded:
// a set of groups, and a program over their numbers. There is no result body.
//
// `Run` raises what the automatic fillet would raise before it begins to round.
class ZorBrindleAPI ZorTopFilletAssistant : public ZorTopOperator {
 public:
  ZorTopFilletAssistant(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorTopFilletAssistantImpl* iImpl);
  ~ZorTopFilletAssistant() override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;

  // As for the automatic fillet.
  virtual void AddKeepFace(ZorFace* iFace);
  virtual void AddRemoveFace(ZorFace* iFace);
  virtual void AddOnlyFace(ZorFace* iFace);
  virtual void AddPartingElement(ZorTopAutoFilletParting* iParting);
  // Each is the caller's, once; null afterwards.
  virtual ZorTopFilletAssistantOperationSet* GetFilletAssistantOperationSet();
  virtual ZorTopFilletAssistantGroupSet* GetFilletAssistantGroupSet();

  static const ZorString& GetDefaultOperatorId();

 private:
  ZorTopFilletAssistantImpl* GetFilletAssistantImpl();
};

ZorBrindleAPI ZorTopFilletAssistant* ZorCreateTopFilletAssistant(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                                 double iConvexRadius, double iConcaveRadius);

// Rebuilds an automatic fillet with the same inputs, or answers null.
extern "C" ZorBrindleAPI ZorTopAutoFillet* ZorLoadTopFilletAssistant(ZorQelStream& ioStream);
