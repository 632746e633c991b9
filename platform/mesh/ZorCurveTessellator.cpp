#include "mesh/ZorCurveTessellator.h"

#include "system/ZorError.h"

void ZorCurveTessellator::AddCurve(const ZorCurve* iCurve, const ZorCrvLimits& iLimits) { _Lines.push_back({iCurve, iLimits}); }

void ZorCurveTessellator::Run() { ZorRaiseNotImplemented("ZorCurveTessellator", __FILE__, __LINE__); }

const ZorMathSetOfPointsND* ZorCurveTessellator::GetCurve(int iPos, const ZorMathSetOfPointsND** oParams) const {
  if (iPos < 1 || iPos > static_cast<int>(_Lines.size()) || !_Lines[static_cast<std::size_t>(iPos) - 1].IsDone) return nullptr;
  const Line& line = _Lines[static_cast<std::size_t>(iPos) - 1];
  if (oParams) *oParams = &line.Params;
  return &line.Points;
}
