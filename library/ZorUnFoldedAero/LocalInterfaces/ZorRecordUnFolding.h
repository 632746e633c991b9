#pragma once

class ZorExtQelReplay;

// What IsRecordable of the unfolding's operators answers: its stream factory, which the platform releases. The second number
// differs for one operator.
ZorExtQelReplay* ZorRecordUnFolding(short& oFirst, short& oSecond, short iSecond = 2);
