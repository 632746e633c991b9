#include "AutoFillet/ZorAutoFilletDressmakerStrategist.h"

#include "../AutoBase/RecognitionFixture.h"
#include "engine/ZorEngineBridge.h"
#include "support/Solids.h"

TEST_F(Recognition, FilletZonesAreSewnInSevenPasses) {
  for (const bool isByGroups : {false, true}) {
    ZorAutoFilletDressmakerStrategist strategist(&Oracle);
    strategist.SetSewByConnectedGroups(isByGroups);
    ZorAutoBaseSewingTrials trials;
    int passes = 0;
    while (passes < 20 && strategist.GetNextTrials(trials)) passes++;
    EXPECT_EQ(passes, isByGroups ? 1 : 7);
  }
}

// A strip that is sewn the wrong way round keeps no more than what it should have taken away.
TEST_F(Recognition, FilletsLeaveABodyAboutAsLargeAsItWas) {
  const auto makeBox = [&](double iLength, double iHeight) {
    return ZorCreateBodyFromShape(Factory.get(), MakeBox({0, 0, 0}, {iLength, 60, iHeight}));
  };
  const ZorAutoFilletDressmakerStrategist strategist(&Oracle);
  EXPECT_TRUE(strategist.IsSewnWell(makeBox(100, 2), makeBox(95, 2)));
  EXPECT_FALSE(strategist.IsSewnWell(makeBox(100, 2), makeBox(5, 2)));
}
