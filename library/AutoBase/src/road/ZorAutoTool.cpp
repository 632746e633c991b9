#include "AutoBase/ZorAutoTool.h"

#include "AutoBase/ZorAutoOpConstructionContext.h"
#include "AutoBase/ZorAutoWorkBodyCreator.h"

const char* ZorAutoTool::GetClassNameW() const { return "ZorAutoTool"; }
void ZorAutoTool::GetReferenceFacesAndSide(ZorListPtrZorPersistentFace&, short&) {}
std::unique_ptr<ZorAutoOpConstructionContext> ZorAutoTool::CreateConstructionContext(ZorAutoBaseThreadContext* iContext) {
  return std::make_unique<ZorAutoOpConstructionContext>(Oracle(), iContext);
}
ZorAutoConstantFilletTool* ZorAutoTool::AsConstantFilletTool() { return nullptr; }

const char* ZorAutoWorkBodyCreator::GetClassNameW() const { return "ZorAutoWorkBodyCreator"; }
ZorPersistentBody* ZorAutoWorkBodyCreator::GetAuxiliaryBody() { return nullptr; }
ZorPersistentBody* ZorAutoWorkBodyCreator::GetInputBody() const {
  if (!_InputBody) ZorQelnull();
  return _InputBody;
}
