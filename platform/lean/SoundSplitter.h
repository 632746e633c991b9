#pragma once

#include <BRepAlgoAPI_Splitter.hxx>

#include "system/ZorExport.h"

// The engine's splitter crashes when a piece of a face has an edge without a curve on the face's surface. This one fails then.
class ZorPlatformAPI SoundSplitter : public BRepAlgoAPI_Splitter {
 public:
  using BRepAlgoAPI_Splitter::BRepAlgoAPI_Splitter;
  void Build(const Message_ProgressRange& iRange = {}) override;
  bool Split(const TopTools_ListOfShape& iArguments, const TopTools_ListOfShape& iTools);  // which stay as they are
};
