#pragma once

#include <memory>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorPersistentBody.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBasePolyLineExtractCouple;
class ZorTopPropagationEdge;

// The chain of edges of a body along which a couple of extracts runs. It runs with the couple's side +1 for an orientation of +1
// and against it for -1; 0 means that there is none.
class ZorBrindleTested ZorAutoFilletSuperEdge : public ZorOracleObject {
 public:
  static std::unique_ptr<ZorAutoFilletSuperEdge> Create(ZorAutoBasePolyLineExtractCouple* iCouple);
  ZorAutoFilletSuperEdge(const ZorAutoFilletSuperEdge&) = delete;
  ZorAutoFilletSuperEdge& operator=(const ZorAutoFilletSuperEdge&) = delete;
  ~ZorAutoFilletSuperEdge() override;

  ZorEdge* FindEdge(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody, int& oOrientation) const;
  bool HasEdge(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody) const;
  // The whole chain, followed over smooth continuations.
  std::unique_ptr<ZorTopPropagationEdge> CreatePropagation(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                                                           int& oOrientation) const;
  // The same, kept until another body is asked for.
  ZorTopPropagationEdge* GetPropagation(ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody, int& oOrientation);
  // All null when there is no chain.
  void GetEndEdgeAndFaces(int iEnd, ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody, ZorEdge*& oEdge,
                          ZorVertex*& oVertex, ZorFace** oFirst = nullptr, ZorFace** oSecond = nullptr);

 private:
  explicit ZorAutoFilletSuperEdge(ZorAutoBasePolyLineExtractCouple* iCouple);
  ZorEdge* FindMacroEdge(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody, ZorFace*& oFace) const;

  ZorAutoBasePolyLineExtractCouple* _Couple;
  const ZorPersistentBody* _PropagationBody = nullptr;
  std::unique_ptr<ZorTopPropagationEdge> _Propagation;
  int _Orientation = 0;
};
