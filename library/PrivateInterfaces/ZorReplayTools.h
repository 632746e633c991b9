#pragma once

class ZorExtQelReplay;

// What IsRecordable of this library's operators answers: a new stream factory, which the platform releases. The second number
// differs for a few operators.
ZorExtQelReplay* ZorCreateStreamFactory(short& oFirst, short& oSecond, short iSecond = 2);
