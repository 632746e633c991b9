/*
 * Declares an automatic fillet operator that, beside what it shares with the other ones, holds a
 * set of groups and a set of operations for its caller to take.
 */
#pragma once

#include "AutoFillet/ZorQelFilletAssistantGroupSet.h"
#include "ZorTopAutoFilletImpl.h"

class ZorTopFilletAssistantImpl : public ZorTopAutoFilletImpl {
 public:
  using ZorTopAutoFilletImpl::ZorTopAutoFilletImpl;
  const ZorString& GetOperatorId() const override;
  int RunOperator() override;
  // Ownership moves to the caller and the member is left null, so a second call gives null unless
  // the set was filled again. The operation set works alike.
  std::unique_ptr<ZorTopFilletAssistantGroupSet> TakeGroupSet() { return std::move(_GroupSet); }
  std::unique_ptr<ZorTopFilletAssistantOperationSet> TakeOperationSet() { return std::move(_OperationSet); }

 private:
  void Analyse(class ZorAutoBaseOracle& ioOracle, class ZorAutoConstantFilletTool& ioTool);

  std::unique_ptr<ZorTopFilletAssistantGroupSet> _GroupSet;
  std::unique_ptr<ZorTopFilletAssistantOperationSet> _OperationSet;
};

// With the options of another fillet, but for the radii.
ZorTopFilletAssistant* ZorCreateTopFilletAssistantWithOptions(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                              double iConvexRadius, double iConcaveRadius,
                                                              ZorTopAutoFilletImpl* iOptions);
