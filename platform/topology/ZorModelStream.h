#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "stream/ZorNumberRecord.h"
#include "topology/ZorBody.h"

// Writes objects of a factory into a record, with all that they are built on: cells, signs, parameters, links to supports,
// curves, surfaces and points. What a stream holds already is not written again.
class ZorPlatformAPI ZorModelWriter {
 public:
  void Add(const ZorIQelObject* iObject) {
    if (iObject) _Roots.push_back(iObject);
  }
  void Write(ZorQelStream& ioStream);  // one block

 private:
  int Refer(const ZorIQelObject* iObject);
  void PutObject(const ZorIQelObject& iObject);
  void PutParam(const ZorCrvParam& iParam);
  void PutSupports();
  void WriteAttributes(ZorQelStream& ioStream) const;

  std::vector<const ZorIQelObject*> _Roots;
  std::vector<const ZorIQelObject*> _Objects;  // in the order in which they stand in the record
  std::unordered_map<const ZorIQelObject*, int> _Places;
  ZorNumberWriter _Numbers;
  const ZorQelStream* _Stream = nullptr;
};

// Makes recorded objects again, under the tags that they had.
class ZorPlatformAPI ZorModelReader {
 public:
  explicit ZorModelReader(ZorGeoFactory* iFactory) : _Factory(iFactory) {}
  // Reads one block. Raises an input error, and leaves the factory as it was, when the record is damaged or makes no sense or
  // when one of its tags is taken.
  void Read(ZorQelStream& ioStream);

 private:
  std::vector<std::uint32_t> TakeTags(ZorQelStream& ioStream) const;
  ZorIQelObject* Make(int iKind, ZorNumberReader& ioNumbers);
  ZorCurve* MakeCurve(ZorNumberReader& ioNumbers);
  ZorCurve* MakePCurve(ZorNumberReader& ioNumbers);
  ZorSurface* MakeSurface(ZorNumberReader& ioNumbers);
  ZorCurve* MakePCircle(ZorNumberReader& ioNumbers);
  ZorCurve* MakeEdgeCurve(ZorNumberReader& ioNumbers);
  ZorPoint* MakePoint(int iKind, ZorNumberReader& ioNumbers);
  ZorEdge* MakeEdge(ZorNumberReader& ioNumbers);
  ZorFace* MakeFace(ZorNumberReader& ioNumbers);
  ZorDomain* MakeDomain(ZorNumberReader& ioNumbers);
  ZorBody* MakeBody(ZorNumberReader& ioNumbers);
  ZorListPtr<ZorDomain> TakeOwnDomains(int iDimension, ZorNumberReader& ioNumbers);
  void AddSupports(ZorNumberReader& ioNumbers);
  void ReadAttributes(ZorQelStream& ioStream) const;
  template <class T>
  T* TakeObject(ZorNumberReader& ioNumbers);

  ZorGeoFactory* _Factory;
  std::vector<ZorIQelObject*> _Objects;         // of the record, in its order
  std::unordered_set<const ZorDomain*> _Owned;  // by a face or volume
};
