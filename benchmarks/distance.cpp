// The minimum distance between a solid and a turned and moved copy of it, against the engine's own answer: on the first call, and
// while the copy moves on. Once well apart and once close by. Measures plates with more and more holes, then STEP files.

#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <Bnd_Box.hxx>
#include <gp_Ax1.hxx>
#include <gp_Trsf.hxx>
#include <memory>
#include <string>
#include <vector>

#include "Support.h"
#include "ZorDistanceBodyBody2.h"
#include "engine/ZorEngineBridge.h"
#include "stream/ZorQelOutput.h"

namespace {

// Times ZorDistanceBodyBody2 on a shape and a moved copy of it, and checks its answers against
// BRepExtrema_DistShapeShape. Print measures once with a full shift and once with a shift that it
// searches by bisection, both held in _Shift, which MotionFor reads. Measure times fresh pairs for
// the first call, then moves one pair through 200 steps and compares the first and the last
// position with the engine. This function carries the motions over: columns 1 to 3 of the engine's
// matrix are the turned axes, column 4 is the shift.
ZorMathTransformation FromEngine(const gp_Trsf& iMotion) {
  const auto column = [&](int number) {
    return ZorMathVector(iMotion.Value(1, number), iMotion.Value(2, number), iMotion.Value(3, number));
  };
  return ZorMathTransformation({column(1), column(2), column(3)}, column(4));
}

double MedianOf(std::vector<double> iTimes) {
  // Of 7 times the fourth smallest, of an even number the upper of the middle two. The list must
  // not be empty.
  std::ranges::nth_element(iTimes, iTimes.begin() + static_cast<std::ptrdiff_t>(iTimes.size() / 2));
  return iTimes[iTimes.size() / 2];
}

class Comparison {
 public:
  explicit Comparison(const TopoDS_Shape& iShape) : _Shape(iShape) {
    Bnd_Box box;
    BRepBndLib::Add(iShape, box);
    _Size = std::sqrt(box.SquareExtent());
  }

  void Print(const std::string& iName) {
    const Side side(_Shape);
    std::printf("%s, %d faces\n", iName.c_str(), side.Body->GetCells(2).Size());
    _Shift = 1;
    Measure("apart");
    // As near as a fiftieth of its size.
    double low = 0, high = 1;
    // Ten halvings bring the range below 1e-3. Apart from its start, high takes only shifts whose
    // distance reached the fiftieth, so the search ends on high, not on low.
    while (high - low > 1e-3) {
      _Shift = (low + high) / 2;
      (Pair(*this).Distance->GetDistance() < _Size / 50 ? low : high) = _Shift;
    }
    _Shift = high;
    Measure("close");
  }

 private:
  struct Side {
    explicit Side(const TopoDS_Shape& iShape) : Factory(ZorCreateQelContainer()), Body(ZorCreateBodyFromShape(Factory, iShape)) {}
    ~Side() { ZorCloseQelContainer(Factory); }
    // Declared before Body, whose initializer already uses it.
    ZorGeoFactory* Factory;
    ZorBody* Body;
  };
  // Two bodies of which nothing is known yet, and their distance.
  struct Pair {
    explicit Pair(const Comparison& iComparison) : Fixed(iComparison._Shape), Moving(iComparison._Shape) {
      // Both bodies exist before the clock starts, so Time covers the creation of the distance
      // alone.
      Time = TimeOf(1, [&] {
        Distance.reset(ZorCreateDistanceBodyBody2(&Data, Fixed.Factory, Fixed.Body, ZorMathTransformation(), Moving.Factory,
                                                  Moving.Body, FromEngine(iComparison.MotionFor(0)), 0));
      });
    }
    ZorTopData Data{ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration)};
    Side Fixed, Moving;
    // Declared last of the objects it was made from, so it is destroyed before Moving and Fixed
    // close their factories.
    std::unique_ptr<ZorDistanceBodyBody2> Distance;
    double Time = 0;
  };

  gp_Trsf MotionFor(int iStep) const {
    gp_Trsf turn, shift;
    // The turn comes first, then the shift. From step 0 to 200 the angle grows from 0.7 to 2.7
    // radians.
    turn.SetRotation(gp_Ax1(gp::Origin(), gp_Dir(1, 2, 3)), 0.7 + 0.01 * iStep);
    shift.SetTranslation(gp_Vec(0.9, 0.5, 0.3 + 0.001 * iStep) * _Size * _Shift);
    return shift * turn;
  }

  void Measure(const char* iPlacement) {
    constexpr int Calls = 7, Moves = 200;
    std::vector<double> firstCalls;
    for (int call = 0; call < Calls; call++) firstCalls.push_back(Pair(*this).Time);
    const double firstCall = MedianOf(firstCalls);

    const Pair pair(*this);
    const double firstAnswer = pair.Distance->GetDistance();
    const double moving = TimeOf(1,
                                 [&] {
                                   for (int step = 1; step <= Moves; step++) {
                                     pair.Distance->ReplaceBody(pair.Moving.Body, pair.Moving.Factory, pair.Moving.Body,
                                                                FromEngine(MotionFor(step)));
                                     pair.Distance->Run();
                                   }
                                 }) /
                          Moves;

    std::vector<double> engineTimes;
    double excess = -ZorMathInfinite;  // of our answers over the engine's
    for (const int step : {0, Moves}) {
      const TopoDS_Shape moved = BRepBuilderAPI_Transform(_Shape, MotionFor(step), true).Shape();
      double answer = 0, spent = 0;
      // Repeats short runs until 100 ms are spent; a longer one runs once.
      while (spent < 100) {
        engineTimes.push_back(TimeOf(1, [&] { answer = BRepExtrema_DistShapeShape(_Shape, moved).Value(); }));
        spent += engineTimes.back();
      }
      // The pair still stands where the last move left it, so its present distance belongs to step
      // 200. The answer for step 0 had to be saved before moving.
      excess = std::max(excess, (step == 0 ? firstAnswer : pair.Distance->GetDistance()) - answer);
    }
    const double engine = MedianOf(engineTimes);
    std::printf("  %s by %8.3f mm  engine %9.2f ms   first call %7.3f ms %5.0f times as fast   each move %7.4f ms %6.0f times",
                iPlacement, firstAnswer, engine, firstCall, engine / firstCall, moving, engine / moving);
    std::printf(excess > 1e-3 ? "   FARTHER by %g mm\n" : "\n", excess);
  }

  const TopoDS_Shape _Shape;
  double _Size, _Shift = 1;
};

}  // namespace

int main(int iCount, char** iArguments) {
  ZorQelOutput::GetOut().SetStream(nullptr);  // distances tell of every run
  for (const int rows : {2, 4, 8}) Comparison(DrilledPlate(rows)).Print("plate with " + std::to_string(rows * rows) + " holes");
  return MeasureFiles(iCount, iArguments,
                      [](const std::string& name, const TopoDS_Shape& part) { Comparison(part).Print(name); });
}
