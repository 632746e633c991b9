// The minimum distance between a solid and a turned and moved copy of it, against the engine's own answer. Takes STEP files;
// without any, plates with more and more holes.

#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <Bnd_Box.hxx>
#include <STEPControl_Reader.hxx>
#include <chrono>
#include <cstdio>
#include <functional>
#include <gp_Ax1.hxx>
#include <gp_Trsf.hxx>
#include <memory>
#include <string>

#include "ZorDistanceBodyBody2.h"
#include "engine/ZorEngineBridge.h"
#include "stream/ZorQelOutput.h"

namespace {

double TimeOf(const std::function<void()>& iWork) {  // milliseconds
  const auto start = std::chrono::steady_clock::now();
  iWork();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

TopoDS_Shape DrilledPlate(int iRows) {
  TopoDS_Shape plate = BRepPrimAPI_MakeBox(16 * iRows, 16 * iRows, 8).Shape();
  for (int x = 0; x < iRows; x++)
    for (int y = 0; y < iRows; y++)
      plate =
          BRepAlgoAPI_Cut(plate, BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(16 * x + 8, 16 * y + 8, -1), gp::DZ()), 5, 10)).Shape();
  return plate;
}

ZorMathTransformation FromEngine(const gp_Trsf& iMotion) {
  const auto column = [&](int number) {
    return ZorMathVector(iMotion.Value(1, number), iMotion.Value(2, number), iMotion.Value(3, number));
  };
  return ZorMathTransformation({column(1), column(2), column(3)}, column(4));
}

gp_Trsf MotionFor(double iSize, int iStep) {
  gp_Trsf turn, shift;
  turn.SetRotation(gp_Ax1(gp::Origin(), gp_Dir(1, 2, 3)), 0.7 + 0.01 * iStep);
  shift.SetTranslation(gp_Vec(0.9, 0.5, 0.3 + 0.001 * iStep) * iSize);
  return shift * turn;
}

void Compare(const std::string& iName, const TopoDS_Shape& iShape) {
  Bnd_Box box;
  BRepBndLib::Add(iShape, box);
  const double size = std::sqrt(box.SquareExtent());
  ZorGeoFactory* const factories[2] = {ZorCreateQelContainer(), ZorCreateQelContainer()};
  ZorBody* const first = ZorCreateBodyFromShape(factories[0], iShape);
  ZorBody* const second = ZorCreateBodyFromShape(factories[1], iShape);
  ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
  std::printf("%s, %d faces\n", iName.c_str(), first->GetCells(2).Size());

  constexpr int Moves = 200;
  std::unique_ptr<ZorDistanceBodyBody2> distance;
  const double firstCall = TimeOf([&] {
    distance.reset(ZorCreateDistanceBodyBody2(&data, factories[0], first, ZorMathTransformation(), factories[1], second,
                                              FromEngine(MotionFor(size, 0)), 0));
  });
  const double firstAnswer = distance->GetDistance();
  const double moving = TimeOf([&] {
                          for (int step = 1; step <= Moves; step++) {
                            distance->ReplaceBody(second, factories[1], second, FromEngine(MotionFor(size, step)));
                            distance->Run();
                          }
                        }) /
                        Moves;

  double engineTime = 0, engineAnswer[2];
  for (const int step : {0, Moves}) {
    const TopoDS_Shape moved = BRepBuilderAPI_Transform(iShape, MotionFor(size, step), true).Shape();
    engineTime += TimeOf([&] { engineAnswer[step > 0] = BRepExtrema_DistShapeShape(iShape, moved).Value(); }) / 2;
  }
  std::printf("  engine       %10.3f ms   %.6f, moved %.6f\n", engineTime, engineAnswer[0], engineAnswer[1]);
  std::printf("  first call   %10.3f ms   %.6f %22.0f times as fast\n", firstCall, firstAnswer, engineTime / firstCall);
  std::printf("  one moves on %10.3f ms   %.6f %22.0f times as fast\n", moving, distance->GetDistance(), engineTime / moving);
  distance.reset();
  for (ZorGeoFactory* factory : factories) ZorCloseQelContainer(factory);
}

}  // namespace

int main(int iCount, char** iArguments) {
  ZorQelOutput::GetOut().SetStream(nullptr);  // distances tell of every run
  if (iCount < 2)
    for (const int rows : {2, 4, 8}) Compare("plate with " + std::to_string(rows * rows) + " holes", DrilledPlate(rows));
  for (int file = 1; file < iCount; file++) {
    STEPControl_Reader reader;
    if (reader.ReadFile(iArguments[file]) != IFSelect_RetDone || !reader.TransferRoots()) {
      std::fprintf(stderr, "%s can't be read\n", iArguments[file]);
      return 1;
    }
    Compare(iArguments[file], reader.OneShape());
  }
}
