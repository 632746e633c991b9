// A whole solid rounded in one call, beside the engine's own fillets of those edges that it manages one by one.
//
//   benchmark-auto_fillet [PART.stp ...]
//
// Plates with more and more holes, of 14, 38, 134 and 974 faces, show how the time grows with the number of edges; the parts are
// rounded by 0.2 and 1 % of their diagonal.
#include <BRepCheck_Analyzer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <memory>

#include "Support.h"
#include "Trials.h"
#include "ZorTopAutoFillet.h"
#include "engine/ZorEngineBridge.h"
#include "round/FaceNet.h"
#include "round/SharpChain.h"
#include "system/ZorError.h"
#include "topology/ZorBody.h"

static bool IsSolid(const TopoDS_Shape& iShape) {
  return !iShape.IsNull() && TopExp_Explorer(iShape, TopAbs_SOLID).More() && BRepCheck_Analyzer(iShape).IsValid();
}

// All edges that the engine rounds rightly, each alone: their share, and the time for them. Of many, every so manieth is tried.
struct OneByOne {
  double Share = 0, Time = 0;  // ms
};
static OneByOne RoundOneByOne(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Edge>& iEdges, double iRadius) {
  constexpr std::size_t most = 25;
  int tried = 0;
  OneByOne all;
  for (std::size_t i = 0; i < iEdges.size(); i += iEdges.size() / most + 1, ++tried) {
    Score score;
    Try(score, [&](double& oTime) {
      TopoDS_Shape result;
      oTime = TimeOf(1, [&] {
        BRepFilletAPI_MakeFillet fillet(iSolid);
        fillet.Add(iRadius, iEdges[i]);
        fillet.Build();
        if (fillet.IsDone()) result = fillet.Shape();
      });
      return IsSolid(result);
    });
    if (score.Right == 0) continue;
    all.Time += score.Time;
    all.Share += 1;
  }
  all.Time *= static_cast<double>(iEdges.size()) / tried;
  all.Share /= tried;
  return all;
}

static void Measure(const char* iName, const TopoDS_Shape& iSolid, double iRadius) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorBody* const body = ZorCreateBodyFromShape(factory, iSolid);
  const TopoDS_Shape solid = ZorGetShapeOfBody(body);  // without closed faces
  const FaceNet net(solid, 1e-3 * iRadius);
  std::vector<TopoDS_Edge> edges;
  for (const SharpChain& chain : FindSharpChains(net))
    for (const int edge : chain.Edges) edges.push_back(net.GetEdge(edge));

  ZorTopData topData{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
  const std::unique_ptr<ZorTopAutoFillet> fillet(ZorCreateTopAutoFillet(factory, &topData, body, iRadius, iRadius));
  std::string outcome;
  ZorQelOutput::GetOut().SetStream(nullptr);
  const double own = TimeOf(1, [&] {
    try {
      fillet->Run();
    } catch (ZorXHContext& caught) {
      outcome = caught.Get()->GetMsgId();
    }
  });
  if (fillet->GetResult()) outcome = IsSolid(ZorGetShapeOfBody(fillet->GetResult())) ? "valid" : "invalid";
  const OneByOne engine = RoundOneByOne(solid, edges, iRadius);
  std::printf(
      "%s, radius %.3g: %zu sharp edges in %.0f ms, %.1f ms each, %s; %.0f %% of them one by one by the engine in %.0f ms, "
      "%.1f times as long\n",
      iName, iRadius, edges.size(), own, own / static_cast<double>(edges.size()), outcome.c_str(), 100 * engine.Share,
      engine.Time, engine.Time / own);
  std::fflush(stdout);
  ZorCloseQelContainer(factory);
}

int main(int iCount, char** iArguments) {
  for (const int rows : {2, 4, 8, 22})
    Measure(("plate of " + std::to_string(6 + 2 * rows * rows) + " faces").c_str(), DrilledPlate(rows), 1);
  return MeasureFiles(iCount, iArguments, [](const char* iName, const TopoDS_Shape& iPart) {
    for (TopExp_Explorer solids(iPart, TopAbs_SOLID); solids.More(); solids.Next())
      for (const double share : {0.002, 0.01}) {
        ZorGeoFactory* const factory = ZorCreateQelContainer();
        const ZorMathBox box = ZorCreateBodyFromShape(factory, solids.Current())->GetBoundingBox();
        ZorCloseQelContainer(factory);
        Measure(iName, solids.Current(), share * (box.GetHigh() - box.GetLow()).Norm());
      }
  });
}
