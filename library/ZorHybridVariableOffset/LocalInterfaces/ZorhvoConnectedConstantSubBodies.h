#pragma once

#include "ZorhvoSubBodyOffset.h"

// Constant skins that touch are offset in one go, each by its own value. The first member speaks for all.
class ZorhvoConnectedConstantSubBodies : public ZorhvoAlgoElt {
 public:
  explicit ZorhvoConnectedConstantSubBodies(ZorhvoHybridVariableOffsetContext& ioContext)
      : ZorhvoAlgoElt(ioContext, ioContext.Groups), _Context(ioContext) {}
  void Add(ZorhvoSubBodyOffset& ioSkin);
  // Skins with different values may not go on smoothly into each other.
  void CheckInput(ZorListPtr<ZorQelDiagnosis>& ioDiagnoses);
  static bool MayHaveSteps(const ZorhvoHybridVariableOffsetContext& iContext);  // across smooth contacts
  void Run();                                                                   // once, for whichever member comes first
  void Restart() { _IsPrepared = _IsDone = false; }
  bool IsSpeaker(const ZorhvoSubBodyOffset* iSkin) const { return _Members.front() == iSkin; }
  ZorBody* GetResult() const { return _Result.get(); }
  ZorQelJournalList* GetOffsetJournal() const { return _OffsetJournal; }
  void Dump(ZorQelOutput& ioOutput) const override;

 private:
  struct Contact;
  void Prepare();
  std::vector<Contact> FindContacts() const;
  std::vector<ZorListPtrZorFace> PartAt(const std::vector<Contact>& iSteps) const;
  ZorTemporary<ZorBody> Offset(const ZorListPtrZorFace& iFaces, ZorQelJournalList* ioJournal,
                               ZorListPtrZorFace& oTrickyFaces) const;
  ZorTemporary<ZorBody> MakeWall(const Contact& iStep, ZorBody* iLower, ZorQelJournalList* ioJournal) const;
  const ZorhvoSubBodyOffset* FindMember(const ZorFace* iFace) const;
  struct Face {
    ZorFace *Own, *Assembled;
    ZorhvoSubBodyOffset* Member;
  };
  ZorhvoHybridVariableOffsetContext& _Context;
  std::vector<ZorhvoSubBodyOffset*> _Members;
  std::vector<Face> _Faces;
  ZorTemporary<ZorBody> _Assembled, _Result;
  ZorHandle<ZorQelJournalList> _OffsetJournal;  // with the assembly
  bool _IsPrepared = false, _IsDone = false;
};
