/*
 * Turns ribbons of edges and sizes into one list and has the engine cut all of them in a single
 * run. RunOperator checks the input, GetChamfers checks each ribbon and translates it, and
 * ImportRounded makes a body of the engine's shape, which goes through ZorHealBody before it
 * becomes the result. A ribbon that fails a check raises before the engine starts, so none of the
 * chamfers is made then.
 */
#include "round/ZorDynSolidChamferQel.h"

#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <cstdio>

#include "cut/ZorGenericHealing.h"
#include "engine/ZorEngineAccess.h"
#include "round/FilletRibbons.h"
#include "round/SolidChamferer.h"
#include "system/ZorNamedErrors.h"

ZorImplementClass(ZorDynSolidChamferQel, 1, ZorDynSolidXQel, "ZorNull");

ZorDynSolidChamferQel::ZorDynSolidChamferQel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
    : ZorDynSolidXQel(iFactory, iTopData, iBody) {}
ZorDynSolidChamferQel::~ZorDynSolidChamferQel() = default;

// The edges of the ribbon, each with its size; raises for what can't be.
static std::vector<EdgeToChamfer> GetChamfers(const ZorDynChamferRibbon& iRibbon, const ZorBody* iBody) {
  const bool isAngle = iRibbon.GetMode() == ZorDynChamferRibbon::Mode::LengthAndAngle;
  // A length in one mode and degrees in the other, so its check depends on the mode.
  const double second = iRibbon.GetSecondValue();
  const ZorFace* const first = iRibbon.GetFirstSupport();
  if (iRibbon.GetSupport().Size() == 0) ZorRaise(ZorErrors::TopOpInNull);
  CheckLength(iRibbon.GetLength());
  if (!isAngle) CheckLength(second);
  // Written as a negation so that NaN is refused too.
  if (isAngle && !(second > 0 && second < 180)) {
    char reason[64];
    std::snprintf(reason, sizeof reason, "no chamfer has an angle of %g degrees", second);
    ZorRaise(ZorErrors::TopOpInInvalidOperator, reason);
  }
  // Without a first support nothing tells which side gets which size, so only equal lengths pass:
  // 2 and 2 do, 2 and 3 raise.
  if (!first && (isAngle || second != iRibbon.GetLength())) ZorRaise(ZorErrors::TopOpInNull);
  if (first && !iBody->Contains(first)) ZorRaise(ZorErrors::TopOpInNull);
  EdgeToChamfer chamfer;
  chamfer.Size.Lengths[0] = iRibbon.GetLength();
  chamfer.Size.Lengths[1] = isAngle ? 0 : second;
  // The engine gets radians: 45 degrees become about 0.785.
  chamfer.Size.Angle = isAngle ? second * M_PI / 180 : 0;
  if (first) chamfer.First = TopoDS::Face(ShapeOf(first));
  std::vector<EdgeToChamfer> chamfers;
  for (const ZorEdge* edge : iRibbon.GetSupport()) {
    if (!edge || !iBody->Contains(edge)) ZorRaise(ZorErrors::TopOpInNull);
    chamfer.Edge = TopoDS::Edge(ShapeOf(edge));
    TopTools_IndexedMapOfShape borders;
    if (first) TopExp::MapShapes(chamfer.First, TopAbs_EDGE, borders);
    // One first support serves the whole ribbon, so it has to border each of its edges.
    if (first && !borders.Contains(chamfer.Edge)) ZorRaise(ZorErrors::TopOpInNotLyingOn);
    chamfers.push_back(chamfer);
  }
  return chamfers;
}

int ZorDynSolidChamferQel::RunOperator() {
  ZorBody* const body = GetInputBody();
  if (!body || _Ribbons.Size() == 0) ZorRaise(ZorErrors::TopOpInNull);
  if (_IsSkinAlone) ZorRaiseNotImplemented("chamfer without its body");
  std::vector<EdgeToChamfer> asked;
  ZorListPtr<ZorEdge> edges;
  for (const ZorDynChamferRibbon* ribbon : _Ribbons) {
    if (!ribbon) ZorRaise(ZorErrors::TopOpInNull);
    for (const EdgeToChamfer& chamfer : GetChamfers(*ribbon, body)) asked.push_back(chamfer);
    edges.Append(ribbon->GetSupport());
  }
  ZorBody* result = nullptr;
  CallEngine("chamfer",
             [&] { result = ImportRounded(body, ChamferEdges(ShapeOf(body), asked), edges, _HasSupportInfo, GetTopData()); });
  SetResult(ZorHealBody(GetHealer(), result));
  return 0;
}
