// Strips side by side on one plate, every other one by a constant value and those between them varying: how the time grows with
// their number.

#include <cstdio>
#include <memory>

#include "Support.h"
#include "ZorHybridVariableOffsetOpe.h"
#include "build/ZorTopSkin.h"
#include "cut/ZorHybAssemble.h"
#include "engine/ZorEngineBridge.h"
#include "stream/ZorQelOutput.h"

// Each round builds a plate of strips, joins them into one body and then times only the offset of
// that body: making the operator, handing it the strips and running it. Strips and assembly are
// made beforehand, so they stay out of the figure. Each round has a factory of its own, closed at
// its end.
int main() {
  ZorQelOutput::GetOut().SetStream(nullptr);
  std::printf("%8s %12s %12s\n", "strips", "ms", "ms each");
  for (const int count : {4, 16, 64}) {
    ZorGeoFactory* const factory = ZorCreateQelContainer();
    ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
    ZorPlane* const plane = factory->CreatePlane(ZorMathPlane({0, 0, 0}, ZorMathVector(1, 0, 0), ZorMathVector(0, 1, 0)));
    ZorListPtr<ZorBody> strips;
    for (int i = 0; i < count; i++) {
      // Neighbours share the edge at x = 20 * (i + 1), so the strips join without gaps: the first
      // spans 0 to 20, the second 20 to 40.
      const ZorSurLimits limits({20. * i, 0}, {20. * (i + 1), 100});
      const std::unique_ptr<ZorTopSkin> skin(ZorCreateTopSkin(factory, &data, plane, &limits));
      skin->Run();
      strips.Append(skin->GetResult());
    }
    const std::unique_ptr<ZorHybAssemble> assembly(ZorCreateTopAssemble(factory, &data, strips));
    assembly->Run();
    const double time = TimeOf(1, [&] {
      const std::unique_ptr<ZorHybridVariableOffsetOpe> offset(ZorCreateTopHybridVariableOffset(&data, assembly->GetResult()));
      for (int i = 0; i < count; i++) {
        // Only even strips use this, so the constants alternate between 1 and 3, and a varying
        // strip between two of them has to bridge a difference of 2.
        const double value = 1 + i % 4;
        offset->AppendSubBody(strips[i + 1], 1, {}, i % 2 == 0 ? &value : nullptr);
      }
      offset->Run();
    });
    std::printf("%8d %12.1f %12.2f\n", count, time, time / count);
    ZorCloseQelContainer(factory);
  }
}
