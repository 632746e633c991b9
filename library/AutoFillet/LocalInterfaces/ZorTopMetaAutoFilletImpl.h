#pragma once

#include "ZorTopAutoFilletImpl.h"
#include "ZorTopMetaAutoFillet.h"

class ZorTopMetaAutoFilletImpl : public ZorTopAutoFilletImpl {
 public:
  using ZorTopAutoFilletImpl::ZorTopAutoFilletImpl;
  const ZorString& GetOperatorId() const override;
  int RunOperator() override;

 private:
  struct Program;
  class Passes;
  Program AskAssistant();  // empty when the body can't be looked at
};
