#include "AutoFillet/ZorAutoFilletDressmakerStrategist.h"

#include "../AutoBase/RecognitionFixture.h"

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
