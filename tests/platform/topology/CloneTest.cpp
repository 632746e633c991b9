#include <gtest/gtest.h>

#include "engine/ZorEngineBridge.h"
#include "support/Solids.h"
#include "topology/ZorCloneManager.h"

TEST(TransfoManager, ScalesSolidsOfEveryKind) {
  const TestFactory factory = MakeFactory();
  constexpr double Scale = 2.5;
  const ZorMathTransformation map({{0, Scale, 0}, {Scale, 0, 0}, {0, 0, Scale}}, {7, 8, 9});  // mirrors too
  for (const SolidModel& model : ClosedFaceModels()) {
    SCOPED_TRACE(model.Name);
    ZorBody* const body = ZorCreateBodyFromShape(factory.get(), model.Shape);
    ZorTransfoManager images(map, factory.get());
    images.Add(body);
    images.Run();
    const auto* const image = static_cast<const ZorBody*>(images.ReadImage(body));
    const TopoDS_Shape shape = ZorGetShapeOfBody(image);
    EXPECT_TRUE(IsValid(shape));
    const double expected = VolumeOf(model.Shape) * Scale * Scale * Scale;
    EXPECT_NEAR(VolumeOf(shape), expected, 1e-6 * expected);
  }
}
