#pragma once

#include <cmath>
#include <cstdint>
#include <vector>

#include "geometry/ZorGeoFactory.h"
#include "stream/ZorRecordFields.h"
#include "system/ZorError.h"
#include "topology/ZorBody.h"
#include "topology/ZorBodyQueries.h"

// Runs an offset. When it refuses its input the retry gets that error and a chance: it answers 0, or raises, when it fails too,
// and then the first error is raised after all.
template <class Run, class Retry>
int ZorRunOrRetry(bool iMayRetry, const Run& iRun, const Retry& iRetry) {
  try {
    return iRun();
  } catch (ZorXHContext& caught) {
    auto* const refusal = dynamic_cast<ZorTopOpInError*>(caught.Get());
    if (!iMayRetry || !refusal) throw;
    int answer = 0;
    try {
      answer = iRetry(*refusal);
    } catch (const ZorXHContext& second) {  // the first one tells more
      ZorRemoveShownBodies(*second.Get());
    }
    if (answer == 0) throw;
    ZorRemoveShownBodies(*refusal);
    return answer;
  }
}

// The answer of an attempt, 0 when it raises.
template <class Run>
int ZorTryOrZero(const Run& iRun) {
  try {
    return iRun();
  } catch (const ZorXHContext& caught) {
    ZorRemoveShownBodies(*caught.Get());
    return 0;
  }
}

// The offset, or the way that faces were refused when it doesn't include that.
inline double ZorIncludeWay(double iOffset, double iWay) {
  return iWay == 0 || (iOffset * iWay > 0 && std::abs(iOffset) >= std::abs(iWay)) ? iOffset : iWay;
}

// Faces stand in records by their tags. One that the factory doesn't know any more is passed over.
inline std::uint32_t ZorTagOfFace(const ZorFace* iFace) { return iFace ? iFace->GetPersistentTag() : 0; }
inline ZorFace* ZorFindFace(const ZorGeoFactory* iFactory, std::uint32_t iTag) {
  return iTag ? dynamic_cast<ZorFace*>(iFactory->FindObject(static_cast<int>(iTag))) : nullptr;
}
inline std::vector<std::uint32_t> ZorTagsOfFaces(const ZorListPtrZorFace& iFaces) {
  std::vector<std::uint32_t> tags;
  for (const ZorFace* face : iFaces) tags.push_back(ZorTagOfFace(face));
  return tags;
}
inline ZorListPtrZorFace ZorFindFaces(const ZorGeoFactory* iFactory, const std::vector<std::uint32_t>& iTags) {
  ZorListPtrZorFace faces;
  for (const std::uint32_t tag : iTags)
    if (ZorFace* const face = ZorFindFace(iFactory, tag); face && faces.Locate(face) == 0) faces.Append(face);
  return faces;
}

// A face with two offsets of its own.
struct ZorOwnOffsets {
  ZorFace* Face;
  double First, Second;
};
struct ZorOwnOffsetsRecord {
  std::uint32_t Tag = 0;
  double First = 0, Second = 0;
  void Fields(ZorRecordFields& ioFields) { ioFields(Tag, First, Second); }
};
