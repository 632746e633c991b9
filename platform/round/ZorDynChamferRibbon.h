#pragma once

#include "topology/ZorBody.h"

// A flat strip in the place of edges and their smooth continuations, between a track on the first support and one on the other.
// The caller keeps it until the chamfer has run.
class ZorDynChamferRibbon {
 public:
  enum class Mode { Lengths, LengthAndAngle };

  // Both tracks lie so far from the edge.
  ZorDynChamferRibbon(const ZorListPtr<ZorEdge>& iEdges, double iLength)
      : _Edges(iEdges), _Mode(Mode::Lengths), _Length(iLength), _Second(iLength), _KeptAlive(iEdges.begin(), iEdges.end()) {}
  // The first length is taken on the first support, which all these edges border. The second value is the other length, or the
  // angle between strip and first support in degrees.
  ZorDynChamferRibbon(const ZorListPtr<ZorEdge>& iEdges, Mode iMode, double iLength, double iSecond, ZorFace* iFirstSupport)
      : _Edges(iEdges),
        _Mode(iMode),
        _Length(iLength),
        _Second(iSecond),
        _FirstSupport(iFirstSupport),
        _KeptAlive(iEdges.begin(), iEdges.end()) {}

  const ZorListPtr<ZorEdge>& GetSupport() const { return _Edges; }
  Mode GetMode() const { return _Mode; }
  double GetLength() const { return _Length; }
  double GetSecondValue() const { return _Second; }
  ZorFace* GetFirstSupport() const { return _FirstSupport; }

 private:
  ZorListPtr<ZorEdge> _Edges;
  Mode _Mode;
  double _Length, _Second;
  ZorHandle<ZorFace> _FirstSupport;
  std::vector<ZorHandle<ZorEdge>> _KeptAlive;  // their body may be removed before the run
};
