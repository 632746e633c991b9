// Tells how far two parts are apart, and where.
//
//   example-clearance [ONE.stp OTHER.stp]
//
// Without parts it takes a ball over a block.
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <memory>

#include "ZorDistanceBodyBody.h"
#include "ZorSession.h"

static void Print(const char* iWhat, const ZorPoint* iPoint) {
  const ZorMathPoint point = iPoint->GetMathPoint();
  std::printf("  on the %s part at (%.2f %.2f %.2f)\n", iWhat, point.X, point.Y, point.Z);
}

int main(int iCount, char** iArguments) {
  // What is raised in here, by a file that can't be read or by the operator, ends in
  // ZorRunSession, which prints it and picks the exit code.
  return ZorRunSession([&](ZorSession& session) {
    ZorGeoFactory* const factory = session.Factory();
    // Files count only in pairs: with a single one, both parts are the built-in ones.
    ZorBody* const one =
        iCount > 2 ? session.Read(iArguments[1]) : ZorCreateBodyFromShape(factory, BRepPrimAPI_MakeBox(100., 60., 20.).Shape());
    // The ball's lowest point is at 35 - 10 = 25 and the block's top at 20, so the distance is 5,
    // between (30 20 20) and (30 20 25).
    ZorBody* const other = iCount > 2 ? session.Read(iArguments[2])
                                      : ZorCreateBodyFromShape(factory, BRepPrimAPI_MakeSphere(gp_Pnt(30, 20, 35), 10).Shape());
    const std::unique_ptr<ZorDistanceBodyBody> distance(ZorCreateDistanceBodyBody(
        factory, session.Data(), one, other, ZorDistanceBodyBody::Minimum, ZorDistanceBodyBody::General, 1));
    session.Run(*distance);
    std::printf("%.3f mm apart:\n", distance->GetDistance());
    // Null beforehand, so that a point that isn't set is not printed.
    ZorPoint *first = nullptr, *second = nullptr;
    distance->GetLinkPoints(first, second);
    if (first) Print("first", first);
    if (second) Print("second", second);
  });
}
