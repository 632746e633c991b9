#pragma once

#include <functional>

#include "stream/ZorQelProgressBar.h"

class ZorGeoFactory;

// Does work that a user watches on a bar, between these two places there. False when the user has stopped it: however it ended
// then, nothing that it has made in the factory is left, but for what older objects use. Without a bar it works as part of the
// run around it.
ZorPlatformAPI bool ZorRunUntilStopped(ZorGeoFactory* iFactory, ZorQelProgressBar* iBar, double iFrom, double iTo,
                                       const std::function<void()>& iWork);
