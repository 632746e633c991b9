#include "engine/ZorEngineBridge.h"

#include <BRepBuilderAPI_Copy.hxx>
#include <BRepLib.hxx>
#include <BRep_Tool.hxx>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeImport.h"
#include "engine/ZorShapeParts.h"
#include "system/ZorError.h"

// Edges may have curves on surfaces alone. The given shape stays as it is.
static TopoDS_Shape CompleteCurves(const TopoDS_Shape& iShape) {
  double low = 0, high = 0;
  const std::vector<TopoDS_Edge> edges = EdgesIn(iShape);
  const bool isComplete = std::ranges::none_of(edges, [&](const TopoDS_Edge& iEdge) {
    return BRep_Tool::Curve(iEdge, low, high).IsNull() && !BRep_Tool::Degenerated(iEdge);
  });
  if (isComplete) return iShape;
  const TopoDS_Shape copy = BRepBuilderAPI_Copy(iShape, false, false).Shape();
  BRepLib::BuildCurves3d(copy);
  return copy;
}

ZorBody* ZorCreateBodyFromShape(ZorGeoFactory* iFactory, const TopoDS_Shape& iShape) {
  if (!iFactory || PartsOf(iShape).empty()) ZorRaise(__FILE__, __LINE__, 0, "TopOpInNull", "ZorTopologicalOperators");
  ZorBody* body = nullptr;
  CallEngine("import of a shape", [&] {
    const TopoDS_Shape divided = DivideClosed(CompleteCurves(iShape)).Shape;
    if (divided.IsNull()) ZorRaise(__FILE__, __LINE__, 12, "TopOpInNonConnectedBody", "ZorTopologicalOperators");
    ZorShapeImport import(iFactory);
    body = import.ImportBody(divided);
    import.Keep();
  });
  return body;
}

TopoDS_Shape ZorGetShapeOfBody(const ZorBody* iBody) { return iBody ? ShapeOf(iBody) : TopoDS_Shape(); }
