#pragma once

#include <Message_ProgressRange.hxx>

// For the long operations of the engine: while one works, the bar of the run goes on. Once the user stops the run it breaks off
// with an error of its own.
Message_ProgressRange EngineProgress();
