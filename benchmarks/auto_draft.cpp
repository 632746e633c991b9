// The time that the automatic draft takes on plates with more and more bosses, beside the engine's own draft of their walls.
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepOffsetAPI_DraftAngle.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <memory>

#include "Support.h"
#include "ZorTopAutoDraft.h"
#include "engine/ZorEngineBridge.h"
#include "system/ZorError.h"

static constexpr double Angle = 5, Height = 8;

static TopoDS_Shape MakePlate(int iBosses) {
  const int rows = static_cast<int>(std::ceil(std::sqrt(iBosses)));
  TopTools_ListOfShape plate, bosses;
  plate.Append(BRepPrimAPI_MakeBox(gp_Pnt(0, 0, -5), gp_Pnt(16 * rows, 16 * rows, 0)).Shape());
  for (int i = 0; i < iBosses; i++)
    bosses.Append(BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(16 * (i % rows) + 8, 16 * (i / rows) + 8, 0), gp::DZ()), 5, Height));
  BRepAlgoAPI_Fuse fusion;
  fusion.SetArguments(plate);
  fusion.SetTools(bosses);
  fusion.Build();
  return fusion.Shape();
}

static bool DraftByEngine(const TopoDS_Shape& iPlate) {
  BRepOffsetAPI_DraftAngle draft(iPlate);
  for (TopExp_Explorer face(iPlate, TopAbs_FACE); face.More(); face.Next())
    if (BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_Cylinder)
      draft.Add(TopoDS::Face(face.Current()), gp::DZ(), Angle * M_PI / 180, gp_Pln(gp_Pnt(0, 0, Height), gp::DZ()));
  draft.Build();
  return draft.IsDone() && BRepCheck_Analyzer(draft.Shape()).IsValid();
}

int main() {
  for (const int bosses : {10, 100, 1000}) {
    const TopoDS_Shape plate = MakePlate(bosses);
    ZorGeoFactory* const factory = ZorCreateQelContainer();
    ZorTopData topData{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
    ZorBody* const body = ZorCreateBodyFromShape(factory, plate);
    const std::unique_ptr<ZorTopAutoDraft> draft(
        ZorCreateTopAutoDraft(factory, &topData, body, Angle, ZorMathDirection(0, 0, 1), ZorTopAutoDraft::Add));
    const char* error = "";
    const double own = TimeOf(1, [&] {
      try {
        draft->Run();
      } catch (ZorXHContext& caught) {
        error = caught.Get()->GetMsgId();
      }
    });
    const bool isRight = draft->GetResult() && BRepCheck_Analyzer(ZorGetShapeOfBody(draft->GetResult())).IsValid();
    bool isEngineRight = false;
    const double engine = TimeOf(1, [&] { isEngineRight = DraftByEngine(plate); });
    std::fprintf(stderr, "%d bosses: %.0f ms, %s %s; by the engine %.0f ms, %s\n", bosses, own, isRight ? "right" : "wrong",
                 error, engine, isEngineRight ? "right" : "wrong");
    ZorCloseQelContainer(factory);
  }
  return 0;
}
